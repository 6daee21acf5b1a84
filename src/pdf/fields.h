// Form fields of a page by their names.
#pragma once

#include "pdf/document.h"
#include "pdflib/form.h"

namespace kvn::pdf {

// By the full name; refused when the page hasn't got it.
pdflib::Object NeedField(const Page& page, const char* name);

}  // namespace kvn::pdf
