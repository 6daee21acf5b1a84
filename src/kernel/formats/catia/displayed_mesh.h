// What the meshes of all releases have in common: how points follow each other, and triangles, strips and fans.
#pragma once

#include <span>

#include "kernel/formats/catia/displayed.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/tessellation/open_edges.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel::catia {

class MeshReader {
 protected:
  MeshReader(std::string_view bytes, LoadBudget& budget) : in_(bytes), budget_(budget) {}

  // Points follow each other in their order along x, y and z: each tells only what differs from the one before.
  void AddPackedPoints(uint32_t count, std::string_view kept, Bytes values);
  void AddPoints(const std::vector<float>& coordinates);
  void AddNormal(const std::array<float, 3>& normal);

  // A plane has one normal, the last that was added; other faces have one for each of the first points.
  void BeginFace(bool is_plane);
  void Add(uint32_t a, uint32_t b, uint32_t c);  // by the file's numbers of their points
  void ReadTriangles(size_t count);
  void ReadStrips(std::span<const uint32_t> sizes);
  void ReadFans(std::span<const uint32_t> sizes);

  uint16_t ReadStyle();
  // With the styles of all faces.
  Ref<PolyBrepModel> MakeItem(const std::vector<uint16_t>& styles);

  Bytes in_;
  LoadBudget& budget_;
  Ref<Tessellation3D> mesh_ = Make<Tessellation3D>();
  uint32_t normal_count_ = 0;     // that belong to the first points
  std::vector<uint32_t> points_;  // as the mesh has them, where each stands once

 private:
  uint32_t Corner();

  OpenEdges open_edges_;
  const TriangleKind* kind_ = nullptr;  // of the face
  uint32_t normal_ = kNoIndex;          // of all of it
};

}  // namespace kvn::kernel::catia
