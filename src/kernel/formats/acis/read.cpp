/*
 * Brings ACIS data into the model, either as a file of its own or as data that is handed over with
 * a part to fill. Both ways meet in AddBodies, where one BodyReader reads the body records in turn
 * and the shapes become items of a part. A file of its own has its unit settled first, since the
 * reader scales by it, and fails when no item comes out.
 */
#include <TopoDS_Shape.hxx>
#include <algorithm>
#include <array>

#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/acis/acis.h"
#include "kernel/formats/acis/read_bodies.h"
#include "kernel/formats/acis/read_notes.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

void AddBodies(const acis::File& file, const AcisData& data, double unit, PartDefinition& main_part, bool is_alone) {
  std::vector<int> bodies;
  // An empty set of own bodies stands for all of them, not for none.
  const auto is_own = [&](int body) {
    return data.own_bodies.empty() || data.own_bodies.contains(file.NumberOf(body));
  };
  for (int record = 0; record < file.Count(); ++record)
    if (file.TypeOf(record) == "body" && is_own(record)) bodies.push_back(record);
  // One reader serves all bodies, so its losses and its count of filled faces add up and are
  // reported once after the loop.
  acis::BodyReader reader(file, data, unit);
  ProgressScope progress("Reading ACIS bodies", static_cast<int32_t>(bodies.size()));
  for (const int body : bodies) {
    const TopoDS_Shape shape = reader.Read(body);
    const auto other = data.other_parts.find(file.NumberOf(body));
    PartDefinition& part = other == data.other_parts.end() ? main_part : *other->second;
    // The attributes of this body go only to items from here on; earlier bodies may have put
    // theirs into the same part.
    const size_t first = part.items.size();
    // Has to come before the next Read, which clears the notes.
    AddItems(shape, reader.notes(), part);
    const std::vector<Ref<Attribute>> attributes = acis::NotesOf(file, body).attributes;
    for (size_t i = first; i < part.items.size() && !attributes.empty(); ++i)
      part.items[i]->EditAttributes() = attributes;
    if (progress.Step()) throw ReadFailure{};
  }
  if (is_alone)
    if (const TopoDS_Shape edges = reader.ReadLooseEdges(); !edges.IsNull()) AddItems(edges, reader.notes(), main_part);
  reader.losses().ReportAs("Faces, curves and bodies");
  if (reader.filled_count())
    Report(Severity::Warning, "Faces that are filled between their borders, since their surfaces can't be read: " +
                                  std::to_string(reader.filled_count()));
}

}  // namespace

void AddAcisBodies(const AcisData& data, double unit, PartDefinition& part) {
  const OcctMessages messages;
  AddBodies(acis::File(data.content), data, unit, part, false);
}

// The first line has four numbers; the next one names the modeller, since 2.0.
bool IsAcis(const Source& source) {
  const std::string_view head = source.Head(), line = head.substr(0, head.find_first_of("\r\n"));
  if (head.starts_with("ACIS BinaryFile") || head.starts_with("ASM BinaryFile")) return true;
  // A first line such as "700 0 1 0" passes, while one letter or sign in it fails. The words are
  // sought in the first 256 characters only.
  return !line.empty() && line.find_first_not_of("0123456789 ") == line.npos &&
         std::ranges::any_of(std::array{"ACIS ", "ASM ", "body $"},
                             [&](const char* word) { return head.substr(0, 256).find(word) != head.npos; });
}

void ReadAcis(const Source& source, const LoadOptions& options, ModelFile& model) {
  const OcctMessages messages;
  const acis::File file(source.Content());
  if (file.is_cut()) Report(Severity::Warning, "The file ends too early");
  const std::optional<double> unit = file.unit();
  // With 25.4 the model takes that unit. With -1 or nothing it takes the default of the options,
  // or else 1.
  model.unit_from_cad = unit && *unit > 0;  // some write -1 where they know none
  model.unit = model.unit_from_cad ? *unit : options.default_unit.value_or(1);

  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  root->part = Make<PartDefinition>();
  root->part->set_name(root->name());
  AddBodies(file, {source.Content(), model.unit}, model.unit, *root->part, true);
  // Thrown before the root is added, so the model gets no empty product.
  if (root->part->items.empty()) throw ReadFailure{};
  model.roots.push_back(root);
}

FileInformation DescribeAcis(const Source& source) {
  const acis::File file(source.Head());
  const auto& [system, version, time] = file.origin();
  return {ToUtf8(system), ToUtf8(system), ToUtf8(version), ToUtf8(time)};
}

}  // namespace kvn::kernel
