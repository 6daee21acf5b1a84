// Widgets through the interface: what they are, what they show of data tables, and what they do to each other.
#include <kvnlibs/pdf_table.h>

#include "pdf/call.h"
#include "pdf/scene/annotation3d.h"
#include "pdf/widgets/data_table.h"
#include "pdf/widgets/fields.h"
#include "pdf/widgets/form_field.h"

using namespace kvn;
using namespace kvn::pdf;

namespace {

KVNResultCode Bind(KVNPDFWidget widget, KVNPDFDataTable table, uint32_t count, const uint32_t* columns,
                   const char* default_text = nullptr, uint32_t max_count = ~0u) {
  return Call([&] {
    Widget& object = Need<Widget>(widget);
    DataTable& shown = NeedFor<DataTable>(*object.document, table);
    Require(columns, KVN_INVALID_ENTITY_NULL);
    Require(count >= 1 && count <= max_count, KVN_INVALID_DATA);
    object.BindTo(shown, {columns, columns + count}, TextFromHost(default_text));
  });
}

}  // namespace

KVNResultCode KVNPDFWidgetGetType(KVNPDFWidget widget, int32_t* type) {
  return Call([&] {
    const auto& object = Need<Widget>(widget);
    Require(type, KVN_INVALID_ENTITY_NULL);
    *type = object.type();
  });
}

KVNResultCode KVNPDFWidgetGetName(KVNPDFWidget widget, char** name) {
  return Call([&] {
    Require(name, KVN_INVALID_ENTITY_NULL);
    if (!widget) return FreeAllocated(std::exchange(*name, nullptr));
    const std::string text = Need<Widget>(widget).name();
    Require(!text.empty(), KVN_ERROR);
    *name = CopyText(text);
  });
}

KVNResultCode KVNPDFWidgetGetPosition(KVNPDFWidget widget, KVNPDFRectDoubleData* position) {
  return Call([&] {
    CheckData(position);
    const pdflib::Rectangle r = Need<Widget>(widget).rectangle();
    *position = {sizeof *position, r.left, r.bottom, r.right, r.top};
  });
}

// --- bound to data tables

KVNResultCode KVNPDFTextFieldBindToTable(KVNPDFWidget field, KVNPDFDataTable table, uint32_t column) {
  return Bind(field, table, 1, &column);
}
KVNResultCode KVNPDFListBoxBindToTable(KVNPDFWidget field, KVNPDFDataTable table, uint32_t column) {
  return Bind(field, table, 1, &column);
}
KVNResultCode KVNPDFDropDownListBindToTable(KVNPDFWidget field, KVNPDFDataTable table, uint32_t column) {
  return Bind(field, table, 1, &column);
}
KVNResultCode KVNPDF3DNodeSceneBindToTable(KVNPDFWidget node_scene, KVNPDFDataTable table, uint32_t column) {
  return Bind(node_scene, table, 1, &column);
}
// An icon, and perhaps a label.
KVNResultCode KVNPDFButtonBindToTable(KVNPDFWidget button, KVNPDFDataTable table, uint32_t count,
                                      const uint32_t* columns) {
  return Bind(button, table, count, columns, nullptr, 2);
}
KVNResultCode KVNPDFScrollTableBindToTable(KVNPDFWidget scroll_table, KVNPDFDataTable table, uint32_t count,
                                           const uint32_t* columns) {
  return Bind(scroll_table, table, count, columns);
}
KVNResultCode KVNPDFDataFilterWidgetBindToTable(KVNPDFWidget filter, KVNPDFDataTable table, uint32_t count,
                                                const uint32_t* columns, const char* default_text) {
  return Bind(filter, table, count, columns, default_text);
}
// The next two show tables of views, whose first columns are always the same.
KVNResultCode KVNPDF3DViewListBindToTable(KVNPDFWidget view_list, KVNPDFDataTable table) {
  constexpr uint32_t kColumns[] = {0, 1};
  return Bind(view_list, table, 2, kColumns);
}
KVNResultCode KVNPDF3DViewCarouselBindToTable(KVNPDFWidget carousel, KVNPDFDataTable table) {
  constexpr uint32_t kColumns[] = {0, 1, 2, 3};
  return Bind(carousel, table, 4, kColumns);
}

KVNResultCode KVNPDFPageGetDataFilterFromDropDownListField(KVNPDFPage page, const char* field, KVNPDFWidget* filter) {
  if (filter) *filter = nullptr;
  return Call([&] {
    const Page& object = Need<Page>(page);
    Require(field && filter, KVN_INVALID_ENTITY_NULL);
    Require(*field, KVN_INVALID_DATA);
    const pdflib::Object widget = NeedField(object, field);
    Require(pdflib::KindOf(widget) == pdflib::FieldKind::DropDownList, KVNPDF_UNKNOWN_FIELD);
    *filter = HandleOf(&object.document->Add<DataFilter>(widget));
  });
}

// --- reacting to each other

KVNResultCode KVNPDFWidgetSetTargetBehaviour(KVNPDFWidget source, KVNPDFWidget target, uint32_t behaviour) {
  return Call([&] {
    Widget& object = Need<Widget>(target);
    object.ReactTo(source ? &NeedFor<Widget>(*object.document, source) : nullptr, behaviour);
  });
}

KVNResultCode KVNPDFCheckBoxSetForFitSelectedMode(KVNPDFField check_box, KVNPDF3DAnnot annotation) {
  return Call([&] {
    FormField& object = Need<FormField>(check_box);
    const SceneNodes& nodes = NeedFor<Annotation3D>(*object.document, annotation).nodes();
    object.click_script = [&nodes] {
      const std::string control = nodes.ControlInScript();
      return "if (" + control + ") " + control + ".bFitSelectedMode = event.target.value != \"Off\";\n";
    };
    object.Register();
  });
}
