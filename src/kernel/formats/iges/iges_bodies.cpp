/*
 * Builds raw shapes from the entities of an IGES text. The constructor sorts entities into bodies
 * and free-standing ones, Bodies gives the order to build them in, Body makes one shape, and
 * Instances and Place tell where shapes stand. Body picks a builder by entity type; solids go down
 * through shells, faces and loops to edges and vertices. Those last three are cached by entity
 * across bodies, so neighbours share topology, while losses_ and loops_ describe only the latest
 * Body call and must be read before the next. Geometry is read in the file's unit and brought to
 * the wanted one before shapes are made.
 */
#include "kernel/formats/iges/iges_bodies.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepTools.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Precision.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <set>

#include "base/report.h"
#include "kernel/tessellation/point_merger.h"

namespace kvn::kernel {
namespace {

constexpr size_t kMostParts = 100000;  // of a boundary: curves of curves multiply

// The same types as the cases of ReadCurve. One listed only here would be offered as a body and
// then end in the throw behind that switch.
bool IsCurve(int type) {
  static const std::set<int> types = {100, 102, 104, 106, 110, 112, 126};
  return types.count(type);
}

// Kept in step with the cases of ReadSurface in the same way. Body sends whatever is neither a
// body, a point nor a curve there.
bool IsSurface(int type) {
  static const std::set<int> types = {108, 114, 118, 120, 122, 128, 140, 190, 192, 194, 196, 198};
  return types.count(type);
}

// The types with a builder of their own in Body. Their own matrix is left out of the shape and
// handed out by Place.
bool IsBody(int type) { return type == 186 || type == 514 || type == 144 || type == 143; }

bool IsDrawn(int type) { return IsBody(type) || IsCurve(type) || IsSurface(type) || type == 116; }

}  // namespace

// The factor unit_ takes lengths of the file to the wanted unit: a file unit of 25.4 mm and a
// wanted unit of 10 mm give 2.54. Entity numbers begin at 1, as 0 stands for no entity.
IgesBodies::IgesBodies(const IgesText& text, double unit, double unstated)
    : IgesGeometry(text, text.Unit().value_or(unstated) / unit), is_body_(text.Count()), stands_free_(text.Count()) {
  std::vector<char> in_subfigure(text.Count());
  // This pass has to finish before the next one starts, because a subfigure may come later in the
  // file than its parts.
  for (int i = 1; i < text.Count(); ++i)
    if (text.At(i).type == 308)
      for (int part : PartsOf(i)) in_subfigure[part] = 1;
  for (int i = 1; i < text.Count(); ++i) {
    // Some files say of every shell that it depends on a solid.
    const int type = text.At(i).type;
    // Parts of a subfigure don't stand free: they appear only through its instances. Entities of
    // type 408 can pass here too, and they are where AddInstances finds its way into subfigures.
    stands_free_[i] = !in_subfigure[i] && (IsBody(type) || !text.At(i).dependent);
    // Parts of a subfigure are still bodies, built once and then placed as often as Instances
    // says.
    is_body_[i] = IsDrawn(type) && (stands_free_[i] || in_subfigure[i]);
  }
}

std::vector<int> IgesBodies::Bodies() const {
  std::vector<int> bodies;
  for (int i = 1; i < text_.Count(); ++i)
    if (is_body_[i]) bodies.push_back(i);
  // Larger things come first because building them marks their parts in used_. When a curve or
  // surface has its turn, IsUsed can tell whether an earlier body took it in. The stable sort
  // keeps the order of the file within a rank.
  const auto rank = [&](int body) {
    const int type = text_.At(body).type;
    return type == 186 ? 0 : IsBody(type) ? 1 : IsSurface(type) ? 2 : IsCurve(type) ? 3 : 4;
  };
  std::ranges::stable_sort(bodies, {}, rank);
  return bodies;
}

// --- subfigures

std::vector<int> IgesBodies::PartsOf(int subfigure) const try {
  IgesValues values = text_.Values(subfigure);
  values.Pass(2);  // depth and name
  std::vector<int> parts;
  // Zero references are dropped here, so callers get real entities only.
  for (int n = values.Count(); n > 0; --n)
    if (const int part = Reference(values)) parts.push_back(part);
  return parts;
} catch (const Unreadable&) {
  // Parts read before the failure are given up too. The constructor runs this over every
  // subfigure, where one bad entity must not end the whole reading.
  return {};
}

// Goes down through instances (408) into their subfigures, gathering the placement on the way. A
// drawn entity ends a path with one Instance; other types add nothing.
void IgesBodies::AddInstances(int entity, const gp_Trsf& place, std::vector<Instance>& instances) {
  constexpr int kMost = 1000000;  // subfigures of subfigures multiply
  // Counts calls, not results, over a whole run of Instances. Twenty levels that each use the next
  // one twice already make 2^20 = 1048576 paths, though no level is repeated within itself.
  if (++instance_steps_ > kMost) throw Unreadable{"too many instances"};
  const IgesText::Entity& e = text_.At(entity);
  if (e.type != 408) {
    if (IsDrawn(e.type)) instances.push_back({entity, place});
    return;
  }
  // Stops a subfigure that holds an instance of itself, since that instance would still be open
  // further up the path.
  const Visit visit(*this, entity);
  IgesValues values = text_.Values(entity);
  const int subfigure = Reference(values);
  const gp_XYZ offset = Triple(values) * unit_;
  // The scale may be left out at the end of the entity and is 1 then. It is a plain ratio, so
  // unlike the offset it isn't multiplied by unit_.
  const double scale = values.AtEnd() ? 1 : values.Number();
  if (!subfigure || text_.At(subfigure).type != 308) throw Unreadable{"subfigure expected"};
  gp_Trsf own = OwnMatrix(entity), scaled, moved;
  own.SetTranslationPart(gp_Vec(own.TranslationPart() * unit_));
  // A scale of zero or below is passed over, and the part keeps its size.
  if (scale > 0 && scale != 1) scaled.SetScale(gp_Pnt(0, 0, 0), scale);
  moved.SetTranslation(gp_Vec(offset));
  // The rightmost factor acts first: scale, offset, the instance's own matrix, then the placement
  // from outside. With scale 2, offset (10, 0, 0) and a quarter turn about z, the point (1, 0, 0)
  // goes to (2, 0, 0), (12, 0, 0) and (0, 12, 0).
  for (int part : PartsOf(subfigure)) AddInstances(part, place * own * moved * scaled, instances);
}

std::vector<IgesBodies::Instance> IgesBodies::Instances() {
  std::vector<Instance> instances;
  // The limit holds per run, so the count has to start again here.
  instance_steps_ = 0;
  // Caught for each entity by itself: a bad one ends its own search, and the instances it had
  // already added stay.
  for (int i = 1; i < text_.Count(); ++i) try {
      if (stands_free_[i]) AddInstances(i, {}, instances);
    } catch (const Unreadable&) {
    }
  return instances;
}

// --- trimmed surfaces

// The single curves of a boundary, however deep they nest.
void IgesBodies::AddParts(int curve, std::vector<Handle(Geom_Curve)>& parts) {
  const Visit visit(*this, curve);
  if (parts.size() > kMostParts) throw Unreadable{"endless boundary"};
  if (text_.At(curve).type != 102) {
    parts.push_back(InMillimetres(Placed(curve, ReadCurve(curve))));
    return;
  }
  // Parts before this index were added by earlier siblings or callers, and this composite's matrix
  // must not touch them.
  const size_t first = parts.size();
  IgesValues values = text_.Values(curve);
  for (int n = values.Count(); n > 0; --n) AddParts(Reference(values), parts);
  const gp_Trsf matrix = OwnMatrix(curve);
  if (matrix.Form() != gp_Identity)
    for (size_t i = first; i < parts.size(); ++i)
      parts[i] = Handle(Geom_Curve)::DownCast(parts[i]->Transformed(matrix));
}

// Of the two ways in which a file may give a boundary the one in space is the better one.
RawLoop IgesBodies::CurveOnSurface(int entity, const Handle(Geom_Surface)& surface) {
  // Takes the curve in space where it can be read and falls back on the one in surface parameters.
  // Without either it throws, and the caller decides what that costs.
  if (!entity || text_.At(entity).type != 142) throw Unreadable{"curve on a surface expected"};
  IgesValues values = text_.Values(entity);
  values.Pass(2);
  const int flat = Reference(values), curve = Reference(values);
  std::vector<Handle(Geom_Curve)> parts;
  if (curve) try {
      AddParts(curve, parts);
      return LoopOf(parts);
    } catch (const Unreadable&) {
      // With nothing to fall back on, the first failure is the one worth telling.
      if (!flat) throw;
      // AddParts may have added some curves before it failed. Left in, they would mix with those
      // from the surface parameters.
      parts.clear();
    }
  // Exactly this class, not a trimmed surface around one. Other kinds may be parametrised
  // differently here than in the file: a revolution, for one, has its two parameters swapped.
  if (!flat || surface->DynamicType() != STANDARD_TYPE(Geom_BSplineSurface))
    throw Unreadable{"boundary in surface parameters only"};
  AddFlatParts(flat, surface, parts);
  return LoopOf(parts);
}

// Curves in the parameters of a surface, brought into space.
void IgesBodies::AddFlatParts(int curve, const Handle(Geom_Surface)& surface, std::vector<Handle(Geom_Curve)>& parts) {
  const Visit visit(*this, curve);
  if (parts.size() > kMostParts) throw Unreadable{"endless boundary"};
  if (text_.At(curve).type == 102) {
    IgesValues values = text_.Values(curve);
    for (int n = values.Count(); n > 0; --n) AddFlatParts(Reference(values), surface, parts);
    return;
  }
  // No change of unit here, as these coordinates are surface parameters and not lengths. The
  // surface has been brought to the wanted unit already, so the curve laid on it comes out right.
  const Handle(Geom_Curve) flat = Placed(curve, ReadCurve(curve));
  parts.push_back(OnSurface(flat, flat->FirstParameter(), flat->LastParameter(), surface));
}

// How far curves in the parameters of a surface reach.
void IgesBodies::Reach(int curve, double (&low)[2], double (&high)[2]) {
  const Visit visit(*this, curve);
  if (text_.At(curve).type == 102) {
    IgesValues values = text_.Values(curve);
    for (int n = values.Count(); n > 0; --n) Reach(Reference(values), low, high);
    return;
  }
  // Nine samples with both ends. That is exact for straight curves, while one that bulges between
  // two samples may reach slightly further.
  constexpr int kPieces = 8;
  const Handle(Geom_Curve) flat = Placed(curve, ReadCurve(curve));
  for (int i = 0; i <= kPieces; ++i) {
    const double first = flat->FirstParameter(), last = flat->LastParameter();
    const gp_Pnt at = flat->Value(first + (last - first) * i / kPieces);
    for (int k = 0; k < 2; ++k)
      low[k] = std::min(low[k], at.Coord(k + 1)), high[k] = std::max(high[k], at.Coord(k + 1));
  }
}

// On surfaces that close, borders in space leave open how far round the face goes. Its curves in their parameters tell,
// or else where the surface ends.
FreeLoops IgesBodies::WidthOf(const Handle(Geom_Surface)& surface, int boundary) {
  FreeLoops loops;
  const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface);
  const Handle(Geom_Surface) whole = trimmed.IsNull() ? surface : trimmed->BasisSurface();
  const bool is_turned = whole->IsKind(STANDARD_TYPE(Geom_SurfaceOfRevolution));  // the file has its angle second
  // Other surfaces don't close in their parameters, so the borders alone settle the face and the
  // loops go back without a width.
  if (!is_turned && !whole->IsUPeriodic() && !whole->IsVPeriodic()) return loops;
  // Low starts above high, so if nothing sets them the difference is negative and the width below
  // becomes 0.
  double low[2] = {1e300, 1e300}, high[2] = {-1e300, -1e300};
  if (!trimmed.IsNull()) surface->Bounds(low[0], high[0], low[1], high[1]);
  IgesValues values = text_.Values(boundary);
  values.Pass(2);
  if (const int flat = Reference(values)) try {
      double from[2] = {1e300, 1e300}, to[2] = {-1e300, -1e300};
      Reach(flat, from, to);
      // Copied only after Reach went through, so a failure halfway leaves the limits of the
      // surface in force. For a revolution the two swap: curves over 0 to 5 in the first parameter
      // and 0 to 1.5 in the angle give the widths 1.5 and 5.
      for (int k = 0; k < 2; ++k) low[k] = from[is_turned ? 1 - k : k], high[k] = to[is_turned ? 1 - k : k];
    } catch (const Unreadable&) {
    }
  for (int k = 0; k < 2; ++k) loops.width[k] = std::max(high[k] - low[k], 0.);
  return loops;
}

// False for a plane, for example, which has no limits that a face could fall back on.
bool HasEnds(const Handle(Geom_Surface)& surface) {
  double ends[4];
  surface->Bounds(ends[0], ends[1], ends[2], ends[3]);
  return std::ranges::none_of(ends, [](double end) { return Precision::IsInfinite(end); });
}

// Round all of a surface, along its seam where it has one.
RawLoop IgesBodies::BorderOf(const Handle(Geom_Surface)& surface) {
  BRepBuilderAPI_MakeFace maker(surface, Precision::Confusion());
  if (!maker.IsDone()) throw Unreadable{"endless surface"};
  const TopoDS_Face face = maker;
  RawLoop loop;
  // The explorer goes from edge to connected edge, which gives the loop its order, and meets a
  // seam once in each direction. Degenerated edges, as at the pole of a sphere, have no curve in
  // space and are left out.
  for (BRepTools_WireExplorer edge(BRepTools::OuterWire(face), face); edge.More(); edge.Next())
    if (!BRep_Tool::Degenerated(edge.Current())) loop.edges.push_back(edge.Current());
  return loop;
}

TopoDS_Shape IgesBodies::TrimmedSurface(int entity) {
  IgesValues values = text_.Values(entity);
  const Handle(Geom_Surface) surface = InMillimetres(Surface(Reference(values)));
  const bool trimmed = values.Whole() != 0;
  const int holes = values.Count();
  // Read even if the flag says that the surface's own limits hold, since the references to the
  // holes follow it.
  const int outer = Reference(values);
  std::vector<RawLoop> loops;
  // Set before anything can fail, so that Loops has a value for this type even where no width is
  // found.
  loops_.emplace();
  if (trimmed) try {
      // The loop comes first: if it is open, neither loop nor width is set, and the face is made
      // as if it were untrimmed.
      loops.push_back(CurveOnSurface(outer, surface)), loops_ = WidthOf(surface, outer);
    } catch (const OpenBoundary&) {  // others take the limits of the surface then
      if (!HasEnds(surface)) throw;
      Report(Severity::Warning, "A boundary isn't closed: its face reaches as far as the surface");
    }
  // Without holes an empty list will do for the whole surface, as in Body. With holes the outer
  // border has to be there as the first loop, or a hole would take its place.
  if (holes && loops.empty()) loops.push_back(BorderOf(surface));
  for (int i = 0; i < holes; ++i) loops.push_back(CurveOnSurface(Reference(values), surface));
  return MakeFace(surface, loops);
}

// Makes a face from boundaries of type 141, using only their curves in space. A boundary that
// fails costs the whole surface.
TopoDS_Shape IgesBodies::BoundedSurface(int entity) {
  IgesValues values = text_.Values(entity);
  values.Pass(1);
  const Handle(Geom_Surface) surface = InMillimetres(Surface(Reference(values)));
  std::vector<RawLoop> loops;
  loops_.emplace();
  for (int n = values.Count(); n > 0; --n) {
    const int boundary = Reference(values);
    if (!boundary || text_.At(boundary).type != 141) throw Unreadable{"boundary expected"};
    IgesValues parts = text_.Values(boundary);
    parts.Pass(3);
    std::vector<Handle(Geom_Curve)> curves;
    for (int m = parts.Count(); m > 0; --m) {
      AddParts(Reference(parts), curves);
      parts.Pass(1);
      // Each curve is followed by a count and that many references to curves in surface
      // parameters. They are skipped to reach the next curve.
      parts.Pass(parts.Count());
    }
    loops.push_back(LoopOf(curves));
  }
  return MakeFace(surface, loops);
}

// --- solids

TopoDS_Vertex IgesBodies::Vertex(int list, int index) {
  // The list fills the upper 32 bits and the index the lower: list 3, index 5 gives 3 * 2^32 + 5 =
  // 12884901893. The lookup leaves a null entry for an unknown index, and a null goes through the
  // checks below again.
  TopoDS_Vertex& vertex = vertices_[static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(index)];
  if (!vertex.IsNull()) return vertex;
  if (!list || text_.At(list).type != 502) throw Unreadable{"vertices expected"};
  IgesValues values = text_.Values(list);
  const int count = values.Count();
  if (index < 1 || index > count) throw Unreadable{"missing vertex"};
  const gp_Trsf matrix = OwnMatrix(list);
  PointMerger places(kSamePlace, count);  // some writers give each edge its own vertices, which parts the edges
  std::vector<TopoDS_Vertex> known;
  for (int i = 1; i <= count; ++i) {  // all at once: lists are long
    const gp_XYZ at = gp_Pnt(Triple(values)).Transformed(matrix).XYZ() * unit_;
    const uint32_t place = places.Add({at.X(), at.Y(), at.Z()});
    // The merger answers with the number of a place, which equals the size of known only for a new
    // one. Both must grow together, as that number is the index into known.
    if (place == known.size()) known.push_back(MakeVertex(at));
    vertices_[static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(i)] = known[place];
  }
  return vertices_[static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(index)];
}

// The first request reads the whole list. After that an absent key means that the list has no such
// index, and a null edge that it couldn't be made.
TopoDS_Edge IgesBodies::Edge(int list, int index) {
  const auto key = [&](int i) { return static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(i); };
  if (!edges_.contains(key(1))) ReadEdges(list);
  const auto known = edges_.find(key(index));
  if (known == edges_.end()) throw Unreadable{"missing edge"};
  if (known->second.IsNull()) throw Unreadable{"an edge that can't be made"};
  return known->second;
}

// One that can't be made costs its own faces only.
void IgesBodies::ReadEdges(int list) {
  if (!list || text_.At(list).type != 504) throw Unreadable{"edges expected"};
  IgesValues values = text_.Values(list);
  const int count = values.Count();
  // These losses are dropped on purpose: a bad edge is counted when a face asks for it, and
  // counting here would add edges that no face uses.
  Losses told_by_faces;
  for (int i = 1; i <= count; ++i) {
    // Everything is read before the attempt, so an edge that fails leaves the values at the start
    // of the next one.
    const int curve = Reference(values), from_list = Reference(values), from = values.Whole();
    const int to_list = Reference(values), to = values.Whole();
    // The entry exists before the attempt and stays null if that fails, which is how Edge tells a
    // bad edge from a missing one.
    TopoDS_Edge& edge = edges_[static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(i)];
    told_by_faces.Try(
        [&] { edge = MakeEdge(InMillimetres(Curve(curve)), Vertex(from_list, from), Vertex(to_list, to)); });
  }
}

TopoDS_Face IgesBodies::Face(int entity) {
  // A face used by two shells is the same shape in both. Only finished faces are kept, so one that
  // failed is tried again and counted for the next shell too.
  if (const auto known = faces_.find(entity); known != faces_.end()) return TopoDS::Face(known->second);
  const Visit visit(*this, entity);
  if (text_.At(entity).type != 510) throw Unreadable{"face expected"};
  IgesValues values = text_.Values(entity);
  const Handle(Geom_Surface) surface = InMillimetres(Surface(Reference(values)));
  const int count = values.Count();
  values.Pass(1);
  std::vector<RawLoop> loops(count);
  for (RawLoop& loop : loops) {
    const int list = Reference(values);
    if (!list || text_.At(list).type != 508) throw Unreadable{"loop expected"};
    IgesValues uses = text_.Values(list);
    for (int n = uses.Count(); n > 0; --n) {
      const bool point = uses.Whole() == 1;
      const int from = Reference(uses), index = uses.Whole();
      const bool forward = uses.Whole() != 0;
      // Curves in surface parameters, two values each, are skipped: the edges have their curves in
      // space.
      for (int curves = uses.Count(); curves > 0; --curves) uses.Pass(2);
      if (point) loop.only = Vertex(from, index);  // a pole, found again later
      else loop.edges.push_back(TopoDS::Edge(Edge(from, index).Oriented(forward ? TopAbs_FORWARD : TopAbs_REVERSED)));
    }
  }
  const TopoDS_Face face = MakeFace(surface, loops);
  faces_[entity] = face;
  return face;
}

TopoDS_Shape IgesBodies::Shell(int entity) {
  const Visit visit(*this, entity);
  if (text_.At(entity).type != 514) throw Unreadable{"shell expected"};
  BRep_Builder builder;
  TopoDS_Shell shell;
  builder.MakeShell(shell);
  IgesValues values = text_.Values(entity);
  const int lost_before = losses_.count();
  for (int n = values.Count(); n > 0; --n) {
    const int face = Reference(values);
    const bool forward = values.Whole() != 0;
    // A face that fails is counted in losses_ and the shell goes on without it. Its reference and
    // direction were read before, so the next face starts in the right place.
    losses_.Try([&] { builder.Add(shell, Face(face).Oriented(forward ? TopAbs_FORWARD : TopAbs_REVERSED)); });
  }
  if (shell.NbChildren() == 0) throw Unreadable{"shell without faces"};
  // Compared with the count at the start, because losses_ runs over all shells of a solid. A shell
  // of six faces that loses one keeps five and is marked open, while an intact second shell may
  // still be closed.
  shell.Closed(text_.At(entity).form != 2 && losses_.count() == lost_before);
  return shell;
}

TopoDS_Shape IgesBodies::Solid(int entity) {
  BRep_Builder builder;
  TopoDS_Solid solid;
  builder.MakeSolid(solid);
  IgesValues values = text_.Values(entity);
  // One shell and its direction; the first is always there and a count of further ones follows. A
  // shell that can't be built costs the whole solid, unlike a face, which only opens its shell.
  const auto add = [&] {
    const TopoDS_Shape shell = Shell(Reference(values));
    builder.Add(solid, shell.Oriented(values.Whole() ? TopAbs_FORWARD : TopAbs_REVERSED));
  };
  add();
  for (int n = values.Count(); n > 0; --n) add();
  return solid;
}

TopoDS_Shape IgesBodies::Body(int entity) {
  const int type = text_.At(entity).type;
  // Must come before any reading: body_ keeps Visit from marking the body as a part of something,
  // and the other two drop what the last body left. The caches of vertices, edges and faces stay.
  body_ = entity, losses_ = {}, loops_.reset();
  switch (type) {
    case 186:
      return Solid(entity);
    case 514:
      return Shell(entity);
    case 144:
      return TrimmedSurface(entity);
    case 143:
      return BoundedSurface(entity);
    case 116:
      return MakeVertex(Point(entity).XYZ() * unit_);
  }
  if (IsCurve(type)) return MakeWholeEdge(InMillimetres(Curve(entity)));
  return MakeFace(InMillimetres(Surface(entity)), {});
}

TopLoc_Location IgesBodies::Place(int entity) {
  const int type = text_.At(entity).type;
  if (type != 186 && type != 514 && type != 144 && type != 143) return {};  // done with the geometry
  gp_Trsf matrix = OwnMatrix(entity);
  if (matrix.Form() == gp_Identity) return {};
  // The matrix has its translation in the file's unit, whereas the finished body is in the wanted
  // one.
  matrix.SetTranslationPart(gp_Vec(matrix.TranslationPart() * unit_));
  return matrix;
}

}  // namespace kvn::kernel
