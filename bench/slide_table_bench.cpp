// A bill of materials as a table that scrolls, linked to a scene: placed and saved. The time should grow with the rows.
#include <benchmark/benchmark.h>

#include "base/files.h"
#include "frame/convert.h"
#include "pdf/widgets/slide_table.h"
#include "pdflib/annotation3d.h"

namespace {

using namespace kvn::pdf;

void PlaceAndSave(benchmark::State& state) {
  const std::string path = kvn::TemporaryPath(".pdf");
  const auto row_count = static_cast<size_t>(state.range(0));
  for (auto _ : state) {
    const auto document = kvn::kernel::Make<Document>(kvn::pdflib::Document());
    const Page& page = document->PageOf(document->file.AddPage(595, 842));
    SlideTable table{.name = "Parts",
                     .column_count = 5,
                     .has_header = true,
                     .grid = CellGrid(50, 700, std::vector(20, 15), {30, 200, 80, 80, 80}),
                     .scroll_bar_width = 12};
    NodesOfRows nodes;
    for (size_t row = 0; row <= row_count; ++row) {
      const std::string number = std::to_string(row);
      for (const char* text : {"", "Hexagon bolt M8 x ", "Steel ", "DIN ", "7.85 "})
        table.cells.push_back({text + number});
      if (row > 0) nodes.names.push_back({"Bolt." + number, "Bolt." + std::to_string(row + row_count)});
    }
    table.PlaceOn(page);
    LinkToNodes(page, "Parts", {}, nodes, {});
    document->file.Save(path);
  }
  state.SetComplexityN(state.range(0));
}
BENCHMARK(PlaceAndSave)->RangeMultiplier(2)->Range(1250, 20000)->Unit(benchmark::kMillisecond)->Complexity();

}  // namespace
