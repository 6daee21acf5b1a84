/*
 * Settles version, unit and scale of a written file once, and turns attributes, layers and notes
 * of the model into properties of graph nodes. Properties are stored under the id of a node, so
 * the node has to be added to the graph first. Placements are scaled by the factor here, while
 * notes get it handed on.
 */
#include "kernel/formats/jt/file_output.h"

#include <chrono>

#include "kernel/model/model_file.h"

namespace kvn::kernel::jt {
namespace {

int MajorOf(JtVersion version) { return version == JtVersion::V8_1 ? 8 : version == JtVersion::V9_5 ? 9 : 10; }

// Millimetres where the format has no name for it.
const LengthUnit& UnitToWrite(double millimetres) {
  // Compared as a ratio, so the tolerance is one in a million for small and large units alike:
  // 25.4000001 would match 25.4.
  const auto* const found = std::ranges::find_if(
      kUnits, [&](const LengthUnit& unit) { return std::abs(unit.millimetres / millimetres - 1) < 1e-6; });
  return found == std::end(kUnits) ? kUnits[0] : *found;
}

// Gives nothing for kinds that aren't handled here; AddAttributes then leaves the value out.
std::optional<GraphOutput::Value> ValueOf(const AttributeValue& value) {
  if (const auto* text = std::get_if<std::string>(&value.value)) return *text;
  if (const auto* whole = std::get_if<int32_t>(&value.value)) return *whole;
  // The format has single floats only; its users write numbers as texts.
  if (const auto* real = std::get_if<RealValue>(&value.value)) return NumberText(real->value);
  const auto* const time = std::get_if<TimeValue>(&value.value);
  if (!time) return {};
  using namespace std::chrono;
  const sys_seconds seconds_since{seconds(time->seconds)};
  // Whole days give the date and the rest gives the clock: 90061 seconds are one day and 3661
  // seconds, so 2 January 1970, 01:01:01.
  const auto day = floor<days>(seconds_since);
  const year_month_day date(day);
  const hh_mm_ss clock(seconds_since - day);
  const auto part = [](auto number) { return static_cast<int16_t>(number); };
  return GraphOutput::Date{{part(static_cast<int>(date.year())), part(static_cast<unsigned>(date.month())),
                            part(static_cast<unsigned>(date.day())), part(clock.hours().count()),
                            part(clock.minutes().count()), part(clock.seconds().count())}};
}

}  // namespace

// Members are set in the order of their declaration: the factor needs the unit, graph and segments
// need the major version. With a model unit of 25.4 mm and a file in millimetres the factor is
// 25.4.
FileOutput::FileOutput(const ModelFile& model, const WriteOptions& options)
    : options(options),
      major(MajorOf(options.jt_version)),
      model_unit(model.unit),
      unit(UnitToWrite(UnitOf(model, options))),
      factor(model.unit / unit.millimetres),
      graph(major),
      segments(major) {}

Matrix4x4 FileOutput::Scaled(Matrix4x4 placement) const {
  // Elements 12 to 14 are the move, the only lengths in the matrix; turning and scaling don't
  // depend on the unit.
  for (int i = 12; i < 15; ++i) placement.m[i] *= factor;
  return placement;
}

void FileOutput::AddAttributes(const Node& node, const std::vector<Ref<Attribute>>& attributes) {
  for (const auto& attribute : attributes) {
    if (!attribute->IsListed() || TextOf(attribute->title).starts_with(kOwnKeyBegin))
      continue;  // which came from such a file
    for (const AttributeValue& value : attribute->values) {
      std::string title = TextOf(attribute->title);
      if (const std::string part = TextOf(value.title); !part.empty()) title += '/' + part;
      const std::optional<GraphOutput::Value> known = ValueOf(value);
      if (!known) continue;
      // Each has a key of its own.
      std::string key = title + std::string(kUserKeyEnd);
      // AddProperty refuses a key that the node already has with another value, so _1, _2 and so
      // on are tried until one is free. The same value again is accepted at once and adds nothing.
      for (int i = 1; !graph.AddProperty(node, key, *known); ++i)
        key = title + '_' + std::to_string(i) + std::string(kUserKeyEnd);
    }
  }
}

void FileOutput::AddLayer(const Node& node, const GraphicEntity& entity) {
  const GraphicsRecord* const graphics = entity.graphics();
  if (graphics && graphics->layer != Graphics::kNone)
    graph.AddProperty(node, kLayerKey, std::to_string(graphics->layer));
}

void FileOutput::AddNotes(const Node& node, const NotesToWrite& notes, const NoteTargets& targets) {
  if (notes.IsEmpty()) return;
  const std::string element = NotesElement(notes, targets, factor, major, note_losses);
  // Without an element there is no segment and no property, and shows_anything stays as it was:
  // notes count only once they are written.
  if (element.empty()) return;
  shows_anything = true;
  graph.AddProperty(node, kNotesKey, segments.AddPacked(kNotes, element));
}

}  // namespace kvn::kernel::jt
