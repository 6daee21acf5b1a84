#include "kernel/formats/dxf/tolerance.h"

#include "kernel/fonts/text_shape.h"
#include "kernel/formats/dxf/curves.h"
#include "kernel/formats/dxf/paragraph.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel::dxf {
namespace {

using Row = std::vector<std::string>;  // a text for each cell

// "{\Fgdt;j}%%v{\Fgdt;n}0.1%%vA%%v%%v^J..."
std::vector<Row> RowsOf(std::string text) {
  for (size_t at = 0; (at = text.find("^J", at)) != text.npos;) text.replace(at, 2, "\n");
  std::vector<Row> rows;
  for (size_t at = 0; at <= text.size();) {
    constexpr std::string_view kEdge = "%%v";
    const size_t end = std::min(text.find('\n', at), text.size());
    Row& row = rows.emplace_back();
    for (std::string_view rest = std::string_view(text).substr(at, end - at); !rest.empty();) {
      const std::string_view cell = rest.substr(0, rest.find(kEdge));
      row.push_back(LinesOf(PiecesOf(cell, {}, 1), 0).front().Text());
      rest.remove_prefix(std::min(cell.size() + kEdge.size(), rest.size()));
    }
    std::erase(row, "");
    at = end + 1;
  }
  std::erase(rows, Row());
  return rows;
}

// Lengths are in heights of the letters; the frame begins in the middle of its left edge.
class Drawer {
 public:
  Drawer(TessellationMarkup& drawing, const Placement& plane, double height, const Look& look, Box& box)
      : writer_(drawing), plane_(plane), height_(height), box_(box) {
    writer_.SetColor(look.color);
    writer_.SetFont(KeyOf(font_));
  }

  void Draw(const Row& row) {
    double x = 0;
    for (const std::string& cell : row) {
      const double start = x;
      x += kMargin;
      for (const std::string& piece : SignsAndTextsIn(cell)) x += Draw(piece, x);
      x += kMargin;
      const double top = y_ + kRow / 2, bottom = y_ - kRow / 2;
      Line({{start, bottom}, {x, bottom}, {x, top}, {start, top}, {start, bottom}});
    }
    y_ -= kRow;
  }

 private:
  static constexpr double kMargin = 0.5, kRow = 2;

  Vec3 InSpace(Vec2 p) const { return plane_.origin + plane_.x * (p.x * height_) + plane_.y * (p.y * height_); }
  void Line(const std::vector<Vec2>& line) {
    std::vector<Vec3> points;
    for (const Vec2 point : line) points.push_back(InSpace(point)), box_.Extend(points.back());
    writer_.AddShape(Drawing::Polyline, points);
  }

  // Answers how much room it takes.
  double Draw(const std::string& piece, double x) {
    constexpr double kSign = 1.3;
    const auto strokes = StrokesOf(piece);
    for (std::vector<Vec2> stroke : strokes) {
      for (Vec2& point : stroke) point = Vec2{x, y_ - kSign / 2} + point * kSign;
      Line(stroke);
    }
    if (!strokes.empty()) return kSign;
    const double width = WidthOf(piece, font_);
    writer_.AddTextAt(piece, width, InSpace({x, y_ - 0.5}), plane_.x * height_, plane_.y * height_);
    return width;
  }

  const fonts::Font font_;
  MarkupWriter writer_;
  const Placement& plane_;
  const double height_;
  Box& box_;
  double y_ = 0;  // of the row
};

}  // namespace

Ref<GdtMarkup> ToleranceOf(const Record& record, const File& file, double height, const Look& look, Box& box) {
  const std::vector<Row> rows = RowsOf(file.TextOf(record.Text(1)));
  if (rows.empty()) return nullptr;
  const Vec3 z = AxesOf(record).Z();
  Vec3 x = Normalized(record.Point(11));
  if (x == Vec3()) x = AxesOf(record).x;
  auto markup = Make<GdtMarkup>();
  markup->reading = Placement{record.Point(10), x, Cross(z, x)};
  markup->tessellation = Make<TessellationMarkup>();
  std::string& label = markup->tessellation->label;
  Drawer drawer(*markup->tessellation, *markup->reading, height, look, box);
  std::vector<std::string> pieces;
  for (const Row& row : rows) {
    drawer.Draw(row);
    if (!label.empty()) label += '\n';
    for (const std::string& cell : row) {
      label += (&cell == &row.front() ? "" : " ") + cell;
      for (std::string& piece : SignsAndTextsIn(cell)) pieces.push_back(std::move(piece));
    }
  }
  if (Ref<FeatureControlFrame> frame = FrameOf(pieces)) markup->tolerances.push_back(std::move(frame));
  else markup->texts[0] = label;
  markup->set_name(label);
  look.ApplyTo(*markup);
  return markup;
}

}  // namespace kvn::kernel::dxf
