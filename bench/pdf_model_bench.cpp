// What a PDF around a model costs beside writing the model's PRC: "ratio" is the time for the first by that for the
// second.
#include <benchmark/benchmark.h>
#include <kvnlibs/loader.h>

#include <ctime>
#include <string>

#include "base/files.h"
#include "large_assembly.h"

namespace {

// Fills a structure of the interface with zeros and enters its size in m_usDataSize. It reaches
// the outer structure only: one nested in it, such as m_sPMIColor below, needs its size set by
// hand.
template <class Data>
Data Sized() {
  Data data{};
  data.m_usDataSize = sizeof data;
  return data;
}

// The table of functions that the benchmarks call through. It is filled during static
// initialisation, so it is ready before the first benchmark runs. In kvn::TemporaryPath the name
// still means the namespace, since lookup before :: ignores variables.
const KVNInterface kvn = [] {
  KVNInterface functions;
  // Comes first: the two calls below already go through the pointers that it fills in.
  KVNLoadInterface(&functions, KVNGetProcAddress, KVN_PLAIN);
  functions.KVNDllInitialize(24, 0);
  functions.KVNPDFInitializePDFLib();
  return functions;
}();

// Of the processor, so that other programs don't count.
double Seconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

// Appends an A4 page. The annotation is inserted there once it is complete.
KVNPDFPage AddPage(KVNPDFDocument document) {
  auto data = Sized<KVNPDFPageData>();
  data.m_ePageSize = kKVNPDFPageA4;
  KVNPDFPage page = nullptr;
  kvn.KVNPDFDocumentAppendNewPage(document, &data, &page);
  return page;
}

// What the page shows before a viewer turns the model: a picture of the host, or one that the library draws.
void PdfAroundModel(benchmark::State& state, std::string (*source)(), bool draws_poster) {
  const KVNRWParamsLoadData everything = KVNReadEverything();
  KVNEntityHandle model = nullptr;
  // Loading happens once, ahead of the loop, and so counts for neither time. On failure the
  // function leaves before its first iteration.
  if (kvn.KVNAsmModelFileLoadFromFile(source().c_str(), &everything, &model) != KVN_SUCCESS)
    return state.SkipWithError("not loaded");
  const auto prc = Sized<KVNRWParamsExportPrcData>();
  const std::string path = kvn::TemporaryPath(".pdf");
  double prc_time = 0, pdf_time = 0;
  for (auto _ : state) {
    const double start = Seconds();
    KVNPDFDocument document = nullptr;
    kvn.KVNPDFDocumentCreateEmpty(&document);
    const double before = Seconds();
    auto artwork = Sized<KVNPDF3DArtworkData>();
    // Sized() has set the size of the artwork alone, so the colour within it gets its own here.
    artwork.m_sPMIColor.m_usDataSize = sizeof(KVNPDFRgbColorData);
    kvn.KVNPDF3DStreamCreateFromModelFileAsPRC(document, model, &prc, &artwork.m_pStream, nullptr);
    const double after = Seconds();
    auto data = Sized<KVNPDF3DAnnotData>();
    kvn.KVNPDF3DArtworkCreate(document, &artwork, &data.m_p3DArtwork);
    // With draws_poster, m_pPosterImage stays null from Sized().
    if (!draws_poster)
      kvn.KVNPDFImageCreateFromFile(document, KVN_SOURCE "/tests/models/checker.png", 0, &data.m_pPosterImage);
    KVNPDF3DAnnot annotation = nullptr;
    kvn.KVNPDF3DAnnotCreate(document, &data, &annotation);
    const KVNPDFRectData rectangle{sizeof rectangle, 50, 300, 550, 700};
    kvn.KVNPDFPageInsert3DAnnot(AddPage(document), annotation, &rectangle);
    // A failed save marks the run as an error, but the document is still closed below.
    if (kvn.KVNPDFDocumentSave(document, path.c_str()) != KVN_SUCCESS) state.SkipWithError("not saved");
    kvn.KVNPDFDocumentClose(document);
    prc_time += after - before;
    // What is left of the iteration without the PRC stream: the part after it and the part before
    // it. With start 0, before 1, after 6 and an end at 8, prc_time grows by 5 and pdf_time by 2 +
    // 1 = 3, a ratio of 0.6.
    pdf_time += Seconds() - after + before - start;
  }
  // The sums cover the whole run, in seconds; divided by the iterations and times 1000 they are
  // milliseconds for one document.
  state.counters["prc_ms"] = 1000 * prc_time / state.iterations();
  state.counters["pdf_ms"] = 1000 * pdf_time / state.iterations();
  state.counters["ratio"] = pdf_time / prc_time;
  kvn.KVNEntityDelete(model);
}

std::string Small() { return KVN_SOURCE "/examples/models/pulley_block.stp"; }
// The path is static because the benchmark function may be entered several times while the library
// looks for a number of iterations: the assembly is asked for once.
std::string Medium() {
  static const std::string path = kvn::kernel::LargeAssembly(10);
  return path;
}
std::string Large() {
  static const std::string path = kvn::kernel::LargeAssembly();
  return path;
}
BENCHMARK_CAPTURE(PdfAroundModel, small, Small, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PdfAroundModel, small_with_poster, Small, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PdfAroundModel, medium, Medium, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PdfAroundModel, medium_with_poster, Medium, true)->Unit(benchmark::kMillisecond);
// Three iterations are set by hand, as one document of this size takes long enough to measure.
BENCHMARK_CAPTURE(PdfAroundModel, large, Large, false)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK_CAPTURE(PdfAroundModel, large_with_poster, Large, true)->Unit(benchmark::kMillisecond)->Iterations(3);

}  // namespace
