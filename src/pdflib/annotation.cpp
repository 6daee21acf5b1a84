#include "pdflib/annotation.h"

#include <algorithm>

#include "pdflib/form.h"

namespace kvn::pdflib {

Object MakeAnnotation(const Document& document, std::string_view subtype, const Rectangle& rectangle) {
  // Viewers know places as numbers with 16 bits before the point and 16 behind it.
  const auto known = [](double x) { return std::clamp(x, -32768.0, 32768 - 1 / 65536.0); };
  const Rectangle r{known(rectangle.left), known(rectangle.bottom), known(rectangle.right), known(rectangle.top)};
  return document.Add(
      Dictionary({{"Type", Name("Annot")}, {"Subtype", Name(subtype)}, {"Rect", ArrayOf(r)}, {"F", kPrinted}}));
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
