// Views of a 3D artwork: where from and how it shows the model.
#pragma once

#include <kvnlibs/pdf_3d.h>

#include <optional>

#include "kernel/geometry/vector.h"
#include "kernel/markup/view.h"
#include "pdf/document.h"
#include "pdflib/annotation3d.h"

namespace kvn::pdf {

struct Sphere {
  kernel::Vec3 center;
  double radius;
};

// What a view may leave to the annotation that shows it.
struct Display {
  pdflib::Color background;
  uint32_t rendering_mode, lighting;  // KVNPDFRenderingMode, KVNPDFLighting
};

class View final : public Of<Part, Kind::PdfView3D> {
 public:
  View() { record.nodes.emplace(); }

  // Only what the view doesn't say itself.
  void Complete(const Display& display);
  // Writes the view as an entry of the document.
  const pdflib::Object& Write(const pdflib::View3D& as);
  const pdflib::Object& Write() { return Write(record); }

  // For the other views: a view's own annotations stand below a node that has its name.
  const std::shared_ptr<const pdflib::NodeState3D>& HiddenAnnotations();

  pdflib::View3D record;
  bool is_default = false;
  bool is_automatic = false;                // made because there was no other
  kernel::Weak<const kernel::View> source;  // of the model, when it comes from there
  pdflib::Object written;

 private:
  std::shared_ptr<const pdflib::NodeState3D> hidden_annotations_;
};

View& AddView(Document& document, const KVNPDFViewData& data);

// Names in a PDF; empty for codes that there aren't.
std::string_view RenderingModeName(uint32_t mode);
std::string_view LightingName(uint32_t lighting);

// A perspective camera; the caller sets what else it wants. An up vector that isn't perpendicular is turned.
pdflib::Camera3D LookAt(kernel::Vec3 position, kernel::Vec3 target, kernel::Vec3 up);
// The whole sphere from the front, right and above.
pdflib::Camera3D LookAtAll(const Sphere& sphere);

}  // namespace kvn::pdf
