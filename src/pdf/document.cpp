#include "pdf/document.h"

#include <unordered_set>

#include "pdf/widgets/widget.h"

namespace kvn::pdf {

void Document::RemovePages(int first, int last) {
  const auto number_of = [](const pdflib::Object& object) { return pdflib::Document::IdOf(object).number; };
  std::unordered_set<int> removed;
  for (int i = first; i <= last; ++i) {
    const pdflib::Page page = file.page(i);
    known_.erase(number_of(page.dictionary()));
    for (const pdflib::Object& annotation : page.Annotations()) removed.insert(number_of(annotation));
  }
  // What they show must not come up in a new field of the same name.
  std::erase_if(data_model.widgets, [&](const Widget* widget) {
    const pdflib::Object field = widget->field();
    return field && removed.contains(number_of(field));
  });
  file.RemovePages(first, last);
}

}  // namespace kvn::pdf
