// Loading a STEP file to the last mesh, beside Open CASCADE's bare read, transfer and mesh of the same file. Both run
// in turn in every iteration; "ratio" is ours by theirs.
//
//   KVN_BENCH_STEP=part.stp load_bench     measures another file
#include <benchmark/benchmark.h>
#include <BRepBndLib.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <STEPControl_Reader.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include <chrono>
#include <cstdlib>
#include <numbers>

#include "kernel/formats/load.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/occt/session.h"
#include "kernel/tessellation/mesher.h"
#include "large_assembly.h"

namespace kvn::kernel {
namespace {

void LoadWithOcct(const std::string& path, const MeshParameters& parameters) {
  const OcctMessages messages;
  STEPControl_Reader reader;
  reader.ReadFile(path.c_str());
  reader.TransferRoots();
  TopTools_IndexedMapOfShape solids;
  for (TopExp_Explorer solid(reader.OneShape(), TopAbs_SOLID); solid.More(); solid.Next())
    solids.Add(solid.Current().Located(TopLoc_Location()));
  for (int i = 1; i <= solids.Extent(); ++i) {
    Bnd_Box box;
    BRepBndLib::Add(solids(i), box);
    BRepMesh_IncrementalMesh(solids(i), std::sqrt(box.SquareExtent()) / parameters.chord_height_ratio, false,
                             parameters.angle_tolerance * std::numbers::pi / 180);
  }
}

void LoadWithKernel(const std::string& path, const MeshParameters& parameters) {
  LoadOptions options;
  options.mesh = std::make_shared<MeshParameters>(parameters);
  const LoadedModel loaded = Load(Source::File(path), options);
  for (const PartDefinition* part : loaded.model->Parts())
    for (const auto& item : part->items) item->tessellation();
}

template <class Function>
double SecondsOf(Function&& function) {
  const auto start = std::chrono::steady_clock::now();
  function();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void LoadStep(benchmark::State& state, const std::string& path) {
  const MeshParameters parameters = MeshParameters::OfLevel(2);
  double ours = 0, theirs = 0;
  for (auto _ : state) {
    theirs += SecondsOf([&] { LoadWithOcct(path, parameters); });
    const double time = SecondsOf([&] { LoadWithKernel(path, parameters); });
    state.SetIterationTime(time);
    ours += time;
  }
  state.counters["occt_ms"] = benchmark::Counter(theirs * 1000, benchmark::Counter::kAvgIterations);
  state.counters["ratio"] = ours / theirs;
}

void LoadSmallAssembly(benchmark::State& state) { LoadStep(state, KVN_SOURCE "/examples/models/pulley_block.stp"); }
BENCHMARK(LoadSmallAssembly)->UseManualTime()->Unit(benchmark::kMillisecond);

void LoadLargeAssembly(benchmark::State& state) {
  const char* const own = std::getenv("KVN_BENCH_STEP");
  static const std::string path = own ? own : LargeAssembly();
  LoadStep(state, path);
}
BENCHMARK(LoadLargeAssembly)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(3);

}  // namespace
}  // namespace kvn::kernel
