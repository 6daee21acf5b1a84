/*
 * Measures a body before its geometry is replaced and compares the replacement with those figures:
 * closedness, area, volume and, if it was valid at first, validity.
 */
#include "kernel/engines/body_check.h"

#include <BRepCheck_Analyzer.hxx>
#include <cmath>

#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

constexpr double kAccuracy = 0.5;  // less of it finds fault with whole spheres

bool IsValid(const BrepData& body) { return BRepCheck_Analyzer(ShapeOf(body)).IsValid(); }

}  // namespace

BodyCheck::BodyCheck(const BrepData& before) : was_(PropertiesOf(before, {}, kAccuracy)), was_valid_(IsValid(before)) {}

bool BodyCheck::Passes(const BrepData& after, double tolerance) const {
  constexpr double kMost = 0.01;
  const MassProperties is = PropertiesOf(after, {}, kAccuracy);
  // With an area of 200, a volume of 1000 and a tolerance of 0.1 the volume may change by 10 + 20
  // = 30.
  return is.closed == was_.closed && std::abs(is.surface.mass - was_.surface.mass) <= kMost * was_.surface.mass &&
         std::abs(is.volume.mass - was_.volume.mass) <= kMost * was_.volume.mass + tolerance * was_.surface.mass &&
         (!was_valid_ || IsValid(after));
}

}  // namespace kvn::kernel
