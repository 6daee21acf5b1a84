/*
 * Turns the curves and points that a displayed scene holds on their own into items to show. Each
 * node is read by itself, so that one that can't be read is lost alone. A node with curves gives
 * one wire with all its polylines, while the single points of all nodes are gathered in one set,
 * which comes last.
 */
#include <cmath>

#include "kernel/formats/catia/displayed.h"
#include "kernel/tessellation/builder.h"

namespace kvn::kernel::catia {
namespace {

Vec3 Point(Bytes& in) {
  const auto x = in.Get<float>(), y = in.Get<float>(), z = in.Get<float>();
  // One sum is enough: a part that is infinite or no number leaves it so, and infinities of
  // opposite sign add up to no number.
  if (!std::isfinite(x + y + z)) throw Unreadable{"a point that is nowhere"};
  return {x, y, z};
}

// In lists: ends, other points on the way, lines.
Ref<RepresentationItem> Curves(Bytes& in, LoadBudget& budget) {
  constexpr uint8_t kPoint = 5;
  constexpr size_t kLook = 8, kSmallest = 3;
  in.Pass(5);  // how exact they are
  auto wire = Make<TessellationWire>();
  for (uint32_t lists = SmallNumber(in); lists > 0; --lists) {
    in.Pass(2);
    // An entry takes at least three bytes, for its kind, its count and one more, which limits how
    // many the rest of the bytes can hold.
    for (size_t left = CheckedCount(SmallNumber(in), in.left() / kSmallest); left > 0; --left) {
      const bool is_point = in.Get<uint8_t>() == kPoint;
      const uint32_t count = SmallNumber(in);
      in.Pass(1);
      if (is_point) {
        Point(in);
        continue;
      }
      std::vector<uint32_t> line(CheckedCount(count, in.left() / sizeof(float) / 3));
      budget.corners.Take(line.size());
      for (uint32_t& point : line) point = wire->AddPoint(Point(in));
      AddPolyline(*wire, line, false);
    }
    in.Pass(kLook);
  }
  auto item = Make<PolyWire>();
  item->SetTessellation(wire.get());
  return item;
}

}  // namespace

std::vector<Ref<RepresentationItem>> ReadDisplayedLines(const std::vector<DisplayedNode>& scene, LoadBudget& budget,
                                                        Losses& losses) {
  std::vector<Ref<RepresentationItem>> items;
  auto points = Make<PointSet>();
  for (const DisplayedNode& node : scene) {
    const bool is_sketch = node.owner == 0,
               is_line = node.kind == DisplayedNode::Curves || node.kind == DisplayedNode::Point;
    if (!is_line || is_sketch) continue;
    losses.Try([&] {
      Bytes in(node.content);
      if (node.kind == DisplayedNode::Curves) items.push_back(Curves(in, budget));
      else points->points.push_back(Point(in));
    });
  }
  if (!points->points.empty()) items.push_back(points);
  return items;
}

}  // namespace kvn::kernel::catia
