// Writing and reading PRC, beside Open CASCADE's STEP writer and reader on the same model. Both run in turn in every
// iteration; "ratio" is ours by theirs. Meshes are part of the PRC file and not of the STEP file.
//
//   KVN_BENCH_STEP=part.stp prc_bench     measures another model
#include <benchmark/benchmark.h>
#include <zlib.h>
#include <STEPCAFControl_Reader.hxx>

#include <chrono>
#include <cstdlib>

#include "kernel/formats/load.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "large_assembly.h"

namespace kvn::kernel {
namespace {

Handle(TDocStd_Document) ReadStepWithOcct(const std::string& path) {
  const OcctMessages messages;
  Handle(TDocStd_Document) document;
  XCAFApp_Application::GetApplication()->NewDocument("MDTV-XCAF", document);
  STEPCAFControl_Reader reader;
  reader.ReadFile(path.c_str());
  reader.Transfer(document);
  return document;
}

void WriteStepWithOcct(const Handle(TDocStd_Document)& document, const std::string& path) {
  const OcctMessages messages;
  STEPCAFControl_Writer writer;
  writer.Transfer(document, STEPControl_AsIs);
  writer.Write(path.c_str());
}

// One model in both libraries, its meshes made.
struct Model {
  std::string step = std::getenv("KVN_BENCH_STEP") ? std::getenv("KVN_BENCH_STEP") : LargeAssembly();
  Handle(TDocStd_Document) document = ReadStepWithOcct(step);
  Ref<ModelFile> model = Load(Source::File(step), {}).model;
  std::string written_step = TemporaryPath(".stp"), written_prc = TemporaryPath(".prc");

  Model() {
    for (const PartDefinition* part : model->Parts())
      for (const auto& item : part->items) item->tessellation();
    WriteStepWithOcct(document, written_step);
    WriteFile(written_prc, WritePrc(*model));
  }
  static const Model& Get() {
    static const Model model;
    return model;
  }
};

template <class Ours, class Theirs>
void Compare(benchmark::State& state, Ours&& ours, Theirs&& theirs) {
  const auto seconds_of = [](auto&& function) {
    const auto start = std::chrono::steady_clock::now();
    function();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  double our_time = 0, their_time = 0;
  for (auto _ : state) {
    their_time += seconds_of(theirs);
    const double time = seconds_of(ours);
    state.SetIterationTime(time);
    our_time += time;
  }
  state.counters["occt_ms"] = benchmark::Counter(their_time * 1000, benchmark::Counter::kAvgIterations);
  state.counters["ratio"] = our_time / their_time;
}

void Write(benchmark::State& state) {
  const Model& m = Model::Get();
  Compare(
      state, [&] { WriteFile(m.written_prc, WritePrc(*m.model)); },
      [&] { WriteStepWithOcct(m.document, m.written_step); });
}
BENCHMARK(Write)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(3);

void Read(benchmark::State& state) {
  const Model& m = Model::Get();
  Compare(
      state, [&] { Load(Source::File(m.written_prc), {}); }, [&] { ReadStepWithOcct(m.written_step); });
}
BENCHMARK(Read)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(3);

// Sizes in bytes: tree and exact geometry beside the STEP file under gzip, and what the meshes add.
void Size(benchmark::State& state) {
  const Model& m = Model::Get();
  const std::string step = ReadFile(m.written_step).value();
  std::string packed(compressBound(step.size()), '\0');
  uLongf packed_size = packed.size();
  size_t exact = 0, all = 0;
  for (auto _ : state) {
    compress2(reinterpret_cast<Bytef*>(packed.data()), &packed_size, reinterpret_cast<const Bytef*>(step.data()),
              step.size(), Z_DEFAULT_COMPRESSION);
    exact = WritePrc(*m.model, {.meshes = false}).size();
    all = WritePrc(*m.model).size();
  }
  state.counters["step_gz"] = static_cast<double>(packed_size);
  state.counters["prc_exact"] = static_cast<double>(exact);
  state.counters["meshes"] = static_cast<double>(all - exact);
  state.counters["ratio"] = static_cast<double>(exact) / static_cast<double>(packed_size);
}
BENCHMARK(Size)->Iterations(1);

}  // namespace
}  // namespace kvn::kernel
