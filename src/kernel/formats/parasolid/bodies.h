// The bodies of a transmit file as items of parts.
#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Vertex.hxx>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "kernel/bodies/face_maker.h"
#include "kernel/formats/parasolid/attributes.h"
#include "kernel/formats/parasolid/construction.h"
#include "kernel/formats/parasolid/geometry.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/shared/layer_numbers.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::parasolid {

class TransmittedBodies {
 public:
  TransmittedBodies(const Transmission& file, double metre) : file_(file), metre_(metre), geometry_(file, metre) {}

  std::vector<Node> All() const;  // but those that make up others
  // None for one that can't be read.
  std::vector<TransmittedItem> ItemsOf(const Node& body, const IsWantedBody& is_wanted = {});
  Ref<ItemSet> ConstructionIn(const Node& part) { return ConstructionOf(file_, part, geometry_, lost_construction_); }
  void ReportLosses() const;
  bool HasLost() const { return losses_.count() > 0 || has_lattices_; }
  LayerNumbers& Layers() { return layers_; }

 private:
  struct Edge {
    TopoDS_Edge shape;      // along its curve
    bool is_along = false;  // as the file's runs
  };
  // What a body is made of, by what becomes of it.
  struct Parts {
    std::vector<TopoDS_Shape> solids, sheets, meshes, curves, points;
  };

  // What is made of a body, until that turns out to need another try.
  struct Attempt {
    std::unordered_map<uint32_t, TopoDS_Vertex> vertices = {};
    std::unordered_map<uint32_t, Edge> edges = {};
    std::vector<std::pair<uint32_t, TopoDS_Edge>> edges_now = {};  // some are cut when bodies are completed
    std::unordered_map<uint32_t, TopoDS_Face> faces = {};
    std::unordered_set<uint32_t> lost_faces = {};
    std::vector<std::pair<uint32_t, TopoDS_Face>> further_faces = {};  // where healing made several of one
    std::unordered_set<uint32_t> filled = {};                          // faces with a surface that their borders made
    FaceMaker face_maker = {};
    bool may_fill = true;  // else what doesn't fit is healed
    double widest = 0;     // tolerance
    int loose_count = 0;   // edges whose faces end in different places
    int meshed_count = 0;  // faces that neither have a surface nor get one
  };

  std::vector<TransmittedItem> ItemsOfAll(const Node& body);  // that it is made up of
  std::vector<TransmittedItem> ItemsOfOne(const Node& body);
  Parts PartsOf(const Node& body);
  void AddRegion(const Node& region, Parts& parts);

  TopoDS_Vertex Vertex(const Node& node);
  const Edge& EdgeOf(const Node& node);
  Edge MakeEdge(const Node& node);
  TransmittedCurve CurveOf(const Node& edge, bool& is_along);
  TopoDS_Face Face(const Node& node);  // its normal is that of the file's
  TopoDS_Face MakeFace(const Node& node);

  // Null where a face has to be made again, between its borders.
  TopoDS_Shape Completed(const TopoDS_Shape& shape);
  std::vector<TopoDS_Shape> CompletedBodies(Parts& parts, const Node& body, bool& is_solid);
  using Marks = std::unordered_map<ShapeNotes::Key, std::vector<uint32_t>>;  // of faces
  std::vector<std::pair<uint32_t, TopoDS_Face>> FacesNow() const;
  void NoteFaces(ShapeNotes& notes, Marks& marks);
  void AddItems(const std::vector<TopoDS_Shape>& bodies, bool is_solid, const Parts& parts, const Node& body,
                std::vector<TransmittedItem>& items);

  const Transmission& file_;
  const double metre_;
  TransmittedGeometry geometry_;
  LayerNumbers layers_;
  Attempt attempt_;
  std::unordered_set<uint32_t> misfits_;  // faces of the body whose surface doesn't fit their borders
  Losses losses_, lost_construction_;
  int filled_count_ = 0, meshed_count_ = 0, loose_count_ = 0;
  double loosest_ = 0;  // tolerance of an edge, in millimetres
  bool has_lattices_ = false;
};

}  // namespace kvn::kernel::parasolid
