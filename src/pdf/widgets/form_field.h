// Form fields: the plain widgets.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "pdf/widgets/widget.h"
#include "pdflib/form.h"

struct KVNPDFTextFieldData;

namespace kvn::pdf {

class Image;

// A form field, made by the host or found on a page. It says how it is to be until it is placed; from then on its
// dictionary does.
class FormField : public Of<Widget, Kind::PdfField> {
 public:
  explicit FormField(pdflib::Field settings) : settings(std::move(settings)) {}
  explicit FormField(pdflib::Object placed) : placed(std::move(placed)) {}

  int32_t type() const override;
  std::string name() const override;
  pdflib::Rectangle rectangle() const override;
  std::string layer() const override { return placed["OC"]["Name"].Text(); }
  pdflib::Object field() const override { return placed; }
  void WriteEventScripts() const override;
  void ShowFirstRows() const override;

  void PlaceOn(const Page& page, const pdflib::Rectangle& rectangle);

  pdflib::Field settings;
  // Entries of the kind, for the field's dictionary and for the one of its looks.
  std::vector<std::pair<std::string, pdflib::Object>> entries, looks;
  Image* icon = nullptr;  // the document's
  pdflib::Object placed;  // null until then
  // What a check box does besides keeping its value.
  std::function<std::string()> click_script;

  std::optional<pdflib::FieldKind> field_kind() const;  // none for what only looks like a field

 protected:
  ScriptClass script_class() const override;
};

// A drop-down list that lets users choose what others show.
class DataFilter final : public Of<FormField, Kind::PdfDataFilter> {
 public:
  using Of::Of;
  int32_t type() const override;

 protected:
  std::string FillScript() const override;
};

// A text field as a host wants it.
pdflib::Field TextSettingsOf(const Document& document, const KVNPDFTextFieldData& data);

// On the page already, by whomever. Their looks follow.
void SetFieldValue(const Document& document, pdflib::Object widget, const std::string& text);
void SetButtonIcon(const Document& document, pdflib::Object widget, const pdflib::Object& form);

// The resource name by which fields use a font: one of the standard ones, or a system font, embedded.
std::string FormFontName(const Document& document, std::string_view name);

}  // namespace kvn::pdf
