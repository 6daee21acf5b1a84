// Between the topology of a body and the shapes of Open CASCADE. For kernel code only.
//
// A body read from a file is its shape at first; its graph is made when somebody asks for it. From then on the graph is
// the truth, and a shape is made from it where an algorithm needs one. Positions agree at all times: face i of the body
// is face i of FacesOf.
#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <TopoDS_Wire.hxx>
#include <vector>

#include "kernel/topology/topology.h"

namespace kvn::kernel {

// The solids, shells and faces of a shape; null when it has no face. Costs nothing yet.
Ref<BrepData> FromShape(const TopoDS_Shape& shape);

// The edges of a shape that bound no face.
std::vector<Ref<SingleWireBody>> WiresFromShape(const TopoDS_Shape& shape);

// Valid until the body changes or goes.
const TopoDS_Shape& ShapeOf(const BrepData& body);
TopoDS_Edge ShapeOf(const SingleWireBody& body);

// The faces in the order of their positions.
const std::vector<TopoDS_Face>& FacesOf(const BrepData& body);

// The wires of a face and the edges of a wire in the order of the graph's loops and co-edges.
std::vector<TopoDS_Wire> LoopsOf(const TopoDS_Face& face);
std::vector<TopoDS_Edge> CoEdgesOf(const TopoDS_Wire& wire, const TopoDS_Face& face);

}  // namespace kvn::kernel
