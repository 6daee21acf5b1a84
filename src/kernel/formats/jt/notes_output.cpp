/*
 * Packs annotations, views and coordinate systems into the bytes of one PMI element. Sketches,
 * views, groups and links each grow in a buffer of their own with a count beside it, while texts
 * are kept once and referred to by number; Finish then joins them, each count before its records.
 * Annotations have to be added before the views, which link only to markups that already have
 * sketches. Links from one markup to another wait for Finish, since the other may come later. What
 * the format can't hold is counted on the way and reported by NoteLosses::Tell.
 */
#include "kernel/formats/jt/notes_output.h"

#include <algorithm>
#include <cmath>
#include <gp_Quaternion.hxx>
#include <map>

#include "base/angles.h"
#include "base/report.h"
#include "kernel/formats/jt/drawn_lines.h"
#include "kernel/formats/jt/meaning.h"
#include "kernel/formats/jt/output.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/geometry/surface.h"
#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/gdt.h"

namespace kvn::kernel::jt {
namespace {

using Lines = std::vector<DrawnLine>;
using Properties = PmiProperties;

// Both the name and the code go into the file with each sketch, the name as a number in the list
// of words.
struct Kind {
  const char* name;
  uint16_t code;
};
// Add compares with the code of kOther to count markups that lose their kind, so no known kind may
// share it.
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

// Has the commas that VectorIn accepts between numbers when the file is read again.
std::string TextOfVector(Vec3 v) { return NumberText(v.x) + ',' + NumberText(v.y) + ',' + NumberText(v.z); }

// For one element: counts and buffers only grow, and Finish is to be called once, at the end. The
// major version decides the layout throughout, so it is the same for all buffers.
class NotesOutput {
 public:
  NotesOutput(const NoteTargets& targets, double factor, int major, NoteLosses& losses)
      : targets_(targets),
        factor_(factor),
        major_(major),
        sketches_(major),
        views_(major),
        groups_(major),
        links_(major),
        losses_(losses) {}

  // Sets become design groups.
  void Add(const std::vector<Ref<AnnotationEntity>>& annotations, const uint32_t* group = nullptr) {
    for (const Ref<AnnotationEntity>& annotation : annotations) {
      if (const auto* const item = As<AnnotationItem>(annotation.get()); item && item->markup) {
        // A markup can take several sketches in older versions, and all of them join the group.
        for (const uint32_t place : Add(*item->markup))
          if (group) Link({*group}, {place}, kMember);
      } else if (const auto* const set = As<AnnotationSet>(annotation.get())) {
        groups_.I32(IdOf(set->name())), groups_.I32(0);  // no attributes
        // The number is taken before the members are added, since sets among them take the next
        // ones.
        const uint32_t inner = ReferenceTo(Subject::Group, group_count_++);
        // A reference counts only inside a set: it makes the things it refers to members of the
        // group.
        Add(set->annotations(), &inner);
      } else if (const auto* const reference = As<AnnotationReference>(annotation.get()); reference && group) {
        for (const Ref<MarkupLinkedItem>& link : reference->linked_items) LinkTo(*link, *group, kMember);
      }
    }
  }

  void Add(const CoordinateSystem& system, const Matrix4x4& placement) {
    // Scaling and skew of the placement are taken out: x is brought to length 1, and y loses its
    // part along x before it is. From (2, 0, 0) and (1, 3, 0) come (1, 0, 0) and (0, 1, 0).
    const Vec3 x = Normalized(placement.TransformVector({1, 0, 0})), y = placement.TransformVector({0, 1, 0});
    Put({.name = system.name(),
         .kind = {"Coordinate System", 0x104},
         .plane = Placement{placement.TransformPoint({}), x, Normalized(y - x * Dot(x, y))}});
  }

  void Add(const View& view) {
    // Removed views are no loss and aren't counted, unlike those without a camera.
    if (Appearance().Below(view).removed) return;
    const auto* const scene = view.scene_display_parameters.get();
    if (!scene || !scene->camera) {
      ++losses_.views;
      return;
    }
    const Properties style = StyleOf(*scene->camera);
    PutView(view.name(), *scene->camera, style);
    // PutView has already counted this view, and references count from 0.
    const uint32_t place = ReferenceTo(Subject::View, view_count_ - 1);
    for (const Markup* markup : MarkupsOf(view.annotations))
      if (const auto known = places_.find(markup); known != places_.end())
        for (const uint32_t sketch : known->second) Link({sketch}, {place}, kShown);
    // Views have no properties in older versions, but what they show has.
    const bool is_usual = scene->camera->is_orthographic && style.back().second == "1";
    // From version 10 on PutView writes the style with the view itself, so only the plane and the
    // mark of annotation views are left to add.
    Properties more = major_ >= 10 || is_usual ? Properties() : style;
    if (view.plane) {
      const Placement plane = view.plane->frame().placement;
      more.insert(more.end(), {{std::string(kViewPlane), TextOfVector(plane.origin * factor_)},
                               {std::string(kViewPlaneX), TextOfVector(plane.x)},
                               {std::string(kViewPlaneY), TextOfVector(plane.y)}});
    }
    if (view.is_annotation_view) more.push_back({std::string(kIsAnnotationView), "1"});
    // The sketch has neither lines nor texts, so that the reader makes no markup of it and gives
    // its properties to the view.
    if (!more.empty())
      Link({Put({.name = "View", .kind = {"View", kOther.code}, .properties = more})}, {place}, kShown);
    for (const auto& plane : scene->clipping_planes) {
      const Placement placement = plane->frame().placement;
      // Each plane has a sketch of its own, because AddCut takes one normal and one position from
      // a sketch.
      const uint32_t cut = Put({.name = "Section",
                                .kind = {"Section", kOther.code},
                                .properties = {{"CLIP_NORMAL", TextOfVector(placement.Z())},
                                               {"CLIP_POSITION", TextOfVector(placement.origin * factor_)}}});
      Link({cut}, {place}, kShown);
    }
    for (const Ref<MarkupLinkedItem>& link : view.linked_items) {
      // Only hiding a whole component can be written. Other changes, such as those to faces or to
      // things that stay visible, are counted as lost.
      const bool hides = !Appearance().Below(*link).IsVisible();
      const std::optional<NoteTarget> target = hides ? targets_.Find(*link) : std::nullopt;
      if (target && target->subject == Subject::Component) Link(EndAt(*target), {place}, kHidden);
      else ++losses_.changes;
    }
    losses_.changes += view.display_filters.size();
  }

  std::string Finish() {
    for (const auto& [from, other] : others_)
      if (const auto known = places_.find(other); known != places_.end() && !known->second.empty())
        Link({from}, {known->second[0]}, kAbout);
    // No element at all for a node without notes. Coordinate systems are sketches too and so count
    // here.
    if (!sketch_count_ && !view_count_ && !group_count_) return {};
    Output out(major_);
    constexpr int kKinds = 11;  // that have forms of their own in older versions
    if (major_ >= 10) {
      out.U8(2), out.U16(0xffff);
    } else {
      out.Version(1);
      out.U16(kVersion), out.U16(0xffff);
      for (int i = 0; i < kKinds; ++i) out.I32(0);
    }
    out.U32(group_count_), out.Bytes(groups_.bytes());
    if (major_ < 10) out.I32(0);  // coordinate systems: they have the common form too
    out.I32(link_count_), out.Bytes(links_.bytes());
    out.I32(0);  // attributes
    // From here on no new text may get a number, since the list of words is written before the
    // views and sketches that refer to it. Their records are complete by now, and so are the
    // links.
    out.I32(static_cast<int32_t>(words_.size()));
    for (const std::string& text : words_) {
      // Older versions have the length in bytes and then the bytes themselves; newer ones use the
      // form that Output has for texts.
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
  // Why things are linked.
  enum Reason : int32_t { kMeasured = 0, kAbout = 10, kMember = 14, kShown = 98, kHidden = 100 };

  // One record for Put. The defaults let callers name only what they have.
  struct Sketch {
    std::string name;
    Kind kind = kOther;
    std::optional<Placement> plane = {};
    std::vector<DrawnText> texts = {};
    Lines lines = {};
    Properties properties = {};
  };

  // Returns the sketches of the markup and puts them on the first call only, so that one that
  // stands in several sets is written and counted once. The reference stays valid because a map
  // doesn't move its entries.
  const std::vector<uint32_t>& Add(const Markup& markup) {
    const auto [known, is_new] = places_.try_emplace(&markup);
    std::vector<uint32_t>& places = known->second;
    if (!is_new) return places;
    DrawnLines drawn = DrawnBy(markup);
    losses_.pieces += drawn.left_out;
    // Adds 1 for a frame with at least one value that can't be said, however many there are.
    if (const auto* const gdt = As<GdtMarkup>(&markup)) losses_.values += !SayAll(gdt->Rows());
    losses_.kinds += KindOf(markup).code == kOther.code && markup.type() != MarkupType::Other;
    // Initializers in braces run from left to right, so PlaneOf sees the texts before they are
    // moved into the sketch.
    Sketch sketch{markup.name(), KindOf(markup), PlaneOf(markup, drawn.texts), std::move(drawn.texts)};
    const Properties properties = PropertiesOf(markup);
    for (Lines& lines : Parted(std::move(drawn.lines))) {
      sketch.lines = std::move(lines);
      // Made anew for each part, since the list of colours has to match the lines of this sketch
      // alone.
      sketch.properties = ColorsOf(sketch);
      sketch.properties.insert(sketch.properties.end(), properties.begin(), properties.end());
      places.push_back(Put(sketch));
      // The texts go with the first part only; otherwise each further part would show them again.
      sketch.texts.clear();
    }
    // Parted returns at least one part, even without lines, so there is a first sketch to link
    // from.
    for (const Ref<MarkupLinkedItem>& link : markup.linked_items)
      LinkTo(*link, places[0], markup.type() == MarkupType::Dimension ? kMeasured : kAbout);
    return places;
  }

  // With its leaders, as far as they are shown.
  DrawnLines DrawnBy(const Markup& markup) {
    std::vector<DrawnItem> all;
    const auto add = [&](const TessellationMarkup* drawing) {
      // No drawing at all is no loss and gives an empty list. Nothing from ItemsOf means a drawing
      // that can't be written, which is counted.
      std::optional<std::vector<DrawnItem>> items = drawing ? ItemsOf(*drawing) : std::vector<DrawnItem>();
      if (!items) ++losses_.drawings;
      else std::ranges::move(*items, std::back_inserter(all));
    };
    add(markup.tessellation.get());
    for (const Ref<Leader>& leader : markup.leaders)
      if (Appearance().Below(*leader).IsVisible()) add(leader->tessellation.get());
    return DrawnLines(all);
  }

  // Texts need one that they lie on.
  static std::optional<Placement> PlaneOf(const Markup& markup, const std::vector<DrawnText>& texts) {
    const auto lies_on = [&](const DrawnText& text) {
      // Reads the plane without a test, so it may run only after the check for one below.
      const Vec3 normal = markup.reading->Z();
      // The margin grows with the text: for one that is 20 wide, its corners may be up to 0.02 off
      // the plane.
      const double near = 1e-3 * Distance(text.right, text.origin);
      return std::ranges::all_of(std::array{text.origin, text.right, text.up}, [&](Vec3 corner) {
        return std::abs(Dot(corner - markup.reading->origin, normal)) < near;
      });
    };
    // Without texts any plane will do, even none.
    if (texts.empty() || (markup.reading && std::ranges::all_of(texts, lies_on))) return markup.reading;
    // The plane of the first text serves for all of them. Put keeps only their coordinates in it,
    // so texts off this plane are moved onto it.
    const Vec3 x = Normalized(texts[0].right - texts[0].origin), up = texts[0].up - texts[0].origin;
    return Placement{texts[0].origin, x, Normalized(up - x * Dot(x, up))};
  }

  // What readers take for attributes of the markup stands behind its meaning.
  Properties PropertiesOf(const Markup& markup) const {
    Properties properties;
    if (!Appearance().Below(markup).IsVisible()) properties.push_back({"blanked", "1"});
    for (auto& property : MeaningOf(markup, factor_)) properties.push_back(std::move(property));
    for (const auto& attribute : markup.attributes())
      for (const AttributeValue& value : attribute->values) {
        const std::string title = TextOf(attribute->title);
        const auto* const text = std::get_if<std::string>(&value.value);
        // Leaves out values that aren't text, and names that ColorsOf or the visibility above
        // write themselves, which would otherwise stand there twice.
        if (text && title != kLineColor && title != kTextColor && title != "blanked")
          properties.push_back({title, *text});
      }
    return properties;
  }

  // The format has one colour for lines and one for texts. Where there are more, our reader finds them in lists.
  static Properties ColorsOf(const Sketch& sketch) {
    std::vector<Color> lines, texts;
    for (const DrawnLine& line : sketch.lines) lines.push_back(line.color);
    for (const DrawnText& text : sketch.texts) texts.push_back(text.color);
    Properties properties;
    for (const auto& [one, all, own, other] :
         {std::tuple(kLineColor, kLineColors, &lines, &texts), {kTextColor, kTextColors, &texts, &lines}}) {
      // Where there are no lines, their colour is that of the first text, and the other way round.
      // The list is still made from the pieces themselves only.
      const std::vector<Color>& colors = own->empty() ? *other : *own;
      if (colors.empty()) continue;
      properties.push_back({std::string(one), TextOfColor(colors[0])});
      // The list is needed only if some piece differs from the first: red, red and blue give red
      // as the one colour and a list of red 2, blue 1.
      if (std::ranges::count(*own, colors[0]) < std::ssize(*own))
        properties.push_back({std::string(all), TextOfColors(*own)});
    }
    return properties;
  }

  static std::string TextOfColor(const Color& color) {
    // Room for "0x", eight digits and the closing zero.
    char text[11];
    // Rounding instead of cutting off brings back the same byte after ColorIn has divided by 255.
    const auto part = [](float value) { return static_cast<unsigned>(std::lround(value * 255)) & 255; };
    std::snprintf(text, sizeof text, "0x%08X", part(color.blue) << 16 | part(color.green) << 8 | part(color.red));
    return text;
  }

  // "0x000000FF 3 0x00FF0000 1": each with how many follow each other.
  static std::string TextOfColors(const std::vector<Color>& colors) {
    std::string text;
    for (auto first = colors.begin(); first != colors.end();) {
      const auto end = std::find_if(first, colors.end(), [&](const Color& color) { return color != *first; });
      text += (text.empty() ? "" : " ") + TextOfColor(*first) + ' ' + std::to_string(end - first);
      first = end;
    }
    return text;
  }

  // Older versions count the points of an annotation in 16 bits.
  std::vector<Lines> Parted(Lines lines) const {
    // PutLines writes the ends of lines in 16 bits for these versions, so the points of all lines
    // in a part have to stay within this number.
    constexpr size_t kMost = 65535;
    if (major_ >= 10) return {std::move(lines)};
    std::vector<Lines> parts(1);
    size_t count = 0;
    for (const auto& [points, is_filled, color] : lines)
      for (size_t from = 0; from == 0 || from + 1 < points.size();) {
        const size_t to = std::min(points.size(), from + kMost);
        // Opens a new part before the limit would be passed. A piece alone fits, so no part is
        // left empty by this.
        if (count + to - from > kMost) parts.emplace_back(), count = 0;
        const auto begin = points.begin();
        parts.back().push_back(
            {{begin + static_cast<ptrdiff_t>(from), begin + static_cast<ptrdiff_t>(to)}, is_filled, color});
        count += to - from;
        // A line of 100000 points becomes pieces of 65535 and 34466, with the last point of the
        // first piece repeated so that no gap shows.
        from = to - 1;  // the pieces meet there
      }
    return parts;
  }

  int32_t IdOf(const std::string& text) {
    // The number is the position the text will have in words_, so both have to grow together. A
    // text that is known keeps its first number.
    const auto [known, is_new] = ids_.try_emplace(text, static_cast<int32_t>(words_.size()));
    if (is_new) words_.push_back(text);
    return known->second;
  }

  // --- what is drawn

  uint32_t Put(const Sketch& sketch) {
    Output& out = sketches_;
    out.I32(IdOf(sketch.name));
    // Without a plane all its vectors are zero, so the coordinates below are zero as well.
    const Placement plane = sketch.plane.value_or(Placement{{}, {}, {}});
    out.U8(sketch.plane ? 1 : 2);  // whether it is one
    const Vec3 origin = plane.origin * factor_;
    // The axes are written as points one unit from the origin. Only the origin is scaled, so they
    // keep their length in the file.
    out.Put(origin), out.Put(origin + plane.x), out.Put(origin + plane.y);
    const auto height = [&](const DrawnText& text) { return Distance(text.up, text.origin) * factor_; };
    // One height stands for the whole sketch: that of its first text.
    out.F32(sketch.texts.empty() ? 0 : height(sketch.texts[0]));
    out.U8(1);
    out.I32(static_cast<int32_t>(sketch.texts.size()));
    for (const DrawnText& text : sketch.texts) {
      constexpr int32_t kSimplex = 1;
      out.I32(IdOf(text.words)), out.I32(kSimplex), out.I32(0), out.F32(0);
      for (const Vec3& corner : {text.origin, text.right, text.up}) {
        // Corners are written as coordinates in the plane, which DrawnAs turns back into places in
        // space.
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
    // The number is the position among the sketches, so it is taken before the count goes up.
    return ReferenceTo(Subject::Other, sketch_count_++);
  }

  void PutLines(const Lines& lines) {
    Output& out = sketches_;
    const auto place = [&](size_t number) {
      if (major_ >= 10) out.U32(static_cast<uint32_t>(number));
      else out.U16(static_cast<uint16_t>(number));
    };
    size_t end = 0;
    // Each line is given by where it begins and ends among the points, which takes one number more
    // than there are lines: lines of 3 and 2 points give 0, 3, 5.
    out.I32(lines.empty() ? 0 : static_cast<int32_t>(lines.size() + 1));
    if (!lines.empty()) place(0);
    for (const DrawnLine& line : lines) place(end += line.points.size());
    // Up to which place in this list they are lines, and from there heads of arrows, and so on.
    std::vector<uint16_t> kinds;
    constexpr size_t kMostLines = 65533;
    // One pair for each run of the same kind. Two lines and then a filled one give 3, 0 and 4, 1.
    // These places have 16 bits in all versions, so longer lists go without kinds.
    for (size_t i = 0; i < lines.size() && lines.size() <= kMostLines; ++i)
      if (i + 1 == lines.size() || lines[i + 1].is_filled != lines[i].is_filled)
        kinds.push_back(static_cast<uint16_t>(i + 2)), kinds.push_back(lines[i].is_filled);
    out.I32(static_cast<int32_t>(kinds.size()));
    for (const uint16_t number : kinds) out.U16(number);
    if (major_ >= 10) out.I32(0);  // how wide they are is left to viewers
    // Counts coordinates, not points: 5 points give 15.
    out.I32(static_cast<int32_t>(3 * end));
    for (const DrawnLine& line : lines)
      for (const Vec3& point : line.points) out.Put(point * factor_);
  }

  void PutProperties(const Properties& properties) {
    Output& out = sketches_;
    // Counts pairs, although two texts are written for each.
    out.I32(static_cast<int32_t>(properties.size()));
    for (const auto& [key, value] : properties)
      for (const std::string& text : {key, value}) {
        out.Text(text);
        if (major_ >= 10) out.U8(0);
      }
  }

  // --- references

  struct End {
    uint32_t reference;
    // -1 stands for what belongs to the node itself.
    int32_t owner = -1;  // words for the component that has it
  };

  static uint32_t ReferenceTo(Subject subject, uint32_t number) {
    // The subject takes the top 8 bits and the number the lower 24, so numbers have to stay below
    // 16777216. A subject of value 2 with number 5 gives 0x02000005.
    return static_cast<uint32_t>(subject) << 24 | number;
  }
  End EndAt(const NoteTarget& target) {
    return {ReferenceTo(target.subject, target.number), target.owner.empty() ? -1 : IdOf(target.owner)};
  }

  void LinkTo(const MarkupLinkedItem& link, uint32_t from, Reason reason) {
    if (const auto* const other = As<Markup>(link.target())) {
      // Kept for Finish, since the other markup may not have a sketch yet.
      others_.push_back({from, other});
      return;
    }
    const std::optional<NoteTarget> target = targets_.Find(link);
    // Annotations link to faces and edges but not to whole components; those count as lost, like
    // targets that aren't found.
    if (target && target->subject != Subject::Component) Link({from}, EndAt(*target), reason);
    else ++losses_.links;
  }

  void Link(const End& from, const End& to, Reason reason) {
    // The order of the fields differs: newer versions keep each end with its owner and put the
    // reason between them, older ones have both ends, the reason and then both owners.
    if (major_ >= 10) links_.U32(from.reference), links_.I32(from.owner), links_.I32(reason);
    else links_.U32(from.reference), links_.U32(to.reference), links_.I32(reason), links_.I32(from.owner);
    if (major_ >= 10) links_.U32(to.reference);
    links_.I32(to.owner);
    ++link_count_;
  }

  // --- views

  static double HalfOf(const Camera& camera, double field) {
    // Half the extent at the point looked at. Orthographic cameras have it as their field already;
    // for an angle of 90 degrees at a distance of 100 it is 100.
    return camera.is_orthographic ? field : Distance(camera.look_at, camera.location) * std::tan(field / 2);
  }

  static Properties StyleOf(const Camera& camera) {
    const double width = HalfOf(camera, camera.x_fov), height = HalfOf(camera, camera.y_fov);
    return {{"ModelViewCameraType", camera.is_orthographic ? "Orthographic" : "Perspective"},
            {"AspectRatio", NumberText(width > 0 && height > 0 ? width / height : camera.aspect_ratio)}};
  }

  void PutView(const std::string& name, const Camera& camera, const Properties& style) {
    Vec3 sight = Normalized(camera.look_at - camera.location);
    // A camera that stands at the point it looks at has no line of sight, so it looks down the z
    // axis.
    if (sight == Vec3()) sight = {0, 0, -1};
    Vec3 right = Normalized(Cross(sight, camera.up));
    // An up direction along the line of sight gives no right side. Another axis takes its place:
    // z, or y if the view runs close to z.
    if (right == Vec3()) right = Normalized(Cross(sight, std::abs(sight.z) < 0.5 ? Vec3{0, 0, 1} : Vec3{0, 1, 0}));
    // Made again from the other two, since the camera's own up needn't be at right angles to the
    // line of sight.
    const Vec3 up = Cross(right, sight);
    // How the model turns until it is seen along its z axis.
    const gp_Quaternion turn(gp_Mat(right.x, right.y, right.z, up.x, up.y, up.z, -sight.x, -sight.y, -sight.z));
    gp_Vec axis;
    double angle = 0, about_x = 0, about_y = 0, about_z = 0;
    turn.GetVectorAndAngle(axis, angle);
    turn.GetEulerAngles(gp_Extrinsic_XYZ, about_x, about_y, about_z);

    Output& out = views_;
    out.Put(Vec3{axis.X(), axis.Y(), axis.Z()}), out.F32(angle / kDegree);
    out.Put(camera.location * factor_), out.Put(camera.look_at * factor_);
    out.Put(Vec3{about_x, about_y, about_z} * (1 / kDegree));
    // The full height, which CameraOf halves again.
    out.F32(2 * HalfOf(camera, camera.y_fov) * factor_);
    out.F32(0), out.I32(0), out.I32(0);
    // The number within the record counts from 1, whereas references to views count from 0.
    out.I32(static_cast<int32_t>(++view_count_));
    out.I32(IdOf(name));
    // Older versions have no place for the style here; Add puts it into a sketch where it is
    // needed.
    if (major_ < 10) return;
    out.I32(static_cast<int32_t>(style.size()));
    for (const auto& [key, value] : style)
      for (const std::string& text : {key, value}) out.Text(text), out.U8(0);
  }

  const NoteTargets& targets_;
  const double factor_;
  const int major_;
  Output sketches_, views_, groups_, links_;
  uint32_t sketch_count_ = 0, view_count_ = 0, group_count_ = 0;
  int32_t link_count_ = 0;
  std::vector<std::string> words_;
  std::map<std::string, int32_t> ids_;
  // Also tells which markups have been put. An entry is made before its sketches, hence the test
  // for empty ones in Finish.
  std::map<const Markup*, std::vector<uint32_t>> places_;
  std::vector<std::pair<uint32_t, const Markup*>> others_;  // that annotations refer to
  NoteLosses& losses_;
};

}  // namespace

// One warning for each sort of loss that occurred, with its count at the end.
void NoteLosses::Tell() const {
  const auto tell = [](size_t count, const char* what) {
    if (count) Report(Severity::Warning, what + std::to_string(count));
  };
  tell(drawings, "Annotations without their drawing, since that turns to the viewer: ");
  tell(pieces, "Symbols, points and pictures in annotations that the format can't have: ");
  tell(values, "Annotations with values that the format can't have: ");
  tell(kinds, "Annotations of kinds that the format doesn't know, which other programs only draw: ");
  tell(links, "Links of annotations that the format can't have: ");
  tell(views, "Views that are left out, since they have no camera: ");
  tell(changes, "Changes by views that the format can't have, which are to hide whole components only: ");
}

std::string NotesElement(const NotesToWrite& notes, const NoteTargets& targets, double factor, int major,
                         NoteLosses& losses) {
  NotesOutput output(targets, factor, major, losses);
  // Has to come before the views, which find the sketches of their markups through it.
  output.Add(notes.annotations);
  for (const auto& view : notes.views) output.Add(*view);
  for (const auto& [system, placement] : notes.systems) output.Add(*system, placement);
  return output.Finish();
}

}  // namespace kvn::kernel::jt
