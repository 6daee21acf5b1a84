// Perpendicular feet of points on a whole surface, whatever border a face has on it. For kernel sources only.
#pragma once

#include <BRepAdaptor_Surface.hxx>
#include <TopoDS_Face.hxx>

#include "kernel/geometry/quick_surface.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel {

inline Vec3 ToVec(const gp_XYZ& p) { return {p.X(), p.Y(), p.Z()}; }
inline gp_Pnt ToPnt(Vec3 p) { return {p.x, p.y, p.z}; }

// The parameter within the period that begins at the lowest place; a period of 0 is none.
inline double Wrapped(double t, double low, double period) {
  if (!(period > 0) || (t >= low && t < low + period)) return t;
  const double rest = std::fmod(t - low, period);
  return low + (rest < 0 ? rest + period : rest);
}

class FootFinder {
 public:
  explicit FootFinder(const TopoDS_Face& face);

  struct Foot {
    Vec2 uv;  // in the period of the guess
    Vec3 point;
    Vec3 normal;          // of any length, to the side that u and v tell; null at poles of free surfaces
    bool at_end = false;  // of the surface
  };
  // The nearest one where the surface is a plane, cylinder, cone, sphere or torus. Else the next downhill, which may
  // be at the end of the surface.
  Foot Find(Vec3 p, Vec2 guess) const;

  const BRepAdaptor_Surface& surface() const { return surface_; }
  bool has_formula() const { return type_ != GeomAbs_OtherSurface; }

 private:
  Foot FindTurned(Vec3 p, Vec2 guess) const;
  Foot FindDownhill(Vec3 p, Vec2 guess) const;
  Vec2 BackInside(Vec2 uv) const;

  BRepAdaptor_Surface surface_;
  QuickSurface quick_{surface_};
  GeomAbs_SurfaceType type_;  // GeomAbs_OtherSurface for what has no formula
  Vec3 origin_, x_, y_, z_;
  double hand_ = 1;                          // -1 for a left-handed frame
  double radius_ = 0, minor_ = 0;            // a torus has both
  double sine_ = 0, cosine_ = 1, side_ = 1;  // of a cone: its angle, and -1 beyond its tip
  Domain domain_;                            // of a free surface; without limits where it goes round
  Vec2 turn_;                                // where it meets itself without a period
};

}  // namespace kvn::kernel
