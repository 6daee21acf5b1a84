/*
 * Looks for an analytic surface that fits a face where the face really is. The loops are turned
 * into polygons in the parameters of the surface; their bounds trim a clone of it, and a test for
 * points inside them goes along with the search. What is found must also fit along the borders.
 * Where the loops don't close in the parameters, the whole trimmed surface is judged instead.
 */
#include "kernel/topology/face_recognition.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {
namespace {

// The borders of a face in the parameters of its surface, as polygons.
class Outline {
 public:
  explicit Outline(const Face& face) : surface_(*face.surface()) {
    for (const auto& loop : face.loops()) AddLoop(*loop);
  }

  // Not on a face that runs all around its surface: there, loops don't enclose anything.
  bool IsClosed() const { return is_closed_ && !sides_.empty(); }

  // Counts the sides to the right of the point; an odd number means inside. In a square from 0 to
  // 4 with a hole from 1 to 3, (2, 2) has the sides at 3 and 4 to its right and is outside. The
  // unequal comparisons count a shared corner once and keep level sides out of the division.
  bool Contains(Vec2 p) const {
    bool inside = false;
    for (const auto& [a, b] : sides_) {
      if ((a.y > p.y) != (b.y > p.y) && p.x < a.x + (b.x - a.x) * (p.y - a.y) / (b.y - a.y)) inside = !inside;
    }
    return inside;
  }

  bool LiesOn(const Surface& other, double tolerance) const {
    return std::all_of(sides_.begin(), sides_.end(), [&](const auto& side) {
      return Project(other, surface_.Point(side.first))[0].distance <= tolerance;
    });
  }

  Domain Bounds() const {
    // Starts inside out, so there must be sides; IsClosed has made sure of that.
    Domain bounds{{INFINITY, -INFINITY}, {INFINITY, -INFINITY}};
    for (const auto& [a, b] : sides_) {
      bounds.u = {std::min({bounds.u.min, a.x, b.x}), std::max({bounds.u.max, a.x, b.x})};
      bounds.v = {std::min({bounds.v.min, a.y, b.y}), std::max({bounds.v.max, a.y, b.y})};
    }
    return bounds;
  }

 private:
  void AddLoop(const Loop& loop) {
    corners_.clear();
    for (const auto& coedge : loop.coedges()) AddCorners(*coedge);
    for (size_t i = 1; i < corners_.size(); ++i) sides_.emplace_back(corners_[i - 1], corners_[i]);
    if (corners_.empty()) return;
    const Vec2 gap = corners_.back() - corners_.front();
    const Domain& domain = surface_.domain();
    // A loop around a full cylinder ends one turn from its start: a gap of 6.28 against the 0.063
    // allowed. One such loop rules out the whole outline.
    is_closed_ &= std::abs(gap.x) < 0.01 * domain.u.Length() && std::abs(gap.y) < 0.01 * domain.v.Length();
  }

  void AddCorners(const CoEdge& coedge) {
    constexpr int kSides = 16;
    const Edge& edge = *coedge.edge();
    const Curve* const curve = coedge.uv_curve() ? coedge.uv_curve() : edge.curve();
    if (!curve) return;
    const bool in_space = !coedge.uv_curve();
    const Interval range = in_space && !edge.interval().IsEmpty() ? edge.interval() : curve->interval();
    // Curves in the parameters have a sense of their own, which may differ from that of the edge
    // in space.
    const bool backwards = (in_space ? coedge.sense() : coedge.uv_sense()) == Sense::Reversed;
    for (int i = 0; i <= kSides; ++i) {
      const double way = range.Length() * i / kSides;
      const Vec3 point = curve->Point(backwards ? range.max - way : range.min + way);
      corners_.push_back(in_space ? OnSurface(point) : Vec2{point.x, point.y});
    }
  }

  Vec2 OnSurface(Vec3 point) const {
    // Starts from the last corner of the same loop, which is why AddLoop clears the corners first.
    return corners_.empty() ? Project(surface_, point)[0].uv : ProjectFrom(surface_, point, corners_.back()).uv;
  }

  const Surface& surface_;
  std::vector<Vec2> corners_;
  std::vector<std::pair<Vec2, Vec2>> sides_;
  bool is_closed_ = true;
};

Interval Common(Interval a, Interval b) { return {std::max(a.min, b.min), std::min(a.max, b.max)}; }

}  // namespace

Ref<Surface> RecognizeAnalytic(const Face& face, double tolerance, AnalyticSurfaces admitted) {
  // Trimming works on a clone, so the face keeps its surface as it is.
  const Ref<Surface> part(face.surface()->Clone());
  if (!face.domain().IsEmpty()) part->Trim(face.domain());
  const Outline outline(face);
  if (!outline.IsClosed()) return RecognizeAnalytic(*part, tolerance, admitted);
  const Domain bounds = outline.Bounds();
  part->Trim({Common(part->domain().u, bounds.u), Common(part->domain().v, bounds.v)});
  const Ref<Surface> found =
      RecognizeAnalytic(*part, tolerance, admitted, [&](Vec2 uv) { return outline.Contains(uv); });
  return found && outline.LiesOn(*found, tolerance) ? found : nullptr;
}

}  // namespace kvn::kernel
