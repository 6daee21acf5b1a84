// The page that shows a whole document in a browser, with nothing but itself: a template (resources/web/document.html)
// with the models, pictures and attached files of a document that was written for the web (document_export.h).
#pragma once

#include <string>

#include <kvnlibs/web.h>

namespace kvn::web {

// Of the description and the files beside it. Throws Refused.
std::string DocumentPage(const std::string& description, const KVNRWParamsExportHtmlData& data);

}  // namespace kvn::web
