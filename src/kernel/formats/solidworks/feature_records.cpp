/*
 * Collects the features in a stream, with their values, without knowing the layout of everything
 * between them. The two bytes before the first text, together with the text mark, become the
 * pattern that finds each further record. ReadRecord reads one at fixed distances and either adds
 * a feature or gives a value to the last one, so the order of the stream matters.
 */
#include "kernel/formats/solidworks/feature_records.h"

#include <algorithm>

#include "base/stored_text.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::solidworks {
namespace {

using std::string_view_literals::operator""sv;

constexpr std::string_view kText = "\xFF\xFE\xFF"sv;

std::string ReadText(std::string_view stream, size_t& at) {
  constexpr size_t kLong = 255;
  at += kText.size();
  size_t length = LittleEndian<uint8_t>(stream, at++);
  if (length == kLong) length = LittleEndian<uint16_t>(stream, at), at += 2;
  // Damaged lengths may lead behind the end, where substr would throw; this way the text is just
  // empty.
  const size_t begin = std::min(at, stream.size());
  at += 2 * length;
  return FromUtf16(stream.substr(begin, 2 * length));
}

// Empty where there is a number in its place, whose highest bit is set.
std::string_view ClassBefore(std::string_view stream, size_t end) {
  constexpr size_t kLongest = 64, kHeader = 6;
  if (end == 0 || stream[end - 1] & 0x80) return {};
  // The length isn't known from behind, so each is tried until the number before the name agrees:
  // for 9 letters the length stands at end - 11 and 0xFFFF at end - 15.
  for (size_t size = 1; size < kLongest && size + kHeader <= end; ++size)
    if (LittleEndian<uint16_t>(stream, end - size - 2) == size &&
        LittleEndian<uint16_t>(stream, end - size - kHeader) == 0xFFFF)
      return stream.substr(end - size, size);
  return {};
}

// Parts that came before have numbers. The first that has its class in this place follows, with all others.
void ReadParts(std::string_view stream, size_t at, FeatureRecord& record) {
  constexpr uint16_t kMost = 255, kLongNumber = 0x7FFF;
  uint32_t count = LittleEndian<uint16_t>(stream, at);
  if (count > kMost) count = 0;
  at += 2;
  for (; record.parts_before < count; ++record.parts_before) {
    uint32_t number = LittleEndian<uint16_t>(stream, at);
    const bool is_long = number == kLongNumber;
    if (is_long) number = LittleEndian<uint32_t>(stream, at + 2);
    // The highest bit marks a class instead of a number, as in 0xFFFF. With a count of 5 and three
    // numbers before it, parts_before is 3 and parts_behind 2.
    if (number >> (is_long ? 31 : 15)) break;
    record.highest_part = std::max(record.highest_part, number);
    at += is_long ? 6 : 2;
  }
  record.parts_behind = count - record.parts_before;
  // Parts that follow here have unknown sizes, so the state can be found only where there are
  // none.
  if (record.parts_behind == 0) record.is_suppressed = LittleEndian<uint32_t>(stream, at + 4) == 1;
}

// A feature, or a value of the last one. Answers where its texts end.
size_t ReadRecord(std::string_view stream, size_t at, std::vector<FeatureRecord>& records, Quota& nodes) {
  constexpr uint32_t kValue = UINT32_MAX;
  constexpr size_t kMostValues = 1000;
  FeatureRecord record;
  record.class_name = ClassBefore(stream, at);
  if (record.class_name.empty() && at >= 2) record.class_number = LittleEndian<uint16_t>(stream, at - 2) & 0x7FFF;
  at += 2;
  record.name = ReadText(stream, at);
  record.kind = LittleEndian<uint16_t>(stream, at + 4);
  record.number = LittleEndian<uint32_t>(stream, at + 8);
  at += 16;
  if (stream.substr(std::min(at, stream.size())).starts_with(kText)) ReadText(stream, at);  // a remark, since 2015
  if (record.number != kValue) {
    ReadParts(stream, at + 6, record);
    nodes.Take(1);
    records.push_back(std::move(record));
  } else if (!records.empty() && records.back().values.size() < kMostValues) {
    // A value before the first feature has no owner and is dropped.
    records.back().values.emplace_back(std::move(record.name), LittleEndian<double>(stream, at + 2));
  }
  return at;
}

}  // namespace

std::vector<FeatureRecord> ReadFeatureRecords(std::string_view stream, Quota& nodes) {
  std::vector<FeatureRecord> records;
  const size_t name = stream.find(kText);
  if (name == stream.npos || name < 2) return records;
  const std::string_view start = stream.substr(name - 2, 2 + kText.size());  // the class of all names comes first
  // If a record ends behind the stream, find gives npos and the loop stops.
  for (size_t at = name - 2; at != stream.npos;) at = stream.find(start, ReadRecord(stream, at, records, nodes));
  return records;
}

}  // namespace kvn::kernel::solidworks
