// A face as threads have them.
#pragma once

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_CylindricalSurface.hxx>

namespace kvn::kernel {

// Twelve times round a rod, between two slopes.
inline TopoDS_Shape ThreadFace() {
  const Handle(Geom_Surface) rod = new Geom_CylindricalSurface(gp_Ax3(), 2);
  const double turns = 75;
  const gp_Pnt2d corners[] = {{1, 0}, {1 + turns, 12}, {1 + turns, 12.5}, {1, 0.5}};
  BRepBuilderAPI_MakeWire border;
  for (int i = 0; i < 4; ++i) {
    const gp_Pnt2d &from = corners[i], &to = corners[(i + 1) % 4];
    border.Add(
        BRepBuilderAPI_MakeEdge(new Geom2d_Line(from, gp_Dir2d(to.XY() - from.XY())), rod, 0, from.Distance(to)));
  }
  const TopoDS_Shape face = BRepBuilderAPI_MakeFace(rod, border.Wire()).Shape();
  BRepLib::BuildCurves3d(face);
  return face;
}

}  // namespace kvn::kernel
