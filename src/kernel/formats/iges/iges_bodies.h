// Bodies from the entities of an IGES file, and the curves, surfaces and points that stand free.
#pragma once

#include <TopoDS_Shape.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/bodies/body_finisher.h"
#include "kernel/bodies/loop_maker.h"
#include "kernel/formats/iges/iges_geometry.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel {

// Builds the bodies of an IGES file straight from its text, raw (see body_maker.h).
// Whatever can't be built throws Unreadable or a Standard_Failure, and concerns only that body.
class IgesBodies : private IgesGeometry {
 public:
  // Lengths come out in a unit of so many millimetres. The other holds where the file states none.
  IgesBodies(const IgesText& text, double unit, double unstated);

  // Solids, shells and faces first, then the surfaces, curves and points that may be parts of these.
  std::vector<int> Bodies() const;
  TopoDS_Shape Body(int entity);
  const Losses& losses() const { return losses_; }         // faces that the last body had to do without
  bool IsUsed(int entity) const { return used_[entity]; }  // by a body that was built

  // Where bodies stand: as themselves, and as often as a subfigure that holds them is used. May scale.
  struct Instance {
    int body;
    gp_Trsf place;  // without the body's own place
  };
  std::vector<Instance> Instances();

  TopLoc_Location Place(int entity);  // of the finished body
  // Of the last body: those of trimmed surfaces (144, 143) run in any direction.
  const std::optional<FreeLoops>& Loops() const { return loops_; }
  // The faces of solids and shells, by entity.
  const std::unordered_map<int, TopoDS_Shape>& Faces() const { return faces_; }

 private:
  void AddParts(int curve, std::vector<Handle(Geom_Curve)>& parts);
  void AddFlatParts(int curve, const Handle(Geom_Surface)& surface, std::vector<Handle(Geom_Curve)>& parts);
  static RawLoop BorderOf(const Handle(Geom_Surface)& surface);
  RawLoop CurveOnSurface(int entity, const Handle(Geom_Surface)& surface);
  void Reach(int curve, double (&low)[2], double (&high)[2]);
  FreeLoops WidthOf(const Handle(Geom_Surface)& surface, int boundary);
  TopoDS_Shape TrimmedSurface(int entity);
  TopoDS_Shape BoundedSurface(int entity);
  TopoDS_Vertex Vertex(int list, int index);
  TopoDS_Edge Edge(int list, int index);
  void ReadEdges(int list);
  TopoDS_Face Face(int entity);
  TopoDS_Shape Shell(int entity);
  TopoDS_Shape Solid(int entity);

  std::vector<int> PartsOf(int subfigure) const;
  void AddInstances(int entity, const gp_Trsf& place, std::vector<Instance>& instances);

  std::vector<char> is_body_, stands_free_;
  std::optional<FreeLoops> loops_;
  int instance_steps_ = 0;
  Losses losses_;
  std::unordered_map<int64_t, TopoDS_Vertex> vertices_;  // by list and index
  std::unordered_map<int64_t, TopoDS_Edge> edges_;
  std::unordered_map<int, TopoDS_Shape> faces_;
};

}  // namespace kvn::kernel
