// Annotations and saved views as a JT file has them: drawn lines and texts, with the properties of both.
#pragma once

#include <optional>

#include "kernel/formats/jt/bytes.h"

namespace kvn::kernel::jt {

// What references can lead to, numbered as they do.
enum class Subject : uint8_t {
  Dimension,
  Text,
  Datum,
  DatumTarget,
  ToleranceFrame,
  LineWeld,
  SpotWeld,
  MeasurementPoint,
  SurfaceFinish,
  Locator,
  ReferenceGeometry,
  CoordinateSystem,
  Group,
  Edge = 15,
  Face = 16,
  View = 17,
  Other = 18,
  Component = 21
};

using PmiProperties = std::vector<std::pair<std::string, std::string>>;
const std::string* Find(const PmiProperties& properties, std::string_view key);  // null for none

// The colours of a sketch, and lists of our own where it has several.
inline constexpr std::string_view kLineColor = "PMIGeometryColor", kTextColor = "PMITextForegroundColor",
                                  kLineColors = "lineColors", kTextColors = "textColors";

// Of ours, beside what a view shows: the plane that its annotations lie on.
inline constexpr std::string_view kViewPlane = "viewPlane", kViewPlaneX = "viewPlaneX", kViewPlaneY = "viewPlaneY",
                                  kIsAnnotationView = "isAnnotationView";

// A face or edge of a part, by its number there.
struct Piece {
  bool is_edge;
  uint32_t number;
  int32_t owner;  // words for the component that has it, or -1

  auto operator<=>(const Piece&) const = default;
};

struct Sketch {
  struct Text {
    int32_t words;
    int32_t font;
    Vec2 origin, right, up;  // corners of its box on the plane; one point for a text that the lines show
  };

  Subject subject;
  int32_t name = -1;
  std::optional<Placement> plane = {};
  std::vector<Text> texts = {};
  std::vector<std::vector<Vec3>> lines = {}, fillings = {};  // these close
  std::array<Vec3, 4> vectors = {};  // of points to weld and to measure: where, and directions there
  PmiProperties properties = {};
  std::vector<Piece> pieces = {};   // that it is about
  std::vector<size_t> others = {};  // sketches that it refers to, such as its datums
};

// Annotations and pieces of parts that belong together.
struct DesignGroup {
  int32_t name;
  std::vector<size_t> sketches = {};
  std::vector<Piece> pieces = {};
};

struct SavedView {
  int32_t name;
  Vec3 direction, eye, target;
  double angle;     // by which it is turned about the line of sight, in degrees
  double diameter;  // of what it shows; 0 for unknown
  PmiProperties properties;
  std::vector<size_t> sketches;  // that it shows
  // Words for the names of components that it shows; or that it hides, while it shows all others.
  std::vector<int32_t> shown, hidden;
};

struct Pmi {
  std::string WordsAt(int32_t number) const;  // none have -1

  std::vector<std::string> words;
  std::vector<Sketch> sketches;
  std::vector<SavedView> views;
  std::vector<DesignGroup> groups;
  std::vector<std::pair<int32_t, int32_t>> attributes;  // words for key and value
  size_t fillings = 0;                                  // that nobody here understands
};

Pmi ReadPmi(Bytes& in);

}  // namespace kvn::kernel::jt
