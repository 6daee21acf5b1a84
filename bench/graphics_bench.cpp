// What colours cost: a reader sets one for each face, and a walk asks how each face looks.
#include <benchmark/benchmark.h>
#include <kvnlibs/dll.h>
#include <kvnlibs/graphics.h>

#include "frame/handles.h"
#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/markup.h"

namespace kvn {
namespace {

// Stand for faces.
std::vector<kernel::Ref<kernel::AnnotationItem>> MakeEntities() {
  // Holds empty references until the loop gives each its own item.
  std::vector<kernel::Ref<kernel::AnnotationItem>> entities(100'000);
  for (auto& entity : entities) entity = kernel::Make<kernel::AnnotationItem>();
  return entities;
}

void ColorEntities(benchmark::State& state) {
  const auto entities = MakeEntities();
  size_t i = 0;
  for (auto _ : state) {
    // Runs through a thousand colours: round 1234 sets 0.234. As 100,000 is a multiple of 1000, an
    // entity gets the same colour again each time the index wraps round.
    const auto shade = static_cast<float>(i % 1000) / 1000;
    SetColor(*entities[i++ % entities.size()], {shade, 1 - shade, 0.5f});
  }
}
BENCHMARK(ColorEntities);

void CascadeEntities(benchmark::State& state) {
  const auto entities = MakeEntities();
  // Done before the timed loop, so that each entity asked about has a colour of its own.
  for (const auto& entity : entities) SetColor(*entity, {0.5f, 0, 0});
  const kernel::Appearance above;
  size_t i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(above.Below(*entities[i++ % entities.size()]));
}
BENCHMARK(CascadeEntities);

void GetStyle(benchmark::State& state) {
  KVNDllInitialize(24, 0);
  // The style is made once, after the library is initialised; the loop only reads it back by its
  // number.
  const uint16_t style = kernel::StyleOf({1, 0, 0});
  KVNGraphStyleData data{};
  data.m_usDataSize = sizeof data;
  for (auto _ : state) benchmark::DoNotOptimize(KVNGlobalGetGraphStyleData(style, &data));
  KVNDllTerminate();
}
BENCHMARK(GetStyle);

}  // namespace
}  // namespace kvn
