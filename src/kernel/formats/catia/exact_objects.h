// What the modeller has written of a part: small objects, of which later ones refer to earlier ones.
#pragma once

#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {

struct ExactObject {
  // Whole numbers are packed, or plain ones of 4 bytes in newer files. Objects that tell their number tell more in all.
  enum class Form : uint8_t { Packed, Plain, Numbered };
  enum Type : uint8_t {
    CircleOnSurface = 0x19,
    SplineCurve = 0x16,
    CurveOnSurface = 0x20,
    SplineOnSurface = 0x21,
    EdgeCurve = 0x24,
    Plane = 0x27,
    Extrusion = 0x2c,
    Revolution = 0x2d,
    Fillet = 0x32,
    Spline = 0x34,
    Rounding = 0x37,  // the surface that has come out, and those between which it lies
    Face = 0x5f
  };

  uint8_t type;
  Form form;
  uint32_t number;
  std::string_view content;
};

class ExactObjects {
 public:
  // Of the container CGMGeom, which has to outlive them.
  explicit ExactObjects(std::string_view modelled);

  const std::vector<ExactObject>& all() const { return all_; }
  // To be read for another object. Throws Unreadable where there is none, or others have asked for too much.
  const ExactObject& At(uint32_t number) const;

 private:
  std::vector<ExactObject> all_;
  std::unordered_map<uint32_t, size_t> places_;
  mutable Allowance allowance_;  // for objects that are read again and again
};

// A number without those of its bytes that are 0: the first one tells which follow, or is a small number itself.
uint32_t SparseNumber(Bytes& in);

// Reads the content of an object. All throws Unreadable.
class ObjectReader {
 public:
  explicit ObjectReader(const ExactObject& object);

  bool Is(ExactObject::Form form) const { return object_.form == form; }
  uint32_t Whole();
  uint32_t Reference();  // the number of another object
  template <class T>
  T Get() {
    return in_.Get<T>();
  }
  std::vector<double> Doubles(size_t count) { return in_.List<double>(count); }
  void Pass(size_t size) { in_.Pass(size); }
  Bytes& bytes() { return in_; }

 private:
  const ExactObject& object_;
  Bytes in_;
};

// Of an object that begins with the number of its references.
uint32_t FirstReference(const ExactObject& object);

}  // namespace kvn::kernel::catia
