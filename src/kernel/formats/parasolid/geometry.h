// The curves and surfaces of a transmit file as Open CASCADE's.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "kernel/formats/parasolid/contact.h"
#include "kernel/formats/parasolid/fillet.h"
#include "kernel/formats/parasolid/transmission.h"

namespace kvn::kernel::parasolid {

// Parameters of the file, times these, are those of the surface.
struct TransmittedSurface {
  Handle(Geom_Surface) surface;
  bool is_flipped = false;  // its normal looks the other way than that of the file's, whatever the sense of that is
  double u = 1, v = 1;
  bool swaps = false;  // the file's v is its u
};

// The part of a curve that an edge may lie on.
struct TransmittedCurve {
  Handle(Geom_Curve) curve;
  double parameter = 1;      // a parameter of the file, times this, is that of the curve
  bool is_reversed = false;  // edges run against it
  bool is_trimmed = false;
  double first = 0, last = 0;  // where it is trimmed, in the curve's own direction
};

// Throws Unreadable or a Standard_Failure for what can't be had.
class TransmittedGeometry {
 public:
  // A metre has so many units.
  TransmittedGeometry(const Transmission& file, double metre) : file_(file), metre_(metre) {}

  gp_XYZ Position(const Node& node, FieldName field, size_t i = 0) const;
  const TransmittedSurface& Surface(const Node& node);
  // For a face with such points on its border: fillets are made for each face, where it needs them.
  TransmittedSurface Surface(const Node& node, const std::vector<gp_XYZ>& border);
  const TransmittedCurve& Curve(const Node& node);

 private:
  class Visit;

  // What stands for a surface when its points are looked for.
  Contact& ContactWith(const Node& surface);
  Fillet& FilletOf(const Node& blend);

  TransmittedSurface ReadSurface(const Node& node);
  TransmittedSurface Torus(const Node& node) const;
  TransmittedSurface Spline(const Node& node) const;
  TransmittedSurface Offset(const Node& node);
  TransmittedSurface Swept(const Node& node);
  TransmittedSurface Spun(const Node& node);
  TransmittedSurface Blend(const Node& node, const std::vector<gp_XYZ>& border);

  TransmittedCurve ReadCurve(const Node& node);
  Handle(Geom_BSplineCurve) SplineCurve(const Node& node, bool is_flat) const;
  TransmittedCurve Intersection(const Node& node);
  TransmittedCurve Trimmed(const Node& node);
  TransmittedCurve OnSurface(const Node& node);
  TransmittedCurve Polyline(const Node& node) const;

  const Transmission& file_;
  const double metre_;
  std::unordered_map<uint32_t, TransmittedSurface> surfaces_;
  std::unordered_map<uint32_t, TransmittedCurve> curves_;
  std::unordered_map<uint32_t, std::unique_ptr<Contact>> contacts_;
  std::unordered_map<uint32_t, std::unique_ptr<Fillet>> fillets_;
  std::unordered_map<uint32_t, TruePlace> exactly_;  // how places near an intersection get onto it
  std::unordered_set<uint32_t> open_;                // what is being read: damaged files lead back there
};

}  // namespace kvn::kernel::parasolid
