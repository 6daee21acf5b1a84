// Builds a mesh face after face and checks every index when it comes in.
#pragma once

#include <array>

#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {

class TessellationBuilder {
 public:
  enum class Fault { None, Kind, Start, Index, SamePoint, Counts };
  using Indexes = std::array<uint32_t, 3>;

  // Faces are added behind those that the mesh has. Points, normals and texture points are added to the mesh directly.
  explicit TessellationBuilder(Tessellation3D& mesh);

  // A face of triangles or strips; what an unfinished face had is dropped.
  Fault BeginFace(uint16_t kind, uint16_t style, bool has_colors);
  // Nine colour bytes or null. Where the normals are to be computed, they are given as kNoIndex.
  Fault AddTriangle(const Indexes& points, const Indexes& normals, const Indexes& textures, const uint8_t* colors);
  Fault AddStrip(std::span<const uint32_t> points, std::span<const uint32_t> normals,
                 std::span<const uint32_t> textures);
  // The first face without triangles gets the edges that stand in the mesh.
  void EndFace();

 private:
  void Reset(uint16_t kind);
  uint32_t PlaceholderNormal();
  bool ArePoints(std::span<const uint32_t> indexes) const;
  bool AreNormals(std::span<const uint32_t> indexes) const;
  bool AreTexturePoints(std::span<const uint32_t> indexes) const;

  Tessellation3D& mesh_;
  const TriangleKind* kind_;
  bool has_colors_ = false, edges_attached_ = false;
  TessellationFace face_;  // the one being built
};

// Appends a polyline of points that exist. Color: three bytes or null; points without one are white among coloured
// ones.
void AddPolyline(TessellationWire& wire, std::span<const uint32_t> points, bool closed, const uint8_t* color = nullptr);

}  // namespace kvn::kernel
