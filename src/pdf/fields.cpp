#include "pdf/fields.h"

#include "pdf/call.h"

namespace kvn::pdf {

pdflib::Object NeedField(const Page& page, const char* name) {
  Require(name, KVN_INVALID_ENTITY_NULL);
  const std::string text = TextFromHost(name);
  for (const pdflib::Object& annotation : page.page.Annotations())
    if (annotation["Subtype"].IsName("Widget") && pdflib::FullName(annotation) == text) return annotation;
  throw Refused{KVNPDF_UNKNOWN_FIELD};
}

}  // namespace kvn::pdf
