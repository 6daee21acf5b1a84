// What SolidWorks drew of a part when it was saved: the bodies that are shown, with their names.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kernel/formats/shared/shape_items.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::solidworks {

// What the designer gave a part as a whole. Its bodies tell the colour, but not how transparent they are.
Look LookOfPart(std::string_view configuration);
// How it was drawn as a whole: designers may change that without the bodies hearing of it.
Look LookOfDrawing(std::string_view lists);

// The mesh of a face.
struct DrawnFace {
  uint32_t number = 0;      // as annotations call it
  uint32_t identifier = 0;  // of the face, in its body
  std::optional<Color> color;
};
std::vector<DrawnFace> DrawnFacesIn(std::string_view lists);

class DrawnBodies {
 public:
  explicit DrawnBodies(std::string_view lists);

  // The one that has at least half of these points, in metres and with a tolerance: neighbours may have corners in
  // common. Nothing for a hidden body.
  std::optional<size_t> Find(const std::vector<Vec3>& corners) const;
  // Until 2013 files don't tell where one body ends: all are one then, without a name.
  const std::string& NameOf(size_t body) const { return names_[body]; }
  size_t face_count() const { return face_count_; }

 private:
  std::vector<std::string> names_;
  size_t face_count_ = 0;
  std::vector<std::pair<uint64_t, uint32_t>> points_;  // by their cells in space, each with its body
};

}  // namespace kvn::kernel::solidworks
