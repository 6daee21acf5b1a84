// Finds the few spans of a large spline surface that matter for a point. Nothing is evaluated: a span lies within the
// box of its control points, and its derivatives within that of their differences.
#pragma once

#include <functional>
#include <vector>

#include "kernel/geometry/surface.h"

namespace kvn::kernel {

class SplineSpans {
 public:
  SplineSpans(const SurfaceNurbs& surface, Vec3 point);

  size_t Count() const { return u_.size() * v_.size(); }

  // The spans that may hold places where the surface is perpendicular to the way to the point.
  std::vector<Domain> WithFeet() const;
  // Goes through them beginning with those that may come nearest. Look returns the least distance found so far; spans
  // that can't be nearer are left out.
  void FromTheNearest(const std::function<double(const Domain&)>& look) const;

 private:
  struct Span {
    size_t first;  // of its control points
    Interval interval;
  };
  struct Block {  // of spans
    size_t u_begin, u_end, v_begin, v_end;
    double nearest = 0;
    bool IsSpan() const { return u_end - u_begin == 1 && v_end - v_begin == 1; }
  };

  static std::vector<Span> SpansOf(const std::vector<double>& knots, int degree, Interval domain);
  std::array<Block, 2> Halves(const Block& block) const;
  Domain DomainOf(const Block& span) const { return {u_[span.u_begin].interval, v_[span.v_begin].interval}; }
  double LeastDistance(const Block& block) const;
  bool MayHoldFeet(const Block& block) const;

  const SurfaceNurbs& surface_;
  const Vec3 point_;
  const std::vector<Span> u_, v_;
};

}  // namespace kvn::kernel
