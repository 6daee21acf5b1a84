// What the frame costs: resolving a name, and serialising a call.
#include <benchmark/benchmark.h>
#include <kvnlibs/loader.h>

namespace {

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

}  // namespace
