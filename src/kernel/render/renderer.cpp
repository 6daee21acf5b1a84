/*
 * Draws a model into a canvas of samples and returns the rows of the picture on demand. Items come
 * first: each is projected from its own coordinates, cut at the borders of the view, coloured by
 * its appearance and lit before it reaches the canvas. Markups follow through the canvas interface
 * that the renderer implements, with a projection that no section cuts. Textures and reduced
 * meshes are kept for the whole picture, so repeated parts share them. The canvas and the textures
 * outlive the renderer, as the rows are read afterwards.
 */
#include "kernel/render/renderer.h"

#include <memory>
#include <numbers>
#include <unordered_map>

#include "base/report.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/place.h"
#include "kernel/render/canvas.h"
#include "kernel/render/face_picture.h"
#include "kernel/render/markup_shapes.h"
#include "kernel/render/mesh_changes.h"
#include "kernel/tessellation/wires.h"

namespace kvn::kernel {
namespace {

// A coordinate of the camera, as a function of points.
struct Axis {
  Vec3 direction;
  double offset;

  double operator()(Vec3 point) const { return Dot(point, direction) + offset; }
  // The same for points of what stands there.
  Axis At(const Matrix4x4& placement) const {
    // Moves the function instead of the points: the rows of the matrix are where the axes go, so
    // the result takes a local point and gives the value that the placed point would have.
    const auto& m = placement.m;
    return {
        {Dot({m[0], m[1], m[2]}, direction), Dot({m[4], m[5], m[6]}, direction), Dot({m[8], m[9], m[10]}, direction)},
        (*this)({m[12], m[13], m[14]})};
  }
};

// From the model, or from what stands somewhere in it, to the canvas.
class Projection {
 public:
  Projection(const RenderCamera& camera, int width, int height, const std::optional<RenderOptions::Section>& section)
      : is_parallel_(camera.orthographic), center_x_(width / 2.0), center_y_(height / 2.0) {
    // Half of the smaller side, as a length in a parallel view and otherwise as the tangent of
    // half the angle, which is its size at distance 1. With 600 samples and a parallel extent of
    // 10, the scale is 300 / 5 = 60 samples per unit.
    const double half = is_parallel_ ? camera.extent / 2 : std::tan(camera.extent * std::numbers::pi / 360);
    const double scale = std::min(width, height) / 2.0 / half;
    const Vec3 forward = Normalized(camera.target - camera.position), right = Normalized(Cross(forward, camera.up)),
               down = Cross(forward, right);
    const auto axis = [&](Vec3 direction) { return Axis{direction, -Dot(direction, camera.position)}; };
    // Right and down are scaled to samples, while forward stays a plain distance. All three are 0
    // at the camera.
    right_ = axis(right * scale), down_ = axis(down * scale), forward_ = axis(forward);
    lamp_ = Normalized(down * -0.5 - right * 0.35 - forward);
    pixel_ = static_cast<float>(Samples::kSide / scale);
    if (!is_parallel_) {
      constexpr double kNear = 1e-3;
      // Perspective divides by the distance, so what is at the eye or behind it has to go. The
      // limit follows the target: if that is 200 ahead, everything nearer than 0.2 is cut.
      borders_.push_back({forward, forward_.offset - kNear * forward_(camera.target)});
    }
    if (section) {
      // The normal is turned to point away from the viewer, so the half behind the section stays,
      // whichever way the normal was given.
      const Vec3 away = Dot(section->normal, forward) > 1e-9 ? section->normal : -section->normal;
      borders_.push_back({away, -Dot(away, section->origin)});
      // Where the rays of the picture meet it.
      const double ahead = Dot(away, forward), x = Dot(away, right) / scale, y = Dot(away, down) / scale;
      // The ray through a sample rises against the plane by start + x * column + y * row for each
      // unit ahead. Dividing that by the eye's height gives 1 / distance, the depth used in
      // perspective. In a parallel view the same terms give the negative distance. Either way the
      // depth of the section is linear over the canvas, so three numbers describe it.
      const double start = ahead - center_x_ * x - center_y_ * y, height = Dot(away, section->origin - camera.position);
      if (!is_parallel_ && height > 0)
        cut_ = {static_cast<float>(start / height), static_cast<float>(x / height), static_cast<float>(y / height)};
      else if (is_parallel_ && ahead > 1e-9)
        cut_ = {static_cast<float>((start - ahead - height) / ahead), static_cast<float>(x / ahead),
                static_cast<float>(y / ahead)};
    }
  }

  // The projection for local points of something placed. Call it on the projection of the model,
  // not on a placed one, because the axes of normals are replaced, not combined. The cut and the
  // lamp stay, being in terms of the canvas and the model.
  Projection At(const Matrix4x4& placement) const {
    Projection at = *this;
    for (Axis* axis : {&at.right_, &at.down_, &at.forward_}) *axis = axis->At(placement);
    for (Axis& border : at.borders_) border = border.At(placement);
    const auto& m = placement.m;
    const Vec3 x{m[0], m[1], m[2]}, y{m[4], m[5], m[6]}, z{m[8], m[9], m[10]};
    // Cross products keep normals upright on their faces under uneven scaling. Doubling x gives
    // (1, 0, 0), (0, 2, 0), (0, 0, 2), so the normal (1, 1, 0) becomes (1, 2, 0), which fits the
    // stretched face.
    at.normals_ = {Cross(y, z), Cross(z, x), Cross(x, y)};
    return at;
  }

  // How large it is there; 0 when that depends on the distance.
  double SampleSize() const { return is_parallel_ ? 1 / Length(right_.direction) : 0; }

  // Only what is above all of these can be seen, and has a place on the canvas.
  const std::vector<Axis>& borders() const { return borders_; }
  const std::optional<ScreenPlane>& cut() const { return cut_; }

  ScreenPoint ToCanvas(Vec3 point) const {
    // Depth grows towards the viewer in both cases. In perspective the distance has to be above 0,
    // so points should have passed the borders first; its inverse is used because it is linear
    // across a flat face on the canvas.
    const double distance = forward_(point);
    const double size = is_parallel_ ? 1 : 1 / distance;
    return {static_cast<float>(center_x_ + right_(point) * size), static_cast<float>(center_y_ + down_(point) * size),
            static_cast<float>(is_parallel_ ? -distance : size)};
  }
  // How much nearer than others a point counts on the picture of a face.
  float WeightOf(const ScreenPoint& point) const { return is_parallel_ ? 1 : point.depth; }
  // For lines, which belong in front of the faces that they bound.
  ScreenPoint ToCanvasInFront(Vec3 point) const {
    ScreenPoint raised = ToCanvas(point);
    if (is_parallel_) raised.depth += 3 * pixel_;
    else raised.depth *= 1.002f;
    return raised;
  }

  // From a lamp at the upper left of the eye; surfaces are lit on both sides. 0 to 1 darkens a colour, up to 2 turns it
  // to white.
  float LightOn(Vec3 normal) const {
    static constexpr double kAmbient = 0.4, kGloss = 0.25;
    const Vec3 placed = normals_[0] * normal.x + normals_[1] * normal.y + normals_[2] * normal.z;
    // The absolute value lights both sides alike, also in mirrored parts. The lower limit of the
    // length lets a zero normal end at the ambient light rather than divide by 0.
    const double cosine = std::abs(Dot(placed, lamp_)) / std::max(Length(placed), 1e-30);
    const double power2 = cosine * cosine, power4 = power2 * power2, power8 = power4 * power4;
    // The gloss is the 24th power of the cosine, so it shows only near the lamp's direction:
    // facing it gives 0.4 + 0.6 + 0.25 = 1.25, at a right angle 0.4 is left.
    return static_cast<float>(kAmbient + (1 - kAmbient) * cosine + kGloss * power8 * power8 * power8);
  }

 private:
  bool is_parallel_;
  double center_x_, center_y_;
  Axis right_, down_, forward_;
  std::vector<Axis> borders_;
  std::optional<ScreenPlane> cut_;                                  // the section, if it is seen from the front
  std::array<Vec3, 3> normals_{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};  // where the axes of normals point
  Vec3 lamp_;
  float pixel_;
};

Rgba ToRgba(Color color, float alpha = 1) {
  // Values outside 0 to 1 are clamped, and adding a half rounds: 0.5 becomes 128. Red takes the
  // lowest byte.
  const auto byte = [](float value) { return static_cast<Rgba>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f); };
  return byte(color.red) | byte(color.green) << 8 | byte(color.blue) << 16 | byte(alpha) << 24;
}

// Positive when the corners follow each other clockwise.
float DoubleArea(const std::array<ScreenPoint, 3>& corners) {
  const auto& [a, b, c] = corners;
  // Rows count downwards: (0, 0), (2, 0), (0, 2) run clockwise on the canvas and give 4.
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// How a face is coloured before light falls on it. The picture belongs to the renderer and is only
// pointed to.
struct Paint {
  Color color;
  float alpha;
  const FacePicture* picture = nullptr;

  bool IsGlass() const { return alpha < 1 || (picture && picture->IsGlass()); }
  // The same where the mesh has this colour of its own; null for none.
  Paint At(const uint8_t* tint) const {
    if (!tint) return *this;
    // The colours multiply, so a white paint shows the mesh's colour unchanged. Transparency comes
    // from the paint alone.
    return {{color.red * tint[0] / 255, color.green * tint[1] / 255, color.blue * tint[2] / 255}, alpha, picture};
  }

  Rgba Lit(float light) const {
    // Light up to 1 scales the colour, and the rest mixes in white: a channel of 0.2 becomes 0.1
    // at light 0.5, and 0.2 + 0.8 * 0.25 = 0.4 at 1.25.
    const float dark = std::min(light, 1.0f), white = std::max(light - 1, 0.0f);
    const auto channel = [=](float value) { return value * dark + (1 - value) * white; };
    return ToRgba({channel(color.red), channel(color.green), channel(color.blue)}, alpha);
  }
};

// By material.
using FacePictures = std::unordered_map<uint32_t, std::unique_ptr<FacePicture>>;

class Renderer final : public MarkupCanvas {
 public:
  Renderer(const RenderCamera& camera, const RenderOptions& options)
      : options_(options),
        projection_(camera, SamplesOf(options.width), SamplesOf(options.height), options.section),
        markup_projection_(camera, SamplesOf(options.width), SamplesOf(options.height), {}),
        canvas_(options.width, options.height, ToRgba(options.background), projection_.cut()) {}

  void Draw(RepresentationItem& item, const Place& place) {
    if (!place.appearance.IsVisible()) return;
    // Point sets are asked for first because their points are drawn directly, without a
    // tessellation.
    if (const auto* points = As<PointSet>(&item)) return DrawPoints(*points, place);
    const Tessellation* const tessellation = item.tessellation();
    if (const auto* mesh = As<Tessellation3D>(tessellation)) DrawMesh(*mesh, item, place);
    else if (const auto* wire = As<TessellationWire>(tessellation)) DrawWire(*wire, place);
  }

  // Sections don't cut markups.
  void DrawLine(std::span<const Vec3> points, Color color) override {
    DrawLine(points.size(), Legible(color), markup_projection_, [&](size_t n) { return points[n]; });
  }
  void DrawTriangle(const std::array<Vec3, 3>& points, Color color) override {
    ScreenTriangle drawn;
    for (int i = 0; i < 3; ++i) {
      for (const Axis& border : markup_projection_.borders())
        if (border(points[i]) < 0) return;
      drawn.corners[i] = markup_projection_.ToCanvasInFront(points[i]);
      drawn.colors[i] = ToRgba(Legible(color));
    }
    canvas_.Draw(drawn);
  }

  // Some can hardly be seen in 3D viewers, which show them as they are.
  bool has_faint_markups() const { return has_faint_markups_; }

  // What it takes to give the rows of the picture.
  struct Result {
    Canvas canvas;
    FacePictures pictures;
  };
  Result Take() { return {std::move(canvas_), std::move(pictures_)}; }

 private:
  static int SamplesOf(uint32_t pixels) { return static_cast<int>(pixels) * Samples::kSide; }

  // Many systems write annotations in a colour that shows on their own background: white or yellow where ours is white.
  // Of an own hue as much stays as there was.
  Color Legible(const Color& color) {
    constexpr float kAlike = 0.2f, kStays = 0.6f;
    const Color& back = options_.background;
    // Green weighs most and blue least, so yellow on white differs by just 0.1 and counts as
    // alike. It turns into (0.6, 0.6, 0), while white on white, which has no hue, turns black.
    const float difference = 0.3f * std::abs(color.red - back.red) + 0.6f * std::abs(color.green - back.green) +
                             0.1f * std::abs(color.blue - back.blue);
    if (difference > kAlike) return color;
    has_faint_markups_ = true;
    const float other = back.red + back.green + back.blue > 1.5f ? 0 : 1;
    const float hue = std::max({color.red, color.green, color.blue}) - std::min({color.red, color.green, color.blue});
    const auto part = [&](float own) { return other + hue * kStays * (own - other); };
    return {part(color.red), part(color.green), part(color.blue)};
  }

  // What is known of a mesh that was met before. It has no reduced form until the second use.
  struct Use {
    Ref<Tessellation3D> reduced;
    double size = 0;  // of the details that it hasn't any more
  };
  static constexpr Color kLine{0.1f, 0.1f, 0.12f}, kBare{0.72f, 0.74f, 0.78f}, kWhite{1, 1, 1};

  // What has no colour gets the usual one, or that of its picture.
  Paint PaintOf(const Appearance& appearance, Color usual, bool may_have_picture = false) {
    // Faces in the colour of the background still cover what is behind them, so only the visible
    // edges remain.
    if (options_.faces == RenderOptions::Plain) return {options_.background, 1};
    const Style& style = appearance.style;
    // Despite its name, a transparency of 255 is opaque and 0 can't be seen.
    const float alpha = style.has_transparency ? style.transparency / 255.0f : 1.0f;
    const FacePicture* const picture = may_have_picture && style.has_material ? PictureOf(style.color) : nullptr;
    // A picture without a colour of its own gets white, which leaves the picture's colours as they
    // are.
    return {ColorOf(style).value_or(picture ? kWhite : usual),
            options_.faces == RenderOptions::Transparent ? std::min(alpha, 0.4f) : alpha, picture};
  }

  const FacePicture* PictureOf(uint32_t material) {
    const auto [known, is_new] = pictures_.try_emplace(material);
    // A material without a picture is remembered as null, so it is looked up once. Pictures are
    // held by pointer, so their addresses stay valid as the table grows.
    if (is_new) known->second = PictureOn(material);
    return known->second.get();
  }

  void DrawMesh(const Tessellation3D& mesh, const RepresentationItem& item, const Place& place) {
    const Projection projection = projection_.At(place.placement);
    if (options_.faces != RenderOptions::None)
      DrawVisible(MeshToDraw(mesh, projection.SampleSize()), item, place, projection);
    if (options_.edges)
      for (const TessellationFace& face : mesh.faces)
        ForEachEdge(mesh, face, [&](const EdgeWire& edge) {
          DrawLine(edge.points.size(), kLine, projection, [&](size_t n) { return mesh.Point(edge.points[n]); });
        });
  }

  // What is used again and again, such as screws, is worth being reduced to what can be seen of it.
  const Tessellation3D& MeshToDraw(const Tessellation3D& mesh, double sample_size) {
    const auto [use, is_first] = uses_.try_emplace(&mesh);
    auto& [reduced, size] = use->second;
    // The first use draws the mesh itself, as reducing something that appears once wouldn't pay.
    // In perspective the size is 0, because it changes with distance, and nothing is reduced.
    if (is_first || sample_size == 0) return mesh;
    if (!reduced) reduced = Reduced(mesh, size = sample_size);
    // The form made on the second use is kept for all later ones. If it was reduced at 0.5, it
    // serves a sample size of 1, but at 0.4 it would look coarse, so the full mesh is drawn.
    return size <= 1.01 * sample_size ? *reduced : mesh;
  }

  void DrawVisible(const Tessellation3D& whole, const RepresentationItem& item, const Place& place,
                   const Projection& projection) {
    Ref<Tessellation3D> rest;
    for (const Axis& border : projection.borders()) {
      const Tessellation3D& mesh = rest ? *rest : whole;
      // Each border cuts what the previous one left. A mesh that is wholly above all of them is
      // drawn without a copy.
      if (!IsAbove(border, mesh)) rest = Above(border, mesh);
    }
    const auto* const body = As<BrepModel>(&item);
    const auto* const mesh = As<PolyBrepModel>(&item);
    const bool is_open = rest && projection.cut();
    // A closed mesh counts as a solid only when cut open; a body says itself whether it is one.
    const bool is_solid = body ? body->solid : mesh && mesh->closed && is_open;
    Inside inside{0, is_open};
    // Triangles may be dropped as the inside only if the solid is whole or its inside is painted
    // as a cut. If it was cut in another way, the turn stays 0 and both sides are drawn. A
    // mirroring placement reverses the corners, and so the sign.
    if (is_solid && (is_open || !rest)) inside.turn = place.placement.Determinant() > 0 ? 1 : -1;
    DrawFaces(rest ? *rest : whole, item, place, projection, inside);
  }

  static bool IsAbove(const Axis& border, const Tessellation3D& mesh) {
    for (uint32_t i = 0; i < mesh.PointCount(); ++i)
      if (border(mesh.Point(3 * i)) < 0) return false;
    return true;
  }

  // Of a solid.
  struct Inside {
    float turn;    // the sign of triangles on the canvas that show it; 0 for what is no solid
    bool is_open;  // to be seen, through a cut
  };

  void DrawFaces(const Tessellation3D& mesh, const RepresentationItem& item, const Place& place,
                 const Projection& projection, Inside inside) {
    // Triangles share points, so each is projected once.
    points_.resize(mesh.PointCount());
    // This list is shared with DrawTriangle and belongs to the mesh at hand, so it has to be
    // filled before any triangle is drawn.
    for (uint32_t i = 0; i < points_.size(); ++i) points_[i] = projection.ToCanvas(mesh.Point(3 * i));
    const bool has_spots = !mesh.texture_coordinates.empty();
    const Paint item_paint = PaintOf(place.appearance, kBare, has_spots);
    for (uint32_t i = 0; i < mesh.faces.size(); ++i) {
      const TessellationFace& face = mesh.faces[i];
      const bool is_tinted = !face.colors.bytes.empty() && options_.faces != RenderOptions::Plain;
      const auto paint_of = [&](uint16_t style) -> std::optional<Paint> {
        // The usual case, where nothing sets the face apart from its item, reuses one paint and
        // saves a look at the cascade.
        if (style == Graphics::kNone && !face.behaviour && !is_tinted) return item_paint;
        const Appearance look = place.appearance.BelowFace(item, i, GraphicsOf(face, style));
        return look.IsVisible() ? std::optional(PaintOf(look, is_tinted ? kWhite : kBare, has_spots)) : std::nullopt;
      };
      uint16_t style = Graphics::kNone;
      std::optional<Paint> paint = paint_of(style);  // none for what is hidden
      ForEachTriangle(mesh, mesh.faces[i], [&](const Triangle& triangle) {
        // The paint is worked out again only when the style changes from one triangle to the next.
        if (const uint16_t own = StyleOf(face, triangle); own != style) paint = paint_of(style = own);
        if (paint) DrawTriangle(mesh, triangle, projection, *paint, is_tinted ? &face.colors : nullptr, inside);
      });
    }
  }

  void DrawTriangle(const Tessellation3D& mesh, const Triangle& triangle, const Projection& projection,
                    const Paint& paint, const VertexColors* tints, Inside inside) {
    const auto& corners = triangle.corners;
    PicturedTriangle drawn;
    for (int i = 0; i < 3; ++i) drawn.corners[i] = points_[corners[i].point / 3];
    // Nobody sees the inside of a solid, unless it is cut open.
    if (!paint.IsGlass() && DoubleArea(drawn.corners) * inside.turn > 0) {
      constexpr float kCutLight = 0.75f;
      if (!inside.is_open) return;
      // One light for the whole inside, without normals, makes the cut look like a flat area.
      drawn.colors.fill(paint.Lit(options_.faces == RenderOptions::Plain ? 1 : kCutLight));
      return canvas_.DrawInside(drawn);
    }
    const int samples = canvas_.SamplesAround(drawn.corners);
    // A triangle that covers no sample leaves before the costly part, its light and colours.
    if (samples == 0) return;
    float light = 1;
    for (int i = 0; i < 3; ++i) {
      // On at most four samples a change of light can't be seen, so the first corner's light
      // serves all three. The test on i keeps the first corner from looking at one before it.
      const bool is_lit_alike = i > 0 && (samples <= 4 || corners[i].normal == corners[i - 1].normal);
      if (!is_lit_alike && options_.faces != RenderOptions::Plain)
        light = projection.LightOn(NormalOf(mesh, triangle, corners[i]));
      if (is_lit_alike && !tints) drawn.colors[i] = drawn.colors[i - 1];
      else drawn.colors[i] = (tints ? paint.At(ColorAt(*tints, corners[i].number)) : paint).Lit(light);
    }
    if (!paint.picture) return canvas_.Draw(static_cast<const ScreenTriangle&>(drawn));
    drawn.picture = paint.picture;
    for (int i = 0; i < 3; ++i) {
      const Vec2 spot =
          corners[i].texture == kNoIndex ? Vec2() : paint.picture->SpotOf(mesh.TexturePoint(corners[i].texture));
      const float weight = projection.WeightOf(drawn.corners[i]);
      // Texture points aren't linear on the canvas in perspective, but these products are. A spot
      // (0.5, 0.25) at distance 4 is stored as (0.125, 0.0625, 0.25), and dividing by the last
      // number gives it back.
      drawn.spots[i] = {static_cast<float>(spot.x) * weight, static_cast<float>(spot.y) * weight, weight};
    }
    canvas_.Draw(drawn);
  }

  void DrawWire(const TessellationWire& wire, const Place& place) {
    const Projection projection = projection_.At(place.placement);
    const Paint paint{ColorOf(place.appearance.style).value_or(wire.colors.bytes.empty() ? kLine : kWhite), 1};
    ForEachPolyline(wire, [&](const Polyline& line) {
      // A closed line takes one more point, which the remainder leads back to the start: four
      // points give the segments 0-1, 1-2, 2-3 and 3-0. An empty line keeps size 0, so the
      // remainder is never taken by 0.
      const uint32_t size = line.size + (line.closed && line.size > 0 ? 1 : 0);
      const auto point_at = [&](size_t n) { return wire.Point(line[static_cast<uint32_t>(n % line.size)]); };
      if (wire.colors.bytes.empty()) return DrawLine(size, paint.color, projection, point_at);
      for (uint32_t i = 0; i + 1 < size; ++i)
        DrawLine(2, paint.At(ColorAt(wire.colors, line.first_color + i)).color, projection,
                 [&](size_t n) { return point_at(i + n); });
    });
  }

  void DrawPoints(const PointSet& set, const Place& place) {
    constexpr int kSize = 3 * Samples::kSide;
    const Projection projection = projection_.At(place.placement);
    const Rgba color = ToRgba(ColorOf(place.appearance.style).value_or(kLine));
    for (const Vec3& point : set.points) {
      if (std::ranges::any_of(projection.borders(), [&](const Axis& border) { return border(point) < 0; })) continue;
      ScreenPoint corner = projection.ToCanvasInFront(point);
      // A point is a line without length that is three pixels thick; moving its corner by half of
      // that centres it.
      corner.x -= kSize / 2, corner.y -= kSize / 2;
      canvas_.Draw(ScreenLine{corner, corner, color, kSize});
    }
  }

  // Takes the points through a function, so that meshes, wires and markups needn't copy theirs
  // into a list. Fewer than two points draw nothing.
  template <class PointAt>
  void DrawLine(size_t size, Color color, const Projection& projection, const PointAt& point_at) {
    const Rgba rgba = ToRgba(color);
    for (size_t i = 1; i < size; ++i) {
      Vec3 from = point_at(i - 1), to = point_at(i);
      if (Clip(from, to, projection.borders()))
        canvas_.Draw(ScreenLine{projection.ToCanvasInFront(from), projection.ToCanvasInFront(to), rgba});
    }
  }

  // False when nothing is left.
  static bool Clip(Vec3& from, Vec3& to, const std::vector<Axis>& borders) {
    // Each border sees the ends as the previous one left them. From height -1 to 3 the factor is
    // -1 / -4, so the start moves a quarter of the way; the same formula serves when the end is
    // below.
    for (const Axis& border : borders) {
      const double from_height = border(from), to_height = border(to);
      if (from_height < 0 && to_height < 0) return false;
      if (from_height >= 0 && to_height >= 0) continue;
      (from_height < 0 ? from : to) = from + (to - from) * (from_height / (from_height - to_height));
    }
    return true;
  }

  const RenderOptions options_;
  // Has to stay before the canvas, whose constructor asks the projection for the cut.
  const Projection projection_, markup_projection_;
  Canvas canvas_;
  std::vector<ScreenPoint> points_;  // of the mesh that is drawn
  // Found by address, so the meshes have to stay in place while the picture is drawn.
  std::unordered_map<const Tessellation3D*, Use> uses_;
  FacePictures pictures_;
  bool has_faint_markups_ = false;
};

}  // namespace

PixelRows Render(const ModelFile& model, const RenderCamera& camera, const RenderOptions& options, const View* view) {
  Renderer renderer(camera, options);
  ForEachItem(
      model, [&](RepresentationItem& item, const Place& place) { renderer.Draw(item, place); },
      view ? Place(*view) : Place());
  DrawMarkups(model, view, camera, options, renderer);
  // Asked only after the markups are drawn, since that is when faint colours are noticed.
  if (renderer.has_faint_markups())
    Report(Severity::Warning, "Annotations have nearly the colour of the background: 3D viewers hardly show them");
  // Taking empties the renderer, so it comes last. The returned function shares ownership of the
  // result, which keeps the canvas and the pictures alive as long as rows can be asked for; each
  // call gives the next one.
  const auto result = std::make_shared<Renderer::Result>(renderer.Take());
  return {options.width, options.height,
          [result] { return reinterpret_cast<const uint8_t*>(result->canvas.NextRow()); }};
}

}  // namespace kvn::kernel
