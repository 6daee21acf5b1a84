// Curves and surfaces from the entities of an IGES file.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <gp_Ax3.hxx>
#include <gp_Trsf.hxx>
#include <unordered_map>
#include <vector>

#include "kernel/formats/iges/iges_text.h"

namespace kvn::kernel {

// The geometry that IgesBodies is built on. Whatever can't be built throws Unreadable or a Standard_Failure.
class IgesGeometry {
 protected:
  // Lengths in the file times `unit` are those that come out.
  IgesGeometry(const IgesText& text, double unit)
      : text_(text), unit_(unit), used_(text.Count()), open_(text.Count()) {}

  // An entity while it is read: ends cycles and endless nesting.
  class Visit {
   public:
    Visit(IgesGeometry& geometry, int entity);
    ~Visit() { geometry_.open_[entity_] = 0, --geometry_.depth_; }
    Visit(const Visit&) = delete;

   private:
    IgesGeometry& geometry_;
    const int entity_;
  };

  int Reference(IgesValues& values) const { return text_.Find(values.Whole()); }
  static gp_XYZ Triple(IgesValues& values);
  gp_Trsf OwnMatrix(int entity) { return Matrix(text_.Find(text_.At(entity).matrix)); }

  // In the unit of the file, with the entity's own matrix applied.
  gp_Pnt Point(int entity);
  Handle(Geom_Curve) Curve(int entity);
  Handle(Geom_Surface) Surface(int entity);
  Handle(Geom_Curve) ReadCurve(int entity);  // without the matrix

  template <class Geometry>
  Handle(Geometry) Placed(int entity, const Handle(Geometry)& geometry) {
    if (geometry.IsNull()) throw Unreadable{"empty geometry"};
    const gp_Trsf matrix = OwnMatrix(entity);
    return matrix.Form() == gp_Identity ? geometry : Handle(Geometry)::DownCast(geometry->Transformed(matrix));
  }

  template <class Geometry>
  Handle(Geometry) InMillimetres(const Handle(Geometry)& geometry) const {
    if (unit_ == 1) return geometry;
    gp_Trsf scale;
    scale.SetScale(gp_Pnt(0, 0, 0), unit_);
    return Handle(Geometry)::DownCast(geometry->Transformed(scale));
  }

  const IgesText& text_;
  const double unit_;
  std::vector<char> used_;  // by a body that was built
  int body_ = 0;            // that is being built

 private:
  gp_Trsf Matrix(int entity);
  gp_Dir Direction(int entity);
  gp_Ax3 Placement(int location, int axis, int reference);

  Handle(Geom_Curve) Arc(IgesValues& values);
  Handle(Geom_Curve) ConicArc(IgesValues& values);
  Handle(Geom_Curve) Points(int entity, IgesValues& values);
  Handle(Geom_Curve) SplineCurve(IgesValues& values);
  Handle(Geom_Curve) BSplineCurve(IgesValues& values);
  Handle(Geom_Surface) ReadSurface(int entity);
  Handle(Geom_Surface) Revolution(IgesValues& values);
  Handle(Geom_Surface) Offset(IgesValues& values);
  Handle(Geom_Surface) SplineSurface(IgesValues& values);
  Handle(Geom_Surface) BSplineSurface(IgesValues& values);
  Handle(Geom_Surface) Analytic(int entity, IgesValues& values);

  std::vector<char> open_;
  int depth_ = 0;
  std::unordered_map<int, Handle(Geom_Curve)> curves_;
};

}  // namespace kvn::kernel
