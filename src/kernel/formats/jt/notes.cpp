/*
 * Turns the annotation data of one node into markups, construction items and saved views. Builder
 * takes the sketches first and keeps one entry for each, so that an item has the same position as
 * its sketch. The views come after, because they name their sketches by position: entries with a
 * markup become annotations, and the properties of empty ones are added to those of the view. The
 * meaning of a markup comes from its properties where they state it, otherwise from its subject
 * and texts; its drawing is made separately and turned to the cameras that show it.
 */
#include "kernel/formats/jt/notes.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <sstream>

#include "base/angles.h"
#include "base/text.h"
#include "kernel/formats/jt/meaning.h"
#include "kernel/formats/shared/annotation_sketch.h"
#include "kernel/formats/shared/saved_view.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/geometry/surface.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/gdt.h"
#include "kernel/markup/symbols.h"

namespace kvn::kernel::jt {
namespace {

// Fonts of strokes have the diameter behind their letters. Two of them have signs in the places of the small ones.
std::string WithSigns(const std::string& text, int32_t font) {
  constexpr int32_t kFirst = 1, kSigned = 6, kLast = 9;
  // Fonts 1 to 9 turn '|' into a diameter, and of these 6 and 9 also look up the other characters
  // as signs. The diameter is tested first, so '|' gives it in those two as well.
  const bool has_signs = font == kSigned || font == kLast, has_diameter = font >= kFirst && font <= kLast;
  std::string result;
  for (const char c : text)
    if (c == '|' && has_diameter) result += "⌀";
    else if (const auto sign = ToleranceSignAt(c); has_signs && !sign.empty()) result += sign;
    else result += c;
  return result;
}

// Works on a copy, since from_chars knows only the point as decimal sign. The whole text has to be
// a number: "1,5" gives 1.5, but "1.5 mm", "1,234.5" and an empty text give nothing.
std::optional<double> NumberIn(std::string text) {
  std::ranges::replace(text, ',', '.');
  double value = 0;
  const char* const end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, value);
  return error == std::errc() && rest == end ? std::optional(value) : std::nullopt;
}

// "0 0 1" or "0,0,1"
std::optional<Vec3> VectorIn(const std::string* text) {
  // Null stands for a property that isn't there, so that callers can pass on what Find returns.
  if (!text) return {};
  std::array<double, 3> values{};
  const char *at = text->data(), *const end = at + text->size();
  for (double& value : values) {
    while (at < end && (*at == ' ' || *at == ',')) ++at;
    // from_chars doesn't skip spaces, hence the loop before it. Fewer than three numbers give
    // nothing; what follows the third is ignored.
    const auto [rest, error] = std::from_chars(at, end, value);
    if (error != std::errc()) return {};
    at = rest;
  }
  return Vec3{values[0], values[1], values[2]};
}

// "0x00DC6E00", whose last two digits are the red.
std::optional<Color> ColorIn(const std::string* text) {
  if (!text) return {};
  // With base 16 from_chars doesn't take the "0x" itself: it would read the 0 and stop at the x.
  const char* const begin = text->data() + (text->starts_with("0x") ? 2 : 0);
  uint32_t value = 0;
  if (std::from_chars(begin, text->data() + text->size(), value, 16).ec != std::errc()) return {};
  // For "0x00DC6E00" the shifts by 0, 8 and 16 bits give 0x00, 0x6E and 0xDC: red 0, green 110 /
  // 255 and blue 220 / 255. The topmost byte is ignored.
  const auto part = [&](int bits) { return static_cast<float>(value >> bits & 0xff) / 255; };
  return Color{part(0), part(8), part(16)};
}

// "0x000000FF 3 0x00FF0000 1": for each of so many pieces.
std::vector<std::optional<Color>> ColorsIn(const std::string* text, size_t count) {
  std::vector<std::optional<Color>> colors;
  std::istringstream words(text ? *text : "");
  std::string color;
  // The number of pieces comes from the file, so it is cut to what is still needed. A colour that
  // can't be read still takes up its places, as nothing, and keeps the later ones where they
  // belong.
  for (size_t pieces; colors.size() < count && words >> color >> pieces;)
    colors.insert(colors.end(), std::min(pieces, count - colors.size()), ColorIn(&color));
  // Fills up with nothing where the list is short or isn't there: with the example above and a
  // count of 5, the last piece has no colour of its own.
  colors.resize(count);
  return colors;
}

// Keeps references to what it is given, which has to outlive it, and serves for one Build, which
// moves the result out.
class Builder {
 public:
  Builder(const Pmi& pmi, const LoadOptions& options, double unit) : pmi_(pmi), options_(options), unit_(unit) {}

  Notes Build() {
    for (const Sketch& sketch : pmi_.sketches) {
      // Comes before any decision about the sketch, so that positions stay equal even for sketches
      // that give no markup. AnnotationFor then replaces the null.
      notes_.items.emplace_back();
      if (sketch.subject == Subject::CoordinateSystem || sketch.subject == Subject::ReferenceGeometry)
        AddConstruction(sketch);
      else if (const Ref<Markup> markup = MarkupOf(sketch)) notes_.items.back() = AnnotationFor(markup);
    }
    // Needs the items of all sketches, since ViewOf looks them up by number.
    for (const SavedView& view : pmi_.views) notes_.views.push_back(ViewOf(view));
    SettleAnnotations(notes_.views);
    return std::move(notes_);
  }

 private:
  // --- annotations

  std::vector<std::string> TextsOf(const Sketch& sketch) const {
    std::vector<std::string> texts;
    for (const Sketch::Text& text : sketch.texts)
      if (std::string words = pmi_.WordsAt(text.words); !words.empty()) texts.push_back(WithSigns(words, text.font));
    // The stated texts step in only when no drawn text has words. They have no font, so they don't
    // go through WithSigns.
    return texts.empty() ? StatedTexts(sketch.properties) : texts;
  }

  Ref<Markup> MarkupOf(const Sketch& sketch) const {
    Ref<Markup> markup = MarkupFrom(sketch.properties);
    if (!markup) {
      const std::vector<std::string> texts = TextsOf(sketch);
      // The null tells ViewOf that the properties of this sketch belong to the view.
      if (texts.empty() && sketch.lines.empty()) return nullptr;  // such as the style of a view
      markup = WithMeaning(sketch, texts);
    }
    markup->set_name(pmi_.WordsAt(sketch.name));
    markup->reading = sketch.plane;
    markup->tessellation = DrawingOf(DrawnAs(sketch), options_.pmi);
    // Properties that don't go into the meaning are kept as attributes, unless they are empty.
    for (const auto& [key, value] : BesideMeaning(sketch.properties))
      if (!value.empty()) markup->AddAttribute(key).values.push_back({{}, value});
    if (const std::string* const is_hidden = Find(sketch.properties, "blanked"); is_hidden && *is_hidden == "1")
      SetShow(*markup, false);
    return markup;
  }

  static Ref<Markup> WithMeaning(const Sketch& sketch, const std::vector<std::string>& texts) {
    const std::string joined = Joined(texts);
    switch (sketch.subject) {
      case Subject::Dimension:
        return DimensionFrom(joined);
      case Subject::Text: {
        auto text = Make<TextMarkup>();
        text->texts = texts;
        return text;
      }
      case Subject::Datum:
        return MeaningOf(AnnotationKind::Datum, {texts});
      case Subject::DatumTarget:
        return MeaningOf(AnnotationKind::DatumTarget, {texts});
      case Subject::SurfaceFinish:
        return MeaningOf(AnnotationKind::SurfaceFinish, {texts});
      case Subject::ToleranceFrame: {
        // The drawn texts come first. The stated ones replace them only if no tolerance came out
        // of the drawn ones and the stated ones do form a frame.
        const Ref<Markup> markup = MeaningOf(AnnotationKind::ToleranceFrame, {texts});
        const std::vector<std::string> stated = StatedTexts(sketch.properties);
        return As<GdtMarkup>(markup.get())->tolerances.empty() && FrameOf(stated)
                   ? MeaningOf(AnnotationKind::ToleranceFrame, {stated})
                   : markup;
      }
      case Subject::LineWeld: {
        auto weld = Make<LineWeldingMarkup>();
        weld->text_list1 = texts;
        return weld;
      }
      case Subject::SpotWeld: {
        auto weld = Make<SpotWeldingMarkup>();
        // The first vector is where the weld stands and goes to Stand; the three after it go to
        // the weld. A measurement point, in contrast, keeps its first vector among the others too.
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
      case Subject::Locator: {
        auto locator = Make<LocatorMarkup>();
        locator->texts[0] = joined;
        return locator;
      }
      default:
        return MeaningOf(AnnotationKind::Other, {});
    }
  }
  static void Stand(Markup& markup, Vec3 point) {
    auto position = Make<MarkupPosition3D>();
    position->point = point;
    markup.position = position;
  }

  // Viewers of JT turn texts to whoever reads them: here that is one of the saved views that show them.
  AnnotationSketch DrawnAs(const Sketch& sketch) const {
    AnnotationSketch drawn{.plane = sketch.plane, .color = ColorIn(Find(sketch.properties, kLineColor))};
    // One colour serves the whole drawing: that of the lines, or that of the texts if there is
    // none. The lists below overrule it piece by piece.
    if (!drawn.color) drawn.color = ColorIn(Find(sketch.properties, "textColour"));
    const auto line_colors = ColorsIn(Find(sketch.properties, kLineColors), sketch.lines.size());
    auto text_colors = ColorsIn(Find(sketch.properties, kTextColors), sketch.texts.size());
    auto filling = sketch.fillings.begin();
    // An empty line holds the place of a filling, and fillings are taken in their order. With a
    // line, an empty one and another line, the filling gets the second colour of the list and the
    // last line the third. Empty lines beyond the last filling are dropped.
    for (size_t i = 0; i < sketch.lines.size(); ++i)
      if (!sketch.lines[i].empty()) drawn.lines.push_back({sketch.lines[i], line_colors[i]});
      else if (filling != sketch.fillings.end()) drawn.areas.push_back({*filling++, line_colors[i]});
    for (const Sketch::Text& text : sketch.texts) {
      // The position comes from the address, so the loop has to run over the sketch's own texts by
      // reference.
      std::optional<Color>& color = text_colors[static_cast<size_t>(&text - sketch.texts.data())];
      if (!color) color = ColorIn(Find(sketch.properties, kTextColor));
      // Right and up are corners of the text, not directions: their distances from the origin are
      // its width and height.
      const Vec2 right = text.right - text.origin, up = text.up - text.origin;
      const double width = std::hypot(right.x, right.y), height = std::hypot(up.x, up.y);
      // Without a plane the text has no place in space, and without a size the divisions below
      // would fail. The negated comparisons catch NaN too.
      if (!sketch.plane || !(width > 0) || !(height > 0)) continue;
      const Placement& plane = *sketch.plane;
      const auto in_space = [&](Vec2 v) { return plane.x * v.x + plane.y * v.y; };
      drawn.texts.push_back(
          {WithSigns(pmi_.WordsAt(text.words), text.font),
           {plane.origin + in_space(text.origin), in_space(right * (1 / width)), in_space(up * (1 / height))},
           height,
           width,
           color});
    }
    // The number comes from the address as well, so the sketch has to be the element of
    // pmi_.sketches and not a copy of it.
    const size_t number = &sketch - pmi_.sketches.data();
    // Owns the cameras while the plain pointers in viewers are in use, and so has to live until
    // FaceViewers is done.
    std::vector<Ref<Camera>> cameras;
    std::vector<const Camera*> viewers;
    for (const SavedView& saved : pmi_.views)
      if (std::ranges::find(saved.sketches, number) != saved.sketches.end())
        viewers.push_back(cameras.emplace_back(CameraOf(saved)).get());
    drawn.FaceViewers(viewers);
    return drawn;
  }

  // --- what others refer to

  void AddConstruction(const Sketch& sketch) {
    const auto add = [&](const Ref<RepresentationItem>& item) {
      item->set_name(pmi_.WordsAt(sketch.name));
      notes_.construction.push_back(item);
    };
    if (!options_.read_construction) return;
    // A coordinate system may have lines besides, which are added below like those of other
    // reference geometry. Without a plane it gives just these.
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

  Ref<View> ViewOf(SavedView saved) const {
    // Some sketches say more of the view.
    for (const size_t sketch : saved.sketches)
      if (const PmiProperties& more = pmi_.sketches[sketch].properties; !notes_.items[sketch])
        saved.properties.insert(saved.properties.end(), more.begin(), more.end());
    std::string name = pmi_.WordsAt(saved.name);
    // A name that is nothing but two quotes stays as it is, so that it doesn't become empty.
    if (name.size() > 2 && name.starts_with('"') && name.ends_with('"')) name = name.substr(1, name.size() - 2);
    // CameraOf reads the type and the aspect ratio from the properties, so those of the sketches
    // have to be in the copy by now.
    const Ref<View> view = MakeSavedView(std::move(name), CameraOf(saved));
    SceneDisplayParameters& scene = *view->scene_display_parameters;
    for (const size_t sketch : saved.sketches) {
      if (notes_.items[sketch]) view->annotations.push_back(notes_.items[sketch]);
      AddCut(pmi_.sketches[sketch].properties, scene);
    }
    view->has_section = !scene.clipping_planes.empty();
    const auto vector = [&](std::string_view key) { return VectorIn(Find(saved.properties, key)); };
    // Unit axes at right angles have a cross product of length 1; parallel or zero ones give 0 and
    // no plane. The margin allows for numbers that were rounded as text.
    if (const auto origin = vector(kViewPlane), x = vector(kViewPlaneX), y = vector(kViewPlaneY);
        origin && x && y && std::abs(Length(Cross(*x, *y)) - 1) < 1e-6) {
      view->plane = Make<SurfacePlane>();
      view->plane->set_frame({{*origin, *x, *y}});
    }
    // Whether the property is there decides, not its value.
    view->is_annotation_view = Find(saved.properties, kIsAnnotationView);
    return view;
  }

  // The direction is an axis about which the model turns before it is seen along its z axis. Other systems have the line
  // of sight there, and a turn about it that counts from where the y axis points up.
  static Vec3 UpOf(const SavedView& saved, Vec3 sight) {
    const double turn = saved.angle * kDegree;
    const Vec3 axis = Normalized(saved.direction);
    // Rodrigues' formula with the sine negated: it turns back by the angle, from the axes of the
    // viewer to those of the model.
    const auto turned = [&](Vec3 v) {
      return v * std::cos(turn) - Cross(axis, v) * std::sin(turn) + axis * (Dot(axis, v) * (1 - std::cos(turn)));
    };
    constexpr double kNear = 1e-3;
    // If the turn leads from -z to the actual line of sight, the direction is an axis. For (-1, 0,
    // 0) and 90 degrees it leads to (0, 1, 0), and up becomes (0, 0, 1).
    if (Distance(turned({0, 0, -1}), sight) < kNear) return turned({0, 1, 0});
    // Otherwise the direction is the line of sight, and up is the part of the y axis at right
    // angles to it. Looking along -y leaves nothing of that, so up is (0, 0, 1) before the turn.
    const Vec3 up = Normalized(Vec3{0, 1, 0} - axis * axis.y);
    return turned(up == Vec3() ? Vec3{0, 0, -axis.y} : up);
  }

  Ref<Camera> CameraOf(const SavedView& saved) const {
    auto camera = Make<Camera>();
    camera->location = saved.eye;
    // Eye and target in one point give no line of sight, so the direction has to do.
    camera->look_at = saved.eye == saved.target ? saved.eye + saved.direction : saved.target;
    camera->up = UpOf(saved, Normalized(camera->look_at - camera->location));
    const std::string* const type = Find(saved.properties, "ModelViewCameraType");
    camera->is_orthographic = !type || *type != "Perspective";
    const double distance = Distance(camera->location, camera->look_at);
    double size = saved.diameter / 2;
    constexpr double kMetre = 1000, kFar = 200;
    // A view whose distance is more than 200 times its half height is taken to have its size in
    // metres. With millimetres, a half height of 0.05 at a distance of 100 becomes 50. A size of 0
    // stays 0 and is replaced below.
    if (size * kFar < distance) size *= kMetre / unit_;  // systems that work in metres leave it in these
    constexpr double kLens = 20 * kDegree;               // to one side: takes in the whole, where no size is given
    if (!(size > 0)) size = distance * std::tan(kLens);
    const std::string* const ratio = Find(saved.properties, "AspectRatio");
    const std::optional<double> aspect = ratio ? NumberIn(std::string(Trimmed(*ratio))) : std::nullopt;
    if (aspect && *aspect > 0) camera->aspect_ratio = *aspect;
    // Orthographic cameras keep half the extent as their field, others the full angle in radians:
    // half an extent of 100 at a distance of 100 gives 90 degrees. HalfOf in the output reverses
    // this.
    const auto field = [&](double half) { return camera->is_orthographic ? half : 2 * std::atan2(half, distance); };
    camera->x_fov = field(size * camera->aspect_ratio), camera->y_fov = field(size);
    return camera;
  }

  static void AddCut(const PmiProperties& properties, SceneDisplayParameters& scene) {
    const std::optional<Vec3> normal = VectorIn(Find(properties, "CLIP_NORMAL"));
    const std::optional<Vec3> point = VectorIn(Find(properties, "CLIP_POSITION"));
    if (!normal || !point || *normal == Vec3()) return;
    const Vec3 z = Normalized(*normal);
    // Starts from an axis that is far enough from the normal for the cross product not to vanish.
    // For the normal (0, 0, 1) x becomes (0, -1, 0) and y (1, 0, 0).
    const Vec3 x = Normalized(Cross(std::abs(z.x) < 0.5 ? Vec3{1, 0, 0} : Vec3{0, 1, 0}, z));
    auto plane = Make<SurfacePlane>();
    plane->set_frame({{*point, x, Cross(z, x)}});
    scene.clipping_planes.push_back(plane);
  }

  const Pmi& pmi_;
  const LoadOptions& options_;
  // Needed only to convert sizes of views that were left in metres.
  const double unit_;
  Notes notes_;
};

}  // namespace

Notes NotesOf(const Pmi& pmi, const LoadOptions& options, double unit) { return Builder(pmi, options, unit).Build(); }

}  // namespace kvn::kernel::jt
