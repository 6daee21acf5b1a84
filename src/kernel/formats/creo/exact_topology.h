// The faces of a part, their borders and the edges between them, as the file has them.
#pragma once

#include <unordered_map>
#include <vector>

#include "kernel/bodies/edge_ends.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/creo/exact_edges.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::creo {

struct ExactEdge {
  int faces[2];  // by number; 0 where the surface ends
  std::vector<EdgePoint> points;
  int number;
};

struct ExactBorder {
  std::vector<EdgeUse> uses;  // the face lies to their right, seen from where it looks to
  std::vector<gp_Pnt2d> points;
};

struct ExactFace {
  int number = 0;
  int feature = 0;  // that has made it
  Field surface;    // none where the file leaves it to the edges
  Domain part;      // of the surface's parameters
  bool follows_normal = true;
  std::vector<ExactBorder> borders;  // the outer one first
  int body = 0;
  bool is_solid = true;  // the face of a solid
};

struct ExactTopology {
  std::vector<ExactEdge> edges;
  std::vector<ExactFace> faces;
  std::unordered_map<int, int> makers;  // the features that made quilts, by the numbers of these
};

// What a face needs and isn't there costs that face.
ExactTopology ReadTopology(const Field& geometry, Losses& losses);

}  // namespace kvn::kernel::creo
