// Loading a STEP file to the last mesh, beside Open CASCADE's bare read, transfer and mesh of the same file. Both run
// in turn in every iteration; "ratio" is ours by theirs.
//
//   KVN_BENCH_STEP=part.stp load_bench     measures another file
#include <benchmark/benchmark.h>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepBndLib.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <Quantity_Color.hxx>
#include <STEPCAFControl_Writer.hxx>
#include <STEPControl_Reader.hxx>
#include <TDataStd_Name.hxx>
#include <TDocStd_Document.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <XCAFApp_Application.hxx>
#include <XCAFDoc_ColorTool.hxx>
#include <XCAFDoc_DocumentTool.hxx>
#include <XCAFDoc_ShapeTool.hxx>

#include <chrono>
#include <cstdlib>
#include <numbers>

#include "base/files.h"
#include "kernel/formats/load.h"
#include "kernel/formats/occt_io.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/tessellation/mesher.h"

namespace kvn::kernel {
namespace {

TopoDS_Shape Plate(int number) {
  TopoDS_Shape plate = BRepPrimAPI_MakeBox(50 + number % 17, 30 + number % 7, 10).Shape();
  for (int i = 0; i < 4; ++i) {
    const gp_Ax2 axis(gp_Pnt(8 + i * 11, 8 + number % 3 * 4, -1), gp::DZ());
    plate = BRepAlgoAPI_Cut(plate, BRepPrimAPI_MakeCylinder(axis, 2 + 0.2 * i, 12).Shape()).Shape();
  }
  BRepFilletAPI_MakeFillet rounding(plate);
  TopExp_Explorer edge(plate, TopAbs_EDGE);
  for (int i = 0; i < 4 && edge.More(); ++i, edge.Next()) rounding.Add(1, TopoDS::Edge(edge.Current()));
  rounding.Build();
  return TopExp_Explorer(rounding.IsDone() ? rounding.Shape() : plate, TopAbs_SOLID).Current();
}

// 300 parts, used 2400 times in 60 sub-assemblies: 19 MB.
std::string LargeAssembly() {
  const OcctMessages messages;
  Handle(TDocStd_Document) document;
  XCAFApp_Application::GetApplication()->NewDocument("MDTV-XCAF", document);
  const Handle(XCAFDoc_ShapeTool) shapes = XCAFDoc_DocumentTool::ShapeTool(document->Main());
  const Handle(XCAFDoc_ColorTool) colors = XCAFDoc_DocumentTool::ColorTool(document->Main());
  std::vector<TDF_Label> parts;
  for (int i = 0; i < 300; ++i) {
    parts.push_back(shapes->AddShape(Plate(i), false));
    TDataStd_Name::Set(parts.back(), ("part " + std::to_string(i)).c_str());
    colors->SetColor(parts.back(), Quantity_Color(i % 10 / 10., 0.5, 0.5, Quantity_TOC_RGB), XCAFDoc_ColorSurf);
  }
  const auto add = [&](TDF_Label assembly, TDF_Label part, double x, double y) {
    gp_Trsf place;
    place.SetTranslation(gp_Vec(x, y, 1));
    TDataStd_Name::Set(shapes->AddComponent(assembly, part, TopLoc_Location(place)), "use");
  };
  const TDF_Label root = shapes->NewShape();
  for (int i = 0; i < 60; ++i) {
    const TDF_Label assembly = shapes->NewShape();
    for (int j = 0; j < 40; ++j) add(assembly, parts[(i * 7 + j) % parts.size()], j * 70, 0);
    add(root, assembly, 0, i * 60);
  }
  shapes->UpdateAssemblies();
  STEPCAFControl_Writer writer;
  writer.Transfer(document, STEPControl_AsIs);
  const std::string path = TemporaryPath(".stp");
  writer.Write(path.c_str());
  return path;
}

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
