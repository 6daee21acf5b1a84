// The scripts of markups as a file, for scenes that hosts put together themselves.
#include <kvnlibs/pdf_script.h>

#include "base/files.h"
#include "base/report.h"
#include "frame/convert.h"
#include "frame/host_path.h"
#include "kernel/model/model_file.h"
#include "kernel/walk/markup_map.h"
#include "pdf/scene/flat_to_screen.h"
#include "pdf/scripts/texts.h"

using namespace kvn;

KVNResultCode KVNPMIHighlight(const KVNRWParamsPrcWriteHelper*, KVNEntityHandle model_file, bool with_menu,
                              bool with_transparency, bool cross_highlights, bool with_semantics, bool with_edges,
                              const char* file) {
  return Enter([&] {
    auto& model = Need<kernel::ModelFile>(model_file);
    const kernel::ReferenceNotes noted =
        kernel::AddReferenceNotes(model, {.edge_items = cross_highlights && with_edges, .meaning = with_semantics});
    if (file) {
      std::string script;
      if (with_transparency) script += "var enableTransparentNode = true;\nvar _zb7nlm_CROSS_isDisplayed=false;\n";
      if (cross_highlights) script.append(pdf::kScript_utf8to16).append(pdf::kScript_pmi_cross_highlight);
      if (with_menu) script.append(pdf::kScript_pmi_status).append(pdf::kScript_pmi_menu);
      script += pdf::FlatToScreenScript(model);
      const std::string path = NewPathFromHost(file);
      if (!WriteFile(path, script)) Report(Severity::Warning, "Cannot write " + path);
    }
    Require(noted.count > 0, KVN_ERROR);
  });
}
