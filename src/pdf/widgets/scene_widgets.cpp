#include "pdf/widgets/scene_widgets.h"

#include <kvnlibs/pdf_form.h>

#include "pdf/annotation_item.h"
#include "pdf/call.h"
#include "pdf/scene/annotation3d.h"
#include "pdf/scripts/places.h"
#include "pdf/scripts/script.h"
#include "pdf/scripts/script_store.h"
#include "pdf/scripts/texts.h"

namespace kvn::pdf {

std::string SceneWidget::uid() const { return annotation_.annotation() ? UidOf(annotation_.annotation()) : ""; }

std::string SceneWidget::InstanceScriptIn(std::string_view map) const {
  const std::string script = annotation_.annotation() ? ControlScript() : "";
  return script.empty() ? script : script + "  docObject." + std::string(map) + "[" + Quoted(uid()) + "] = control;\n";
}

void SceneWidget::AddToScene(std::initializer_list<std::pair<const char*, std::string>> sections) const {
  if (!annotation_.annotation()) return;
  std::string script = SceneScriptOf(annotation_.annotation());
  for (const auto& [name, content] : sections) SetSection(script, name, content);
  SetSceneScript(*document, annotation_.annotation(), script);
}

// --- nodes

int32_t SceneNodes::type() const { return kKVNPDFWidget3DNodeScene; }

Widget::ScriptClass SceneNodes::script_class() const {
  return {"zb7nControl3DAnnot", ", " + Quoted(annotation_.name())};
}

std::string SceneNodes::InstanceScript() const {
  const std::string script = InstanceScriptIn("mapAnnot3DControls");
  return script.empty() || !selects_what_markups_mean ? script : script + "  control.bPMICrossSelect = true;\n";
}

void SceneNodes::WriteEventScripts() const {
  AddToScene({{place::kStandardEvents, StandardEventsScript()},
              {place::kSceneHelper, std::string(kScript_scene_helper)},
              {place::kSelection, std::string(kScript_scene_selection)},
              {place::kNodes, std::string(kScript_scene_nodes)}});
}

// --- views

int32_t SceneViews::type() const { return kKVNPDFWidget3DViewList; }

Widget::ScriptClass SceneViews::script_class() const {
  return {"zb7nControl3DAnnotViewList",
          ", " + Quoted(uid()) + ", " + Quoted(annotation_.name()) + (has_transitions ? ", true" : ", false")};
}

std::string SceneViews::InstanceScript() const { return InstanceScriptIn("mapAnnot3DViewControls"); }

void SceneViews::WriteEventScripts() const {
  AddToScene({{place::kStandardEvents, StandardEventsScript()}, {place::kViews, std::string(kScript_scene_views)}});
}

}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

KVNResultCode KVNPDF3DAnnotGet3DNodeScene(KVNPDF3DAnnot annotation, KVNPDFWidget* widget) {
  if (widget) *widget = nullptr;
  return Call([&] {
    auto& object = Need<Annotation3D>(annotation);
    Require(widget, KVN_INVALID_ENTITY_NULL);
    *widget = HandleOf(&object.nodes());
  });
}

KVNResultCode KVNPDF3DAnnotGet3DViewList(KVNPDF3DAnnot annotation, KVNPDFWidget* widget) {
  if (widget) *widget = nullptr;
  return Call([&] {
    auto& object = Need<Annotation3D>(annotation);
    Require(widget, KVN_INVALID_ENTITY_NULL);
    *widget = HandleOf(&object.views());
  });
}

KVNResultCode KVNPDF3DAnnotActivatePMICrossHighlightAndSelect(KVNPDF3DAnnot annotation, uint8_t active) {
  return Call([&] { Need<Annotation3D>(annotation).nodes().selects_what_markups_mean = active == 1; });
}

KVNResultCode KVNPDF3DViewListEnableViewTransitions(KVNPDFWidget view_list, uint8_t enabled) {
  return Call([&] { Need<SceneViews>(view_list).has_transitions = enabled == 1; });
}
