// From what a plotter is told to what it draws: a sheet for each page.
#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>
#include <unordered_map>

#include "base/angles.h"
#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "base/whole.h"
#include "kernel/formats/hpgl/axes.h"
#include "kernel/formats/hpgl/commands.h"
#include "kernel/formats/hpgl/drawn_area.h"
#include "kernel/formats/hpgl/fillings.h"
#include "kernel/formats/hpgl/hpgl.h"
#include "kernel/formats/hpgl/letters.h"
#include "kernel/formats/hpgl/pens.h"
#include "kernel/formats/hpgl/window.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/shared/drawings_in_space.h"
#include "kernel/formats/shared/sheet_maker.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace hpgl {
namespace {

// What changes nothing that is to be seen.
constexpr std::string_view kSilent =
    "AC AF AH AP AS BP CA CO CS CT CV DC DP DT EC FI FN FR FS GC GM GP IM KY LA LM MC MG MT NR"
    " OA OC OD OE OF OG OH OI OK OL OO OP OS OT OW PT QL RP SA SB SS ST SV TD TR VS WD";

using Outline = SheetMaker::Outline;

// Carries out the commands in order and keeps what they change. The points of a line gather in
// line_ and get their pen, dashes and turn only when FinishLine draws them, so a command that
// changes one of these calls it first. While polygon_ is set, moves and arcs go there instead of
// onto the sheet.
class Plotter {
 public:
  Plotter(std::string_view content, Quota& points) : content_(content), points_(points) {}

  Ref<DrawingModel> Draw() {
    ProgressScope progress("Reading plot", 100);
    CommandReader reader(content_);
    std::set<std::string> unknown;
    for (Command command; reader.Next(command);) {
      // A command has been read here, so the size is not 0. A true answer ends the reading as a
      // failure.
      if (progress.SetPosition(static_cast<int32_t>(100 - 100 * reader.left() / content_.size()))) throw ReadFailure{};
      if (const auto known = kActions.find(command.name); known != kActions.end()) (this->*known->second)(command);
      else if (kSilent.find(command.name) == kSilent.npos) unknown.insert(command.name);
    }
    // The last page need not have a command that ends it.
    FinishSheet({});
    if (reader.has_pictures()) Report(Severity::Warning, "Pictures of pixels are left out");
    if (replaced_ > 0)
      Report(Severity::Warning, "Areas with patterns of dots, filled evenly: " + std::to_string(replaced_));
    std::string names;
    for (const std::string& name : unknown) names += ' ' + name;
    if (!names.empty()) Report(Severity::Warning, "Commands that are passed over:" + names);
    return drawing_->sheets.empty() ? nullptr : drawing_;
  }

 private:
  using Action = void (Plotter::*)(const Command&);
  static const std::unordered_map<std::string_view, Action> kActions;

  // The waiting line is drawn with the old pens before they go. The position and the user's line
  // types outlive this.
  void Initialize(const Command&) {
    FinishLine();
    is_down_ = false;
    axes_.Reset(), pens_ = {}, settings_ = {};
  }
  // Unlike Initialize, this keeps the pens, the corners, the turn and whether the pen is down.
  void SetDefaults(const Command&) {
    FinishLine();
    axes_.SetScale({}), settings_ = {};
  }
  // A page with nothing on it makes no sheet, so the numbers run on without gaps. BeginSheet lets
  // the next page stand in its own way.
  void FinishSheet(const Command&) {
    FinishLine();
    axes_.BeginSheet();
    if (!sheet_.IsEmpty())
      drawing_->sheets.push_back(sheet_.Finish("Sheet " + std::to_string(drawing_->sheets.size() + 1)));
  }

  void SetPage(const Command& command) { axes_.SetPage(command); }
  void SetCorners(const Command& command) { axes_.SetCorners(command, false); }
  void SetCornersInPercent(const Command& command) { axes_.SetCorners(command, true); }
  // Needs no FinishLine: the points in line_ are in plotter units already, so a new scale reaches
  // only later ones.
  void SetScale(const Command& command) { axes_.SetScale(command.numbers); }
  // OnSheet uses the turn in force when a line is drawn, so points gathered before must go out
  // first.
  void Turn(const Command& command) { FinishLine(), axes_.Turn(command.Number(0)); }
  Vec2 PointAt(const Command& command, size_t i = 0) const {
    return axes_.Plotted(command.Number(i), command.Number(i + 1));
  }
  // Counts from where the pen is now. In a list of relative moves a pair therefore starts where
  // the one before it ended.
  Vec2 PointBy(const Command& command, size_t i = 0) const {
    return position_ + axes_.Scaled(command.Number(i), command.Number(i + 1));
  }
  Outline OnSheet(Outline outline) {
    for (Vec2& point : outline) point = axes_.OnSheet(point);
    return outline;
  }

  void SelectPen(const Command& command) { FinishLine(), pens_.Select(command.Number(0)); }
  void SetPenCount(const Command&) { FinishLine(), pens_.Forget(); }
  void SetPenColor(const Command& command) { FinishLine(), pens_.SetColor(command); }
  void SetColorRange(const Command& command) { pens_.SetColorRange(command); }
  void SetPenWidth(const Command& command) { FinishLine(), pens_.SetWidth(command, axes_.Diagonal()); }
  void SetWidthUnit(const Command& command) { pens_.SetWidthUnit(command); }

  // --- lines

  void LiftPen(const Command& command) { SetPen(false), Move(command); }
  void LowerPen(const Command& command) { SetPen(true), Move(command); }
  void MoveToPoints(const Command& command) { settings_.is_relative = false, Move(command); }
  void MoveOnBy(const Command& command) { settings_.is_relative = true, Move(command); }
  // A single number left over at the end is dropped. Without numbers nothing moves, and only the
  // caller's change of pen or mode remains.
  void Move(const Command& command) {
    for (size_t i = 0; i + 1 < command.numbers.size(); i += 2)
      GoTo(settings_.is_relative ? PointBy(command, i) : PointAt(command, i));
  }
  void SetPen(bool is_down) {
    if (!is_down) FinishLine();
    else if (line_.empty() && !polygon_) line_ = {position_};
    is_down_ = is_down;
  }
  void GoTo(Vec2 point) {
    if (polygon_) {
      polygon_->Add(point, is_down_);
    } else if (is_down_) {
      // A change of pen, for one, empties the line while the pen stays down; the next line then
      // starts where the pen stands.
      if (line_.empty()) line_ = {position_};
      line_.push_back(point);
    }
    position_ = point;
    // AddLabel reads position_, so this has to follow the move. Place 5 centres the symbol on the
    // point.
    if (!settings_.symbol.empty() && !polygon_) AddLabel(settings_.symbol, 5);
  }
  void FinishLine() {
    if (!line_.empty()) Draw(std::exchange(line_, {}));
  }
  void Draw(const Outline& line) {
    if (!pens_.IsInHand()) return;
    if (IsWithin(line)) return DrawWhole(line);
    // The window is in plotter units, like the line, so cutting comes before OnSheet.
    for (const Outline& piece : settings_.window->PiecesOf(line)) DrawWhole(piece);
  }
  void DrawWhole(const Outline& line) {
    if (!settings_.has_only_ends) return sheet_.AddLine(OnSheet(line), pens_.InkOf(settings_.dashes));
    for (const Vec2 point : line) sheet_.AddLine({axes_.OnSheet(point)}, pens_.InkOf({}));
  }

  void SetWindow(const Command& command) {
    FinishLine();
    // The corners are turned into plotter units now, so a later scale doesn't move the window.
    // Fewer than four numbers just take it away.
    settings_.window.reset();
    if (command.numbers.size() < 4) return;
    const Vec2 first = PointAt(command), second = PointAt(command, 2);
    const auto [left, right] = std::minmax({first.x, second.x});
    const auto [bottom, top] = std::minmax({first.y, second.y});
    settings_.window = {{left, bottom}, {right, top}};
  }
  bool IsWithin(const Outline& outline) const { return !settings_.window || settings_.window->Contains(outline); }

  // The pen draws unless told otherwise: '<' lifts it for one point, '=' makes one pair absolute,
  // ':' selects a pen and '>' sets the number of binary places. Flags can add up before a pair. A
  // missing number ends the lines, and the pen returns to its former state.
  void DrawPackedLines(const Command& command) {
    const bool was_down = std::exchange(is_down_, true);
    PackedNumbers packed(command.text);
    double unit = 1;
    bool is_absolute = false;
    for (;;) {
      const char flag = packed.Flag();
      if (flag == '<') FinishLine(), is_down_ = false;
      if (flag == '=') is_absolute = true;
      if (flag == '<' || flag == '=') continue;
      const std::optional<double> number = packed.Number();
      if (!number) break;
      if (flag == ':') FinishLine(), pens_.Select(*number);
      // With 3 the unit is 1/8, so a packed 20 counts as 2.5.
      if (flag == '>') unit = std::exp2(-std::clamp(*number, -30., 30.));
      if (flag) continue;
      const std::optional<double> second = packed.Number();
      if (!second) break;
      const double x = *number * unit, y = *second * unit;
      GoTo(std::exchange(is_absolute, false) ? axes_.Plotted(x, y) : position_ + axes_.Scaled(x, y));
      is_down_ = true;
    }
    FinishLine();
    is_down_ = was_down;
  }

  void SetLineType(const Command& command) {
    FinishLine();
    settings_.dashes.clear();
    const auto type = static_cast<size_t>(std::abs(command.Number(0)));
    // Only a 0 that is written out asks for dots at the points; a command without numbers gives a
    // solid line.
    settings_.has_only_ends = type == 0 && !command.numbers.empty();
    if (type == 0 || type > line_types_.size()) return;
    const std::vector<double>& parts = line_types_[type - 1];
    const double length = command.Number(1, settings_.pattern_length);
    settings_.pattern_length = length;
    // Unless the third number is 1, the length is in percent of the diagonal. With the page that
    // axes start with, about 308 mm across, type 2 with length 4 repeats after 12.3 mm, in two
    // parts of 6.16 mm.
    const double whole = command.Number(2) == 1 ? length : length * axes_.Diagonal() / 100;
    const double sum = std::accumulate(parts.begin(), parts.end(), 0.);
    if (type > 1 && sum > 0)
      for (const double part : parts) settings_.dashes.push_back(part * whole / sum);
  }
  // Changes just the table: the dashes in use stay until SetLineType is called again.
  void SetUserLine(const Command& command) {
    if (command.numbers.empty()) line_types_ = UsualLineTypes();
    const auto type = static_cast<size_t>(std::abs(command.Number(0)));
    if (type == 0 || type > line_types_.size() || command.numbers.size() < 2) return;
    line_types_[type - 1].assign(command.numbers.begin() + 1, command.numbers.end());
  }
  // Shares of the pattern length; the first row is type 1. These rows add up to 100, but
  // SetLineType divides by the sum, so a user's row may add up to something else.
  static std::vector<std::vector<double>> UsualLineTypes() {
    return {{0, 100},
            {50, 50},
            {70, 30},
            {80, 10, 0, 10},
            {70, 10, 10, 10},
            {50, 10, 10, 10, 10, 10},
            {70, 10, 0, 10, 0, 10},
            {50, 10, 0, 10, 10, 10, 0, 10}};
  }

  // --- arcs. Their angles are those of the file, whose axes may run the other way.

  struct Arc {
    // In plotter units, while the radius is in units of the file and the angles are in radians.
    Vec2 center;
    double radius, start, sweep;
  };
  Vec2 PointOf(const Arc& arc, double angle) const {
    return arc.center + axes_.Scaled(arc.radius * std::cos(angle), arc.radius * std::sin(angle));
  }
  // A piece spans about 3 degrees, so 90 degrees give 30 pieces and 31 points. The quota is
  // charged before the points are made.
  Outline PointsOf(const Arc& arc) {
    Outline points;
    const int pieces = std::clamp(ToWhole(std::abs(arc.sweep) / (3 * kDegree)), 1, 120);
    points_.Take(pieces);
    for (int i = 0; i <= pieces; ++i) points.push_back(PointOf(arc, arc.start + arc.sweep * i / pieces));
    return points;
  }
  // A true circle needs factors of equal size, a radius and a sweep that aren't negligible, and a
  // place wholly inside the window. Otherwise the arc is drawn as a line of points, which can be
  // stretched into an ellipse and cut at the window.
  void AddArc(const Arc& arc) {
    const Vec2 factor = axes_.Factor();
    const double radius = std::abs(arc.radius * factor.x) / kUnitsPerMillimetre;
    const bool is_round = std::abs(std::abs(factor.x) - std::abs(factor.y)) < 1e-6 * std::abs(factor.x);
    const Outline points = PointsOf(arc);
    if (!is_round || radius < 1e-6 || arc.sweep == 0 || settings_.has_only_ends || !IsWithin(points))
      return Draw(points);
    if (!pens_.IsInHand()) return;
    auto circle = Make<CurveCircle>(radius);
    const Vec2 center = axes_.OnSheet(arc.center);
    // Both axes come from points that went through OnSheet, so they include mirrored scales and
    // turns. That is why the angles of the file can trim the circle unchanged.
    const auto axis = [&](double angle) {
      const Vec2 way = (axes_.OnSheet(PointOf(arc, angle)) - center) * (1 / radius);
      return Vec3{way.x, way.y, 0};
    };
    circle->set_frame({.placement = {{center.x, center.y, 0}, axis(0), axis(90 * kDegree)}});
    circle->is_2d = true;
    const double end = arc.start + arc.sweep;
    // A negative sweep covers the same piece from its other end, so the angles are put in
    // ascending order.
    circle->Trim({std::min(arc.start, end), std::max(arc.start, end)});
    sheet_.AddCurve(circle, pens_.InkOf(settings_.dashes));
  }
  // On from where the pen is.
  void DrawArc(Vec2 center, double sweep) {
    // Radius and angle are taken in units of the file, where the arc is round. So it begins at the
    // pen even if the two factors differ.
    const Vec2 way = axes_.Unscaled(position_ - center);
    const Arc arc{center, LengthOf(way), std::atan2(way.y, way.x), std::clamp(sweep, -360., 360.) * kDegree};
    if (polygon_) {
      for (const Vec2 point : PointsOf(arc)) polygon_->Add(point, is_down_);
    } else if (is_down_) {
      // A single point only marks where the pen was lowered; drawing it would put a dot at the
      // start of the arc.
      if (line_.size() == 1) line_.clear();
      FinishLine();
      AddArc(arc);
    }
    // The pen moves on even when it is lifted and nothing was drawn.
    position_ = PointOf(arc, arc.start + arc.sweep);
  }
  void DrawArcTo(const Command& command) { DrawArc(PointAt(command), command.Number(2)); }
  void DrawArcBy(const Command& command) { DrawArc(PointBy(command), command.Number(2)); }
  void DrawCircle(const Command& command) {
    // The pen stays at the centre. Inside a polygon the circle becomes an outline of its own.
    const Arc arc{position_, std::abs(command.Number(0)), 0, 360 * kDegree};
    if (polygon_) return polygon_->AddOutline(PointsOf(arc));
    FinishLine();
    AddArc(arc);
  }
  void DrawArcThrough(const Command& command) { DrawArcThrough(PointAt(command), PointAt(command, 2)); }
  // Both points are worked out before the pen moves, so both count from the start of the arc.
  void DrawArcThroughBy(const Command& command) { DrawArcThrough(PointBy(command), PointBy(command, 2)); }
  void DrawArcThrough(Vec2 middle, Vec2 end) {
    const Vec2 a = axes_.Unscaled(middle - position_), b = axes_.Unscaled(end - position_);
    // The pen is the origin here. The sign of twice tells the side: it is positive when the end
    // lies to the left of the way to the middle, and the arc then runs counterclockwise in the
    // axes of the file.
    const double twice = 2 * (a.x * b.y - a.y * b.x), a2 = a.x * a.x + a.y * a.y, b2 = b.x * b.x + b.y * b.y;
    if (std::abs(twice) < 1e-9 * (a2 + b2)) {  // on one line
      GoTo(middle), GoTo(end);
      return;
    }
    // The point equally far from all three. For a = (1, 1) and b = (2, 0) twice is -4, the centre
    // is (1, 0) and the sweep -180 degrees.
    const Vec2 center{(b.y * a2 - a.y * b2) / twice, (a.x * b2 - b.x * a2) / twice};
    double sweep = std::atan2(b.y - center.y, b.x - center.x) - std::atan2(-center.y, -center.x);
    // The difference of two angles can have the wrong sign; a full turn brings it in line with
    // twice.
    if (twice > 0 && sweep < 0) sweep += 360 * kDegree;
    if (twice < 0 && sweep > 0) sweep -= 360 * kDegree;
    DrawArc(position_ + axes_.Scaled(center.x, center.y), sweep / kDegree);
  }

  void DrawBezier(const Command& command) { DrawBezier(command, false); }
  void DrawBezierBy(const Command& command) { DrawBezier(command, true); }
  // Takes six numbers per curve and drops an incomplete rest. Relative points count from the start
  // of their curve and not from one another, so start is kept before GoTo moves the pen.
  void DrawBezier(const Command& command, bool is_relative) {
    for (size_t i = 0; i + 5 < command.numbers.size(); i += 6) {
      const Vec2 start = position_;
      const auto point = [&](size_t at) {
        const double x = command.numbers[i + at], y = command.numbers[i + at + 1];
        return is_relative ? start + axes_.Scaled(x, y) : axes_.Plotted(x, y);
      };
      const Vec2 first = point(0), second = point(2), end = point(4);
      constexpr int kPieces = 24;
      // In the last piece s is 0, so the pen arrives at the end point itself, where the next curve
      // starts.
      for (int piece = 1; piece <= kPieces; ++piece) {
        const double t = static_cast<double>(piece) / kPieces, s = 1 - t;
        GoTo(start * (s * s * s) + first * (3 * s * s * t) + second * (3 * s * t * t) + end * (t * t * t));
      }
    }
  }

  // --- areas

  void SetPolygonMode(const Command& command) {
    // Mode 0 begins with the pen's place as the first point. Mode 1 closes the outline and stays
    // in the polygon, so that another can follow. Other modes close it as well, put the pen back
    // where it was at the beginning, and keep the area for FillPolygon and DrawPolygon.
    enum { Begin, Close, End };
    const auto mode = static_cast<int>(command.Number(0));
    if (mode == Begin) {
      FinishLine();
      polygon_.emplace().start = position_;
      polygon_->Add(position_, false);
    } else if (polygon_) {
      polygon_->Close();
      if (mode == Close) return;
      position_ = polygon_->start;
      area_ = *std::exchange(polygon_, {});
    }
  }
  // Fill changes its own copy, so the same area can be filled or drawn again.
  void FillPolygon(const Command&) { Fill(area_.outlines); }
  void DrawPolygon(const Command&) {
    for (const Outline& edge : area_.edges) {
      points_.Take(edge.size() + 1);
      // Closing an outline or lifting the pen can leave pieces without points, which have no edge.
      if (edge.size() > 1) DrawOutline(edge);
    }
  }
  void Fill(std::vector<Outline> outlines) {
    FinishLine();
    if (!pens_.IsInHand()) return;
    replaced_ += settings_.fillings.is_replaced();
    for (Outline& outline : outlines) {
      points_.Take(outline.size() + 1);
      // The window is in plotter units, so an outline is cut before it goes to the sheet. IsWithin
      // fails only if there is a window.
      if (!IsWithin(outline)) outline = settings_.window->PartOf(std::move(outline));
      outline = OnSheet(std::move(outline));
    }
    sheet_.AddArea(outlines, settings_.fillings.selected(), pens_.InkOf({}));
  }

  // Begins and ends at the pen, so the outline is closed; the pen itself doesn't move.
  Outline RectangleTo(Vec2 corner) const {
    return {position_, {corner.x, position_.y}, corner, {position_.x, corner.y}, position_};
  }
  // The points of the arc, with its centre put before and behind them: 90 degrees give 31 + 2 = 33
  // points. A negative radius puts the arc on the opposite side.
  Outline WedgeOf(const Command& command) {
    Outline outline = PointsOf({position_, command.Number(0), command.Number(1) * kDegree,
                                std::clamp(command.Number(2), -360., 360.) * kDegree});
    outline.push_back(position_);
    outline.insert(outline.begin(), position_);
    return outline;
  }
  // Draws whether the pen is down or not, as the outline doesn't pass through GoTo.
  void DrawOutline(const Outline& outline) { FinishLine(), Draw(outline); }
  void FillRectangle(const Command& command) { Fill({RectangleTo(PointAt(command))}); }
  void FillRectangleBy(const Command& command) { Fill({RectangleTo(PointBy(command))}); }
  void DrawRectangle(const Command& command) { DrawOutline(RectangleTo(PointAt(command))); }
  void DrawRectangleBy(const Command& command) { DrawOutline(RectangleTo(PointBy(command))); }
  void FillWedge(const Command& command) { Fill({WedgeOf(command)}); }
  void DrawWedge(const Command& command) { DrawOutline(WedgeOf(command)); }

  // The distance of hatch lines is converted with the scale of this moment; a later scale leaves
  // it alone.
  void SelectFilling(const Command& command) { settings_.fillings.Select(command, axes_); }
  void DefineDots(const Command& command) { settings_.fillings.DefineDots(command); }

  // --- texts

  void SetTextSize(const Command& command) { settings_.letters.SetSize(command); }
  void SetTextSizeInPercent(const Command& command) { settings_.letters.SetSizeInPercent(command, axes_.Window()); }
  void SetTextDirection(const Command& command) { settings_.letters.SetDirection(command); }
  void SetTextDirectionInPercent(const Command& command) {
    settings_.letters.SetDirectionInPercent(command, axes_.Window());
  }
  void SetTextSlant(const Command& command) { settings_.letters.SetSlant(command); }
  void SetTextPlace(const Command& command) { settings_.letters.SetPlace(command); }
  void SetExtraSpace(const Command& command) { settings_.letters.SetExtraSpace(command); }
  // A text of blanks gives an empty symbol, which ends the marking of points.
  void SetSymbol(const Command& command) { settings_.symbol = std::string(Trimmed(command.text)); }

  void MoveByLetters(const Command& command) {
    const Letters& letters = settings_.letters;
    // Without numbers the pen goes one line down and keeps its column. Otherwise a positive second
    // number leads up: with the usual letters, -2 and 1 move it by -225 and 216 units.
    if (command.numbers.empty()) position_ = position_ - letters.LineDistance();
    else position_ = position_ + letters.Pitch() * command.Number(0) + letters.LineDistance() * command.Number(1);
  }

  void DrawLabel(const Command& command) {
    // A label moves position_ without GoTo, so a line left open would lack that move.
    FinishLine();
    const Letters& letters = settings_.letters;
    const Vec2 start = position_;
    Vec2 line = position_;
    std::string text;
    // Writes what has gathered so far and puts the pen behind it. With no text the pen stays where
    // it is.
    const auto finish = [&] { position_ = AddLabel(std::exchange(text, {}), letters.place()); };
    for (const char c : command.text) {
      if (static_cast<unsigned char>(c) >= ' ') {
        text += c;
        continue;
      }
      finish();
      if (c == '\r') position_ = line;
      if (c == '\b') position_ = position_ - letters.Pitch();
      // The start of the line goes down as well, so a carriage return leads to the right line
      // whether it comes before or after the line feed.
      if (c == '\n') position_ = position_ - letters.LineDistance(), line = line - letters.LineDistance();
    }
    finish();
    // Only places in the lower left, such as 1 and 11, leave the pen behind the text.
    if (!letters.IsAtStart()) position_ = start;
  }

  // Answers where the next letter stands.
  Vec2 AddLabel(const std::string& text, int place) {
    const std::string shown = ToUtf8(text);
    // In UTF-8 the bytes 10xxxxxx continue a character, so a letter of two bytes counts once.
    const auto count = static_cast<double>(std::ranges::count_if(shown, [](char c) { return (c & 0xc0) != 0x80; }));
    const auto [origin, x, y] = settings_.letters.RoomFor(count, position_, place);
    // Tests the middle of the lower edge, so a label is shown whole or not at all.
    const bool is_shown = IsWithin({origin + x * 0.5});  // more or less
    if (is_shown && !Trimmed(shown).empty() && pens_.IsInHand()) {
      points_.Take(20);
      const Vec2 start = axes_.OnSheet(origin);
      // Width and height are differences of points on the sheet: they follow the turn, while the
      // shift that comes with it cancels out.
      sheet_.AddText(shown, start, axes_.OnSheet(origin + x) - start, axes_.OnSheet(origin + y) - start,
                     pens_.InkOf({}));
    }
    return position_ + settings_.letters.Pitch() * count;
  }

  // --- ticks on axes

  void SetTickLength(const Command& command) {
    // The first length is for the positive side, the second for the negative. A single number
    // leaves the negative side without a tick.
    settings_.ticks = {command.Number(0, 0.5), command.Number(1, command.numbers.empty() ? 0.5 : 0)};
  }
  // With a window 7200 high way is 72 units long, and lengths of 0.5 reach 36 units up and 36
  // down.
  void DrawTickOnX(const Command&) { DrawTick({0, std::abs(axes_.Window().y) / 100}); }
  void DrawTickOnY(const Command&) { DrawTick({std::abs(axes_.Window().x) / 100, 0}); }
  void DrawTick(Vec2 way) { DrawOutline({position_ + way * settings_.ticks.x, position_ - way * settings_.ticks.y}); }

  // What commands change until the defaults are set again.
  struct Settings {
    bool is_relative = false;
    std::vector<double> dashes;  // of lines, in millimetres
    bool has_only_ends = false;  // which are dots
    double pattern_length = 4;
    Fillings fillings;
    Letters letters;
    Vec2 ticks{0.5, 0.5};
    std::string symbol;  // at each point
    std::optional<Window> window;
  };
  // A view that commands point into as well, so the text must outlive the plotter.
  const std::string_view content_;
  Quota& points_;  // of points that the file doesn't spell out
  Ref<DrawingModel> drawing_ = Make<DrawingModel>();
  SheetMaker sheet_;
  Axes axes_;
  Pens pens_;
  Settings settings_;
  // Kept apart from the settings, so that new defaults don't undo the user's types.
  std::vector<std::vector<double>> line_types_ = UsualLineTypes();
  Vec2 position_;
  bool is_down_ = false;
  // In plotter units; empty while no line is under way.
  Outline line_;
  std::optional<DrawnArea> polygon_;  // that is being described
  DrawnArea area_;                    // the last one
  size_t replaced_ = 0;
};

// Where a method has two overloads, the type Action picks the one that takes nothing but a
// Command.
const std::unordered_map<std::string_view, Plotter::Action> Plotter::kActions = {
    {"AA", &Plotter::DrawArcTo},
    {"AR", &Plotter::DrawArcBy},
    {"AT", &Plotter::DrawArcThrough},
    {"BR", &Plotter::DrawBezierBy},
    {"BZ", &Plotter::DrawBezier},
    {"CI", &Plotter::DrawCircle},
    {"CP", &Plotter::MoveByLetters},
    {"CR", &Plotter::SetColorRange},
    {"DF", &Plotter::SetDefaults},
    {"DI", &Plotter::SetTextDirection},
    {"DR", &Plotter::SetTextDirectionInPercent},
    {"EA", &Plotter::DrawRectangle},
    {"EP", &Plotter::DrawPolygon},
    {"ER", &Plotter::DrawRectangleBy},
    {"ES", &Plotter::SetExtraSpace},
    {"EW", &Plotter::DrawWedge},
    {"FP", &Plotter::FillPolygon},
    {"FT", &Plotter::SelectFilling},
    {"IN", &Plotter::Initialize},
    {"IP", &Plotter::SetCorners},
    {"IR", &Plotter::SetCornersInPercent},
    {"IW", &Plotter::SetWindow},
    {"LB", &Plotter::DrawLabel},
    {"LO", &Plotter::SetTextPlace},
    {"LT", &Plotter::SetLineType},
    {"NP", &Plotter::SetPenCount},
    {"PA", &Plotter::MoveToPoints},
    {"PC", &Plotter::SetPenColor},
    {"PD", &Plotter::LowerPen},
    {"PE", &Plotter::DrawPackedLines},
    {"PG", &Plotter::FinishSheet},
    {"PM", &Plotter::SetPolygonMode},
    {"PR", &Plotter::MoveOnBy},
    {"PS", &Plotter::SetPage},
    {"PU", &Plotter::LiftPen},
    {"PW", &Plotter::SetPenWidth},
    {"RA", &Plotter::FillRectangle},
    {"RF", &Plotter::DefineDots},
    {"RO", &Plotter::Turn},
    {"RR", &Plotter::FillRectangleBy},
    {"RT", &Plotter::DrawArcThroughBy},
    {"SC", &Plotter::SetScale},
    {"SI", &Plotter::SetTextSize},
    {"SL", &Plotter::SetTextSlant},
    {"SM", &Plotter::SetSymbol},
    {"SP", &Plotter::SelectPen},
    {"SR", &Plotter::SetTextSizeInPercent},
    {"TL", &Plotter::SetTickLength},
    {"UL", &Plotter::SetUserLine},
    {"WG", &Plotter::FillWedge},
    {"WU", &Plotter::SetWidthUnit},
    {"XT", &Plotter::DrawTickOnX},
    {"YT", &Plotter::DrawTickOnY},
};

// Packed lines have bytes that are no text. A program that stored them as text in UTF-8 has made two of each.
std::string BytesOf(std::string content) {
  if (std::ranges::all_of(content, [](char c) { return c >= 0; })) return content;
  const std::optional<std::u16string> text = Utf8ToUtf16(content);
  // Content that isn't UTF-8, or has characters that no single byte could have become, stays as it
  // is. Otherwise the two bytes C3 93, for example, become D3 again.
  if (!text || std::ranges::any_of(*text, [](char16_t c) { return c > 0xff; })) return content;
  return {text->begin(), text->end()};
}

std::string_view WithoutBlanks(std::string_view text) {
  // Semicolons and label ends are skipped too, as they can stand between commands.
  return text.substr(std::min(text.find_first_not_of(" \r\n\t;\3"), text.size()));
}

bool BeginsWithCommand(std::string_view text) {
  constexpr std::string_view kFirst =
      "IN DF SP PU PD PA PR IP SC BP RO PS OP CT VS PT IW DT CO SI LT PW PM EC NP LB TR PG";
  // The list has blanks between its names, so without the first tests a blank and a letter could
  // match in it.
  return text.size() >= 2 && text[0] != ' ' && text[1] != ' ' && kFirst.find(text.substr(0, 2)) != kFirst.npos;
}

}  // namespace
}  // namespace hpgl

// Nothing but its first commands marks such a file.
bool MayBeHpgl(const Source& source) {
  const std::string_view head = hpgl::WithoutBlanks(source.Head());
  // A small letter behind the first two suggests an ordinary word.
  return head.starts_with('\33') || (hpgl::BeginsWithCommand(head) && (head.size() == 2 || head[2] < 'a'));
}

bool IsHpgl(const Source& source) {
  constexpr int kEnough = 4;  // no other text begins with so many
  std::string_view rest = hpgl::WithoutBlanks(source.Head());
  // IN;SP1;PU0,0;PD100,0; passes. A file that begins with an escape fails here, and only MayBeHpgl
  // accepts it.
  for (int i = 0; i < kEnough; ++i) {
    if (!hpgl::BeginsWithCommand(rest)) return false;
    rest.remove_prefix(2);
    rest.remove_prefix(std::min(rest.find_first_not_of("0123456789+-.,"), rest.size()));
    if (!rest.starts_with(';')) return false;
    rest = hpgl::WithoutBlanks(rest);
  }
  return true;
}

void ReadHpgl(const Source& source, const LoadOptions& options, ModelFile& model) {
  // The plotter holds a view of this string, so it has to live until Draw returns.
  const std::string content = hpgl::BytesOf(std::string(source.Content()));
  Ref<DrawingModel> drawing = hpgl::Plotter(content, source.budget().corners).Draw();
  // A plot that draws nothing counts as a failure, not as an empty model.
  if (!drawing) throw ReadFailure{};
  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  root->part = Make<PartDefinition>();
  root->part->drawings.push_back(std::move(drawing));
  // Comes after the drawing is in the part, since it gets no more than the root. It shares its
  // quota with the plotter.
  ShowDrawingsInSpace(*root, *options.mesh, source.budget().corners);
  // OnSheet has already brought the points to millimetres.
  model.unit = 1;
  model.unit_from_cad = true;
  model.roots.push_back(std::move(root));
}

}  // namespace kvn::kernel
