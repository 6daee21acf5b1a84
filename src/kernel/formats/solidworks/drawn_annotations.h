// Annotations as SolidWorks drew them: records of lines and texts, in metres.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/load_budget.h"
#include "kernel/formats/shared/annotation_sketch.h"
#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::solidworks {

struct DrawnText {
  std::string words;  // or a sign
  bool is_sign = false;
  std::string font;
  uint8_t font_attributes = 0;
  Color color;
  Vec3 corner;                     // the lower left one
  std::optional<Placement> plane;  // nothing where it turns to the viewer
  double size = 0;                 // of a sign: its own; of a text that of its font
  double width = 0;                // of a text, in a scale that the drawing has for all of them
};

struct DrawnAnnotation {
  AnnotationKind kind = AnnotationKind::Note;
  uint32_t orientation = 0;  // in which it is written
  std::vector<uint32_t> subjects;
  std::vector<DrawnText> texts;
  std::vector<AnnotationSketch::Line> lines, areas;
  bool is_boxed = false;
  std::optional<Vec3> middle;  // of its texts
};

constexpr std::string_view kTextMark = "\xFF\xFE\xFF";
std::string ReadText(Bytes& in);

// What was drawn before the bodies: annotations, and the views that show them. The functions here and in saved_views.h
// read that.
std::string_view AnnotationsIn(std::string_view lists);
// Where they begin; npos where there are none.
size_t FirstAnnotationIn(std::string_view drawings);

// What can't be read is reported.
std::vector<DrawnAnnotation> ReadDrawnAnnotations(std::string_view drawings, Quota& nodes);

// Texts tell how wide they are in a scale that went with the size of the part when they were drawn: the same for all.
double ScaleOf(const std::vector<DrawnAnnotation>& all);

}  // namespace kvn::kernel::solidworks
