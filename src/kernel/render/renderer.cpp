#include "kernel/render/renderer.h"

#include <numbers>
#include <optional>

#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/place.h"
#include "kernel/render/canvas.h"
#include "kernel/render/markup_shapes.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

constexpr int kOversampling = 2;  // in both directions, for smooth edges

// From the model to the canvas.
class Projection {
 public:
  Projection(const RenderCamera& camera, int width, int height)
      : origin_(camera.position),
        forward_(Normalized(camera.target - camera.position)),
        right_(Normalized(Cross(forward_, camera.up))),
        up_(Cross(right_, forward_)),
        lamp_(Normalized(up_ * 0.5 - right_ * 0.35 - forward_)),
        is_parallel_(camera.orthographic),
        center_x_(width / 2.0),
        center_y_(height / 2.0) {
    const double half = is_parallel_ ? camera.extent / 2 : std::tan(camera.extent * std::numbers::pi / 360);
    scale_ = std::min(width, height) / 2.0 / half;
  }

  // Nothing for what lies behind the eye.
  std::optional<Canvas::Point> ToCanvas(Vec3 point) const {
    const Vec3 seen = point - origin_;
    const double distance = Dot(seen, forward_);
    if (!is_parallel_ && distance <= 1e-9) return {};
    const double scale = is_parallel_ ? scale_ : scale_ / distance;
    return Canvas::Point{static_cast<float>(center_x_ + scale * Dot(seen, right_)),
                         static_cast<float>(center_y_ - scale * Dot(seen, up_)),
                         static_cast<float>(is_parallel_ ? -distance : 1 / distance), 1};
  }

  // A lamp at the upper left of the eye; surfaces are lit on both sides.
  float LightOn(Vec3 normal) const {
    static constexpr double kAmbient = 0.4, kGloss = 0.25;
    const double cosine = std::abs(Dot(normal, lamp_));
    const double power2 = cosine * cosine, power4 = power2 * power2, power8 = power4 * power4;
    return static_cast<float>(kAmbient + (1 - kAmbient) * cosine + kGloss * power8 * power8 * power8);
  }

  // Brings lines in front of the faces that they bound.
  void Raise(Canvas::Point& point) const {
    if (is_parallel_) point.depth += static_cast<float>(3 * kOversampling / scale_);
    else point.depth *= 1.002f;
  }

 private:
  const Vec3 origin_, forward_, right_, up_, lamp_;
  const bool is_parallel_;
  const double center_x_, center_y_;
  double scale_;
};

struct Paint {
  Color color;
  float alpha;
};

class Renderer final : public MarkupCanvas {
 public:
  Renderer(const RenderCamera& camera, const RenderOptions& options)
      : options_(options),
        canvas_(static_cast<int>(options.width) * kOversampling, static_cast<int>(options.height) * kOversampling,
                options.background),
        projection_(camera, canvas_.width(), canvas_.height()) {}

  void Draw(RepresentationItem& item, const Place& place) {
    if (!place.appearance.IsVisible()) return;
    const Tessellation* const tessellation = item.tessellation();
    if (const auto* mesh = As<Tessellation3D>(tessellation)) DrawMesh(*mesh, item, place);
    else if (const auto* wire = As<TessellationWire>(tessellation)) DrawWire(*wire, place);
  }

  void DrawLine(std::span<const Vec3> points, Color color) override {
    DrawLine(points.size(), color, [&](size_t n) { return points[n]; }, {});
  }
  void DrawTriangle(const std::array<Vec3, 3>& points, Color color) override {
    std::array<Canvas::Point, 3> corners;
    for (int i = 0; i < 3; ++i) {
      const auto point = projection_.ToCanvas(points[i]);
      if (!point) return;
      projection_.Raise(corners[i] = *point);
    }
    if (Canvas::CanCover(corners)) canvas_.Draw(corners, color);
  }

  Pixels Finish() {
    std::ranges::stable_sort(transparent_, {}, &TransparentTriangle::depth);
    for (const TransparentTriangle& triangle : transparent_)
      canvas_.Draw(triangle.corners, triangle.paint.color, triangle.paint.alpha);
    return canvas_.ToPixels<kOversampling>();
  }

 private:
  struct TransparentTriangle {
    std::array<Canvas::Point, 3> corners;
    Paint paint;
    float depth;
  };

  static constexpr Color kLine{0.1f, 0.1f, 0.12f};

  Paint PaintOf(const Appearance& appearance) const {
    if (options_.faces == RenderOptions::Plain) return {options_.background, 1};
    const Style& style = appearance.style;
    const float alpha = style.has_transparency ? style.transparency / 255.0f : 1.0f;
    return {ColorOf(style).value_or(Color{0.72f, 0.74f, 0.78f}),
            options_.faces == RenderOptions::Transparent ? std::min(alpha, 0.4f) : alpha};
  }

  void DrawMesh(const Tessellation3D& mesh, const RepresentationItem& item, const Place& place) {
    const Paint item_paint = PaintOf(place.appearance);
    if (options_.faces != RenderOptions::None) Project(mesh, place.placement);
    for (uint32_t i = 0; i < mesh.faces.size(); ++i) {
      const TessellationFace& face = mesh.faces[i];
      if (options_.faces != RenderOptions::None) {
        uint16_t style = Graphics::kNone;
        Paint paint = item_paint;
        ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
          if (const uint16_t own = StyleOf(face, triangle); own != style) {
            Graphics graphics;
            graphics.style = style = own;
            paint = own == Graphics::kNone ? item_paint : PaintOf(place.appearance.BelowFace(item, i, graphics));
          }
          DrawTriangle(mesh, triangle, place.placement, paint);
        });
      }
      if (options_.edges)
        ForEachEdge(mesh, face, [&](const EdgeWire& edge) {
          DrawLine(
              edge.points.size(), kLine, [&](size_t n) { return mesh.Point(edge.points[n]); }, place.placement);
        });
    }
  }

  // Triangles share points, so each is projected once.
  void Project(const Tessellation3D& mesh, const Matrix4x4& placement) {
    points_.resize(mesh.PointCount());
    for (uint32_t i = 0; i < points_.size(); ++i)
      points_[i] = projection_.ToCanvas(placement.TransformPoint(mesh.Point(3 * i)));
  }

  void DrawTriangle(const Tessellation3D& mesh, const Triangle& triangle, const Matrix4x4& placement, Paint paint) {
    std::array<Canvas::Point, 3> corners;
    for (int i = 0; i < 3; ++i) {
      const auto& point = points_[triangle.corners[i].point / 3];
      if (!point) return;
      corners[i] = *point;
    }
    if (!Canvas::CanCover(corners)) return;
    for (int i = 0; i < 3 && options_.faces != RenderOptions::Plain; ++i) {
      const Corner& corner = triangle.corners[i];
      corners[i].light = i > 0 && corner.normal == triangle.corners[i - 1].normal
                             ? corners[i - 1].light
                             : projection_.LightOn(placement.TransformNormal(NormalOf(mesh, triangle, corner)));
    }
    if (paint.alpha >= 1) canvas_.Draw(corners, paint.color);
    else transparent_.push_back({corners, paint, corners[0].depth + corners[1].depth + corners[2].depth});
  }

  void DrawWire(const TessellationWire& wire, const Place& place) {
    const Color color = ColorOf(place.appearance.style).value_or(kLine);
    ForEachPolyline(wire, [&](const Polyline& line) {
      const size_t size = line.size + (line.closed && line.size > 0 ? 1 : 0);
      const auto point = [&](size_t n) { return wire.Point(line[static_cast<uint32_t>(n % line.size)]); };
      DrawLine(size, color, point, place.placement);
    });
  }

  template <class PointAt>
  void DrawLine(size_t size, Color color, const PointAt& point_at, const Matrix4x4& placement) {
    std::optional<Canvas::Point> last;
    for (size_t i = 0; i < size; ++i) {
      auto point = projection_.ToCanvas(placement.TransformPoint(point_at(i)));
      if (point) projection_.Raise(*point);
      if (last && point) canvas_.Draw(*last, *point, color, kOversampling);
      last = point;
    }
  }

  const RenderOptions options_;
  Canvas canvas_;
  const Projection projection_;
  std::vector<std::optional<Canvas::Point>> points_;  // of the mesh that is drawn
  std::vector<TransparentTriangle> transparent_;
};

}  // namespace

Pixels Render(const ModelFile& model, const RenderCamera& camera, const RenderOptions& options, const View* view) {
  Renderer renderer(camera, options);
  ForEachItem(
      model, [&](RepresentationItem& item, const Place& place) { renderer.Draw(item, place); },
      view ? Place(*view) : Place());
  DrawMarkups(model, view, camera, options, renderer);
  return renderer.Finish();
}

}  // namespace kvn::kernel
