/*
 * Puts the last touches to exact bodies. Faces are first gathered into shells; the shells or
 * solids made of them are then completed, and only on the completed shape are the splines cut
 * down, since that needs the bounds of the finished faces. A single problem in a part gives up the
 * whole body.
 */
#include "kernel/formats/catia/finished_body.h"

#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>

#include "kernel/bodies/complete_body.h"
#include "kernel/bodies/unreadable.h"

namespace kvn::kernel::catia {
namespace {

// Splines often reach far beyond their faces, and there beyond all sense.
void CutSurface(const TopoDS_Face& face) {
  // A face that uses 2 to 4 keeps 1.8 to 4.2, or less where the spline itself ends earlier.
  constexpr double kMargin = 0.1;  // of what the face uses
  const Handle(Geom_Surface) whole = BRep_Tool::Surface(face);
  const auto offset = Handle(Geom_OffsetSurface)::DownCast(whole);
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(offset.IsNull() ? whole : offset->BasisSurface());
  if (spline.IsNull() || spline->IsUPeriodic() || spline->IsVPeriodic()) return;
  double used[4], all[4];
  BRepTools::UVBounds(face, used[0], used[1], used[2], used[3]);
  spline->Bounds(all[0], all[1], all[2], all[3]);
  for (const int i : {0, 2}) {
    const double more = kMargin * (used[i + 1] - used[i]);
    used[i] = std::max(used[i] - more, all[i]), used[i + 1] = std::min(used[i + 1] + more, all[i + 1]);
    // Also true for bounds that aren't numbers; the surface then stays as it was.
    if (!(used[i] < used[i + 1])) return;
  }
  spline->Segment(used[0], used[1], used[2], used[3]);
  if (!offset.IsNull()) offset->SetBasisSurface(spline, true);
}

}  // namespace

TopoDS_Shape ShellOf(const std::vector<TopoDS_Face>& faces, bool is_closed) {
  TopoDS_Shell shell;
  BRep_Builder().MakeShell(shell);
  for (const TopoDS_Face& face : faces) BRep_Builder().Add(shell, face);
  // Merely sets the flag: whether the shell really is closed is up to the caller.
  shell.Closed(is_closed);
  return shell;
}

TopoDS_Shape Finished(const std::vector<TopoDS_Shape>& parts, double uncertainty) {
  TopoDS_Compound all;
  BRep_Builder().MakeCompound(all);
  for (const TopoDS_Shape& part : parts) {
    std::vector<BodyFinisher::Problem> problems;
    const CompleteBody body = Complete(part, uncertainty, {}, &problems);
    if (!problems.empty()) throw Unreadable{problems[0].why};
    for (TopExp_Explorer face(body.shape, TopAbs_FACE); face.More(); face.Next())
      CutSurface(TopoDS::Face(face.Current()));
    // A single part is returned as it is, without a compound around it.
    if (parts.size() == 1) return body.shape;
    BRep_Builder().Add(all, body.shape);
  }
  return all;
}

}  // namespace kvn::kernel::catia
