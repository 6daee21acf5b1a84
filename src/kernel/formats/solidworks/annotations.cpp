#include "kernel/formats/solidworks/annotations.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "kernel/fonts/text_shape.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/formats/solidworks/annotation_meaning.h"
#include "kernel/formats/solidworks/displayed.h"
#include "kernel/formats/solidworks/saved_views.h"
#include "kernel/geometry/surface.h"
#include "kernel/graphics/tables.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel::solidworks {
namespace {

class Builder {
 public:
  Builder(std::string_view lists, const Box& bodies, double unit)
      : lists_(lists), bodies_(bodies), metre_(1000 / unit) {}

  Annotations Build(Quota& nodes) {
    drawings_ = ReadDrawnAnnotations(lists_, nodes);
    if (drawings_.empty()) return {};
    scale_ = ScaleOf(drawings_);
    seen_ = LastPoseIn(lists_.substr(0, FirstAnnotationIn(lists_)));
    for (const DrawnAnnotation& drawn : drawings_) {
      const Ref<Markup> markup = MeaningOf(drawn, scale_, seen_);
      markup->tessellation = DrawingOf(drawn, *markup);
      auto item = Make<AnnotationItem>();
      item->markup = markup;
      item->set_name(markup->name());
      result_.items.push_back(item);
      if (!drawn.subjects.empty()) AddFaces(drawn.subjects, markup);
    }
    for (const auto& [name, number, pose] : OrientationsIn(lists_)) {
      const Ref<View> view = AddView(name, {number}, pose);
      if (!view) continue;
      view->is_annotation_view = true;
      view->plane = Make<SurfacePlane>();
      view->plane->set_frame({pose});
    }
    for (const SavedView& saved : SavedViewsIn(lists_)) AddView(saved.name, saved.orientations, saved.pose);
    return std::move(result_);
  }

 private:
  // Annotations name meshes of faces, which have the identifiers that these have in their bodies.
  void AddFaces(const std::vector<uint32_t>& meshes, const Ref<Markup>& markup) {
    if (faces_.empty())
      for (const DrawnFace& face : DrawnFacesIn(lists_)) faces_.emplace(face.number, face.identifier);
    std::vector<uint32_t> faces;
    for (const uint32_t mesh : meshes)
      if (const auto face = faces_.find(mesh); face != faces_.end()) faces.push_back(face->second);
    result_.faces.emplace_back(markup, std::move(faces));
  }

  Ref<TessellationMarkup> DrawingOf(const DrawnAnnotation& drawn, Markup& markup) const {
    auto drawing = Make<TessellationMarkup>();
    MarkupWriter writer(*drawing);
    std::optional<uint32_t> color;
    const auto set_color = [&](uint32_t now) {
      if (std::exchange(color, now) == now) return;
      const auto part = [&](int bits) { return static_cast<float>(now >> bits & 0xff) / 255; };
      writer.SetColor(Tables().AddColor({part(0), part(8), part(16)}));
    };
    for (const DrawnShape& shape : drawn.shapes) {
      set_color(shape.color);
      std::vector<Vec3> points;
      for (const Vec3& point : shape.points) points.push_back(point * metre_);
      if (!shape.is_filled) writer.AddShape(Drawing::Polyline, points);
      for (size_t i = 2; shape.is_filled && i < points.size(); ++i)
        writer.AddShape(Drawing::Triangles, std::array{points[0], points[i - 1], points[i]});
    }
    std::string font;
    for (const DrawnText& text : drawn.texts) {
      set_color(text.color);
      Placement plane = text.plane.value_or(seen_);
      plane.origin = text.corner * metre_;
      if (!markup.reading) markup.reading = plane;
      if (text.is_sign && DrawSign(text, plane, drawn.is_dimension, writer)) continue;
      if (std::exchange(font, text.font) != text.font) writer.SetFont(fonts::KeyOf({text.font}));
      constexpr double kCapitals = 0.72, kBelow = 0.22;
      const double size = text.is_sign ? text.size / kLine : text.size * kScreen * scale_;
      const double height = size * kCapitals * metre_;
      if (!(height > 0)) continue;
      const double width =
          text.width > 0 ? text.width * scale_ * metre_ / height : fonts::WidthOf(text.text, {text.font});
      writer.AddTextAt(text.text, width, plane.origin + plane.y * (size * kBelow * metre_), plane.x * height,
                       plane.y * height);
    }
    return drawing->coordinates.empty() ? nullptr : drawing;
  }

  // False for one that is a letter. Frames give signs their own room, dimensions that of a line of text.
  bool DrawSign(const DrawnText& sign, const Placement& plane, bool is_in_line, MarkupWriter& writer) const {
    const std::vector<std::vector<Vec2>> strokes = StrokesOf(sign.text);
    const double share = is_in_line ? 0.7 : 1, size = sign.size * share * metre_;
    const Vec3 corner = plane.origin + (plane.x + plane.y) * (sign.size * (1 - share) / 2 * metre_);
    for (const std::vector<Vec2>& stroke : strokes) {
      std::vector<Vec3> points;
      for (const Vec2& point : stroke) points.push_back(corner + (plane.x * point.x + plane.y * point.y) * size);
      writer.AddShape(Drawing::Polyline, points);
    }
    return !strokes.empty();
  }

  // With what is written in these orientations; null for one that shows nothing. Where the camera stood isn't known, but
  // how it was turned: it takes in all that is shown.
  Ref<View> AddView(const std::string& name, const std::vector<uint32_t>& orientations, const Placement& pose) {
    auto view = Make<View>();
    view->set_name(name);
    Box room = bodies_;
    for (size_t i = 0; i < drawings_.size(); ++i) {
      const DrawnAnnotation& drawn = drawings_[i];
      if (std::ranges::find(orientations, drawn.view) == orientations.end()) continue;
      view->annotations.push_back(result_.items[i]);
      for (const DrawnShape& shape : drawn.shapes)
        for (const Vec3& point : shape.points) room.Extend(point * metre_);
      for (const DrawnText& text : drawn.texts) {
        const Vec3 right = text.plane ? text.plane->x : seen_.x;
        room.Extend(text.corner * metre_), room.Extend((text.corner + right * (text.width * scale_)) * metre_);
      }
    }
    if (view->annotations.empty()) return nullptr;
    auto camera = Make<Camera>();
    camera->is_orthographic = true;
    camera->look_at = (room.min + room.max) * 0.5;
    camera->up = pose.y;
    const double size = room.Diagonal();
    camera->location = camera->look_at + pose.Z() * size;
    camera->x_fov = camera->y_fov = size / 2;
    view->scene_display_parameters.Reset(new SceneDisplayParameters);
    view->scene_display_parameters->camera = camera;
    view->has_section = view->has_colors = view->has_placements = false;
    result_.views.push_back(view);
    return view;
  }

  const std::string_view lists_;
  const Box bodies_;
  const double metre_;
  std::vector<DrawnAnnotation> drawings_;
  double scale_ = 1;
  Placement seen_;                                // in which texts stand that turn to the viewer
  std::unordered_map<uint32_t, uint32_t> faces_;  // by their meshes
  Annotations result_;
};

}  // namespace

bool HasAnnotations(std::string_view lists) { return FirstAnnotationIn(lists) != lists.npos; }

Annotations ReadAnnotations(std::string_view lists, const Box& bodies, double unit, Quota& nodes) {
  return Builder(lists, bodies, unit).Build(nodes);
}

}  // namespace kvn::kernel::solidworks
