// What users ask of a loaded assembly: scans projected onto it, sections, cuts, drawings, clashes, comparisons; and how
// their cost grows with it.
//
//   KVN_BENCH_STEP=folder engines_bench     does the same with each of its STEP files, beside Open CASCADE's drawings
#include <benchmark/benchmark.h>
#include <BRep_Builder.hxx>
#include <HLRAlgo_Projector.hxx>
#include <HLRBRep_Algo.hxx>
#include <HLRBRep_HLRToShape.hxx>
#include <TopoDS_Compound.hxx>

#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <random>

#include "kernel/engines/collision.h"
#include "kernel/engines/comparison.h"
#include "kernel/engines/hidden_lines.h"
#include "kernel/engines/planar_cut.h"
#include "kernel/engines/projection.h"
#include "kernel/engines/section.h"
#include "kernel/formats/load.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/topology/placed_shape.h"
#include "kernel/topology/shape.h"
#include "large_assembly.h"

namespace kvn::kernel {
namespace {

// Drilled and rounded plates in a lattice, each touching the next.
std::vector<PlacedBody> PlateBodies(int count) {
  // Made on the first call and kept, because the bodies hold bare pointers to these parts. With
  // ten parts, every tenth body shows the same one.
  static const std::vector<Ref<BrepModel>> parts = [] {
    std::vector<Ref<BrepModel>> parts;
    for (int i = 0; i < 10; ++i) parts.push_back(Make<BrepModel>(FromShape(Plate(i)), true));
    return parts;
  }();
  std::vector<PlacedBody> bodies;
  // Columns are 60 apart, rows 40, and a layer of 100 plates is 10 high: number 123 stands at
  // (180, 80, 10). The plates are 10 thick and at most 59 by 36, so they touch between layers and
  // leave gaps within one.
  for (int i = 0; i < count; ++i)
    bodies.push_back({parts[i % 10].get(), Matrix4x4(Placement{{i % 10 * 60., i / 10 % 10 * 40., i / 100 * 10.}})});
  return bodies;
}

std::vector<PlacedMesh> Plates(int count) {
  // Shared by all calls, which the benchmarks make before their timed loops.
  static PartMeshes meshes(PartMeshes::Exact);
  std::vector<PlacedMesh> items;
  for (const PlacedBody& body : PlateBodies(count)) items.push_back(meshes.At(*body.item, body.placement));
  return items;
}

// n, 2n and 4n; the last lines tell how it grows.
void Growing(benchmark::internal::Benchmark* benchmark) {
  // Complexity fits a curve to the sizes that the benchmarks report through SetComplexityN, so
  // whatever applies this has to call it.
  benchmark->RangeMultiplier(2)->Range(512, 2048)->Unit(benchmark::kMillisecond)->Complexity();
}

void Project(benchmark::State& state) {
  Projection projection(Plates(100));
  projection.is_exact = state.range(0);
  // The fixed seed gives the exact and the inexact run the same sequence of points. These lie
  // above the single layer of plates, up to 0.5 over its top at z = 10.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> anywhere(0, 1);
  for (auto _ : state)
    benchmark::DoNotOptimize(
        projection.Project({anywhere(random) * 600, anywhere(random) * 400, 10 + anywhere(random) * 0.5}));
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(Project)->ArgName("exact")->Arg(0)->Arg(1);

void Cut(benchmark::State& state) {
  const std::vector<PlacedMesh> items = Plates(1);
  for (auto _ : state)
    benchmark::DoNotOptimize(Section({0, 0, 5}, {0.1, 0.2, 1}).ItemsOf(items[0], {.with_faces = true}));
}
BENCHMARK(Cut)->Unit(benchmark::kMillisecond);

// A plane through a hundred of the plates: the others cost next to nothing.
void CutLayer(benchmark::State& state) {
  const std::vector<PlacedBody> bodies = PlateBodies(int(state.range(0)));
  // z = 5 is halfway up the first layer; the second begins at 10.
  const CutProfile plane{{{0, 20, 5}, {0, 21, 5}}, {1, 0, 0}, {0, 0, 1}};
  ProgressScope progress("", 1);
  for (auto _ : state) benchmark::DoNotOptimize(CutAlong(plane, bodies, progress, 1));
  state.SetComplexityN(state.range(0));
}
BENCHMARK(CutLayer)->Apply(Growing);

void Draw(benchmark::State& state) {
  const std::vector<PlacedMesh> items = Plates(int(state.range(0)));
  // With this value both axes of the view have length 1 and are at right angles: -0.5 * half + 0.5
  // * half = 0, and 0.25 + 0.25 + 0.5 = 1.
  const double half = std::sqrt(0.5);
  ProgressScope progress("", 1);
  for (auto _ : state) {
    // A new view in each round, since Add would pile up the items of earlier ones. Adding is
    // therefore part of the measured time.
    HiddenLines view(Matrix4x4(Placement{{}, {half, half, 0}, {-0.5, 0.5, half}}).Inverse());
    for (const PlacedMesh& item : items) view.Add(item);
    benchmark::DoNotOptimize(view.Compute(progress, 1));
  }
  state.SetComplexityN(state.range(0));
}
BENCHMARK(Draw)->Apply(Growing);

void Collide(benchmark::State& state) {
  const std::vector<PlacedMesh> items = Plates(int(state.range(0)));
  ProgressScope progress("", 1);
  for (auto _ : state) {
    Collision collision;
    // All items go into group 0, as the computation below looks within groups.
    for (const PlacedMesh& item : items) collision.Add(item, 0);
    benchmark::DoNotOptimize(collision.Compute(Collision::WithinGroups, progress, 1));
  }
  state.SetComplexityN(state.range(0));
}
BENCHMARK(Collide)->Apply(Growing);

void Compare(benchmark::State& state) {
  ProgressScope progress("", 1);
  const std::vector<PlacedMesh> plates = Plates(int(state.range(0)));
  // Both sides are the same plates, so each face has its equal in the same place.
  for (auto _ : state) benchmark::DoNotOptimize(FaceComparison(plates, plates, 0.01).Compare(progress, 1));
  state.SetComplexityN(state.range(0));
}
BENCHMARK(Compare)->Apply(Growing);

// --- models from files

struct Model {
  // Gathers what the measurements share, so that none of it is timed. The file has to give a
  // model, because loaded.model is used without a test. It is kept as a member, as the bodies and
  // meshes are taken from it.
  explicit Model(const std::string& path) : loaded(Load(Source::File(path), LoadOptions())) {
    ProgressScope progress("", 100);
    const std::vector<PlacedBody> bodies = VisibleBodiesOf(*loaded.model);
    items = MeshesOf(bodies, PartMeshes::Exact, progress, 100);
    BRep_Builder().MakeCompound(shape);
    // Only exact bodies go into the shape, which is what Open CASCADE draws; MeshesOf above was
    // given all of them.
    for (const PlacedBody& body : bodies)
      if (const auto* const model = As<BrepModel>(body.item))
        BRep_Builder().Add(shape, Placed(ShapeOf(*model->brep), body.placement));
    triangles = TrianglesOf(items);
    for (const TreeTriangle& t : triangles)
      for (Vec3 corner : t.corners) box.Extend(corner);
  }
  LoadedModel loaded;
  std::vector<PlacedMesh> items;
  TopoDS_Compound shape;
  std::vector<TreeTriangle> triangles;
  Box box;
};

// As a scanner sees the model: twenty points in a row from each place, near the surface but for one in ten.
std::vector<Vec3> ScanOf(const Model& model, size_t count) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> unit(0, 1), off(-1, 1);
  std::vector<Vec3> points;
  // Adds whole rows of 20, so 100,000 points take 5,000 triangles. A count that isn't a multiple
  // of 20 gets up to 19 points more. The model needs at least one triangle, as the choice divides
  // by their number.
  while (points.size() < count) {
    const TreeTriangle& t = model.triangles[random() % model.triangles.size()];
    const Vec3 u = t.corners[1] - t.corners[0], v = t.corners[2] - t.corners[0], normal = Normalized(Cross(u, v));
    for (int i = 0; i < 20; ++i) {
      // b is limited to what a leaves, which keeps the foot of the point inside the triangle: with
      // a = 0.7, b is at most 0.3. Points 0 and 10 of a row may stray by a tenth of the box's
      // diagonal, the others by 0.05 %: 100 against 0.5 for a diagonal of 1000.
      const double a = unit(random), b = unit(random) * (1 - a), reach = model.box.Diagonal() * (i % 10 ? 5e-4 : 0.1);
      points.push_back(t.corners[0] + u * a + v * b + normal * (off(random) * reach));
    }
  }
  return points;
}

void Scan(benchmark::State& state, const Model& model) {
  const std::vector<Vec3> points = ScanOf(model, 100'000);
  for (auto _ : state) {
    // Set up within the loop, so its preparation counts along with the 100,000 queries; the scan
    // itself is made beforehand.
    Projection projection(model.items);
    for (Vec3 point : points) benchmark::DoNotOptimize(projection.Project(point));
  }
  state.SetItemsProcessed(state.iterations() * points.size());
}

void CutModel(benchmark::State& state, const Model& model) {
  // One section through the centre of the model's box serves all items and rounds.
  const Section section((model.box.min + model.box.max) * 0.5, {0.1, 0.2, 1});
  for (auto _ : state)
    for (const PlacedMesh& item : model.items) benchmark::DoNotOptimize(section.ItemsOf(item, {.with_faces = true}));
}

// Open CASCADE's exact algorithm draws the same view; "ratio" is our time by its.
void DrawBeside(benchmark::State& state, const Model& model) {
  const double half = std::sqrt(0.5);
  const Placement view{{}, {half, half, 0}, {-0.5, 0.5, half}};
  ProgressScope progress("", 1);
  // Processor time, taken by the same clock for both. Theirs runs once, ahead of the loop, from
  // adding the shape to the finished lines.
  const std::clock_t start = std::clock();
  const Handle(HLRBRep_Algo) theirs = new HLRBRep_Algo;
  theirs->Add(model.shape);
  const Vec3 z = view.Z();
  theirs->Projector(HLRAlgo_Projector(gp_Ax2({}, gp_Dir(z.x, z.y, z.z), gp_Dir(view.x.x, view.x.y, view.x.z))));
  // Needs the projector set above, and has to come before Hide, which sorts out the visible parts
  // of the projected edges.
  theirs->Update();
  theirs->Hide();
  HLRBRep_HLRToShape lines(theirs);
  benchmark::DoNotOptimize(lines.VCompound());
  const std::clock_t middle = std::clock();
  for (auto _ : state) {
    HiddenLines ours(Matrix4x4(view).Inverse());
    for (const PlacedMesh& item : model.items) ours.Add(item);
    benchmark::DoNotOptimize(ours.Compute(progress, 1));
  }
  // Taken right after the loop, so middle to now is our time for all rounds, and the division
  // gives that of one.
  const double once = double(std::clock() - middle) / state.iterations();
  state.counters["occt_ms"] = double(middle - start) * 1000 / CLOCKS_PER_SEC;
  // Both are in clock ticks, so the unit cancels out: 0.5 means that we take half their time.
  state.counters["ratio"] = once / double(middle - start);
}

void CollideModel(benchmark::State& state, const Model& model) {
  ProgressScope progress("", 1);
  for (auto _ : state) {
    Collision collision;
    for (const PlacedMesh& item : model.items) collision.Add(item, 0);
    benchmark::DoNotOptimize(collision.Compute(Collision::WithinGroups, progress, 1));
  }
}

// Initialising this constant runs the function before main, and so registers the benchmarks before
// any are run. Without the environment variable there are none.
const bool kHasFolder = [] {
  const char* const folder = std::getenv("KVN_BENCH_STEP");
  if (!folder) return false;
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    const std::string path = file.path().string(), extension = file.path().extension().string();
    if (extension != ".stp" && extension != ".step") continue;
    const auto add = [&](const char* what, auto measure) {
      // The path is copied into the function, which is called long after this loop has moved on.
      // The model is loaded there, as the argument of measure and thus ahead of its timed loop.
      benchmark::RegisterBenchmark((std::string(what) + "/" + file.path().stem().string()).c_str(),
                                   [path, measure](benchmark::State& state) { measure(state, Model(path)); })
          ->Unit(benchmark::kMillisecond);
    };
    add("Scan", Scan), add("Cut", CutModel), add("Draw", DrawBeside), add("Collide", CollideModel);
  }
  return true;
}();

}  // namespace
}  // namespace kvn::kernel
