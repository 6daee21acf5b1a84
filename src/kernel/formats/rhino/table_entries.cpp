#include "kernel/formats/rhino/table_entries.h"

namespace kvn::kernel::rhino {
namespace {

// Releases of the library that changed something without saying so.
constexpr uint32_t kNewLayerParents = 200505110, kNewDefinitions = 2348834153;
constexpr int kLinked = 3;  // a definition that is another file

// The path and, where the writer knew it, the shorter one from the file itself.
std::string ReadFileReference(Chunk& data) {
  Version version;
  Chunk reference = data.Next(version);
  const std::string whole = reference.Text(), relative = reference.Text();
  return whole.empty() ? relative : whole;
}

Definition ReadOldDefinition(Chunk& data) {
  Definition definition;
  data.ReadVersion();
  definition.id = data.Identifier();
  for (size_t count = data.Count(16); count > 0; --count) definition.members.push_back(data.Identifier());
  definition.name = data.Text(), definition.description = data.Text();
  data.Text(), data.Text();
  data.Pass(6 * sizeof(double));
  const int kind = data.Whole();
  std::string file = data.Text();
  if (kind == kLinked) definition.file = std::move(file);
  return definition;
}

}  // namespace

EntryHead ReadHead(Chunk& data) {
  EntryHead head;
  Version version;
  Chunk chunk = data.Next(version);
  if (chunk.type == kHead) {
    constexpr uint8_t kGiven = 1;
    const auto is_given = [&] { return chunk.Get<uint8_t>() == kGiven; };
    if (is_given()) chunk.Pass(12);
    if (is_given()) head.id = chunk.Identifier();
    if (is_given()) chunk.Pass(4);
    if (is_given()) head.index = chunk.Whole();
    if (is_given()) head.name = chunk.Text();
  } else {
    const int given = chunk.Whole();
    if (given & 1) head.id = chunk.Identifier();
    if (given & 2) chunk.Identifier();
    if (given & 4) head.index = chunk.Whole();
    if (given & 8) head.name = chunk.Text();
  }
  return head;
}

std::pair<int, FileLayer> ReadLayer(Chunk& data) {
  constexpr int kHidden = 1;
  std::pair<int, FileLayer> entry;
  auto& [index, layer] = entry;
  const Version version = data.ReadVersion();
  layer.is_visible = data.Whole() != kHidden;
  index = data.Whole();
  data.Pass(4);
  layer.material = data.Whole();
  data.Pass(4);
  layer.color = data.PlainColor().value_or(Color());
  data.Pass(2 * 2 + 2 * sizeof(double));
  layer.name = data.Text();
  if (version.minor >= 1) layer.is_visible &= data.Flag();
  if (version.minor >= 2) data.Pass(4);
  if (version.minor >= 3) data.Pass(4 + sizeof(double));
  if (version.minor >= 4) data.Pass(1);
  if (version.minor >= 5) layer.id = data.Identifier();
  if (version.minor >= 6 && data.release().library > kNewLayerParents) layer.parent = data.Identifier();
  return entry;
}

TextStyle ReadTextStyle(Record& record) {
  TextStyle style;
  Version version;
  if (record.kind == "67AA51A5-791D-4BEC-8AED-D23B462B6F87"_id) {
    Chunk data = record.data.Next(version);
    const EntryHead head = ReadHead(data);
    style.id = head.id, style.index = head.index;
    data.Pass(2 * sizeof(double));
    style.arrow = data.Number();
    data.Pass(3 * sizeof(double));
    style.height = data.Number();
    data.Pass(6 * 4 + sizeof(double) + 1 + sizeof(double) + 2 * 4);
    for (int i = 0; i < 4; ++i) data.Text();  // before and behind values
    data.Pass(sizeof(double) + 2 + 16 + 4);
    if (data.Flag()) data.List<uint8_t>();
    data.Pass(2 * 4 + 4 * sizeof(double) + 1 + 2 * 4);
    if (const double scale = data.Number(); scale > 0) style.scale = scale;
  } else {
    Chunk& data = record.data;
    version = data.ReadVersion();
    style.index = data.Whole();
    data.Text();
    data.Pass(2 * sizeof(double));
    style.arrow = data.Number();
    data.Pass(2 * sizeof(double) + 8 * 4);
    if (version.minor >= 1) style.height = data.Number();
  }
  return style;
}

Definition ReadDefinition(Chunk& from) {
  const Release& release = from.release();
  if (release.format < 60 || release.library <= kNewDefinitions) return ReadOldDefinition(from);
  Definition definition;
  Version version;
  Chunk data = from.Next(version);
  EntryHead head = ReadHead(data);
  definition.id = head.id, definition.name = std::move(head.name);
  const int kind = data.Whole();
  data.Next(version);  // its unit
  definition.description = data.Text();
  data.Text(), data.Text();
  data.Pass(6 * sizeof(double));
  if (data.Flag())
    for (size_t count = data.Count(16); count > 0; --count) definition.members.push_back(data.Identifier());
  if (data.Flag()) {
    Chunk link = data.Next(version);
    std::string file = ReadFileReference(link);
    if (kind == kLinked) definition.file = std::move(file);
  }
  return definition;
}

}  // namespace kvn::kernel::rhino
