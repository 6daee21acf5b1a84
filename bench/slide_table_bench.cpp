// A bill of materials as a table that scrolls, linked to a scene: placed, saved and clicked. The time should grow with
// the rows.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "base/files.h"
#include "frame/convert.h"
#include "pdf/widgets/slide_table.h"
#include "pdflib/annotation3d.h"

namespace {

using namespace kvn::pdf;

// Each row stands for two nodes of the scene.
void Save(size_t row_count, const std::string& path) {
  // The frame's document wraps that of pdflib: pages are added to the inner file and then looked
  // up through PageOf, which gives the page that the widgets take.
  const auto document = kvn::kernel::Make<Document>(kvn::pdflib::Document());
  kvn::pdflib::Document& file = document->file;
  const Page& page = document->PageOf(file.AddPage(595, 842));
  const kvn::pdflib::Object stream = AddStream3D(file, kvn::pdflib::Format3D::Prc, "PRC");
  const kvn::pdflib::Object scene = MakeAnnotation3D(page.page, {.name = "Scene", .stream = stream});
  page.page.Append(scene);
  // The grid shows 20 rows, each 15 high. The round brackets matter: std::vector{20, 15} would be
  // two rows of different heights. The five widths have to agree with column_count.
  SlideTable table{.name = "Parts",
                   .column_count = 5,
                   .has_header = true,
                   .grid = CellGrid(50, 700, std::vector(20, 15), {30, 200, 80, 80, 80}),
                   .scroll_bar_width = 12};
  NodesOfRows nodes;
  // Row 0 is the header, so there are row_count + 1 rows of five cells, stored row after row.
  for (size_t row = 0; row <= row_count; ++row) {
    const std::string number = std::to_string(row);
    for (const char* text : {"", "Hexagon bolt M8 x ", "Steel ", "DIN ", "7.85 "})
      table.cells.push_back({text + number});
    // The header stands for no node. Of 1250 rows, the third gets Bolt.3 and Bolt.1253: the second
    // numbers start where the first end, so no two rows share a node.
    if (row > 0) nodes.names.push_back({"Bolt." + number, "Bolt." + std::to_string(row + row_count)});
  }
  // The table has to be on the page before it is linked, since LinkToNodes is given just its name.
  table.PlaceOn(page);
  LinkToNodes(page, "Parts", scene, nodes, {});
  file.Save(path);
}

void PlaceAndSave(benchmark::State& state) {
  const std::string path = kvn::TemporaryPath(".pdf");
  for (auto _ : state) Save(static_cast<size_t>(state.range(0)), path);
  state.SetComplexityN(state.range(0));
}
// Between the two ends the library takes the powers of two: 1250, 2048, 4096, 8192, 16384, 20000.
BENCHMARK(PlaceAndSave)->RangeMultiplier(2)->Range(1250, 20000)->Unit(benchmark::kMillisecond)->Complexity();

// In the stand-in of a viewer: a frame lasts 16 ms.
void ClickRow(benchmark::State& state) {
  const std::string path = kvn::TemporaryPath(".pdf"), output = kvn::TemporaryPath(".txt");
  Save(static_cast<size_t>(state.range(0)), path);
  // The script is given twice the number of rows, which is the number of nodes that Save named:
  // 10000 for 5000 rows. Its output goes to a file that is read back below.
  const std::string command = "node --expose-internals '" KVN_SOURCE "/bench/clicks.js' '" + path + "' " +
                              std::to_string(2 * state.range(0)) + " > '" + output + "'";
  for (auto _ : state) {
    if (std::system(command.c_str()) != 0) state.SkipWithError("the viewer failed");
    // Milliseconds from the script become the seconds that SetIterationTime wants. An output that
    // can't be read counts as 0.
    state.SetIterationTime(std::strtod(kvn::ReadFile(output).value_or("").c_str(), nullptr) / 1000);
  }
}
// With manual time, starting node and opening the file don't count, just what the script reports.
BENCHMARK(ClickRow)->Arg(5000)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
