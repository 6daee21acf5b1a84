// Loads files of one format, which the build names, as a host does: whole, then the box and the meshes of what is in
// it.
#include "base/report.h"
#include "kernel/formats/described/described.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/units.h"

using namespace kvn::kernel;

static void LoadAndMesh(std::string_view input) {
  const Source source = Source::Memory(KVN_FUZZED, std::string(input));
  LoadOptions options;
  options.read_hidden = options.read_construction = true;
  options.step.read_validation_properties = true;
  options.ifc.read_relationships = options.ifc.read_opening_elements = true;
  const auto load = source.extension() == ".xml" ? LoadDescribedAssembly : Load;
  const Ref<ModelFile> model = load(source, options).model;
  if (!model) return;
  for (PartDefinition* part : model->Parts()) {
    part->BoundingBox();
    ForEachItem(*part, {}, [](RepresentationItem& item, const Place&) { item.tessellation(); });
  }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  kvn::SetReportSink([](kvn::Severity, const char*, const char*) {});
  try {
    LoadAndMesh({reinterpret_cast<const char*>(data), size});
  } catch (...) {  // the interface makes a code of it
  }
  Tables().Flush();
  // Nothing may be left of a model, whole or half read: only what stays for the process.
  static const size_t live = heap::LiveCount() - Measures().size();
  if (heap::LiveCount() - Measures().size() > live) __builtin_trap();
  return 0;
}
