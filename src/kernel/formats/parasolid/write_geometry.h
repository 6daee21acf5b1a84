// Curves and surfaces of a body as nodes. Lengths become metres.
#pragma once

#include <Geom2d_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/formats/parasolid/write_nodes.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel::parasolid {

class WrittenGeometry {
 public:
  WrittenGeometry(WrittenNodes& nodes, uint32_t body, double metre) : nodes_(nodes), body_(body), metre_(metre) {}

  gp_XYZ Metres(const gp_Pnt& point) const { return point.XYZ() * metre_; }

  struct Curve {
    uint32_t node = 0;
    ParameterMap parameter;  // from that of the curve given
  };
  // Of an edge with this part of it; whole, where that is all of a smooth closed curve.
  Curve AddCurve(const Handle(Geom_Curve)& curve, Interval part, bool is_whole);

  struct Surface {
    uint32_t node = 0;
    UvMap parameters;  // from those of the surface given
  };
  // Of a face that lies in this part of it.
  Surface AddSurface(const Handle(Geom_Surface)& surface, const Domain& part);

  // A piece of a curve, with its ends.
  uint32_t Trim(const Curve& curve, Interval part, const gp_XYZ& from, const gp_XYZ& to);
  // What a surface makes of a curve in its parameters, which are those of the surface given.
  uint32_t AddCurveOn(const Surface& surface, const Handle(Geom2d_Curve)& curve, Interval part, const gp_XYZ& from,
                      const gp_XYZ& to);

  uint32_t AddPoint(const gp_XYZ& place);

  // Chains all of it, once there is nothing to add. Whoever has no owner belongs to the body.
  void Finish();

 private:
  uint32_t Add(NodeType type, std::initializer_list<WrittenNodes::Field> fields, std::vector<uint32_t>& chain);
  void Depend(uint32_t owner, uint32_t shared);
  uint32_t AddSpline(const Geom_BSplineCurve& spline, bool is_periodic);
  Surface AddSpline(Handle(Geom_BSplineSurface) spline, const Domain& part);
  std::optional<Surface> AddElementary(const Handle(Geom_Surface)& surface, const Domain& part);
  // Nothing where the format doesn't want the curve, or has it in another parameter.
  std::optional<Surface> AddSwept(const Geom_SurfaceOfLinearExtrusion& surface, const Domain& part);
  std::optional<Surface> AddSpun(const Handle(Geom_Surface)& surface, const Domain& part);
  std::optional<Curve> AddGenerator(const Handle(Geom_Curve)& curve, Interval part);

  WrittenNodes& nodes_;
  const uint32_t body_;
  const double metre_;
  std::vector<uint32_t> curves_, surfaces_, points_;
  std::unordered_map<uint32_t, std::vector<uint32_t>> owners_;  // of geometry that other geometry refers to
};

}  // namespace kvn::kernel::parasolid
