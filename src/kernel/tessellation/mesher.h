// Turns exact geometry into meshes and polylines.
#pragma once

#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

class BrepData;
class Curve;

struct MeshParameters {
  double chord_height = 0;          // how far the mesh may be from the surface; 0: see the ratio
  double chord_height_ratio = 600;  // the diagonal of the body's box divided by the chord height
  double angle_tolerance = 40;      // degrees between neighbouring facets of a curved surface
  double max_edge_length = 0;       // of a triangle; 0 for any
  bool keep_uv = false;             // surface parameters become texture points
  bool compute_normals = true;      // without, they are left to who draws the mesh

  // The levels of detail from 0, extra low, to 4, extra high; any other number is level 2.
  static MeshParameters OfLevel(uint32_t level);
};

// For the whole process: every face is made of plain triangles with a normal at each corner, no other kind.
void SetPlainTrianglesOnly(bool only);

// One record for each face, in the order of the body's topology; its wires follow the loops and co-edges. Null when no
// face can be meshed, or the host asks for a break.
Ref<Tessellation3D> MeshOf(const BrepData& body, const MeshParameters& parameters = {});

// Gives the mesh that was made from a body the looks that its faces have now.
void TakeLooks(const BrepData& body, Tessellation3D& mesh);

// The stretch of the curve, or all of it when the interval is empty. Null for a curve without end.
Ref<TessellationWire> PolylineOf(const Curve& curve, Interval interval, const MeshParameters& parameters = {});

}  // namespace kvn::kernel
