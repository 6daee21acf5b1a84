// Formatted texts of markups, read field by field.
#include <kvnlibs/markup_text.h>

#include "frame/convert.h"
#include "kernel/markup/rich_text.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNMkpRTFFieldData>{&KVNMkpRTFFieldData::m_pcText,
                                                           &KVNMkpRTFFieldData::m_pcFontName};

namespace {

using kernel::RichText;

// The number of the field in the upper half, the place within it in the lower.
constexpr uint32_t kHalf = 16, kLowerHalf = 0xffff;

KVNResultCode GetField(KVNEntityHandle rtf, KVNMkpRTFFieldData* data) {
  return Enter([&] {
    Require(data, KVN_INVALID_DATA_STRUCT_NULL);
    if (!rtf) return Release(*data);
    data->m_uiSymbolClass = 0;
    data->m_pcText = data->m_pcFontName = nullptr;
    RichText::Position position{data->m_uiFieldPosition >> kHalf, data->m_uiFieldPosition & kLowerHalf};
    const auto piece = Need<RichText>(rtf).Read(position);
    Require(piece.has_value(), KVN_ERROR);
    if (position.offset > kLowerHalf) position = {position.field + 1, 0};
    const kernel::TextFormat& format = piece->format;
    data->m_iFormatValue1 = format.color;
    data->m_iFormatValue2 = format.character_set;
    data->m_iFormatValue3 = format.shift;
    data->m_fFormatValue = format.size;
    data->m_ucFormatFlag = format.attributes;
    data->m_uiSymbolClass = piece->symbol ? piece->symbol + 1 : 0;
    data->m_pcFontName = CopyText(format.font);
    data->m_pcText = CopyText(piece->text);
    data->m_uiFieldPosition = static_cast<uint32_t>(position.field << kHalf | position.offset);
  });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNMkpRTFInit(const char* text, KVNEntityHandle* rtf) {
  return Enter([&] {
    Require(rtf, KVN_INVALID_ENTITY_NULL);
    *rtf = nullptr;
    auto made = kernel::Make<RichText>(text ? text : "");
    Require(!made->IsEmpty(), KVN_ERROR);
    *rtf = HandleOf(made.Release());
  });
}
KVNResultCode KVNMkpRTFFieldCreate(const char* text, KVNEntityHandle* rtf) { return KVNMkpRTFInit(text, rtf); }

KVNResultCode KVNMkpRTFGetField(KVNEntityHandle rtf, KVNMkpRTFFieldData* data) { return GetField(rtf, data); }
KVNResultCode KVNMkpRTFFieldGet(KVNEntityHandle rtf, KVNMkpRTFFieldData* data) { return GetField(rtf, data); }

KVNResultCode KVNMkpRTFDelete(KVNEntityHandle rtf) {
  return Enter([&] { delete &Need<RichText>(rtf, KVN_ERROR); });
}
KVNResultCode KVNMkpRTFFieldDelete(KVNEntityHandle rtf) { return KVNMkpRTFDelete(rtf); }
