// All objects that an NX file keeps of its model, each with the name of its kind: views, texts, lines, points, places …
// What an object has stands behind each other, without names.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/nx/objects.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::nx {

class StoredInput;

constexpr uint32_t kNewer = 9;    // the first version that says a little more of many objects
constexpr uint32_t kPacked = 10;  // the first one whose list is packed too

struct StoredObject {
  std::string_view kind;  // "PMI::Note"
  std::string_view bytes;
  uint32_t number = 0;  // by which other streams know it
};

class ObjectStore {
 public:
  // Of a model, which has to outlive it. Throws ReadFailure when there is no list of the objects.
  explicit ObjectStore(std::string_view model);

  const std::vector<StoredObject>& objects() const { return objects_; }
  // Nothing for StoredInput::kNone.
  std::string_view KindOf(size_t object) const {
    return object < objects_.size() ? objects_[object].kind : std::string_view();
  }
  std::string_view KindNumbered(uint32_t number) const;  // from 1 on
  std::string_view FieldNumbered(uint32_t number) const;
  uint32_t version() const { return version_; }
  bool has_long_numbers() const { return has_long_numbers_; }  // as long as they can be
  // An object of another file: the number of that file in the list of those that are referred to.
  uint32_t FileOfForeign(uint32_t number) const;

 private:
  friend class StoreReader;
  friend class StoredInput;

  // What several objects of a kind say is written once.
  std::string CommonText(std::string_view kind, uint32_t number) const;

  uint32_t version_ = 0;
  bool has_long_numbers_ = false;
  std::vector<uint32_t> foreign_;  // the files of objects that lie in others
  std::vector<std::string_view> kinds_, fields_;
  std::vector<StoredObject> objects_;
  std::map<std::string_view, std::string_view> common_texts_;
};

// Reads what an object has. Throws ReadFailure at its end.
class StoredInput {
 public:
  static constexpr size_t kNone = -1;

  StoredInput(const ObjectStore& store, size_t object);

  const ObjectStore& store() const { return store_; }
  uint8_t Byte() { return in_.Byte(); }
  uint32_t Kind();  // 0 for none
  uint32_t Short();
  uint32_t Long();
  uint32_t Mask();                          // of what an object has
  std::string_view Field();                 // the name of one that not all objects have
  size_t Object();                          // the place of another one in the store, or kNone
  std::optional<uint32_t> ForeignObject();  // the number of one in another file
  double Number();
  Vec3 Point();
  std::string Text();
  void Pass(size_t count);  // bytes

  template <class Read>
  void List(Read read) {
    const uint32_t count = Byte() ? Count() : 0;
    for (uint32_t i = 0; i < count; ++i) read();
  }

 private:
  uint8_t Next() const;  // the byte that is read next
  uint32_t Count();
  uint64_t Fixed(int size);
  // Behind those of the store come the foreign ones.
  size_t AnyObject();

  const ObjectStore& store_;
  const size_t object_;
  const bool is_fixed_;
  ObjectInput in_;
};

}  // namespace kvn::kernel::nx
