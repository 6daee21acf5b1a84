// The edges of a body that planes cut, as its mesh runs along them. For kernel sources only.
#pragma once

#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Vertex.hxx>
#include <set>

#include "kernel/engines/cut_mesh.h"

namespace kvn::kernel {

class EdgeCutter {
 public:
  EdgeCutter(const CutMesh& cut, const TopTools_IndexedMapOfShape& edges);  // FORWARD

  // Those that the planes meet, but for seams. There are vertices wherever sections of faces end on edges.
  void Cut(const std::vector<bool>& is_seam, const std::set<Meeting>& ends);
  bool IsCut(uint32_t edge) const { return lines_[edge].is_cut; }
  const std::vector<TopoDS_Edge>& PiecesOf(uint32_t edge) const { return lines_[edge].pieces; }  // of one that is cut

  // What stays at a side of a triangle, running from one node to the other.
  TopoDS_Edge PieceAt(uint32_t edge, uint32_t from, uint32_t to);

  ByMeeting<TopoDS_Vertex> vertices;

 private:
  // The mesh along an edge of the body, in the direction of its curve.
  struct Strand {
    std::vector<uint32_t> nodes;
    std::vector<TopoDS_Edge> kept;  // what stays there, by side; none where the plane doesn't meet the edge
  };
  struct Line {
    std::vector<Strand> strands;                          // two where the meshes of its faces differ
    ByMeeting<std::pair<uint32_t, uint32_t>> sides = {};  // strand and place of each, by its nodes, the smaller first
    std::vector<TopoDS_Edge> pieces = {};                 // of an edge that is cut
    bool is_cut = false;
  };
  struct EdgeCut {
    Meeting meeting;
    size_t side;  // that what follows begins in
    bool stays;   // what follows
  };

  Line& LineOf(uint32_t edge);
  const TopoDS_Edge& ShapeOf(uint32_t edge) const { return TopoDS::Edge(edges_(int(edge) + 1)); }
  std::vector<Strand> StrandsOf(const TopoDS_Edge& edge, const std::vector<Meeting>& sides) const;
  double ParameterOf(const TopoDS_Edge& edge, const Strand& strand, size_t node) const;
  double ParameterOf(const TopoDS_Edge& edge, const Strand& strand, const EdgeCut& cut) const;
  std::vector<EdgeCut> CutsOf(const Strand& strand, const std::set<Meeting>& ends) const;
  void CutEdge(uint32_t edge, const std::set<Meeting>& ends);

  const CutMesh& cut_;
  const PartMesh& mesh_;
  const TopTools_IndexedMapOfShape& edges_;
  std::vector<std::vector<Meeting>> sides_;  // of the edges
  std::vector<Line> lines_;                  // likewise, where somebody asked
};

}  // namespace kvn::kernel
