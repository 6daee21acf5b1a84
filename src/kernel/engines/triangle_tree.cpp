#include "kernel/engines/triangle_tree.h"

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

uint32_t TriangleTree::Split(std::vector<Item>& items, const Range& range) {
  Bounds centers;
  for (uint32_t i = range.begin; i < range.end; ++i)
    for (int k = 0; k < 3; ++k) {
      centers.min[k] = std::min(centers.min[k], items[i].Center(k));
      centers.max[k] = std::max(centers.max[k], items[i].Center(k));
    }
  struct Bin {
    Bounds bounds;
    uint32_t count = 0;
  } bins[3][kBins];
  float scale[3];
  for (int k = 0; k < 3; ++k) {
    constexpr float kLeast = 1e-30f;  // less would make it infinite
    const float width = centers.max[k] - centers.min[k];
    scale[k] = width > kLeast ? kBins * 0.9999f / width : 0;
  }
  const auto bin = [&](const Item& item, int k) { return uint32_t((item.Center(k) - centers.min[k]) * scale[k]); };
  for (uint32_t i = range.begin; i < range.end; ++i)
    for (int k = 0; k < 3; ++k) {
      Bin& b = bins[k][bin(items[i], k)];
      b.bounds.Extend(items[i].bounds), ++b.count;
    }
  float best = Bounds::kFar;
  int axis = -1;
  uint32_t last = 0;
  for (int k = 0; k < 3; ++k) {
    if (scale[k] == 0) continue;
    float costs[kBins];
    Bin right;
    for (uint32_t b = kBins - 1; b > 0; --b) {
      right.bounds.Extend(bins[k][b].bounds), right.count += bins[k][b].count;
      costs[b - 1] = right.count ? right.bounds.Area() * right.count : 0;
    }
    Bin left;
    for (uint32_t b = 0; b + 1 < kBins; ++b) {
      left.bounds.Extend(bins[k][b].bounds), left.count += bins[k][b].count;
      if (left.count == 0 || left.count == range.end - range.begin) continue;
      if (const float cost = costs[b] + left.bounds.Area() * left.count; cost < best) best = cost, axis = k, last = b;
    }
  }
  if (axis < 0) return (range.begin + range.end) / 2;
  const auto middle = std::partition(items.begin() + range.begin, items.begin() + range.end,
                                     [&](const Item& item) { return bin(item, axis) <= last; });
  return uint32_t(middle - items.begin());
}

TriangleTree::TriangleTree(std::vector<TreeTriangle> triangles) : triangles_(std::move(triangles)) {
  std::erase_if(triangles_, [](const TreeTriangle& t) {
    constexpr double kFarthest = 1e18;  // its square is still a float
    return !std::ranges::all_of(t.corners, [](Vec3 p) {
      return std::abs(p.x) < kFarthest && std::abs(p.y) < kFarthest && std::abs(p.z) < kFarthest;
    });
  });
  Build();
}

// Boxes as floats, which hold their triangles for sure.
std::vector<TriangleTree::Item> TriangleTree::Items() const {
  std::vector<Item> items(triangles_.size());
  for (uint32_t i = 0; i < items.size(); ++i) {
    Box box;
    for (Vec3 corner : triangles_[i].corners) box.Extend(InBoxes(corner));
    const double ends[6] = {box.min.x, box.min.y, box.min.z, box.max.x, box.max.y, box.max.z};
    for (int k = 0; k < 3; ++k) {
      items[i].bounds.min[k] = std::nextafter(float(ends[k]), -Bounds::kFar);
      items[i].bounds.max[k] = std::nextafter(float(ends[k + 3]), Bounds::kFar);
    }
    items[i].number = i;
  }
  return items;
}

// Parts a range in up to four, the largest first; leaves stay whole.
std::vector<TriangleTree::Range> TriangleTree::Quarters(std::vector<Item>& items, const Range& range, bool is_steep) {
  std::vector<Range> parts{range};
  parts.reserve(4);
  while (parts.size() < 4) {
    Range* largest = nullptr;
    for (Range& part : parts)
      if (part.end - part.begin > kLeaf && (!largest || part.bounds.Area() > largest->bounds.Area())) largest = &part;
    if (!largest) break;
    const Range whole = *largest;
    const uint32_t middle = is_steep ? (whole.begin + whole.end) / 2 : Split(items, whole);
    Range halves[2] = {{whole.begin, middle, {}}, {middle, whole.end, {}}};
    for (Range& half : halves)
      for (uint32_t i = half.begin; i < half.end; ++i) half.bounds.Extend(items[i].bounds);
    *largest = halves[0], parts.push_back(halves[1]);
  }
  return parts;
}

void TriangleTree::Build() {
  for (const TreeTriangle& triangle : triangles_)
    for (Vec3 corner : triangle.corners) box_.Extend(corner);
  origin_ = OriginFor(box_);
  std::vector<Item> items = Items();
  if (items.empty()) return;
  Range all{0, uint32_t(items.size()), {}};
  for (const Item& item : items) all.bounds.Extend(item.bounds);
  struct Open {
    uint32_t node, level;
    Range range;
  };
  std::vector<Open> open{{0, 0, all}};
  nodes_.emplace_back();
  while (!open.empty()) {
    const auto [at, level, range] = open.back();
    open.pop_back();
    std::vector<Range> parts = Quarters(items, range, level >= kSteepLevels);
    const size_t count = parts.size();
    parts.resize(4);  // boxes that nothing meets fill the node
    Node node;
    for (size_t i = 0; i < 4; ++i) {
      const Range& part = parts[i];
      for (int k = 0; k < 3; ++k) node.boxes.min[k][i] = part.bounds.min[k], node.boxes.max[k][i] = part.bounds.max[k];
      if (i >= count) break;
      const uint32_t size = part.end - part.begin;
      const bool is_leaf = size <= kLeaf;
      node.firsts[i] = is_leaf ? part.begin : uint32_t(nodes_.size());
      node.counts[i] = is_leaf ? size : 0;
      if (!is_leaf) open.push_back({uint32_t(nodes_.size()), level + 1, part}), nodes_.emplace_back();
    }
    nodes_[at] = node;
  }
  std::vector<TreeTriangle> sorted(triangles_.size());
  for (uint32_t i = 0; i < items.size(); ++i) sorted[i] = triangles_[items[i].number];
  triangles_ = std::move(sorted);
}

}  // namespace kvn::kernel
