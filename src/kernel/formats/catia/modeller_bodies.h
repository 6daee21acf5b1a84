// Bodies as the modeller keeps them: by their faces, the loops around these, and the curves of edges. Of what is hidden,
// files have nothing else.
#pragma once

#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <string>
#include <unordered_map>

#include "kernel/formats/catia/modeller_geometry.h"

namespace kvn::kernel::catia {

struct ModelledBody {
  TopoDS_Shape shape;                               // one, or several of them
  bool is_solid = false;                            // else it is open
  std::unordered_map<uint32_t, TopoDS_Face> faces;  // by their numbers
};

class ModelledBodies {
 public:
  explicit ModelledBodies(std::string modelled);  // the container CGMGeom

  // Both throw Unreadable.
  ModelledBody Read(uint32_t body);
  Handle(Geom_Surface) SurfaceOf(uint32_t face);

 private:
  const std::string modelled_;
  const ModellerObjects objects_;
  ModellerGeometry geometry_;
};

}  // namespace kvn::kernel::catia
