#include "kernel/formats/jt/notes_output.h"

#include <algorithm>
#include <cmath>
#include <gp_Quaternion.hxx>
#include <map>

#include "base/angles.h"
#include "base/report.h"
#include "kernel/formats/jt/output.h"
#include "kernel/geometry/surface.h"
#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/flat_drawing.h"
#include "kernel/markup/gdt.h"

namespace kvn::kernel::jt {
namespace {

using Lines = std::vector<std::vector<Vec3>>;
using Properties = std::vector<std::pair<std::string, std::string>>;

struct Kind {
  const char* name;
  uint16_t code;
};
constexpr Kind kPmi = {"PMI", 0x01}, kOther = {"User Defined", 0x114};

Kind KindOf(const Markup& markup) {
  constexpr uint32_t kSpotWelding = 2;
  switch (markup.type()) {
    case MarkupType::Text:
      return {"Note", 0x100};
    case MarkupType::Dimension:
      return {"Dimension", 0x82};
    case MarkupType::Datum: {
      const auto* const datum = As<DatumMarkup>(&markup);
      return datum && datum->is_target() ? Kind{"Datum Target", 0x88} : Kind{"Datum Feature Symbol", 0x84};
    }
    case MarkupType::Gdt:
      return {"Feature Control Frame", 0x81};
    case MarkupType::Locator:
      return {"Datum Locator", 0x44};
    case MarkupType::MeasurementPoint:
      return {"Measurement Point", 0x42};
    case MarkupType::Roughness:
      return {"Surface Finish", 0x41};
    case MarkupType::Welding:
      return markup.subtype() == kSpotWelding ? Kind{"Spot Weld", 0x04} : Kind{"Line Weld", 0x08};
    default:
      return kOther;
  }
}

// The format has no fillings: the edges that only one triangle has are what can be drawn of them.
void AddOutlines(std::span<const Vec3> points, size_t corners, Lines& lines) {
  using Point = std::array<double, 3>;
  const auto key = [](Vec3 v) { return Point{v.x, v.y, v.z}; };
  std::map<Point, std::vector<Point>> next;
  for (size_t i = 0; i + corners <= points.size(); i += corners)
    for (size_t j = 0; j < corners; ++j) {
      const Point from = key(points[i + j]), to = key(points[i + (j + 1) % corners]);
      if (from == to) continue;
      std::vector<Point>& back = next[to];
      if (const auto known = std::ranges::find(back, from); known != back.end()) back.erase(known);
      else next[from].push_back(to);
    }
  for (auto& [start, ends] : next)
    while (!ends.empty()) {
      std::vector<Vec3>& line = lines.emplace_back();
      for (Point at = start;;) {
        line.push_back({at[0], at[1], at[2]});
        std::vector<Point>& onwards = next[at];
        if (onwards.empty()) break;
        const Point to = onwards.back();
        onwards.pop_back();
        at = to;
      }
    }
}

std::string TextOfVector(Vec3 v) { return NumberText(v.x) + ',' + NumberText(v.y) + ',' + NumberText(v.z); }

class NotesOutput {
 public:
  NotesOutput(double factor, int major)
      : factor_(factor), major_(major), sketches_(major), views_(major), links_(major) {}

  void Add(const Markup& markup) {
    const std::optional<std::vector<DrawnItem>> items =
        markup.tessellation ? ItemsOf(*markup.tessellation) : std::nullopt;
    if (!items) {
      if (markup.tessellation) ++left_out_;
      return;
    }
    Sketch sketch{.name = markup.name(), .kind = KindOf(markup), .plane = markup.reading};
    for (const DrawnItem& item : *items) AddItem(item, sketch);
    if (sketch.lines.empty() && sketch.texts.empty()) return;
    if (!Appearance().Below(markup).IsVisible()) sketch.properties.push_back({"blanked", "1"});
    for (const auto& attribute : markup.attributes())
      for (const AttributeValue& value : attribute->values)
        if (const auto* const text = std::get_if<std::string>(&value.value))
          sketch.properties.push_back({TextOf(attribute->title), *text});
    std::vector<uint32_t>& places = places_[&markup];
    for (const Lines& lines : Parted(std::move(sketch.lines))) {
      sketch.lines = lines;
      places.push_back(Put(sketch));
      sketch.texts.clear();
    }
  }

  void Add(const View& view) {
    const auto* const scene = view.scene_display_parameters.get();
    if (!scene || !scene->camera) return;
    PutView(view.name(), *scene->camera);
    constexpr uint32_t kView = 17u << 24;
    const uint32_t place = kView | (view_count_ - 1);
    for (const Markup* markup : MarkupsOf(view.annotations))
      if (const auto known = places_.find(markup); known != places_.end())
        for (const uint32_t sketch : known->second) Link(sketch, place);
    for (const auto& plane : scene->clipping_planes) {
      const Placement placement = plane->frame().placement;
      Link(Put({.name = "Section",
                .kind = {"Section", kOther.code},
                .properties = {{"CLIP_NORMAL", TextOfVector(placement.Z())},
                               {"CLIP_POSITION", TextOfVector(placement.origin * factor_)}}}),
           place);
    }
  }

  std::string Finish() {
    if (left_out_)
      Report(Severity::Warning,
             "Annotations that turn to the viewer are left out, for the format has none: " + std::to_string(left_out_));
    if (!sketch_count_ && !view_count_) return {};
    Output out(major_);
    constexpr int kKinds = 11, kGroups = 1, kSystems = 1;  // that have forms of their own in older versions
    if (major_ >= 10) {
      out.U8(2), out.U16(0xffff), out.I32(0);
    } else {
      out.Version(1);
      out.U16(kVersion), out.U16(0xffff);
      for (int i = 0; i < kKinds + kGroups + kSystems; ++i) out.I32(0);
    }
    out.I32(link_count_), out.Bytes(links_.bytes());
    out.I32(0);  // attributes
    out.I32(static_cast<int32_t>(words_.size()));
    for (const std::string& text : words_) {
      if (major_ >= 10) out.Text(text);
      else out.I32(static_cast<int32_t>(text.size())), out.Bytes(text);
    }
    out.I32(static_cast<int32_t>(view_count_)), out.Bytes(views_.bytes());
    out.I32(static_cast<int32_t>(sketch_count_)), out.Bytes(sketches_.bytes());
    if (major_ >= 10) {
      constexpr int kEmptyLists = 7;  // of fillings, and names by which other systems know all of these
      out.U8(1);
      for (int i = 0; i < kEmptyLists; ++i) out.I32(0);
    }
    Output element(major_);
    PutElement(element, GuidOf(Type::PmiManager), kOtherObject, 0, out.bytes());
    PutEnd(element);
    if (major_ >= 9) PutNoProperties(element);
    return element.Take();
  }

 private:
  static constexpr uint16_t kVersion = 6;

  struct Text {
    std::string words;
    Vec3 origin, right, up;  // corners of its box
  };
  struct Sketch {
    std::string name;
    Kind kind = kOther;
    std::optional<Placement> plane = {};
    std::vector<Text> texts = {};
    Lines lines = {};
    Properties properties = {};
  };

  static void AddItem(const DrawnItem& item, Sketch& sketch) {
    switch (item.kind) {
      case Drawing::Polyline:
      case Drawing::Polygon:
        if (item.points.size() < 2) return;
        sketch.lines.push_back(item.points);
        if (item.kind == Drawing::Polygon) sketch.lines.back().push_back(item.points[0]);
        return;
      case Drawing::Triangles:
        return AddOutlines(item.points, 3, sketch.lines);
      case Drawing::Quads:
        return AddOutlines(item.points, 4, sketch.lines);
      case Drawing::Color:
        if (const Color* const color = item.codes.empty() ? nullptr : Tables().ColorAt(item.codes[0]);
            color && sketch.properties.empty()) {
          char text[11];
          const auto part = [](float value) { return static_cast<unsigned>(std::lround(value * 255)) & 255; };
          std::snprintf(text, sizeof text, "0x%08X",
                        part(color->blue) << 16 | part(color->green) << 8 | part(color->red));
          sketch.properties = {{"PMIGeometryColor", text}, {"PMITextForegroundColor", text}};
        }
        return;
      case Drawing::Text: {
        if (item.numbers.size() < 2 || item.text.empty()) return;
        const Matrix4x4& place = item.placement;
        const Text text{item.text, place.TransformPoint({}), place.TransformPoint({item.numbers[0], 0, 0}),
                        place.TransformPoint({0, item.numbers[1], 0})};
        const Vec3 x = Normalized(text.right - text.origin), up = text.up - text.origin;
        if (sketch.texts.empty()) sketch.plane = Placement{text.origin, x, Normalized(up - x * Dot(x, up))};
        sketch.texts.push_back(text);
        return;
      }
      default:
        return;
    }
  }

  // Older versions count the points of an annotation in 16 bits.
  std::vector<Lines> Parted(Lines lines) const {
    constexpr size_t kMost = 65535;
    if (major_ >= 10) return {std::move(lines)};
    std::vector<Lines> parts(1);
    size_t count = 0;
    for (std::vector<Vec3>& line : lines)
      for (size_t from = 0; from == 0 || from + 1 < line.size();) {
        const size_t to = std::min(line.size(), from + kMost);
        if (count + to - from > kMost) parts.emplace_back(), count = 0;
        parts.back().emplace_back(line.begin() + from, line.begin() + to);
        count += to - from;
        from = to - 1;  // the pieces meet there
      }
    return parts;
  }

  int32_t IdOf(const std::string& text) {
    const auto [known, is_new] = ids_.try_emplace(text, static_cast<int32_t>(words_.size()));
    if (is_new) words_.push_back(text);
    return known->second;
  }

  // --- what is drawn

  uint32_t Put(const Sketch& sketch) {
    Output& out = sketches_;
    out.I32(IdOf(sketch.name));
    const Placement plane = sketch.plane.value_or(Placement{{}, {}, {}});
    out.U8(sketch.plane ? 1 : 2);  // whether it is one
    const Vec3 origin = plane.origin * factor_;
    out.Put(origin), out.Put(origin + plane.x), out.Put(origin + plane.y);
    const auto height = [&](const Text& text) { return Distance(text.up, text.origin) * factor_; };
    out.F32(sketch.texts.empty() ? 0 : height(sketch.texts[0]));
    out.U8(1);
    out.I32(static_cast<int32_t>(sketch.texts.size()));
    for (const Text& text : sketch.texts) {
      constexpr int32_t kSimplex = 1;
      out.I32(IdOf(text.words)), out.I32(kSimplex), out.I32(0), out.F32(0);
      for (const Vec3& corner : {text.origin, text.right, text.up}) {
        const Vec3 from_origin = (corner - plane.origin) * factor_;
        out.F32(Dot(from_origin, plane.x)), out.F32(Dot(from_origin, plane.y));
      }
      out.I32(0);
      if (major_ >= 10) out.I32(0);
    }
    PutLines(sketch.lines);
    PutProperties(sketch.properties);
    out.I32(IdOf(sketch.kind.name)), out.I32(IdOf(kPmi.name));
    out.U16(sketch.kind.code), out.U16(kPmi.code);
    if (major_ >= 10) out.U16(0);
    constexpr uint32_t kSketch = 18u << 24;
    return kSketch | sketch_count_++;
  }

  void PutLines(const Lines& lines) {
    Output& out = sketches_;
    const auto count = static_cast<int32_t>(lines.size());
    const auto place = [&](size_t number) {
      if (major_ >= 10) out.U32(static_cast<uint32_t>(number));
      else out.U16(static_cast<uint16_t>(number));
    };
    size_t end = 0;
    out.I32(lines.empty() ? 0 : count + 1);
    if (!lines.empty()) place(0);
    for (const std::vector<Vec3>& line : lines) place(end += line.size());
    for (int lists = 0; lists < (major_ >= 10 ? 2 : 1); ++lists) {  // what they are for, and how wide
      out.I32(count);
      for (int32_t i = 0; i < count; ++i) out.U16(0);
    }
    out.I32(static_cast<int32_t>(3 * end));
    for (const std::vector<Vec3>& line : lines)
      for (const Vec3& point : line) out.Put(point * factor_);
  }

  void PutProperties(const Properties& properties) {
    Output& out = sketches_;
    out.I32(static_cast<int32_t>(properties.size()));
    for (const auto& [key, value] : properties)
      for (const std::string& text : {key, value}) {
        out.Text(text);
        if (major_ >= 10) out.U8(0);
      }
  }

  void Link(uint32_t sketch, uint32_t view) {
    constexpr uint32_t kNobody = 0xffffffff, kShown = 98;
    if (major_ >= 10)
      for (const uint32_t word : {sketch, kNobody, kShown, view, kNobody}) links_.U32(word);
    else
      for (const uint32_t word : {sketch, view, kShown, kNobody, kNobody}) links_.U32(word);
    ++link_count_;
  }

  // --- views

  void PutView(const std::string& name, const Camera& camera) {
    Vec3 sight = Normalized(camera.look_at - camera.location);
    if (sight == Vec3()) sight = {0, 0, -1};
    Vec3 right = Normalized(Cross(sight, camera.up));
    if (right == Vec3()) right = Normalized(Cross(sight, std::abs(sight.z) < 0.5 ? Vec3{0, 0, 1} : Vec3{0, 1, 0}));
    const Vec3 up = Cross(right, sight);
    // How the model turns until it is seen along its z axis.
    const gp_Quaternion turn(gp_Mat(right.x, right.y, right.z, up.x, up.y, up.z, -sight.x, -sight.y, -sight.z));
    gp_Vec axis;
    double angle = 0, about_x = 0, about_y = 0, about_z = 0;
    turn.GetVectorAndAngle(axis, angle);
    turn.GetEulerAngles(gp_Extrinsic_XYZ, about_x, about_y, about_z);
    const double distance = Distance(camera.look_at, camera.location);
    const double half = camera.is_orthographic ? camera.y_fov : distance * std::tan(camera.y_fov / 2);

    Output& out = views_;
    out.Put(Vec3{axis.X(), axis.Y(), axis.Z()}), out.F32(angle / kDegree);
    out.Put(camera.location * factor_), out.Put(camera.look_at * factor_);
    out.Put(Vec3{about_x, about_y, about_z} * (1 / kDegree));
    out.F32(2 * half * factor_);
    out.F32(0), out.I32(0), out.I32(0);
    out.I32(static_cast<int32_t>(++view_count_));
    out.I32(IdOf(name));
    if (major_ < 10) return;
    const Properties properties = {{"ModelViewCameraType", camera.is_orthographic ? "Orthographic" : "Perspective"},
                                   {"AspectRatio", NumberText(camera.aspect_ratio)}};
    out.I32(static_cast<int32_t>(properties.size()));
    for (const auto& [key, value] : properties)
      for (const std::string& text : {key, value}) out.Text(text), out.U8(0);
  }

  const double factor_;
  const int major_;
  Output sketches_, views_, links_;
  uint32_t sketch_count_ = 0, view_count_ = 0;
  int32_t link_count_ = 0;
  std::vector<std::string> words_;
  std::map<std::string, int32_t> ids_;
  std::map<const Markup*, std::vector<uint32_t>> places_;
  size_t left_out_ = 0;
};

}  // namespace

std::string NotesElement(const std::vector<Ref<AnnotationEntity>>& annotations, const std::vector<Ref<View>>& views,
                         double factor, int major) {
  NotesOutput notes(factor, major);
  for (const Markup* markup : MarkupsOf(annotations)) notes.Add(*markup);
  for (const auto& view : views) notes.Add(*view);
  return notes.Finish();
}

}  // namespace kvn::kernel::jt
