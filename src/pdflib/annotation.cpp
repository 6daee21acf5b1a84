#include "pdflib/annotation.h"

#include <algorithm>

#include "pdflib/content.h"
#include "pdflib/form.h"

namespace kvn::pdflib {

Object MakeAnnotation(const Page& page, std::string_view subtype, const Rectangle& rectangle) {
  // Viewers know places as numbers with 16 bits before the point and 16 behind it.
  const auto known = [](double x) { return std::clamp(x, -32768.0, 32768 - 1 / 65536.0); };
  const Rectangle place = page.sheet().ToFile(rectangle);
  const Rectangle r{known(place.left), known(place.bottom), known(place.right), known(place.top)};
  return page.document().Add(Dictionary({{"Type", Name("Annot")},
                                         {"Subtype", Name(subtype)},
                                         {"Rect", ArrayOf(r)},
                                         {"F", kPrinted},
                                         {"P", page.dictionary()}}));
}

Rectangle PlaceOf(const Document& document, const Object& annotation) {
  const Rectangle place = RectangleOf(annotation["Rect"]);
  const std::optional<Page> page = document.PageOf(annotation);
  return page ? page->sheet().FromFile(place) : place;
}

void SetBorder(const Document& document, Object annotation, int width) {
  annotation.Set("Border", Array({0, 0, width}));
  annotation.Set("BS", document.Add(Dictionary({{"Type", Name("Border")}, {"S", Name("S")}, {"W", width}})));
}

void SetAppearance(const Document& document, Object annotation, Object form) {
  if (const auto page = document.PageOf(annotation)) TurnForm(form, page->sheet().turn);
  annotation.Set("AP", Dictionary({{"N", form}}));
}

Object MakeLink(const Page& page, const Link& link) {
  const Document document = page.document();
  Object annotation = MakeAnnotation(page, "Link", link.rectangle);
  SetBorder(document, annotation, link.border_width);
  annotation.Set("H", Name(std::string_view(&link.highlight, 1)));
  annotation.Set("C", ArrayOf(link.color));
  annotation.Set("A", link.action);
  return annotation;
}

}  // namespace kvn::pdflib
