// Bodies as files have them: faces, each a piece of a surface between loops that run along edges.
#pragma once

#include <TopoDS_Face.hxx>
#include <optional>
#include <vector>

#include "kernel/formats/rhino/curves.h"
#include "kernel/formats/rhino/surfaces.h"

namespace kvn::kernel::rhino {

struct Brep {
  // The way of a loop along an edge; those that shrink to a point have none.
  struct Trim {
    int edge = -1;
    bool is_backwards = false;  // against the curve of the edge
  };
  struct Face {
    int surface = -1;
    bool is_reversed = false;              // its normal isn't that of the surface
    std::vector<std::vector<Trim>> loops;  // with the face on their left, seen against the surface's normal
    std::optional<Color> color;
  };

  std::vector<Pieces> edges;                         // none where one can't be read
  std::vector<std::optional<FileSurface>> surfaces;  // likewise
  std::vector<Face> faces;
  std::optional<Chunk> meshes;  // for each face whether it has one, and that
};

Brep ReadBrep(Chunk& data);
// What a body is that has but one surface.
Brep BrepOf(const FileSurface& surface);

struct BodyShape {
  TopoDS_Shape shape;  // null when nothing is left
  std::vector<std::pair<TopoDS_Face, Color>> colors;
  std::vector<size_t> lost;  // faces that can't be built
  std::string why;           // the first of them
};
BodyShape ShapeOf(const Brep& brep, double uncertainty);

}  // namespace kvn::kernel::rhino
