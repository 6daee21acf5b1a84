// The surfaces that the faces of a part lie in.
#pragma once

#include <Geom_Surface.hxx>
#include <cmath>
#include <functional>
#include <gp_Pnt2d.hxx>

#include "base/angles.h"
#include "kernel/formats/creo/data.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::creo {

// Some surfaces have other parameters here than in the file.
struct ExactSurface {
  struct Count {
    double start = 0, rate = 1;
  };
  Handle(Geom_Surface) geometry;
  Count u{}, v{};
  // Instead of u, where the file counts along a curve that is a circle. The rate of u tells how far that turns.
  std::function<double(double)> angle_at{};

  gp_Pnt2d Parameters(double of_u, double of_v) const {
    return {angle_at ? angle_at(of_u) : u.start + u.rate * of_u, v.start + v.rate * of_v};
  }
  gp_Pnt At(double of_u, double of_v) const {
    const gp_Pnt2d at = Parameters(of_u, of_v);
    return geometry->Value(at.X(), at.Y());
  }
  bool HasRounds() const { return angle_at && std::abs(u.rate) > 1.001 * kTurn; }
  bool IsTurned() const { return u.rate * v.rate < 0; }  // its normal looks the other way
};

// Of a structure that has the surface. Those that have no counterpart are built for a part of the parameters only.
ExactSurface SurfaceOf(const Field& surface, const Domain& part);

}  // namespace kvn::kernel::creo
