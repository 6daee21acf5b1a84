#include "kernel/formats/catia/exact_sides.h"

#include <algorithm>
#include <map>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::catia {
namespace {

using Side = std::pair<uint32_t, uint32_t>;  // of a triangle, from a point to the next

// Sides that no other triangle of the face has.
std::multimap<Side, uint32_t> BordersOf(const std::vector<Outline::Face>& faces) {
  constexpr size_t kMostFaces = 100;  // at one side
  std::multimap<Side, uint32_t> borders;
  for (uint32_t face = 0; face < faces.size(); ++face) {
    std::map<Side, int> open;
    for (const auto& triangle : faces[face].triangles)
      for (int i = 0; i < 3; ++i) {
        const uint32_t from = triangle[i], to = triangle[(i + 1) % 3];
        if (const auto back = open.find({to, from}); back != open.end() && back->second > 0) --back->second;
        else ++open[{from, to}];
      }
    for (const auto& [side, count] : open)
      if (count > 0) {
        if (borders.count(side) >= kMostFaces) throw Unreadable{"edge of too many faces"};
        borders.emplace(side, face);
      }
  }
  return borders;
}

}  // namespace

std::vector<EdgeSides> SidesOf(const Outline& outline, const std::vector<ExactEdge>& edges) {
  const std::multimap<Side, uint32_t> borders = BordersOf(outline.faces);
  const auto back = [](const Side& side) { return Side(side.second, side.first); };
  const auto faces_at = [&](const ExactEdge& edge, const Side& side) {  // those that the edge names come first
    std::vector<uint32_t> faces;
    const auto [begin, end] = borders.equal_range(side);
    for (auto border = begin; border != end; ++border) faces.push_back(border->second);
    std::ranges::stable_partition(faces, [&](uint32_t face) { return std::ranges::count(edge.faces, face) > 0; });
    return faces;
  };

  // The piece of each edge that shows best what is beside it. Where two edges part at a sharp angle, the triangles
  // between them may begin later; elsewhere a face may have more points than the edge.
  std::vector<Side> pieces;
  std::map<Side, int> edges_at;
  for (size_t i = 0; i < edges.size(); ++i) {
    const Outline::Way& way = outline.edges[i];
    const auto value_of = [&](const Side& side) {
      int value = 0;
      for (const auto& faces : {faces_at(edges[i], side), faces_at(edges[i], back(side))})
        if (!faces.empty()) value += std::ranges::count(edges[i].faces, faces[0]) > 0 ? 2 : 1;
      return value;
    };
    const size_t middle = (way.size() - 1) / 2;
    Side best(way[middle], way[middle + 1]);
    int most = value_of(best);
    for (size_t at = 0; at + 1 < way.size() && most < 4; ++at) {
      const Side side(way[at], way[at + 1]);
      if (const int value = value_of(side); value > most) best = side, most = value;
    }
    pieces.push_back(best);
    ++edges_at[std::minmax(best.first, best.second)];
  }

  std::vector<EdgeSides> all;
  for (size_t i = 0; i < edges.size(); ++i) {
    const bool is_shared = edges_at[std::minmax(pieces[i].first, pieces[i].second)] > 1;
    const auto faces_beside = [&](const Side& side) {
      std::vector<uint32_t> faces = faces_at(edges[i], side);
      if (faces.size() > 1 && is_shared)
        faces.erase(faces.begin() + 1, faces.end());  // the others are for another edge
      return faces;
    };
    EdgeSides& sides = all.emplace_back(EdgeSides{faces_beside(pieces[i]), faces_beside(back(pieces[i]))});
    if (sides.left.empty() && sides.right.empty()) throw Unreadable{"edge without faces"};
    // The triangles of a face may have more points there than the edge itself.
    const auto complete = [&](std::vector<uint32_t>& side, const std::vector<uint32_t>& other) {
      for (const uint32_t face : edges[i].faces)
        if (side.empty() && face < outline.faces.size() && face != other[0]) side = {face};
    };
    complete(sides.left, sides.right);
    complete(sides.right, sides.left);
  }
  return all;
}

}  // namespace kvn::kernel::catia
