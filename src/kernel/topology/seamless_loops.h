// The borders of a face for modellers whose faces may go all around a surface: there a tube between two circles has these
// two for its loops, and nothing that connects them.
#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <vector>

namespace kvn::kernel {

struct LoopEdge {
  TopoDS_Edge edge;
  bool is_reversed;  // it runs against its loop
};
using LoopEdges = std::vector<LoopEdge>;

// Seen from where the face looks to, it lies to the left of its loops.
std::vector<LoopEdges> LoopEdgesOf(const TopoDS_Face& face);  // with its seams
// An edge that is a point is left only where it is a loop by itself.
std::vector<LoopEdges> SeamlessLoopsOf(const TopoDS_Face& face);

}  // namespace kvn::kernel
