// An assembly of 100,000 occurrences: built through the interface, walked, computed as a tree, deleted.
#include <benchmark/benchmark.h>
#include <kvnlibs/kvnlibs.h>

#include <vector>

#include "frame/records.h"

namespace {

using kvn::Prepared;
// Builds a model file whose root occurrence heads a tree of ten children per node, and times three
// uses of it. Build makes the tree from the leaves up, and BuildModel wraps it in a file. The
// benchmarks then delete that file, read its occurrences back through Walk, or compute a tree from
// it. Each initialises the library before it makes an entity and terminates it at the end.
constexpr uint32_t kChildren = 10;  // five levels below the root make 111,111 occurrences

// Children come first because the parent's data needs their handles. At level 0 the loop doesn't
// run, and only there is the part set: from level 5 that makes 100,000 leaves sharing one part.
KVNEntityHandle Build(int levels, KVNEntityHandle part) {
  std::vector<KVNEntityHandle> children;
  for (uint32_t i = 0; levels && i < kChildren; ++i) children.push_back(Build(levels - 1, part));
  auto location = Prepared<KVNMiscCartesianTransformationData>();
  auto data = Prepared<KVNAsmProductOccurrenceData>();
  KVNMiscCartesianTransformationCreate(&location, &data.m_pLocation);
  data.m_uiChildrenSize = static_cast<uint32_t>(children.size());
  // Points into the local vector, which therefore has to outlive the create call below.
  data.m_ppChildren = children.data();
  if (!levels) data.m_pPartDefinition = part;
  KVNEntityHandle occurrence = nullptr;
  KVNAsmProductOccurrenceCreate(&data, &occurrence);
  return occurrence;
}

KVNEntityHandle BuildModel() {
  auto part_data = Prepared<KVNAsmPartDefinitionData>();
  KVNEntityHandle part = nullptr, file = nullptr;
  KVNAsmPartDefinitionCreate(&part_data, &part);
  KVNEntityHandle root = Build(5, part);
  auto data = Prepared<KVNAsmModelFileData>();
  data.m_dUnit = 1;
  data.m_uiProductOccurrencesSize = 1;
  data.m_ppProductOccurrences = &root;
  KVNAsmModelFileCreate(&data, &file);
  return file;
}

size_t Walk(KVNEntityHandle occurrence) {
  auto data = Prepared<KVNAsmProductOccurrenceData>();
  KVNAsmProductOccurrenceGet(occurrence, &data);
  size_t count = 1;
  for (uint32_t i = 0; i < data.m_uiChildrenSize; ++i) count += Walk(data.m_ppChildren[i]);
  // Stays behind the loop, which still reads m_ppChildren out of the same data.
  KVNAsmProductOccurrenceGet(nullptr, &data);
  return count;
}

void BuildAndDelete(benchmark::State& state) {
  KVNDllInitialize(24, 0);
  for (auto _ : state) KVNAsmModelFileDelete(BuildModel());
  KVNDllTerminate();
}
BENCHMARK(BuildAndDelete)->Unit(benchmark::kMillisecond);

void WalkAll(benchmark::State& state) {
  KVNDllInitialize(24, 0);
  auto data = Prepared<KVNAsmModelFileData>();
  KVNAsmModelFileGet(BuildModel(), &data);
  // The model is built before the loop, so walking alone is timed. The counter is overwritten by
  // each round, not summed.
  for (auto _ : state) state.counters["occurrences"] = static_cast<double>(Walk(data.m_ppProductOccurrences[0]));
  KVNAsmModelFileGet(nullptr, &data);
  KVNDllTerminate();
}
BENCHMARK(WalkAll)->Unit(benchmark::kMillisecond);

void ComputeTree(benchmark::State& state) {
  KVNDllInitialize(24, 0);
  const KVNEntityHandle file = BuildModel();
  for (auto _ : state) {
    KVNEntityHandle tree = nullptr;
    KVNTreeCompute(file, &tree, nullptr);
    KVNTreeCompute(nullptr, &tree, nullptr);
  }
  KVNDllTerminate();
}
BENCHMARK(ComputeTree)->Unit(benchmark::kMillisecond);

}  // namespace
