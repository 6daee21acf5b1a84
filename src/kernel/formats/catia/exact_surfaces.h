// The free surfaces of a part. Nothing that is displayed names them: a face knows its own by its points.
#pragma once

#include <Geom_Surface.hxx>
#include <string_view>
#include <vector>

#include "kernel/formats/catia/exact_geometry.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::catia {

class ExactSurfaces {
 public:
  // Of the container CGMGeom: what the modeller has made in all the steps that led to the part.
  explicit ExactSurfaces(std::string_view modelled);

  // Throws Unreadable where no surface has all points of the face.
  ExactFace FaceOn(const Outline& outline, const Outline::Face& face) const;

 private:
  struct Known {
    Handle(Geom_Surface) surface;
    Box box;
  };

  std::vector<Known> known_;
};

}  // namespace kvn::kernel::catia
