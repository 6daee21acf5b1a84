/*
 * Turns the records of a drawing or of a block into a flat picture of entities, markups and
 * inserted blocks. Build picks the records and hands them to Add, which works out the look and
 * branches by type; inserts lead through AddInsert and BlockOf back to Build. All of them add to a
 * FlatBlock: its box grows, is_empty falls once there is something to show, and stands_out rises
 * for what has height or leaves the plane. Finished blocks, solid patterns and pictures are kept
 * for the next use.
 */
#include "kernel/formats/dxf/blocks.h"

#include <algorithm>
#include <numbers>

#include "kernel/formats/dxf/bodies.h"
#include "kernel/formats/dxf/curves.h"
#include "kernel/formats/dxf/dimension.h"
#include "kernel/formats/dxf/faces.h"
#include "kernel/formats/dxf/noted_leader.h"
#include "kernel/formats/dxf/tolerance.h"
#include "kernel/formats/dxf/wide_lines.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/shared/filled_area.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/pattern.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::dxf {
namespace {

// Flat means parallel to the xy plane, at any height. The tolerance grows with the coordinates, as
// rounding does: at a height of 5000 with a diagonal of 100 it is about 5e-6. The box is extended
// whatever the answer is, so callers pass a fresh one.
bool IsFlat(const std::vector<Vec3>& points, Box& box) {
  for (const Vec3& point : points) box.Extend(point);
  return box.max.z - box.min.z <= 1e-9 * (1 + std::max(std::abs(box.max.z), box.Diagonal()));
}

bool IsText(const Record& record) { return record.type == "TEXT" || record.type == "MTEXT" || record.type == "ATTRIB"; }

bool IsFace(const Record& record) {
  constexpr int kMeshes = 16 | 64;
  return record.type == "3DFACE" || record.type == "MESH" ||
         (record.type == "POLYLINE" && record.Integer(70) & kMeshes);
}

// What has no look of its own: the end of a list, viewports, which are read apart, and what is never printed.
bool IsSilent(const Record& record) {
  constexpr std::string_view kSilent[] = {"SEQEND", "VIEWPORT", "ATTDEF", "WIPEOUT"};
  return std::ranges::find(kSilent, record.type) != std::end(kSilent);
}

}  // namespace

FlatBlock BlockBuilder::Build(std::span<const Record> records, Choice choice, const Look& around) {
  FlatBlock result{.block = Make<DrawingBlock>()};
  // What has numbers that make no geometry costs itself.
  const auto unless_damaged = [&](const Record& record, const auto& add) {
    try {
      add();
    } catch (const GeometryError&) {
      content_.LeaveOut(record.type);
    }
  };
  std::vector<const Record*> endless;
  for (const auto& [record, vertices] : content_.InDrawnOrder(records)) {
    // OfModel passes over what is on paper, OfPaper over what isn't, and All equals neither, so it
    // keeps both.
    if (choice == (IsOnPaper(*record) ? OfModel : OfPaper)) continue;
    if (record->type == "RAY" || record->type == "XLINE") endless.push_back(record);
    else unless_damaged(*record, [&] { Add(*record, vertices, around, result); });
  }
  // A copy, so that one endless line doesn't make the next one longer.
  const Box box = result.box;  // they end where all else does
  for (const Record* record : endless) {
    content_.Count();
    unless_damaged(*record, [&] {
      if (const Ref<Curve> line = EndlessLineOf(*record, box))
        AddCurve(*line, content_.looks.Of(*record, around), result);
      else content_.LeaveOut(record->type);
    });
  }
  return result;
}

// The look is part of the key, since records in a block can take theirs from what inserts it. Null
// means that nothing can be inserted here, because the nesting is too deep or the block contains
// itself.
const FlatBlock* BlockBuilder::BlockOf(const Block& block, const Look& around) {
  const Content::Level level(content_);
  if (content_.IsTooDeep()) return nullptr;
  // The entry is made before the block is built: a block inside itself finds it still without a
  // picture and stops there. Build may add further entries meanwhile, so the iterators of blocks_
  // have to survive insertions.
  const auto [found, is_new] = blocks_.try_emplace({&block, around});
  if (!is_new) return found->second.block ? &found->second : nullptr;
  // A block that stands for another drawing shows the model of that file, built by that file's own
  // builder, but it is kept here and named as in this file.
  if (BlockBuilder* const other = OtherAt(block))
    found->second = other->Build(other->content_.file.entities, OfModel, around);
  else found->second = Build(block.records, All, around);
  found->second.block->set_name(content_.file.TextOf(block.name));
  return &found->second;
}

void BlockBuilder::Add(const Record& record, std::span<const Record> vertices, const Look& around, FlatBlock& result) {
  if (IsSilent(record)) return;
  content_.Count();
  const Look look = content_.looks.Of(record, around);
  result.stands_out |= HeightOf(record) != 0;
  if (IsInsert(record)) {
    AddInsert(record, look, result);
  } else if (IsFace(record) || IsBody(record)) {
    // Solid shapes get no picture. They only raise the flag, and they aren't reported as left out.
    result.stands_out = true;
  } else if (IsText(record)) {
    constexpr int kInvisible = 1;
    if (record.type == "ATTRIB" && record.Integer(70) & kInvisible) return;
    const Ref<TextMarkup> markup = content_.texts.MarkupOf(record, look, &result.box);
    if (!markup) return;
    result.block->markups.emplace_back(markup.get());
    result.is_empty = false;
  } else if (record.type == "POINT") {
    auto point = Make<DrawingVertices>();
    const Vec3 position = record.Point(10);
    point->points = {{position.x, position.y}};
    result.box.Extend(position);
    AddEntity(point, look, result);
  } else if (record.type == "HATCH") {
    AddHatch(record, look, result);
  } else if (record.type == "SOLID" || record.type == "TRACE") {
    AddSolid(record, look, result);
  } else if (record.type == "IMAGE") {
    AddPicture(record, look, result);
  } else if (record.type == "MULTILEADER" || record.type == "MLEADER") {
    AddNotedLeader(record, look, result);
  } else if (record.type == "TOLERANCE") {
    constexpr int kHeight = 140;
    const double height = content_.StyledLength(record, kHeight, 0.18);
    const Ref<Markup> markup = ToleranceOf(record, content_.file, height > 0 ? height : 1, look, result.box);
    if (!markup) return;
    result.block->markups.push_back(markup);
    result.is_empty = false;
  } else if (record.type == "MLINE") {
    for (const Ref<Curve>& line : ParallelLinesOf(record)) AddCurve(*line, look, result);
  } else if (const Ref<Curve> curve = CurveOf(record, vertices)) {
    AddCurve(*curve, look, result);
    if (record.type == "LEADER" && record.Integer(71, 1)) AddArrowOf(record, look, result);
    if (look.pattern != kNoIndex) return;  // its gaps tell more than its width
    // The line itself was added above; these areas fill the width along it.
    for (std::vector<Vec3>& area : AreasAlong(record, vertices))
      if (Ref<Curve> border = MakePolyline(std::move(area), true))
        AddArea({std::move(border)}, FillMode::EvenOdd, SolidOf(look.color), look, result);
  } else {
    // Also reached when CurveOf can make nothing of a record.
    content_.LeaveOut(record.type);
  }
}

template <class T>
void BlockBuilder::AddEntity(Ref<T> entity, const Look& look, FlatBlock& result) {
  look.ApplyTo(*entity);
  result.block->entities.push_back(std::move(entity));
  result.is_empty = false;
}

void BlockBuilder::AddCurve(const Curve& curve, const Look& look, FlatBlock& result) {
  Box box;
  // A curve that leaves the plane is dropped rather than pressed flat, and the box of the result
  // stays as it was.
  if (!IsFlat(SamplesOf(curve), box)) {
    result.stands_out = true;
    return;
  }
  result.box.Extend(box);
  AddEntity(Make<DrawingCurve>(Flattened(curve)), look, result);
}

void BlockBuilder::AddInsert(const Record& record, const Look& look, FlatBlock& result,
                             std::span<const std::vector<Group>> texts) {
  const Block* const block = content_.BlockOf(record);
  const FlatBlock* const shown = block ? BlockOf(*block, look) : nullptr;
  if (!shown && !look.shown) return;  // a constraint, which has no picture
  if (!shown) return content_.LeaveOut(record.type);
  result.stands_out |= shown->stands_out;
  if (shown->is_empty) return;
  if (const std::optional<double> measured = MeasuredBy(record))
    for (const auto& markup : shown->block->markups)
      if (auto* text = As<TextMarkup>(markup.get())) text->value = *measured;
  // One record can give several placements, and each counts. They share the same block, so its
  // contents exist once and only the wrapper with the coordinate system is new.
  for (const Matrix4x4& placement : PlacementsOf(record, *block)) {
    content_.Count();
    auto insert = Make<DrawingBlock>();
    insert->set_name(shown->block->name());
    insert->blocks.push_back(shown->block);
    for (const std::vector<Group>& text : texts)
      if (const Ref<TextMarkup> markup = content_.texts.MarkupOf({"ATTRIB", text}, look))
        insert->markups.emplace_back(markup.get());
    if (!placement.IsIdentity())
      std::ignore = insert->SetCoordinateSystem(Make<CoordinateSystem>(MakeTransformation(placement)).get());
    if (!look.shown) SetShow(*insert, false);
    if (!shown->box.IsEmpty()) result.box.Extend(placement.TransformBox(shown->box));
    result.block->blocks.push_back(std::move(insert));
  }
  result.is_empty = false;
}

// --- leaders with notes

void BlockBuilder::AddNotedLeader(const Record& record, const Look& look, FlatBlock& result) {
  NotedLeader leader = NotedLeaderOf(record, content_.file);
  // The note becomes a record made up here, and Add works out its look from its groups again, so
  // hiding must be written into them: group 60 with the value 1 makes a record invisible.
  for (std::vector<Group>* part : {&leader.note, &leader.insert})
    if (!part->empty() && !look.shown) part->push_back({60, {}, 1});
  for (const std::vector<Vec3>& points : leader.lines) {
    const Ref<Curve> line = MakePolyline(points, false);
    if (!line) continue;
    AddCurve(*line, look, result);
    AddArrow(points, leader.arrow_size, content_.file.NameAt("BLOCK_RECORD", leader.arrow), look, result);
  }
  if (!leader.note.empty()) Add({"MTEXT", leader.note}, {}, look, result);
  if (leader.insert.empty()) return;
  // Texts of the block stand where their definitions do.
  const Record insert{"INSERT", leader.insert};
  std::vector<std::vector<Group>> texts;
  if (const Block* const block = content_.file.FindBlock(insert.Text(2)))
    for (const auto& [definition, text] : leader.texts)
      for (const Record& record : block->records)
        if (record.type == "ATTDEF" && record.Text(5) == definition) {
          // The leader's text goes before the groups of the definition, which may have a text of
          // its own, so that a search from the front meets the leader's first.
          texts.push_back({text});
          texts.back().insert(texts.back().end(), record.groups.begin(), record.groups.end());
        }
  AddInsert(insert, look, result, texts);
}

void BlockBuilder::AddArrowOf(const Record& leader, const Look& look, FlatBlock& result) {
  const std::vector<Vec3> line = leader.Points(10);
  // AddArrow reads the first two points without a check.
  if (line.size() < 2) return;
  constexpr int kSize = 41, kBlock = 341;
  const Group* const block = content_.StyledValue(leader, kBlock);
  AddArrow(line, content_.StyledLength(leader, kSize, 0.18),
           block ? content_.file.NameAt("BLOCK_RECORD", block->text) : std::string_view(), look, result);
}

// Of a line that begins there. Blocks of arrows are one unit long and point along x.
void BlockBuilder::AddArrow(const std::vector<Vec3>& line, double size, std::string_view block, const Look& look,
                            FlatBlock& result) {
  // back runs from the tip along the line, and across is a sixth of the size to one side. With the
  // tip at 0,0, a size of 3 and a line along x, the other corners of the triangle are 3,0.5 and
  // 3,-0.5.
  const Vec3 tip = line[0], back = Normalized(line[1] - tip), across = Vec3{-back.y, back.x, 0} * (size / 6);
  // Written this way, the test also stops a size that isn't a number. If the first two points are
  // equal, the arrow has no direction.
  if (!(size > 0) || back == Vec3()) return;
  if (!block.empty()) {
    // The arrow points against back: a line that goes straight up from its tip gives -90 degrees.
    const double angle = std::atan2(-back.y, -back.x) * 180 / std::numbers::pi;
    const Group groups[] = {{2, block, 0},  {10, {}, tip.x}, {20, {}, tip.y}, {30, {}, tip.z},
                            {41, {}, size}, {42, {}, size},  {43, {}, size},  {50, {}, angle}};
    return AddInsert({"INSERT", groups}, look, result);
  }
  const Vec3 end = tip + back * size;
  if (Ref<Curve> border = MakePolyline({tip, end + across, end - across}, true))
    AddArea({std::move(border)}, FillMode::EvenOdd, SolidOf(look.color), look, result);
}

// --- filled areas

void BlockBuilder::AddArea(std::vector<Ref<Curve>> boundaries, FillMode mode, uint32_t pattern, const Look& look,
                           FlatBlock& result) {
  auto area = Make<FilledArea>();
  for (const Ref<Curve>& boundary : boundaries) {
    Box box;
    // One boundary out of the plane drops the whole area, as filling only the others would show a
    // different shape.
    if (!IsFlat(SamplesOf(*boundary), box)) {
      result.stands_out = true;
      return;
    }
    result.box.Extend(box);
    area->boundaries.push_back(Flattened(*boundary));
  }
  area->mode = mode;
  area->pattern = pattern;
  AddEntity(area, look, result);
}

void BlockBuilder::AddHatch(const Record& record, const Look& look, FlatBlock& result) {
  std::vector<Ref<Curve>> boundaries = BoundariesOf(record);
  if (boundaries.empty()) return content_.LeaveOut(record.type);
  // The number comes from the file, so it is held to 0 to 2 before it becomes a FillMode.
  const auto mode = static_cast<FillMode>(std::clamp(record.Integer(75), 0, 2));
  // Has to be taken before the boundaries are moved into AddArea.
  const Vec3 place = SamplesOf(*boundaries[0])[0];
  const uint32_t pattern = record.Integer(70) ? SolidOf(look.filling) : HatchingOf(record, look, {place.x, place.y});
  AddArea(std::move(boundaries), mode, pattern, look, result);
}

void BlockBuilder::AddSolid(const Record& record, const Look& look, FlatBlock& result) {
  if (Ref<Curve> border = MakePolyline(CornersOf(record), true))
    AddArea({std::move(border)}, FillMode::EvenOdd, SolidOf(look.color), look, result);
}

uint32_t BlockBuilder::SolidOf(uint32_t color) {
  // Areas of one colour share a pattern, whereas HatchingOf adds a new one for each hatch.
  const auto [found, is_new] = solids_.try_emplace(color);
  if (is_new) {
    auto pattern = Make<SolidPattern>();
    pattern->color = color;
    found->second = Tables().fill_patterns.Add(pattern);
  }
  return found->second;
}

uint32_t BlockBuilder::HatchingOf(const Record& record, const Look& look, Vec2 place) {
  auto pattern = Make<HatchingPattern>();
  pattern->set_name(content_.file.TextOf(record.Text(2)));
  Style style;
  style.color = look.color, style.width = look.width;
  LineFamily lines;
  bool is_any = false;
  // Group 53 starts a family of lines, and the groups behind it belong to that family, so it is
  // complete only at the next 53 or after the loop. The codes 53, 49, 49, 53, 49 give one family
  // with two dashes and one with a single dash. Without the exchange, the second would also keep
  // the dashes of the first.
  for (const Group& group : record.groups) {
    if (group.code == 53) {
      if (is_any) AddLines(std::exchange(lines, {}), style, place, *pattern);
      const double angle = group.number * std::numbers::pi / 180;
      lines.direction = {std::cos(angle), std::sin(angle)}, is_any = true;
    }
    if (group.code == 43) lines.start.x = group.number;
    if (group.code == 44) lines.start.y = group.number;
    if (group.code == 45) lines.offset.x = group.number;
    if (group.code == 46) lines.offset.y = group.number;
    if (group.code == 49) lines.dashes.push_back(group.number);
  }
  if (is_any) AddLines(std::move(lines), style, place, *pattern);
  return Tables().fill_patterns.Add(pattern);
}

// --- pictures

uint32_t BlockBuilder::PictureOf(std::string_view definition) {
  // The entry starts as kNoIndex and stays so if no picture is found, so a failed search isn't
  // repeated for the next record that uses it.
  const auto [found, is_new] = pictures_.try_emplace(definition, kNoIndex);
  if (!is_new) return found->second;
  for (const Record& record : content_.file.objects) {
    if (record.type != "IMAGEDEF" || record.Text(5) != definition) continue;
    const std::string path = content_.file.TextOf(record.Text(1));
    if (const auto bytes = content_.neighbours(path))
      found->second = Tables().AddSharedPicture(kernel::PictureOf(path, *bytes).values);
  }
  return found->second;
}

void BlockBuilder::AddPicture(const Record& record, const Look& look, FlatBlock& result) {
  const uint32_t index = PictureOf(record.Text(340));
  if (index == kNoIndex) return content_.LeaveOut(record.type);
  const Vec3 corner = record.Point(10);
  // Groups 11 and 12 are the sides of one pixel, 13 and 23 the numbers of pixels: 0.5 along x
  // times 640 gives a width of 320.
  const Vec3 right = record.Point(11) * record.Number(13), up = record.Point(12) * record.Number(23);
  auto picture = Make<DrawingPicture>();
  picture->picture = index;
  picture->size = {Length(right), Length(up)};
  result.box.Extend(corner), result.box.Extend(corner + right + up);
  // A corner and a size can describe only a picture that is upright and not mirrored.
  if (right.y == 0 && right.x > 0 && up.x == 0 && up.y > 0) {
    picture->corner = {corner.x, corner.y};
    return AddEntity(picture, look, result);
  }
  // A block of its own turns it.
  FlatBlock turned{.block = Make<DrawingBlock>()};
  // This sets is_empty in turned only, which is why that of the result is set below. The corner
  // keeps its default, since the coordinate system brings the picture to its place.
  AddEntity(picture, look, turned);
  const Placement placement{{corner.x, corner.y, 0}, Normalized(right), Normalized(up)};
  std::ignore =
      turned.block->SetCoordinateSystem(Make<CoordinateSystem>(MakeTransformation(Matrix4x4(placement))).get());
  result.block->blocks.push_back(turned.block);
  result.is_empty = false;
}

}  // namespace kvn::kernel::dxf
