#include "kernel/formats/catia/objects.h"

#include <algorithm>
#include <map>
#include <optional>

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::catia {
namespace {

enum Kind : uint8_t { Real = 7, Parameter = 11, Text = 18, MeasuredReal = 21, LongText = 29 };
enum Flags : uint8_t { IsList = 0x20 };

// Numbers, texts and references, each with a byte that tells how it is stored.
class Input {
 public:
  // The texts are those met so far; names repeat often.
  Input(std::string_view bytes, std::vector<std::string_view>& texts) : in_(bytes), texts_(texts) {}

  size_t left() const { return in_.left(); }
  uint8_t Byte() { return in_.Get<uint8_t>(); }
  bool IsNext(uint8_t byte) const { return in_.left() && static_cast<uint8_t>(in_.rest()[0]) == byte; }
  bool Passes(uint8_t byte) {
    const bool is_next = IsNext(byte);
    if (is_next) in_.Pass(1);
    return is_next;
  }
  bool PassesNone() { return Passes(kNone); }
  void Expect(uint8_t byte) {
    if (Byte() != byte) throw Unreadable{"an object of unknown form"};
  }

  uint32_t Whole() {
    constexpr uint8_t kLong = 0x80, kFirst = 0x81, kFirstPair = 0xD1, kLastPair = 0xE4;
    const uint8_t first = Byte();
    if (first == kNone) return 0;
    if (first == kLong) return in_.Get<uint32_t>();
    if (first < kFirst || first > kLastPair) throw Unreadable{"a number of unknown form"};
    return first < kFirstPair ? first - kFirst : (first - kFirstPair) * 256u + Byte();
  }
  double Number() {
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
  std::string_view NewText() {
    const uint8_t length = Byte();  // and one more
    return in_.Take(length ? length - 1u : in_.Get<uint32_t>());
  }
  // New ones are kept, so that later ones can be told by their place.
  std::string_view Text() {
    constexpr uint8_t kPlace = 0x32, kFirstPlace = 0x34;
    const uint8_t first = static_cast<uint8_t>(in_.left() ? in_.rest()[0] : 0);
    if (first >= kPlace) {
      in_.Pass(1);
      const size_t place = first >= kFirstPlace ? first - kFirstPlace : in_.Get<uint32_t>() - size_t{1};
      if (place >= texts_.size()) throw Unreadable{"a name that isn't there"};
      return texts_[place];
    }
    const std::string_view text = NewText();
    if (!text.empty()) texts_.push_back(text);
    return text;
  }
  size_t Count() {
    const size_t count = CheckedCount(Whole(), in_.left());
    if (count > 0) Whole();
    return count;
  }

  // To an object of another document, whose number may follow.
  struct Link {
    uint32_t object = 0, time = 0;
  };
  bool IsLinkNext() const { return IsNext(kLink); }
  Link ReadLink() {
    constexpr size_t kObject = 25, kTime = 4;
    Expect(kLink);
    const std::string_view link = in_.Take(in_.Get<uint32_t>());
    if (link.size() < kObject + kTime) return {};
    return {LittleEndian<uint32_t>(link, kObject), LittleEndian<uint32_t>(link, link.size() - kTime)};
  }
  // A name of 14 bytes, or the last 5 of them.
  void PassStamp() {
    constexpr uint8_t kShort = 0x80;
    if (Passes(kShort)) return in_.Pass(5);
    Expect(kNone);
    in_.Pass(17);
  }

  template <class T>
  T Get() {
    return in_.Get<T>();
  }
  std::string_view Take(size_t size) { return in_.Take(size); }

 private:
  static constexpr uint8_t kNone = 0xFE, kLink = 0xE5;

  Bytes in_;
  std::vector<std::string_view>& texts_;
};

void ReadReference(Input& in, Property& property) {
  if (in.IsLinkNext()) {
    in.ReadLink();
    in.Whole();
  } else {
    property.objects.push_back(in.Whole());
  }
}

void ReadValue(Input& in, Property& property) {
  constexpr uint8_t kInCatalog = 0xE8;
  if (in.PassesNone()) return;
  if (property.kind == Text || property.kind == LongText) {
    const std::string_view text = in.Text();
    if (property.text.empty()) property.text = text;
  } else if (property.kind == Real) {
    property.numbers.push_back(in.Number());
  } else if (in.IsLinkNext()) {
    in.ReadLink();
    in.Whole();
  } else {
    property.numbers.push_back(in.Whole());
    if (in.IsLinkNext()) in.ReadLink();
    else if (in.IsNext(kInCatalog)) in.Take(3);
  }
}

Property ReadProperty(Input& in) {
  constexpr uint8_t kHasMore = 0xE9, kHasNotes = 1;
  Property property;
  property.name = in.Text();
  in.Whole();
  const bool has_more = in.Byte() == kHasMore;
  property.flags = in.Byte();
  property.kind = in.Byte();
  const uint8_t more = has_more ? in.Byte() : 0;
  in.Byte();
  if (!(property.flags & IsList)) ReadValue(in, property);
  else if (!in.PassesNone())
    for (size_t left = in.Count(); left > 0; --left) ReadValue(in, property);
  if (more & kHasNotes) {
    for (int i = 0; i < 5; ++i) in.Whole();
    if (in.Whole())
      for (int i = 0; i < 3; ++i) in.Text();
    if (in.Whole()) in.Number();
    in.Whole();
  }
  if (!in.PassesNone()) throw Unreadable{"a property of unknown form"};
  return property;
}

// With the others that it refers to, by the names of its properties.
void ReadReferences(Input& in, bool have_times, Object& object) {
  constexpr uint8_t kParameter = 0xFB;
  constexpr size_t kMostProperties = 2000;
  if (object.properties.size() > kMostProperties) throw Unreadable{"an object with too many properties"};
  while (!in.PassesNone()) {
    const std::string_view name = in.Text();
    const auto property = std::ranges::find(object.properties, name, &Property::name);
    if (property == object.properties.end()) throw Unreadable{"a reference without a name"};
    property->numbers.clear();
    const bool is_list = property->flags & IsList;
    size_t left = is_list ? in.Count() : 1;
    if (property->kind == Parameter) {  // as many as have marks
      in.Text();
      while (in.Passes(kParameter)) ReadReference(in, *property);
      left = 0;
    }
    for (; left > 0; --left) {
      ReadReference(in, *property);
      if (is_list && have_times) in.Whole();
    }
  }
}

void ReadPrototype(Input& in, Object& object) {
  if (!in.IsLinkNext()) {
    object.prototype = in.Whole();
    return;
  }
  const Input::Link link = in.ReadLink();
  object.prototype = link.object;
  object.time = link.time;
  object.document = in.Whole();
}

void ReadLooks(Input& in, bool have_texts, Object& object) {
  enum Kind : uint32_t { Nothing = 0, Number = 6, Text = 11, Bytes = 13, OtherText = 14 };
  constexpr uint8_t kNoBytes = 0xE6;
  for (uint32_t left = in.Whole(); left > 0; --left) {
    const std::string_view name = in.Text();
    switch (in.Whole()) {
      case Number:
        in.Number();
        break;
      case Bytes:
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

// --- since 2008: records that tell their size, and a table of all texts

struct Record {
  uint8_t kind = 0;
  std::string_view content;
};

// A few bytes may stand between them.
std::optional<Record> NextRecord(Bytes& in) {
  constexpr char kMark = 0x7C;
  constexpr size_t kHeader = 6;
  while (in.left() >= kHeader) {
    if (in.rest()[0] == kMark) {
      const auto kind = static_cast<uint8_t>(in.rest()[1]);
      const auto size = LittleEndian<uint32_t>(in.rest(), 2);
      if (kind < 0x10 && size >= kHeader && size <= in.left()) return Record{kind, in.Take(size).substr(kHeader)};
    }
    in.Pass(1);
  }
  return {};
}

std::vector<Record> RecordsIn(std::string_view bytes) {
  std::vector<Record> records;
  Bytes in(bytes);
  while (const auto record = NextRecord(in)) records.push_back(*record);
  return records;
}

// Where a kind is used first, the head of the object tells what document it comes from.
uint32_t ReadCatalog(Input& head, bool has_father) {
  if (head.left() == 0) return 0;
  head.PassStamp();
  for (int i = has_father ? 4 : 3; i > 0; --i) head.Whole();
  head.Byte();
  if (!head.IsLinkNext()) return 0;
  head.ReadLink();
  return head.Whole();
}

void ReadRecord(std::string_view record, std::string_view relations, std::vector<std::string_view>& texts,
                std::map<uint32_t, uint32_t>& catalogs, Object& object) {
  constexpr uint8_t kNumber = 0xEA;
  enum Flags : uint8_t { HasKind = 2, HasPrototype = 4, HasPlace = 8, HasFather = 16 };
  const std::vector<Record> parts = RecordsIn(record.substr(std::min<size_t>(1, record.size())));
  const std::vector<Record> lists = RecordsIn(relations);
  if (parts.size() < 2 || lists.size() != 1) throw Unreadable{"an object of unknown form"};
  Input head(parts[0].content, texts);
  head.Byte();
  const bool has_father = head.Byte() & 8;
  head.Text();  // its kind
  object.name = head.Text();
  head.Expect(kNumber);
  object.number = head.Get<uint32_t>();

  Input in(relations, texts);
  const uint8_t flags = in.Byte();
  const bool tells_kind_always = flags & HasKind;  // until 2011
  const bool has_prototype = tells_kind_always ? flags & HasPrototype : in.Byte() == 0;
  const uint32_t kind = tells_kind_always || !has_prototype ? in.Whole() : 0;
  if (has_prototype) {
    ReadPrototype(in, object);
  } else {
    if (const uint32_t catalog = ReadCatalog(head, has_father)) catalogs.emplace(kind, catalog);
    object.catalog = catalogs[kind];
  }
  if (flags & HasPlace) in.Whole();
  if (flags & HasFather) object.father = in.Whole();
  for (Input values(parts[1].content, texts); !values.PassesNone();) object.properties.push_back(ReadProperty(values));
  Input references(lists[0].content, texts);
  ReadReferences(references, true, object);
}

std::vector<Object> ReadRecords(std::string_view container, bool keeps_pieces) {
  enum Kind : uint8_t { Texts = 2, All = 4, Relations = 8, Looks = 11, KindCount = 16 };
  constexpr size_t kHeader = 0x70;
  std::string_view contents[KindCount];
  for (Bytes in(container.substr(std::min(kHeader, container.size()))); contents[Texts].empty();) {
    const auto record = NextRecord(in);
    if (!record) throw ReadFailure{};
    if (contents[record->kind].empty()) contents[record->kind] = record->content;
  }
  std::vector<std::string_view> texts;
  Input in(contents[Texts], texts);
  for (in.Whole(); in.left() > 0;) texts.push_back(in.NewText());

  std::vector<Object> objects;
  const std::vector<Record> records = RecordsIn(contents[All]), relations = RecordsIn(contents[Relations]);
  Input looks(contents[Looks], texts);
  std::map<uint32_t, uint32_t> catalogs;  // by the kind
  for (size_t i = 0; i < std::min(records.size(), relations.size()); ++i) {
    Object object;
    try {
      ReadRecord(records[i].content, relations[i].content, texts, catalogs, object);
    } catch (const Unreadable&) {
      if (!keeps_pieces) object = {};  // few are asked for, and those that are tell what is missing
    }
    if (looks.left() > 0) ReadLooks(looks, true, object);
    if (object.number > 0) objects.push_back(std::move(object));
  }
  return objects;
}

// --- before: one after the other, each text where it is used first

class PlainReader {
 public:
  explicit PlainReader(std::string_view container) : in_(container, texts_) {}

  std::vector<Object> Read() {
    constexpr uint8_t kEnd = 0xDE;
    tells_release_ = in_.Take(4) == "OSMB";
    for (int i = 0; i < 2; ++i) in_.Whole();
    for (int i = 0; i < 2 && tells_release_; ++i) in_.Text();
    for (int i = 0; i < (tells_release_ ? 2 : 1); ++i) in_.Whole();
    while (!in_.Passes(kEnd)) ReadObject();
    in_.Take(3);
    in_.Text();
    in_.Take(3);
    for (size_t i = 1; i < objects_.size(); ++i) ReadRelations(objects_[i]);
    for (Object& object : objects_) ReadLooks(in_, false, object);
    return std::move(objects_);
  }

 private:
  void ReadObject() {
    constexpr uint8_t kNumber = 0xEA, kKindOfOthers = 0xFD, kIsParameter = 2, kIsElsewhere = 8;
    Object object;
    const uint8_t lead = in_.Byte();
    object.name = in_.Text();
    const bool is_elsewhere = lead == kIsElsewhere;  // in another document
    if (is_elsewhere) in_.Text();
    for (int i = 0; i < 2; ++i) in_.Whole();
    if (!is_elsewhere) {
      in_.Whole();
      in_.PassStamp();
      if (in_.Byte() & 1) in_.Whole();
      if (tells_release_) in_.Byte();
    }
    in_.Expect(kNumber);
    object.number = in_.Get<uint32_t>();
    const size_t texts = in_.Whole();
    for (size_t left = is_elsewhere ? 0 : texts; left > 0; --left) in_.Text();
    if (in_.IsLinkNext()) in_.ReadLink();
    else in_.Passes(kKindOfOthers);
    in_.Whole();
    // The first one ends without a mark.
    while (!in_.IsNext(0) && !in_.PassesNone()) object.properties.push_back(ReadProperty(in_));
    if (lead == kIsParameter) PassParameter();
    objects_.push_back(std::move(object));
  }

  void PassParameter() {
    in_.Whole();
    const uint32_t kind = in_.Whole();
    in_.Whole();
    if (!in_.PassesNone()) in_.Text();
    if (kind == Text) in_.Text();
    else if (kind == MeasuredReal) in_.Number();
    else in_.Whole();
  }

  void ReadRelations(Object& object) {
    enum Flags : uint8_t { HasPrototype = 1, HasPlace = 2, HasFather = 4 };
    if (in_.PassesNone()) return;
    const uint8_t flags = in_.Byte();
    if (flags & HasPrototype) ReadPrototype(in_, object);
    if (flags & HasPlace) in_.Whole();
    if (flags & HasFather) object.father = in_.Whole();
    in_.Whole();
    ReadReferences(in_, false, object);
  }

  std::vector<std::string_view> texts_;
  Input in_;
  std::vector<Object> objects_;
  bool tells_release_ = false;  // some files of release 16, which have a byte more for each object
};

}  // namespace

const Property* Object::Find(std::string_view name) const {
  const auto property = std::ranges::find(properties, name, &Property::name);
  return property == properties.end() ? nullptr : &*property;
}

std::string_view Object::TextOf(std::string_view name) const {
  const Property* const property = Find(name);
  return property ? property->text : std::string_view();
}

std::string_view Object::LookOf(std::string_view name) const {
  const auto look = std::ranges::find(looks, name, &std::pair<std::string_view, std::string_view>::first);
  return look == looks.end() ? std::string_view() : look->second;
}

std::vector<Object> ReadObjects(std::string_view container, bool keeps_pieces) try {
  std::vector<Object> objects =
      container.starts_with("OSMX") ? ReadRecords(container, keeps_pieces) : PlainReader(container).Read();
  std::ranges::stable_sort(objects, {}, &Object::number);
  return objects;
} catch (const Unreadable&) {
  throw ReadFailure{};
}

const Object* Find(const std::vector<Object>& objects, uint32_t number) {
  const auto object = std::ranges::lower_bound(objects, number, {}, &Object::number);
  return object == objects.end() || object->number != number ? nullptr : &*object;
}

}  // namespace kvn::kernel::catia
