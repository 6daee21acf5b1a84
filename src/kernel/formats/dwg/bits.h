// Values of a drawing, packed bit by bit: frequent ones take two.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "kernel/formats/shared/bytes.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::dwg {

// As files call themselves.
enum Release {
  R13 = 1012,
  R14 = 1014,
  R2000 = 1015,
  R2004 = 1018,
  R2007 = 1021,
  R2010 = 1024,
  R2013 = 1027,
  R2018 = 1032
};

using Handle = uint64_t;  // names an object; 0 for none

// A stream of bits between two places. Throws Unreadable at its end.
class Bits {
 public:
  Bits() = default;
  Bits(std::string_view bytes, size_t from, size_t to, Release release);

  size_t place() const { return place_; }
  size_t Left() const { return end_ - place_; }
  void Seek(size_t place);

  bool Flag() { return Few(1) != 0; }
  uint32_t Few(int count);  // bits
  template <class T>
  T Raw() {
    char bytes[sizeof(T)];
    for (char& byte : bytes) byte = static_cast<char>(Few(8));
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
  }
  int Short();
  int Long();
  uint64_t LongLong();
  double Number();
  double NumberNear(double usual);
  Vec3 Point();
  Vec3 PointNear(Vec3 usual);
  Vec2 RawPoint();
  Vec3 Direction();  // that of flat entities
  double Thickness();
  Handle Reference(Handle from = 0);  // some are given by their distance
  size_t Count(size_t least_bits);    // of things that take so many, at least

 private:
  std::string_view bytes_;
  size_t place_ = 0, end_ = 0;
  Release release_ = R2000;
};

// Pieces of a file that tells their places. Throw Unreadable where it ends before.
std::string_view Part(std::string_view bytes, size_t start, size_t size);
template <class T>
T At(std::string_view bytes, size_t place) {
  return Bytes(Part(bytes, place, sizeof(T))).Get<T>();
}

// Whole numbers in as many pieces as they need.
uint64_t TakeWhole(std::string_view& bytes);         // of seven bits
int64_t TakeSigned(std::string_view& bytes);         // likewise
uint64_t TakeSizeOfObject(std::string_view& bytes);  // of fifteen

}  // namespace kvn::kernel::dwg
