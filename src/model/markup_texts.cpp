// Markups that consist of text, and what all markups with texts share.
#include <kvnlibs/markup_text.h>

#include "frame/fields.h"
#include "kernel/markup/text.h"

namespace kvn {

using PropertiesData = KVNMDTextPropertiesData;
using PositionData = KVNMDTextPositionData;
using TextData = KVNMarkupTextData;
using RichTextData = KVNMarkupRichTextData;

namespace {

using kernel::CoordinateMarkup;
using kernel::RichTextMarkup;
using kernel::TextMarkup;
using kernel::TextPosition;
using kernel::TextProperties;

constexpr Record kProperties{
    Text{&PropertiesData::m_pcFont, &TextProperties::font},
    Value{&PropertiesData::m_dFontValue, &TextProperties::font_value},
    ExactFlag{&PropertiesData::m_bFontFlag, &TextProperties::font_flag},
    Numbered{&TextProperties::font_codes, &PropertiesData::m_usFontCode1, &PropertiesData::m_usFontCode2},
    Value{&PropertiesData::m_usFontCode3, &TextProperties::font_code},
    Numbered{&TextProperties::values, &PropertiesData::m_dTextValue1, &PropertiesData::m_dTextValue2,
             &PropertiesData::m_dTextValue3},
    Value{&PropertiesData::m_usTextCode, &TextProperties::values_code},
    Numbered{&TextProperties::codes, &PropertiesData::m_uiTextCode1, &PropertiesData::m_uiTextCode2,
             &PropertiesData::m_uiTextCode3}};

constexpr Record kPosition{
    Numbered{&TextPosition::vectors, &PositionData::m_sVector1, &PositionData::m_sVector2, &PositionData::m_sVector3}};

constexpr Record kText{Texts{&TextData::m_uiTextsSize, &TextData::m_ppcTexts, &TextMarkup::texts},
                       Texts{&TextData::m_uiTextList2Size, &TextData::m_ppcTextList2, &TextMarkup::more_texts},
                       Value{&TextData::m_dTextValue, &TextMarkup::value},
                       Value{&TextData::m_eFrameType, &TextMarkup::frame},
                       Value{&TextData::m_eAlignmentType, &TextMarkup::alignment},
                       Link{&TextData::m_pTextPosition, &TextMarkup::text_position}};

constexpr Record kRichText{
    Texts{&RichTextData::m_uiTextList2Size, &RichTextData::m_ppcTextList2, &RichTextMarkup::texts},
    Value{&RichTextData::m_dTextValue, &RichTextMarkup::value},
    Value{&RichTextData::m_eFrameType, &RichTextMarkup::frame},
    Value{&RichTextData::m_eAlignmentType, &RichTextMarkup::alignment},
    Link{&RichTextData::m_pTextPosition, &RichTextMarkup::text_position}};

void SetText(const TextData& data, TextMarkup& markup) {
  const auto texts = ArrayOf(data.m_ppcTexts, data.m_uiTextsSize);
  const auto more_texts = ArrayOf(data.m_ppcTextList2, data.m_uiTextList2Size);
  auto* const attached_to = NeedOrNull<kernel::Object>(data.m_pAttachedEntity);
  auto* const position = NeedOrNull<TextPosition>(data.m_pTextPosition);
  const auto append = [](std::span<char* const> from, std::vector<std::string>& to) {
    for (const char* text : from)
      if (text && *text) to.push_back(TextFromHost(text));
  };
  append(texts, markup.texts);
  append(more_texts, markup.more_texts);
  markup.frame = data.m_eFrameType;
  markup.alignment = data.m_eAlignmentType;
  if (attached_to) markup.attached_to = attached_to;
  if (position) markup.text_position.Reset(position);
}

}  // namespace

template <>
inline constexpr std::tuple kAllocated<PropertiesData> = kProperties.Allocated();
template <>
inline constexpr std::tuple kAllocated<TextData> = kText.Allocated();
template <>
inline constexpr std::tuple kAllocated<RichTextData> = std::tuple_cat(kRichText.Allocated(),
                                                                      std::tuple{&RichTextData::m_pcRichText});

}  // namespace kvn

using namespace kvn;

KVNResultCode KVNMDTextPropertiesGet(KVNEntityHandle properties, KVNMDTextPropertiesData* data) {
  return Get<TextProperties>(properties, data, kProperties);
}
KVNResultCode KVNMDTextPropertiesCreate(const KVNMDTextPropertiesData* data, KVNEntityHandle* properties) {
  return Create(data, properties, kProperties.Builds<TextProperties>());
}

KVNResultCode KVNMDTextPositionGet(KVNEntityHandle position, KVNMDTextPositionData* data) {
  return Get<TextPosition>(position, data, kPosition);
}
KVNResultCode KVNMDTextPositionCreate(const KVNMDTextPositionData* data, KVNEntityHandle* position) {
  return Create(data, position, kPosition.Builds<TextPosition>());
}

KVNResultCode KVNMarkupTextGet(KVNEntityHandle markup, KVNMarkupTextData* data) {
  return Get<TextMarkup>(markup, data, [](const TextMarkup& markup, KVNMarkupTextData& data) {
    kText(markup, data);
    data.m_pAttachedEntity = HandleOf(markup.attached_to.get());
  });
}
KVNResultCode KVNMarkupTextSet(const KVNMarkupTextData* data, KVNEntityHandle markup) {
  return Edit<TextMarkup>(data, markup, SetText);
}
KVNResultCode KVNMarkupTextCreate(const KVNMarkupTextData* data, KVNEntityHandle* markup) {
  return Create(data, markup, [](const KVNMarkupTextData& data) {
    auto markup = kernel::Make<TextMarkup>();
    SetText(data, *markup);
    return markup;
  });
}

KVNResultCode KVNMarkupRichTextGet(KVNEntityHandle markup, KVNMarkupRichTextData* data) {
  return Get<RichTextMarkup>(markup, data, [](const RichTextMarkup& markup, KVNMarkupRichTextData& data) {
    kRichText(markup, data);
    data.m_pcRichText = CopyNonEmptyText(markup.rtf);
    data.m_uiRichTextSize = markup.rtf.empty() ? 0 : static_cast<uint32_t>(markup.rtf.size() + 1);
  });
}
KVNResultCode KVNMarkupRichTextCreate(const KVNMarkupRichTextData* data, KVNEntityHandle* markup) {
  return Create(data, markup, [](const KVNMarkupRichTextData& data) {
    const auto rtf = ArrayOf(data.m_pcRichText, data.m_uiRichTextSize);
    auto markup = kRichText.Builds<RichTextMarkup>()(data);
    if (!rtf.empty()) markup->rtf.assign(rtf.data(), strnlen(rtf.data(), rtf.size() - 1));
    return markup;
  });
}

KVNResultCode KVNMarkupCoordinateGet(KVNEntityHandle markup, KVNMarkupCoordinateData* data) {
  return Get<CoordinateMarkup>(markup, data, [](const CoordinateMarkup& markup, KVNMarkupCoordinateData& data) {
    data.m_dCoordinateX = markup.coordinate.x;
    data.m_dCoordinateY = markup.coordinate.y;
    data.m_dCoordinateZ = markup.coordinate.z;
    data.m_bIs3D = markup.is_3d;
    data.m_pTextPosition = HandleOf(markup.text_position);
  });
}
KVNResultCode KVNMarkupCoordinateCreate(const KVNMarkupCoordinateData* data, KVNEntityHandle* markup) {
  return Create(data, markup, [](const KVNMarkupCoordinateData& data) {
    auto* const position = NeedOrNull<TextPosition>(data.m_pTextPosition);
    auto markup = kernel::Make<CoordinateMarkup>();
    markup->is_3d = data.m_bIs3D != 0;
    markup->coordinate = {data.m_dCoordinateX, data.m_dCoordinateY, markup->is_3d ? data.m_dCoordinateZ : 0};
    markup->text_position.Reset(position);
    return markup;
  });
}
