// Fonts by their key, and texts in them.
#include <kvnlibs/fonts.h>

#include "frame/convert.h"
#include "kernel/fonts/font_manager.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNFontData>{&KVNFontData::m_pcFamilyName, &KVNFontData::m_pcFontFilePath};

namespace {

using namespace kernel;

// How the two sides write that a font doesn't say its character set.
constexpr uint32_t kNoCharset = 0xffffffff, kNoCharacterSet = 0x40000000;

// Turns a host key into a font, or fails with KVN_MARKUP_INVALID_FONTKEY, so callers never handle
// a missing font themselves. The signed indexes are cast to unsigned: a host's -1 is looked up as
// 4294967295.
fonts::Font NeedFont(const KVNFontKeyData& key) {
  const auto font = fonts::FontOf(fonts::FontKey{static_cast<uint32_t>(key.m_iFontFamilyIndex),
                                                 static_cast<uint32_t>(key.m_iFontStyleIndex),
                                                 static_cast<uint32_t>(key.m_iFontSizeIndex), key.m_cAttributes});
  Require(font.has_value(), KVN_MARKUP_INVALID_FONTKEY);
  return *font;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNGlobalFontKeyGet(const KVNFontKeyData* key, KVNFontData* data) {
  return Enter([&] {
    CheckData(data);
    // A null key asks for no font: it releases what the structure holds. CheckData comes first, so
    // the structure must be valid even then.
    if (!key) return Release(*data);
    Reset(*data);
    const fonts::Font font = NeedFont(*key);
    data->m_pcFamilyName = CopyNonEmptyText(font.family);
    // Each side has its own value for an unstated character set, so it is swapped here and swapped
    // back in KVNGlobalFontKeyCreate. Other values pass unchanged.
    data->m_eCharset = font.character_set == kNoCharacterSet ? kNoCharset : font.character_set;
    data->m_uiSize = font.size;
    data->m_cAttributes = font.attributes;
    // The file may belong to a substitute font. If none is found the call still succeeds, and the
    // path stays as Reset left it.
    const auto file = fonts::FindFontOrSubstitute(font.family, font.Has(fonts::Bold), font.Has(fonts::Italic));
    if (file) data->m_pcFontFilePath = CopyText(file->path);
  });
}

KVNResultCode KVNGlobalFontKeyCreate(const KVNFontData* data, KVNFontKeyData* key) {
  return Enter([&] {
    CheckData(data);
    CheckData(key);
    const std::string family = TextFromHost(data->m_pcFamilyName);
    // LoadFonts has to come first, since FindFont is asked only once it succeeds. The family
    // itself must be found here; no substitute is accepted, unlike for the file path in
    // KVNGlobalFontKeyGet.
    Require(fonts::LoadFonts() && fonts::FindFont(family), KVN_MARKUP_CANNOT_CREATE_FONTKEY);
    // The size is cut to 16 bits, so 65548 would become 12.
    const fonts::FontKey found =
        fonts::KeyOf({family, data->m_eCharset == kNoCharset ? kNoCharacterSet : data->m_eCharset,
                      static_cast<uint16_t>(data->m_uiSize), data->m_cAttributes});
    *key = {sizeof *key, static_cast<int32_t>(found.family), static_cast<int32_t>(found.style),
            static_cast<int32_t>(found.size), found.attributes};
  });
}

KVNResultCode KVNGlobalFontTextBoxGet(const KVNFontKeyData* key, const char* text, double* width, double* height) {
  return Enter([&] {
    // Missing outputs and missing inputs have different codes, and the outputs are checked first.
    Require(width && height, KVN_ERROR);
    Require(key && text, KVN_INVALID_ENTITY_NULL);
    const fonts::TextShape shape = fonts::ShapeOf(TextFromHost(text), NeedFont(*key));
    *width = shape.width;
    *height = shape.height;
  });
}

KVNResultCode KVNGlobalFontTextBoxAndScaleGet(const KVNFontKeyData* key, const char* text, double* width,
                                              double* inverse_scale, double* scale) {
  // A scale of 0.5 gives an inverse of 2.
  return Enter([&] {
    Require(key && text && width && inverse_scale && scale, KVN_INVALID_ENTITY_NULL);
    const fonts::Font font = NeedFont(*key);
    *width = fonts::ShapeOf(TextFromHost(text), font).width;
    *scale = fonts::ScaleOf(font);
    *inverse_scale = 1 / *scale;
  });
}

KVNResultCode KVNGlobalFontTextTessellationGet(const KVNFontKeyData* key, const char* text,
                                               KVNEntityHandle* tessellation, double* tolerance) {
  return Enter([&] {
    Require(text && tolerance && tessellation, KVN_ERROR);
    // A null key discards an earlier result. The host's handle is cleared before the lookup, so it
    // ends up null in any case, but the markup is deleted only if it is free standing.
    if (!key) {
      auto* const old = Find<TessellationMarkup>(std::exchange(*tessellation, nullptr));
      if (old && old->IsFreeStanding()) delete old;
      return;
    }
    const fonts::Font font = NeedFont(*key);
    constexpr double kFinest = 1e-5;
    // Written as a negation so that NaN is replaced along with zero and negative values. The
    // default goes back to the host through the same pointer.
    if (!(*tolerance > 0)) *tolerance = fonts::kOutlineTolerance;
    auto markup = Make<TessellationMarkup>();
    markup->label = TextFromHost(text);
    MarkupWriter writer(*markup);
    // Tolerances below kFinest are raised for the outline only: 1e-7 is computed with 1e-5, while
    // the host's variable still reads 1e-7. The triangles are flat, with z at 0.
    for (const Triangle2& triangle : fonts::ShapeOf(markup->label, font, std::max(*tolerance, kFinest)).triangles)
      for (const Vec2& corner : triangle) writer.AddPoint(Drawing::Triangles, {corner.x, corner.y, 0});
    *tessellation = HandleOf(markup.Release());
  });
}
