// How a body keeps its shape. For the sources of this folder; others use shape.h.
#pragma once

#include "kernel/topology/shape.h"

namespace kvn::kernel {

struct BodyShape {
  TopoDS_Shape shape;
  std::shared_ptr<const ShapeMap> map;  // null where it follows from the shape
  uint32_t made = 0;                    // the number of the last change that it knows of
  double scale = 1;                     // of the body then

  static void Keep(BrepData& body, const TopoDS_Shape& shape);
  static const BodyShape& Of(const BrepData& body);
  static void MakeGraph(const BrepData& body);
  static void Drop(const BrepData& body);
  static void TrustChanges(BrepData& body);
  bool IsUpToDate(const BrepData& body);
  static bool HasChanged(const BrepData& body, uint32_t since);
  static bool IsSound(const BrepData& body);  // it comes from a shape and has not changed since

  // Faces and edges remember the number of their last change.
  static uint32_t NextChange() { return ++last_change; }
  static uint32_t last_change;

  static void SetDomain(Face& face, const Domain& domain) { face.domain_ = domain; }
};

// The shells of a shape, in the order of the graph. What hangs in no shell stands as a free face.
struct ConnexShape {
  std::vector<TopoDS_Shape> shells;
  bool solid = false;
};
std::vector<ConnexShape> ConnexesOf(const TopoDS_Shape& shape);
std::vector<TopoDS_Face> FacesOf(const TopoDS_Shape& shell);

std::vector<Ref<Connex>> MakeConnexes(const TopoDS_Shape& shape);
BodyShape MakeShape(const BrepData& body, bool is_sound);

}  // namespace kvn::kernel
