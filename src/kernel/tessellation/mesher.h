// Turns exact geometry into meshes and polylines.
#pragma once

#include "kernel/tessellation/mesh_parameters.h"
#include "kernel/tessellation/tessellation.h"

namespace kvn::kernel {

class BrepData;
class Curve;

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
