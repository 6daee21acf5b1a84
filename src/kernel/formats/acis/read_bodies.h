// Bodies from the records of an ACIS file.
#pragma once

#include <TopoDS_Compound.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/bodies/face_maker.h"
#include "kernel/formats/acis/read_geometry.h"
#include "kernel/formats/acis/stored_bodies.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::acis {

class BodyReader {
 public:
  // The file is what the data holds. Lengths become those of a unit that has so many millimetres.
  BodyReader(const File& file, const AcisData& data, double unit)
      : file_(file), data_(data), geometry_(file, data.unit), unit_(unit) {}

  // The solids, shells and free edges of a body; empty when none can be read.
  TopoDS_Shape Read(int body);
  // Those that no body uses: some systems save curves alone.
  TopoDS_Shape ReadLooseEdges();
  const ShapeNotes& notes() const { return notes_; }  // of what was read last
  const Losses& losses() const { return losses_; }
  int filled_count() const { return filled_count_; }  // faces that have a surface between their borders, not their own

 private:
  struct KnownEdge {
    TopoDS_Edge edge;  // along its curve; null for a mere point
    TopoDS_Vertex start;
    bool is_reversed = false;
  };
  struct KnownFace {
    int record;
    TopoDS_Face face;
    bool is_sheet;  // with the same on both sides
  };

  std::vector<int> ListFrom(int first, std::string_view type, int links_before = 0) const;
  void AddLump(int lump);
  std::vector<KnownFace> FacesOf(int shell, int& wires);
  void AddWires(int first);
  void AddEdge(int record);
  void Begin();
  void AddFinished(const TopoDS_Shape& raw, const std::vector<KnownFace>& faces, int lump);
  TopoDS_Shape Placed(const TopoDS_Shape& body, int transform);
  Look OtherLookOf(int record) const;
  bool Note(int record, const TopoDS_Shape& shape);

  TopoDS_Vertex Vertex(int record);
  const KnownEdge& Edge(int record);
  RawLoop Loop(int record);
  SurfaceInFile SurfaceOf(int record, const std::vector<RawLoop>& loops);
  SurfaceInFile StrapWithin(const RawLoop& border) const;
  KnownFace Face(int record);

  const File& file_;
  const AcisData& data_;
  Geometry geometry_;
  const double unit_;
  TopoDS_Compound body_, sheets_;  // of the one that is being read
  ShapeNotes notes_;
  std::unordered_map<int, TopoDS_Vertex> vertices_;
  std::unordered_map<int, KnownEdge> edges_;
  std::unordered_map<const TopoDS_TShape*, int> curves_;  // records of edges
  FaceMaker face_maker_;
  Losses losses_;
  int filled_count_ = 0;
};

}  // namespace kvn::kernel::acis
