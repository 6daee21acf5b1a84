// Feeds the PRC reader. Mutated zlib streams get nowhere, so the input holds the sections as they are inflated: the
// size of each in four bytes, then their bytes. tests/tools/prc/sections.py makes such files from PRC files.
#include "base/report.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/units.h"
#include "prc/packed_sections.h"

using namespace kvn::kernel;

static void ReadAndWrite(std::string_view input) {
  auto model = Make<ModelFile>();
  try {
    ReadPrc(Source::Memory("fuzz.prc", kvn::PrcFromSections(input)), {}, *model);
  } catch (const ReadFailure&) {
    return;
  }
  // What is read must bear being used. Boxes of bodies take their time, so not every run asks for them.
  if (input.size() % 64)
    for (PartDefinition* part : model->Parts()) part->needs_box = false;
  WritePrc(*model, {.meshes = false});
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  kvn::SetReportSink([](kvn::Severity, const char*, const char*) {});
  ReadAndWrite({reinterpret_cast<const char*>(data), size});
  Tables().Flush();
  // Nothing may be left of a model, whole or half read: only what stays for the process.
  static const size_t live = heap::LiveCount() - Measures().size();
  if (heap::LiveCount() - Measures().size() > live) __builtin_trap();
  return 0;
}
