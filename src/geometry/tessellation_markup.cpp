// Drawings of markups: read, made at once, or drawn step by step.
#include <kvnlibs/tessellation.h>

#include "base/text.h"
#include "frame/convert.h"
#include "kernel/fonts/font_manager.h"
#include "kernel/graphics/tables.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNTessMarkupData>{
    &KVNTessMarkupData::m_puiCodes, &KVNTessMarkupData::m_pcLabel,
    Elements{&KVNTessMarkupData::m_uiTextsSize, &KVNTessMarkupData::m_ppcTexts}};

namespace {

using namespace kernel;

constexpr uint8_t kBehaviourBits = 0x3f;

void GetMarkup(const TessellationMarkup& markup, KVNTessMarkupData& data) {
  CopyArray(markup.codes, data.m_puiCodes, data.m_uiCodesSize);
  CopyArray(markup.texts, data.m_ppcTexts, data.m_uiTextsSize,
            [](const auto& text) { return text ? CopyText(*text) : nullptr; });
  data.m_pcLabel = CopyNonEmptyText(markup.label);
  data.m_ucBehaviour = markup.behaviour;
}

Ref<TessellationMarkup> MarkupFrom(const KVNTessMarkupData& data) {
  const auto codes = ArrayOf(data.m_puiCodes, data.m_uiCodesSize);
  const auto texts = ArrayOf(data.m_ppcTexts, data.m_uiTextsSize);
  const auto each = [&](Drawing kind, auto&& is_sound, KVNResultCode code) {
    const bool complete =
        ForEachDrawing(codes, [&](const DrawingEntry& entry) { Require(entry.kind != kind || is_sound(entry), code); });
    Require(complete, KVN_INVALID_DATA);
  };
  each(
      Drawing::Font,
      [](const DrawingEntry& entry) {
        const auto key = FontOf(entry);
        return key && fonts::FontOf(*key);
      },
      KVN_TESSMARKUP_HAS_INVALID_FONTKEY);
  each(
      Drawing::Text, [&](const DrawingEntry& entry) { return !entry.codes.empty() && entry.codes[0] < texts.size(); },
      KVN_TESSMARKUP_HAS_INVALID_TEXT_INDEX);

  auto markup = Make<TessellationMarkup>();
  markup->codes.assign(codes.begin(), codes.end());
  for (const char* text : texts) markup->texts.push_back(text ? std::optional<std::string>(text) : std::nullopt);
  if (data.m_pcLabel) markup->label = data.m_pcLabel;
  markup->behaviour = data.m_ucBehaviour & kBehaviourBits;
  each(
      Drawing::Picture,
      [](const DrawingEntry& entry) {
        if (!entry.codes.empty()) Tables().pictures.Use(entry.codes[0]);
        return true;
      },
      KVN_SUCCESS);
  return markup;
}

// --- the drawing that is being made: one in the whole process

struct DrawingInProgress {
  Weak<TessellationMarkup> markup;
  std::optional<MarkupWriter> writer;
} current;

template <class F>
KVNResultCode Draw(F&& f) {
  return Enter([&] {
    Require(current.markup.get(), KVN_TESSBASE_BAD_INIT);
    f(*current.writer);
  });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNTessMarkupGet(KVNEntityHandle tessellation, KVNTessMarkupData* data) {
  return Get<TessellationMarkup>(tessellation, data, GetMarkup);
}

KVNResultCode KVNTessMarkupCreate(const KVNTessMarkupData* data, KVNEntityHandle* tessellation) {
  return Create(data, tessellation, MarkupFrom);
}

KVNResultCode KVNTessMkpInitialize() {
  return Enter([] {
    delete current.markup.get();  // one that nobody finished
    TessellationMarkup* const markup = Make<TessellationMarkup>().Release();
    current.markup = markup;
    current.writer.emplace(*markup);
  });
}

KVNResultCode KVNTessMkpSetLabel(const char* label) {
  return Draw([&](MarkupWriter&) { current.markup.get()->label = ToUtf8(label ? label : ""); });
}

KVNResultCode KVNTessMkpSetColor(uint8_t red, uint8_t green, uint8_t blue) {
  return Draw([&](MarkupWriter& writer) {
    writer.SetColor(Tables().AddColor({red / 255.f, green / 255.f, blue / 255.f}));
  });
}

KVNResultCode KVNTessMkpBeginPolyLine() {
  return Draw([](MarkupWriter& writer) { writer.EndShape(); });
}
KVNResultCode KVNTessMkpAddPolyLinePoint(double x, double y, double z) {
  return Draw([&](MarkupWriter& writer) { writer.AddPoint(Drawing::Polyline, {x, y, z}); });
}
KVNResultCode KVNTessMkpEndPolyLine() { return KVNTessMkpBeginPolyLine(); }

KVNResultCode KVNTessMkpBeginTriangles() { return KVNTessMkpBeginPolyLine(); }
KVNResultCode KVNTessMkpAddTriangle(double x1, double y1, double z1, double x2, double y2, double z2, double x3,
                                    double y3, double z3) {
  return Draw([&](MarkupWriter& writer) {
    for (Vec3 point : {Vec3{x1, y1, z1}, Vec3{x2, y2, z2}, Vec3{x3, y3, z3}})
      writer.AddPoint(Drawing::Triangles, point);
  });
}
KVNResultCode KVNTessMkpEndTriangles() { return KVNTessMkpBeginPolyLine(); }

KVNResultCode KVNTessMkpBeginPoints() { return KVNTessMkpBeginPolyLine(); }
KVNResultCode KVNTessMkpAddPoint(double x, double y, double z) {
  return Draw([&](MarkupWriter& writer) { writer.AddPoint(Drawing::Points, {x, y, z}); });
}
KVNResultCode KVNTessMkpEndPoints() { return KVNTessMkpBeginPolyLine(); }

KVNResultCode KVNTessMkpBeginMatrixMode(const double* matrix) {
  return Draw([&](MarkupWriter& writer) {
    Require(matrix, KVN_INVALID_DATA);
    Matrix4x4 placement;
    std::copy_n(matrix, 16, placement.m.begin());
    writer.BeginMatrix(placement);
  });
}
KVNResultCode KVNTessMkpEndMatrixMode() {
  return Draw([](MarkupWriter& writer) { writer.EndMatrix(); });
}

KVNResultCode KVNTessMkpSetFont(const char* family, uint32_t character_set, uint32_t size, uint8_t attributes) {
  return Draw([&](MarkupWriter& writer) {
    Require(family && fonts::FindFont(family), KVN_MARKUP_CANNOT_CREATE_FONTKEY);
    writer.SetFont(fonts::KeyOf({family, character_set, static_cast<uint16_t>(size), attributes}));
  });
}

KVNResultCode KVNTessMkpSetText(const char* text, double width, double height) {
  return Draw([&](MarkupWriter& writer) { writer.AddText(text ? text : "", width, height); });
}

KVNResultCode KVNTessMkpTerminate(KVNEntityHandle* tessellation) {
  return Draw([&](MarkupWriter&) {
    Require(tessellation, KVN_INVALID_OUTPUT_NULL);
    *tessellation = HandleOf(current.markup);
    current.markup = nullptr;
  });
}
