#include "kernel/formats/dxf/texts.h"

#include <algorithm>

#include "base/angles.h"
#include "base/text.h"
#include "kernel/formats/dxf/curves.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel::dxf {

// Where a text stands, and its lines one below the other.
struct Texts::Shape {
  Vec3 origin, x{1, 0, 0}, y{0, 1, 0};  // the axes give the height and, with it, the width
  std::vector<TextLine> lines;
  Vec2 anchor;         // of the text's box, in heights: what lies at the origin
  double spacing = 0;  // of lines
  double align = 0;    // of lines: 0 left to 1 right
};

Texts::Texts(const File& file) : file_(file) {
  for (const Record& record : file.tables) {
    if (record.type != "STYLE") continue;
    Style style;
    std::string_view name;  // that of a font with outlines stands behind the style, among what others attach
    for (const Group& group : record.groups)
      if (group.code == 1000 && name.empty() && group.text != "AnnotativeData") name = group.text;
    if (name.empty()) name = record.Text(3);
    style.font.family = file.TextOf(name.substr(0, name.rfind('.')));
    if (const double stretch = record.Number(41); stretch > 0) style.stretch = stretch;
    styles_.try_emplace(UpperCase(record.Text(2)), std::move(style));
  }
}

const Texts::Style& Texts::StyleOf(const Record& record) const {
  static const Style kNone;
  const std::string_view name = record.Text(7);
  const auto found = styles_.find(name.empty() ? "STANDARD" : UpperCase(name));
  return found == styles_.end() ? kNone : found->second;
}

Texts::Shape Texts::LineOf(const Record& record) const {
  enum Across { Left, Center, Right, Aligned, Middle, Fit };
  enum Up { Baseline, Bottom, Halfway, Top };
  const int across = record.Integer(72), up = record.Integer(record.type == "TEXT" ? 73 : 74);
  const Placement axes = AxesOf(record);
  TextLine line;
  line.Add(PieceOf(file_.TextOf(record.Text(1)), std::make_shared<TextFormat>(TextFormat{StyleOf(record).font})));
  const double width = line.width;
  double height = record.Number(40, 1), stretch = record.Number(41, 1);
  double angle = record.Number(50) * kDegree;

  const Vec3 first = record.Point(10), second = record.Point(11, first);
  Vec3 origin = (across || up) && record.Has(11) ? second : first;
  if ((across == Aligned || across == Fit) && record.Has(11) && width > 0) {  // from one point to the other
    const Vec3 way = second - first;
    const double length = std::hypot(way.x, way.y);
    if (across == Aligned) height = length / (width * stretch);
    else stretch = length / (width * height);
    origin = first, angle = std::atan2(way.y, way.x);
  }

  Shape shape;
  const Vec3 x = axes.x * std::cos(angle) + axes.y * std::sin(angle);
  const Vec3 y = axes.y * std::cos(angle) - axes.x * std::sin(angle);
  constexpr int kBackwards = 2, kUpsideDown = 4;
  const int turned = record.Integer(71);
  shape.x = x * (height * stretch * (turned & kBackwards ? -1 : 1));
  shape.y = (y + x * std::tan(record.Number(51) * kDegree)) * (height * (turned & kUpsideDown ? -1 : 1));
  shape.origin = axes.x * origin.x + axes.y * origin.y + axes.Z() * origin.z;
  shape.lines = {std::move(line)};
  shape.align = across == Center || across == Middle ? 0.5 : across == Right ? 1 : 0;
  constexpr double kTails = -0.3;  // how far letters reach below the line
  shape.anchor = {shape.align * width, across == Middle || up == Halfway ? 0.5
                                       : up == Top                       ? 1
                                       : up == Bottom                    ? kTails
                                                                         : 0};
  return shape;
}

Texts::Shape Texts::ParagraphOf(const Record& record) const {
  std::string raw;
  for (const Group& group : record.groups)
    if (group.code == 1 || group.code == 3) raw += group.text;
  const double height = record.Number(40, 1);
  Shape shape;
  const auto& [font, stretch] = StyleOf(record);
  shape.lines = LinesOf(PiecesOf(file_.TextOf(raw), font, height), record.Number(41) / (height * stretch));

  const Placement axes = AxesOf(record);
  const double angle = record.Number(50) * kDegree;
  Vec3 x = Normalized(record.Point(11));
  if (x == Vec3()) x = axes.x * std::cos(angle) + axes.y * std::sin(angle);
  shape.origin = record.Point(10);
  shape.x = x * (height * stretch), shape.y = Cross(axes.Z(), x) * height;

  // Nine places in three rows, from the upper left one.
  const int place = std::clamp(record.Integer(71, 1), 1, 9) - 1;
  shape.spacing = 5 / 3.0 * record.Number(44, 1);
  shape.align = place % 3 / 2.0;
  double width = 0, depth = 0;  // of the last line
  for (const TextLine& line : shape.lines) {
    width = std::max(width, line.width);
    if (&line != &shape.lines.front()) depth += shape.spacing * line.Height();
  }
  const double top = shape.lines.front().Height();
  shape.anchor = {shape.align * width, top - place / 3 / 2.0 * (top + depth)};
  return shape;
}

// A paragraph may end with its columns, and an attribute with the paragraph that it has in place of a line.
Texts::Shape Texts::ShapeOf(const Record& record) const {
  constexpr int kWithin = 101;
  const auto within = std::ranges::find(record.groups, kWithin, &Group::code);
  if (record.type == "MTEXT") return ParagraphOf({record.type, {record.groups.begin(), within}});
  return within == record.groups.end() ? LineOf(record) : ParagraphOf({"MTEXT", {within, record.groups.end()}});
}

Ref<TextMarkup> Texts::MarkupOf(const Record& record, const Look& look, Box* box) const {
  const Shape shape = ShapeOf(record);
  auto markup = Make<TextMarkup>();
  auto drawing = Make<TessellationMarkup>();
  MarkupWriter writer(*drawing);
  double widest = 0, up = -shape.anchor.y;
  for (const TextLine& line : shape.lines) widest = std::max(widest, line.width);
  for (const TextLine& line : shape.lines) {
    if (!markup->texts.empty()) drawing->label += '\n', up -= shape.spacing * line.Height();
    markup->texts.push_back(line.Text());
    drawing->label += markup->texts.back();
    double right = shape.align * (widest - line.width) - shape.anchor.x;
    for (const auto& [text, format, width] : line.pieces) {
      const Vec3 origin = shape.origin + shape.x * right + shape.y * up;
      right += width;
      if (Trimmed(text).empty()) continue;
      const Vec3 y = shape.y * format->height;
      writer.SetColor(format->color == kNoIndex ? look.color : format->color);
      writer.SetFont(KeyOf(format->font));
      writer.AddTextAt(text, width / format->height, origin, shape.x * format->height, y);
      for (const Vec3& corner : {Vec3(), shape.x * width, y, shape.x * width + y})
        if (box) box->Extend(origin + corner);
    }
  }
  if (Trimmed(drawing->label).empty()) return nullptr;
  markup->set_name(drawing->label);
  markup->tessellation = std::move(drawing);
  look.ApplyTo(*markup);
  return markup;
}

}  // namespace kvn::kernel::dxf
