// What the modeller has written of a part: small objects, of which later ones refer to earlier ones.
#pragma once

#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::catia {

struct ModellerObject {
  // How a release writes numbers: whole ones with 4 bytes (Older, Plain) or packed; those of other objects as they are
  // (Older, Numbered), or how far away the objects lie.
  enum class Form : uint8_t { Older, Numbered, Plain, Packed };
  enum Type : uint8_t {
    PointOnCurve = 0x06,
    LineInSpace = 0x0e,
    CircleInSpace = 0x0f,
    BentInSpace = 0x15,  // told by points with two derivatives
    SplineInSpace = 0x16,
    LineOnSurface = 0x18,
    CircleOnSurface = 0x19,
    EllipseOnSurface = 0x1a,
    BentOnSurface = 0x20,
    SplineOnSurface = 0x21,
    Crossing = 0x23,  // this one and the next two are curves of edges
    EdgeCurve = 0x24,
    Border = 0x25,
    Plane = 0x27,
    Cylinder = 0x28,
    Cone = 0x29,
    Sphere = 0x2a,
    Torus = 0x2b,
    Extrusion = 0x2c,
    Revolution = 0x2d,
    Wrapped = 0x2e,  // a spline
    Side = 0x30,     // of a wall: a parallel surface, and that beside which it lies
    Parallel = 0x31,
    Rolled = 0x32,  // by a ball
    Spline = 0x34,
    Rounding = 0x37,  // the surface that has come out, then those between which it lies; Corner and Chamfer as well
    Corner = 0x38,
    Ruled = 0x39,
    OlderChamfer = 0x3a,
    Chamfer = 0x3b,
    Stretched = 0x3d,
    Wall = 0x40,  // a ruled one, and the border on which that begins
    Body = 0x5b,
    Edge = 0x5e,
    Face = 0x5f,
    Lump = 0x60,
    Shell = 0x61,
    Loop = 0x62,
    Solid = 0x65
  };

  uint8_t type;
  Form form;
  uint32_t number;
  std::string_view content;
};

class ModellerObjects {
 public:
  // Of the container CGMGeom, which has to outlive them.
  explicit ModellerObjects(std::string_view modelled);

  const std::vector<ModellerObject>& all() const { return all_; }
  // To be read for another object. Throws Unreadable where there is none, or others have asked for too much.
  const ModellerObject& At(uint32_t number) const;
  // What is made of them, in bytes, counts as well.
  void Charge(size_t size) const;

 private:
  void ReadOlder(std::string_view modelled);
  void ReadNewer(std::string_view modelled);

  std::vector<ModellerObject> all_;
  std::unordered_map<uint32_t, size_t> places_;
  mutable Allowance allowance_;  // for objects that are read again and again
};

// Reads the content of an object. All throws Unreadable.
class ObjectReader {
 public:
  explicit ObjectReader(const ModellerObject& object) : object_(object), in_(object.content) {}

  bool Is(ModellerObject::Form form) const { return object_.form == form; }
  bool HasNumbers() const { return Is(ModellerObject::Form::Older) || Is(ModellerObject::Form::Numbered); }
  int32_t Whole();
  size_t Count();  // of what follows
  // The numbers of other objects. Where each of a kind has as many, newer forms don't say so.
  std::vector<uint32_t> References();
  std::vector<uint32_t> KnownReferences(size_t count);  // there are as many, at least
  bool Sign();                                          // true for plus
  // Of signs, those behind the first. Newer forms have a bit for each.
  std::vector<bool> Signs(size_t others, size_t other_bits, size_t count);
  template <class T>
  T Get() {
    return in_.Get<T>();
  }
  std::vector<double> Doubles(size_t count) { return in_.List<double>(count); }
  Interval Range();
  void Pass(size_t size) { in_.Pass(size); }
  Bytes& bytes() { return in_; }

 private:
  std::vector<uint32_t> References(size_t count);
  uint32_t Reference();

  const ModellerObject& object_;
  Bytes in_;
};

}  // namespace kvn::kernel::catia
