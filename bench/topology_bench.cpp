// What a body costs, in time and memory: its graph beside its shape. A body read from a STEP file is measured, as file
// readers bring other curves than modelling does.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <unistd.h>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRep_Builder.hxx>
#include <STEPControl_Reader.hxx>
#include <STEPControl_Writer.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

TopoDS_Shape RoundedPlate() {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(30, 20, 10).Shape();
  BRepFilletAPI_MakeFillet rounding(box);
  for (TopExp_Explorer edge(box, TopAbs_EDGE); edge.More(); edge.Next()) rounding.Add(2, TopoDS::Edge(edge.Current()));
  TopoDS_Shape plate = rounding.Shape();
  for (double x : {8, 15, 22}) {
    const gp_Ax2 axis(gp_Pnt(x, 10, -5), gp::DZ());
    plate = BRepAlgoAPI_Cut(plate, BRepPrimAPI_MakeCylinder(axis, 2, 30).Shape()).Shape();
  }
  return plate;
}

TopoDS_Shape ThroughStep(const TopoDS_Shape& shape) {
  const auto file = std::filesystem::temp_directory_path() / ("topology_bench_" + std::to_string(getpid()) + ".stp");
  STEPControl_Writer writer;
  writer.Transfer(shape, STEPControl_AsIs);
  writer.Write(file.c_str());
  STEPControl_Reader reader;
  reader.ReadFile(file.c_str());
  reader.TransferRoots();
  std::filesystem::remove(file);
  return reader.OneShape();
}

// A thousand plates that share nothing; or the shape of the file that KVN_BENCH_STEP names.
const TopoDS_Shape& Sample() {
  static const TopoDS_Shape sample = [] {
    if (const char* file = std::getenv("KVN_BENCH_STEP")) {
      STEPControl_Reader reader;
      reader.ReadFile(file);
      reader.TransferRoots();
      return reader.OneShape();
    }
    const TopoDS_Shape plate = ThroughStep(RoundedPlate());
    TopoDS_Compound plates;
    BRep_Builder builder;
    builder.MakeCompound(plates);
    for (int i = 0; i < 1000; ++i) builder.Add(plates, BRepBuilderAPI_Copy(plate).Shape());
    return TopoDS_Shape(plates);
  }();
  return sample;
}

// Of the whole process; what was freed has been given back.
double ResidentBytes() {
  malloc_trim(0);
  size_t total = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> total >> resident;
  return static_cast<double>(resident) * static_cast<double>(sysconf(_SC_PAGESIZE));
}

template <class Make>
void Measure(benchmark::State& state, Make&& make) {
  const double faces = static_cast<double>(MapOf(*FromShape(Sample()))->faces.Extent());
  double bytes = 0;
  for (auto _ : state) {
    state.PauseTiming();
    const double before = ResidentBytes();
    state.ResumeTiming();
    auto made = make();
    state.PauseTiming();
    bytes = std::max(bytes, ResidentBytes() - before);
    made = {};
    state.ResumeTiming();
  }
  state.counters["bytes_per_face"] = bytes / faces;
  state.counters["per_face"] =
      benchmark::Counter(faces, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void TakeShape(benchmark::State& state) {
  Measure(state, [] { return FromShape(Sample()); });
}
void CopyShape(benchmark::State& state) {
  Measure(state, [] { return BRepBuilderAPI_Copy(Sample()).Shape(); });
}
void MakeGraph(benchmark::State& state) {
  Measure(state, [] {
    auto body = FromShape(Sample());
    body->connexes();
    return body;
  });
}
BENCHMARK(TakeShape)->Unit(benchmark::kMicrosecond)->Iterations(1);
BENCHMARK(CopyShape)->Unit(benchmark::kMillisecond)->Iterations(1);
BENCHMARK(MakeGraph)->Unit(benchmark::kMillisecond)->Iterations(1);

// The way back, without its graph.
void MakeShapeAgain(benchmark::State& state) {
  const auto body = FromShape(Sample());
  body->connexes();
  Measure(state, [&] { return ShapeOf(*body); });
}
BENCHMARK(MakeShapeAgain)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
}  // namespace kvn::kernel
