// The nodes and the views of a 3D annotation as widgets: picking one chooses its row of a data table, and the other way
// round. The annotation must be on a page by the time that the document is saved.
#pragma once

#include <string>

#include "pdf/widgets/widget.h"

namespace kvn::pdf {

class Annotation3D;

class SceneWidget : public Widget {
 public:
  SceneWidget(const Annotation3D& annotation) : annotation_(annotation) {}
  pdflib::Rectangle rectangle() const override { return {}; }

 protected:
  std::string uid() const;  // empty until the annotation is on a page
  // What makes the object and puts it into a map of the document by the UID, where the scene looks for it.
  std::string InstanceScriptIn(std::string_view map) const;
  // Sections for the script of the scene.
  void AddToScene(std::initializer_list<std::pair<const char*, std::string>> sections) const;

  const Annotation3D& annotation_;
};

class SceneNodes final : public Of<SceneWidget, Kind::PdfSceneNodes> {
 public:
  using Of::Of;
  int32_t type() const override;
  std::string name() const override { return uid(); }
  std::string InstanceScript() const override;
  void WriteEventScripts() const override;

  bool selects_what_markups_mean = false;

 protected:
  ScriptClass script_class() const override;
};

class SceneViews final : public Of<SceneWidget, Kind::PdfSceneViews> {
 public:
  using Of::Of;
  int32_t type() const override;
  std::string name() const override { return "V_" + uid(); }
  std::string InstanceScript() const override;
  void WriteEventScripts() const override;

  bool has_transitions = true;

 protected:
  ScriptClass script_class() const override;
};

}  // namespace kvn::pdf
