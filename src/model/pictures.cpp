// The global table of pictures, and the conversion of pictures that stand in no table.
#include <kvnlibs/graphics.h>

#include "model/table_functions.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNGraphPictureData>{&KVNGraphPictureData::m_pucBinaryData};

namespace {

using kernel::PictureFormat;

// By the formats of the interface.
constexpr PictureFormat kFormats[] = {PictureFormat::Png,         PictureFormat::Jpg,     PictureFormat::Bmp,
                                      PictureFormat::RawRgb,      PictureFormat::RawRgba, PictureFormat::RawGrey,
                                      PictureFormat::RawGreyAlpha};

PictureFormat FormatOf(uint32_t format) {
  return format < std::size(kFormats) ? kFormats[format] : PictureFormat::Unknown;
}

void Fill(const kernel::PictureValues& picture, KVNGraphPictureData& data) {
  const auto* const format = std::find(std::begin(kFormats), std::end(kFormats), picture.format);
  Require(format != std::end(kFormats), KVN_INVALID_PICTURE_FORMAT);
  data.m_eFormat = static_cast<uint32_t>(format - kFormats);
  data.m_uiPixelWidth = picture.width;
  data.m_uiPixelHeight = picture.height;
  CopyArray(picture.bytes, data.m_pucBinaryData, data.m_uiSize);
}

kernel::PictureValues PictureOf(const KVNGraphPictureData& data, PictureFormat format) {
  const auto bytes = ArrayOf(data.m_pucBinaryData, data.m_uiSize);
  const bool is_raw = kernel::IsRaw(format);
  kernel::PictureValues picture{
      format, {bytes.begin(), bytes.end()}, is_raw ? data.m_uiPixelWidth : 0, is_raw ? data.m_uiPixelHeight : 0};
  Require(kernel::IsSound(picture), KVN_ERROR);
  return picture;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNGlobalGetGraphPictureData(uint32_t index, KVNGraphPictureData* data) {
  return GetEntry(
      index, data, kernel::kNoIndex, [](uint32_t index) { return Tables().pictures.At(index); },
      KVN_INVALID_PICTURE_INDEX,
      [](const kernel::Picture& picture, KVNGraphPictureData& data) { Fill(picture.values, data); });
}

KVNResultCode KVNGlobalInsertGraphPicture(const KVNGraphPictureData* data, uint32_t* index) {
  return InsertEntry(data, index, Tables().pictures, [](const KVNGraphPictureData& data) {
    return Tables().AddPicture(PictureOf(data, FormatOf(data.m_eFormat)));
  });
}

KVNResultCode KVNGlobalConvertPictureData(const KVNGraphPictureData* source, KVNGraphPictureData* result) {
  return Enter([&] {
    CheckData(result);
    if (!source) {
      Release(*result);
      return;
    }
    CheckData(source);
    // A source may also name a format that the tables don't hold, by the kernel's own code.
    PictureFormat format = FormatOf(source->m_eFormat);
    if (format == PictureFormat::Unknown) format = static_cast<PictureFormat>(source->m_eFormat);
    const auto converted = kernel::Convert(PictureOf(*source, format), FormatOf(result->m_eFormat));
    Require(converted.has_value(), KVN_ERROR);
    Fill(*converted, *result);
  });
}
