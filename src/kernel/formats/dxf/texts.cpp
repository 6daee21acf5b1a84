#include "kernel/formats/dxf/texts.h"

#include <algorithm>
#include <numbers>

#include "base/text.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/formats/dxf/curves.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel::dxf {
namespace {

constexpr double kDegree = std::numbers::pi / 180;

// Of a text one unit high.
double WidthOf(std::string_view text, const fonts::Font& font) {
  const fonts::TextShape shape = fonts::ShapeOf(text, font, 1);
  return shape.height > 0 ? shape.width / shape.height : 0;
}

// A paragraph without the codes that format it: \P begins a line, \S stacks, \~ is a blank, a letter and a value up to
// a semicolon change font, height, colour and the like.
std::string PlainText(std::string_view raw) {
  std::string text;
  for (size_t i = 0; i < raw.size(); ++i) {
    const char c = raw[i];
    if (c == '{' || c == '}') continue;
    if (c == '^' && i + 1 < raw.size()) {  // a control character
      if (raw[++i] == 'J') text += '\n';
      else if (raw[i] == 'I') text += ' ';
      continue;
    }
    if (c != '\\' || i + 1 == raw.size()) {
      text += c;
      continue;
    }
    const char code = raw[++i];
    const size_t end = std::min(raw.find(';', i), raw.size());
    if (code == 'P' || code == 'X') text += '\n';
    else if (code == '~') text += ' ';
    else if (code == '\\' || code == '{' || code == '}') text += code;
    else if (code == 'S') {
      for (const char part : raw.substr(i + 1, end - i - 1)) text += part == '^' || part == '#' ? '/' : part;
      i = end;
    } else if (std::string_view("ACcfFHTQWp").find(code) != std::string_view::npos) {
      i = end;
    }  // the others switch lines above, through and below the text
  }
  return text;
}

}  // namespace

// Where a text stands, and its lines one below the other.
struct Texts::Shape {
  Vec3 origin, x{1, 0, 0}, y{0, 1, 0};  // the axes give the height and, with it, the width
  std::vector<Line> lines;
  Vec2 anchor;         // of the text's box, in heights: what lies at the origin
  double spacing = 0;  // of lines
  double align = 0;    // of lines: 0 left to 1 right
};

Texts::Texts(const File& file) : file_(file) {
  for (const Record& record : file.tables) {
    if (record.type != "STYLE") continue;
    fonts::Font font;
    const std::string_view name = record.Text(1000).empty() ? record.Text(3) : record.Text(1000);
    font.family = file.TextOf(name.substr(0, name.rfind('.')));
    fonts_.try_emplace(UpperCase(record.Text(2)), std::move(font));
  }
}

const fonts::Font& Texts::FontOf(const Record& record) const {
  static const fonts::Font kNone;
  const std::string_view style = record.Text(7);
  const auto found = fonts_.find(style.empty() ? "STANDARD" : UpperCase(style));
  return found == fonts_.end() ? kNone : found->second;
}

Texts::Shape Texts::LineOf(const Record& record) const {
  enum Across { Left, Center, Right, Aligned, Middle, Fit };
  enum Up { Baseline, Bottom, Halfway, Top };
  const int across = record.Integer(72), up = record.Integer(record.type == "TEXT" ? 73 : 74);
  const Placement axes = AxesOf(record);
  const std::string text = file_.TextOf(record.Text(1));
  const double width = WidthOf(text, FontOf(record));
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
  shape.lines = {{text, width}};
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
  shape.lines = Wrapped(PlainText(file_.TextOf(raw)), FontOf(record), record.Number(41) / height);

  const Placement axes = AxesOf(record);
  const double angle = record.Number(50) * kDegree;
  Vec3 x = Normalized(record.Point(11));
  if (x == Vec3()) x = axes.x * std::cos(angle) + axes.y * std::sin(angle);
  shape.origin = record.Point(10);
  shape.x = x * height, shape.y = Cross(axes.Z(), x) * height;

  // Nine places in three rows, from the upper left one.
  const int place = std::clamp(record.Integer(71, 1), 1, 9) - 1;
  shape.spacing = 5 / 3.0 * record.Number(44, 1);
  shape.align = place % 3 / 2.0;
  double width = 0;
  for (const Line& line : shape.lines) width = std::max(width, line.width);
  const double depth = shape.spacing * (static_cast<double>(shape.lines.size()) - 1);  // of the last line
  shape.anchor = {shape.align * width, 1 - place / 3 / 2.0 * (1 + depth)};
  return shape;
}

std::vector<Texts::Line> Texts::Wrapped(const std::string& text, const fonts::Font& font, double width) const {
  std::vector<Line> lines;
  for (size_t at = 0; at <= text.size();) {
    const size_t end = std::min(text.find('\n', at), text.size());
    const std::string paragraph = text.substr(at, end - at);
    at = end + 1;
    Line line{paragraph, WidthOf(paragraph, font)};
    if (width > 0 && line.width > width * 1.01) {
      const double blank = WidthOf("n n", font) - WidthOf("nn", font);
      line = {};
      for (size_t from = 0; from < paragraph.size();) {
        const size_t to = std::min(paragraph.find(' ', from), paragraph.size());
        const std::string word = paragraph.substr(from, to - from);
        const double word_width = WidthOf(word, font);
        if (!line.text.empty() && line.width + blank + word_width > width * 1.01)
          lines.push_back(std::exchange(line, {}));
        if (!line.text.empty()) line.text += ' ', line.width += blank;
        line.text += word, line.width += word_width;
        from = to + 1;
      }
    }
    lines.push_back(std::move(line));
  }
  return lines;
}

Ref<TextMarkup> Texts::MarkupOf(const Record& record, const Look& look, Box* box) const {
  const Shape shape = record.type == "MTEXT" ? ParagraphOf(record) : LineOf(record);
  auto markup = Make<TextMarkup>();
  auto drawing = Make<TessellationMarkup>();
  MarkupWriter writer(*drawing);
  writer.SetColor(look.color);
  writer.SetFont(KeyOf(FontOf(record)));
  double widest = 0;
  for (const Line& line : shape.lines) widest = std::max(widest, line.width);
  for (size_t i = 0; i < shape.lines.size(); ++i) {
    const auto& [text, width] = shape.lines[i];
    if (!markup->texts.empty()) drawing->label += '\n';
    drawing->label += text;
    markup->texts.push_back(text);
    if (Trimmed(text).empty()) continue;
    const double right = shape.align * (widest - width) - shape.anchor.x;
    const double up = -shape.spacing * static_cast<double>(i) - shape.anchor.y;
    const Vec3 origin = shape.origin + shape.x * right + shape.y * up, z = Cross(shape.x, shape.y);
    writer.BeginMatrix(Matrix4x4({shape.x.x, shape.x.y, shape.x.z, 0, shape.y.x, shape.y.y, shape.y.z, 0, z.x, z.y, z.z,
                                  0, origin.x, origin.y, origin.z, 1}));
    writer.AddText(text, width, 1);
    writer.EndMatrix();
    for (const Vec3& corner : {Vec3(), shape.x * width, shape.y, shape.x * width + shape.y})
      if (box) box->Extend(origin + corner);
  }
  if (Trimmed(drawing->label).empty()) return nullptr;
  markup->set_name(drawing->label);
  markup->tessellation = std::move(drawing);
  look.ApplyTo(*markup);
  return markup;
}

}  // namespace kvn::kernel::dxf
