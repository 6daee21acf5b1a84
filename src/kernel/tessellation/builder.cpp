#include "kernel/tessellation/builder.h"

#include <algorithm>

#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

constexpr uint16_t kPlainTriangles = 0x0002;

bool Contains(std::span<const uint32_t> indexes, uint32_t index) {
  return std::find(indexes.begin(), indexes.end(), index) != indexes.end();
}

}  // namespace

TessellationBuilder::TessellationBuilder(Tessellation3D& mesh) : mesh_(mesh) { Reset(kPlainTriangles); }

void TessellationBuilder::Reset(uint16_t kind) {
  kind_ = FindTriangleKind(kind);
  has_colors_ = false;
  face_ = {};
  face_.triangle_kinds = kind;
  face_.texture_count = kind_->textured;
  face_.triangulated_start = static_cast<uint32_t>(mesh_.triangulated_indexes.size());
  face_.triangulated_sizes = {0};
}

TessellationBuilder::Fault TessellationBuilder::BeginFace(uint16_t kind, uint16_t style, bool has_colors) {
  const TriangleKind* const found = FindTriangleKind(kind);
  if (!found || found->shape == TriangleKind::Fan) return Fault::Kind;
  std::vector<uint16_t> styles = std::move(face_.styles);  // one that was given before still holds
  if (style != Graphics::kNone) styles = {style};
  mesh_.triangulated_indexes.resize(face_.triangulated_start);
  Reset(kind);
  face_.styles = std::move(styles);
  has_colors_ = has_colors;
  return Fault::None;
}

TessellationBuilder::Fault TessellationBuilder::AddTriangle(const Indexes& points, const Indexes& normals,
                                                            const Indexes& textures, const uint8_t* colors) {
  if (kind_->shape != TriangleKind::Triangle || (mesh_.recompute_normals && kind_->one_normal)) return Fault::Start;
  if (colors && !has_colors_) return Fault::Start;
  if (!ArePoints(points)) return Fault::Index;
  const std::span used_normals = std::span(normals).first(kind_->one_normal ? 1 : 3);
  if (mesh_.recompute_normals) {
    if (!Contains(normals, kNoIndex)) return Fault::Index;
  } else {
    if (kind_->one_normal && !Contains(std::span(normals).subspan(1), kNoIndex)) return Fault::Index;
    if (!AreNormals(used_normals)) return Fault::Index;
  }
  if (!AreTexturePoints(textures)) return Fault::Index;
  if (points[0] == points[1] || points[1] == points[2] || points[2] == points[0]) return Fault::SamePoint;

  Indexes stored = normals;
  if (mesh_.recompute_normals) stored.fill(PlaceholderNormal());
  AppendTriangle(mesh_.triangulated_indexes, *kind_,
                 {{points[0], stored[0], textures[0], 0},
                  {points[1], stored[1], textures[1], 0},
                  {points[2], stored[2], textures[2], 0}});
  ++face_.triangulated_sizes[0];
  if (has_colors_) {
    // A triangle without colours among coloured ones is white, so that the others keep theirs.
    static constexpr uint8_t kWhite[9] = {255, 255, 255, 255, 255, 255, 255, 255, 255};
    const uint8_t* const given = colors ? colors : kWhite;
    face_.colors.bytes.insert(face_.colors.bytes.end(), given, given + 9);
  }
  return Fault::None;
}

TessellationBuilder::Fault TessellationBuilder::AddStrip(std::span<const uint32_t> points,
                                                         std::span<const uint32_t> normals,
                                                         std::span<const uint32_t> textures) {
  if (kind_->shape != TriangleKind::Strip || (mesh_.recompute_normals && kind_->one_normal)) return Fault::Start;
  const size_t normals_needed = mesh_.recompute_normals ? 0 : kind_->one_normal ? 1 : points.size();
  if (normals.size() != normals_needed) return Fault::Counts;
  if (textures.size() != points.size() && (kind_->textured || !textures.empty())) return Fault::Counts;
  if (points.size() >= kOneNormalMark) return Fault::Counts;
  if (!ArePoints(points) || !AreNormals(normals) || !AreTexturePoints(textures)) return Fault::Index;

  const uint32_t placeholder = mesh_.recompute_normals ? PlaceholderNormal() : kNoIndex;
  std::vector<uint32_t>& words = mesh_.triangulated_indexes;
  if (kind_->one_normal) words.push_back(normals[0]);
  for (size_t i = 0; i < points.size(); ++i) {
    if (!kind_->one_normal) words.push_back(mesh_.recompute_normals ? placeholder : normals[i]);
    if (kind_->textured) words.push_back(textures[i]);
    words.push_back(points[i]);
  }
  ++face_.triangulated_sizes[0];
  face_.triangulated_sizes.push_back(static_cast<uint32_t>(points.size()) | (kind_->one_normal ? kOneNormalMark : 0));
  return Fault::None;
}

void TessellationBuilder::EndFace() {
  const bool is_empty = kind_->bit == kPlainTriangles && face_.triangulated_sizes[0] == 0;
  if (is_empty && !edges_attached_ && !mesh_.wire_indexes.empty()) {
    face_.wire_sizes.assign(mesh_.wire_indexes.size() / 2, 2);
    edges_attached_ = true;
  }
  mesh_.faces.push_back(std::move(face_));
  Reset(kPlainTriangles);
}

// The index of a normal that stands where the true one will be computed.
uint32_t TessellationBuilder::PlaceholderNormal() {
  std::vector<float>& normals = mesh_.normals;
  if (normals.size() >= 3 && normals[0] == 0 && normals[1] == 0 && normals[2] == 1) return 0;
  normals.insert(normals.end(), {0, 0, 1});
  return static_cast<uint32_t>(normals.size() - 3);
}

bool TessellationBuilder::ArePoints(std::span<const uint32_t> indexes) const {
  return std::all_of(indexes.begin(), indexes.end(), [&](uint32_t i) { return i % 3 == 0 && mesh_.HasPoint(i); });
}

// Normals may still be missing when the faces are built; texture points too.
bool TessellationBuilder::AreNormals(std::span<const uint32_t> indexes) const {
  return std::all_of(indexes.begin(), indexes.end(),
                     [&](uint32_t i) { return i % 3 == 0 && (mesh_.normals.empty() || mesh_.HasNormal(i)); });
}

bool TessellationBuilder::AreTexturePoints(std::span<const uint32_t> indexes) const {
  return mesh_.texture_coordinates.empty() ||
         std::all_of(indexes.begin(), indexes.end(), [&](uint32_t i) { return i < mesh_.texture_coordinates.size(); });
}

void AddPolyline(TessellationWire& wire, std::span<const uint32_t> points, bool closed, const uint8_t* color) {
  static constexpr uint8_t kWhite[3] = {255, 255, 255};
  std::vector<uint8_t>& bytes = wire.colors.bytes;
  if (color && bytes.empty() && !points.empty() && !wire.wire_indexes.empty())
    ForEachPolyline(wire, [&](const Polyline& line) { bytes.resize(bytes.size() + 3 * line.color_count, 255); });
  if (color || !bytes.empty())
    for (size_t i = 0; i < points.size(); ++i)
      bytes.insert(bytes.end(), color ? color : kWhite, (color ? color : kWhite) + 3);
  wire.wire_indexes.push_back(static_cast<uint32_t>(points.size()) | (closed ? kClosedPolyline : 0));
  wire.wire_indexes.insert(wire.wire_indexes.end(), points.begin(), points.end());
}

}  // namespace kvn::kernel
