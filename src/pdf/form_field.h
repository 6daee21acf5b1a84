// Widgets: what shows data on a page and lets users choose. The plain ones are form fields.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "pdf/document.h"
#include "pdflib/form.h"

namespace kvn::pdf {

class Image;

class Widget : public Part {
 public:
  static constexpr Kind kKind = Kind::PdfWidget;

  virtual int32_t type() const = 0;  // KVNPDFWidgetType
  virtual std::string name() const = 0;
  virtual pdflib::Rectangle rectangle() const = 0;
};

// A form field, made by the host or found on a page. It says how it is to be until it is placed; from then on its
// dictionary does.
class FormField final : public Of<Widget, Kind::PdfField> {
 public:
  explicit FormField(pdflib::Field settings) : settings(std::move(settings)) {}
  explicit FormField(pdflib::Object placed) : placed(std::move(placed)) {}

  int32_t type() const override;
  std::string name() const override;
  pdflib::Rectangle rectangle() const override;

  void PlaceOn(const Page& page, const pdflib::Rectangle& rectangle);

  pdflib::Field settings;
  // Entries of the kind, for the field's dictionary and for the one of its looks.
  std::vector<std::pair<std::string, pdflib::Object>> entries, looks;
  Image* icon = nullptr;  // the document's
  pdflib::Object placed;  // null until then
};

// On the page already, by whomever. Their looks follow.
void SetFieldValue(const Document& document, pdflib::Object widget, const std::string& text);
void SetButtonIcon(const Document& document, pdflib::Object widget, const pdflib::Object& form);

// The resource name by which fields use a font: one of the standard ones, or a system font, embedded.
std::string FormFontName(const Document& document, std::string_view name);

}  // namespace kvn::pdf
