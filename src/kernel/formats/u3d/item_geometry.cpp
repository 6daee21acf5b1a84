#include "kernel/formats/u3d/item_geometry.h"

#include <cmath>

#include "kernel/formats/scene/shown_items.h"
#include "kernel/tessellation/point_merger.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel::u3d {
namespace {

class GeometryBuilder {
 public:
  GeometryBuilder(double factor, SceneMaterials& materials, const Scene& scene)
      : factor_(factor), materials_(materials), scene_(scene) {}

  ItemGeometry Finish() {
    resource_.shadings.clear();
    for (const Look& look : looks_) resource_.shadings.push_back({look.has_colors, false, look.has_texture});
    resource_.channels.resize(CountChannels(resource_.shadings));
    resource_.has_normals = !resource_.normals.empty();
    if (resource_.kind != Resource::Mesh) ChooseSteps();
    return {std::move(resource_), std::move(looks_), origin_};
  }

  void AddMesh(const RepresentationItem& item, const Tessellation3D& mesh, const Appearance& appearance) {
    resource_.kind = Resource::Mesh;
    SetOrigin(mesh.BoundingBox());
    resource_.channels.resize(Resource::kTexture + 1);
    points_.assign(mesh.PointCount(), kNoIndex);
    normals_.assign(mesh.normals.size() / 3, kNoIndex);
    texture_points_.assign(mesh.texture_coordinates.size() / 2, kNoIndex);
    ForEachLookedTriangle(
        item, mesh, appearance, [&](const auto&... look) { return ShadingOf(look...); },
        [&](uint32_t shading, uint32_t face, const Triangle& triangle, size_t) {
          AddTriangle(mesh, mesh.faces[face], triangle, shading);
        });
  }

  void AddLines(const TessellationWire& wire, const Appearance& appearance) {
    resource_.kind = Resource::Lines;
    SetOrigin(wire.BoundingBox());
    resource_.channels.resize(1);
    points_.assign(wire.PointCount(), kNoIndex);
    const bool has_colors = !wire.colors.bytes.empty();
    const uint32_t shading = ShadingOf(appearance.style, false, has_colors);
    ForEachPolyline(wire, [&](const Polyline& line) {
      const uint32_t segments = line.size < 2 ? 0 : line.closed && line.size > 2 ? line.size : line.size - 1;
      for (uint32_t i = 0; i < segments; ++i) {
        const uint32_t next = (i + 1) % line.size;
        resource_.shading_of.push_back(shading);
        resource_.positions_of.push_back({PointAt(wire, line[i]), PointAt(wire, line[next]), 0});
        if (!has_colors) continue;
        const uint32_t from = line.first_color + i, to = wire.has_segment_colors ? from : line.first_color + next;
        resource_.channels[Resource::kDiffuse].push_back(
            {ColorOf(ColorAt(wire.colors, from)), ColorOf(ColorAt(wire.colors, to)), 0});
      }
    });
  }

  void AddPoints(const PointSet& set, const Appearance& appearance) {
    resource_.kind = Resource::Points;
    Box box;
    for (const Vec3& point : set.points) box.Extend(point);
    SetOrigin(box);
    const uint32_t shading = ShadingOf(appearance.style, false, false);
    for (const Vec3& point : set.points) {
      resource_.shading_of.push_back(shading);
      resource_.positions_of.push_back({AddPosition(point), 0, 0});
    }
  }

 private:
  void SetOrigin(const Box& box) { origin_ = OriginFor({box.min * factor_, box.max * factor_}); }

  uint32_t ShadingOf(const Style& style, bool has_texture, bool has_colors) {
    Look look{materials_.Of(style), has_texture, has_colors};
    look.has_texture &= look.material != kNoIndex && scene_.materials[look.material].picture != kNoIndex;
    const auto known = std::find(looks_.begin(), looks_.end(), look);
    if (known == looks_.end()) looks_.push_back(look), resource_.shadings.emplace_back();
    return static_cast<uint32_t>(&*std::find(looks_.begin(), looks_.end(), look) - looks_.data());
  }

  void AddTriangle(const Tessellation3D& mesh, const TessellationFace& face, const Triangle& triangle,
                   uint32_t shading) {
    Corners positions, normals, texture{}, colors{};
    const Look& look = looks_[shading];
    for (int i = 0; i < 3; ++i) {
      const Corner& corner = triangle.corners[i];
      positions[i] = PointAt(mesh, corner.point);
      normals[i] = NormalAt(mesh, triangle, corner);
      if (look.has_texture) texture[i] = TexturePointAt(mesh, corner.texture, look.material);
      if (look.has_colors) colors[i] = ColorOf(ColorAt(face.colors, corner.number));
    }
    resource_.shading_of.push_back(shading);
    resource_.positions_of.push_back(positions);
    resource_.normals_of.push_back(normals);
    resource_.channels[Resource::kDiffuse].push_back(colors);
    resource_.channels[Resource::kTexture].push_back(texture);
  }

  // --- values, each stored once

  uint32_t AddPosition(Vec3 point) {
    point = point * factor_ - origin_;
    resource_.positions.push_back(Rounded(point));
    return static_cast<uint32_t>(resource_.positions.size() - 1);
  }
  uint32_t PointAt(const PointTessellation& mesh, uint32_t index) {
    uint32_t& place = points_[index / 3];
    if (place == kNoIndex) place = AddPosition(mesh.Point(index));
    return place;
  }

  uint32_t NormalAt(const Tessellation3D& mesh, const Triangle& triangle, const Corner& corner) {
    uint32_t own = kNoIndex;
    uint32_t& place = corner.normal == kNoIndex ? own : normals_[corner.normal / 3];
    if (place != kNoIndex) return place;
    const Vec3 normal = NormalOf(mesh, triangle, corner);
    place = merged_normals_.Add(normal);
    if (place == resource_.normals.size()) resource_.normals.push_back(Rounded(normal));
    return place;
  }

  uint32_t TexturePointAt(const Tessellation3D& mesh, uint32_t index, uint32_t material) {
    std::vector<Float4>& values = resource_.values[Resource::kTexture];
    uint32_t own = kNoIndex;
    const bool is_shared = index != kNoIndex && !materials_.MovesPicture(material);
    uint32_t& place = is_shared ? texture_points_[index / 2] : own;
    if (place == kNoIndex) {
      const Vec2 point = index == kNoIndex ? Vec2() : materials_.InPicture(material, mesh.TexturePoint(index));
      place = static_cast<uint32_t>(values.size());
      values.push_back({static_cast<float>(point.x), static_cast<float>(point.y), 0, 0});
    }
    return place;
  }

  uint32_t ColorOf(const uint8_t* color) {
    const uint32_t packed = color ? color[0] | color[1] << 8 | color[2] << 16 : 0xffffff;
    std::vector<Float4>& values = resource_.values[Resource::kDiffuse];
    const auto [known, is_new] = colors_.try_emplace(packed, static_cast<uint32_t>(values.size()));
    const auto part = [&](int shift) { return static_cast<float>(packed >> shift & 0xff) / 255; };
    if (is_new) values.push_back({part(0), part(8), part(16), 1});
    return known->second;
  }

  static Float3 Rounded(Vec3 v) {
    Float3 result{static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
    for (float& part : result)
      if (!std::isfinite(part)) part = 0;
    return result;
  }

  // Differences are stored in steps. These are as fine as floats at the largest coordinate.
  void ChooseSteps() {
    float extent = 0;
    for (const Float3& position : resource_.positions)
      for (const float part : position) extent = std::max(extent, std::abs(part));
    if (extent > 0) resource_.position_quant = std::ldexp(1.f, std::max(std::ilogb(extent) - 23, -120));
    resource_.diffuse_quant = 1.f / (1 << 14);
  }

  const double factor_;
  Vec3 origin_;
  SceneMaterials& materials_;
  const Scene& scene_;
  Resource resource_;
  std::vector<Look> looks_;
  std::vector<uint32_t> points_, normals_, texture_points_;  // places of those of the source
  PointMerger merged_normals_{0};
  std::unordered_map<uint32_t, uint32_t> colors_;
};

}  // namespace

ItemGeometry GeometryOf(RepresentationItem& item, const Appearance& appearance, const MeshParameters* mesh,
                        double factor, SceneMaterials& materials, const Scene& scene) {
  GeometryBuilder builder(factor, materials, scene);
  AddShown(item, appearance, mesh, builder);
  return builder.Finish();
}

}  // namespace kvn::kernel::u3d
