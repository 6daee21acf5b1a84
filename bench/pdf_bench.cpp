// PDFs of many pages: made, saved, put together from others, and filled with drawings. The time should grow with the
// size only.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "base/files.h"
#include "pdflib/content.h"
#include "pdflib/form.h"
#include "pdflib/image.h"

namespace {

using namespace kvn::pdflib;

// Every page has a picture of its own, 100 lines of text and a frame.
Document MakePages(int64_t count) {
  Document document;
  const Font font = Font::System(document, *kvn::kernel::fonts::FindFont("DejaVu Sans"), Embedding::Subset);
  constexpr uint32_t kSize = 200;
  std::vector<uint8_t> pixels(kSize * kSize * 3);
  std::mt19937 random;
  for (int64_t i = 0; i < count; ++i) {
    for (size_t p = 0; p < pixels.size(); p += 16) pixels[p] = static_cast<uint8_t>(random());
    Content content = document.AddPage(595, 842).content().End();
    content.DrawObject(AddPicture(document, kSize, kSize, 3, pixels.data()), {200, 0, 0, 200, 50, 600});
    content.Draw(Path().AddRectangle({50, 600, 250, 800}), {.stroke = Color{}});
    for (int line = 0; line < 100; ++line)
      content.DrawText(font, 5, "Line " + std::to_string(line) + " of a list of parts", 50, 590 - 5.5 * line);
  }
  return document;
}

void MakeAndSave(benchmark::State& state) {
  const std::string path = kvn::TemporaryPath(".pdf");
  for (auto _ : state) MakePages(state.range(0)).Save(path, {.linearized = state.range(1) != 0});
  state.SetComplexityN(state.range(0));
}
BENCHMARK(MakeAndSave)->ArgsProduct({{250, 1000, 4000}, {0}})->Args({1000, 1})->Unit(benchmark::kMillisecond);

// Each page comes from a file with ten fields, as forms are put together.
void AppendFiles(benchmark::State& state) {
  const std::string path = kvn::TemporaryPath(".pdf");
  Document source = MakePages(1);
  for (int i = 0; i < 10; ++i)
    AddField(source.page(0),
             MakeField(source.page(0), {.name = "field" + std::to_string(i), .rectangle = {10, 10, 50, 20}}));
  source.Save(path);
  for (auto _ : state) {
    Document document;
    for (int64_t i = 0; i < state.range(0); ++i) document.AppendPages(Document::Open(path), 0, 1);
    document.Save(path + ".out");
  }
  state.SetComplexityN(state.range(0));
}
BENCHMARK(AppendFiles)->RangeMultiplier(2)->Range(128, 512)->Unit(benchmark::kMillisecond)->Complexity();

// One by one, each with ten fields.
void RemovePages(benchmark::State& state) {
  const int count = static_cast<int>(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    Document document;
    for (int i = 0; i < 10 * count; ++i) {
      const Page page = i % 10 ? document.page(i / 10) : document.AddPage(595, 842);
      AddField(page, MakeField(page, {.name = "field" + std::to_string(i), .rectangle = {10, 10, 50, 20}}));
    }
    state.ResumeTiming();
    for (int i = 1; i < count; ++i) document.RemovePages(0, 0);
  }
  state.SetComplexityN(count);
}
BENCHMARK(RemovePages)->RangeMultiplier(2)->Range(512, 2048)->Unit(benchmark::kMillisecond)->Complexity();

// Cells of tables, each drawn on its own into its widget's container.
void DrawCells(benchmark::State& state) {
  for (auto _ : state) {
    Document document;
    const Font font = Font::Standard(document, "Helvetica");
    PageContent& page = document.AddPage(595, 842).content();
    for (int64_t i = 0; i < state.range(0); ++i) {
      Content cell = page.Container("Table " + std::to_string(i % 10));
      cell.Draw(Path().AddRectangle({50, 50, 100, 60}), {.stroke = Color{}, .fill = Color{1, 1, 1}});
      cell.DrawText(font, 8, "cell", 52, 52);
    }
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(DrawCells)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace
