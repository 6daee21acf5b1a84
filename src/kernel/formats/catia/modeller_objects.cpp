/*
 * Finds the modeller's records in raw bytes and decodes the numbers in them. The constructor scans
 * the bytes once for each of two layouts, keeps the result with more records and indexes it by
 * number. An object's content is a view into those bytes, which therefore have to outlive it.
 * ObjectReader then reads such content from front to back, choosing by the object's form how
 * numbers, references and signs are packed. At charges the size of what it hands out, so that
 * objects which refer to each other can't cause endless work.
 */
#include "kernel/formats/catia/modeller_objects.h"

#include <algorithm>
#include <utility>

#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::catia {
namespace {

using Form = ModellerObject::Form;

// The lowest two bits of its first byte tell how a number is packed.
enum Packing : uint8_t { Long, Small, LongAhead, SmallAhead };

// The first byte has the highest bits, and how many bytes follow.
uint32_t LongNumber(uint8_t first, Bytes& in) {
  // Two bits for the packing, two for how many bytes follow, four for the highest bits. The rest
  // comes lowest byte first: 0x14 then 0x02 gives 1 * 256 + 2 = 258.
  const size_t size = first / 4 % 4;
  if (size == 0) throw Unreadable{"number of an object"};
  uint32_t number = first / 16;
  const std::string_view bytes = in.Take(size);
  for (size_t i = size; i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[i]);
  return number;
}

int32_t PackedNumber(Bytes& in) {
  const auto first = in.Get<uint8_t>();
  switch (first % 4) {
    case Long:
      return static_cast<int32_t>(LongNumber(first, in));
    case Small:
      return first / 4;
    case SmallAhead:
      // Division drops the two packing bits, and the 1 keeps 0 from having two forms: 3 gives -1,
      // 11 gives -3.
      return -first / 4 - 1;
    default:
      throw Unreadable{"number of an object"};
  }
}

// A number without those of its bytes that are 0: the first one tells which follow, or is a small number itself.
uint32_t SparseNumber(Bytes& in) {
  constexpr uint8_t kSmall = 0x80, kLowest = 0x08;
  const auto first = in.Get<uint8_t>();
  // 0x85 is the number 5 itself.
  if (first >= kSmall) return first - kSmall;
  uint32_t number = 0;
  // Bits 3 to 6 stand for bytes 0 to 3: 0x10 followed by 0x02 gives 2 * 256 = 512.
  for (int i = 0; i < 4; ++i)
    if (first & kLowest << i) number |= uint32_t{in.Get<uint8_t>()} << 8 * i;
  return number;
}

// Older releases had larger numbers for them.
uint8_t NewerType(uint16_t older) {
  struct Family {
    uint16_t first, last;
    uint8_t newer;
  };
  constexpr Family kFamilies[] = {{0x0A, 0x0E, 0x02},  {0x64, 0x65, 0x0E},   {0x96, 0x98, 0x18},   {0xBF, 0xC1, 0x23},
                                  {0xC8, 0xCC, 0x27},  {0xD2, 0xD4, 0x2C},   {0xD8, 0xD8, 0x32},   {0xE7, 0xE7, 0x34},
                                  {0xF1, 0xF5, 0x37},  {0x1F4, 0x1F4, 0x5B}, {0x1FE, 0x201, 0x5D}, {0x208, 0x209, 0x61},
                                  {0x20D, 0x20D, 0x65}};
  // Types keep their order within a family: 0xC9 is the second of its own and becomes 0x28. The 0
  // below marks a type to be skipped.
  for (const Family& family : kFamilies)
    if (older >= family.first && older <= family.last) return static_cast<uint8_t>(family.newer + older - family.first);
  return 0;
}

// Bodies tell whether whole numbers have 4 bytes: one comes behind what they refer to.
bool HasPlainNumbers(const std::vector<ModellerObject>& objects) try {
  const auto body = std::ranges::find(objects, ModellerObject::Body, &ModellerObject::type);
  if (body == objects.end()) return false;
  ObjectReader in(*body);
  in.References();
  // A small number of 4 bytes has three zeros behind its lowest byte. The length is given since
  // the literal would otherwise end at its first zero.
  return in.bytes().left() > 4 && in.bytes().rest().substr(1, 3) == std::string_view("\0\0\0", 3);
} catch (const Unreadable&) {
  return false;
}

}  // namespace

ModellerObjects::ModellerObjects(std::string_view modelled) : allowance_(modelled.size()) {
  // Among numbers of either form, bytes may look like a record of the other.
  ReadNewer(modelled);
  // This also empties the list, so that the second scan counts its own records alone. On a tie the
  // newer layout wins.
  std::vector<ModellerObject> newer = std::exchange(all_, {});
  ReadOlder(modelled);
  if (newer.size() >= all_.size()) all_ = std::move(newer);
  // Where a number occurs twice, the later record counts.
  for (size_t i = 0; i < all_.size(); ++i) places_[all_[i].number] = i;
}

// Records of several families: long ones and short ones, with bytes for the object's number or the distance from the last.
void ModellerObjects::ReadNewer(std::string_view modelled) {
  constexpr uint8_t kLong = 0xa5, kLongest = 0xa8, kShort = 0xb2, kLastShort = 0xb5;
  constexpr std::string_view kMarks = "\x03\x0b\x13\x83";
  Form form = Form::Packed;
  uint32_t number = 0;
  for (size_t at = 0; at < modelled.size();) {
    const size_t left = modelled.size() - at;
    const auto byte = [&](size_t i) { return static_cast<uint8_t>(modelled[at + i]); };
    const uint8_t family = byte(0);
    const bool is_long = family >= kLong && family <= kLongest;
    const bool is_short = family >= kShort && family <= kLastShort;
    // The family's place in its row gives the bytes of the number: 0xb3 is the second short one,
    // so 2 bytes follow the 4 of the start and the content begins at 6.
    const size_t size_of_number = family - (is_long ? kLong : kShort) + 1, start = is_long ? 7 : 4;
    const size_t head = start + size_of_number;
    const bool is_record = (is_long || is_short) && head <= left && kMarks.find(modelled[at + 1]) != kMarks.npos;
    const size_t size = !is_record ? 0 : is_long ? LittleEndian<uint32_t>(modelled, at + 3) : byte(3);
    // is_record has made sure that head fits, so the subtraction can't wrap. After a miss the scan
    // moves on by one byte, as a record may begin anywhere.
    if (!is_record || size > left - head) {
      ++at;
      continue;
    }
    // The first record decides for all that follow.
    if (all_.empty() && size_of_number == 4) form = Form::Numbered;
    Bytes own(modelled.substr(at + start, size_of_number));
    try {
      // Packed numbers are steps from the last record: after 40, a step of 2 gives 42. If reading
      // throws, the last number stays as it was.
      number = form == Form::Numbered ? own.Get<uint32_t>() : number + PackedNumber(own);
    } catch (const Unreadable&) {  // it wasn't a record
      ++at;
      continue;
    }
    all_.push_back({byte(2), form, number, modelled.substr(at + head, size)});
    at += head + size;
  }
  if (form == Form::Packed && HasPlainNumbers(all_))
    for (ModellerObject& object : all_) object.form = Form::Plain;
}

void ModellerObjects::ReadOlder(std::string_view modelled) {
  constexpr std::string_view kBegin = "\xE5\x0D";
  constexpr size_t kHead = 13;
  // The search goes on one byte later even after a record, so records inside the content of
  // another are found too.
  for (size_t at = 0; (at = modelled.find(kBegin, at)) != modelled.npos; ++at) {
    Bytes in(modelled.substr(at));
    if (in.left() < kHead) break;
    in.Pass(3);
    const uint8_t type = NewerType(in.Get<uint16_t>());
    const auto size = in.Get<uint32_t>(), number = in.Get<uint32_t>();
    if (type && size <= in.left()) all_.push_back({type, Form::Older, number, in.Take(size)});
  }
}

const ModellerObject& ModellerObjects::At(uint32_t number) const {
  const auto found = places_.find(number);
  if (found == places_.end()) throw Unreadable{"object that isn't there"};
  Charge(all_[found->second].content.size());
  return all_[found->second];
}

void ModellerObjects::Charge(size_t size) const {
  if (!allowance_.Take(size)) throw Unreadable{"objects that are used too often"};
}

int32_t ObjectReader::Whole() { return Is(Form::Older) || Is(Form::Plain) ? in_.Get<int32_t>() : PackedNumber(in_); }

size_t ObjectReader::Count() { return SparseNumber(in_); }

std::vector<uint32_t> ObjectReader::References() { return References(SparseNumber(in_)); }

std::vector<uint32_t> ObjectReader::References(size_t count) {
  // A reference takes at least one byte, so the count is checked against the bytes left before
  // memory is taken.
  std::vector<uint32_t> references(CheckedCount(static_cast<double>(count), in_.left()));
  for (uint32_t& reference : references) reference = Reference();
  return references;
}

std::vector<uint32_t> ObjectReader::KnownReferences(size_t count) {
  // Forms with numbers store how many references follow; for the others the caller's count decides
  // where the next field begins.
  std::vector<uint32_t> references = HasNumbers() ? References() : References(count);
  if (references.size() < count) throw Unreadable{"object that refers to nothing"};
  return references;
}

Interval ObjectReader::Range() {
  const auto from = in_.Get<double>();
  return {from, in_.Get<double>()};
}

uint32_t ObjectReader::Reference() {
  if (HasNumbers()) return SparseNumber(in_);
  const auto first = in_.Get<uint8_t>();
  const bool is_long = first % 4 == Long || first % 4 == LongAhead;
  const uint32_t distance = is_long ? LongNumber(first, in_) : first / 4;
  // Packed references are distances from the object itself, and those ahead start at 1: in object
  // 50, 0x0D leads to 47 and 0x0F to 54.
  return first % 4 == LongAhead || first % 4 == SmallAhead ? object_.number + distance + 1 : object_.number - distance;
}

bool ObjectReader::Sign() { return (Is(Form::Older) || Is(Form::Plain) ? in_.Get<int16_t>() : PackedNumber(in_)) > 0; }

std::vector<bool> ObjectReader::Signs(size_t others, size_t other_bits, size_t count) {
  std::vector<bool> signs(CheckedCount(static_cast<double>(count), 8 * in_.left()));
  if (HasNumbers()) {
    for (size_t i = 0; i < others; ++i) Sign();
    for (size_t i = 0; i < count; ++i) signs[i] = in_.Get<int16_t>() > 0;
    return signs;
  }
  // The signs follow other bits, lowest bit first, in whole bytes: behind 3 others, sign 6 is bit
  // 9, which is bit 1 of the second byte.
  const std::string_view bits = in_.Take((other_bits + count + 7) / 8);
  for (size_t i = 0; i < count; ++i) signs[i] = bits[(other_bits + i) / 8] >> (other_bits + i) % 8 & 1;
  return signs;
}

}  // namespace kvn::kernel::catia
