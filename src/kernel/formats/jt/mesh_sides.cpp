/*
 * Turns the triangles of a body to face outward, judged by sums over the triangles alone. The
 * cross products of a closed surface that looks one way add up to zero, and its signed volume
 * tells whether that way is out or in. Where they don't add up, faces are turned in a copy until
 * they agree along their common borders. The copy is measured again and replaces the input only if
 * it then closes.
 */
#include "kernel/formats/jt/mesh_sides.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <unordered_set>

namespace kvn::kernel::jt {
namespace {

// Nothing divides the cross products, so volume is six times the enclosed one and area twice the
// true one. The power of 1.5 makes the test independent of size: a unit cube gives 6 and 12, and
// when it looks inward, -6 lies far below -0.0042.
struct Sides {
  double volume = 0, area = 0;
  Vec3 sum;  // zero for what is closed, when all look the same way

  // Without triangles this is false, as 0 < 0 is.
  bool AreOne() const { return Length(sum) < 1e-4 * area; }
  bool LookIn() const { return AreOne() && volume < -1e-4 * std::pow(area, 1.5); }
};

Sides SidesOf(const std::vector<SceneMesh>& faces) {
  Sides sides;
  std::optional<Vec3> from;
  for (const SceneMesh& face : faces)
    for (size_t i = 0; face.kind == SceneMesh::Triangles && i + 3 <= face.indexes.size(); i += 3) {
      const Vec3 a = face.Point(face.indexes[i]), b = face.Point(face.indexes[i + 1]);
      const Vec3 across = Cross(b - a, face.Point(face.indexes[i + 2]) - a);
      if (!from) from = a;
      sides.volume += Dot(a - *from, across), sides.area += Length(across), sides.sum = sides.sum + across;
    }
  return sides;
}

void TurnOver(SceneMesh& face) {
  if (face.kind != SceneMesh::Triangles) return;
  for (size_t i = 0; i + 3 <= face.indexes.size(); i += 3) std::swap(face.indexes[i], face.indexes[i + 1]);
  for (float& part : face.normals) part = -part;
}

using Point = std::array<double, 3>;
using Border = std::set<std::pair<Point, Point>>;

// The sides that only one triangle has, as they run. Most triangles share vertices, which are quickly compared.
Border BorderOf(const SceneMesh& face) {
  std::unordered_set<uint64_t> sides;
  const auto key = [](uint64_t from, uint64_t to) { return from << 32 | to; };
  for (size_t i = 0; face.kind == SceneMesh::Triangles && i + 3 <= face.indexes.size(); i += 3)
    for (size_t j = 0; j < 3; ++j) {
      const uint32_t from = face.indexes[i + j], to = face.indexes[i + (j + 1) % 3];
      // A side that runs both ways lies between two triangles and cancels: 0 1 2 and 2 1 3 leave
      // all but the one between 1 and 2.
      if (!sides.erase(key(to, from))) sides.insert(key(from, to));
    }
  const auto at = [&](uint64_t vertex) {
    const Vec3 point = face.Point(static_cast<uint32_t>(vertex));
    return Point{point.x, point.y, point.z};
  };
  Border border;
  for (const uint64_t side : sides) {
    const Point from = at(side >> 32), to = at(side & 0xffffffff);
    // Once more by position, for seams where vertices are doubled under different indexes.
    if (!border.erase({to, from})) border.insert({from, to});
  }
  return border;
}

// Faces that look the same way run against each other along their common border.
void LetFacesAgree(std::vector<SceneMesh>& faces) {
  std::vector<Border> borders;
  std::map<std::pair<Point, Point>, std::vector<size_t>> faces_at;  // by sides, from the lower to the higher point
  for (const SceneMesh& face : faces) {
    borders.push_back(BorderOf(face));
    for (const auto& [from, to] : borders.back()) faces_at[std::minmax(from, to)].push_back(borders.size() - 1);
  }
  enum State : uint8_t { Unknown, Stays, Turns };
  std::vector<State> states(faces.size(), Unknown);
  std::vector<size_t> open;
  for (size_t first = 0; first < faces.size(); ++first) {
    if (states[first] != Unknown) continue;
    // The first face of each connected group stays and sets the way for the others.
    states[first] = Stays, open.push_back(first);
    while (!open.empty()) {
      const size_t face = open.back();
      open.pop_back();
      for (const auto& [from, to] : borders[face])
        for (const size_t other : faces_at.at(std::minmax(from, to))) {
          if (states[other] != Unknown) continue;
          // Borders are those from before any turning, so the state of the known face counts too:
          // what agrees with a turned face turns as well.
          const bool agrees = borders[other].contains({to, from});
          states[other] = agrees == (states[face] == Stays) ? Stays : Turns;
          open.push_back(other);
        }
    }
  }
  for (size_t i = 0; i < faces.size(); ++i)
    if (states[i] == Turns) TurnOver(faces[i]);
}

}  // namespace

void LetFacesLookOut(std::vector<SceneMesh>& faces) {
  Sides sides = SidesOf(faces);
  if (!sides.AreOne()) {
    std::vector<SceneMesh> agreeing = faces;
    LetFacesAgree(agreeing);
    sides = SidesOf(agreeing);
    if (!sides.AreOne()) return;  // they enclose nothing
    faces = std::move(agreeing);
  }
  if (sides.LookIn()) std::ranges::for_each(faces, TurnOver);
}

}  // namespace kvn::kernel::jt
