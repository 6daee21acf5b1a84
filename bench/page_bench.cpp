// Writing a model as a page, beside writing it as glTF. Both run in turn in every iteration; "ratio" is the page by the
// glTF file, "of_prc" its size by that of the PRC file.
//
//   KVN_BENCH_STEP=part.stp page_bench     measures another model
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <ctime>

#include "kernel/formats/load.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/formats/write.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "large_assembly.h"
#include "web/page.h"

namespace kvn::web {
namespace {

using kernel::ModelFile;

constexpr uint32_t kGltf = 49;

// Of the processor: other work doesn't count.
template <class Function>
double SecondsOf(Function&& function) {
  const std::clock_t start = std::clock();
  function();
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// 1000 parts, their meshes made.
const ModelFile& Model() {
  static const kernel::Ref<ModelFile> model = [] {
    const char* const file = std::getenv("KVN_BENCH_STEP");
    kernel::Ref<ModelFile> loaded = Load(kernel::Source::File(file ? file : kernel::LargeAssembly(25)), {}).model;
    for (const kernel::PartDefinition* part : loaded->Parts())
      for (const auto& item : part->items) item->tessellation();
    return loaded;
  }();
  return *model;
}

void WritePage(benchmark::State& state) {
  const ModelFile& model = Model();
  const std::string page_template = ReadFile(KVN_SOURCE "/resources/web/model.html").value();
  const std::string page = TemporaryPath(".html"), gltf = TemporaryPath(".glb");
  KVNRWParamsExportHtmlData whole{};
  whole.m_usDataSize = sizeof whole;
  double page_time = 0, gltf_time = 0;
  for (auto _ : state) {
    gltf_time += SecondsOf([&] { Write(model, kGltf, gltf, {}); });
    const double time = SecondsOf([&] { WriteFile(page, PageOf(model, page_template, whole)); });
    state.SetIterationTime(time);
    page_time += time;
  }
  state.counters["gltf_ms"] = benchmark::Counter(gltf_time * 1000, benchmark::Counter::kAvgIterations);
  state.counters["ratio"] = page_time / gltf_time;
  state.counters["of_prc"] = double(ReadFile(page).value().size()) / double(WritePrc(model).size());
}
BENCHMARK(WritePage)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kvn::web
