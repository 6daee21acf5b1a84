// Numbers and texts of a JT file that is being written.
#pragma once

#include <span>
#include <string>
#include <type_traits>

#include "kernel/formats/jt/names.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::jt {

class Output {
 public:
  explicit Output(int major) : major_(major) {}
  int major() const { return major_; }

  template <class T>
  requires std::is_arithmetic_v<T>
  void Put(T value) {
    static_assert(std::endian::native == std::endian::little);
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void U8(uint8_t value) { Put(value); }
  void U16(uint16_t value) { Put(value); }
  void U32(uint32_t value) { Put(value); }
  void I32(int32_t value) { Put(value); }
  void U64(uint64_t value) { Put(value); }
  void F32(double value) { Put(static_cast<float>(value)); }
  void F64(double value) { Put(value); }
  void Put(Vec3 v) { F32(v.x), F32(v.y), F32(v.z); }
  void Put(const Box& box) { Put(box.min), Put(box.max); }
  void Put(const Guid& guid) {
    U32(guid.a), U16(guid.b), U16(guid.c);
    for (const uint8_t byte : guid.d) U8(byte);
  }
  void Text(std::string_view utf8);
  void Bytes(std::string_view bytes) { bytes_ += bytes; }

  // The version that nearly everything has of its own. Some had one already in version 8 of the format.
  void Version(uint8_t number, bool is_old = false) {
    if (major_ >= 10) U8(number);
    else if (major_ == 9 || is_old) U16(number);
  }

  size_t size() const { return bytes_.size(); }
  std::string_view bytes() const { return bytes_; }
  std::string Take() { return std::move(bytes_); }

 private:
  const int major_;
  std::string bytes_;
};

// By this readers know how to pass by what they don't know.
enum ObjectKind : uint8_t {
  kNodeObject = 0,
  kGroupObject = 1,
  kShapeObject = 2,
  kAttributeObject = 3,
  kDetailObject = 4,
  kPropertyObject = 5,
  kLateLoadedObject = 8,
  kOtherObject = 9
};
void PutElement(Output& out, const Guid& type, ObjectKind kind, int32_t id, std::string_view content);
void PutEnd(Output& out);  // of a list of elements
// What follows the elements of later versions, where nothing belongs to them.
void PutNoProperties(Output& out);

// By which readers check lists of numbers; for several lists each goes on from the one before.
uint32_t HashOf(std::span<const uint32_t> words, uint32_t before = 0);
uint32_t HashOf(std::span<const uint16_t> words, uint32_t before);
uint32_t HashOf(std::span<const int32_t> words, uint32_t before = 0);

// A name for a segment. Equal contents at equal places give equal names, so that a model gives the same file each time.
Guid SegmentName(std::string_view content, uint32_t place);

}  // namespace kvn::kernel::jt
