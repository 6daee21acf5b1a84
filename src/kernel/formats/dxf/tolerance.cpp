#include "kernel/formats/dxf/tolerance.h"

#include "kernel/formats/dxf/curves.h"
#include "kernel/formats/dxf/paragraph.h"
#include "kernel/formats/shared/annotation_sketch.h"
#include "kernel/graphics/tables.h"
#include "kernel/tessellation/tessellation.h"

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

}  // namespace

Ref<Markup> ToleranceOf(const Record& record, const File& file, double height, const Look& look, Box& box) {
  const std::vector<Row> rows = RowsOf(file.TextOf(record.Text(1)));
  if (rows.empty()) return nullptr;
  const Vec3 z = AxesOf(record).Z();
  Vec3 x = Normalized(record.Point(11));
  if (x == Vec3()) x = AxesOf(record).x;
  AnnotationSketch sketch{.kind = AnnotationKind::ToleranceFrame, .plane = Placement{record.Point(10), x, Cross(z, x)}};
  if (const Color* const color = Tables().ColorAt(look.color)) sketch.color = *color;
  const double row_height = 2 * height;
  Placement corner = *sketch.plane;  // the first row has the middle of its left edge there
  corner.origin = corner.origin - corner.y * (row_height / 2);
  std::string label;
  for (const Row& row : rows) {
    sketch.AddFrame(row, corner, height, row_height);
    corner.origin = corner.origin - corner.y * row_height;
    label += (label.empty() ? "" : "\n") + Joined(row);
  }
  box.Extend(sketch.Room());
  sketch.name = label;
  const Ref<Markup> markup = MakeMarkup(sketch, {});
  if (markup->tessellation) markup->tessellation->label = label;
  look.ApplyTo(*markup);
  return markup;
}

}  // namespace kvn::kernel::dxf
