// Reading a small file of every format, that of STEP among them to compare with: what a reader takes before its work
// grows with the file. For large files of the formats that are written too, see load_bench.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "base/report.h"
#include "kernel/formats/made_files.h"

namespace kvn::kernel {
namespace {

void Read(benchmark::State& state, const SoundFile& file) {
  SetReportSink([](Severity, const char*, const char*) {});
  std::filesystem::current_path(KVN_SOURCE "/tests");
  const std::string content = file.content();
  for (auto _ : state)
    if (!Load(Source::Memory(file.name, content), Everything()).model) state.SkipWithError("not read");
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(content.size()));
}

const bool kHasFiles = [] {
  for (const SoundFile& file : SoundFiles())
    benchmark::RegisterBenchmark(file.name, [&file](benchmark::State& state) {
      Read(state, file);
    })->Unit(benchmark::kMicrosecond);
  return true;
}();

}  // namespace
}  // namespace kvn::kernel
