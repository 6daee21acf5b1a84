// The way through the edges of a mesh and through polylines. Nothing is allocated, everything is checked.
#pragma once

#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {

// Among the wire sizes of a face: closes a loop, stands for no points.
inline constexpr uint16_t kEndOfLoop = 0x4000;
inline constexpr uint16_t kMaxEdgePoints = kEndOfLoop - 1;

struct EdgeWire {
  uint32_t loop, edge;  // within the face, within the loop
  std::span<const uint32_t> points;
};

// Calls f(const EdgeWire&). False when an edge reaches beyond the wire indexes or names a point that doesn't exist.
template <class F>
bool ForEachEdge(const Tessellation3D& mesh, const TessellationFace& face, F&& f) {
  const std::span<const uint32_t> indexes = mesh.wire_indexes;
  size_t at = face.wire_start;
  EdgeWire wire{};
  for (const uint16_t size : face.wire_sizes) {
    if (size & kEndOfLoop) {
      ++wire.loop, wire.edge = 0;
      continue;
    }
    if (at > indexes.size() || size > indexes.size() - at) return false;
    wire.points = indexes.subspan(at, size);
    for (const uint32_t point : wire.points)
      if (!mesh.HasPoint(point)) return false;
    if (!detail::GoesOn(f, wire)) return false;
    at += size, ++wire.edge;
  }
  return true;
}

// --- polylines

// Of the header before each polyline; the other bits are the number of its points.
inline constexpr uint32_t kClosedPolyline = 0x10000000;
inline constexpr uint32_t kPolylineSize = 0x0fffffff;

struct Polyline {
  const uint32_t* indexes;  // null for all points in their order
  uint32_t size;
  bool closed;
  uint32_t first_color, color_count;

  uint32_t operator[](uint32_t i) const { return indexes ? indexes[i] : 3 * i; }
};

// Calls f(const Polyline&). False when a polyline reaches beyond the indexes, whose points are not looked at.
template <class F>
bool ForEachPolyline(std::span<const uint32_t> indexes, size_t point_count, bool has_segment_colors, F&& f) {
  const auto colors_of = [&](uint32_t size, bool closed) {
    return has_segment_colors && !closed && size > 0 ? size - 1 : size;
  };
  if (indexes.empty()) {
    const auto size = static_cast<uint32_t>(point_count);
    return size == 0 || detail::GoesOn(f, Polyline{nullptr, size, false, 0, colors_of(size, false)});
  }
  uint32_t color = 0;
  while (!indexes.empty()) {
    const uint32_t size = indexes[0] & kPolylineSize;
    const bool closed = indexes[0] & kClosedPolyline;
    indexes = indexes.subspan(1);
    if (size > indexes.size()) return false;
    const Polyline line{indexes.data(), size, closed, color, colors_of(size, closed)};
    if (!detail::GoesOn(f, line)) return false;
    color += line.color_count;
    indexes = indexes.subspan(size);
  }
  return true;
}

// The same with points that exist.
template <class F>
bool ForEachPolyline(const TessellationWire& wire, F&& f) {
  return ForEachPolyline(wire.wire_indexes, wire.PointCount(), wire.has_segment_colors, [&](const Polyline& line) {
    for (uint32_t i = 0; i < line.size; ++i)
      if (!wire.HasPoint(line[i])) return false;
    return detail::GoesOn(f, line);
  });
}

}  // namespace kvn::kernel
