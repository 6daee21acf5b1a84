// The curves and profiles that IFC sweeps into solids.
#pragma once

#include <TopoDS_Edge.hxx>
#include <TopoDS_Wire.hxx>
#include <vector>

#include "kernel/formats/ifc/file.h"

namespace kvn::kernel {

class IfcProfiles {
 public:
  // The angle unit in radians.
  IfcProfiles(const IfcFile& file, double angle_unit) : file_(file), angle_unit_(angle_unit) {}

  // A face in the plane of X and Y, or several. Null for a kind of profile that isn't known.
  TopoDS_Shape FacesOf(const IfcValue& profile) const;
  TopoDS_Wire WireOf(const IfcValue& curve) const;

 private:
  struct Corner {
    double x, y, radius = 0;
  };
  using Edges = std::vector<TopoDS_Edge>;

  std::vector<Corner> CornersOf(const IfcEntity& profile) const;
  static TopoDS_Wire Outline(const std::vector<Corner>& corners);
  TopoDS_Shape FaceOf(const IfcEntity& profile) const;
  TopoDS_Shape Parametric(const IfcEntity& profile) const;

  void AddEdges(const IfcEntity& curve, int depth, Edges& edges) const;
  void AddTrimmed(const IfcEntity& curve, int depth, Edges& edges) const;
  void AddIndexed(const IfcEntity& curve, Edges& edges) const;
  void AddSpline(const IfcEntity& curve, Edges& edges) const;
  double ParameterOf(const IfcValue& trim, const IfcEntity& basis) const;

  const IfcFile& file_;
  const double angle_unit_;
};

}  // namespace kvn::kernel
