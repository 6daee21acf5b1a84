// A PDF document as files for the web: a page or other file for each of its models, pictures of its pages, its attached
// files, and a description that joins them. Or all of that in one page (document_page.h).
#pragma once

#include <string>

#include <kvnlibs/web.h>

#include "kernel/model/model_file.h"
#include "pdflib/document.h"

namespace kvn::web {

struct DocumentExport {
  std::string file;  // of the document, for the program that draws its pages
  std::string title;
  std::string folder, name;  // of what is written
};

// The files appear all together, or none does. Throws Refused.
void Export(const pdflib::Document& document, const DocumentExport& to, const KVNRWParamsExportHtmlData& data);

}  // namespace kvn::web
