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

// Heights over a grid in the XZ plane.
struct VrmlGrid {
  size_t columns, rows;  // of points
  double x_spacing, z_spacing;
  std::span<const double> heights;
};
// What lies along a line: a flat outline, scaled and turned at each point of the line.
struct VrmlExtrusion {
  std::span<const double> outline, line, scales, turns;
  bool has_begin, has_end;
};
// Points, and faces as lists of them.
struct VrmlFaces {
  std::vector<double> points, indexes;
};
VrmlFaces FacesOf(const VrmlGrid& grid);
VrmlFaces FacesOf(const VrmlExtrusion& extrusion);

struct VrmlText {
  std::vector<std::string> lines;
  std::string family, style;  // "SANS", "BOLDITALIC"
  double size, spacing;
  double justified;  // which part of a line stands before the origin
};
SceneMesh TextMesh(const VrmlText& text);

SceneMesh BoxMesh(Vec3 size);
// Turns a line about the Y axis; its points are distances from the axis and heights, from the bottom.
SceneMesh RevolvedMesh(std::span<const Vec2> profile);

}  // namespace kvn::kernel
