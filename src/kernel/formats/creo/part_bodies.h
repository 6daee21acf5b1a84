// What a part shows, and what the file says of it refers to.
#pragma once

#include <TopoDS_Compound.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Pnt.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/formats/creo/elements.h"

namespace kvn::kernel::creo {

struct PartBody {
  Element element, maker;  // the latter is the feature of a quilt
  std::vector<TopoDS_Shape> shapes;
};

struct MarkedEdge {
  gp_Pnt start, inside;  // the latter is no end
  int faces[2];          // by number
};

struct PartBodies {
  TopoDS_Compound all;                                      // solids, and shells of surfaces that are none
  std::unordered_map<int, std::vector<TopoDS_Face>> faces;  // by the number of their surface
  std::vector<PartBody> bodies;                             // of what is in all
  std::unordered_map<int, std::vector<int>> features;       // the numbers of surfaces that they have made
  std::unordered_map<int, MarkedEdge> edges;                // those that somebody asked for, by number
};

}  // namespace kvn::kernel::creo
