/*
 * Builds one triangle mesh from the pieces that a derived reader takes out of a body's bytes.
 * Points come first, and points_ leads from the file's number of a point to its place in the mesh,
 * where equal ones are merged. Then each face is begun, and its triangles, strips and fans all end
 * in Add. MakeItem comes last and needs one style for each face, in their order.
 */
#include "kernel/formats/catia/displayed_mesh.h"

#include <algorithm>
#include <cmath>

#include "kernel/formats/catia/scene.h"
#include "kernel/formats/scene/merged.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::catia {

void MeshReader::AddPackedPoints(uint32_t count, std::string_view kept, Bytes values) {
  enum Kept : uint8_t { None, All, XY, X };
  Merged merged(mesh_->coordinates, 3, values.left() / 4);
  std::array<float, 3> point{};
  points_.reserve(count);
  for (uint32_t i = 0; i < count; ++i) {
    // Two bits for each point, lowest first, tell which coordinates stay as they were: point 5 has
    // bits 2 and 3 of byte 1. With 3 there, x is kept and the loop reads y and z; with 1 nothing
    // is read.
    const auto how = static_cast<Kept>(kept[i / 4] >> i % 4 * 2 & 3);
    for (int axis = how == None ? 0 : how == X ? 1 : how == XY ? 2 : 3; axis < 3; ++axis)
      point[axis] = values.Get<float>();
    points_.push_back(merged.Add(point.data()));
  }
}

void MeshReader::AddPoints(const std::vector<float>& coordinates) {
  points_ = Merged(mesh_->coordinates, 3, coordinates.size() / 3).AddAll(coordinates, coordinates.size() / 3);
}

void MeshReader::AddNormal(const std::array<float, 3>& normal) {
  for (const float part : normal)
    if (!std::isfinite(part)) throw Unreadable{"a normal that is no number"};
  mesh_->normals.insert(mesh_->normals.end(), normal.begin(), normal.end());
}

void MeshReader::BeginFace(bool is_plane) {
  kind_ = FindTriangleKind(is_plane ? 0x0020 : 0x0002);
  // The place of the normal's first float, so a plane's normal has to be added before its face
  // begins.
  normal_ = is_plane ? static_cast<uint32_t>(mesh_->normals.size() - 3) : kNoIndex;
  TessellationFace& face = mesh_->faces.emplace_back();
  face.triangle_kinds = kind_->bit;
  face.triangulated_start = static_cast<uint32_t>(mesh_->triangulated_indexes.size());
  face.triangulated_sizes = {0};
}

void MeshReader::ReadTriangles(size_t count) {
  for (size_t i = 0; i < count; ++i) {
    const uint32_t a = Corner(), b = Corner(), c = Corner();
    Add(a, b, c);
  }
}

void MeshReader::ReadStrips(std::span<const uint32_t> sizes) {
  for (const uint32_t size : sizes) {
    uint32_t first = size > 0 ? Corner() : 0, second = size > 1 ? Corner() : 0;
    for (uint32_t i = 2; i < size; ++i) {
      const uint32_t third = Corner();
      // Every second triangle of a strip runs the other way. Corners 0 1 2 3 give 0 1 2 and then 2
      // 1 3, which keeps the front sides alike.
      if (i % 2) Add(second, first, third);
      else Add(first, second, third);
      first = second;
      second = third;
    }
  }
}

void MeshReader::ReadFans(std::span<const uint32_t> sizes) {
  for (const uint32_t size : sizes) {
    const uint32_t first = size > 0 ? Corner() : 0;
    uint32_t second = size > 1 ? Corner() : 0;
    for (uint32_t i = 2; i < size; ++i) {
      const uint32_t third = Corner();
      Add(first, second, third);
      second = third;
    }
  }
}

uint32_t MeshReader::Corner() { return PointNumber(in_, points_.size()); }

void MeshReader::Add(uint32_t a, uint32_t b, uint32_t c) {
  const uint32_t points[] = {points_[a], points_[b], points_[c]}, corners[] = {a, b, c};
  // Merging can make two corners one point. Such a triangle has no area and is left out before it
  // costs budget or adds edges.
  for (int i = 0; i < 3; ++i)
    if (points[i] == kNoIndex || points[i] == points[(i + 1) % 3]) return;
  budget_.corners.Take(3);
  kernel::Corner placed[3];
  for (int i = 0; i < 3; ++i) {
    // Normals go by the file's number and not by the merged point, which may have several. With 10
    // normals, corner 7 finds its own at float 21, and corner 12 has none.
    const uint32_t own = corners[i] < normal_count_ ? 3 * corners[i] : kNoIndex;
    placed[i] = {points[i], normal_ == kNoIndex ? own : normal_, kNoIndex, 0};
  }
  AppendTriangle(mesh_->triangulated_indexes, *kind_, placed);
  open_edges_.AddTriangle(points[0], points[1], points[2]);
  ++mesh_->faces.back().triangulated_sizes[0];
}

uint16_t MeshReader::ReadStyle() {
  constexpr uint32_t kHasColor = 0x02000000;
  const bool has_color = in_.Get<uint32_t>() & kHasColor;
  // Taken even where there is no colour, so that reading goes on behind it.
  const std::string_view parts = in_.Take(4);  // from alpha to red
  if (!has_color) return Graphics::kNone;
  const auto at = [&](int i) { return static_cast<float>(static_cast<uint8_t>(parts[i])) / 255; };
  return StyleOf({at(3), at(2), at(1)}, at(0));
}

// What all faces have in common is the look of the body.
Ref<PolyBrepModel> MeshReader::MakeItem(const std::vector<uint16_t>& styles) {
  if (mesh_->triangulated_indexes.empty()) throw Unreadable{"no triangles"};
  mesh_->has_faces = true;
  auto item = Make<PolyBrepModel>();
  if (std::ranges::count(styles, styles[0]) == std::ssize(styles)) {
    if (styles[0] != Graphics::kNone) item->EditGraphics().style = styles[0];
  } else {
    for (size_t i = 0; i < styles.size(); ++i)
      if (styles[i] != Graphics::kNone) mesh_->faces[i].styles = {styles[i]};
  }
  item->closed = open_edges_.AreNone();
  item->SetTessellation(mesh_.get());
  return item;
}

}  // namespace kvn::kernel::catia
