#include "kernel/formats/catia/exact_sides.h"

#include <algorithm>
#include <map>

#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::catia {
namespace {

using Side = std::pair<uint32_t, uint32_t>;  // of a triangle, from a point to the next

// Sides that no other triangle of the face has.
std::multimap<Side, uint32_t> BordersOf(const std::vector<Outline::Face>& faces) {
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
      if (count > 0) borders.emplace(side, face);
  }
  return borders;
}

}  // namespace

std::vector<EdgeSides> SidesOf(const Outline& outline, const std::vector<ExactEdge>& edges) {
  const std::multimap<Side, uint32_t> borders = BordersOf(outline.faces);
  const auto start_of = [](const Outline::Way& way) { return Side(std::minmax(way[0], way[1])); };
  std::map<Side, int> edges_at;
  for (const Outline::Way& way : outline.edges) ++edges_at[start_of(way)];

  std::vector<EdgeSides> all;
  for (size_t i = 0; i < edges.size(); ++i) {
    const Outline::Way& way = outline.edges[i];
    const auto is_named = [&](uint32_t face) { return std::ranges::count(edges[i].faces, face) > 0; };
    const auto faces_at = [&](const Side& side) {
      std::vector<uint32_t> faces;
      const auto [begin, end] = borders.equal_range(side);
      for (auto border = begin; border != end; ++border) faces.push_back(border->second);
      std::ranges::stable_partition(faces, is_named);
      if (faces.size() > 1 && edges_at[start_of(way)] > 1) faces.resize(1);  // the others are for another edge
      return faces;
    };
    EdgeSides& sides = all.emplace_back(EdgeSides{faces_at({way[0], way[1]}), faces_at({way[1], way[0]})});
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
