// The faces that close a body where planes have cut it. For kernel sources only.
#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Pln.hxx>
#include <vector>

#include "kernel/engines/cut_mesh.h"

namespace kvn::kernel {

gp_Pln PlnOf(const CutPlanes::Plane& plane);

// Takes edges that follow each other out of a heap of them. Throws GeometryError where one has no next.
std::vector<std::vector<TopoDS_Edge>> LoopsOf(std::vector<TopoDS_Edge> edges);

// Fills what the edges that only one face uses enclose. Throws GeometryError where that isn't in a plane.
void AddLids(const CutPlanes& cut, double precision, std::vector<TopoDS_Face>& faces);

}  // namespace kvn::kernel
