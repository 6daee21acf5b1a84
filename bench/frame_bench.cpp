// What the frame costs: resolving a name, serialising a call, and finding the objects of handles.
#include <benchmark/benchmark.h>
#include <kvnlibs/loader.h>

#include <algorithm>
#include <random>
#include <vector>

#include "frame/handles.h"
#include "kernel/object/attribute.h"

namespace {

// Times four things on their own: looking up a function by name, calling it through the pointer
// found, getting from handles to objects, and making an object. Call runs with the plain and the
// serialised variant of one function, so the difference between its two results is the cost of
// serialising.
void ResolveName(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(KVNGetProcAddress("KVNMiscGetEntityTypeMsg", KVN_SERIALISED));
}
BENCHMARK(ResolveName);

void Call(benchmark::State& state) {
  const auto function = reinterpret_cast<decltype(&KVNDllIsInitialized)>(
      KVNGetProcAddress("KVNDllIsInitialized", static_cast<uint32_t>(state.range(0))));
  for (auto _ : state) benchmark::DoNotOptimize(function());
}
BENCHMARK(Call)->Arg(KVN_PLAIN)->Arg(KVN_SERIALISED);

void FindObjects(benchmark::State& state) {
  std::vector<kvn::kernel::Ref<kvn::kernel::Attribute>> objects(state.range(0));
  std::vector<KVNEntityHandle> handles;
  for (auto& object : objects) handles.push_back(kvn::HandleOf(object = kvn::kernel::Make<kvn::kernel::Attribute>("")));
  // In order of creation, neighbouring lookups could profit from the cache. The default seed gives
  // the same order in every run.
  std::shuffle(handles.begin(), handles.end(), std::mt19937());
  for (auto _ : state)
    for (KVNEntityHandle handle : handles) benchmark::DoNotOptimize(kvn::Find<kvn::kernel::Attribute>(handle));
  // Counts single lookups, so that the rates for 1,000 and 1,000,000 objects compare directly.
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(FindObjects)->Arg(1000)->Arg(1'000'000);

void MakeObjects(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(kvn::kernel::Make<kvn::kernel::Attribute>(""));
}
BENCHMARK(MakeObjects);

}  // namespace
