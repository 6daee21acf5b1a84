// What users ask of a loaded assembly: scans projected onto it, sections, drawings, clashes, comparisons.
#include <benchmark/benchmark.h>

#include <random>

#include "kernel/engines/collision.h"
#include "kernel/engines/comparison.h"
#include "kernel/engines/hidden_lines.h"
#include "kernel/engines/projection.h"
#include "kernel/engines/section.h"
#include "kernel/topology/shape.h"
#include "large_assembly.h"

namespace kvn::kernel {
namespace {

// Drilled and rounded plates in a lattice, each touching the next.
std::vector<PlacedMesh> Plates(int count) {
  static PartMeshes meshes(PartMeshes::Exact);
  static const std::vector<Ref<BrepModel>> parts = [] {
    std::vector<Ref<BrepModel>> parts;
    for (int i = 0; i < 10; ++i) parts.push_back(Make<BrepModel>(FromShape(Plate(i)), true));
    return parts;
  }();
  std::vector<PlacedMesh> items;
  for (int i = 0; i < count; ++i) {
    const Vec3 at{i % 10 * 60., i / 10 % 10 * 40., i / 100 * 10.};
    items.push_back(meshes.At(*parts[i % 10], Matrix4x4(Placement{at})));
  }
  return items;
}

void Project(benchmark::State& state) {
  Projection projection(Plates(100));
  projection.is_exact = state.range(0);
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

void Draw(benchmark::State& state) {
  const std::vector<PlacedMesh> items = Plates(int(state.range(0)));
  const double half = std::sqrt(0.5);
  ProgressScope progress("", 1);
  for (auto _ : state) {
    HiddenLines view(Matrix4x4(Placement{{}, {half, half, 0}, {-0.5, 0.5, half}}).Inverse());
    for (const PlacedMesh& item : items) view.Add(item);
    benchmark::DoNotOptimize(view.Compute(progress, 1));
  }
}
BENCHMARK(Draw)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);

void Collide(benchmark::State& state) {
  const std::vector<PlacedMesh> items = Plates(int(state.range(0)));
  ProgressScope progress("", 1);
  for (auto _ : state) {
    Collision collision;
    for (const PlacedMesh& item : items) collision.Add(item, 0);
    benchmark::DoNotOptimize(collision.Compute(Collision::WithinGroups, progress, 1));
  }
}
BENCHMARK(Collide)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond);

void Compare(benchmark::State& state) {
  ProgressScope progress("", 1);
  for (auto _ : state) benchmark::DoNotOptimize(FaceComparison(Plates(10), Plates(10), 0.01).Compare(progress, 1));
}
BENCHMARK(Compare)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace kvn::kernel
