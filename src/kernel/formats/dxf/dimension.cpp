/*
 * Works out what a dimension measures and draws it as plain shapes, such as lines, arcs, arrows
 * and a text. Measured brings the record's points into the plane of the dimension and derives
 * lengths and angles from them. Drafter takes sizes and flags from the style, measures the text
 * first because the layout depends on its size, then draws by kind and adds the text last. The
 * drawing methods share text_, whose place and angle must be settled before a line is broken
 * around it, and they all write to out_.
 */
#include "kernel/formats/dxf/dimension.h"

#include <cmath>

#include "base/angles.h"
#include "base/whole.h"
#include "kernel/formats/dwg/output.h"
#include "kernel/formats/dxf/curves.h"
#include "kernel/formats/dxf/measured_text.h"
#include "kernel/geometry/plane_vector.h"

namespace kvn::kernel::dxf {
namespace {

// What styles say, by their codes.
enum Code : int {
  // Entries without a number count on from the one before, and some are reached by adding 0 or 1:
  // FirstArrowName + 1 is 7, HasNoFirstExtension + 1 is 76, FirstArrowBlock + 1 is 344. New
  // entries must not break these runs.
  ArrowName = 5,
  FirstArrowName,
  ArrowSize = 41,
  ExtensionGap,
  ExtensionBeyond = 44,
  LineBeyond = 46,
  ExtensionLength = 49,
  IsLevelInside = 73,
  IsLevelOutside,
  HasNoFirstExtension,
  HasNoSecondExtension,
  SideOfText,
  HeightOfText = 140,
  SizeOfStrokes = 142,
  GapOfText = 147,
  HasLineAlways = 172,
  HasTwoArrows,
  ColorOfLine = 176,
  ColorOfExtension,
  ColorOfText,
  HasExtensionLength = 290,
  StyleOfText = 340,
  ArrowBlock = 342,
  FirstArrowBlock
};

// The order is that of the numbers in the low three bits of code 70.
enum Kind { Turned, Aligned, AngleOfLines, Diameter, Radius, AngleOfPoints, Ordinate };

// Higher bits are flags and are masked off: 70 is 64 + 6, thus an Ordinate with the flag that
// IsAlongX tests. A 7 is clamped to 6.
Kind KindOf(const Record& dimension) { return static_cast<Kind>(std::clamp(dimension.Integer(70) & 7, 0, 6)); }
bool IsAngle(Kind kind) { return kind == AngleOfLines || kind == AngleOfPoints; }

double AngleOf(Vec2 way) { return std::atan2(way.y, way.x); }
Vec2 Towards(double angle) { return {std::cos(angle), std::sin(angle)}; }
Vec2 LeftOf(Vec2 way) { return {-way.y, way.x}; }
// A way without length becomes the x axis, so callers get a direction of length 1 and no division
// by zero.
Vec2 Unit(Vec2 way) {
  const double length = Length(way);
  return length > 0 ? way * (1 / length) : Vec2{1, 0};
}

// Texts are read from below, or from the right.
Vec2 Readable(Vec2 way) {
  // Upright ways, up or down, both become up. The tolerance keeps rounding noise in x from turning
  // such a text around.
  if (std::abs(way.x) < 1e-9) return {0, 1};
  return way.x < 0 ? way * -1 : way;
}

// An arc to the left, between two lines.
struct Arc {
  Vec2 center;
  double radius = 0;
  Vec2 lines[2][2] = {};  // the end near the centre first
  // In radians. Both stay 0, like the radius, when there is no arc, and DrawAngle draws no lines
  // then.
  double start = 0, angle = 0;

  Vec2 At(double turn) const { return center + Towards(start + turn) * radius; }
  void SetWays(Vec2 from, Vec2 to) {
    start = AngleOf(from);
    // The difference can be negative, so a turn is added before the remainder is taken. From 170
    // to -170 degrees: -340 + 360 = 20, the short way across the half turn.
    angle = std::fmod(AngleOf(to) - start + kTurn, kTurn);
  }
};

// Points as they lie in the plane of a dimension.
class Measured {
 public:
  // Keeps a reference to the record, which must outlive this object.
  explicit Measured(const Record& dimension) : dimension_(dimension), plane_(AxesOf(dimension)) {}

  // Drops the height above the plane. Coordinates still count from the origin of space, not from a
  // point of the dimension.
  Vec2 At(int code) const {
    const Vec3 point = dimension_.Point(code);
    return {Dot(point, plane_.x), Dot(point, plane_.y)};
  }
  // Taken from point 10 alone; the Drafter gives this height to every point that it puts out.
  double Height() const { return Dot(dimension_.Point(10), plane_.Z()); }

  // The way that a length is measured along.
  Vec2 Along() const {
    // Only a Turned dimension has an angle of its own. The others run from point 13 to point 14,
    // or along x when these coincide.
    return KindOf(dimension_) == Turned ? Towards(dimension_.Number(50) * kDegree) : Unit(At(14) - At(13));
  }
  bool IsAlongX() const {
    constexpr int kAlongX = 64;
    return dimension_.Integer(70) & kAlongX;
  }
  Vec2 WayOfOrdinate() const {
    const Vec2 x = Towards(-dimension_.Number(51) * kDegree);
    return IsAlongX() ? x : LeftOf(x);
  }

  Arc Between() const { return KindOf(dimension_) == AngleOfPoints ? BetweenPoints() : BetweenLines(); }

  // Lengths are in units of the drawing, angles in degrees. For points (0, 0) and (3, 4), a Turned
  // dimension at 0 degrees gives 3, an Aligned one 5.
  double Value() const {
    switch (KindOf(dimension_)) {
      case Turned:
      case Aligned:
        return std::abs(Dot(At(14) - At(13), Along()));
      case Diameter:
      case Radius:
        return Length(At(15) - At(10));
      case Ordinate:
        return std::abs(Dot(At(13) - At(10), WayOfOrdinate()));
      default:
        return Between().angle / kDegree;
    }
  }

 private:
  Arc BetweenPoints() const {
    const Vec2 center = At(15), place = At(10);
    Vec2 first = At(13), second = At(14);
    // The arc is on the side where it was placed.
    const auto turn = [&](Vec2 to) { return std::fmod(AngleOf(to - center) - AngleOf(first - center) + kTurn, kTurn); };
    // Both turns are counted to the left from the first point. With the points at 0 and 90 degrees
    // and the place at 200, 200 > 90 swaps them, and the arc runs from 90 over 270 degrees, past
    // the place.
    if (turn(place) > turn(second)) std::swap(first, second);
    // Each line is a single point here, so its near and far ends are the same.
    Arc arc{center, Length(place - center), {{first, first}, {second, second}}};
    arc.SetWays(first - center, second - center);
    return arc;
  }

  // Of the four angles between the lines, the one where the arc was placed.
  Arc BetweenLines() const {
    const Vec2 a = At(13), b = At(15);
    Vec2 first = At(14) - a, second = At(10) - b;
    const double sine = Cross(first, second);
    // Parallel lines and lines without length have no crossing. Written as a negation, the test
    // also catches NaN. The empty arc has radius 0.
    if (!(std::abs(sine) > 1e-12 * Length(first) * Length(second))) return {};
    // The first line is followed from a until it meets the second. With a (0, 0), first (1, 0), b
    // (2, -1) and second (0, 1), the factor is 2 / 1 and the centre (2, 0).
    const Vec2 center = a + first * (Cross(b - a, second) / sine), place = At(16) - center;
    Arc arc{center, Length(place), {{a, At(14)}, {b, At(10)}}};
    const auto turn_back = [](Vec2& way, Vec2(&line)[2]) { way = way * -1, std::swap(line[0], line[1]); };
    // These are the signs of the place's coordinates along the two lines. Both are found before
    // either way is turned, since turning one would change the other's result. With ways (1, 0)
    // and (0, 1) and the place at (-1, 1), only the first is turned.
    const bool is_before_first = Cross(place, second) / sine < 0, is_before_second = Cross(first, place) / sine < 0;
    if (is_before_first) turn_back(first, arc.lines[0]);
    if (is_before_second) turn_back(second, arc.lines[1]);
    // SetWays measures to the left, so the ways are put in the order that keeps the angle below
    // half a turn. Their lines go with them, as DrawAngle pairs them with the ends of the arc.
    if (Cross(first, second) < 0) std::swap(first, second), std::swap(arc.lines[0], arc.lines[1]);
    arc.SetWays(first, second);
    return arc;
  }

  const Record& dimension_;
  const Placement plane_;
};

class Drafter {
 public:
  Drafter(const Record& dimension, const Content& content)
      : dimension_(dimension),
        content_(content),
        kind_(KindOf(dimension)),
        points_(dimension),
        height_(points_.Height()),
        arrow_(Size(ArrowSize, 0.18)),
        tick_(Size(SizeOfStrokes, 0)),
        gap_(std::abs(Size(GapOfText, 0.09))) {}

  // Call it once for each Drafter, as the result is moved out. The text comes last because the
  // drawing methods may still place and turn it.
  dwg::Groups Draw() {
    MeasureText();
    switch (kind_) {
      case Turned:
      case Aligned:
        DrawLength();
        break;
      case Diameter:
      case Radius:
        DrawRadius();
        break;
      case Ordinate:
        DrawOrdinate();
        break;
      default:
        DrawAngle();
    }
    if (text_.has_any) AddText(text_.place, text_.angle);
    return std::move(out_.result);
  }

 private:
  struct Text {
    bool has_any = false, has_place = false;
    Vec2 place, size;  // its middle
    double angle = 0;
    std::string value;
  };
  // The values are those of code 77. PlaceTextAt treats any other value than On and Below as
  // Above.
  enum Side { On, Above, Below = 4 };  // of the line, where the text is

  // --- what the style says

  double Value(int code, double usual) const { return content_.StyledNumber(dimension_, code, usual); }
  double Size(int code, double usual) const { return content_.StyledLength(dimension_, code, usual); }
  bool Is(int code, bool usual = false) const { return Value(code, usual) != 0; }

  // --- shapes

  void Begin(std::string_view type, Code color) {
    out_.Begin(type);
    // Colour 0 means that of the block in DXF, so shapes without a styled colour follow the
    // dimension, as their line type does.
    out_.PutText(6, "BYBLOCK"), out_.PutColor(ToWhole(Value(color, 0)));
  }
  void Put(int code, Vec2 point) { out_.PutPoint(code, {point.x, point.y, height_}); }

  void AddLine(Vec2 from, Vec2 to, Code color = ColorOfLine) {
    Begin("LINE", color);
    Put(10, from), Put(11, to);
  }

  // Leaves room for the text.
  void AddLineAroundText(Vec2 from, Vec2 to) {
    // Clips the line against the box of the text, turned into the text's own axes; begin and end
    // are the fractions where it enters and leaves. A line from 0 to 10 with a text of width 2 at
    // 5 and a gap of 0.5 enters at 0.35 and leaves at 0.65, so 3.5 to 6.5 stays free.
    const Vec2 way = to - from, x = Towards(text_.angle), y = LeftOf(x), start = from - text_.place;
    double begin = 0, end = text_.has_any ? 1 : 0;
    for (const auto& [axis, half] : {std::pair(x, text_.size.x / 2 + gap_), {y, text_.size.y / 2}}) {
      const double at = Dot(start, axis), speed = Dot(way, axis);
      // A line parallel to an axis has no crossing with those two sides. It either misses the box,
      // and is drawn whole, or the other axis decides.
      if (std::abs(speed) < 1e-9 * Length(way)) {
        if (std::abs(at) >= half) end = 0;
        continue;
      }
      const auto [enter, leave] = std::minmax({(-half - at) / speed, (half - at) / speed});
      begin = std::max(begin, enter), end = std::min(end, leave);
    }
    // Also the case without a text, where end starts at 0.
    if (begin >= end) return AddLine(from, to);
    if (begin > 0) AddLine(from, from + way * begin);
    if (end < 1) AddLine(from + way * end, to);
  }

  // The way leads to the tip.
  void AddArrow(Vec2 tip, Vec2 way, int number) {
    const auto stroke = [&](double size) {
      AddLine(tip - (way + LeftOf(way)) * size, tip + (way + LeftOf(way)) * size);
    };
    // A size for strokes overrules whatever arrow the style names.
    if (tick_ > 0) return stroke(tick_);
    const std::string name = NameOfArrow(number);
    if (name.ends_with("NONE")) return;
    const Block* const block = name.empty() ? nullptr : content_.file.FindBlock(name);
    if (block && !block->records.empty()) {
      Begin("INSERT", ColorOfLine);
      out_.PutText(2, std::string(block->name)), Put(10, tip);
      out_.Put(41, arrow_), out_.Put(42, arrow_), out_.Put(43, arrow_), out_.PutAngle(50, AngleOf(way));
      return;
    }
    if (IsStroke(name)) return stroke(arrow_ / 2);
    // A third as wide as it is long. A SOLID has four corners, so the last is given twice to make
    // a triangle.
    const Vec2 back = tip - way * arrow_, aside = LeftOf(way) * (arrow_ / 6);
    Begin("SOLID", ColorOfLine);
    Put(10, tip), Put(11, back + aside), Put(12, back - aside), Put(13, back - aside);
  }

  // In upper case. Newer files refer to a block, old ones name it or one of those that every program has.
  std::string NameOfArrow(int number) const {
    // The number is 0 or 1 and counts only when the style has two arrows; otherwise both ends
    // share one entry.
    const bool has_own = Is(HasTwoArrows);
    if (const Group* const handle = content_.StyledValue(dimension_, has_own ? FirstArrowBlock + number : ArrowBlock))
      return UpperCase(content_.file.NameAt("BLOCK_RECORD", handle->text));
    const Group* const name = content_.StyledValue(dimension_, has_own ? FirstArrowName + number : ArrowName);
    return name ? UpperCase(name->text) : std::string();
  }
  static bool IsStroke(std::string_view name) { return name.ends_with("OBLIQUE") || name.ends_with("TICK"); }
  bool HasStrokes() const { return tick_ > 0 || IsStroke(NameOfArrow(0)); }

  // --- the text

  void AddText(Vec2 place, double angle) {
    Begin("MTEXT", ColorOfText);
    Put(10, place), out_.Put(40, Size(HeightOfText, 0.18)), out_.Put(50, angle / kDegree);
    // Attached by its middle, which is what text_.place holds.
    constexpr int kMiddle = 5;
    out_.Put(71, kMiddle), out_.PutText(1, text_.value);
    if (const Group* const style = content_.StyledValue(dimension_, StyleOfText))
      out_.PutText(7, std::string(content_.file.NameAt("STYLE", style->text)));
  }

  void MeasureText() {
    const double measured = MeasuredBy(dimension_).value_or(0);
    text_.value = TextOfDimension(dimension_, measured, IsAngle(kind_), content_);
    // A trial text, written only to learn its box. Its groups are cleared below, or the picture
    // would hold the text twice.
    AddText({}, 0);
    Box box;
    text_.has_any = content_.texts.MarkupOf({"MTEXT", std::span(out_.result.groups).subspan(1)}, {}, &box) != nullptr;
    out_.result.groups.clear();
    if (!text_.has_any) return;
    text_.size = {box.max.x - box.min.x, box.max.y - box.min.y};
    const Vec3 place = dimension_.Point(11);  // programs that leave it to others write zeros
    text_.has_place = place.x != 0 || place.y != 0;
    // Point 11 is used as it stands, already in the plane, while the other points go through At.
    text_.place = {place.x, place.y};
  }

  // Beside a line or on it, unless the file says where. What is farther from the centre than that is outside.
  void PlaceTextAt(Vec2 middle, Vec2 along, Vec2 center, double reach) {
    along = Readable(along);
    const bool is_outside = Length((text_.has_place ? text_.place : middle) - center) > reach;
    const bool is_level = Is(is_outside ? IsLevelOutside : IsLevelInside, true);
    const double of_line = AngleOf(along), angle = is_level ? -dimension_.Number(51) * kDegree : of_line;
    text_.angle = angle + dimension_.Number(53) * kDegree;
    // The angle is needed even where the file gives the place, so it is set before this return.
    if (text_.has_place) return;
    // Only a text that runs along its line can stand beside it. A level text at an upright line is
    // on it, and the line is broken.
    const int side = std::abs(angle - of_line) > 1e-6 ? On : ToWhole(Value(SideOfText, On));
    const double distance = side == On ? 0 : gap_ + text_.size.y / 2;
    text_.place = middle + LeftOf(along) * (side == Below ? -distance : distance);
  }
  // Past the tip come a tail of two arrow lengths, the gap and half the text: 0.36 + 0.09 + 0.5 =
  // 0.95 for an arrow of 0.18, a gap of 0.09 and a width of 1.
  Vec2 Beyond(Vec2 tip, Vec2 way) const { return tip + way * (2 * arrow_ + gap_ + text_.size.x / 2); }

  // --- lengths

  void AddExtension(Vec2 from, Vec2 to, int suppressed) {
    const double length = Length(to - from);
    if (Is(suppressed) || !(length > 0)) return;
    const Vec2 way = (to - from) * (1 / length);
    // The gap can't pass the end. With a fixed length of 1 and a distance of 5, the start moves to
    // 4.
    double start = std::min(Size(ExtensionGap, 0.0625), length);
    if (Is(HasExtensionLength))
      start = std::max(start, length - Size(ExtensionLength, 1));  // as long as the style wants it
    AddLine(from + way * start, to + way * Size(ExtensionBeyond, 0.18), ColorOfExtension);
  }

  void DrawLength() {
    const Vec2 along = points_.Along(), from = points_.At(13), to = points_.At(14), line = points_.At(10);
    const double slope = dimension_.Number(52);
    const Vec2 way = slope != 0 ? Towards(slope * kDegree) : LeftOf(along);
    const double sine = Cross(way, along);
    if (std::abs(sine) < 1e-9) return;
    // Goes from the point in the way of the extension until it meets the line through point 10.
    // With that line level at y = 5, (4, 3) moves by 2 to (4, 5). The return above keeps sine from
    // being zero.
    const auto on_line = [&](Vec2 point) { return point + way * (Cross(line - point, along) / sine); };
    AddExtension(from, on_line(from), HasNoFirstExtension), AddExtension(to, on_line(to), HasNoSecondExtension);
    DrawSpan(on_line(from), on_line(to));
  }

  // A line with its arrows and the text. Where it is short, they stand outside.
  void DrawSpan(Vec2 from, Vec2 to) {
    const double length = Length(to - from);
    const Vec2 along = Unit(to - from);
    const Vec2 middle = (from + to) * 0.5;
    // With an arrow of 0.18, a gap of 0.09 and a text of width 1 on the line, a length of 1.54
    // holds everything. At 1.3 the arrows move outside, at 1 the text does while the arrows fit
    // again, and at 0.3 both are outside.
    const bool is_short = length < text_.size.x + 2 * gap_ && !Is(SideOfText);
    PlaceTextAt(is_short ? Beyond(to, along) : middle, along, middle, length / 2);
    const double place = Dot(text_.place - from, along);
    const bool has_text = text_.has_any && place > 0 && place < length;
    const bool is_wide = HasStrokes() || length >= 2 * arrow_ + (has_text ? text_.size.x + 2 * gap_ : 0);
    if (is_wide || Is(HasLineAlways) || has_text) AddLineAroundText(from, to);
    // Tips stay at the ends. Arrows inside point outwards, those outside point back in.
    AddArrow(from, is_wide ? along * -1 : along, 0), AddArrow(to, is_wide ? along : along * -1, 1);
    const double tail = HasStrokes() ? Size(LineBeyond, 0) : is_wide ? 0 : 2 * arrow_;
    const double half = text_.size.x / 2;
    // It goes on to a text beside it.
    const bool is_near = std::abs(Dot(text_.place - from, LeftOf(along))) < 2 * (text_.size.y + gap_);
    // Reaches to the far side of the text. AddLineAroundText then stops it short of a text on the
    // line, while it runs on under one above.
    const double before = text_.has_any && is_near && place <= 0 ? half - place : 0;
    const double behind = text_.has_any && is_near && place >= length ? place - length + half : 0;
    if (const double more = std::max(tail, before); more > 0) AddLineAroundText(from - along * more, from);
    if (const double more = std::max(tail, behind); more > 0) AddLineAroundText(to, to + along * more);
  }

  void DrawRadius() {
    const bool is_radius = kind_ == Radius;
    const Vec2 start = points_.At(10), tip = points_.At(15), way = Unit(tip - start);
    // Point 10 is the centre for a Radius, but the opposite end of the circle for a Diameter.
    const Vec2 center = is_radius ? start : (start + tip) * 0.5;
    const double radius = Length(tip - center);
    const bool is_short = Length(tip - start) < text_.size.x + gap_ + arrow_ * (is_radius ? 1 : 2);
    PlaceTextAt(is_short ? Beyond(tip, way) : (start + tip) * 0.5, way, center, radius);
    if (!text_.has_any || Length(text_.place - center) < radius) {
      if (!is_radius) return DrawSpan(start, tip);
      AddLineAroundText(start, tip);
      return AddArrow(tip, way, 1);
    }
    // From outside, with a level end where the text is level.
    if (Is(HasLineAlways)) AddLine(start, tip);
    // A text placed on the opposite side gets its arrow at the end of the circle that faces it.
    const Vec2 out = Dot(text_.place - center, way) < 0 ? way * -1 : way;
    const Vec2 end = center + out * radius;
    AddArrow(end, out * -1, 1);
    const Vec2 level = Towards(text_.angle) * (Dot(Towards(text_.angle), text_.place - end) < 0 ? -1 : 1);
    if (std::abs(Cross(level, out)) < 1e-6) {
      return AddLineAroundText(end, end + out * (Dot(text_.place - end, out) + text_.size.x / 2));
    }
    const Vec2 side = text_.place - level * (text_.size.x / 2 + gap_);
    // The level piece is one arrow long and ends a gap before the text. If the knee would fall
    // back towards the circle, a straight line to the text replaces both pieces.
    const Vec2 knee = side - level * arrow_;
    if (Dot(knee - end, out) > 0) AddLine(end, knee), AddLine(knee, side);
    else AddLineAroundText(end, text_.place);
  }

  // --- angles

  void DrawAngle() {
    const Arc arc = points_.Between();
    if (!(arc.radius > 0 && arc.angle > 0)) return;
    for (const int end : {0, 1}) {
      const Vec2 tip = arc.At(end ? arc.angle : 0);
      const double farthest = Length(arc.lines[end][1] - arc.center), nearest = Length(arc.lines[end][0] - arc.center);
      // An extension is needed only where the line doesn't reach the arc: outwards from its far
      // end, or inwards from its near one. A line that crosses the arc needs none.
      if (farthest < arc.radius) AddExtension(arc.lines[end][1], tip, HasNoFirstExtension + end);
      else if (nearest > arc.radius) AddExtension(arc.lines[end][0], tip, HasNoFirstExtension + end);
    }
    const Vec2 middle = arc.At(arc.angle / 2);
    PlaceTextAt(middle, LeftOf(Towards(arc.start + arc.angle / 2)), middle, Length(arc.At(0) - middle));
    const Vec2 way = text_.place - arc.center;
    // How far along the arc the text is, from its start. Two turns are added so that the remainder
    // can't be negative.
    const double place = std::fmod(AngleOf(way) - arc.start + 2 * kTurn, kTurn);
    const bool has_text = text_.has_any && place < arc.angle;
    // Lengths along the arc become angles by dividing by the radius: 0.6 at radius 3 is 0.2.
    const double room = (text_.size.x / 2 + gap_) / arc.radius, size = arrow_ / arc.radius;
    const bool is_wide = HasStrokes() || arc.angle >= 2 * size + (has_text ? 2 * room : 0);
    const bool is_cut = has_text && std::abs(Length(way) - arc.radius) < text_.size.y / 2;
    if (!is_cut) AddArc(arc, 0, arc.angle);
    else AddArc(arc, 0, place - room), AddArc(arc, place + room, arc.angle);
    // An arrow is straight: both of its ends lie on the arc.
    const auto arrow = [&](double at, double turn, int number) {
      AddArrow(arc.At(at), Unit(arc.At(at) - arc.At(at + turn)), number);
    };
    arrow(0, is_wide ? size : -size, 0), arrow(arc.angle, is_wide ? -size : size, 1);
    if (!is_wide) AddArc(arc, -2 * size, 0), AddArc(arc, arc.angle, arc.angle + 2 * size);
  }

  void AddArc(const Arc& arc, double from, double to) {
    // Drops the empty piece when the gap for a text reaches past an end of the arc.
    if (!(to > from)) return;
    Begin("ARC", ColorOfLine);
    Put(10, arc.center), out_.Put(40, arc.radius);
    out_.PutAngle(50, arc.start + from), out_.PutAngle(51, arc.start + to);
  }

  // --- ordinates

  void DrawOrdinate() {
    const Vec2 from = points_.At(13), to = points_.At(14), axis = points_.WayOfOrdinate();
    Vec2 way = LeftOf(axis);
    // The leader runs square to the measured axis, towards point 14.
    if (Dot(to - from, way) < 0) way = way * -1;
    text_.angle = AngleOf(Readable(way));
    if (!text_.has_place) {
      text_.place = to + way * (gap_ + text_.size.x / 2);
      if (Is(SideOfText)) text_.place = text_.place + LeftOf(Readable(way)) * (gap_ + text_.size.y / 2);
    }
    if (text_.has_any && Is(SideOfText)) AddLine(to, to + way * (Dot(text_.place - to, way) + text_.size.x / 2));
    const Vec2 start = from + way * Size(ExtensionGap, 0.0625);
    // The offset along the axis is what the step must bridge; without one, a single line does.
    const double aside = Dot(to - from, axis), length = Dot(to - start, way);
    if (std::abs(aside) < 1e-9 * Length(to - from)) return AddLine(start, to);
    // With a step, a quarter of the way at most.
    const double end = std::min(arrow_, length / 4);
    AddLine(start, start + way * (length - 2 * end));
    AddLine(start + way * (length - 2 * end), to - way * end), AddLine(to - way * end, to);
  }

  const Record& dimension_;
  const Content& content_;
  const Kind kind_;
  const Measured points_;
  // Members are initialised in the order of declaration: Size reads dimension_ and content_, and
  // the height comes from points_, so these must stand first.
  const double height_, arrow_, tick_, gap_;
  Text text_;
  dwg::Output out_;
};

}  // namespace

std::optional<double> MeasuredBy(const Record& record) {
  if (!record.type.ends_with("DIMENSION")) return {};
  // Some programs store -1, or what they write beside the line.
  if (record.type == "DIMENSION" && (record.Has(13) || record.Has(15))) return Measured(record).Value();
  if (!record.Has(42)) return {};
  // The stored angle is in radians, while Value gives degrees, so it is converted to match.
  return record.Number(42) / (IsAngle(KindOf(record)) ? kDegree : 1);
}

dwg::Groups PictureOf(const Record& dimension, const Content& content) { return Drafter(dimension, content).Draw(); }

}  // namespace kvn::kernel::dxf
