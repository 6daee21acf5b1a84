// A face as threads have them.
#pragma once

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepLib.hxx>
#include <Geom2d_Line.hxx>
#include <Geom_CylindricalSurface.hxx>

namespace kvn::kernel {

// Around a rod between two slopes, by angles.
inline TopoDS_Shape PieceOfThread(double start, double turn, double height) {
  const Handle(Geom_Surface) rod = new Geom_CylindricalSurface(gp_Ax3(), 2);
  constexpr double kSlope = 0.16, kWidth = 0.5;
  const double end = start + turn, rise = kSlope * turn;
  const gp_Pnt2d corners[] = {
      {start, height}, {end, height + rise}, {end, height + rise + kWidth}, {start, height + kWidth}};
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

// Twelve times round.
inline TopoDS_Shape ThreadFace() { return PieceOfThread(1, 75, 0); }

}  // namespace kvn::kernel
