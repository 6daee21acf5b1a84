#include "kernel/formats/dxf/content.h"

#include <algorithm>
#include <numbers>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/dxf/curves.h"
#include "kernel/formats/dxf/dimension.h"

namespace kvn::kernel::dxf {

static double UnitOf(const File& file) {
  static constexpr double kUnits[] = {0,      25.4,  304.8, 1609344, 1,    10,  1000, 1e6, 25.4e-6,
                                      0.0254, 914.4, 1e-7,  1e-6,    1e-3, 100, 1e4,  1e5, 1e12};
  const Record* const unit = file.Variable("$INSUNITS");
  const auto code = static_cast<size_t>(unit ? std::max(unit->Integer(70), 0) : 0);
  return code < std::size(kUnits) ? kUnits[code] : 0;
}

// Dimensions and tables are drawn in a block of their own.
bool IsInsert(const Record& record) {
  return record.type == "INSERT" || record.type == "DIMENSION" || record.type == "ACAD_TABLE" ||
         record.type == "ARC_DIMENSION" || record.type == "LARGE_RADIAL_DIMENSION";
}

std::vector<Matrix4x4> PlacementsOf(const Record& insert, const Block& block) {
  if (block.is_level) return {Matrix4x4(AxesOf(insert))};
  const Matrix4x4 from_base(Placement{-block.base});
  if (insert.type != "INSERT" && insert.type != "ACAD_TABLE") return {from_base};  // as it lies
  const Placement axes = AxesOf(insert);
  const double angle = insert.Number(50) * std::numbers::pi / 180;
  const Vec3 x = axes.x * std::cos(angle) + axes.y * std::sin(angle);
  const Vec3 y = axes.y * std::cos(angle) - axes.x * std::sin(angle);
  const Vec3 point = insert.Point(10);
  const Vec3 origin = axes.x * point.x + axes.y * point.y + axes.Z() * point.z;
  const auto scale = [&](int code) {
    const double factor = insert.Number(code, 1);
    return factor == 0 ? 1 : factor;
  };
  const Vec3 scales{scale(41), scale(42), scale(43)};

  constexpr int kMost = 10'000;
  const int columns = std::clamp(insert.Integer(70, 1), 1, kMost), rows = std::clamp(insert.Integer(71, 1), 1, kMost);
  std::vector<Matrix4x4> placements;
  for (int row = 0; row < rows; ++row)
    for (int column = 0; column < columns && placements.size() < kMost; ++column) {
      const Vec3 shift = x * (column * insert.Number(44)) + y * (row * insert.Number(45));
      placements.push_back(from_base * Matrix4x4(Placement{origin + shift, x, y}, scales));
    }
  return placements;
}

Content::Content(const Source& source, const LoadOptions& options, Drawings& drawings, const Content* host,
                 std::string name)
    : source(source),
      options(options),
      drawings(drawings),
      host(host),
      points(source.budget().corners),
      file(source.Content(), source.budget().unpacked),
      unit(UnitOf(file)),
      looks(file, host ? &host->looks : nullptr, std::move(name)),
      neighbours(NeighboursOnDisk(source, options)) {
  for (const Record& record : file.tables)
    if (record.type == "DIMSTYLE") note_styles.try_emplace(UpperCase(record.Text(2)), &record);
  for (const Record& record : file.objects)
    for (size_t i = 1; record.type == "SORTENTSTABLE" && i < record.groups.size(); ++i)
      if (const Group& entity = record.groups[i - 1], &place = record.groups[i]; entity.code == 331 && place.code == 5)
        order[HandleOf(entity)] = HandleOf(place);
}

std::vector<std::pair<const Record*, std::span<const Record>>> Content::InDrawnOrder(
    std::span<const Record> records) const {
  std::vector<std::pair<const Record*, std::span<const Record>>> drawn;
  ForEachRecord(records,
                [&](const Record& record, std::span<const Record> vertices) { drawn.emplace_back(&record, vertices); });
  if (!order.empty()) std::ranges::stable_sort(drawn, {}, [&](const auto& item) { return PlaceOf(*item.first); });
  return drawn;
}

uint64_t Content::PlaceOf(const Record& entity) const {
  if (entity.type == "HATCH" && entity.Integer(70) == 0) return UINT64_MAX;  // lines, which don't cover their border
  const uint64_t handle = entity.Handle(5);
  const auto place = order.find(handle);
  return place == order.end() ? handle : place->second;
}

const Block* Content::BlockOf(const Record& insert) {
  const Block* const block = file.FindBlock(insert.Text(2));
  // Constraints have no picture either, and shall have none.
  if (insert.type != "DIMENSION" || (block && !block->records.empty()) || insert.Text(8).starts_with("*")) return block;
  const auto [drawn, is_new] = drawn_.try_emplace(insert.groups.data());
  DrawnBlock& picture = drawn->second;
  if (!is_new) return &picture.block;
  picture.content = PictureOf(insert, *this);
  picture.records = RecordsOf(picture.content.groups);
  picture.block = {.name = "Dimension", .base = {}, .records = picture.records, .path = {}, .is_level = true};
  return &picture.block;
}

const Group* Content::StyledValue(const Record& note, int code) const {
  // What is otherwise stands behind the note: the code, then the value.
  const std::span<const Group> groups = note.groups;
  const auto own = std::ranges::find_if(groups, [](const Group& g) { return g.code == 1000 && g.text == "DSTYLE"; });
  for (auto group = own; groups.end() - group > 3; group += 2)  // behind a bracket
    if (group[2].code == 1070 && group[2].number == code) return &group[3];
  if (const auto style = note_styles.find(UpperCase(note.Text(3))); style != note_styles.end())
    return style->second->Find(code);
  // The oldest files have one style only.
  static constexpr std::pair<int, std::string_view> kVariables[] = {
      {3, "$DIMPOST"},   {5, "$DIMBLK"},    {6, "$DIMBLK1"},   {7, "$DIMBLK2"},   {40, "$DIMSCALE"}, {41, "$DIMASZ"},
      {42, "$DIMEXO"},   {44, "$DIMEXE"},   {45, "$DIMRND"},   {47, "$DIMTP"},    {48, "$DIMTM"},    {71, "$DIMTOL"},
      {72, "$DIMLIM"},   {73, "$DIMTIH"},   {74, "$DIMTOH"},   {75, "$DIMSE1"},   {76, "$DIMSE2"},   {77, "$DIMTAD"},
      {78, "$DIMZIN"},   {140, "$DIMTXT"},  {142, "$DIMTSZ"},  {144, "$DIMLFAC"}, {147, "$DIMGAP"},  {172, "$DIMTOFL"},
      {173, "$DIMSAH"},  {176, "$DIMCLRD"}, {177, "$DIMCLRE"}, {178, "$DIMCLRT"}, {271, "$DIMDEC"},  {275, "$DIMAUNIT"},
      {277, "$DIMLUNIT"}};
  const auto* const variable = std::ranges::find(kVariables, code, &std::pair<int, std::string_view>::first);
  const Record* const value = variable == std::end(kVariables) ? nullptr : file.Variable(variable->second);
  return value && !value->groups.empty() ? &value->groups.front() : nullptr;
}

double Content::StyledNumber(const Record& note, int code, double usual) const {
  const Group* const value = StyledValue(note, code);
  return value ? value->number : usual;
}

double Content::StyledLength(const Record& note, int code, double usual) const {
  const double scale = StyledNumber(note, 40, 1);
  return StyledNumber(note, code, usual) * (scale > 0 ? scale : 1);
}

void Content::Count() {
  points.Take(1);
  if (++count % 1024 == 0 && IsBreakRequested()) throw ReadFailure{};
}

void Content::ReportLeftOut() const {
  std::string list;
  for (const auto& [type, number] : left_out) {
    if (!list.empty()) list += ", ";
    list += std::to_string(number) + ' ' + type;
  }
  if (!list.empty()) Report(Severity::Warning, "Left out of the drawing: " + list);
  const auto clips = std::ranges::count_if(
      file.objects, [](const Record& r) { return r.type == "SPATIAL_FILTER" && r.Integer(71, 1) != 0; });
  if (clips) Report(Severity::Warning, "Blocks of which the drawing shows a part are whole: " + std::to_string(clips));
}

}  // namespace kvn::kernel::dxf
