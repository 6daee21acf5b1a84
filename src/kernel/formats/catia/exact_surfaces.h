// The free surfaces of a part. Not all of them can be found by their names, but by the points of their faces.
#pragma once

#include <Geom_Surface.hxx>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "kernel/formats/catia/exact_geometry.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::catia {

class ExactSurfaces {
 public:
  // Of the container CGMGeom: what the modeller has made in all the steps that led to the part.
  explicit ExactSurfaces(std::string_view modelled);

  // Gives the face the surface that has all of its points. Throws Unreadable where there is none.
  void Complete(ExactFace& exact, const Outline& outline, const Outline::Face& face);

 private:
  struct Known {
    Handle(Geom_Surface) surface;
    Box box;
  };

  struct Samples {
    std::vector<gp_XYZ> points;
    Box box;
  };

  static Samples SamplesOf(const Outline& outline, const Outline::Face& face);
  Handle(Geom_Surface) SurfaceOf(uint32_t face, const Samples& samples, double usual);
  std::optional<double> HeightAbove(const Known& known, const std::vector<gp_XYZ>& points, double tolerance);

  std::vector<Known> known_;
  std::unordered_map<uint32_t, size_t> of_faces_;  // by their objects
  size_t tries_left_ = 50'000;                     // to find a surface for a face
};

}  // namespace kvn::kernel::catia
