// Loading a STEP file to the last mesh, beside Open CASCADE's bare read, transfer and mesh of the same file. Both run
// in turn in every iteration; "ratio" is ours by theirs. Then every format that is written, and read back, at three
// sizes: the times should grow with these only.
//
//   KVN_BENCH_STEP=part.stp load_bench     measures another file, or each of a folder
#include <benchmark/benchmark.h>
#include <BRepBndLib.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <STEPControl_Reader.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <map>
#include <numbers>

#include "base/files.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/load.h"
#include "kernel/formats/write.h"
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
  TopTools_IndexedMapOfShape bodies;
  const auto add = [&](TopAbs_ShapeEnum type, TopAbs_ShapeEnum outside_of) {
    for (TopExp_Explorer body(reader.OneShape(), type, outside_of); body.More(); body.Next())
      bodies.Add(body.Current().Located(TopLoc_Location()));
  };
  add(TopAbs_SOLID, TopAbs_SHAPE), add(TopAbs_SHELL, TopAbs_SOLID), add(TopAbs_FACE, TopAbs_SHELL);
  for (int i = 1; i <= bodies.Extent(); ++i) {
    Bnd_Box box;
    BRepBndLib::Add(bodies(i), box);
    BRepMesh_IncrementalMesh(bodies(i), std::sqrt(box.SquareExtent()) / parameters.chord_height_ratio, false,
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
  const std::clock_t start = std::clock();  // of the processor: other work doesn't count
  function();
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// glibc then keeps the heap that it has, instead of fetching it anew from the system for each file.
void WarmHeap() {
  void* volatile block = std::malloc(size_t{31} << 20);  // volatile: else the compiler drops the pair
  std::free(block);
}

void LoadStep(benchmark::State& state, const std::string& path) {
  WarmHeap();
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

bool IsFolder(const char* path) {
  std::error_code ignored;
  return std::filesystem::is_directory(path, ignored);
}

// One benchmark for each STEP file of the folder.
const bool kHasFolder = [] {
  const char* const folder = std::getenv("KVN_BENCH_STEP");
  if (!folder || !IsFolder(folder)) return false;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    const std::string path = file.path().string(), extension = file.path().extension().string();
    if (extension != ".stp" && extension != ".step") continue;
    benchmark::RegisterBenchmark(file.path().stem().c_str(), [path](benchmark::State& state) { LoadStep(state, path); })
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
  }
  return true;
}();

void LoadLargeAssembly(benchmark::State& state) {
  const char* const own = std::getenv("KVN_BENCH_STEP");
  static const std::string path = own && !IsFolder(own) ? own : LargeAssembly();
  LoadStep(state, path);
}
BENCHMARK(LoadLargeAssembly)->UseManualTime()->Unit(benchmark::kMillisecond)->Iterations(3);

const ModelFile& Assembly(int64_t size) {
  static std::map<int64_t, LoadedModel> models;
  LoadedModel& loaded = models[size];
  if (!loaded.model) loaded = Load(Source::File(LargeAssembly(static_cast<int>(size))), {});
  return *loaded.model;
}

void WriteFormat(benchmark::State& state, const Format& format, const std::string& path) {
  const ModelFile& model = Assembly(state.range(0));
  for (auto _ : state)
    if (Write(model, format.code, path, {}) != WriteStatus::Written) state.SkipWithError("not written");
  state.SetComplexityN(state.range(0));
}

// What mesh formats give: faces of triangles in place of exact ones.
void WriteMeshesAsStep(benchmark::State& state) {
  const std::string meshes = TemporaryPath(".glb"), path = TemporaryPath(".stp");
  Write(Assembly(state.range(0)), format::Gltf, meshes, {});
  const LoadedModel loaded = Load(Source::File(meshes), {});
  WriteOptions options;
  options.step_schema = StepSchema::AP242;  // the others have none
  for (auto _ : state)
    if (!loaded.model || Write(*loaded.model, format::Step, path, options) != WriteStatus::Written)
      state.SkipWithError("not written");
  state.SetComplexityN(state.range(0));
}
BENCHMARK(WriteMeshesAsStep)->RangeMultiplier(2)->Range(8, 32)->Unit(benchmark::kMillisecond)->Complexity();

void ReadFormat(benchmark::State& state, const Format& format, const std::string& path) {
  Write(Assembly(state.range(0)), format.code, path, {});
  for (auto _ : state)
    if (!Load(Source::File(path), {}).model) state.SkipWithError("not read");
  state.SetComplexityN(state.range(0));
}

const bool kHasFormats = [] {
  for (const Format& format : Formats()) {
    if (!format.write) continue;
    const std::string extension(format.extensions.substr(0, format.extensions.find(' ')));  // with its dot
    const auto add = [&](const char* name, auto* run) {
      const std::string path = TemporaryPath(extension);
      benchmark::RegisterBenchmark((name + extension).c_str(),
                                   [=, &format](benchmark::State& state) { run(state, format, path); })
          ->RangeMultiplier(2)
          ->Range(8, 32)
          ->Unit(benchmark::kMillisecond)
          ->Complexity();
    };
    add("Write", WriteFormat);
    if (format.read) add("Read", ReadFormat);
  }
  return true;
}();

}  // namespace
}  // namespace kvn::kernel
