#include "kernel/formats/shared/origin.h"

#include <algorithm>

#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/xml.h"
#include "kernel/pictures/bitmap_head.h"

namespace kvn::kernel {

std::string TimeText(const std::tm& time) {
  char text[64];
  return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &time)};
}

std::string TimeText(int64_t seconds) {
  const std::time_t time = seconds;
  std::tm parts{};
  return gmtime_r(&time, &parts) ? TimeText(parts) : std::string();
}

std::string TimeOfJulianDay(int32_t day, int32_t thousandths) {
  constexpr int64_t kDayOf1970 = 2440588, kSecondsOfDay = 86400;
  return day < kDayOf1970 ? std::string() : TimeText((day - kDayOf1970) * kSecondsOfDay + thousandths / 1000);
}

std::string TextOf(const std::vector<FileProperty>& properties, uint32_t number) {
  const auto property = std::ranges::find(properties, number, &FileProperty::number);
  if (property == properties.end()) return {};
  if (const auto* const time = std::get_if<TimeValue>(&property->value)) return TimeText(int64_t{time->seconds});
  const auto* const text = std::get_if<std::string>(&property->value);
  return text ? *text : std::string();
}

FileInformation SummaryOf(std::string_view stream) {
  constexpr uint32_t kSaved = 13, kProgram = 18;
  const std::vector<FileProperty> properties = ReadProperties(stream);
  const std::string program = TextOf(properties, kProgram);
  return {.system = program, .program = program, .time = TextOf(properties, kSaved)};
}

FileInformation OriginIn(std::string_view xml, const OriginElements& elements) {
  FileInformation information;
  const std::pair<std::string_view, std::string*> texts[] = {{elements.system, &information.system},
                                                             {elements.program, &information.program},
                                                             {elements.version, &information.version},
                                                             {elements.time, &information.time}};
  for (XmlReader reader(xml); reader.Next() && !reader.IsEnd(elements.around);)
    for (const auto& [name, text] : texts)
      if (!name.empty() && reader.IsStart(name) && text->empty()) *text = reader.Content();
  return information;
}

std::string BitmapFile(std::string_view bitmap) {
  const auto header = LittleEndian<uint32_t>(bitmap, 0), compression = LittleEndian<uint32_t>(bitmap, 16),
             named_colors = LittleEndian<uint32_t>(bitmap, 32);
  const auto bits = LittleEndian<uint16_t>(bitmap, 14);
  constexpr uint32_t kMasks = 3, kOldHeader = 40;
  const uint64_t masks = compression == kMasks && header == kOldHeader ? 12 : 0;
  const uint64_t colors = named_colors ? named_colors : bits <= 8 ? 1u << bits : 0;
  const uint64_t rows_at = header + masks + 4 * colors;
  return rows_at < bitmap.size() ? HeadOfBitmap(bitmap.size(), rows_at).append(bitmap) : std::string();
}

}  // namespace kvn::kernel
