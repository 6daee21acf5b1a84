#include <cmath>

#include "kernel/formats/catia/displayed.h"
#include "kernel/tessellation/builder.h"

namespace kvn::kernel::catia {
namespace {

Vec3 Point(Bytes& in) {
  const auto x = in.Get<float>(), y = in.Get<float>(), z = in.Get<float>();
  if (!std::isfinite(x + y + z)) throw Unreadable{"a point that is nowhere"};
  return {x, y, z};
}

Ref<RepresentationItem> Curves(Bytes& in, LoadBudget& budget) {
  constexpr size_t kVertex = 15, kLook = 8, kSmallestLine = 3;
  in.Pass(8);  // how exact they are
  in.Pass(SmallNumber(in) * kVertex + kLook);
  in.Pass(2);
  auto wire = Make<TessellationWire>();
  for (size_t lines = CheckedCount(SmallNumber(in), in.left() / kSmallestLine); lines > 0; --lines) {
    in.Pass(1);
    std::vector<uint32_t> line(CheckedCount(SmallNumber(in), in.left() / sizeof(float) / 3));
    in.Pass(1);
    budget.corners.Take(line.size());
    for (uint32_t& point : line) point = wire->AddPoint(Point(in));
    AddPolyline(*wire, line, false);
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
