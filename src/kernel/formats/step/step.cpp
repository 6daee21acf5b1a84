#include "kernel/formats/step/step.h"

#include "kernel/formats/archive.h"
#include "kernel/formats/shape_items.h"
#include "kernel/formats/step/assembly.h"
#include "kernel/formats/step/looks.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

constexpr std::string_view kStart = "ISO-10303-21;";

bool IsText(std::string_view head) {
  const size_t start = head.find_first_not_of(" \t\r\n\xEF\xBB\xBF");
  return start != std::string_view::npos && head.substr(start).starts_with(kStart);
}

bool HasIfcSchema(std::string_view head) {
  const size_t schema = head.find("FILE_SCHEMA");
  return schema != std::string_view::npos && head.substr(schema, 64).find("'IFC") != std::string_view::npos;
}

bool IsPacked(const Source& source, std::initializer_list<std::string_view> extensions) {
  return source.Head().starts_with("PK\3\4") && ZipHolds(source.Content(), [&](std::string_view name) {
           return std::any_of(extensions.begin(), extensions.end(), [&](auto end) { return name.ends_with(end); });
         });
}

// Some files hold shapes and no product.
void AddBareShapes(StepFile& file, const Source& source, const StepOptions& options, ModelFile& model) {
  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  root->part = Make<PartDefinition>();
  const TopoDS_Shape shapes = file.BareShapes();
  AddItems(shapes, ReadLooks(file, options).shapes, *root->part);
  if (root->part->items.empty()) throw ReadFailure{};
  model.roots.push_back(root);
}

}  // namespace

bool IsStep(const Source& source) {
  const std::string_view head = source.Head();
  if (IsText(head)) return !HasIfcSchema(head);
  return IsPacked(source, {".stp", ".step", ".STP", ".STEP"}) ||
         (head.starts_with("\x1F\x8B") && source.extension() == ".stpz");
}

bool IsIfc(const Source& source) {
  return (IsText(source.Head()) && HasIfcSchema(source.Head())) || IsPacked(source, {".ifc", ".IFC"});
}

void ReadStep(const Source& source, const LoadOptions& options, ModelFile& model) {
  const OcctMessages messages;
  ProgressScope progress("Reading STEP file", 100);
  StepFile file(source, options, progress);
  const StepProducts products(file);
  file.MakeShapes(progress);
  model.unit = file.unit();
  model.unit_from_cad = file.names_unit();
  BuildAssembly(file, products, options, model);
  if (model.roots.empty()) AddBareShapes(file, source, options.step, model);
}

}  // namespace kvn::kernel
