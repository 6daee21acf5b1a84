/*
 * Splits the container into its records and reads the packed numbers within them. The constructor
 * scans once and files each record under its number; ObjectReader then decodes the content by the
 * record's form, and the references it returns are numbers for ExactObjects::At. The contents are
 * views into the container, not copies.
 */
#include "kernel/formats/catia/exact_objects.h"

namespace kvn::kernel::catia {
namespace {

// The lowest byte comes first: 2c 01 is 300.
uint32_t LowFirst(std::string_view bytes) {
  uint32_t number = 0;
  for (size_t i = bytes.size(); i-- > 0;) number = number << 8 | static_cast<uint8_t>(bytes[i]);
  return number;
}

// Small ones take one byte, which tells of larger ones how long they are.
uint32_t PackedNumber(Bytes& in) {
  constexpr uint8_t kIsSmall = 1, kLongest = 4;
  const auto first = in.Get<uint8_t>();
  // The two lowest bits tell the kind. 15 is 21, which is 5 * 4 + 1 and so the number 5; 08
  // announces two bytes, so 08 2c 01 is 300.
  if (first % 4 == kIsSmall) return first / 4;
  if (first % 4 != 0 || first / 4 > kLongest) throw Unreadable{"number of an object"};
  return LowFirst(in.Take(first / 4));
}

}  // namespace

// Records of several families: long ones and short ones, with the object's number or with its distance from the last.
ExactObjects::ExactObjects(std::string_view modelled) : allowance_(modelled.size()) {
  constexpr uint8_t kLong = 0xa5, kNumberedLong = 0xa8, kShort = 0xb2, kNumberedShort = 0xb5;
  constexpr std::string_view kMarks = "\x03\x13\x83";
  uint32_t number = 0;
  // The longest head has 7 + 4 = 11 bytes, so all the fields read below lie within the data.
  for (size_t at = 0; at + 11 < modelled.size();) {
    const auto byte = [&](size_t i) { return static_cast<uint8_t>(modelled[at + i]); };
    const uint8_t family = byte(0);
    const bool is_long = family >= kLong && family <= kNumberedLong;
    const bool is_short = family >= kShort && family <= kNumberedShort;
    const bool is_numbered = family == kNumberedLong || family == kNumberedShort;
    const size_t size_of_number = is_numbered ? 4 : family - (is_long ? kLong : kShort) + 1;
    const size_t start = is_long ? 7 : 4, head = start + size_of_number;
    const size_t size = is_long ? Bytes(modelled.substr(at + 3)).Get<uint32_t>() : byte(3);
    // The family is tested first, as the sizes mean nothing without it. The head is compared
    // before it is subtracted, or the difference could wrap round.
    if ((!is_long && !is_short) || kMarks.find(modelled[at + 1]) == kMarks.npos || head > modelled.size() - at ||
        size > modelled.size() - at - head) {
      ++at;
      continue;
    }
    Bytes own(modelled.substr(at + start, size_of_number));
    try {
      number = is_numbered ? own.Get<uint32_t>() : number + PackedNumber(own);
    } catch (const Unreadable&) {  // it wasn't a record
      ++at;
      continue;
    }
    const std::string_view content = modelled.substr(at + head, size);
    // A plain number below 256 leaves three zero bytes after its first. The length is given
    // because a bare literal would end at its first zero.
    const bool is_plain =
        size > 4 && (content.substr(1, 3) == std::string_view("\0\0\0", 3) || content.ends_with("\xfe\xff"));
    // If a number comes twice, the later record is the one that is found, though both stay in the
    // list.
    places_[number] = all_.size();
    all_.push_back({byte(2),
                    is_numbered ? ExactObject::Form::Numbered
                    : is_plain  ? ExactObject::Form::Plain
                                : ExactObject::Form::Packed,
                    number, content});
    at += head + size;
  }
}

const ExactObject& ExactObjects::At(uint32_t number) const {
  const auto found = places_.find(number);
  if (found == places_.end()) throw Unreadable{"object that isn't there"};
  const ExactObject& object = all_[found->second];
  // Each call takes the content's size from an allowance as large as the container, which bounds
  // the work when objects name each other again and again.
  if (!allowance_.Take(object.content.size())) throw Unreadable{"objects that are used too often"};
  return object;
}

uint32_t SparseNumber(Bytes& in) {
  constexpr uint8_t kSmall = 0x80, kLowest = 0x08;
  const auto first = in.Get<uint8_t>();
  if (first >= kSmall) return first - kSmall;
  uint32_t number = 0;
  // Four bits tell which bytes are stored: 18 2c 01 is 300, and 10 02 is 512, as only the second
  // byte is there.
  for (int i = 0; i < 4; ++i)
    if (first & kLowest << i) number |= uint32_t{in.Get<uint8_t>()} << 8 * i;
  return number;
}

// Those that tell their number begin with that of their references.
ObjectReader::ObjectReader(const ExactObject& object) : object_(object), in_(object.content) {
  if (Is(ExactObject::Form::Numbered)) in_.Pass(1);
}

uint32_t ObjectReader::Whole() { return Is(ExactObject::Form::Plain) ? in_.Get<uint32_t>() : PackedNumber(in_); }

// Of those without numbers, as a distance: backwards, or ahead where the second lowest bit is set.
uint32_t ObjectReader::Reference() {
  constexpr uint8_t kIsAhead = 2;
  if (Is(ExactObject::Form::Numbered)) return SparseNumber(in_);
  // The byte is only looked at, since PackedNumber has to read it again for a distance backwards.
  // In object 100, 0d leads to 97 and 0b to 100 + 1 + 2 = 103.
  const auto first = static_cast<uint8_t>(in_.left() > 0 ? in_.rest()[0] : 0);
  if (!(first & kIsAhead)) return object_.number - PackedNumber(in_);
  in_.Pass(1);
  return object_.number + 1 + (first & 1 ? first / 4 : LowFirst(in_.Take(first / 4)));
}

uint32_t FirstReference(const ExactObject& object) {
  ObjectReader in(object);
  if (!in.Is(ExactObject::Form::Numbered)) in.Pass(1);
  return in.Reference();
}

}  // namespace kvn::kernel::catia
