// The tree of a model as a picture.
#include <kvnlibs/dump.h>

#include <filesystem>

#include "base/progress.h"
#include "base/report.h"
#include "dump/graphviz/model_graph.h"
#include "frame/entry.h"
#include "frame/export_target.h"

using namespace kvn;

// Without data the options keep their defaults, all off, so no files of single roots are written.
KVNResultCode KVNAsmModelFileExportToGraphVizFile(KVNEntityHandle model_file,
                                                  const KVNAsmModelFileExportToGraphVizData* data, const char* file) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    CheckTarget(file);
    graphviz::GraphOptions options;
    if (data)
      options = {data->m_bExportGraphics != 0, data->m_bExportDetails != 0, data->m_bExportAttributes != 0,
                 data->m_bExportSubGraphFiles != 0, data->m_bExportViews != 0};
    const graphviz::Graphs graphs = DrawModel(model, options);
    // Asked before the target is written, so a break during the drawing leaves no half graph
    // there.
    if (IsBreakRequested()) throw Refused{KVN_WRITE_ERROR};
    WriteTarget(file, graphs.whole);

    const std::string folder = WithSlashes(file) + "_graph/";
    // A folder that can't be made shows below, where its files fail and are reported.
    std::error_code ignored;
    if (!graphs.parts.empty()) std::filesystem::create_directory(folder, ignored);
    for (const auto& [name, text] : graphs.parts) {
      const std::string path = folder + name + ".dot";
      // A failed part is reported and the others still go out; the whole graph is already written.
      if (!WriteFile(path, text)) Report(Severity::Error, "Can't write " + path);
    }
  });
}
