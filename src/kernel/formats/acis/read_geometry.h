// Curves and surfaces from the records of an ACIS file.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <gp_GTrsf2d.hxx>
#include <unordered_map>

#include "kernel/formats/acis/procedures.h"
#include "kernel/formats/acis/records.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel::acis {

struct CurveInFile {
  Handle(Geom_Curve) curve;
  std::optional<Interval> range;  // of endless and closed ones
};

struct SurfaceInFile {
  Handle(Geom_Surface) surface;
  bool follows_normal = true;  // its outside in the file is where the normal of this surface points
  gp_GTrsf2d parameters = {};  // from those in the file
};

// Whatever can't be built throws Unreadable or a Standard_Failure.
class Geometry {
 public:
  // Lengths in the file times `scale` are those that come out.
  Geometry(const File& file, double scale) : file_(file), scale_(scale) {}

  gp_Pnt Point(int record) const;
  Handle(Geom_Curve) Curve(int record);  // null for one that is a mere point
  SurfaceInFile Surface(int record);
  // Coils with a straight profile say nothing of it that is known.
  bool IsStrap(int surface) const { return DefinitionOf(surface, "helix_spl_line").has_value(); }
  std::optional<Helix> HelixOf(int curve) const;

 private:
  class Visit;

  std::optional<Values> DefinitionOf(int record, std::string_view name) const;
  gp_XYZ Place(Values& values) const { return values.Triple() * scale_; }
  std::optional<double> Bound(Values& values) const;
  CurveInFile ReadCurve(std::string_view kind, Values& values);
  SurfaceInFile ReadSurface(std::string_view kind, Values& values);
  CurveInFile ReadCurve(Values& values) { return ReadCurve(values.Word(), values); }
  SurfaceInFile ReadSurface(Values& values) { return ReadSurface(values.Word(), values); }

  SurfaceInFile Plane(Values& values) const;
  SurfaceInFile Cone(Values& values);
  SurfaceInFile Sphere(Values& values) const;
  SurfaceInFile Torus(Values& values) const;
  double Reach();

  Handle(Geom_Curve) DefinedCurve(Values& values);
  Helix ReadHelix(Values& values) const;
  Handle(Geom_Curve) CurveOnSurfaces(Values& values);
  Handle(Geom_Curve) SplineCurve(Values& values) const;  // null for none
  Handle(Geom_Curve) FlatSpline(Values& values) const;   // without height, in the parameters of a surface
  SurfaceInFile DefinedSurface(Values& values);
  Handle(Geom_Curve) Piece(Values& values);
  SurfaceInFile Procedure(std::string_view name, Values& values);
  SurfaceInFile Turned(Values& values);
  SurfaceInFile Sum(Values& values);
  SurfaceInFile Ruled(Values& values);
  SurfaceInFile Extruded(Values& values);
  SurfaceInFile Pipe(Values& values);
  SurfaceInFile Offset(Values& values);
  SurfaceInFile PartOfAnother(Values& values);
  SurfaceInFile Swept(Values& values);
  SurfaceInFile RollingBall(Values& values);
  SurfaceInFile HelicalTube(Values& values);
  bool FindSpline(Values& values) const;
  Handle(Geom_Surface) SplineSurface(Values& values) const;

  const File& file_;
  const double scale_;
  int depth_ = 0;
  double reach_ = 0;
  std::unordered_map<int, Handle(Geom_Curve)> curves_;  // by the number of their definition
  std::unordered_map<int, SurfaceInFile> surfaces_;
};

}  // namespace kvn::kernel::acis
