#include "pdf/widgets/fields.h"

#include <algorithm>

#include "pdf/call.h"
#include "pdf/scripts/script_store.h"
#include "pdflib/annotation.h"
#include "pdflib/field_tree.h"

namespace kvn::pdf {

pdflib::Object FindField(const Page& page, std::string_view name) {
  if (const pdflib::Object field = pdflib::FindWidget(page.page, name)) return field;
  // Forms that come from an XFA part number all names: "Total" is the first of its sort, "Total[0]", wherever it stands.
  const std::string numbered = std::string(name) + "[0]";
  for (const pdflib::Object& annotation : page.page.Annotations())
    if (annotation["Subtype"].IsName("Widget") && pdflib::FieldOf(annotation)["T"].Text() == numbered)
      return annotation;
  return {};
}

pdflib::Object NeedField(const Page& page, const char* name) {
  Require(name, KVN_INVALID_ENTITY_NULL);
  const pdflib::Object field = FindField(page, TextFromHost(name));
  Require(static_cast<bool>(field), KVNPDF_UNKNOWN_FIELD);
  return field;
}

pdflib::Object AddField(const Page& page, const Layer* layer, const pdflib::Field& field) {
  const pdflib::Document& file = page.document->file;
  pdflib::Object widget = pdflib::MakeField(page.page, field);
  if (layer) widget.Set("OC", layer->group);
  widget.Set(kPartOfWidget, true);
  pdflib::DrawAppearance(file, widget);
  pdflib::AddField(page.page, widget);
  return widget;
}

pdflib::Object AddMarker(const Page& page, const Layer* layer, const std::string& name,
                         const pdflib::Rectangle& rectangle) {
  return AddField(page, layer,
                  {.kind = pdflib::FieldKind::Button,
                   .name = name,
                   .rectangle = rectangle,
                   .annotation_flags = pdflib::kHidden | pdflib::kPrinted | pdflib::kLocked,
                   .flags = pdflib::kReadOnly});
}

pdflib::Object AddList(const Page& page, pdflib::Field field, const std::vector<std::string>& items) {
  field.kind = pdflib::FieldKind::DropDownList;
  field.flags |= pdflib::kCommitAtOnce | pdflib::kNoSpellCheck;
  const pdflib::Object list = AddField(page, nullptr, field);
  for (size_t i = 0; i < items.size(); ++i) pdflib::AppendListItem(list, items[i], std::to_string(i));
  pdflib::DrawAppearance(page.document->file, list);
  return list;
}

void KeepMark(const Document& document, const pdflib::Object& list, std::string_view section) {
  SetFieldSection(document, list, "D", section, "zb7nKeepDirty(this, \"mouse\");\n");
  SetFieldSection(document, list, "U", section, "zb7nRestoreDirty(this, \"mouse\");\n");
  SetFieldSection(document, list, "Fo", section, "zb7nKeepDirty(this, \"focus\");\n");
  SetFieldSection(document, list, "Bl", section, "zb7nRestoreDirty(this, \"focus\");\n");
}

pdflib::Rectangle Around(const Document& document, const std::vector<pdflib::Object>& fields) {
  pdflib::Rectangle around = pdflib::PlaceOf(document.file, fields[0]);
  for (const pdflib::Object& field : fields) {
    const pdflib::Rectangle one = pdflib::PlaceOf(document.file, field);
    around = {std::min(around.left, one.left), std::min(around.bottom, one.bottom), std::max(around.right, one.right),
              std::max(around.top, one.top)};
  }
  return around;
}

}  // namespace kvn::pdf
