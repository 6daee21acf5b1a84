// Which loop of a face lies around the others.
#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {
namespace {

constexpr int kSamples = 16;  // on a curved edge

// The corners of a loop in a plane: in the parameters of the surface, or in those of a plane as it lies in space.
class Outline {
 public:
  explicit Outline(const Face& face)
      : is_plane_(Is<SurfacePlane>(face.surface())),
        placement_(face.surface()->frame().placement),
        mirrored_(is_plane_ && face.surface()->parameterization().FlipsNormal()) {}

  // Positive when the loop runs counter-clockwise.
  double AreaOf(const Loop& loop) {
    corners_.clear();
    for (const auto& coedge : loop.coedges()) Add(*coedge);
    double area = 0;
    for (size_t i = 0; i < corners_.size(); ++i) {
      const Vec2 a = corners_[i], b = corners_[(i + 1) % corners_.size()];
      area += a.x * b.y - a.y * b.x;
    }
    return (loop.sense() == Sense::Reversed) != mirrored_ ? -area : area;
  }

 private:
  void Add(const CoEdge& coedge) {
    const Edge& edge = *coedge.edge();
    const bool in_space = is_plane_ && edge.curve();
    const Curve* const curve = in_space ? edge.curve() : coedge.uv_curve();
    if (!curve) return;
    const Interval range = in_space && !edge.interval().IsEmpty() ? edge.interval() : curve->interval();
    const bool backwards = (in_space ? coedge.sense() : coedge.uv_sense()) == Sense::Reversed;
    const int samples = Is<CurveLine>(curve) ? 1 : kSamples;
    for (int i = 0; i < samples; ++i) {
      const double way = range.Length() * i / samples;
      const Vec3 point = curve->Point(backwards ? range.max - way : range.min + way);
      const Vec3 arm = point - placement_.origin;
      corners_.push_back(in_space ? Vec2{Dot(arm, placement_.x), Dot(arm, placement_.y)} : Vec2{point.x, point.y});
    }
  }

  bool is_plane_;
  Placement placement_;
  bool mirrored_;
  std::vector<Vec2> corners_;
};

}  // namespace

uint16_t Face::FindOuterLoop() const {
  if (loops_.size() < 2) return loops_.empty() ? kNoLoop : 0;
  Outline outline(*this);
  std::vector<double> areas;
  for (const auto& loop : loops_) {
    try {
      areas.push_back(outline.AreaOf(*loop));
    } catch (const GeometryError&) {  // a curve that can't be evaluated encloses nothing
      areas.push_back(0);
    }
  }
  // Holes run clockwise. Where nothing runs the right way round, size decides.
  auto outer = std::max_element(areas.begin(), areas.end());
  if (*outer <= 0) outer = std::min_element(areas.begin(), areas.end());
  return static_cast<uint16_t>(outer - areas.begin());
}

}  // namespace kvn::kernel
