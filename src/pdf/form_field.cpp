#include "pdf/form_field.h"

#include <kvnlibs/pdf_form.h>

#include "pdf/fonts.h"
#include "pdf/images.h"
#include "pdflib/annotation.h"

namespace kvn::pdf {

int32_t FormField::type() const {
  // In the order of pdflib::FieldKind.
  constexpr int32_t kTypes[] = {kKVNPDFWidgetText,     kKVNPDFWidgetButton,   kKVNPDFWidgetDropDownList,
                                kKVNPDFWidgetListBox,  kKVNPDFWidgetCheckBox, kKVNPDFWidgetRadioButton,
                                kKVNPDFWidgetSignature};
  if (!placed) return kTypes[static_cast<int>(settings.kind)];
  const std::optional<pdflib::FieldKind> kind = pdflib::KindOf(placed);
  return kind ? kTypes[static_cast<int>(*kind)] : -1;
}

std::string FormField::name() const { return placed ? pdflib::FullName(placed) : settings.name; }

pdflib::Rectangle FormField::rectangle() const {
  return placed ? pdflib::RectangleOf(placed["Rect"]) : settings.rectangle;
}

void FormField::PlaceOn(const Page& page, const pdflib::Rectangle& rectangle) {
  settings.rectangle = rectangle;
  placed = pdflib::MakeField(document->file, settings);
  for (const auto& [key, value] : entries) placed.Set(key, value);
  for (const auto& [key, value] : looks) placed["MK"].Set(key, value);
  if (icon) SetButtonIcon(*document, placed, icon->Form());
  else pdflib::DrawAppearance(document->file, placed);
  pdflib::AddField(page.page, placed);
  document->SetPartOf(placed, *this);
}

void SetFieldValue(const Document& document, pdflib::Object widget, const std::string& text) {
  if (pdflib::KindOf(widget) == pdflib::FieldKind::Button) {
    if (!widget["MK"].IsDictionary()) widget.Set("MK", pdflib::Dictionary());
    widget["MK"].Set("CA", pdflib::Text(text));
  } else {
    widget.Set("V", pdflib::Text(text));
    widget.Set("DV", pdflib::Text(text));
  }
  pdflib::DrawAppearance(document.file, widget);
}

// Scripts know the icon by the name of its button.
void SetButtonIcon(const Document& document, pdflib::Object widget, const pdflib::Object& form) {
  AddIcon(document, "zb7n_iconbut_" + pdflib::FullName(widget), form);
  if (!widget["MK"].IsDictionary()) widget.Set("MK", pdflib::Dictionary());
  pdflib::Object looks = widget["MK"];
  if (looks["TP"].Integer() == 0) looks.Set("TP", 1);
  looks.Set("I", form);
  pdflib::SetAppearance(widget, form);
}

std::string FormFontName(const Document& document, std::string_view name) {
  static constexpr std::pair<std::string_view, std::string_view> kShortNames[] = {{"Helv", "Helvetica"},
                                                                                  {"He", "Helvetica"},
                                                                                  {"HeOb", "Helvetica-Oblique"},
                                                                                  {"HeBo", "Helvetica-Bold"},
                                                                                  {"HeBO", "Helvetica-BoldOblique"},
                                                                                  {"Cour", "Courier"},
                                                                                  {"Co", "Courier"},
                                                                                  {"CoOb", "Courier-Oblique"},
                                                                                  {"CoBo", "Courier-Bold"},
                                                                                  {"CoBO", "Courier-BoldOblique"},
                                                                                  {"Times New Roman", "Times-Roman"},
                                                                                  {"TimesNewRoman", "Times-Roman"},
                                                                                  {"TiRo", "Times-Roman"},
                                                                                  {"Ti", "Times-Roman"},
                                                                                  {"TiIt", "Times-Italic"},
                                                                                  {"TiOb", "Times-Italic"},
                                                                                  {"TiBo", "Times-Bold"},
                                                                                  {"TiBI", "Times-BoldItalic"},
                                                                                  {"TiBO", "Times-BoldItalic"}};
  for (const auto& [short_name, full] : kShortNames)
    if (name == short_name) return std::string(full);
  if (pdflib::Font::IsStandard(name)) return std::string(name);
  const auto font = FindSystemFont(name);
  if (!font) return "Helv";
  std::string resource = font->postscript_name;
  std::erase(resource, ' ');
  pdflib::AddFormFont(document.file, resource,
                      pdflib::Font::System(document.file, font->file, pdflib::Embedding::Whole));
  return resource;
}

}  // namespace kvn::pdf
