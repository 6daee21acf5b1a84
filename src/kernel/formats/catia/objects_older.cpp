/*
 * Reads older containers, in which everything stands in one stream. OlderReader passes the header,
 * reads objects up to an end mark, then the relations of these objects in the same order, and last
 * their looks. Objects and relations are joined by the index in objects_ alone, and each step must
 * take exactly its own bytes, or all later ones are misread. ReadOlderRelations also serves the
 * newer containers whose heads begin with a name.
 */
#include "kernel/formats/catia/objects_older.h"

#include <unordered_map>

#include "kernel/formats/catia/object_blocks.h"
#include "kernel/formats/catia/object_input.h"

namespace kvn::kernel::catia {
namespace {

// They stand one after the other, each text where it is used first.
class OlderReader {
 public:
  explicit OlderReader(std::string_view container) : in_(container, texts_) {}

  std::vector<Object> Read(bool keeps_pieces) {
    constexpr uint8_t kEnd = 0xDE;
    // Must be known before anything else is read: with "OSMB" the header has two numbers, two
    // texts and two numbers, otherwise three numbers, and ReadObject depends on it too.
    tells_release_ = in_.Take(4) == "OSMB";
    for (int i = 0; i < 2; ++i) in_.Whole();
    for (int i = 0; i < 2 && tells_release_; ++i) in_.Text();
    for (int i = 0; i < (tells_release_ ? 2 : 1); ++i) in_.Whole();
    while (!in_.Passes(kEnd)) ReadObject();
    // With keeps_pieces, a failure from here on still returns the objects read so far. One within
    // the objects themselves lies outside this try and ends the reading either way.
    try {
      in_.Pass(3);
      in_.Text();
      in_.Pass(3);
      // The first object has no relations in the stream, though it does have looks.
      for (size_t i = 1; i < objects_.size(); ++i) ReadRelations(i);
      for (Object& object : objects_) ReadLooks(in_, false, object);
    } catch (const Unreadable&) {
      if (!keeps_pieces) throw;
    }
    return std::move(objects_);
  }

 private:
  void ReadObject() {
    constexpr uint8_t kKindOfOthers = 0xFD, kIsParameter = 2, kHasBlocks = 3, kIsElsewhere = 8;
    Object object;
    const uint8_t lead = in_.Byte();
    object.name = in_.Text();
    if (lead == kHasBlocks) {
      in_.Text();
      object.number = in_.NumberOfObject();
      // The key is the index that the object gets from the push_back below, by which ReadRelations
      // finds the lists again.
      lists_of_blocks_.emplace(objects_.size(), ReadBlocks(in_, object));
      objects_.push_back(std::move(object));
      return;
    }
    const bool is_elsewhere = lead == kIsElsewhere;  // in another document
    if (is_elsewhere) in_.Text();
    for (int i = 0; i < 2; ++i) in_.Whole();
    if (!is_elsewhere) {
      in_.Whole();
      in_.PassStamp();
      if (in_.Byte() & 1) in_.Whole();
      if (tells_release_) in_.Byte();
    }
    object.number = in_.NumberOfObject();
    const size_t texts = in_.Whole();
    // An object from elsewhere has this number as well, but no texts behind it.
    for (size_t left = is_elsewhere ? 0 : texts; left > 0; --left) in_.Text();
    if (in_.IsLinkNext()) in_.ReadLink();
    else in_.Passes(kKindOfOthers);
    in_.Whole();
    // The first one ends without a mark.
    while (!in_.IsNext(0) && !in_.PassesNone()) object.properties.push_back(ReadProperty(in_));
    if (lead == kIsParameter) object.setting = ReadSetting(in_);
    objects_.push_back(std::move(object));
  }

  void ReadRelations(size_t place) {
    Object& object = objects_[place];
    if (const auto lists = lists_of_blocks_.find(place); lists != lists_of_blocks_.end()) {
      ReadRelationsOfBlocks(in_, lists->second, object);
      return;
    }
    if (in_.PassesNone()) return;
    ReadOlderRelations(in_, object);
    ReadReferences(in_, false, object);
  }

  // in_ holds a reference to this list, so a copy of the reader would go on using the list of the
  // first.
  std::vector<std::string_view> texts_;
  ObjectInput in_;
  std::vector<Object> objects_;
  std::unordered_map<size_t, BlockLists> lists_of_blocks_;  // by the places of their objects
  bool tells_release_ = false;  // some files of release 16, which have a byte more for each object
};

}  // namespace

void ReadOlderRelations(ObjectInput& in, Object& object) {
  enum Flags : uint8_t { HasPrototype = 1, HasPlace = 2, HasFather = 4, IsInList = 8, Kind = 0xF0 };
  constexpr uint8_t kLaterKind = 0xFD;
  // The parts follow in the order of the tests below and not of the bits: flags of 0x0F mean
  // prototype, list, place, father. The number at the end is there whatever the flags are.
  const uint8_t flags = in.Byte();
  if ((flags & Kind) == 0 && in.Passes(kLaterKind)) in.Whole();
  if (flags & HasPrototype) ReadPrototype(in, object);
  if (flags & IsInList) {  // of the prototype
    in.Text();
    in.Whole();
  }
  if (flags & HasPlace) in.Whole();
  if (flags & HasFather) object.father = in.Whole();
  in.Whole();
}

std::vector<Object> ReadOlderObjects(std::string_view container, bool keeps_pieces) {
  return OlderReader(container).Read(keeps_pieces);
}

}  // namespace kvn::kernel::catia
