// What an operation makes of the faces, edges and vertices of bodies. For kernel sources only.
//
//   History history({&body});
//   BRepAlgoAPI_Cut cut(ShapeOf(body), tool);
//   const auto result = FromShape(cut.Shape());
//   history.Finish({result.get()}, *cut.History());
//   history.CarryDetails();  // colours, names and attributes
#pragma once

#include <BRepTools_History.hxx>

#include "kernel/topology/shape.h"

namespace kvn::kernel {

class History {
 public:
  struct Place {
    BrepData* body;
    uint32_t position;
  };
  struct Step {
    Place from, to;
  };

  // Before the operation runs on the shapes of these bodies.
  explicit History(std::vector<BrepData*> before = {});
  // Of a copy, or of a body that only its geometry changed of: positions stay.
  static History OfCopy(BrepData& body, BrepData& copy);
  void Finish(const std::vector<BrepData*>& after, BRepTools_History& steps);

  // An old item has a step for every new one it lives on in, and none when it is gone. In the order of the old items.
  const std::vector<Step>& faces() const { return faces_; }
  const std::vector<Step>& edges() const { return edges_; }
  const std::vector<Step>& vertices() const { return vertices_; }

  // Gives new items the name, attributes, identifiers and graphics of the first old one that has any.
  void CarryDetails() const;

 private:
  std::vector<BrepData*> before_;
  std::vector<std::shared_ptr<const ShapeMap>> maps_;
  std::vector<Step> faces_, edges_, vertices_;
};

}  // namespace kvn::kernel
