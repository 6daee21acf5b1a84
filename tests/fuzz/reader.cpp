// Feeds the reader of one format, which the build names.
#include "base/report.h"
#include "kernel/formats/module.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/units.h"

using namespace kvn::kernel;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  kvn::SetReportSink([](kvn::Severity, const char*, const char*) {});
  const Source source = Source::Memory(KVN_FUZZED, {reinterpret_cast<const char*>(data), size});
  try {
    auto model = Make<ModelFile>();
    for (const Format& format : Formats())
      if (format.read && format.HasExtension(source.extension())) format.read(source, {}, *model);
  } catch (const ReadFailure&) {
  } catch (const std::exception&) {
  }
  Tables().Flush();
  // Nothing may be left of a model, whole or half read: only what stays for the process.
  static const size_t live = heap::LiveCount() - Measures().size();
  if (heap::LiveCount() - Measures().size() > live) __builtin_trap();
  return 0;
}
