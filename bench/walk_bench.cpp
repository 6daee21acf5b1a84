// Walks through an assembly of 20,000 bodies with 120,000 faces: bare, with a Get for everything on the way, and to
// measure.
#include <benchmark/benchmark.h>
#include <kvnlibs/kvnlibs.h>
#include <BRepPrimAPI_MakeBox.hxx>

#include "frame/convert.h"
#include "kernel/topology/shape.h"
#include "kernel/walk/model_walk.h"

namespace kvn {
namespace {

kernel::ModelFile& Model() {
  static const auto model = [] {
    KVNDllInitialize(24, 0);
    auto file = kernel::Make<kernel::ModelFile>();
    for (int i = 0; i < 20000; ++i) {
      auto occurrence = kernel::Make<kernel::ProductOccurrence>();
      occurrence->part = kernel::Make<kernel::PartDefinition>();
      occurrence->part->items = {
          kernel::Make<kernel::BrepModel>(kernel::FromShape(BRepPrimAPI_MakeBox(1, 2, 3).Shape()), true)};
      const double angle = i;
      const kernel::Placement placement{{i % 100 * 10., i / 100 * 10., 0},
                                        {std::cos(angle), std::sin(angle), 0},
                                        {-std::sin(angle), std::cos(angle), 0}};
      occurrence->location.Reset(
          kernel::Make<kernel::CartesianTransformation>(kernel::Frame{placement, {1, 1, 1}}).get());
      file->roots.push_back(occurrence);
    }
    return file;
  }();
  return *model;
}

class Counter final : public kernel::Visitor {
 public:
  using kernel::Visitor::Enter;
  bool Enter(kernel::Face&, const kernel::Where&) override { return ++faces; }
  int64_t faces = 0;
};

// Reads what it visits as a host would, and gives it back.
class Reader final : public kernel::Visitor {
 public:
  using kernel::Visitor::Enter;
  bool Enter(kernel::ProductOccurrence& o, const kernel::Where&) override {
    return Read(KVNAsmProductOccurrenceGet, o);
  }
  bool Enter(kernel::BrepData& b, const kernel::Where&) override { return Read(KVNTopoBrepDataGet, b); }
  bool Enter(kernel::Connex& c, const kernel::Where&) override { return Read(KVNTopoConnexGet, c); }
  bool Enter(kernel::Shell& s, const kernel::Where&) override { return Read(KVNTopoShellGet, s); }
  bool Enter(kernel::Face& f, const kernel::Where&) override { return ++faces, Read(KVNTopoFaceGet, f); }
  bool Enter(kernel::Loop& l, const kernel::Where&) override { return Read(KVNTopoLoopGet, l); }
  bool Enter(kernel::CoEdge& c, const kernel::Where&) override { return Read(KVNTopoCoEdgeGet, c); }
  bool Enter(kernel::Edge& e, const kernel::Where&) override { return Read(KVNTopoEdgeGet, e); }
  bool Enter(kernel::Vertex& v, const kernel::Where&) override { return Read(KVNTopoUniqueVertexGet, v); }
  int64_t faces = 0;

 private:
  template <class D>
  static bool Read(KVNResultCode (*get)(KVNEntityHandle, D*), kernel::Object& object) {
    auto data = Prepared<D>();
    if (get(HandleOf(&object), &data) != KVN_SUCCESS) std::abort();
    return get(nullptr, &data) == KVN_SUCCESS;
  }
};

template <class Walker>
void Walk(benchmark::State& state) {
  Walker walker;
  kernel::ModelWalk(walker, {.breps = true}).Visit(Model());  // makes the graphs
  walker.faces = 0;
  for (auto _ : state) kernel::ModelWalk(walker, {.breps = true}).Visit(Model());
  state.SetItemsProcessed(walker.faces);
}
BENCHMARK(Walk<Counter>)->Name("Walk/bare")->Unit(benchmark::kMillisecond);
BENCHMARK(Walk<Reader>)->Name("Walk/with all Gets")->Unit(benchmark::kMillisecond);

void Box(benchmark::State& state) {
  auto box = Prepared<KVNBoundingBoxData>();
  for (auto _ : state) KVNMiscComputeBoundingBox(HandleOf(&Model()), nullptr, &box);
}
BENCHMARK(Box)->Unit(benchmark::kMillisecond);

void PhysicalProperties(benchmark::State& state) {
  auto data = Prepared<KVNPhysicalPropertiesData>();
  for (auto _ : state) KVNComputeModelFilePhysicalProperties(HandleOf(&Model()), &data);
}
BENCHMARK(PhysicalProperties)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
}  // namespace kvn
