#include "kernel/tessellation/curved_mesh.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {

// A face that bends much shows it along its border too, whose corners `mesh` has: damaged ones may go on without end.
// A cylinder needs none but along its border.
static size_t MostTriangles(const PolygonMesh& mesh, bool is_cylinder) {
  constexpr size_t kAlways = 100'000, kNever = 2'000'000;
  const size_t corners = mesh.points.size();
  return std::min(kAlways + 20 * corners * (is_cylinder ? 1 : corners), kNever);
}

CurvedMesh::CurvedMesh(const GeomAdaptor_Surface& surface, const double (&reach)[2], PolygonMesh& mesh)
    : type_(surface.GetType()),
      surface_(surface),
      reach_(reach),
      mesh_(mesh),
      most_triangles_(MostTriangles(mesh, type_ == GeomAbs_Cylinder)) {
  spots_.reserve(2 * mesh.points.size());
  for (const gp_XY& p : mesh.points) spots_.push_back(SpotAt(p));
}

CurvedMesh::Spot CurvedMesh::SpotAt(const gp_XY& p) const {
  gp_Pnt at;
  gp_Vec u, v;
  surface_.D1(p.X() * reach_[0], p.Y() * reach_[1], at, u, v);
  const gp_XYZ normal = u.XYZ().Crossed(v.XYZ());
  const double length = normal.Modulus();
  return {at.XYZ(), length > 1e-9 * (u.SquareMagnitude() + v.SquareMagnitude()) ? normal / length : gp_XYZ()};
}

bool CurvedMesh::IsBorderOff(double distance) const {
  for (const PolygonMesh::Triangle& triangle : mesh_.triangles)
    for (int k = 0; k < 3; ++k) {
      if (triangle.neighbours[k] >= 0) continue;
      const int from = triangle.corners[k], to = triangle.corners[(k + 1) % 3];
      const Spot middle = SpotAt((mesh_.points[from] + mesh_.points[to]) / 2);
      if (std::abs(((spots_[from].at + spots_[to].at) / 2 - middle.at).Dot(middle.normal)) > distance) return true;
    }
  return false;
}

bool CurvedMesh::Refine(double height, double angle) {
  constexpr int kPasses = 14, kPassesForAngle = 7;  // at a kink of the surface, halving doesn't help
  height_ = height, angle_ = angle, half_turn_ = std::cos(angle / 2);
  // Beside a side of the border that cuts through the surface, as damaged files have, triangles never get good.
  const int passes = IsBorderOff(20 * height) ? kPassesForAngle : kPasses;
  for (int pass = 0; pass < passes; ++pass) {
    const bool may_turn = pass >= kPassesForAngle;
    if (!HalveSides(may_turn) && (may_turn || !HalveSteep())) break;
    if (mesh_.triangles.size() > most_triangles_) return false;
  }
  LayDown();
  return true;
}

bool CurvedMesh::HalveSides(bool may_turn) {
  // The square of a length that is never too long. A cylinder bends in one direction only, and evenly: there, all above
  // it is too long. Splines may have small fillets, or all their bends, in a small part of their parameters: what is
  // short there can still be long in space.
  const bool is_even = type_ == GeomAbs_Cylinder;
  const double shortest = is_even ? 2.5 : type_ > GeomAbs_Torus ? 0.1 : 0.3;
  bool any = false;
  const int count = static_cast<int>(mesh_.triangles.size());
  for (int i = 0; i < count && mesh_.triangles.size() <= most_triangles_; ++i)
    for (int k = 0; k < 3; ++k) {
      const PolygonMesh::Triangle& triangle = mesh_.triangles[i];
      if (triangle.neighbours[k] <= i) continue;
      const int from = triangle.corners[k], to = triangle.corners[(k + 1) % 3];
      const gp_XY a = mesh_.points[from], b = mesh_.points[to], middle = (a + b) / 2, way = b - a;
      const bool is_short = (is_even ? way.X() * way.X() : way.SquareModulus()) < shortest;
      const gp_XYZ side = spots_[to].at - spots_[from].at;
      if (is_short && (type_ <= GeomAbs_Torus || side.Modulus() < 20 * height_)) continue;
      const Spot spot = SpotAt(middle);
      if (!is_even && IsGood(spots_[from], spots_[to], spot, may_turn || is_short)) continue;
      mesh_.Halve(i, k, middle);
      spots_.push_back(spot);
      any = true;
      break;
    }
  return any;
}

bool CurvedMesh::IsGood(const Spot& a, const Spot& b, const Spot& middle, bool may_turn) const {
  const gp_XYZ off = (a.at + b.at) / 2 - middle.at, side = b.at - a.at;
  const bool has_normal = middle.normal.SquareModulus() > 0;
  if ((has_normal ? std::abs(off.Dot(middle.normal)) : off.Modulus()) > height_) return false;
  // A chord leaves its arc at four times the arc's height. Waves, whose middle lies on the chord, show here only.
  if (std::max(std::abs(side.Dot(a.normal)), std::abs(side.Dot(b.normal))) > 5 * height_) return false;
  if (may_turn || !has_normal || side.SquareModulus() < height_ * height_ / 100) return true;
  return !a.Turns(middle.normal, half_turn_) && !b.Turns(middle.normal, half_turn_);
}

// The cosine between a triangle and the surface at its corners, where that is least. Slivers may lie as they like.
double CurvedMesh::FitOf(const int (&corners)[3], double width) const {
  const Spot &a = spots_[corners[0]], &b = spots_[corners[1]], &c = spots_[corners[2]];
  const gp_XYZ ab = b.at - a.at, ac = c.at - a.at, bc = c.at - b.at, facet = ab.Crossed(ac);
  const double area = facet.Modulus();
  const double longest = std::sqrt(std::max({ab.SquareModulus(), ac.SquareModulus(), bc.SquareModulus()}));
  if (!(area > width * longest)) return 1;
  double fit = 1;
  for (const Spot* spot : {&a, &b, &c})
    if (spot->normal.SquareModulus() > 0) fit = std::min(fit, spot->normal.Dot(facet) / area);
  return fit;
}

// Three points along a bend, or two beside a pole, make a triangle that stands upright on the surface. With the other
// diagonal towards its neighbour it lies down.
void CurvedMesh::LayDown() {
  constexpr int kPasses = 4;
  const double steep = std::cos(std::max(angle_, 0.5));
  bool any = true;
  for (int pass = 0; any && pass < kPasses; ++pass) {
    any = false;
    for (int i = 0; i < static_cast<int>(mesh_.triangles.size()); ++i) {
      const PolygonMesh::Triangle& one = mesh_.triangles[i];
      const double fit = FitOf(one.corners, 0);
      if (fit >= steep) continue;
      const auto length = [&](int k) {
        return (spots_[one.corners[k]].at - spots_[one.corners[(k + 1) % 3]].at).SquareModulus();
      };
      const int k = length(0) > length(1) ? (length(0) > length(2) ? 0 : 2) : length(1) > length(2) ? 1 : 2;
      const int j = one.neighbours[k];
      if (j < 0) continue;
      const int a = one.corners[k], b = one.corners[(k + 1) % 3], c = one.corners[(k + 2) % 3];
      const int d = mesh_.triangles[j].corners[(mesh_.SideTo(j, i) + 2) % 3];
      const double before = std::min(fit, FitOf(mesh_.triangles[j].corners, 0));
      if (std::min(FitOf({c, a, d}, 0), FitOf({d, b, c}, 0)) > before + 0.01) any |= mesh_.Turn(i, k);
    }
  }
}

// Along a narrow bend, long sides tilt the triangles beside them.
bool CurvedMesh::HalveSteep() {
  bool any = false;
  const int count = static_cast<int>(mesh_.triangles.size());
  for (int i = 0; i < count; ++i) {
    const PolygonMesh::Triangle triangle = mesh_.triangles[i];
    if (FitOf(triangle.corners, height_ / 100) >= std::cos(angle_)) continue;
    int longest = -1;
    double length = height_ * height_ / 100;
    for (int k = 0; k < 3; ++k) {
      const gp_XYZ side = spots_[triangle.corners[k]].at - spots_[triangle.corners[(k + 1) % 3]].at;
      if (triangle.neighbours[k] >= 0 && side.SquareModulus() > length) length = side.SquareModulus(), longest = k;
    }
    if (longest < 0) continue;
    const gp_XY ends = mesh_.points[triangle.corners[longest]] + mesh_.points[triangle.corners[(longest + 1) % 3]];
    spots_.push_back(SpotAt(ends / 2));
    mesh_.Halve(i, longest, ends / 2);
    any = true;
  }
  return any;
}

// Triangles that stand upright along a border take room in space, and none in the parameters; others lie upon each other.
bool CurvedMesh::IsLargerThanSurface() const {
  constexpr double kMuch = 1.1;
  double area = 0, of_surface = 0;
  for (const PolygonMesh::Triangle& triangle : mesh_.triangles) {
    const auto& [a, b, c] = triangle.corners;
    area += (spots_[b].at - spots_[a].at).Crossed(spots_[c].at - spots_[a].at).Modulus();
    const gp_XY &p = mesh_.points[a], &q = mesh_.points[b], &r = mesh_.points[c], middle = (p + q + r) / 3;
    gp_Pnt at;
    gp_Vec u, v;
    surface_.D1(middle.X() * reach_[0], middle.Y() * reach_[1], at, u, v);
    of_surface += (q - p).Crossed(r - p) * u.Crossed(v).Magnitude() * reach_[0] * reach_[1];
  }
  return area > kMuch * of_surface;
}

bool CurvedMesh::IsFolded(double width) const {
  const auto has_border = [&](const PolygonMesh::Triangle& triangle) {
    for (int k = 0; k < 3; ++k) {
      const gp_XYZ side = spots_[triangle.corners[k]].at - spots_[triangle.corners[(k + 1) % 3]].at;
      if (triangle.neighbours[k] < 0 && side.SquareModulus() > width * width) return true;
    }
    return false;
  };
  return std::ranges::any_of(mesh_.triangles, [&](const auto& triangle) {
    return FitOf(triangle.corners, width) < 0 && has_border(triangle);
  });
}

}  // namespace kvn::kernel
