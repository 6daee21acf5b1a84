/*
 * Keeps a cache for each span of a spline surface, built on first use, so that points may jump
 * between spans without preparing them again. For other surfaces no spans are set up, and
 * evaluation falls back on the adaptor.
 */
#include "kernel/geometry/quick_surface.h"

#include <algorithm>

namespace kvn::kernel {

QuickSurface::QuickSurface(const Adaptor3d_Surface& surface) : surface_(surface) {
  constexpr size_t kMostSpans = 50'000;  // some 25 MB
  if (surface.GetType() != GeomAbs_BSplineSurface) return;
  const Handle(Geom_BSplineSurface) spline = surface.BSpline();
  const size_t spans = size_t(spline->NbUKnots() - 1) * size_t(spline->NbVKnots() - 1);
  // Returning before spans_ is filled is what makes SpanAt give null.
  if (spline->IsUPeriodic() || spline->IsVPeriodic() || spans < 2 || spans > kMostSpans) return;
  spline_ = spline;
  spans_.resize(spans);
  for (int i = 1; i <= spline->NbUKnots(); ++i) u_knots_.push_back(spline->UKnot(i));
  for (int i = 1; i <= spline->NbVKnots(); ++i) v_knots_.push_back(spline->VKnot(i));
}

const BSplSLib_Cache* QuickSurface::SpanAt(double u, double v) const {
  if (spans_.empty()) return nullptr;
  // Searches the inner knots only, so parameters beyond an end use the outermost span. With knots
  // 0, 1, 2, 3, 1 gives span 1 and 5 gives span 2.
  const auto find = [](const std::vector<double>& knots, double t) {
    return std::upper_bound(knots.begin() + 1, knots.end() - 1, t) - knots.begin() - 1;
  };
  const size_t column = find(u_knots_, u), row = find(v_knots_, v);
  auto& span = spans_[column * (v_knots_.size() - 1) + row];
  if (span.IsNull()) {
    const Geom_BSplineSurface& s = *spline_;
    span =
        new BSplSLib_Cache(s.UDegree(), false, s.UKnotSequence(), s.VDegree(), false, s.VKnotSequence(), s.Weights());
    span->BuildCache((u_knots_[column] + u_knots_[column + 1]) / 2, (v_knots_[row] + v_knots_[row + 1]) / 2,
                     s.UKnotSequence(), s.VKnotSequence(), s.Poles(), s.Weights());
  }
  return span.get();
}

}  // namespace kvn::kernel
