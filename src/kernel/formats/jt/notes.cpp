#include "kernel/formats/jt/notes.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numeric>

#include "base/angles.h"
#include "base/text.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/formats/jt/meaning.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/geometry/polygon_fill.h"
#include "kernel/geometry/surface.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/symbols.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel::jt {
namespace {

// Fonts of strokes have the diameter behind their letters. Two of them have signs in the places of the small ones.
std::string WithSigns(const std::string& text, int32_t font) {
  constexpr int32_t kFirst = 1, kSigned = 6, kLast = 9;
  const bool has_signs = font == kSigned || font == kLast, has_diameter = font >= kFirst && font <= kLast;
  std::string result;
  for (const char c : text)
    if (c == '|' && has_diameter) result += "⌀";
    else if (const auto sign = ToleranceSignAt(c); has_signs && !sign.empty()) result += sign;
    else result += c;
  return result;
}

std::optional<double> NumberIn(std::string text) {
  std::ranges::replace(text, ',', '.');
  double value = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, value);
  return error == std::errc() && rest == end ? std::optional(value) : std::nullopt;
}

// "0 0 1" or "0,0,1"
std::optional<Vec3> VectorIn(const std::string* text) {
  if (!text) return {};
  std::array<double, 3> values{};
  const char *at = text->data(), *const end = at + text->size();
  for (double& value : values) {
    while (at < end && (*at == ' ' || *at == ',')) ++at;
    const auto [rest, error] = std::from_chars(at, end, value);
    if (error != std::errc()) return {};
    at = rest;
  }
  return Vec3{values[0], values[1], values[2]};
}

// "0x00DC6E00", whose last two digits are the red.
std::optional<Color> ColorIn(const std::string* text) {
  if (!text) return {};
  const char* const begin = text->data() + (text->starts_with("0x") ? 2 : 0);
  uint32_t value = 0;
  if (std::from_chars(begin, text->data() + text->size(), value, 16).ec != std::errc()) return {};
  const auto part = [&](int bits) { return static_cast<float>(value >> bits & 0xff) / 255; };
  return Color{part(0), part(8), part(16)};
}

Ref<Markup> Plain(MarkupType type) {
  auto markup = Make<Markup>();
  markup->SetType(type);
  return markup;
}

// "⌀21" tells what is measured, "2X ⌀5" not even which of its numbers that is.
Ref<Markup> DimensionOf(const std::string& text, const std::string* stated) {
  constexpr std::string_view kDigits = "0123456789";
  const size_t begin = std::min(text.find_first_of(kDigits), text.size());
  const size_t end = std::min(text.find_first_not_of("0123456789.,", begin), text.size());
  std::optional<double> value = stated ? NumberIn(*stated) : std::nullopt;
  if (!value && text.find_first_of(kDigits, end) == text.npos) value = NumberIn(text.substr(begin, end - begin));
  if (!value && text.empty() && !stated) return Plain(MarkupType::Dimension);
  auto dimension = Make<DimensionMarkup>();
  dimension->prefix = value ? text.substr(0, begin) : text;
  if (!value) return dimension;
  dimension->value = *value;
  dimension->first_value = Make<DimensionValue>();
  dimension->first_value->value = *value;
  dimension->suffix = text.substr(end);
  constexpr uint32_t kDiameterSign = 27, kRadiusSign = 41;
  const bool is_diameter = dimension->prefix == "⌀";
  if (is_diameter || dimension->prefix == "R") {
    dimension->dimension_type = is_diameter ? DimensionType::Diameter : DimensionType::Radius;
    dimension->symbol = is_diameter ? kDiameterSign : kRadiusSign;
    dimension->prefix.clear();
  } else if (dimension->suffix.starts_with("°")) {
    dimension->dimension_type = DimensionType::Angle;
  }
  return dimension;
}

class Builder {
 public:
  Builder(const Pmi& pmi, const LoadOptions& options, double unit) : pmi_(pmi), options_(options), unit_(unit) {}

  Notes Build() {
    for (const Sketch& sketch : pmi_.sketches) {
      notes_.items.emplace_back();
      if (sketch.subject == Subject::CoordinateSystem || sketch.subject == Subject::ReferenceGeometry)
        AddConstruction(sketch);
      else if (const Ref<Markup> markup = MarkupOf(sketch)) notes_.items.back() = ItemOf(*markup);
    }
    for (const SavedView& view : pmi_.views) notes_.views.push_back(ViewOf(view));
    // Where some views have annotations, those without show none.
    const auto has_annotations = [](const Ref<View>& view) { return !view->annotations.empty(); };
    const bool tells_annotations = std::ranges::any_of(notes_.views, has_annotations);
    for (const Ref<View>& view : notes_.views) view->has_visibility = tells_annotations;
    return std::move(notes_);
  }

 private:
  static Ref<AnnotationItem> ItemOf(Markup& markup) {
    auto item = Make<AnnotationItem>();
    item->markup = &markup;
    item->set_name(markup.name());
    return item;
  }

  // --- annotations

  std::vector<std::string> TextsOf(const Sketch& sketch) const {
    std::vector<std::string> texts;
    for (const Sketch::Text& text : sketch.texts)
      if (std::string words = pmi_.WordsAt(text.words); !words.empty()) texts.push_back(WithSigns(words, text.font));
    return texts.empty() ? StatedTexts(sketch.properties) : texts;
  }

  Ref<Markup> MarkupOf(const Sketch& sketch) const {
    const std::vector<std::string> texts = TextsOf(sketch);
    if (texts.empty() && sketch.lines.empty() && !Find(sketch.properties, kStatedValue))
      return nullptr;  // such as the style of a view
    Ref<Markup> markup = WithMeaning(sketch, texts);
    AddMeaning(sketch.properties, *markup);
    markup->set_name(pmi_.WordsAt(sketch.name));
    markup->reading = sketch.plane;
    markup->tessellation = DrawingOf(Readable(sketch));
    for (const auto& [key, value] : sketch.properties)
      if (!value.empty()) markup->AddAttribute(key).values.push_back({{}, value});
    if (const std::string* const is_hidden = Find(sketch.properties, "blanked"); is_hidden && *is_hidden == "1")
      SetShow(*markup, false);
    return markup;
  }

  static Ref<Markup> WithMeaning(const Sketch& sketch, const std::vector<std::string>& texts) {
    std::string joined;
    for (const std::string& text : texts) joined += (joined.empty() ? "" : " ") + text;
    switch (sketch.subject) {
      case Subject::Dimension:
        return DimensionOf(joined, Find(sketch.properties, kStatedValue));
      case Subject::Text: {
        auto text = Make<TextMarkup>();
        text->texts = texts;
        return text;
      }
      case Subject::Datum:
      case Subject::DatumTarget: {
        auto datum = Make<DatumMarkup>();
        if (sketch.subject == Subject::Datum) datum->upper_text = joined;
        else datum->lower_text = joined, datum->MakeTarget(false);
        return datum;
      }
      case Subject::ToleranceFrame: {
        auto gdt = Make<GdtMarkup>();
        Ref<FeatureControlFrame> frame = FrameOf(texts);
        if (!frame) frame = FrameOf(StatedTexts(sketch.properties));
        if (frame) gdt->tolerances.push_back(frame);
        else gdt->texts[0] = joined;
        return gdt;
      }
      case Subject::LineWeld: {
        auto weld = Make<LineWeldingMarkup>();
        weld->text_list1 = texts;
        return weld;
      }
      case Subject::SpotWeld: {
        auto weld = Make<SpotWeldingMarkup>();
        std::copy_n(sketch.vectors.begin() + 1, 3, weld->vectors.begin());
        weld->more_texts = texts;
        Stand(*weld, sketch.vectors[0]);
        return weld;
      }
      case Subject::MeasurementPoint: {
        auto point = Make<MeasurementPointMarkup>();
        point->vectors = sketch.vectors;
        point->text = joined;
        Stand(*point, sketch.vectors[0]);
        return point;
      }
      case Subject::SurfaceFinish: {
        auto roughness = Make<RoughnessMarkup>();
        roughness->texts.back() = joined;
        return roughness;
      }
      case Subject::Locator: {
        auto locator = Make<LocatorMarkup>();
        locator->texts[0] = joined;
        return locator;
      }
      default:
        return Plain(MarkupType::Other);
    }
  }
  static void Stand(Markup& markup, Vec3 point) {
    auto position = Make<MarkupPosition3D>();
    position->point = point;
    markup.position = position;
  }

  // Viewers of JT turn texts to whoever reads them: here that is the first saved view that shows them. The frames around
  // them go along.
  Sketch Readable(const Sketch& sketch) const {
    const size_t number = &sketch - pmi_.sketches.data();
    const auto view = std::ranges::find_if(pmi_.views, [&](const SavedView& saved) {
      return std::ranges::find(saved.sketches, number) != saved.sketches.end();
    });
    const auto main = std::ranges::find_if(
        sketch.texts, [](const Sketch::Text& text) { return text.right != text.origin && text.up != text.origin; });
    if (view == pmi_.views.end() || main == sketch.texts.end() || !sketch.plane) return sketch;
    const Ref<Camera> camera = CameraOf(*view);
    const Placement& plane = *sketch.plane;
    const auto in_space = [&](Vec2 v) { return plane.x * v.x + plane.y * v.y; };
    const Vec3 right = Normalized(in_space(main->right - main->origin)),
               up = Normalized(in_space(main->up - main->origin));
    const Vec3 sight = Normalized(camera->look_at - camera->location);
    const double facing = -Dot(Cross(right, up), sight), along = Dot(right, Cross(sight, camera->up));
    constexpr double kSideways = 0.1;
    if (std::abs(facing) < kSideways) return sketch;
    const bool is_upside_down = along < -kSideways, is_behind = facing < 0;
    if (!is_upside_down && !is_behind) return sketch;
    const bool turns_right = is_upside_down, turns_up = is_upside_down != is_behind;

    // Along both directions, from the middle of all texts.
    Box room;
    for (const Sketch::Text& text : sketch.texts)
      for (const Vec2 corner : {text.origin, text.right, text.up, text.right + (text.up - text.origin)})
        room.Extend(Vec3{Dot(in_space(corner), right), Dot(in_space(corner), up), 0});
    const Vec3 middle = (room.min + room.max) * 0.5;
    const Vec3 origin{Dot(plane.origin, right), Dot(plane.origin, up), 0};
    const auto turned = [&](Vec3 v, Vec3 from) {
      if (turns_right) v = v - right * (2 * (Dot(v, right) - middle.x - from.x));
      return turns_up ? v - up * (2 * (Dot(v, up) - middle.y - from.y)) : v;
    };
    Sketch result = sketch;
    for (Sketch::Text& text : result.texts)
      for (Vec2* const corner : {&text.origin, &text.right, &text.up}) {
        const Vec3 moved = turned(in_space(*corner), {});
        *corner = {Dot(moved, plane.x), Dot(moved, plane.y)};
      }
    const double margin = Length(in_space(main->up - main->origin));
    const auto is_within = [&](Vec3 point) {
      const Vec3 from_middle = Vec3{Dot(point, right), Dot(point, up), 0} - origin - middle;
      return std::abs(from_middle.x) < (room.max.x - room.min.x) / 2 + margin &&
             std::abs(from_middle.y) < (room.max.y - room.min.y) / 2 + margin;
    };
    for (std::vector<Vec3>& line : result.lines)
      if (std::ranges::all_of(line, is_within))
        for (Vec3& point : line) point = turned(point, origin);
    return result;
  }

  Ref<TessellationMarkup> DrawingOf(const Sketch& sketch) const {
    auto drawing = Make<TessellationMarkup>();
    MarkupWriter writer(*drawing);
    std::optional<Color> color = ColorIn(Find(sketch.properties, "PMIGeometryColor"));
    if (!color) color = ColorIn(Find(sketch.properties, "textColour"));
    writer.SetColor(Tables().AddColor(color.value_or(options_.pmi.color)));
    for (const std::vector<Vec3>& line : sketch.lines) {
      for (const Vec3& point : line) writer.AddPoint(Drawing::Polyline, point);
      writer.EndShape();
    }
    for (const std::array<Vec3, 3>& triangle : FillPolygons(sketch.fillings))
      for (const Vec3& corner : triangle) writer.AddPoint(Drawing::Triangles, corner);
    writer.EndShape();
    bool has_font = false;
    for (const Sketch::Text& text : sketch.texts) {
      const std::string words = WithSigns(pmi_.WordsAt(text.words), text.font);
      const Vec2 right = text.right - text.origin, up = text.up - text.origin;
      const double width = std::hypot(right.x, right.y), height = std::hypot(up.x, up.y);
      if (!sketch.plane || Trimmed(words).empty() || !(width > 0) || !(height > 0)) continue;
      if (!std::exchange(has_font, true)) writer.SetFont(fonts::KeyOf({options_.pmi.font}));
      const Placement& plane = *sketch.plane;
      const auto in_space = [&](Vec2 v) { return plane.x * v.x + plane.y * v.y; };
      const Placement place{plane.origin + in_space(text.origin), in_space(right * (1 / width)),
                            in_space(up * (1 / height))};
      AddWords(words, {width, height}, Matrix4x4(place), writer);
    }
    return drawing->coordinates.empty() ? nullptr : drawing;
  }

  // Few fonts have the signs of tolerances: they are lines.
  void AddWords(const std::string& words, Vec2 room, const Matrix4x4& place, MarkupWriter& writer) const {
    constexpr double kSign = 1.3;  // of the height of letters
    const std::vector<std::string> pieces = SignsAndTextsIn(words);
    std::vector<double> widths;
    for (const std::string& piece : pieces)
      widths.push_back(StrokesOf(piece).empty() ? fonts::WidthOf(piece, {options_.pmi.font}) : kSign);
    const double scale = room.x / std::max(std::accumulate(widths.begin(), widths.end(), 0.0), 1e-9);
    double x = 0;
    for (size_t i = 0; i < pieces.size(); ++i) {
      const double width = widths[i] * scale, size = std::min(width, kSign * room.y);
      const Vec2 corner{x + (width - size) / 2, (room.y - size) / 2};
      const std::vector<std::vector<Vec2>> strokes = StrokesOf(pieces[i]);
      for (const std::vector<Vec2>& stroke : strokes) {
        for (const Vec2& point : stroke)
          writer.AddPoint(Drawing::Polyline,
                          place.TransformPoint({corner.x + point.x * size, corner.y + point.y * size, 0}));
        writer.EndShape();
      }
      if (strokes.empty()) {
        writer.BeginMatrix(Matrix4x4(Placement{{x, 0, 0}}) * place);
        writer.AddText(pieces[i], width, room.y);
        writer.EndMatrix();
      }
      x += width;
    }
  }

  // --- what others refer to

  void AddConstruction(const Sketch& sketch) {
    const auto add = [&](const Ref<RepresentationItem>& item) {
      item->set_name(pmi_.WordsAt(sketch.name));
      notes_.construction.push_back(item);
    };
    if (!options_.read_construction) return;
    if (sketch.subject == Subject::CoordinateSystem && sketch.plane)
      add(Make<CoordinateSystem>(MakeTransformation(Matrix4x4(*sketch.plane))));
    for (const std::vector<Vec3>& line : sketch.lines)
      if (line.size() == 1) {
        auto point = Make<PointSet>();
        point->points = line;
        add(point);
      } else {
        auto wire = Make<TessellationWire>();
        wire->SetPoints(line);
        auto item = Make<PolyWire>();
        item->SetTessellation(wire.get());
        add(item);
      }
  }

  // --- views

  Ref<View> ViewOf(const SavedView& saved) const {
    auto view = Make<View>();
    std::string name = pmi_.WordsAt(saved.name);
    if (name.size() > 2 && name.starts_with('"') && name.ends_with('"')) name = name.substr(1, name.size() - 2);
    view->set_name(std::move(name));
    view->scene_display_parameters.Reset(new SceneDisplayParameters);
    SceneDisplayParameters& scene = *view->scene_display_parameters;
    scene.camera = CameraOf(saved);
    for (const size_t sketch : saved.sketches) {
      if (notes_.items[sketch]) view->annotations.push_back(notes_.items[sketch]);
      AddCut(pmi_.sketches[sketch].properties, scene);
    }
    view->has_section = !scene.clipping_planes.empty();
    view->has_colors = view->has_placements = false;
    return view;
  }

  // The direction is an axis about which the model turns before it is seen along its z axis. Other systems have the line
  // of sight there, and a turn about it that counts from where the y axis points up.
  static Vec3 UpOf(const SavedView& saved, Vec3 sight) {
    const double turn = saved.angle * kDegree;
    const Vec3 axis = Normalized(saved.direction);
    const auto turned = [&](Vec3 v) {
      return v * std::cos(turn) - Cross(axis, v) * std::sin(turn) + axis * (Dot(axis, v) * (1 - std::cos(turn)));
    };
    constexpr double kNear = 1e-3;
    if (Distance(turned({0, 0, -1}), sight) < kNear) return turned({0, 1, 0});
    const Vec3 up = Normalized(Vec3{0, 1, 0} - axis * axis.y);
    return turned(up == Vec3() ? Vec3{0, 0, -axis.y} : up);
  }

  Ref<Camera> CameraOf(const SavedView& saved) const {
    auto camera = Make<Camera>();
    camera->location = saved.eye;
    camera->look_at = saved.eye == saved.target ? saved.eye + saved.direction : saved.target;
    camera->up = UpOf(saved, Normalized(camera->look_at - camera->location));
    const std::string* const type = Find(saved.properties, "ModelViewCameraType");
    camera->is_orthographic = !type || *type != "Perspective";
    const double distance = Distance(camera->location, camera->look_at);
    double size = saved.diameter / 2;
    constexpr double kMetre = 1000, kFar = 200;
    if (size * kFar < distance) size *= kMetre / unit_;  // systems that work in metres leave it in these
    constexpr double kLens = 20 * kDegree;               // to one side: takes in the whole, where no size is given
    if (!(size > 0)) size = distance * std::tan(kLens);
    const std::string* const ratio = Find(saved.properties, "AspectRatio");
    const std::optional<double> aspect = ratio ? NumberIn(std::string(Trimmed(*ratio))) : std::nullopt;
    if (aspect && *aspect > 0) camera->aspect_ratio = *aspect;
    const auto field = [&](double half) { return camera->is_orthographic ? half : 2 * std::atan2(half, distance); };
    camera->x_fov = field(size * camera->aspect_ratio), camera->y_fov = field(size);
    return camera;
  }

  static void AddCut(const PmiProperties& properties, SceneDisplayParameters& scene) {
    const std::optional<Vec3> normal = VectorIn(Find(properties, "CLIP_NORMAL"));
    const std::optional<Vec3> point = VectorIn(Find(properties, "CLIP_POSITION"));
    if (!normal || !point || *normal == Vec3()) return;
    const Vec3 z = Normalized(*normal);
    const Vec3 x = Normalized(Cross(std::abs(z.x) < 0.5 ? Vec3{1, 0, 0} : Vec3{0, 1, 0}, z));
    auto plane = Make<SurfacePlane>();
    plane->set_frame({{*point, x, Cross(z, x)}});
    scene.clipping_planes.push_back(plane);
  }

  const Pmi& pmi_;
  const LoadOptions& options_;
  const double unit_;
  Notes notes_;
};

}  // namespace

Notes NotesOf(const Pmi& pmi, const LoadOptions& options, double unit) { return Builder(pmi, options, unit).Build(); }

}  // namespace kvn::kernel::jt
