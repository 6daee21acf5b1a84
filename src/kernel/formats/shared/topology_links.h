// From shapes to the references by which markups and views point at bodies, faces and edges, and back.
#pragma once

#include <Bnd_Box.hxx>
#include <TopoDS_Face.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/formats/shared/shape_items.h"
#include "kernel/markup/markup.h"
#include "kernel/model/items.h"
#include "kernel/model/references.h"

namespace kvn::kernel {

// Finds the bodies, faces, edges and curves that were made from given shapes, and meshes with their faces.
class PieceFinder {
 public:
  void Want(const TopoDS_Shape& shape) {
    pieces_.try_emplace(ShapeNotes::KeyOf(shape));
    wants_edges_ |= shape.ShapeType() == TopAbs_EDGE;
  }
  void Search(BrepModel& item);
  // A mesh, whose faces stand in the same order, or a curve.
  void Search(RepresentationItem& item, const TopoDS_Shape& shape);
  // What a link leads to; null where the shape wasn't met.
  Object* At(const TopoDS_Shape& shape) const { return pieces_.at(ShapeNotes::KeyOf(shape)).get(); }
  // False where the shape wasn't met.
  bool SetTarget(const TopoDS_Shape& shape, MarkupLinkedItem& link) const;

 private:
  void SearchEdges(const TopoDS_Face& face, uint32_t face_index, BrepData& body);
  void Note(const TopoDS_Shape& shape, BrepData& body, Kind kind, std::vector<uint32_t> indices);

  std::unordered_map<ShapeNotes::Key, Ref<Object>> pieces_;
  std::unordered_map<ShapeNotes::Key, uint32_t> mesh_faces_;
  bool wants_edges_ = false;
};

// What markups are about, as links to pieces of the items. Shapes that none of these has are left out.
struct MarkupSubjects {
  Ref<Markup> markup;
  std::vector<TopoDS_Shape> shapes;
};
void LinkToSubjects(const std::vector<MarkupSubjects>& markups, const std::vector<Ref<RepresentationItem>>& items);

// The face or edge among the faces of its body; null for others.
TopoDS_Shape ShapeAt(const std::vector<TopoDS_Face>& faces, const ReferenceOnTopology& piece);

// Finds what leaders end at, where the file only tells the place.
class PiecesInSpace {
 public:
  explicit PiecesInSpace(const std::vector<TopoDS_Face>& faces);
  // The edge that runs through the point, or else the face that it lies on; null for a point elsewhere.
  TopoDS_Shape At(Vec3 point) const;

 private:
  struct Piece {
    TopoDS_Shape shape;
    Bnd_Box room;
  };
  std::vector<Piece> pieces_;  // edges first
  double near_ = 0;
};

}  // namespace kvn::kernel
