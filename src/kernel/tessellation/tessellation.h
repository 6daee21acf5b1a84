// Meshes and drawings as bodies, curves and markups carry them. All arrays are laid out as the PRC format stores them.
//
// An index of a point or normal is the position of its x in the array of floats, so it is a multiple of 3; an index of
// a texture point is the position of its u. Nothing here promises that indexes are sound: files and hosts fill the
// arrays. Read them through triangles.h, wires.h and markup_stream.h, which check.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

class Tessellation : public Of<Object, Kind::Tessellation> {
 public:
  virtual Tessellation* Clone() const = 0;

  // As files and hosts know them.
  virtual size_t CoordinateCount() const = 0;
  virtual void CopyCoordinates(double* to) const = 0;
  virtual void SetCoordinates(std::span<const double> values) = 0;
  std::vector<double> Coordinates() const;

  bool is_calculated = false;  // as the PRC format means it; our mesher leaves it alone
};

// What consists of points. They are single floats, but count from an origin beside them: a small thing keeps its shape
// however far away it is.
class PointTessellation : public Tessellation {
 public:
  size_t PointCount() const { return coordinates.size() / 3; }
  Vec3 Point(uint32_t index) const {
    return {origin.x + coordinates[index], origin.y + coordinates[index + 1], origin.z + coordinates[index + 2]};
  }
  bool HasPoint(uint32_t index) const { return size_t{index} + 2 < coordinates.size(); }
  Box BoundingBox() const;  // of all points, used or not

  // All points at once, from an origin that suits them.
  void SetPoints(std::span<const Vec3> points);
  size_t CoordinateCount() const override { return coordinates.size(); }
  void CopyCoordinates(double* to) const override;
  void SetCoordinates(std::span<const double> values) override;

  // One point more; its index. Where many are to come, the origin is set first.
  uint32_t AddPoint(Vec3 point);

  Vec3 origin;
  std::vector<float> coordinates;  // x, y, z of each point, from the origin

 private:
  using Tessellation::kKind;  // no kind of its own, so As can't ask for it
};

// For points that lie in the box: zero, unless single floats would lose more than a millionth of its size there.
Vec3 OriginFor(const Box& box);

// Colours of corners or points, in the order in which these are stored.
struct VertexColors {
  bool has_alpha = false;
  std::vector<uint8_t> bytes;  // red, green, blue and perhaps alpha of each
  uint32_t BytesEach() const { return has_alpha ? 4 : 3; }
};

// The triangles and edges of one face.
struct TessellationFace {
  std::vector<uint16_t> styles;  // none, one for the face, or one for each triangle, fan and strip
  uint32_t wire_start = 0;       // position in Tessellation3D::wire_indexes
  std::vector<uint16_t> wire_sizes;
  uint16_t triangle_kinds = 0;      // bits of the kinds in triangles.h
  uint32_t triangulated_start = 0;  // position in Tessellation3D::triangulated_indexes
  std::vector<uint32_t> triangulated_sizes;
  VertexColors colors;  // one for each corner
  uint16_t behaviour = 0;
  uint16_t texture_count = 0;  // texture points of a corner, 0 or 1
};

class Tessellation3D final : public Of<PointTessellation, Kind::Tessellation3D> {
 public:
  Tessellation3D* Clone() const override;

  Vec3 Normal(uint32_t index) const { return {normals[index], normals[index + 1], normals[index + 2]}; }
  bool HasNormal(uint32_t index) const { return size_t{index} + 2 < normals.size(); }
  Vec2 TexturePoint(uint32_t index) const { return {texture_coordinates[index], texture_coordinates[index + 1]}; }
  bool HasTexturePoint(uint32_t index) const { return size_t{index} + 1 < texture_coordinates.size(); }

  std::vector<float> normals;              // x, y, z of each
  std::vector<float> texture_coordinates;  // u, v of each
  std::vector<uint32_t> wire_indexes;      // points of the edges of all faces
  std::vector<uint32_t> triangulated_indexes;
  std::vector<TessellationFace> faces;
  bool has_faces = false;          // each record is a face of the body
  bool has_loops = false;          // as the PRC format means it
  bool recompute_normals = false;  // whoever made it left the normals to be computed
  float crease_angle = -1;         // degrees, for these normals; negative for the usual one
};

// Polylines.
class TessellationWire final : public Of<PointTessellation, Kind::TessellationWire> {
 public:
  TessellationWire* Clone() const override;

  std::vector<uint32_t> wire_indexes;  // see wires.h; empty for one polyline through all points
  bool has_segment_colors = false;     // a colour for each segment instead of each point
  VertexColors colors;
  bool takes_colors = false;  // while a host builds it: polylines may come with colours
};

// A drawing: codes are its program, coordinates the numbers that it takes, texts its strings. See markup_stream.h.
class TessellationMarkup final : public Of<Tessellation, Kind::TessellationMarkup> {
 public:
  TessellationMarkup* Clone() const override;
  size_t CoordinateCount() const override { return coordinates.size(); }
  void CopyCoordinates(double* to) const override { std::copy(coordinates.begin(), coordinates.end(), to); }
  void SetCoordinates(std::span<const double> values) override { coordinates.assign(values.begin(), values.end()); }

  std::vector<uint32_t> codes;
  std::vector<double> coordinates;
  std::vector<std::optional<std::string>> texts;
  std::string label;
  uint8_t behaviour = 0;
};

}  // namespace kvn::kernel
