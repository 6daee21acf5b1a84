#include "pdflib/annotation.h"

#include "pdflib/form.h"

namespace kvn::pdflib {

Object MakeAnnotation(const Document& document, std::string_view subtype, const Rectangle& rectangle) {
  return document.Add(
      Dictionary({{"Type", Name("Annot")}, {"Subtype", Name(subtype)}, {"Rect", ArrayOf(rectangle)}, {"F", kPrinted}}));
}

void SetBorder(const Document& document, Object annotation, int width) {
  annotation.Set("Border", Array({0, 0, width}));
  annotation.Set("BS", document.Add(Dictionary({{"Type", Name("Border")}, {"S", Name("S")}, {"W", width}})));
}

void SetAppearance(Object annotation, const Object& form) { annotation.Set("AP", Dictionary({{"N", form}})); }

Object MakeLink(const Document& document, const Link& link) {
  Object annotation = MakeAnnotation(document, "Link", link.rectangle);
  SetBorder(document, annotation, link.border_width);
  annotation.Set("H", Name(std::string_view(&link.highlight, 1)));
  annotation.Set("C", ArrayOf(link.color));
  annotation.Set("A", link.action);
  return annotation;
}

}  // namespace kvn::pdflib
