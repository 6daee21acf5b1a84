// The shapes of VRML as meshes.
#pragma once

#include <span>

#include "kernel/formats/scene/scene.h"

namespace kvn::kernel {

// Values that corners have beside their points: normals, colours, texture points.
struct VrmlValues {
  enum Binding : uint8_t { PerCorner, PerFace };

  std::span<const double> values;
  std::span<const double> indexes;  // none: a corner has the value of its point, a face that of its number
  Binding binding = PerCorner;
};

// Faces or lines as lists of points, each with -1 at its end.
struct VrmlIndexed {
  std::span<const double> points, indexes;
  VrmlValues normals, colors, texture_points;
  bool clockwise = false;
};
SceneMesh MeshOfFaces(const VrmlIndexed& faces);
SceneMesh MeshOfLines(const VrmlIndexed& lines);

SceneMesh BoxMesh(Vec3 size);
// Turns a line about the Y axis; its points are distances from the axis and heights, from the bottom.
SceneMesh RevolvedMesh(std::span<const Vec2> profile);

}  // namespace kvn::kernel
