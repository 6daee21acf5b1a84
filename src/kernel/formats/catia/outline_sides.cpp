#include "kernel/formats/catia/outline_sides.h"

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

Side Back(const Side& side) { return {side.second, side.first}; }

class Finder {
 public:
  Finder(const Outline& outline, const std::vector<ExactEdge>& edges)
      : outline_(outline), edges_(edges), borders_(BordersOf(outline.faces)) {}

  std::vector<EdgeSides> Find() {
    std::vector<Side> pieces;
    std::map<Side, int> edges_at;
    for (size_t i = 0; i < edges_.size(); ++i) {
      pieces.push_back(ClearestPiece(edges_[i], outline_.edges[i]));
      ++edges_at[std::minmax(pieces[i].first, pieces[i].second)];
    }
    std::vector<EdgeSides> all;
    for (size_t i = 0; i < edges_.size(); ++i) {
      const bool is_shared = edges_at[std::minmax(pieces[i].first, pieces[i].second)] > 1;
      all.push_back(SidesAt(edges_[i], pieces[i], is_shared));
    }
    return all;
  }

 private:
  // Those that the edge names come first.
  std::vector<uint32_t> FacesAt(const ExactEdge& edge, const Side& side) const {
    std::vector<uint32_t> faces;
    const auto [begin, end] = borders_.equal_range(side);
    for (auto border = begin; border != end; ++border) faces.push_back(border->second);
    std::ranges::stable_partition(faces, [&](uint32_t face) { return std::ranges::count(edge.faces, face) > 0; });
    return faces;
  }

  // The piece of an edge that shows best what is beside it. Where two edges part at a sharp angle, the triangles between
  // them may begin later; elsewhere a face may have more points than the edge.
  Side ClearestPiece(const ExactEdge& edge, const Outline::Way& way) const {
    constexpr int kClear = 4;
    const auto value_of = [&](const Side& side) {
      int value = 0;
      for (const auto& faces : {FacesAt(edge, side), FacesAt(edge, Back(side))})
        if (!faces.empty()) value += std::ranges::count(edge.faces, faces[0]) > 0 ? 2 : 1;
      return value;
    };
    const size_t middle = (way.size() - 1) / 2;
    Side best(way[middle], way[middle + 1]);
    int most = value_of(best);
    for (size_t at = 0; at + 1 < way.size() && most < kClear; ++at) {
      const Side side(way[at], way[at + 1]);
      if (const int value = value_of(side); value > most) best = side, most = value;
    }
    return best;
  }

  EdgeSides SidesAt(const ExactEdge& edge, const Side& piece, bool is_shared) const {
    EdgeSides sides{FacesAt(edge, piece), FacesAt(edge, Back(piece))};
    if (sides.left.empty() && sides.right.empty()) throw Unreadable{"edge without faces"};
    for (std::vector<uint32_t>* const side : {&sides.left, &sides.right})
      if (is_shared && side->size() > 1)
        side->erase(side->begin() + 1, side->end());  // the others are for another edge
    // The triangles of a face may have more points there than the edge itself.
    const auto complete = [&](std::vector<uint32_t>& side, const std::vector<uint32_t>& other) {
      for (const uint32_t face : edge.faces)
        if (side.empty() && face < outline_.faces.size() && face != other[0]) side = {face};
    };
    complete(sides.left, sides.right);
    complete(sides.right, sides.left);
    return sides;
  }

  const Outline& outline_;
  const std::vector<ExactEdge>& edges_;
  const std::multimap<Side, uint32_t> borders_;
};

}  // namespace

std::vector<EdgeSides> SidesOf(const Outline& outline, const std::vector<ExactEdge>& edges) {
  return Finder(outline, edges).Find();
}

}  // namespace kvn::kernel::catia
