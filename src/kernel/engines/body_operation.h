// One road for every operation that makes new bodies of old ones: shapes out, an algorithm, bodies back. Names,
// attributes and colours follow the history of the algorithm; ModelChange puts the bodies into a model.
//
//   BodyOperation operation(items);
//   BRepAlgoAPI_Fuse fuse(operation.shapes()[0], operation.shapes()[1]);
//   operation.Follow(*fuse.History());
//   NewBodies bodies = operation.Finish({{fuse.Shape(), true, 0}});
#pragma once

#include <vector>

#include "kernel/engines/model_change.h"
#include "kernel/topology/history.h"

namespace kvn::kernel {

class BodyOperation {
 public:
  explicit BodyOperation(const std::vector<BrepModel*>& items);

  // Copies that the algorithm may change, all in the coordinates of the first item; of the part, where items have
  // others.
  const std::vector<TopoDS_Shape>& shapes() const { return shapes_; }
  // Takes note of one step of the operation: every step has to be told.
  void Follow(const BRepTools_History& step) { steps_.Merge(step); }
  const BRepTools_History& steps() const { return steps_; }  // so far, from the shapes of the items

  struct Piece {
    TopoDS_Shape shape;
    bool is_solid;
    size_t source;
  };
  NewBodies Finish(std::vector<Piece> pieces);

 private:
  void CarryLooks(const NewBodies& bodies) const;

  std::vector<BrepModel*> items_;
  std::vector<TopoDS_Shape> shapes_;
  History history_;
  BRepTools_History steps_;
  bool keeps_coordinates_ = true;
};

}  // namespace kvn::kernel
