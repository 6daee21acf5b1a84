/*
 * Turns annotation records into markups made of lines and text. ToMarkup finds the record's class
 * in a table, which tells its shape and which reader fits; the reader fills an Annotation, and
 * Drawer sketches it and wraps the sketch in a text or dimension markup. The readers bring the
 * points of a shape into the same order whatever the release, because Drawer goes by position
 * alone. Data is read strictly in sequence, so fields without use must still be passed over. A
 * plain arrow skips the table and is drawn as a leader without text.
 */
#include "kernel/formats/rhino/annotations.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "base/angles.h"
#include "base/text.h"
#include "kernel/formats/shared/annotation_sketch.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/rich_text.h"

namespace kvn::kernel::rhino {
namespace {

struct Annotation {
  enum class Shape : uint8_t { Text, Dot, Leader, Linear, Angular, Radius, Diameter, Ordinate };
  Shape shape = Shape::Text;
  Placement plane;
  // Linear: first foot, its end on the dimension line, second foot, its end. Angular: a point on
  // each ray, then one on the arc, with the apex at the plane's origin. Radius and diameter:
  // centre, point on the circle, place of the text. Ordinate: origin, measured point, end of its
  // line. Leader: the tip first.
  std::vector<Vec2> points;  // in the plane
  std::string text;
  Vec2 anchor;  // of the text's box: what lies at its place, from the lower left to the upper right corner
  // Without has_direction, measures_x means nothing and DrawDimension decides by the run of the
  // line.
  bool has_direction = false, measures_x = false;  // of an ordinate
  TextStyle style;
};

using Shape = Annotation::Shape;

// Each release of the format has classes of its own for the same things.
enum class Form : uint8_t { Newest, Older, Oldest };

struct Class {
  Id kind;
  Shape shape;
  Form form;
};
// No row has Diameter: ReadOlder sets it when the type inside a radius record says so.
constexpr Class kClasses[] = {{"57376349-62A9-4A16-B411-A46BCD544790"_id, Shape::Text, Form::Newest},
                              {"945BF594-6FF9-4F5C-BFC0-B3AF528F29D2"_id, Shape::Leader, Form::Newest},
                              {"E550882B-F44D-4154-A1EF-6E50CBBBF543"_id, Shape::Linear, Form::Newest},
                              {"D417786B-F6CD-4F12-9E1F-063F414DBEB6"_id, Shape::Angular, Form::Newest},
                              {"FC749C2F-4C00-41FD-9840-26D94F047AD3"_id, Shape::Radius, Form::Newest},
                              {"03124828-4C9B-4D28-9A82-664DDDE7A14F"_id, Shape::Ordinate, Form::Newest},
                              {"74198302-CDF4-4f95-9609-6D684F22AB37"_id, Shape::Dot, Form::Newest},
                              {"46F75541-F46B-48be-AA7E-B353BBE068A7"_id, Shape::Text, Form::Older},
                              {"14922B7A-5B65-4f11-8345-D415A9637129"_id, Shape::Leader, Form::Older},
                              {"BD57F33B-A1B2-46e9-9C6E-AF09D30FFDDE"_id, Shape::Linear, Form::Older},
                              {"841BC40B-A971-4a8e-94E5-BBA26D67348E"_id, Shape::Angular, Form::Older},
                              {"B2B683FC-7964-4e96-B1F9-9B356A76B08B"_id, Shape::Radius, Form::Older},
                              {"C8288D69-5BD8-4f50-9BAF-525A0086B0C3"_id, Shape::Ordinate, Form::Older},
                              {"5DE6B210-486B-11d4-8014-0010830122F0"_id, Shape::Text, Form::Oldest},
                              {"5DE6B211-486B-11d4-8014-0010830122F0"_id, Shape::Leader, Form::Oldest},
                              {"5DE6B20D-486B-11d4-8014-0010830122F0"_id, Shape::Linear, Form::Oldest},
                              {"5DE6B20F-486B-11d4-8014-0010830122F0"_id, Shape::Angular, Form::Oldest},
                              {"5DE6B20E-486B-11d4-8014-0010830122F0"_id, Shape::Radius, Form::Oldest},
                              {"8BD94E19-59E1-11d4-8018-0010830122F0"_id, Shape::Dot, Form::Oldest}};
constexpr Id kArrow = "8BD94E1A-59E1-11d4-8018-0010830122F0"_id;

// Joins the text of all pieces and drops their formatting; Read moves the position on until
// nothing is left.
std::string PlainText(const std::string& text) {
  const RichText rich(text);
  RichText::Position position;
  std::string plain;
  while (const auto piece = rich.Read(position)) plain += piece->text;
  return plain;
}

Vec2 ReadFlatPoint(Chunk& data) {
  const double x = data.Number(), y = data.Number();
  return {x, y};
}

std::vector<Vec2> ReadFlatPoints(Chunk& data) { return data.List<Vec2>(); }

// A given id decides alone, and the index counts only without one. On null the callers keep the
// style they already have.
const TextStyle* FindStyle(const File& file, Id id, int index) {
  for (const TextStyle& style : file.text_styles)
    if (id ? style.id == id : style.index == index) return &style;
  return nullptr;
}

// --- reading

void ReadNewestBase(Chunk& from, const File& file, Annotation& result) {
  Version version;
  // The two are opened from left to right: data must exist before text can be taken out of it, and
  // data then goes on behind text.
  Chunk data = from.Next(version), text = data.Next(version);
  result.text = PlainText(text.Text());
  text.Pass(18 * sizeof(double));
  const int across = text.Whole(), up = text.Whole();
  constexpr int kMiddle = 3;
  // Across 0, 1, 2 becomes 0, 0.5, 1. Up runs the other way: below 3 the place is at the upper
  // edge, above 3 at the lower one. So 1 and 3 give the centre, {0.5, 0.5}.
  result.anchor = {std::clamp(across, 0, 2) / 2., up < kMiddle ? 1 : up == kMiddle ? 0.5 : 0};
  const Id style = data.Identifier();
  if (const TextStyle* const known = FindStyle(file, style, -1)) result.style = *known;
  result.plane = data.Plane();
}

void ReadNewestDimension(Chunk& data, const File& file, Annotation& result) {
  Version version;
  Chunk base = data.Next(version);
  ReadNewestBase(base, file, result);
  // A text behind the base's own fields takes precedence over the one inside them.
  if (const std::string own = base.Text(); !own.empty()) result.text = PlainText(own);
  // Replaces the anchor from the base, so that the text stands centred on top of its line.
  result.anchor = {0.5, 0};
  std::vector<Vec2>& points = result.points;
  switch (result.shape) {
    case Shape::Linear: {
      const Vec2 end = ReadFlatPoint(data), line = ReadFlatPoint(data);
      // The file has only the second foot and a point that tells the height of the dimension line;
      // the first foot is the origin. With end {10, 2} and line {4, 5} the points are {0, 0}, {0,
      // 5}, {10, 2}, {10, 5}, and the measured length is 10.
      points = {{}, {0, line.y}, end, {end.x, line.y}};
      break;
    }
    case Shape::Angular: {
      const Vec2 first = ReadFlatPoint(data), second = ReadFlatPoint(data);
      data.Pass(2 * sizeof(double));
      points = {first, second, ReadFlatPoint(data)};
      break;
    }
    case Shape::Ordinate:
      // Here 1 is x, a higher number is y, and anything else leaves the choice to the drawing. The
      // points that follow are laid out as for a radius.
      if (const int direction = data.Whole(); direction > 0)
        result.has_direction = true, result.measures_x = direction == 1;
      [[fallthrough]];
    default:
      // Braces guarantee that the two points are read from left to right.
      points = {{}, ReadFlatPoint(data), ReadFlatPoint(data)};
  }
}

void ReadNewest(Chunk& from, const File& file, Annotation& result) {
  // A dot has no chunk of its own and only a point instead of a plane, so the axes keep their
  // defaults.
  if (result.shape == Shape::Dot) {
    from.ReadVersion();
    result.plane.origin = from.Point();
    from.Pass(4);
    result.text = from.Text();
    return;
  }
  Version version;
  Chunk data = from.Next(version);
  if (result.shape == Shape::Text || result.shape == Shape::Leader) {
    ReadNewestBase(data, file, result);
    if (result.shape == Shape::Leader) result.points = ReadFlatPoints(data);
  } else {
    ReadNewestDimension(data, file, result);
  }
}

// Older files tell a radius where others have a point of the arc.
void PutOnArc(Annotation& angle, double radius) {
  // Left as it is here, it has too few points for DrawDimension, which throws.
  if (angle.points.size() < 2) return;
  angle.points.resize(2);
  const auto& [first, second] = std::pair(angle.points[0], angle.points[1]);
  const double start = std::atan2(first.y, first.x);
  // Always counterclockwise from the first ray. Rays at 0 and 90 degrees with radius 2 put the
  // point at 45 degrees, about {1.41, 1.41}; the other way round the sweep is 270 and the point
  // lies at 225.
  double sweep = std::atan2(second.y, second.x) - start;
  if (sweep < 0) sweep += 2 * std::numbers::pi;
  angle.points.push_back(Vec2{std::cos(start + sweep / 2), std::sin(start + sweep / 2)} * radius);
}

void ReadOlder(Chunk& from, const File& file, Form form, Annotation& result) {
  constexpr uint32_t kInChunk = 200710180;
  constexpr int kDiameter = 4;
  const Release& release = from.release();
  const bool is_in_chunk = form == Form::Older && release.format >= 5 && release.library >= kInChunk;
  if (form == Form::Oldest && result.shape == Shape::Dot) {
    from.ReadVersion();
    result.plane.origin = from.Point(), result.text = from.Text();
    return;
  }
  Version version;
  Chunk all = from;
  const bool is_ordinate = form == Form::Older && result.shape == Shape::Ordinate;
  // An ordinate of the Older form wraps the common part in a chunk. Here all stays open behind
  // that part, since the direction is read from it at the end.
  if (is_in_chunk || is_ordinate) all = all.Next(version);
  Chunk data = is_ordinate ? all.Next(version) : all;
  if (is_in_chunk) data = data.Next(version);
  else data.ReadVersion();
  const int type = data.Whole();
  // The type matters only for radius records; the same number in another shape changes nothing.
  if (type == kDiameter && result.shape == Shape::Radius) result.shape = Shape::Diameter;
  if (form == Form::Older) data.Pass(4);
  result.plane = data.Plane();
  result.points = ReadFlatPoints(data);
  result.text = data.Text();
  if (form == Form::Older) {
    data.Pass(4);
    if (const TextStyle* const style = FindStyle(file, {}, data.Whole())) result.style = *style;
    // The annotation's own height beats that of the style, but Drawer still multiplies it by the
    // style's scale.
    if (const double height = data.Number(); height > 0) result.style.height = height;
    const int place = is_in_chunk ? data.Whole() : 0;
    // Bits 1 and 2 choose the middle or right, bits 17 and 18 the middle or top, and none of them
    // the lower left. 0x20002 has bits 1 and 17, hence {0.5, 0.5}.
    const auto has = [&](int bit) { return (place >> bit & 1) != 0; };
    result.anchor = {has(1) ? 0.5 : has(2) ? 1 : 0, has(17) ? 0.5 : has(18) ? 1 : 0};
  } else {
    const std::string usual = data.Text();
    // The usual text only fills in for an empty one; a "<>" in either becomes the number in
    // TextFor.
    if (result.text.empty()) result.text = usual;
    data.Pass(4);
    if (result.shape == Shape::Text) data.Text(), data.Pass(4), result.style.height = data.Number();
    // The last number is the radius, from which PutOnArc makes the third point that DrawAngle
    // needs.
    if (result.shape == Shape::Angular) data.Pass(sizeof(double)), PutOnArc(result, data.Number());
  }
  if (form == Form::Older && result.shape == Shape::Angular && !result.points.empty())
    result.points.erase(result.points.begin());  // where its text stands
  if (is_ordinate) {
    // The file leaves out the origin, yet Drawer expects the measured point in second place.
    result.points.insert(result.points.begin(), Vec2());
    const int direction = all.Whole();
    // Counted differently from the newest form: 0 is x, above is y, and negative means undecided.
    result.has_direction = direction >= 0, result.measures_x = direction == 0;
  }
  if (result.shape != Shape::Text) result.anchor = {0.5, 0};
}

Annotation ArrowFrom(Vec3 tail, Vec3 tip) {
  const Vec3 way = tail - tip, x = Normalized(way);
  // Equal points give no direction, so no plane could be built.
  if (x == Vec3()) throw Unreadable{"an arrow without length"};
  // The helper axis must not be nearly parallel to the arrow, or the cross product would shrink to
  // almost nothing. A vertical arrow therefore takes the y axis.
  const Vec3 up = std::abs(x.z) < 0.9 ? Vec3{0, 0, 1} : Vec3{0, 1, 0};
  Annotation arrow;
  arrow.shape = Shape::Leader;
  arrow.plane = {tip, x, Normalized(Cross(up, x))};
  // The plane starts at the tip with x towards the tail, so the tip comes first as in any leader.
  arrow.points = {{}, {Length(way), 0}};
  return arrow;
}

// --- drawing

class Drawer {
 public:
  Drawer(const Annotation& annotation, uint32_t color) : a_(annotation) {
    sketch_.plane = a_.plane;
    if (const Color* const known = Tables().ColorAt(color)) sketch_.color = *known;
    height_ = a_.style.height * a_.style.scale, arrow_ = a_.style.arrow * a_.style.scale;
    // Written as a negation so that a height that is not a number falls back to 1 too.
    if (!(height_ > 0)) height_ = 1;
  }

  Ref<Markup> Draw() {
    switch (a_.shape) {
      case Shape::Text:
      case Shape::Dot:
        Write(a_.text, {}, a_.anchor);
        return Finished(Make<TextMarkup>());
      case Shape::Leader:
        DrawLeader();
        return Finished(Make<TextMarkup>());
      default:
        return DrawDimension();
    }
  }

 private:
  Vec3 InSpace(Vec2 p) const { return a_.plane.origin + a_.plane.x * p.x + a_.plane.y * p.y; }
  static Vec2 Unit(Vec2 way) {
    const double length = std::hypot(way.x, way.y);
    // Without length, the plane's x axis stands in, so that text still gets a direction.
    return length > 0 ? way * (1 / length) : Vec2{1, 0};
  }

  void Line(std::span<const Vec2> points) {
    std::vector<Vec3>& line = sketch_.lines.emplace_back().points;
    for (const Vec2 point : points) line.push_back(InSpace(point));
  }
  void Line(Vec2 from, Vec2 to) { Line(std::array{from, to}); }
  // Subtracting the image of the origin leaves a pure direction in space.
  void Arrow(Vec2 tip, Vec2 way) { sketch_.AddArrow(InSpace(tip), InSpace(way) - InSpace({}), arrow_); }

  void Write(const std::string& text, Vec2 place, Vec2 anchor, Vec2 x = {1, 0}) {
    const Vec3 across = a_.plane.x * x.x + a_.plane.y * x.y;
    sketch_.AddLines(LinesOf(text), {InSpace(place), across, Cross(a_.plane.Z(), across)}, height_, anchor);
    // Kept for Finished, which uses it as name and label and to tell whether there is anything to
    // show.
    written_ = text;
  }

  void DrawLeader() {
    const std::vector<Vec2>& points = a_.points;
    // The arrow points away from the second point. With fewer than two points only the text is
    // drawn.
    if (points.size() > 1) Line(points), Arrow(points[0], points[0] - points[1]);
    const Vec2 end = points.empty() ? Vec2() : points.back();
    const bool is_left = points.size() > 1 && end.x < points[points.size() - 2].x;
    // The text goes on in the direction of the last piece: after a run to the left it ends half a
    // text height left of the end, otherwise it begins half a height to the right.
    Write(a_.text, end + Vec2{is_left ? -height_ / 2 : height_ / 2, 0}, {is_left ? 1. : 0., 0.5});
  }

  std::string TextFor(double value, const char* before, const char* behind) const {
    std::string number = NumberText(value, 2);
    // Only behind a point may zeros go: "12.50" becomes "12.5" and "12.00" becomes "12", but "100"
    // must stay.
    if (number.find('.') != std::string::npos) {
      number.erase(number.find_last_not_of('0') + 1);
      if (number.ends_with('.')) number.pop_back();
    }
    // The prefix and suffix serve only where the annotation has no text of its own. For 5 with
    // prefix R, an empty text gives "R5", while "<> typ" gives "5 typ".
    std::string text = a_.text.empty() || a_.text == "<>" ? std::string(before) + "<>" + behind : a_.text;
    if (const size_t place = text.find("<>"); place != std::string::npos) text.replace(place, 2, number);
    return text;
  }

  Ref<Markup> DrawDimension() {
    auto dimension = Make<DimensionMarkup>();
    const std::vector<Vec2>& p = a_.points;
    const size_t needed = a_.shape == Shape::Linear ? 4 : 3;
    if (p.size() < needed) throw Unreadable{"a dimension without points"};
    switch (a_.shape) {
      case Shape::Linear: {
        // Measured along the dimension line, not between the feet, which may lie at different
        // heights.
        const Vec2 way = p[3] - p[1];
        dimension->value = std::hypot(way.x, way.y);
        Line(p[0], p[1]), Line(p[2], p[3]), Line(p[1], p[3]);
        Arrow(p[1], p[1] - p[3]), Arrow(p[3], way);
        // Turned round if it runs to the left, so that the text isn't upside down; {-10, 0} gives
        // {1, 0}. The text is then moved half its height to the upper side of the line.
        const Vec2 along = way.x < 0 ? Unit(way) * -1 : Unit(way);
        Write(TextFor(dimension->value, "", ""), (p[1] + p[3]) * 0.5 + Vec2{-along.y, along.x} * (height_ / 2),
              a_.anchor, along);
        dimension->dimension_type = DimensionType::Distance;
        break;
      }
      case Shape::Angular:
        dimension->value = DrawAngle(p[0], p[1], p[2]);
        dimension->dimension_type = DimensionType::Angle;
        break;
      case Shape::Ordinate: {
        const Vec2 end = p[2];
        // An undecided ordinate goes by its line: one that runs mostly along y measures x. From
        // {3, 1} to {3, 6} the value is 3.
        const bool is_x = a_.has_direction ? a_.measures_x : std::abs(end.y - p[1].y) > std::abs(end.x - p[1].x);
        dimension->value = std::abs(is_x ? p[1].x : p[1].y);
        Line(p[1], end);
        Write(TextFor(dimension->value, "", ""), end, {0, 0.5});
        dimension->dimension_type = DimensionType::Distance;
        break;
      }
      default: {
        const bool is_diameter = a_.shape == Shape::Diameter;
        const Vec2 way = p[1] - p[0];
        dimension->value = std::hypot(way.x, way.y) * (is_diameter ? 2 : 1);
        Line(p[1], p[2]), Arrow(p[1], p[1] - p[2]);
        Write(TextFor(dimension->value, is_diameter ? "\u00d8" : "R", ""), p[2], {p[2].x < p[1].x ? 1. : 0., 0.5});
        dimension->dimension_type = is_diameter ? DimensionType::Diameter : DimensionType::Radius;
      }
    }
    return Finished(std::move(dimension));
  }

  // From one ray to the other, on the side of the third point.
  double DrawAngle(Vec2 first, Vec2 second, Vec2 on_arc) {
    constexpr int kPieces = 32;
    const auto angle_of = [](Vec2 p) { return std::atan2(p.y, p.x); };
    // Brings the difference of two angles, which atan2 gives with either sign, into one turn from
    // 0 upwards.
    const auto turn = [&](double from, double to) { return to < from ? to - from + kTurn : to - from; };
    double start = angle_of(first), sweep = turn(start, angle_of(second));
    // If the third point lies outside the sweep, the rest of the turn is meant. With rays at 0 and
    // 90 degrees and the point at 225, the arc starts at 90 and sweeps 270.
    if (turn(start, angle_of(on_arc)) > sweep) start = angle_of(second), sweep = kTurn - sweep;
    const double radius = std::hypot(on_arc.x, on_arc.y);
    const auto at = [&](double share) {
      const double angle = start + sweep * share;
      return Vec2{std::cos(angle), std::sin(angle)} * radius;
    };
    std::vector<Vec2> arc;
    // Both ends are included, which makes 33 points, and arc[kPieces] is the last.
    for (int i = 0; i <= kPieces; ++i) arc.push_back(at(static_cast<double>(i) / kPieces));
    Line(arc);
    Arrow(arc.front(), arc[0] - arc[1]), Arrow(arc.back(), arc[kPieces] - arc[kPieces - 1]);
    const double degrees = sweep * 360 / kTurn;
    // Moves the text out beyond the arc by its height: radius 10 and height 2 put it at 12. The
    // maximum avoids a division by zero and limits the shift to the radius itself for small arcs.
    Write(TextFor(degrees, "", "\u00b0"), at(0.5) * (1 + height_ / std::max(radius, height_)), {0.5, 0.5});
    return degrees;
  }

  template <class T>
  Ref<Markup> Finished(Ref<T> markup) {
    // A leader or dimension is kept without text, but a text or dot that is blank gives no markup.
    if (a_.points.empty() && Trimmed(written_).empty()) return nullptr;
    markup->tessellation = DrawingOf(sketch_, {});
    if (!markup->tessellation) return nullptr;
    if constexpr (std::is_same_v<T, TextMarkup>) markup->texts = {written_};
    markup->set_name(written_);
    markup->reading = a_.plane;
    markup->tessellation->label = written_;
    return Ref<Markup>(markup.get());
  }

  // Only a reference, so the annotation must live until Draw is done; the temporary from ArrowFrom
  // lasts to the end of its statement.
  const Annotation& a_;
  AnnotationSketch sketch_;
  std::string written_;
  double height_ = 1, arrow_ = 1;
};

}  // namespace

bool IsAnnotation(Id kind) {
  return kind == kArrow || std::ranges::find(kClasses, kind, &Class::kind) != std::end(kClasses);
}

// Only for kinds that IsAnnotation accepts, since the table entry is used without asking whether
// it was found. The result may be null, and Unreadable is thrown for an arrow without length or a
// dimension with too few points.
Ref<Markup> ToMarkup(Record& record, const File& file, uint32_t color) {
  if (record.kind == kArrow) {
    record.data.ReadVersion();
    // Read on its own line because the order in which function arguments are evaluated is not
    // fixed, and tail and tip could swap.
    const Vec3 tail = record.data.Point();
    return Drawer(ArrowFrom(tail, record.data.Point()), color).Draw();
  }
  const Class& known = *std::ranges::find(kClasses, record.kind, &Class::kind);
  Annotation annotation;
  annotation.shape = known.shape;
  // The file's first style is the default until a reader finds the one that the annotation refers
  // to.
  if (!file.text_styles.empty()) annotation.style = file.text_styles.front();
  if (known.form == Form::Newest) ReadNewest(record.data, file, annotation);
  else ReadOlder(record.data, file, known.form, annotation);
  return Drawer(annotation, color).Draw();
}

}  // namespace kvn::kernel::rhino
