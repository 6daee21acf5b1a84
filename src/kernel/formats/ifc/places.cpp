#include "kernel/formats/ifc/places.h"

#include "kernel/formats/ifc/alignment.h"
#include "kernel/formats/ifc/faults.h"
#include "kernel/formats/ifc/placement.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {
namespace {

// Where two lines in the plane of X and Y meet, as shares of both.
std::optional<Vec2> Meeting(Vec3 a, Vec3 to_a, Vec3 b, Vec3 to_b) {
  const Vec3 u = to_a - a, v = to_b - b, w = b - a;
  const double turn = u.x * v.y - u.y * v.x;
  if (std::abs(turn) < 1e-9 * Length(u) * Length(v)) return {};
  return Vec2{(w.x * v.y - w.y * v.x) / turn, (w.x * u.y - w.y * u.x) / turn};
}

}  // namespace

Matrix4x4 IfcPlaces::Within(uint32_t placement, uint32_t father) const {
  Matrix4x4 place;
  for (uint32_t id = placement, steps = 0; id != father; ++steps) {
    const IfcEntity local = file_.At(id);
    if (!local || steps > kMaxSceneDepth) return Absolute(placement) * Absolute(father).Inverse();
    const Step step = StepOf(local);
    place = place * step.own, id = step.father;
  }
  return place;
}

Matrix4x4 IfcPlaces::Absolute(uint32_t placement) const {
  Matrix4x4 place;
  for (int steps = 0; placement != 0 && steps < kMaxSceneDepth; ++steps) {
    const Step step = StepOf(file_.At(placement));
    place = place * step.own, placement = step.father;
  }
  return place;
}

IfcPlaces::Step IfcPlaces::StepOf(const IfcEntity& placement) const {
  Step step;
  if (placement.type == "IFCGRIDPLACEMENT") {
    // Later files say first what it is relative to.
    const size_t first = placement.arguments.size() > 2 ? 1 : 0;
    Guarded(placement.id, [&] { step = OnGrid(placement[first], placement[first + 1]); });
    return step;
  }
  step.father = placement[0].Reference();
  if (placement.type != "IFCLINEARPLACEMENT") {
    step.own = AxesOf(file_, placement[1]);
  } else if (!placement[2].IsNull()) {  // worked out by who wrote the file
    step.own = AxesOf(file_, placement[2]);
  } else {
    Guarded(placement.id, [&] {
      const IfcCurves::Mark mark = curves_.MarkOf(file_.At(placement[1]));
      step.own = mark.own * MeasuredPath(curves_.PathOf(file_.At(mark.curve))).AxesAt(mark.length);
    });
  }
  return step;
}

// X leads to another crossing, or along the first axis.
IfcPlaces::Step IfcPlaces::OnGrid(const IfcValue& reference, const IfcValue& direction) const {
  const IfcEntity crossing = file_.At(reference), other = file_.At(direction);
  const Station at = CrossingOf(crossing);
  const bool has_other = other.type == "IFCVIRTUALGRIDINTERSECTION";
  const Vec3 x = Normalized(has_other ? CrossingOf(other).point - at.point : DirectionOf(file_, direction, at.after));
  Step step{Matrix4x4(Placement{at.point, x, Cross({0, 0, 1}, x)})};
  const std::vector<IfcValue> axes = crossing[0].List();
  for (const uint32_t id : relations_.grids) {
    const IfcEntity grid = file_.At(id);
    for (const size_t list : {7, 8, 9})
      for (const IfcValue& axis : grid[list].List())
        if (axis.Reference() == axes.at(0).Reference()) step.father = grid[5].Reference();
  }
  return step;
}

Station IfcPlaces::CrossingOf(const IfcEntity& crossing) const {
  const std::vector<IfcValue> axes = crossing[0].List();
  const std::vector<double> offsets = crossing[1].Numbers();
  if (axes.size() != 2) throw Unreadable{"crossing without two axes"};
  std::vector<Station> lines[2];
  for (const size_t i : {0, 1}) {
    const IfcPath path = curves_.PathOf(file_.At(axes[i])[1]);
    lines[i] = StationsOf(i < offsets.size() && offsets[i] != 0 ? Beside(path, offsets[i], {0, 0, 1}) : path);
  }
  // Axes may end before they meet: then the pieces do that reach the least beyond their ends.
  Station best;
  double least = std::numeric_limits<double>::max();
  for (size_t i = 1; i < lines[0].size(); ++i)
    for (size_t k = 1; k < lines[1].size(); ++k) {
      const Vec3 a = lines[0][i - 1].point, b = lines[0][i].point;
      const std::optional<Vec2> shares = Meeting(a, b, lines[1][k - 1].point, lines[1][k].point);
      if (!shares) continue;
      const double beyond = std::max({-shares->x, shares->x - 1, -shares->y, shares->y - 1, 0.});
      if (beyond >= least) continue;
      least = beyond;
      const Vec3 way = Normalized(b - a);
      best = {a + (b - a) * shares->x + Vec3{0, 0, offsets.size() > 2 ? offsets[2] : 0}, way, way};
    }
  if (least == std::numeric_limits<double>::max()) throw Unreadable{"axes that don't meet"};
  return best;
}

}  // namespace kvn::kernel
