#include <kvnlibs/pdf_script.h>

#include <charconv>
#include <cmath>

#include "pdf/annotation_item.h"
#include "pdf/call.h"
#include "pdf/scene/annotation3d.h"
#include "pdf/scripts/action.h"
#include "pdf/scripts/places.h"
#include "pdf/scripts/script.h"
#include "pdf/scripts/script_store.h"
#include "pdflib/action.h"

namespace kvn::pdf {
namespace {

// As scripts name them.
constexpr const char* kRenderingStyles[] = {"transparent bounding box",
                                            "solid",
                                            "transparent",
                                            "solid wireframe",
                                            "illustration",
                                            "solid outline",
                                            "shaded illustration",
                                            "bounding box",
                                            "transparent bounding box outline",
                                            "wireframe",
                                            "shaded wireframe",
                                            "transparent wireframe",
                                            "hidden wireframe",
                                            "vertices",
                                            "shaded vertices"};

// The player of an animation that the 3D stream brings along.
constexpr const char* kNativePlayer = R"js();
if (theAnimation) scene.activateAnimation(theAnimation);
else theAnimation = {length: 0};  // the stream has fewer: then nothing moves

_zb7n_timer = new TimeEventHandler();
var _zb7n_isPlaying = false, _zb7n_targetTime = theAnimation.length;
theAnimation.currentTime = 0.0;
_zb7n_timer.onEvent = function (event) {
  if (!_zb7n_isPlaying) return;
  theAnimation.currentTime += event.deltaTime;
  if (theAnimation.currentTime >= _zb7n_targetTime) {
    theAnimation.currentTime = _zb7n_targetTime;
    _zb7n_isPlaying = false;
  }
};
runtime.addEventHandler(_zb7n_timer);
var play = function (start) {
  theAnimation.currentTime = start;
  _zb7n_isPlaying = true;
};
var playSequence = function (start, end) {
  theAnimation.currentTime = start;
  _zb7n_targetTime = end;
  _zb7n_isPlaying = true;
};
var pause = function () {
  if (theAnimation.currentTime >= theAnimation.length) theAnimation.currentTime = 0.0;
  _zb7n_isPlaying = false;
};
var restart = function (start) {
  theAnimation.currentTime = start;
  _zb7n_targetTime = theAnimation.length;
  _zb7n_isPlaying = true;
};
)js";

// With a point whatever the host's language is.
std::string SecondsText(double value) {
  Require(std::isfinite(value), KVNPDF_BAD_PARAMETERS);
  char text[32];
  return {text, std::to_chars(text, std::end(text), value, std::chars_format::general, 6).ptr};
}

// A script that finds the scene of the annotation, and does something with it.
std::string SceneScript(const Annotation3D& annotation, const std::string& body) {
  Require(static_cast<bool>(annotation.annotation()), KVNPDF_ANNOT_NOT_INSERTED);
  return "var c3d = _zb7nSTD_getAnnot3DContext(this, " + Quoted(annotation.name()) + ", " +
         Quoted(UidOf(annotation.annotation())) + ");\nif (c3d != undefined)\n{\n" + body + "\n}\n";
}

// The body is made by body(const D&, const Annotation3D&) and runs in the scene.
template <class D, class Body>
KVNResultCode CreateAction(const D* data, KVNPDFAction* action, Body&& body) noexcept {
  if (action) *action = nullptr;
  return Call([&] {
    CheckData(data);
    Require(action, KVN_INVALID_ENTITY_NULL);
    const Annotation3D& annotation = Need<Annotation3D>(data->m_p3DAnnot, KVNPDF_BAD_PARAMETERS);
    const std::string script = SceneScript(annotation, body(*data, annotation));
    *action = HandleOf(&annotation.document->Add<Action>(script, std::string()));
  });
}

}  // namespace

void SetAction(const Document& document, pdflib::Object annotation, const Action& action) {
  if (action.url.empty()) {
    AddSceneLookup(document);
    annotation.Set("A", pdflib::ScriptAction(document.file, action.script));
    return;
  }
  annotation.Set("A", pdflib::UriAction(action.url));
  annotation.Set("T", pdflib::Text("Weblink"));
  annotation.Set("TU", pdflib::Text("Weblink"));
}

}  // namespace kvn::pdf

using namespace kvn;
using namespace kvn::pdf;

KVNResultCode KVNPDFActionSetViewCreate(const KVNPDFActionSetViewData* data, KVNPDFAction* action) {
  return CreateAction(data, action, [](const KVNPDFActionSetViewData& data, const Annotation3D&) {
    Require(data.m_pcViewName || data.m_iViewIndex != -1, KVNPDF_INVALID_VIEW_INDEX);
    const std::string view =
        data.m_pcViewName ? Quoted(TextFromHost(data.m_pcViewName)) : std::to_string(data.m_iViewIndex);
    return "  c3d.runtime.setView(" + view + ", " + (data.m_bAnimate == 1 ? "true" : "false") + ");";
  });
}

KVNResultCode KVNPDFActionStartAnimationCreate(const KVNPDFActionStartAnimationData* data, KVNPDFAction* action) {
  return CreateAction(data, action, [](const KVNPDFActionStartAnimationData& data, const Annotation3D& annotation) {
    const std::string range = SecondsText(data.m_dStartTime) + ", " + SecondsText(data.m_dEndTime);
    const std::string index = std::to_string(data.m_uiAnimationIndex);
    if (data.m_bNativeAnimation == 1 && annotation.artwork().plays_model_animations())  // no stream can hold them
      return "c3d.stFirstAnimToPlay = c3d.stLastAnimToPlay = " + index + ";\nc3d.playSequence(" + range + ");";
    if (data.m_bNativeAnimation == 1) {
      SetSceneSection(*annotation.document, annotation.annotation(), place::kNativeAnimation,
                      "\n// set animation\ntheAnimation = scene.animations.getByIndex(" + index + kNativePlayer);
      if (data.m_dEndTime == -1) return "c3d.play(" + SecondsText(data.m_dStartTime) + ");";
      return "c3d.playSequence(" + range + ");";
    }
    if (data.m_pcAnimationName) {
      // The scene knows the names; one that it hasn't got starts the first animation.
      const std::string name = Quoted(TextFromHost(data.m_pcAnimationName));
      return "var anim = 0;\nfor (var i = 0; i < c3d.aAnimName.length; i++)\n  if (c3d.aAnimName[i] == " + name +
             ") anim = i;\nc3d.playAnims(anim, anim);";
    }
    if (data.m_uiAnimationIndex == 0xffffffff) return "c3d.stLastAnimToPlay = -1;\nc3d.playSequence(" + range + ");";
    return "c3d.playAnims(" + index + ", " + index + ");";
  });
}

KVNResultCode KVNPDFActionPauseAnimationCreate(const KVNPDFActionPauseAnimationData* data, KVNPDFAction* action) {
  return CreateAction(data, action, [](const auto&, const Annotation3D&) { return "c3d.runtime.pause();"; });
}

KVNResultCode KVNPDFActionResumeAnimationCreate(const KVNPDFActionResumeAnimationData* data, KVNPDFAction* action) {
  return CreateAction(data, action, [](const auto&, const Annotation3D&) { return "c3d.runtime.play();"; });
}

KVNResultCode KVNPDFActionSetRenderingStyleCreate(const KVNPDFActionSetRenderingStyleData* data, KVNPDFAction* action) {
  return CreateAction(data, action, [](const KVNPDFActionSetRenderingStyleData& data, const Annotation3D&) {
    Require(data.m_eRenderingStyle < std::size(kRenderingStyles), KVNPDF_BAD_PARAMETERS);
    return std::string("c3d.scene.renderMode = \"") + kRenderingStyles[data.m_eRenderingStyle] + "\";";
  });
}

KVNResultCode KVNPDFActionLaunchURLCreate(const KVNPDFActionLaunchURLData* data, KVNPDFAction* action) {
  if (action) *action = nullptr;
  return Call([&] {
    CheckData(data);
    Require(action, KVN_INVALID_ENTITY_NULL);
    Require(data->m_pcURL && *data->m_pcURL, KVNPDF_BAD_PARAMETERS);
    *action = HandleOf(kernel::Make<Action>(std::string(), TextFromHost(data->m_pcURL)).Release());
  });
}
