/*
 * Builds drawing sheets from lines, curves, filled areas and texts. What is added goes into the
 * current block, with a style and layer made from its ink, and stretches one box shared by the
 * blocks of a sheet. Opening a block puts the current one on a stack, and closing it hangs the
 * inner block into the outer one, so the two calls must pair up before Finish. Finish takes
 * position and size from the box and starts a new block and box, while the cache of fill patterns
 * lives on for the next sheet.
 */
#include "kernel/formats/shared/sheet_maker.h"

#include <algorithm>
#include <cmath>

#include "kernel/fonts/text_shape.h"
#include "kernel/graphics/pattern.h"
#include "kernel/graphics/tables.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel {
namespace {

Ref<Curve> MakeLine(const SheetMaker::Outline& points) {
  auto line = Make<CurvePolyline>();
  for (const Vec2 point : points) line->points.push_back({point.x, point.y, 0});
  line->is_2d = true;
  line->TrimToDefinition();
  return line;
}

// Polylines give their own points; other curves are approximated by 65 points at equal steps of
// the parameter, both ends included.
std::vector<Vec2> SamplesOf(const Curve& curve) {
  std::vector<Vec2> samples;
  const auto add = [&](Vec3 point) { samples.push_back({point.x, point.y}); };
  if (const auto* line = As<CurvePolyline>(&curve)) {
    std::ranges::for_each(line->points, add);
    return samples;
  }
  constexpr int kPieces = 64;
  const auto [start, end] = curve.interval();
  for (int i = 0; i <= kPieces; ++i) add(curve.Point(start + (end - start) * i / kPieces));
  return samples;
}

uint16_t StyleOf(const SheetMaker::Ink& ink) {
  Style style;
  style.color = Tables().AddColor(ink.color);
  style.width = static_cast<float>(ink.width);
  // Without dashes the style keeps its default pattern. The flag turns round here: dashes that
  // keep their size on the screen have no real length.
  if (!ink.dashes.empty())
    style.pattern = Tables().AddLinePattern(
        {.lengths = {ink.dashes.begin(), ink.dashes.end()}, .phase = 0, .real_length = !ink.dashes_keep_size});
  return Tables().AddStyle(style);
}

void SetLook(GraphicEntity& entity, const SheetMaker::Ink& ink) {
  Graphics& graphics = entity.EditGraphics();
  graphics.style = StyleOf(ink);
  graphics.layer = ink.layer;
}

}  // namespace

void SheetMaker::Add(Ref<DrawingEntity> entity, const Ink& ink) {
  SetLook(*entity, ink);
  block_->entities.push_back(std::move(entity));
}

void SheetMaker::AddLine(const Outline& line, const Ink& ink) {
  // For an empty line the test is never run, so line[0] isn't touched, and the next line returns.
  // Points that are all equal fall through to the dot.
  if (std::ranges::any_of(line, [&](Vec2 point) { return point != line[0]; })) return AddCurve(MakeLine(line), ink);
  if (line.empty()) return;
  auto dot = Make<DrawingVertices>();
  dot->points = {line[0]};
  // Add doesn't stretch the box, so whoever calls it has to do that first.
  box_.Extend(Vec3{line[0].x, line[0].y, 0});
  Add(dot, ink);
}

void SheetMaker::AddCurve(Ref<Curve> curve, const Ink& ink) {
  Extend(*curve);
  Add(Make<DrawingCurve>(std::move(curve)), ink);
}

void SheetMaker::AddArea(std::span<const Outline> outlines, const Filling& filling, const Ink& ink) {
  std::vector<Ref<Curve>> borders;
  // A copy, since closing the outline may add a point: an open triangle of 3 points becomes 4, the
  // last equal to the first. Outlines of fewer than 3 points are left out, and if none remains no
  // area is made.
  for (Outline outline : outlines) {
    if (outline.size() < 3) continue;
    if (outline.front() != outline.back()) outline.push_back(outline.front());
    borders.push_back(MakeLine(outline));
  }
  if (!borders.empty()) AddArea(std::move(borders), filling, ink);
}

void SheetMaker::AddArea(std::vector<Ref<Curve>> borders, const Filling& filling, const Ink& ink) {
  auto area = Make<FilledArea>();
  // Has to come before the borders are moved into the area.
  for (const Ref<Curve>& border : borders) Extend(*border);
  area->boundaries = std::move(borders);
  area->pattern = PatternOf(filling, ink);
  Add(area, ink);
}

void SheetMaker::Extend(const Curve& curve) {
  for (const Vec2 point : SamplesOf(curve)) box_.Extend(Vec3{point.x, point.y, 0});
}

uint32_t SheetMaker::PatternOf(const Filling& filling, const Ink& ink) {
  const uint16_t style = StyleOf(ink);
  // Inserts a placeholder for a new pair, which both ways out below overwrite with the real index.
  // The style is part of the key because the colour of the ink goes into the pattern.
  const auto [known, is_new] = patterns_.try_emplace({style, filling});
  if (!is_new) return known->second;
  if (filling.kind == Filling::Solid) {
    auto solid = Make<SolidPattern>();
    // Moves each part of the colour towards white: at shade 0.5 a part of 0.2 becomes 1 - 0.5 *
    // 0.8 = 0.6; shade 1 leaves it at 0.2 and shade 0 gives 1.
    const auto shaded = [&](float part) { return 1 - filling.shade * (1 - part); };
    const auto [red, green, blue] = ink.color;
    solid->color = Tables().AddColor({shaded(red), shaded(green), shaded(blue)});
    return known->second = Tables().fill_patterns.Add(solid);
  }
  auto hatching = Make<HatchingPattern>();
  const Vec2 direction{std::cos(filling.angle), std::sin(filling.angle)};
  HatchLines lines{.start = {}, .direction = direction, .offset = static_cast<float>(filling.distance), .style = style};
  hatching->lines.push_back(lines);
  // A quarter turn, so (1, 0) becomes (0, 1). The first lines were copied into the hatching
  // already and keep their direction.
  lines.direction = {-direction.y, direction.x};
  if (filling.kind == Filling::Crossed) hatching->lines.push_back(lines);
  return known->second = Tables().fill_patterns.Add(hatching);
}

void SheetMaker::AddText(const std::string& text, Vec2 origin, Vec2 x, Vec2 y, const Ink& ink) {
  const auto in_space = [](Vec2 v) { return Vec3{v.x, v.y, 0}; };
  const Ref<TextMarkup> markup = MakeText(text, in_space(origin), in_space(x), in_space(y), ink);
  if (!markup) return;
  // The four corners of the parallelogram that x and y span, so that turned or slanted texts count
  // too.
  for (const Vec2 corner : {origin, origin + x, origin + y, origin + x + y}) box_.Extend(in_space(corner));
  block_->markups.emplace_back(markup.get());
}

void SheetMaker::OpenBlock(std::string name) {
  outer_blocks_.push_back(std::exchange(block_, Make<DrawingBlock>()));
  block_->set_name(std::move(name));
}

void SheetMaker::CloseBlock() {
  // Asked before the exchange, as IsEmpty looks at the current block. An empty block is dropped
  // and not hung into the outer one. There must be an open block, else the stack has no last
  // element.
  const bool is_empty = IsEmpty();
  const Ref<DrawingBlock> block = std::exchange(block_, outer_blocks_.back());
  outer_blocks_.pop_back();
  if (!is_empty) block_->blocks.push_back(block);
}

Ref<DrawingSheet> SheetMaker::Finish(std::string name) {
  auto sheet = Make<DrawingSheet>();
  sheet->set_name(std::move(name));
  sheet->corner = {box_.min.x, box_.min.y};
  // A sheet never gets a size of 0: a single level line from (0, 0) to (10, 0) makes one of 10 by
  // 1.
  const auto extent = [](double length) { return length > 0 ? length : 1; };
  sheet->size = {extent(box_.max.x - box_.min.x), extent(box_.max.y - box_.min.y)};
  sheet->blocks.push_back(std::exchange(block_, Make<DrawingBlock>()));
  box_ = {};
  return sheet;
}

Ref<TextMarkup> MakeText(const std::string& text, Vec3 origin, Vec3 x, Vec3 y, const SheetMaker::Ink& ink) {
  const fonts::Font font;
  const double width = fonts::WidthOf(text, font);
  // Written this way round so that a width that is not a number is refused as well.
  if (!(width > 0)) return nullptr;
  auto markup = Make<TextMarkup>();
  auto drawing = Make<TessellationMarkup>();
  MarkupWriter writer(*drawing);
  writer.SetColor(Tables().AddColor(ink.color));
  writer.SetFont(KeyOf(font));
  // The vector x spans the whole text, but the writer gets it for one unit of the font's width:
  // with a width of 5 and an x of length 10 it gets a vector of length 2.
  writer.AddTextAt(text, width, origin, x * (1 / width), y);
  drawing->label = text;
  markup->texts = {text};
  markup->set_name(text);
  markup->tessellation = std::move(drawing);
  SetLook(*markup, ink);
  return markup;
}

}  // namespace kvn::kernel
