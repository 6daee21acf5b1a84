// The exact bodies of a part.
#pragma once

#include <TopoDS_Compound.hxx>
#include <TopoDS_Face.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/formats/creo/elements.h"
#include "kernel/formats/creo/sections.h"

namespace kvn::kernel::creo {

struct ExactBody {
  Element element, maker;  // the latter is the feature of a quilt
  std::vector<TopoDS_Shape> shapes;
};

struct ExactBodies {
  TopoDS_Compound all;                                      // solids, and shells of surfaces that are none
  std::unordered_map<int, std::vector<TopoDS_Face>> faces;  // by the number of their surface
  std::vector<ExactBody> bodies;                            // of what is in all
};

// In the unit of the part, which is given in millimetres. What can't be built is reported.
ExactBodies ReadBodies(const Sections& sections, double unit);

}  // namespace kvn::kernel::creo
