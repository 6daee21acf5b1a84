// Annotations as SolidWorks drew them: records of lines and texts, in metres.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/load_budget.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::solidworks {

struct DrawnText {
  std::string text;  // or the sign
  bool is_sign = false;
  std::string font;
  Vec3 corner;                     // the lower left one
  std::optional<Placement> plane;  // nothing where it turns to the viewer
  double size = 0;                 // of a sign: its own; of a text that of its font
  double width = 0;                // of a text, in a scale that the drawing has for all of them
  uint32_t color = 0;
};

struct DrawnShape {
  std::vector<Vec3> points;
  bool is_filled = false;
  uint32_t color = 0;
};

struct DrawnAnnotation {
  uint32_t view = 0;
  bool is_dimension = false;
  std::vector<uint32_t> subjects;
  std::vector<DrawnText> texts;
  std::vector<DrawnShape> shapes;
  std::optional<Vec3> middle;  // of its texts
};

constexpr std::string_view kTextMark = "\xFF\xFE\xFF";
std::string ReadText(Bytes& in);

// Where they begin; npos where there are none.
size_t FirstAnnotationIn(std::string_view lists);

// What can't be read is reported.
std::vector<DrawnAnnotation> ReadDrawnAnnotations(std::string_view lists, Quota& nodes);

// Texts tell how wide they are in a scale that went with the size of the part when they were drawn: the same for all.
double ScaleOf(const std::vector<DrawnAnnotation>& all);

// Fonts are told in points, but texts were measured on a screen with more dots to the inch.
constexpr double kScreen = 96. / 72, kLine = 1.2;

}  // namespace kvn::kernel::solidworks
