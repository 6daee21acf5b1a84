/*
 * Builds the list of a model's objects and reads the values within one. StoreReader goes through
 * the list front to back and fills an ObjectStore, whose kinds and bytes are views into the model.
 * StoredInput then reads a single object from its start; the caller has to know the order of its
 * values. Whether the store has long numbers decides between two encodings: fixed widths with the
 * lowest byte first, or the shorter forms of ObjectInput. Damage shows as ReadFailure.
 */
#include "kernel/formats/nx/object_store.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::nx {
namespace {

using std::string_view_literals::operator""sv;

}  // namespace

// Reads the list of the objects: their kinds, how many there are of each, and where they begin.
class StoreReader {
 public:
  // Places in the list count from this mark. Without it the bytes are empty and the first read
  // throws.
  StoreReader(std::string_view model, ObjectStore& store)
      : start_(std::min(model.find("OM\x01\x01"sv), model.size())), bytes_(model.substr(start_)), store_(store) {}

  void Read() {
    constexpr size_t kVersion = 7, kFlags = 11, kHeader = 19;
    constexpr uint8_t kHasShortNumbers = 4;
    at_ = kVersion;
    store_.version_ = Byte();
    at_ = kFlags;
    // The flag tells of short numbers, so long ones are where it is not set.
    store_.has_long_numbers_ = !(Byte() & kHasShortNumbers);
    at_ = kHeader;
    for (int i = 0; i < 2; ++i) Take(Whole());  // the system and the file
    const bool is_packed = store_.version_ >= kPacked;
    const uint32_t object_count = Whole();
    at_ += 8;
    const uint32_t kind_count = Whole();
    const uint32_t foreign_count = Whole();
    at_ += is_packed ? 12 : 8;
    const uint32_t end = Whole();
    // Keeps damaged counts from filling memory: the place of an object alone takes 4 bytes.
    if (object_count > bytes_.size() / 4 || kind_count > bytes_.size() / 8) throw ReadFailure{};
    const std::vector<uint32_t> counts = is_packed ? PackedKinds(kind_count) : Kinds(kind_count);
    // One place for each kind, 0 for none. They have to be read even where they are of no use,
    // since the places of the objects come next.
    for (uint32_t kind = 0; is_packed && kind < kind_count; ++kind)
      if (const uint32_t texts = Whole(); texts > 0 && texts < bytes_.size())
        store_.common_texts_.emplace(store_.kinds_[kind], bytes_.substr(texts));

    // Only what others refer to is an object of its own.
    std::vector<size_t> starts;
    for (uint32_t i = 0; i < object_count; ++i) starts.push_back(Whole());
    // Gives the last object its end: places 100 and 140 with an end of 200 make sizes of 40 and
    // 60.
    starts.push_back(end);
    // Objects are sorted by kind, so the counts alone tell their kinds: with counts 2 and 3,
    // places 0 and 1 are of the first kind, 2 to 4 of the second. A kind that is no object takes
    // no place.
    for (uint32_t kind = 0; kind < kind_count; ++kind)
      for (uint32_t left = IsObject(kind) ? counts[kind] : 0; left > 0; --left) {
        const size_t object = store_.objects_.size();
        // The first test also stops a damaged count and keeps the index of the next start within
        // the list.
        if (object >= object_count || starts[object] > starts[object + 1] || starts[object + 1] > bytes_.size())
          throw ReadFailure{};
        store_.objects_.push_back(
            {store_.kinds_[kind], bytes_.substr(starts[object], starts[object + 1] - starts[object])});
      }
    if (store_.objects_.size() != object_count) throw ReadFailure{};
    const uint32_t number_count = Whole();
    // There may be fewer numbers than objects; the others keep 0.
    for (uint32_t i = 0; i < std::min(number_count, object_count); ++i) store_.objects_[i].number = Whole();
    // In packed files the list stays empty, and FileOfForeign throws.
    if (!is_packed) ReadForeign(end, foreign_count);
  }

 private:
  uint8_t Byte() {
    if (at_ >= bytes_.size()) throw ReadFailure{};
    return static_cast<uint8_t>(bytes_[at_++]);
  }
  uint32_t Whole() {
    if (at_ + 4 > bytes_.size()) throw ReadFailure{};
    at_ += 4;
    return LittleEndian<uint32_t>(bytes_, at_ - 4);
  }
  uint32_t Short() {
    if (at_ + 2 > bytes_.size()) throw ReadFailure{};
    at_ += 2;
    return LittleEndian<uint16_t>(bytes_, at_ - 2);
  }
  std::string_view Take(size_t size) {
    if (size > bytes_.size() - std::min(at_, bytes_.size())) throw ReadFailure{};
    at_ += size;
    return bytes_.substr(at_ - size, size);
  }
  static std::string_view Named(std::string_view name) {
    constexpr std::string_view kSystem = "UGS::";
    return name.starts_with(kSystem) ? name.substr(kSystem.size()) : name;
  }

  void ReadForeign(size_t at, uint32_t count) try {
    const int more = store_.version_ < 8 ? 2 : 3;  // values behind that of the file
    // A byte, the file, the further values and a byte: 1 + 4 + 2 * 4 + 1 = 14 before version 8, 18
    // from then on.
    const size_t length = 6 + 4 * more;
    ObjectInput in(bytes_, at);
    for (uint32_t i = 0; i < count; ++i) {
      if (store_.has_long_numbers_) {
        if (at + length > bytes_.size()) return;
        store_.foreign_.push_back(LittleEndian<uint32_t>(bytes_, at + 1));
        at += length;
      } else {
        in.Byte();
        store_.foreign_.push_back(in.Whole() - 1);
        for (int k = 0; k < more; ++k) in.Whole();
        in.Byte();
      }
    }
  } catch (const ReadFailure&) {  // whoever needs the rest says so
  }

  std::vector<uint32_t> Kinds(uint32_t count) {
    const auto text = [&] { return Take(Short()); };
    const auto pass_module = [&] { Byte(), text(), Whole(); };
    for (uint32_t i = 0; i < count; ++i) {
      const uint32_t base = Short();
      // Bases count from 1 here, which leaves 0 for none: a stored 4 becomes 5 and means
      // kinds_[4].
      bases_.push_back(base == 0xFFFF ? 0 : base + 1);
    }
    for (uint32_t i = 0; i < count; ++i) pass_module(), store_.kinds_.push_back(Named(text())), Whole();
    constexpr std::string_view kFields = "opt_att";
    // The fields are optional; without this name the counts follow at once.
    if (bytes_.substr(std::min(at_, bytes_.size())).starts_with(kFields)) {
      at_ += kFields.size();
      for (uint32_t left = Whole(); left > 0; --left) pass_module(), text(), store_.fields_.push_back(text()), Whole();
    }
    std::vector<uint32_t> counts;
    for (uint32_t i = 0; i < count; ++i) counts.push_back(Whole());
    return counts;
  }

  std::vector<uint32_t> PackedKinds(uint32_t count) {
    // Two positions run side by side: the input reads the numbers, at_ only serves to take texts.
    ObjectInput in(bytes_, at_);
    const auto text = [&] {
      const uint32_t size = in.Whole();
      at_ = in.at();
      // Sizes are stored as one more: 6 stands for 5 bytes. The input has to pass them too, as
      // Take moves only at_.
      for (uint32_t i = 1; i < size; ++i) in.Byte();
      return Take(size ? size - 1 : 0);
    };
    // This count is one more as well: 4 stands for three modules.
    for (uint32_t left = in.Whole(); left > 1; --left) text(), in.Whole();  // modules
    for (uint32_t i = 0; i < count; ++i) {
      constexpr int kMark = 8;
      in.Whole(), store_.kinds_.push_back(Named(text())), in.Whole();
      // Looked at before it is read, because Whole would take 0xFF for the start of a number of
      // five bytes.
      const bool has_base = in.at() < bytes_.size() && bytes_[in.at()] != '\xFF';
      bases_.push_back(has_base ? in.Whole() : (in.Byte(), 0));
      for (int k = 0; k < kMark; ++k) in.Byte();
    }
    for (uint32_t left = in.Whole(); left > 1; --left) in.Whole(), store_.fields_.push_back(text()), in.Whole();
    std::vector<uint32_t> counts;
    for (uint32_t i = 0; i < count; ++i) counts.push_back(in.Whole() - 1);
    // The caller reads on from at_, which so far stands behind the last text.
    at_ = in.at();
    return counts;
  }

  bool IsObject(uint32_t kind) const {
    // Ends the search when damaged bases form a circle.
    constexpr int kDeepest = 100;
    uint32_t base = kind + 1;
    for (int depth = 0; base && base <= bases_.size() && depth < kDeepest; ++depth, base = bases_[base - 1])
      if (store_.kinds_[base - 1] == "OM::StorableObject") return true;
    return false;
  }

  // Has to stay before bytes_: members are initialised in this order, and bytes_ needs it.
  const size_t start_;
  const std::string_view bytes_;
  size_t at_ = 0;
  std::vector<uint32_t> bases_;  // of each kind, from 1 on
  ObjectStore& store_;
};

ObjectStore::ObjectStore(std::string_view model) { StoreReader(model, *this).Read(); }

std::string_view ObjectStore::KindNumbered(uint32_t number) const {
  return number > 0 && number <= kinds_.size() ? kinds_[number - 1] : std::string_view();
}
std::string_view ObjectStore::FieldNumbered(uint32_t number) const {
  return number < fields_.size() ? fields_[number] : std::string_view();
}

uint32_t ObjectStore::FileOfForeign(uint32_t number) const {
  if (number >= foreign_.size()) throw ReadFailure{};
  return foreign_[number];
}

std::string ObjectStore::CommonText(std::string_view kind, uint32_t number) const {
  const auto texts = common_texts_.find(kind);
  if (texts == common_texts_.end()) throw ReadFailure{};
  ObjectInput in(texts->second);
  // The count is one more than there are texts: a 4 allows the numbers 1 to 3.
  if (in.Byte() != 1 || number < 1 || number >= in.Whole()) throw ReadFailure{};
  std::string text;
  // The texts have no places, so those before the wanted one are read and dropped.
  for (uint32_t i = 0; i < number; ++i) {
    text.clear();
    for (uint32_t left = in.Whole(); left > 1; --left) text += static_cast<char>(in.Byte());
  }
  if (!text.empty()) text.pop_back();  // it ends with zero
  return text;
}

// An object outside the store throws here; the other methods rely on that when they index with
// object_.
StoredInput::StoredInput(const ObjectStore& store, size_t object)
    : store_(store),
      object_(object),
      is_fixed_(store.has_long_numbers()),
      in_(object < store.objects().size() ? store.objects()[object].bytes : throw ReadFailure{}) {}

uint64_t StoredInput::Fixed(int size) {
  uint64_t value = 0;
  for (int i = 0; i < size; ++i) value |= uint64_t{Byte()} << 8 * i;
  return value;
}

// Gives 0 at the end instead of throwing; the read that follows throws.
uint8_t StoredInput::Next() const {
  const std::string_view bytes = store_.objects()[object_].bytes;
  return in_.at() < bytes.size() ? static_cast<uint8_t>(bytes[in_.at()]) : 0;
}

// A fixed 0xFFFF wraps to 0 for none, and 4 becomes 5. Whole already gives numbers from 1 on.
uint32_t StoredInput::Kind() { return is_fixed_ ? (Fixed(2) + 1) & 0xFFFF : in_.Whole(); }
// Large ones stand behind a byte of their own.
uint32_t StoredInput::Short() {
  constexpr uint8_t kLarge = 0xC0;
  // Whole would read four bytes from 0xC0 on, but here there are three: 0xC0 0x12 0x34 gives
  // 0x1235.
  if (is_fixed_ || Next() != kLarge) return Kind();
  Byte();
  const uint32_t high = Byte();
  return (high << 8 | Byte()) + 1;
}
// Takes back the one that short numbers have added; a stored 0 wraps to 0xFFFFFFFF.
uint32_t StoredInput::Long() { return is_fixed_ ? Fixed(4) : in_.Whole() - 1; }
uint32_t StoredInput::Count() {
  const uint32_t count = Long();
  // Also catches the wrapped value of Long.
  if (count > store_.objects()[object_].bytes.size()) throw ReadFailure{};
  return count;
}
uint32_t StoredInput::Mask() {
  if (is_fixed_) return Fixed(4);
  // Whole adds one to what takes two to four bytes, which would spoil the bits. Its largest such
  // result is 0x1FFFFFFF + 1; longer ones come unchanged.
  constexpr uint32_t kFirst = 0x80, kLast = 0x20000000;  // what is stored as one more
  const uint32_t mask = in_.Whole();
  return mask >= kFirst && mask <= kLast ? mask - 1 : mask;
}

std::string_view StoredInput::Field() {
  if (is_fixed_) return store_.FieldNumbered(Fixed(4));
  constexpr uint8_t kField = 0xF0;
  if (Byte() != kField) throw ReadFailure{};
  return store_.FieldNumbered(Byte());
}

// Near ones by how far away they are.
size_t StoredInput::AnyObject() {
  const size_t count = store_.objects().size();
  if (is_fixed_) {
    const uint32_t place = Fixed(4);
    return place == 0xFFFFFFFF ? kNone : place;
  }
  constexpr size_t kHere = 64;
  const uint8_t first = Byte();
  if (first == 0xFF) return kNone;
  // Foreign ones are numbered behind the store: with 500 objects, number 3 becomes 503, and
  // ForeignObject subtracts the 500 again.
  if (first >= 0xF0) return count + ((first & 0xF) << 8 | Byte());
  if (first >= 0xA0) throw ReadFailure{};
  size_t object = first & 0xF;
  // 64 is the object itself, so 66 in object 10 means 12. A result below zero wraps to a huge one
  // and fails the test below.
  if (first < 0x80) object = object_ + first - kHere;
  else
    for (int left = first < 0x90 ? 1 : 2; left > 0; --left) object = object << 8 | Byte();
  if (object >= count) throw ReadFailure{};
  return object;
}

size_t StoredInput::Object() {
  const size_t object = AnyObject();
  // A foreign object also gives kNone, but its bytes have been read, so the input stands at the
  // next value.
  return object < store_.objects().size() ? object : kNone;
}
std::optional<uint32_t> StoredInput::ForeignObject() {
  const size_t object = AnyObject(), count = store_.objects().size();
  return object != kNone && object >= count ? std::optional(static_cast<uint32_t>(object - count)) : std::nullopt;
}

double StoredInput::Number() {
  const double number = is_fixed_ ? std::bit_cast<double>(Fixed(8)) : in_.Number();
  // Keeps NaN and infinity from the callers, Point among them.
  if (!std::isfinite(number)) throw ReadFailure{};
  return number;
}
Vec3 StoredInput::Point() {
  const double x = Number(), y = Number();
  return {x, y, Number()};
}

std::string StoredInput::Text() {
  const StoredObject& object = store_.objects()[object_];
  constexpr uint8_t kKnown = 5, kCommon = 6;
  const uint8_t kind = Next();
  // Only passes the name and returns an empty text.
  if (!is_fixed_ && kind == kKnown) return in_.Name(), std::string();
  if (!is_fixed_ && kind == kCommon) return Byte(), store_.CommonText(object.kind, in_.Whole());
  if (!is_fixed_) return in_.Text();
  // The fixed form has a byte for its kind too, which has to be passed before the count.
  Byte();
  std::string text;
  for (uint32_t left = Count(); left > 0; --left) text += static_cast<char>(Byte());
  if (!text.empty()) text.pop_back();  // it ends with zero
  return text;
}

void StoredInput::Pass(size_t count) {
  while (count--) Byte();
}

}  // namespace kvn::kernel::nx
