// Shapes as segments of a file: triangles, polylines or points with all that their corners have.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "kernel/formats/jt/output.h"
#include "kernel/formats/jt/pack_mesh.h"

namespace kvn::kernel::jt {

using Float3 = std::array<float, 3>;

struct Shape {
  enum Kind : uint8_t { Points, Lines, Triangles };

  // What a corner has beside its point.
  struct Record {
    uint32_t normal = 0;  // see normal_code.h
    std::array<float, 2> texture{};
    std::array<uint8_t, 4> color{255, 255, 255, 255};
    bool operator==(const Record&) const = default;
  };

  bool HasNormals() const { return kind == Triangles; }
  bool IsEmpty() const { return triangles.empty() && line_points.empty(); }

  Kind kind = Triangles;
  bool has_texture = false, has_colors = false;
  std::vector<Float3> points, normals;  // the latter of each record, as the model has them
  std::vector<Record> records;          // of triangles, or one for each point
  std::vector<MeshTriangle> triangles;
  std::vector<uint32_t> line_starts, line_points;  // each line goes up to the start of the next
};

// What version 9 and later tell of a shape in its segment and in its node: what there is, and in how many bits.
uint64_t BindingsOf(const Shape& shape);
void PutBits(Output& out, const Shape& shape);

struct ShapeSegment {
  std::string content;
  uint32_t vertices = 0;  // that its node tells
};
ShapeSegment SegmentOf(const Shape& shape, int major);

}  // namespace kvn::kernel::jt
