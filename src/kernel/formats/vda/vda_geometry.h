// Curves and surfaces from the elements of a VDA-FS file. What can't be built throws Unreadable or a Standard_Failure.
#pragma once

#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>

#include "kernel/bodies/loop_maker.h"
#include "kernel/formats/vda/vda_text.h"
#include "kernel/geometry/vector.h"

namespace kvn::kernel {

class VdaGeometry {
 public:
  explicit VdaGeometry(const VdaText& text) : text_(text) {}

  Handle(Geom_Curve) Circle(VdaValues values) const;
  Handle(Geom_BSplineCurve) Curve(VdaValues values) const;
  Handle(Geom_BSplineSurface) Surface(VdaValues values) const;
  Handle(Geom_Surface) SurfaceAt(std::string_view name);

  // The part of a curve on a surface from one of its parameters to another, in space.
  Handle(Geom_Curve) Border(std::string_view name, double from, double to);
  Handle(Geom_Curve) WholeBorder(std::string_view name);
  // Widens the range of surface parameters so that this part is in it.
  void Reach(std::string_view name, double from, double to, Domain& domain) const;

 private:
  const VdaText::Element& At(std::string_view name, std::string_view kind) const;

  const VdaText& text_;
  std::unordered_map<std::string_view, Handle(Geom_BSplineSurface)> surfaces_;
  std::unordered_map<std::string_view, Handle(Geom_BSplineCurve)> curves_;
};

}  // namespace kvn::kernel
