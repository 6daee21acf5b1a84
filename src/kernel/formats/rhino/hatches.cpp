/*
 * Reads hatch patterns and draws the hatches that use them. ReadHatchPattern returns the families
 * of lines under the number of the pattern, which the file keeps in a map. AddHatch looks the
 * number up there, so the patterns have to be read before. It fits the lines to the scale, angle
 * and origin of the hatch, fills the flat borders with them and places the result in space.
 */
#include "kernel/formats/rhino/hatches.h"

#include <cmath>

#include "kernel/drawing/block.h"
#include "kernel/formats/rhino/curves.h"
#include "kernel/formats/rhino/table_entries.h"
#include "kernel/formats/shared/drawings_in_space.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::rhino {
namespace {

constexpr int kLines = 1;  // a kind of patterns

Vec2 FlatPoint(Chunk& data) {
  const double x = data.Number();
  return {x, data.Number()};
}

Vec2 Turned(Vec2 v, double angle) {
  const double cos = std::cos(angle), sin = std::sin(angle);
  return {v.x * cos - v.y * sin, v.x * sin + v.y * cos};
}

LineFamily ReadLines(Chunk& data) {
  LineFamily lines;
  const double angle = data.Number();
  lines.direction = Turned({1, 0}, angle);
  lines.start = FlatPoint(data);
  // With a quarter turn as angle, a stored (0, 1) becomes (-1, 0) in the axes of the pattern.
  lines.offset = Turned(FlatPoint(data), angle);  // given along the lines and across
  lines.dashes = data.List<double>();
  return lines;
}

uint32_t PatternOf(const std::vector<LineFamily>& families, Vec2 origin, double scale, double angle, uint32_t color) {
  if (families.empty()) {
    auto solid = Make<SolidPattern>();
    solid->color = color;
    return Tables().fill_patterns.Add(solid);
  }
  auto hatching = Make<HatchingPattern>();
  Style style;
  style.color = color;
  // Each family is copied, since other hatches may use the same pattern with another scale or
  // angle.
  for (LineFamily lines : families) {
    // Turned and scaled about the pattern's own zero, then moved: (1, 0) with a quarter turn,
    // scale 2 and origin (5, 5) becomes (5, 7).
    lines.start = origin + Turned(lines.start, angle) * scale;
    lines.direction = Turned(lines.direction, angle);
    lines.offset = Turned(lines.offset, angle) * scale;
    for (double& dash : lines.dashes) dash *= scale;
    AddLines(std::move(lines), style, origin, *hatching);
  }
  return Tables().fill_patterns.Add(hatching);
}

}  // namespace

std::pair<int, std::vector<LineFamily>> ReadHatchPattern(Chunk& data) {
  std::pair<int, std::vector<LineFamily>> entry;
  auto& [index, lines] = entry;
  // From format 60 on, the pattern and each of its lines stand in chunks of their own; before
  // that, the fields follow each other directly in the record.
  if (data.release().format >= 60) {
    Version version;
    Chunk pattern = data.Next(version);
    index = ReadHead(pattern).index;
    const int kind = pattern.Whole();
    pattern.Text();
    // Other kinds keep their number but get no lines, which PatternOf later takes for a solid
    // fill.
    if (kind != kLines) return entry;
    Chunk list = pattern.Next();
    for (size_t count = list.Count(8); count > 0; --count) {
      Chunk line = list.Next(version);
      lines.push_back(ReadLines(line));
    }
  } else {
    data.ReadVersion();
    index = data.Whole();
    const int kind = data.Whole();
    data.Text(), data.Text();
    if (kind != kLines) return entry;
    for (size_t count = data.Count(8); count > 0; --count) {
      data.ReadVersion();
      lines.push_back(ReadLines(data));
    }
  }
  return entry;
}

void AddHatch(Chunk& data, const File& file, uint32_t color, const MeshParameters& parameters, PartDefinition& part,
              Quota& corners) {
  const Version version = data.ReadVersion();
  const Placement plane = data.Plane();
  const double scale = data.Number(), angle = data.Number();
  const int index = data.Whole();
  auto area = Make<FilledArea>();
  for (size_t count = data.Count(8); count > 0; --count) {
    data.ReadVersion();
    data.Pass(4);  // whether it lies within another, as one sees
    Record border = ReadRecord(data);
    // Borders without length give null and are left out; the hatch fails below if none remains.
    if (const Ref<Curve> curve = ToModel(ReadCurve(border))) area->boundaries.push_back(Flattened(*curve));
  }
  if (area->boundaries.empty()) throw Unreadable{"a hatch without borders"};
  const Vec2 origin = version.minor >= 2 ? FlatPoint(data) : Vec2();
  const auto pattern = file.hatch_patterns.find(index);
  // An unknown pattern number gives no families and thus a solid fill. A scale that isn't positive
  // is replaced by 1, as it would collapse or mirror the lines.
  area->pattern = PatternOf(pattern == file.hatch_patterns.end() ? std::vector<LineFamily>() : pattern->second, origin,
                            scale > 0 ? scale : 1, angle, color);
  auto block = Make<DrawingBlock>();
  block->entities.push_back(area);
  // The block is flat; the matrix of the plane carries it to its place in space.
  if (!AddInSpace(*block, Matrix4x4(plane), parameters, part, corners)) throw Unreadable{"a hatch with too many lines"};
}

}  // namespace kvn::kernel::rhino
