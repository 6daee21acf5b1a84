// Form fields through the interface: made, placed, found and filled in.
#include <kvnlibs/pdf_table.h>

#include "pdf/call.h"
#include "pdf/page/table.h"
#include "pdf/scene/annotation3d.h"
#include "pdf/scripts/action.h"
#include "pdf/scripts/script_store.h"
#include "pdf/widgets/fields.h"
#include "pdf/widgets/form_field.h"
#include "pdf/widgets/rich_text.h"
#include "pdflib/action.h"
#include "pdflib/annotation.h"
#include "pdflib/field_tree.h"
#include "pdflib/image.h"

using namespace kvn;
using namespace kvn::pdf;

namespace {

using pdflib::FieldKind;

// Host switches are bytes, and just the value 1 counts as on: 0, 2 and 255 all give 0 and leave
// the flag out.
constexpr uint32_t Flag(uint8_t byte, uint32_t flag) { return byte == 1 ? flag : 0; }

// Turns what the data structs of the field kinds have in common into settings. D needs no common
// base, but its members must carry these names. What a kind has of its own is added later by the
// completion given to CreateField.
template <class D>
pdflib::Field SettingsOf(const Document& document, FieldKind kind, const D& data) {
  // Indexed by m_eVisibility: 0 is shown and printed, 1 hidden with the print flag kept, 2 shown
  // but not printed, 3 printed but not viewed. A value of 4 or more is taken as 0.
  constexpr uint32_t kVisibilities[] = {pdflib::kPrinted, pdflib::kHidden | pdflib::kPrinted, 0,
                                        pdflib::kNotViewed | pdflib::kPrinted};
  // The position is the host's number and the letter is the PDF border style: 2 gives B, while 5
  // and above fall back to S.
  constexpr std::string_view kBorderStyles = "SDBIU";
  pdflib::Field field;
  field.kind = kind;
  field.name = TextFromHost(data.m_pcName);
  field.tooltip = TextFromHost(data.m_pcTooltip);
  // This assigns and the next line adds to it, so their order matters: swapped, the lock would be
  // lost.
  field.annotation_flags = kVisibilities[data.m_eVisibility < 4 ? data.m_eVisibility : 0];
  field.annotation_flags |= Flag(data.m_bLocked, pdflib::kLocked);
  field.flags = Flag(data.m_bReadOnly, pdflib::kReadOnly) | Flag(data.m_bRequired, pdflib::kRequired);
  // Quarter turns become degrees: 3 gives 270. A value outside 0 to 3 gives no rotation rather
  // than a meaningless angle.
  field.rotation = data.m_eRotation < 4 ? static_cast<int>(data.m_eRotation) * 90 : 0;
  // Thickness counts from zero, so 0 is a width of 1 and 4 a width of 5. The cap at 99 limits the
  // width to 100 and keeps huge unsigned values from overflowing the int. Without a border the
  // member keeps its default.
  if (data.m_bHasBorder == 1)
    field.border = {.color = FromHost(data.m_sBorderColor),
                    .width = static_cast<int>(std::min(data.m_eBorderThickness, 99u)) + 1,
                    .style = data.m_eBorderStyle < kBorderStyles.size() ? kBorderStyles[data.m_eBorderStyle] : 'S'};
  if (data.m_bHasFillColor == 1) field.fill = FromHost(data.m_sFillColor);
  // The font setting holds the resource name that FormFontName gives, not the name the host wrote.
  // With a null name the default of pdflib::Field stays.
  if (data.m_pcFontName) field.font = FormFontName(document, TextFromHost(data.m_pcFontName));
  field.font_size = data.m_iFontSize;
  field.text_color = FromHost(data.m_sTextColor);
  return field;
}

// Complete(field, data) adds what the kind has of its own.
template <class D, class Complete>
KVNResultCode CreateField(KVNPDFDocument document, const D* data, KVNPDFField* field, FieldKind kind,
                          Complete&& complete) noexcept {
  // Cleared before anything can fail, so a caller that ignores the result code finds null and not
  // an old handle.
  if (field) *field = nullptr;
  return Call([&] {
    Document& owner = Need<Document>(document);
    Require(data && field, KVN_INVALID_ENTITY_NULL);
    // The struct is checked before any of its members is read, which the next lines do.
    CheckData(data);
    // A null name is accepted for text fields alone. Such a field can be made, but HasName refuses
    // to place it while its name is empty.
    Require(data->m_pcName || kind == FieldKind::Text, KVN_INVALID_DATA);
    // The field joins the document before its completion runs, because the completion for buttons
    // looks up the icon through field.document. The handle is written last, so it stays null if
    // the completion fails.
    auto& made = owner.Add<FormField>(SettingsOf(owner, kind, *data));
    complete(made, *data);
    *field = HandleOf(&made);
  });
}

// Only text fields can be made without a name.
bool HasName(const FormField& field) { return field.settings.kind != FieldKind::Text || !field.settings.name.empty(); }

// The shared path of the insert functions that take a rectangle. It doesn't ask which of them was
// called: the kind comes from the settings the field was made with.
KVNResultCode InsertField(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    auto& placed = NeedFor<FormField>(*object.document, field);
    CheckData(rectangle);
    // Checked here and not on creation, since a text field may exist without a name but may not be
    // placed without one.
    Require(HasName(placed), KVN_INVALID_DATA);
    placed.PlaceOn(object, FromHost(*rectangle));
  });
}

// Like InsertField, but the rectangle is that of a table cell, which the field gets whole, without
// a margin. The cell is looked up first, so a failure there leaves the field unplaced.
KVNResultCode InsertFieldInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFField field, int32_t row, int32_t column) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    auto& placed = NeedFor<FormField>(*object.document, field);
    const pdflib::Rectangle cell = NeedFor<Table>(*object.document, table).RectangleOf(row, column);
    Require(HasName(placed), KVN_INVALID_DATA);
    placed.PlaceOn(object, cell);
  });
}

// For calls that change the dictionary, which a field made by the host lacks until it is inserted.
// Such a field gives KVNPDF_ANNOT_NOT_INSERTED here instead of a write to a null object.
FormField& NeedPlaced(KVNPDFField field) {
  auto& object = Need<FormField>(field);
  Require(static_cast<bool>(object.placed), KVNPDF_ANNOT_NOT_INSERTED);
  return object;
}

// The field as an object of the document, the same each time.
FormField& FieldOf(const Page& page, const pdflib::Object& widget) {
  // A field found this way has its dictionary from the start, so NeedPlaced accepts it although
  // the host never inserted it.
  return page.document->PartOf<FormField>(widget, widget);
}

// Check boxes and radio buttons. Those of one name are a choice between their export values.
void SetSwitch(FormField& field, uint8_t is_on, const char* exported) {
  // A null or empty export value becomes "Yes", so the on state has a name in either case.
  const std::string state = exported && *exported ? TextFromHost(exported) : "Yes";
  // The looks and the value must use the same state name: a viewer picks the look to draw by that
  // name, and a value without a matching look would not show as on.
  field.entries.push_back({"AP", pdflib::LooksFor(state)});
  // The value is written just for a switch that starts on. In a group of radio buttons this leaves
  // the choice to the one that is on.
  if (is_on == 1) field.entries.push_back({"V", pdflib::Name(state)});
}

// Writes the value twice, as plain text in V and as XHTML in RV. Both come from one parse, so
// viewers with and without support for rich text show the same words.
void SetRichText(FormField& field, const KVNPDFTextFieldData& data, const std::string& value) {
  const std::string rich = TextFromHost(data.m_pcRichTextValue);
  // The look for text that sets none of its own. The font is the host's name for it when given,
  // because settings.font already holds the resource name by now.
  const TextLook look{data.m_pcFontName ? TextFromHost(data.m_pcFontName) : field.settings.font, data.m_iFontSize,
                      field.settings.text_color, data.m_eTextAlignment};
  // Without a rich value the plain default value is parsed in its place, so RV is written in
  // either case.
  const RichText text = ReadRichText(rich.empty() ? value : rich, &look);
  field.entries.push_back({"V", pdflib::Text(text.plain)});
  field.entries.push_back({"RV", pdflib::Text(text.xhtml)});
}

}  // namespace

// Gives just the settings common to all kinds. The value, the alignment and flags such as
// multiline are added by KVNPDFTextFieldCreate and are missing here.
pdflib::Field kvn::pdf::TextSettingsOf(const Document& document, const KVNPDFTextFieldData& data) {
  return SettingsOf(document, FieldKind::Text, data);
}

// --- made

KVNResultCode KVNPDFButtonCreate(KVNPDFDocument document, const KVNPDFButtonData* data, KVNPDFField* field) {
  return CreateField(document, data, field, FieldKind::Button, [](FormField& field, const KVNPDFButtonData& data) {
    constexpr std::string_view kHighlights[] = {"N", "I", "O", "P"};
    // Text position and caption belong to the dictionary of the field's looks, while the highlight
    // mode below is an entry of the field itself. Hence the two lists.
    field.looks = {{"TP", data.m_eTextPosition}, {"CA", pdflib::Text(TextFromHost(data.m_pcLabel))}};
    // An unknown mode leaves the entry out, and viewers then use the PDF default, which is to
    // invert.
    if (data.m_eHighlightMode < 4) field.entries = {{"H", pdflib::Name(kHighlights[data.m_eHighlightMode])}};
    // The field keeps a plain pointer to the image, which belongs to the document.
    if (data.m_pIconImage) field.icon = &NeedFor<Image>(*field.document, data.m_pIconImage);
  });
}

KVNResultCode KVNPDFTextFieldCreate(KVNPDFDocument document, const KVNPDFTextFieldData* data, KVNPDFField* field) {
  return CreateField(document, data, field, FieldKind::Text, [](FormField& field, const KVNPDFTextFieldData& data) {
    const std::string value = TextFromHost(data.m_pcDefaultValue);
    // Alignment is 0 for left, 1 for centred and 2 for right, and other values count as left. V is
    // written even when empty.
    field.entries = {{"Q", data.m_eTextAlignment < 3 ? data.m_eTextAlignment : 0}, {"V", pdflib::Text(value)}};
    // DV is what a form reset goes back to, so it is written just when there is a default value.
    if (!value.empty()) field.entries.push_back({"DV", pdflib::Text(value)});
    // Added with |= because SettingsOf has already put the read-only and required flags there.
    // Spell checking is off for each text field made here, as the host has no switch for it.
    field.settings.flags |= pdflib::kNoSpellCheck | Flag(data.m_bMultiLine, pdflib::kMultiline) |
                            Flag(data.m_bDoNotScroll, pdflib::kNoScroll) | Flag(data.m_bRichText, pdflib::kRichText);
    // Comes last because it uses the settings completed above and adds to entries, which the
    // assignment further up would otherwise replace.
    if (data.m_bRichText == 1) SetRichText(field, data, value);
  });
}

KVNResultCode KVNPDFCheckBoxCreate(KVNPDFDocument document, const KVNPDFCheckBoxData* data, KVNPDFField* field) {
  return CreateField(document, data, field, FieldKind::CheckBox, [](FormField& field, const KVNPDFCheckBoxData& data) {
    // The default state decides just whether V is written. The look for the export value is there
    // either way, so the box can be switched on later.
    SetSwitch(field, data.m_bDefaultState, data.m_pcExportValue);
  });
}

KVNResultCode KVNPDFRadioButtonCreate(KVNPDFDocument document, const KVNPDFRadioButtonData* data, KVNPDFField* field) {
  return CreateField(document, data, field, FieldKind::RadioButton,
                     [](FormField& field, const KVNPDFRadioButtonData& data) {
                       SetSwitch(field, data.m_bDefaultState, data.m_pcExportValue);
                       // In unison, buttons with the same name and the same export value switch on
                       // and off together.
                       field.settings.flags |= Flag(data.m_bRadiosInUnison, pdflib::kRadiosInUnison);
                     });
}

KVNResultCode KVNPDFListBoxCreate(KVNPDFDocument document, const KVNPDFListBoxData* data, KVNPDFField* field) {
  // The list starts without items. They are added by KVNPDFPageFieldListAddItem once the field is
  // on a page.
  return CreateField(document, data, field, FieldKind::ListBox, [](FormField& field, const KVNPDFListBoxData& data) {
    field.settings.flags |= Flag(data.m_bMultipleSelection, pdflib::kMultiSelect);
  });
}

KVNResultCode KVNPDFDropDownListCreate(KVNPDFDocument document, const KVNPDFDropDownListData* data,
                                       KVNPDFField* field) {
  return CreateField(document, data, field, FieldKind::DropDownList,
                     [](FormField& field, const KVNPDFDropDownListData& data) {
                       // PDF has a flag against spell checking, not for it, so that switch is
                       // turned round: the flag is set unless the host gives 1. The other two map
                       // directly.
                       field.settings.flags |= Flag(data.m_bEditable, pdflib::kEditable) |
                                               (data.m_bSpellCheck == 1 ? 0u : uint32_t{pdflib::kNoSpellCheck}) |
                                               Flag(data.m_bCommitOnSelChange, pdflib::kCommitAtOnce);
                     });
}

KVNResultCode KVNPDFDigitalSignatureCreate(KVNPDFDocument document, const KVNPDFDigitalSignatureData* data,
                                           KVNPDFField* field) {
  // Nothing to complete: a signature field has just the settings common to all kinds.
  return CreateField(document, data, field, FieldKind::Signature, [](FormField&, const KVNPDFDigitalSignatureData&) {});
}

// --- placed

KVNResultCode KVNPDFPageInsertButton(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle) {
  return InsertField(page, field, rectangle);
}
KVNResultCode KVNPDFPageInsertTextField(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle) {
  return InsertField(page, field, rectangle);
}
KVNResultCode KVNPDFPageInsertButtonInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFField field, int32_t row,
                                            int32_t column) {
  return InsertFieldInTable(page, table, field, row, column);
}
KVNResultCode KVNPDFPageInsertTextFieldInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFField field, int32_t row,
                                               int32_t column) {
  return InsertFieldInTable(page, table, field, row, column);
}
KVNResultCode KVNPDFPageInsertCheckBox(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle) {
  return InsertField(page, field, rectangle);
}
KVNResultCode KVNPDFPageInsertRadioButton(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle) {
  return InsertField(page, field, rectangle);
}
KVNResultCode KVNPDFPageInsertListBox(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle) {
  return InsertField(page, field, rectangle);
}
KVNResultCode KVNPDFPageInsertDropDownList(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle) {
  return InsertField(page, field, rectangle);
}
KVNResultCode KVNPDFPageInsertDigitalSignature(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle) {
  return InsertField(page, field, rectangle);
}

// --- changed

KVNResultCode KVNPDFTextFieldSetValue(KVNPDFField field, const char* value) {
  return Call([&] {
    // The object can be const because the change goes to the PDF dictionary behind placed. The
    // settings keep the value the field was made with.
    const FormField& object = NeedPlaced(field);
    SetFieldValue(*object.document, object.placed, TextFromHost(value));
  });
}

KVNResultCode KVNPDFButtonSetLabel(KVNPDFField field, const char* label) {
  // A label takes the same way as a text value: SetFieldValue gets the widget and is left to tell
  // the kinds apart.
  return KVNPDFTextFieldSetValue(field, label);
}

KVNResultCode KVNPDFButtonSetIcon(KVNPDFField field, KVNPDFImage image) {
  return Call([&] {
    const FormField& object = NeedPlaced(field);
    SetButtonIcon(*object.document, object.placed, NeedFor<Image>(*object.document, image).Form());
  });
}

// A web address and a script may stand side by side.
KVNResultCode KVNPDFButtonAddAction(KVNPDFField field, KVNPDFAction action) {
  return Call([&] {
    const FormField& object = Need<FormField>(field);
    const Action& added = Need<Action>(action);
    // Need above accepts a field that isn't placed yet, and this is where such a field is turned
    // down, before anything is written.
    pdflib::Object widget = NeedPlaced(field).placed;
    // An address wins: an action that has both gets just its link set. To have both on one button,
    // the host adds two actions.
    if (!added.url.empty()) return SetClickLink(widget, added.url);
    // A link has returned above, so it doesn't bring the scene lookup into the document.
    AddSceneLookup(*object.document);
    SetClickScript(*object.document, widget, added.script);
  });
}

KVNResultCode KVNPDFFieldSetLayer(KVNPDFField field, KVNPDFLayer layer) {
  return Call([&] {
    FormField& object = NeedPlaced(field);
    // Writes the entry that FormField::layer reads back, so the layer is known to the document and
    // not kept in the object.
    object.placed.Set("OC", NeedFor<Layer>(*object.document, layer).group);
  });
}

// --- by name

KVNResultCode KVNPDFPageFieldTextSetValue(KVNPDFPage page, const char* field, const char* value) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    // The widget is found by name on this page, without a field handle, so this also works for
    // fields that were in the PDF before it was opened.
    SetFieldValue(*object.document, NeedField(object, field), TextFromHost(value));
  });
}

KVNResultCode KVNPDFPageFieldButtonSetLabel(KVNPDFPage page, const char* field, const char* label) {
  return KVNPDFPageFieldTextSetValue(page, field, label);
}

KVNResultCode KVNPDFPageFieldSetVisibility(KVNPDFPage page, const char* field, uint8_t visible) {
  return Call([&] {
    pdflib::Object widget = NeedField(Need<Page>(page), field);
    const int64_t flags = widget["F"].Integer();
    // Just the hidden bit changes. A printed, hidden field has flags 6: showing it gives 4, hiding
    // it again gives 6. The mask is widened before it is inverted, so that the upper bits of the
    // 64-bit value survive. Values other than 1 hide the field.
    widget.Set("F", visible == 1 ? flags & ~int64_t{pdflib::kHidden} : flags | pdflib::kHidden);
  });
}

KVNResultCode KVNPDFPageFieldButtonSetIcon(KVNPDFPage page, const char* field, KVNPDFImage image) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    const pdflib::Object widget = NeedField(object, field);
    SetButtonIcon(*object.document, widget, NeedFor<Image>(*object.document, image).Form());
  });
}

KVNResultCode KVNPDFPageFieldButtonSetIconFromStream(KVNPDFPage page, const char* field, const char* bytes,
                                                     int32_t size, uint32_t format) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    // The field is looked up before the image is added, so a wrong name doesn't leave an unused
    // image in the document.
    const pdflib::Object widget = NeedField(object, field);
    // The size is signed. Without this check, -1 would turn into an enormous length in the cast
    // below.
    Require(bytes && size > 0, KVNPDF_BAD_PARAMETERS);
    const Image& image = AddImage(*object.document, {bytes, static_cast<size_t>(size)}, format);
    SetButtonIcon(*object.document, widget, image.Form());
  });
}

KVNResultCode KVNPDFPageFieldListAddItem(KVNPDFPage page, const char* field, const char* shown, const char* exported) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    // The shown text is required, while the exported one is passed on unchecked.
    Require(shown, KVN_INVALID_ENTITY_NULL);
    const pdflib::Object widget = NeedField(object, field);
    pdflib::AppendListItem(widget, TextFromHost(shown), TextFromHost(exported));
    // A field can have several widgets, also on other pages, and all of them show the same items.
    // Each is therefore drawn anew, not just the one found here.
    for (const pdflib::Object& each : pdflib::WidgetsOf(pdflib::FieldOf(widget)))
      pdflib::DrawAppearance(object.document->file, each);
  });
}

KVNResultCode KVNPDFPageFieldSet3DAnnot(KVNPDFPage page, const char* field, KVNPDF3DAnnot annotation) {
  return Call([&] {
    const Page& object = Need<Page>(page);
    auto& placed = NeedFor<Annotation3D>(*object.document, annotation);
    const pdflib::Object widget = NeedField(object, field);
    // The field serves as a placeholder: the scene takes its rectangle. That has to be read before
    // the widget is removed, and if placing fails, the field is still there.
    placed.PlaceOn(object, pdflib::PlaceOf(object.document->file, widget));
    object.page.Remove(widget);
  });
}

// --- found

KVNResultCode KVNPDFPageGetFields(KVNPDFPage page, uint32_t* count, KVNPDFField** fields) {
  return Call([&] {
    Require(count && fields, KVN_INVALID_ENTITY_NULL);
    // A null page means that the caller gives back an array from an earlier call. Its pointer is
    // set to null before the memory is freed, so it can't be freed twice through the same
    // variable. The count must be given here too but isn't changed.
    if (!page) {
      Require(*fields, KVN_INVALID_ENTITY_NULL);
      return FreeAllocated(std::exchange(*fields, nullptr));
    }
    const Page& object = Need<Page>(page);
    std::vector<FormField*> found;
    for (const pdflib::Object& annotation : object.page.Annotations())
      if (annotation["Subtype"].IsName("Widget")) found.push_back(&FieldOf(object, annotation));
    // The caller gets an array of handles and returns it by calling again with a null page. The
    // fields themselves stay with the document.
    CopyHandles(found, *fields, *count);
  });
}

KVNResultCode KVNPDFPageGetField(KVNPDFPage page, const char* name, KVNPDFField* field) {
  if (field) *field = nullptr;
  return Call([&] {
    const Page& object = Need<Page>(page);
    Require(name && field, KVN_INVALID_ENTITY_NULL);
    // An empty name has an error code of its own, different from that for a null one.
    Require(*name, KVN_INVALID_DATA);
    *field = HandleOf(&FieldOf(object, NeedField(object, name)));
  });
}

KVNResultCode KVNPDFFieldGetInformation(KVNPDFField field, KVNPDFFieldData* data) {
  return Call([&] {
    // Need and not NeedPlaced, so a field can be asked about before it is inserted.
    const auto& object = Need<FormField>(field);
    CheckData(data);
    const std::optional<FieldKind> kind = object.field_kind();
    // A widget that just looks like a field has no kind and is reported with all bits set.
    data->m_eFieldType = kind ? static_cast<uint32_t>(*kind) : ~0u;
    const std::string name = object.name();
    // One byte is kept for the closing zero. A cut inside a UTF-8 character moves back to its
    // start: with an array of 8, "abcdefé" has é in bytes 6 and 7, byte 7 continues a character,
    // so the size drops from 7 to 6 and "abcdef" is left.
    size_t size = std::min(name.size(), sizeof data->m_acName - 1);
    while (size > 0 && size < name.size() && (name[size] & 0xC0) == 0x80) --size;  // whole characters only
    std::memcpy(data->m_acName, name.data(), size);
    data->m_acName[size] = 0;
    const pdflib::Rectangle r = object.rectangle();
    // The order is left, bottom, right, top. The casts cut off fractions, so 10.9 is reported as
    // 10.
    data->m_sRect = {sizeof data->m_sRect, static_cast<int32_t>(r.left), static_cast<int32_t>(r.bottom),
                     static_cast<int32_t>(r.right), static_cast<int32_t>(r.top)};
  });
}
