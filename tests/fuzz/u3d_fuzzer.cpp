// Feeds the U3D reader, and writes again what it read.
#include "base/report.h"
#include "kernel/formats/u3d/u3d.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/units.h"

using namespace kvn::kernel;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  kvn::SetReportSink([](kvn::Severity, const char*, const char*) {});
  try {
    auto model = Make<ModelFile>();
    ReadU3d(Source::Memory("fuzz.u3d", {reinterpret_cast<const char*>(data), size}), {}, *model);
    WriteU3d(*model);
  } catch (const ReadFailure&) {
  }
  Tables().Flush();
  // Nothing may be left of a model, whole or half read: only what stays for the process.
  static const size_t live = heap::LiveCount() - Measures().size();
  if (heap::LiveCount() - Measures().size() > live) __builtin_trap();
  return 0;
}
