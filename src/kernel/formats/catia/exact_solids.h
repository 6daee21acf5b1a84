// Solids as the modeller keeps them: by their faces, the loops around these, and the curves of edges. Of what is hidden,
// files have nothing else.
#pragma once

#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <string>
#include <unordered_map>

#include "kernel/formats/catia/exact_stored.h"

namespace kvn::kernel::catia {

struct ExactSolid {
  TopoDS_Shape shape;                               // a solid, or several of them
  std::unordered_map<uint32_t, TopoDS_Face> faces;  // by their numbers
};

class ExactSolids {
 public:
  explicit ExactSolids(std::string modelled);  // the container CGMGeom

  // Both throw Unreadable.
  ExactSolid Read(uint32_t body);
  Handle(Geom_Surface) SurfaceOf(uint32_t face);

 private:
  const std::string modelled_;
  const ExactObjects objects_;
  StoredGeometry geometry_;
};

}  // namespace kvn::kernel::catia
