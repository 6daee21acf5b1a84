#include "pdf/document.h"

namespace kvn::pdf {

void Document::RemovePages(int first, int last) {
  for (int i = first; i <= last; ++i) known_.erase(pdflib::Document::IdOf(file.page(i).dictionary()).number);
  file.RemovePages(first, last);
}

}  // namespace kvn::pdf
