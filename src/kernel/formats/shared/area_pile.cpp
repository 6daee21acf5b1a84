#include "kernel/formats/shared/area_pile.h"

#include <algorithm>

#include "kernel/geometry/plane_vector.h"

namespace kvn::kernel {
namespace {

constexpr double kHair = 5e-5, kDeepest = 2e-3;  // of the size of all areas
constexpr int kFloor = std::numeric_limits<int>::max();

// The last corner of a triangle stands here twice.
using Piece = std::array<Vec2, 4>;

// Whether an edge of the first has all of the second on its other side. Neighbours may overlap by a little.
bool IsParted(const Piece& a, const Piece& b, double slack) {
  for (size_t i = 0; i < a.size(); ++i) {
    const Vec2 edge = a[(i + 1) % a.size()] - a[i];
    const double length = Length(edge);
    if (!(length > 0)) continue;
    const auto reach = [&](const Piece& piece) {
      double least = std::numeric_limits<double>::max(), most = -least;
      for (const Vec2 corner : piece) {
        const double side = Cross(edge, corner - a[i]) / length;
        least = std::min(least, side), most = std::max(most, side);
      }
      return std::pair(least, most);
    };
    const auto [from, to] = reach(a);
    const auto [other_from, other_to] = reach(b);
    if (to - other_from <= slack || other_to - from <= slack) return true;
  }
  return false;
}

// Bits of both numbers in turn: what is near has near numbers.
uint32_t PlaceAlong(Vec3 point, const Box& box) {
  uint32_t place = 0;
  const auto add = [&](double part, int shift) {
    const auto cell = static_cast<uint32_t>(std::clamp(part, 0., 1.) * 65535);
    for (int bit = 0; bit < 16; ++bit) place |= (cell >> bit & 1) << (2 * bit + shift);
  };
  const Vec3 size = box.max - box.min;
  add((point.x - box.min.x) / (size.x + 1e-300), 0), add((point.y - box.min.y) / (size.y + 1e-300), 1);
  return place;
}

}  // namespace

// Finds the highest level among the areas that overlap one. Levels come in as they are known.
class AreaPile::Tree {
 public:
  Tree(const std::vector<Area>& areas, const Box& all, double hair) : areas_(areas), hair_(hair) {
    std::vector<std::pair<uint32_t, uint32_t>> order;
    for (const Area& area : areas)
      order.emplace_back(PlaceAlong((area.box.min + area.box.max) * 0.5, all), order.size());
    std::ranges::sort(order);
    // The node i has the children 2 i and 2 i + 1; the second half are the areas.
    const size_t count = areas.size();
    nodes_.resize(2 * count), leaves_.resize(count);
    for (size_t i = 0; i < count; ++i) {
      const uint32_t area = order[i].second;
      nodes_[count + i].box = areas[area].box, nodes_[count + i].area = area;
      leaves_[area] = static_cast<uint32_t>(count + i);
    }
    for (size_t i = count; i-- > 1;)
      for (const size_t child : {2 * i, 2 * i + 1}) nodes_[i].box.Extend(nodes_[child].box);
  }

  // Those of the same style don't count. -1 when there is none.
  int HighestAbove(const Area& area) {
    int highest = -1;
    stack_.assign(1, 1);
    while (!stack_.empty()) {
      const size_t i = stack_.back();
      stack_.pop_back();
      const Node& node = nodes_[i];
      const int level = node.LevelFor(area.style);
      if (level <= highest || IsApart(node.box, area.box)) continue;
      if (i >= areas_.size()) {
        if (Overlap(area, areas_[node.area])) highest = level;
        continue;
      }
      // The higher one first: the other may not matter any more.
      const bool is_left = nodes_[2 * i].LevelFor(area.style) > nodes_[2 * i + 1].LevelFor(area.style);
      stack_.insert(stack_.end(), {2 * i + is_left, 2 * i + !is_left});
    }
    return highest;
  }

  void SetLevel(size_t area) {
    const auto& [mesh, first, end, style, level, box] = areas_[area];
    for (size_t i = leaves_[area]; i > 0 && nodes_[i].Raise(style, level); i /= 2) continue;
  }

 private:
  struct Node {
    Box box;
    uint32_t area = 0;
    uint16_t style = Graphics::kNone;
    int level = -1, level_of_others = -1;  // the highest one, and that of all other styles

    int LevelFor(uint16_t own) const { return own == style ? level_of_others : level; }
    bool Raise(uint16_t new_style, int new_level) {
      if (new_level > level) {
        if (new_style != style) level_of_others = level;
        style = new_style, level = new_level;
        return true;
      }
      if (new_style == style || new_level <= level_of_others) return false;
      level_of_others = new_level;
      return true;
    }
  };

  bool IsApart(const Box& a, const Box& b) const {
    return a.min.x >= b.max.x || b.min.x >= a.max.x || a.min.y >= b.max.y || b.min.y >= a.max.y ||
           a.min.z > b.max.z + hair_ || b.min.z > a.max.z + hair_;
  }

  // Boxes tell it when it would take too long.
  bool Overlap(const Area& a, const Area& b) {
    CollectPieces(a, b.box, pieces_), CollectPieces(b, a.box, others_);
    const size_t pairs = pieces_.size() * others_.size();
    if (steps_left_ < pairs) return true;
    steps_left_ -= pairs;
    for (const Piece& piece : pieces_)
      for (const Piece& other : others_)
        if (!IsParted(piece, other, hair_) && !IsParted(other, piece, hair_)) return true;
    return false;
  }

  // Those that may reach into the box.
  void CollectPieces(const Area& area, const Box& box, std::vector<Piece>& pieces) {
    pieces.clear();
    const auto& [min, max] = area.box;
    if (!area.mesh) return pieces.push_back({{{min.x, min.y}, {max.x, min.y}, {max.x, max.y}, {min.x, max.y}}});
    steps_left_ -= std::min(steps_left_, (area.end - area.first) / 3);
    for (size_t i = area.first; i + 2 < area.end; i += 3) {
      const double* const p = &area.mesh->points[3 * i];
      const auto [left, right] = std::minmax({p[0], p[3], p[6]});
      const auto [low, high] = std::minmax({p[1], p[4], p[7]});
      if (left >= box.max.x || right <= box.min.x || low >= box.max.y || high <= box.min.y) continue;
      pieces.push_back({{{p[0], p[1]}, {p[3], p[4]}, {p[6], p[7]}, {p[6], p[7]}}});
    }
  }

  const std::vector<Area>& areas_;
  const double hair_;
  std::vector<Node> nodes_;
  std::vector<uint32_t> leaves_;  // of the areas
  std::vector<size_t> stack_;
  std::vector<Piece> pieces_, others_;
  size_t steps_left_ = 200'000'000;
};

void AreaPile::Add(SceneMesh& mesh, size_t first_vertex, uint16_t style) {
  Area area{&mesh, first_vertex, mesh.VertexCount(), style};
  for (size_t i = area.first; i < area.end; ++i) area.box.Extend(mesh.Point(static_cast<uint32_t>(i)));
  if (!area.box.IsEmpty()) areas_.push_back(area);
}

void AreaPile::Add(const Footprint& other, const Matrix4x4& placement) {
  if (!other.floors.IsEmpty()) AddFloor(placement.TransformBox(other.floors));
  if (other.levels)
    areas_.push_back({nullptr, 0, 0, Graphics::kNone, other.levels - 1, placement.TransformBox(other.areas)});
}

AreaPile::Footprint AreaPile::Lower() {
  Footprint result;
  for (const Box& box : floors_) result.floors.Extend(box);
  for (const Area& area : areas_)
    result.areas.Extend(area.box), result.levels = std::max(result.levels, area.level + 1);
  const auto looks_as_first = [&](const Area& area) { return area.mesh && area.style == areas_[0].style; };
  if (std::ranges::all_of(areas_, looks_as_first)) return result;

  const double size = result.areas.Diagonal(), hair = kHair * size;
  const size_t count = areas_.size();
  for (Box box : floors_) {
    if (box.max.z - box.min.z > hair) box.min.z += 2 * hair;  // what stands on a plane hides nothing there
    areas_.push_back({nullptr, 0, 0, Graphics::kNone, kFloor, box});
  }
  Tree tree(areas_, result.areas, hair);
  for (size_t i = areas_.size(); i-- > 0;) {
    Area& area = areas_[i];
    if (area.mesh) {
      const int above = tree.HighestAbove(area);
      area.level = above == kFloor ? 0 : above + 1;
      result.levels = std::max(result.levels, area.level + 1);
    }
    tree.SetLevel(i);
  }
  areas_.resize(count);
  const double step = std::min(hair, kDeepest * size / result.levels);
  for (const auto& [mesh, first, end, style, level, box] : areas_)
    for (size_t i = first; level > 0 && i < end; ++i) mesh->points[3 * i + 2] -= level * step;
  return result;
}

}  // namespace kvn::kernel
