// Surfaces evaluated at the same speed everywhere. Open CASCADE's adaptors prepare one span of a spline, and begin anew
// for each point in another one. For kernel sources only.
#pragma once

#include <Adaptor3d_Surface.hxx>
#include <BSplSLib_Cache.hxx>
#include <Geom_BSplineSurface.hxx>
#include <vector>

namespace kvn::kernel {

class QuickSurface {
 public:
  explicit QuickSurface(const Adaptor3d_Surface& surface);  // which has to stay
  QuickSurface(const QuickSurface&) = delete;

  void D1(double u, double v, gp_Pnt& p, gp_Vec& du, gp_Vec& dv) const {
    if (const BSplSLib_Cache* const span = SpanAt(u, v)) span->D1(u, v, p, du, dv);
    else surface_.D1(u, v, p, du, dv);
  }
  void D2(double u, double v, gp_Pnt& p, gp_Vec& du, gp_Vec& dv, gp_Vec& duu, gp_Vec& dvv, gp_Vec& duv) const {
    if (const BSplSLib_Cache* const span = SpanAt(u, v)) span->D2(u, v, p, du, dv, duu, dvv, duv);
    else surface_.D2(u, v, p, du, dv, duu, dvv, duv);
  }

 private:
  const BSplSLib_Cache* SpanAt(double u, double v) const;  // null for what is no spline

  const Adaptor3d_Surface& surface_;
  opencascade::handle<Geom_BSplineSurface> spline_;
  std::vector<double> u_knots_, v_knots_;
  mutable std::vector<opencascade::handle<BSplSLib_Cache>> spans_;  // made when a point lies in them
};

}  // namespace kvn::kernel
