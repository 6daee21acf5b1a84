/*
 * Decodes numbers, texts, links and references from bytes, and builds the pieces of an object from
 * them: properties, settings, prototypes, references and looks. The first byte of a value mostly
 * tells its form, so callers peek or test for a mark before they choose how to read on, and a
 * wrong choice shifts all that follows. Texts go into a list that the caller owns and may share
 * among several inputs, so the order of reading decides which text a place means.
 */
#include "kernel/formats/catia/object_input.h"

#include <algorithm>

#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::catia {
namespace {

constexpr uint8_t kNone = 0xFE, kLink = 0xE5;
constexpr uint8_t kOfAnother = 0xFD;  // a property of another object, by that and its name
constexpr uint8_t kIsList = 0x20;

}  // namespace

// A plain number is an object of the same container, and a link with 0 behind it goes to
// elsewhere. The other forms are read to their end and leave nothing in the property.
void ReadReference(ObjectInput& in, Property& property) {
  if (in.IsLinkNext()) {
    const uint32_t object = in.ReadLink().object;
    if (in.Whole() == 0) property.elsewhere.push_back(object);  // else of another document
  } else if (in.Passes(kOfAnother)) {
    in.Whole();
    in.Text();
  } else {
    property.objects.push_back(in.Whole());
  }
}

namespace {

void ReadValue(ObjectInput& in, Property& property) {
  constexpr uint8_t kInCatalog = 0xE8;
  // An absent value adds nothing: a list of 3 numbers with one absent leaves 2, so places in the
  // result needn't match those in the input.
  if (in.PassesNone()) return;
  if (property.kind == ValueKind::Text || property.kind == ValueKind::LongText) {
    const std::string_view text = in.Text();
    // The text is read even if one is kept already, because Text() moves the input on and may add
    // a text that later places count.
    if (property.text.empty()) property.text = text;
  } else if (property.kind == ValueKind::Real) {
    property.numbers.push_back(in.Number());
  } else if (property.kind == ValueKind::Byte) {
    in.Pass(1);
  } else if (in.IsLinkNext()) {
    in.ReadLink();
    in.Whole();
  } else {
    property.numbers.push_back(in.Whole());
    if (in.IsLinkNext()) in.ReadLink();
    else if (in.IsNext(kInCatalog)) in.Pass(3);
  }
}

}  // namespace

bool ObjectInput::Passes(uint8_t byte) {
  const bool is_next = IsNext(byte);
  if (is_next) in_.Pass(1);
  return is_next;
}

bool ObjectInput::PassesNone() { return Passes(kNone); }

void ObjectInput::Expect(uint8_t byte) {
  if (Byte() != byte) throw Unreadable{"an object of unknown form"};
}

// One byte from 0x81 to 0xD0 stands for 0 to 79, and a pair from 0xD1 on for up to 5119: 0xD2 0x05
// is 1 * 256 + 5 = 261. After 0x80 the number stands in four bytes. None gives 0 too, so a caller
// that must tell it from a stored zero has to ask PassesNone first.
uint32_t ObjectInput::Whole() {
  constexpr uint8_t kLong = 0x80, kFirst = 0x81, kFirstPair = 0xD1, kLastPair = 0xE4;
  const uint8_t first = Byte();
  if (first == kNone) return 0;
  if (first == kLong) return in_.Get<uint32_t>();
  if (first < kFirst || first > kLastPair) throw Unreadable{"a number of unknown form"};
  return first < kFirstPair ? first - kFirst : (first - kFirstPair) * 256u + Byte();
}

double ObjectInput::Number() {
  constexpr uint8_t kStored = 0xE6, kOne = 0xE7, kZero = 0xE8, kMinusOne = 0xE9;
  switch (Byte()) {
    case kStored:
      return in_.Get<double>();
    case kOne:
      return 1;
    case kZero:
      return 0;
    case kMinusOne:
      return -1;
    default:
      throw Unreadable{"a number of unknown form"};
  }
}

size_t ObjectInput::Count() {
  const size_t count = CheckedCount(Whole(), in_.left());
  // A count above zero has another number behind it, which must be passed to reach the first
  // value.
  if (count > 0) Whole();
  return count;
}

std::string_view ObjectInput::NewText() {
  const uint8_t length = Byte();  // and one more
  // The byte 6 means five bytes of text and 1 an empty one, while 0 means that the length follows
  // in four bytes.
  return in_.Take(length ? length - 1u : in_.Get<uint32_t>());
}

std::string_view ObjectInput::Text() {
  constexpr uint8_t kPlace = 0x32, kFirstPlace = 0x34;
  // Peeks, since a byte below 0x32 is the length that NewText reads itself. At the end of the
  // input the 0 leads there too.
  const uint8_t first = static_cast<uint8_t>(in_.left() ? in_.rest()[0] : 0);
  if (first >= kPlace) {
    in_.Pass(1);
    // Short places count from 0 and long ones from 1: the byte 0x36 is place 2, and a stored 5 is
    // place 4. A stored 0 wraps to the largest size_t, which the check below refuses.
    const size_t place = first >= kFirstPlace ? first - kFirstPlace : in_.Get<uint32_t>() - size_t{1};
    if (place >= texts_.size()) throw Unreadable{"a name that isn't there"};
    return texts_[place];
  }
  const std::string_view text = NewText();
  // Empty texts get no place; keeping them would shift the places of all texts after them.
  if (!text.empty()) texts_.push_back(text);
  return text;
}

uint32_t ObjectInput::NumberOfObject() {
  constexpr uint8_t kNumber = 0xEA;
  Expect(kNumber);
  return in_.Get<uint32_t>();
}

void ObjectInput::PassStamp() {
  constexpr uint8_t kShort = 0x80;
  if (Passes(kShort)) return in_.Pass(5);
  Expect(kNone);
  in_.Pass(17);
}

bool ObjectInput::IsLinkNext() const { return IsNext(kLink); }

ObjectInput::Link ObjectInput::ReadLink() {
  constexpr size_t kObject = 25, kTime = 4;
  Expect(kLink);
  const std::string_view link = in_.Take(in_.Get<uint32_t>());
  // Take has passed the whole link by now, so one too short for both numbers gives zeros and the
  // input stays in step. In a longer one the time is found from the end: in 40 bytes, the object
  // is at 25 and the time at 36.
  if (link.size() < kObject + kTime) return {};
  return {LittleEndian<uint32_t>(link, kObject), LittleEndian<uint32_t>(link, link.size() - kTime)};
}

Property ReadProperty(ObjectInput& in) {
  constexpr uint8_t kHasMore = 0xE9, kHasNotes = 1;
  Property property;
  property.name = in.Text();
  in.Whole();
  const bool has_more = in.Byte() == kHasMore;
  property.is_list = in.Byte() & kIsList;
  property.kind = static_cast<ValueKind>(in.Byte());
  const uint8_t more = has_more ? in.Byte() : 0;
  in.Text();
  if (!property.is_list) ReadValue(in, property);
  else if (!in.PassesNone())
    for (size_t left = in.Count(); left > 0; --left) ReadValue(in, property);
  if (more & kHasNotes) {
    for (int i = 0; i < 5; ++i) in.Whole();
    const auto pass_texts = [&] {
      // The count is stored as a negative number: 0xFFFFFFFE is -2 and passes two texts, while
      // zero or more passes none.
      for (auto texts = static_cast<int32_t>(in.Whole()); texts < 0; ++texts) in.Text();
    };
    pass_texts();
    if (in.Whole()) in.Number();
    pass_texts();
  }
  if (!in.PassesNone()) in.Text();  // release 17 may leave any text there
  return property;
}

Setting ReadSetting(ObjectInput& in) {
  Setting setting;
  in.Whole();
  const auto kind = static_cast<ValueKind>(in.Whole());
  in.Whole();
  if (!in.PassesNone()) setting.measure = in.Text();
  if (kind == ValueKind::Text) setting.value = in.Text();
  else if (kind == ValueKind::Real || kind == ValueKind::MeasuredReal) setting.value = in.Number();
  else setting.value = in.Whole();
  return setting;
}

void ReadPrototype(ObjectInput& in, Object& object) {
  if (!in.IsLinkNext()) {
    object.prototype = in.Whole();
    return;
  }
  const ObjectInput::Link link = in.ReadLink();
  object.prototype = link.object;
  object.time = link.time;
  object.document = in.Whole();
}

void ReadReferences(ObjectInput& in, bool have_times, Object& object) {
  constexpr uint8_t kParameter = 0xFB;
  constexpr size_t kMostProperties = 2000;
  // Each name below is searched for among the properties one by one, so this limit bounds the
  // work.
  if (object.properties.size() > kMostProperties) throw Unreadable{"an object with too many properties"};
  while (!in.PassesNone()) {
    const std::string_view name = in.Text();
    const auto property = std::ranges::find(object.properties, name, &Property::name);
    if (property == object.properties.end()) throw Unreadable{"a reference without a name"};
    // Drops the numbers that ReadProperty left, so a property named here has references in their
    // place.
    property->numbers.clear();
    if (property->kind == ValueKind::Parameter) {  // as many as have marks
      if (property->is_list) in.Count();
      in.Text();
      while (in.Passes(kParameter)) ReadReference(in, *property);
      continue;
    }
    // kOfAnother stands where the count would be, so such a list is read as one reference without
    // a number behind it. With a count of 3 and have_times, three references follow, each with a
    // number to pass.
    const bool has_count = property->is_list && !in.IsNext(kOfAnother);
    for (size_t left = has_count ? in.Count() : 1; left > 0; --left) {
      ReadReference(in, *property);
      if (has_count && have_times) in.Whole();
    }
  }
}

void ReadLooks(ObjectInput& in, bool have_texts, Object& object) {
  enum Kind : uint32_t { Nothing = 0, Number = 6, Text = 11, Bytes = 13, OtherText = 14 };
  constexpr uint8_t kNoBytes = 0xE6;
  for (uint32_t left = in.Whole(); left > 0; --left) {
    const std::string_view name = in.Text();
    switch (in.Whole()) {
      case Number:
        in.Number();
        break;
      case Bytes:
        // The length is the byte less 0xE6, wrapped to eight bits: 0xEA gives 4, and 0x02 gives
        // 28. Looks of other kinds are read just to reach the next one.
        object.looks.emplace_back(name, in.Take(static_cast<uint8_t>(in.Byte() - kNoBytes)));
        break;
      case Text:
      case OtherText:
        if (have_texts) in.Text();
        break;
      case Nothing:
        break;
      default:
        in.Whole();
    }
  }
}

}  // namespace kvn::kernel::catia
