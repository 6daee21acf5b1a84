// Filled areas that lie in one plane. What was filled later covers what was filled before, as a house its lawn: where
// both show different things, the lower one sinks by a hair, so that hosts know which is above. All others stay.
#pragma once

#include <vector>

#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

class AreaPile {
 public:
  // What a pile means to others that lie below it.
  struct Footprint {
    Box areas, floors;
    int levels = 0;
  };

  // What was filled next: the triangles of a mesh from that vertex on, three for each. The mesh stays where it is.
  void Add(SceneMesh& mesh, size_t first_vertex, uint16_t style);
  // What stands above all areas so far, and doesn't move.
  void Add(const Footprint& other, const Matrix4x4& placement);
  // Nothing sinks below a face.
  void AddFloor(const Box& box) { floors_.push_back(box); }

  Footprint Lower();

 private:
  struct Area {
    SceneMesh* mesh;  // null for a pile that is no part of this one
    size_t first, end;
    uint16_t style;
    int level = 0;
    Box box = {};
  };
  class Tree;

  std::vector<Area> areas_;
  std::vector<Box> floors_;
};

}  // namespace kvn::kernel
