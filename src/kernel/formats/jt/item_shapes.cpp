/*
 * Sorts the triangles, polylines and points of one item into shapes, one for each mix of material,
 * texture and colours. ShapesOf hands an ItemReader to AddShown and then collects the result with
 * Finish. Each way of adding first fixes the origin, then asks BuilderOf for a ShapeBuilder, and
 * stores points that are scaled and count from that origin. The origin is one value for the whole
 * reader and is replaced by the next call that adds, so points share it only when a reader gets a
 * single such call. Finish moves the shapes out, which ends the use of the reader.
 */
#include "kernel/formats/jt/item_shapes.h"

#include <cmath>
#include <deque>
#include <unordered_map>

#include "kernel/formats/jt/normal_code.h"
#include "kernel/formats/scene/shown_items.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel::jt {
namespace {

Float3 Rounded(Vec3 v) {
  Float3 result{static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
  // NaN would never equal itself, and -0 equals 0 but has other bits; either would keep HashParts
  // and the maps from finding a point again.
  for (float& part : result) part = std::isfinite(part) ? part + 0.f : 0.f;  // and no negative zeros
  return result;
}

struct HashParts {
  size_t operator()(const Float3& point) const {
    size_t hash = 0;
    for (const float part : point) hash = (hash ^ std::bit_cast<uint32_t>(part)) * 0x9E3779B97F4A7C15 >> 7;
    return hash;
  }
  size_t operator()(const Shape::Record& record) const {
    const auto& [red, green, blue, alpha] = record.color;
    // The normal's code is dressed as a float just to reach the overload above, which takes the
    // same bits back out.
    return (*this)(Float3{record.texture[0], record.texture[1], std::bit_cast<float>(record.normal)}) * 31 +
           (red | green << 8 | blue << 16 | alpha << 24);
  }
};

// Points and records, each once: only so triangles hang together.
class ShapeBuilder {
 public:
  ShapeBuilder(uint32_t material, Shape::Kind kind, bool has_texture, bool has_colors) : material_(material) {
    shape_.kind = kind, shape_.has_texture = has_texture, shape_.has_colors = has_colors;
  }

  // The kind is not compared, so a reader must not mix triangles, lines and points.
  bool Has(uint32_t material, bool has_texture, bool has_colors) const {
    return material_ == material && shape_.has_texture == has_texture && shape_.has_colors == has_colors;
  }
  const Shape& shape() const { return shape_; }
  uint32_t material() const { return material_; }

  uint32_t AddPoint(Vec3 point) { return Add(points_, shape_.points, Rounded(point)); }
  uint32_t AddRecord(const Shape::Record& record, Vec3 normal) {
    const uint32_t place = Add(records_, shape_.records, record);
    // Normals run parallel to records. With five of each, a new record gets place 5, which equals
    // the count of normals, and its normal is added; a known record gets a lower place and keeps
    // the normal that came first.
    if (place == shape_.normals.size()) shape_.normals.push_back(Rounded(normal));
    return place;
  }
  void AddTriangle(const MeshTriangle& triangle) {
    const auto& [a, b, c] = triangle.points;
    // Corners that were apart can fall on one point once they are rounded to floats. Such a
    // triangle is dropped here, though its points and records stay in the shape.
    if (a != b && b != c && c != a) shape_.triangles.push_back(triangle);
  }
  // Must come before the points of its line. Lines of three and two points give the starts 0 and
  // 3.
  void BeginLine() { shape_.line_starts.push_back(static_cast<uint32_t>(shape_.line_points.size())); }
  // Each point of a line has a place of its own, and so has its colour.
  void AddLinePoint(Vec3 point, const uint8_t* color) {
    // The number is taken before the point is added. Points, records and normals grow by one
    // together here, so the same number fits all three, and that is why an empty normal is added
    // too.
    shape_.line_points.push_back(static_cast<uint32_t>(shape_.points.size()));
    shape_.points.push_back(Rounded(point));
    shape_.records.emplace_back().color = ColorOf(color);
    shape_.normals.emplace_back();
  }

  static std::array<uint8_t, 4> ColorOf(const uint8_t* color) {
    return color ? std::array<uint8_t, 4>{color[0], color[1], color[2], 255} : Shape::Record().color;
  }

  LookedShape Finish() { return {material_, std::move(shape_)}; }

 private:
  template <class Value>
  using Places = std::unordered_map<Value, uint32_t, HashParts>;
  template <class Value>
  static uint32_t Add(Places<Value>& places, std::vector<Value>& values, const Value& value) {
    // The size before adding is the place that a new value will get; for a known value try_emplace
    // changes nothing and its old place is returned.
    const auto [known, is_new] = places.try_emplace(value, static_cast<uint32_t>(values.size()));
    if (is_new) values.push_back(value);
    return known->second;
  }

  uint32_t material_;
  Shape shape_;
  Places<Float3> points_;
  Places<Shape::Record> records_;
};

class ItemReader {
 public:
  ItemReader(double factor, SceneMaterials& materials, const Scene& scene)
      : factor_(factor), materials_(materials), scene_(scene) {}

  ItemShapes Finish() {
    ItemShapes result;
    result.origin = origin_, result.faces = faces_;
    for (ShapeBuilder& builder : builders_) {
      if (builder.shape().IsEmpty()) continue;
      // Counted before Finish moves the shape away.
      result.triangles += builder.shape().triangles.size();
      result.shapes.push_back(builder.Finish());
    }
    return result;
  }

  void AddMesh(const RepresentationItem& item, const Tessellation3D& mesh, const Appearance& appearance) {
    SetOrigin(mesh.BoundingBox());
    faces_ = static_cast<uint32_t>(mesh.faces.size());
    // One code for each normal of the mesh, worked out when first met. Normals lie as single
    // numbers, three to each, so a corner with normal 6 uses codes[2]; a corner without one gets
    // its code anew through own.
    std::vector<uint32_t> codes(mesh.normals.size() / 3, kNoIndex);
    const auto builder_of = [&](const Style& style, bool is_textured, bool has_colors) {
      return &BuilderOf(Shape::Triangles, style, is_textured, has_colors);
    };
    const auto add = [&](ShapeBuilder* builder, uint32_t face, const Triangle& triangle, size_t) {
      MeshTriangle result{.points = {}, .records = {}, .face = static_cast<int32_t>(face)};
      for (size_t i = 0; i < 3; ++i) {
        const Corner& corner = triangle.corners[i];
        const Vec3 normal = NormalOf(mesh, triangle, corner);
        uint32_t own = kNoIndex;
        uint32_t& code = corner.normal == kNoIndex ? own : codes[corner.normal / 3];
        if (code == kNoIndex) code = CodeOf(normal);
        Shape::Record record;
        record.normal = code;
        // A builder has a texture only if its material has a picture, so InPicture gets a real
        // material here.
        if (builder->shape().has_texture && corner.texture != kNoIndex) {
          const Vec2 point = materials_.InPicture(builder->material(), mesh.TexturePoint(corner.texture));
          record.texture = {static_cast<float>(point.x), static_cast<float>(point.y)};
        }
        if (builder->shape().has_colors)
          record.color = ShapeBuilder::ColorOf(ColorAt(mesh.faces[face].colors, corner.number));
        // The origin is taken off while the numbers are still doubles. Near 1000000 floats are
        // 0.0625 apart, so 1000000.01 would lose its fraction, but less an origin of 1000000 it
        // keeps it.
        result.points[i] = builder->AddPoint(mesh.Point(corner.point) * factor_ - origin_);
        result.records[i] = builder->AddRecord(record, normal);
      }
      builder->AddTriangle(result);
    };
    ForEachLookedTriangle(item, mesh, appearance, builder_of, add);
  }

  void AddLines(const TessellationWire& wire, const Appearance& appearance) {
    SetOrigin(wire.BoundingBox());
    const bool has_colors = !wire.colors.bytes.empty();
    ShapeBuilder& builder = BuilderOf(Shape::Lines, appearance.style, false, has_colors);
    ForEachPolyline(wire, [&](const Polyline& line) {
      if (line.size < 2) return;
      builder.BeginLine();
      // A closed line comes back to its first point: four points give five steps, and the last
      // takes 4 % 4 = 0. One of two points is not closed, as it would run back over itself.
      const uint32_t size = line.size + (line.closed && line.size > 2);
      for (uint32_t i = 0; i < size; ++i) {
        // Where a line has fewer colours than points, the last one goes on: two colours on four
        // points give 0, 1, 1, 1.
        const uint32_t color = line.first_color + std::min(i % line.size, line.color_count ? line.color_count - 1 : 0);
        builder.AddLinePoint(wire.Point(line[i % line.size]) * factor_ - origin_,
                             has_colors ? ColorAt(wire.colors, color) : nullptr);
      }
    });
  }

  void AddPoints(const PointSet& set, const Appearance& appearance) {
    Box box;
    for (const Vec3& point : set.points) box.Extend(point);
    SetOrigin(box);
    ShapeBuilder& builder = BuilderOf(Shape::Points, appearance.style, false, false);
    // Each point becomes a line of a single point.
    for (const Vec3& point : set.points) builder.BeginLine(), builder.AddLinePoint(point * factor_ - origin_, nullptr);
  }

 private:
  // One that single floats hold.
  void SetOrigin(const Box& box) {
    const Float3 origin = Rounded(OriginFor({box.min * factor_, box.max * factor_}));
    origin_ = {origin[0], origin[1], origin[2]};
  }

  ShapeBuilder& BuilderOf(Shape::Kind kind, const Style& style, bool has_texture, bool has_colors) {
    const uint32_t material = materials_.Of(style);
    // Texture points without a picture are of no use, so such triangles join the untextured ones
    // of the same material.
    has_texture &= material != kNoIndex && scene_.materials[material].picture != kNoIndex;
    for (ShapeBuilder& builder : builders_)
      if (builder.Has(material, has_texture, has_colors)) return builder;
    return builders_.emplace_back(material, kind, has_texture, has_colors);
  }

  const double factor_;
  Vec3 origin_;
  uint32_t faces_ = 0;
  SceneMaterials& materials_;
  const Scene& scene_;
  // A deque, because AddMesh hands out pointers to builders and these must stay good when more are
  // added at the end.
  std::deque<ShapeBuilder> builders_;
};

}  // namespace

ItemShapes ShapesOf(RepresentationItem& item, const Appearance& appearance, const MeshParameters* mesh, double factor,
                    SceneMaterials& materials, const Scene& scene) {
  ItemReader reader(factor, materials, scene);
  AddShown(item, appearance, mesh, reader);
  return reader.Finish();
}

}  // namespace kvn::kernel::jt
