// Between the topology of a body and the shapes of Open CASCADE. For kernel sources only.
//
// A body read from a file is its shape at first. When somebody asks for its graph, the graph takes over and the shape
// goes, so that a model isn't held twice; where an algorithm needs a shape again, it is made from the graph and kept
// until the graph changes. All of this goes on behind BrepData: ask for what you need.
#pragma once

#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shape.hxx>
#include <TopoDS_Wire.hxx>
#include <memory>
#include <vector>

#include "kernel/geometry/surface.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {

// The solids, shells and faces of a shape; null when it has none.
Ref<BrepData> FromShape(const TopoDS_Shape& shape);

// The edges of a shape that bound no face.
std::vector<Ref<SingleWireBody>> WiresFromShape(const TopoDS_Shape& shape);

// As they stand in their parts, scaled. Throw GeometryError when the geometry can't be had as a shape.
TopoDS_Shape ShapeOf(const BrepData& body);
TopoDS_Edge ShapeOf(const SingleWireBody& body);

// Gives back the memory of a shape that was made from the graph and can quickly be made again. Bodies that others built
// have to be completed for it, and keep theirs.
void DropShape(const BrepData& body);

// Changes that left every point in its place, with its parameters, make a body no less sound than it was.
void TrustChanges(BrepData& body);

// Had quickly, but up to a fifth too large where there are splines: for tolerances and the like.
std::optional<Box> RoughBoxOf(const BrepData& body);

// Which item stands for which shape: number i + 1 here has position i in the body.
struct ShapeMap {
  TopTools_IndexedMapOfShape faces, edges, vertices;
  // From the parameters of the faces' surfaces to those of their shapes; none where they are the same.
  std::vector<UvMap> parameters;

  UvMap ParametersOf(size_t face) const { return face < parameters.size() ? parameters[face] : UvMap(); }
};
std::shared_ptr<const ShapeMap> MapOf(const BrepData& body);

// Its faces in the order of their positions, turned as they are in their shells.
std::vector<TopoDS_Face> FacesOf(const BrepData& body);

// How far a face reaches in the parameters of its surface, exactly: BRepTools counts in the poles of splines.
Domain ReachOf(const TopoDS_Face& face);

// The wires of a face and the edges of a wire, in the order of the graph's loops and co-edges.
std::vector<TopoDS_Wire> LoopsOf(const TopoDS_Face& face);
std::vector<TopoDS_Edge> CoEdgesOf(const TopoDS_Wire& wire, const TopoDS_Face& face);

}  // namespace kvn::kernel
