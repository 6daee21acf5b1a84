#include "kernel/engines/sewing.h"

#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepLib.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <NCollection_DataMap.hxx>
#include <Precision.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <array>
#include <map>
#include <set>

#include "base/report.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/engines/body_operation.h"
#include "kernel/engines/placed_mesh.h"
#include "kernel/geometry/error.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

using Piece = BodyOperation::Piece;

bool IsClosed(const BrepModel& item) {
  if (!item.solid) return false;
  const TopoDS_Shape shape = ShapeOf(*item.brep);
  if (TopExp_Explorer(shape, TopAbs_FACE, TopAbs_SOLID).More()) return false;
  for (TopExp_Explorer shell(shape, TopAbs_SHELL); shell.More(); shell.Next())
    if (!BRep_Tool::IsClosed(shell.Current())) return false;
  return true;
}

TopoDS_Shape ShellOf(const TopoDS_Shape& face) {
  TopoDS_Shell shell;
  BRep_Builder builder;
  builder.MakeShell(shell);
  builder.Add(shell, face);
  return shell;
}

TopoDS_Solid SolidOf(const TopoDS_Shape& shell) {
  TopoDS_Solid solid = MakeSolid({shell});
  BRepLib::OrientClosedSolid(solid);
  return solid;
}

struct SizedSolid {
  explicit SizedSolid(const TopoDS_Shape& shell) : solid(SolidOf(shell)) { BRepBndLib::Add(solid, box, false); }

  bool Contains(const SizedSolid& other) const {
    if (box.IsOut(other.box.CornerMin()) || box.IsOut(other.box.CornerMax())) return false;
    const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(TopExp_Explorer(other.solid, TopAbs_VERTEX).Current()));
    return BRepClass3d_SolidClassifier(solid, point, Precision::Confusion()).State() == TopAbs_IN;
  }

  TopoDS_Solid solid;
  Bnd_Box box;
};

// The closed shells of one body: those within the material of another are its voids.
std::vector<TopoDS_Solid> SolidsOf(const std::vector<TopoDS_Shape>& shells) {
  std::vector<SizedSolid> all(shells.begin(), shells.end()), outer;
  std::ranges::stable_sort(all, std::greater(), [](const SizedSolid& solid) { return solid.box.SquareExtent(); });
  for (const SizedSolid& solid : all) {
    const auto around = std::ranges::find_if(outer, [&](const SizedSolid& other) { return other.Contains(solid); });
    if (around == outer.end()) outer.push_back(solid);
    else BRep_Builder().Add(around->solid, TopExp_Explorer(solid.solid, TopAbs_SHELL).Current().Reversed());
  }
  std::vector<TopoDS_Solid> solids;
  for (const SizedSolid& solid : outer) solids.push_back(solid.solid);
  return solids;
}

// Where the edges of a face end apart, its corner lies between their ends, and that of its neighbour elsewhere between
// them. Brings together those that reach each other though they are farther apart than the tolerance. False for none.
bool GatherCorners(const std::vector<TopoDS_Shape>& faces, double tolerance) {
  struct Corner {
    TopoDS_Vertex vertex;
    size_t face;
    gp_Pnt point;
    double reach;
    bool is_done = false;
  };
  std::vector<Corner> corners;
  double farthest = 0;
  for (size_t i = 0; i < faces.size(); ++i) {
    TopTools_IndexedMapOfShape vertices;
    TopExp::MapShapes(faces[i], TopAbs_VERTEX, vertices);
    for (int k = 1; k <= vertices.Extent(); ++k) {
      const TopoDS_Vertex& vertex = TopoDS::Vertex(vertices(k));
      corners.push_back({vertex, i, BRep_Tool::Pnt(vertex), BRep_Tool::Tolerance(vertex)});
      farthest = std::max(farthest, corners.back().reach);
    }
  }
  if (farthest <= tolerance) return false;
  std::ranges::sort(corners, {}, [](const Corner& corner) { return corner.point.X(); });
  bool has_gathered = false;
  for (const Corner& wide : corners) {
    if (wide.reach <= tolerance || wide.is_done) continue;
    std::map<size_t, Corner*> near;  // the nearest of each face, or its short edges would vanish
    const double x = wide.point.X() - wide.reach - farthest;
    for (auto other = std::ranges::lower_bound(corners, x, {}, [](const Corner& corner) { return corner.point.X(); });
         other != corners.end() && other->point.X() <= wide.point.X() + wide.reach + farthest; ++other) {
      const double apart = other->point.Distance(wide.point);
      if (other->is_done || apart > wide.reach + other->reach) continue;
      Corner*& nearest = near[other->face];
      if (!nearest || apart < nearest->point.Distance(wide.point)) nearest = &*other;
    }
    gp_XYZ middle;
    for (const auto& [face, corner] : near) middle += corner->point.XYZ() / double(near.size());
    for (const auto& [face, corner] : near) {
      const double moved = corner->point.Distance(middle);
      BRep_Builder().UpdateVertex(corner->vertex, middle, corner->reach + moved);
      corner->is_done = true, has_gathered |= moved > tolerance / 2;
    }
  }
  return has_gathered;
}

// One run of the algorithm, and which body each face of the result comes from.
class Run {
 public:
  Run(const std::vector<Piece>& pieces, const SewingOptions& options, ProgressScope& progress) {
    std::vector<TopoDS_Shape> faces;
    for (const Piece& piece : pieces)
      for (TopExp_Explorer face(piece.shape, TopAbs_FACE); face.More(); face.Next())
        faces.push_back(face.Current()), faces_.push_back({face.Current(), {}, piece.source});
    ProgressScope phase(progress, 1, 2);
    const double tolerance = std::max(options.tolerance, Precision::Confusion());
    Perform(faces, tolerance, options.non_manifold, phase);
    if (sewing_->NbFreeEdges() > 0 && GatherCorners(faces, tolerance))
      Perform(faces, tolerance, options.non_manifold, phase);
    if (const int lost = sewing_->NbDeletedFaces())
      Report(Severity::Warning, std::to_string(lost) + " faces are smaller than the sewing tolerance and are left out");
    for (Face& face : faces_) {
      face.after = sewing_->IsModified(face.before) ? sewing_->Modified(face.before) : face.before;
      if (!face.after.IsNull()) sources_.Bind(face.after, face.source);
    }
  }

  std::vector<TopoDS_Shape> Results() const {
    std::vector<TopoDS_Shape> results;
    const TopoDS_Shape& all = sewing_->SewedShape();
    for (TopExp_Explorer shell(all, TopAbs_SHELL); shell.More(); shell.Next()) results.push_back(shell.Current());
    for (TopExp_Explorer face(all, TopAbs_FACE, TopAbs_SHELL); face.More(); face.Next()) {
      const TopoDS_Shape shell = ShellOf(face.Current());  // a whole sphere is closed by itself
      results.push_back(BRep_Tool::IsClosed(shell) ? shell : face.Current());
    }
    return results;
  }

  std::set<size_t> SourcesOf(const TopoDS_Shape& result) const {
    std::set<size_t> sources;
    for (TopExp_Explorer face(result, TopAbs_FACE); face.More(); face.Next())
      if (const size_t* source = sources_.Seek(face.Current())) sources.insert(*source);
    if (sources.empty()) sources.insert(faces_.front().source);
    return sources;
  }

  // Sources whose result differs: it is closed, joined with another source, or has fewer edges.
  std::set<size_t> ChangedSources() const {
    std::set<size_t> changed;
    for (const TopoDS_Shape& result : Results())
      if (const auto sources = SourcesOf(result); sources.size() > 1 || BRep_Tool::IsClosed(result))
        changed.insert(sources.begin(), sources.end());
    std::map<size_t, std::array<TopTools_IndexedMapOfShape, 2>> edges;
    for (const Face& face : faces_) {
      TopExp::MapShapes(face.before, TopAbs_EDGE, edges[face.source][0]);
      TopExp::MapShapes(face.after, TopAbs_EDGE, edges[face.source][1]);
    }
    for (const auto& [source, maps] : edges)
      if (maps[0].Extent() != maps[1].Extent()) changed.insert(source);
    return changed;
  }

  BRepTools_History StepsOf(const std::set<size_t>& sources) const {
    BRepTools_History steps;
    for (const Face& face : faces_) {
      if (!sources.contains(face.source)) continue;
      if (face.after.IsNull()) steps.Remove(face.before);
      else if (!face.after.IsSame(face.before)) steps.AddModified(face.before, face.after);
      for (const TopAbs_ShapeEnum type : {TopAbs_EDGE, TopAbs_VERTEX}) {
        TopTools_IndexedMapOfShape before, after;
        TopExp::MapShapes(face.before, type, before);
        TopExp::MapShapes(face.after, type, after);
        for (int i = 1; i <= before.Extent(); ++i)
          for (TopExp_Explorer now(sewing_->ModifiedSubShape(before(i)), type); now.More(); now.Next())
            if (!now.Current().IsSame(before(i)) && after.Contains(now.Current()))
              steps.AddModified(before(i), now.Current());
      }
    }
    return steps;
  }

 private:
  struct Face {
    TopoDS_Shape before, after;  // the latter is null for one that is left out
    size_t source;
  };

  void Perform(const std::vector<TopoDS_Shape>& faces, double tolerance, bool non_manifold, ProgressScope& progress) {
    sewing_ = new BRepBuilderAPI_Sewing(tolerance);
    sewing_->SetNonManifoldMode(non_manifold);
    for (const TopoDS_Shape& face : faces) sewing_->Add(face);  // one by one, or the history knows only the whole
    {
      const Handle(OcctProgress) shown = new OcctProgress(progress, 1);
      sewing_->Perform(shown->Start());
    }
    StopIf(IsBreakRequested());
    if (sewing_->SewedShape().IsNull()) throw GeometryError("bodies can't be sewn");
  }

  Handle(BRepBuilderAPI_Sewing) sewing_;
  std::vector<Face> faces_;
  NCollection_DataMap<TopoDS_Shape, size_t, TopTools_ShapeMapHasher> sources_;
};

class Sewer {
 public:
  Sewer(const std::vector<BrepModel*>& items, const SewingOptions& options, ProgressScope& progress)
      : options_(options), progress_(progress), operation_(items), replaced_(items.size()) {
    for (size_t i = 0; i < items.size(); ++i) open_.push_back({operation_.shapes()[i], false, i});
  }

  // Sews pieces of the same key. A group of one was tried in an earlier round, so only the first round sews it.
  template <class KeyOf>
  void SewBy(KeyOf&& key_of, bool is_first = false) {
    std::map<decltype(key_of(size_t())), std::vector<Piece>> groups;
    for (Piece& piece : std::exchange(open_, {})) groups[key_of(piece.source)].push_back(std::move(piece));
    ProgressScope round(progress_, 1, int32_t(groups.size()));
    for (const auto& [key, pieces] : groups) {
      if (is_first || pieces.size() > 1) SewTogether(pieces, round);
      else open_.push_back(pieces[0]), round.Step();
    }
  }

  NewBodies Finish() {
    std::vector<Piece> pieces = std::move(closed_);
    std::map<size_t, TopoDS_Compound> open;  // what was one body stays one, also where it has gaps
    for (const Piece& piece : open_) {
      if (!replaced_[piece.source]) continue;
      TopoDS_Compound& whole = open[piece.source];
      if (whole.IsNull()) BRep_Builder().MakeCompound(whole);
      BRep_Builder().Add(whole, piece.shape);
    }
    for (const auto& [source, whole] : open) pieces.push_back({whole, false, source});
    NewBodies bodies = operation_.Finish(std::move(pieces));
    bodies.replaced = replaced_;
    return bodies;
  }

 private:
  void SewTogether(const std::vector<Piece>& pieces, ProgressScope& round) {
    const Run run(pieces, options_, round);
    const std::set<size_t> changed = run.ChangedSources();
    std::ranges::copy_if(pieces, std::back_inserter(open_),
                         [&](const Piece& p) { return !changed.contains(p.source); });
    std::vector<TopoDS_Shape> closed;
    for (const TopoDS_Shape& result : run.Results()) {
      const size_t source = *run.SourcesOf(result).begin();
      if (!changed.contains(source)) continue;
      if (BRep_Tool::IsClosed(result)) closed.push_back(result);
      else open_.push_back({result, false, source});
    }
    for (const TopoDS_Solid& solid : SolidsOf(closed)) closed_.push_back({solid, true, *run.SourcesOf(solid).begin()});
    for (const size_t source : changed) replaced_[source] = true;
    if (!changed.empty()) operation_.Follow(run.StepsOf(changed));
  }

  const SewingOptions& options_;
  ProgressScope& progress_;
  BodyOperation operation_;
  std::vector<Piece> open_, closed_;
  std::vector<bool> replaced_;
};

}  // namespace

NewBodies Sew(const std::vector<BrepModel*>& items, const SewingOptions& options, ProgressScope& progress,
              int32_t units) try {
  ProgressScope phase(progress, units, 3);
  std::vector<BrepModel*> open;
  std::vector<size_t> places;
  for (size_t i = 0; i < items.size(); ++i)
    if (!IsClosed(*items[i])) open.push_back(items[i]), places.push_back(i);
  if (open.empty()) return {{}, std::vector<bool>(items.size()), {}};

  Sewer sewer(open, options, phase);
  sewer.SewBy([](size_t item) { return item; }, true);
  sewer.SewBy([&](size_t item) { return open[item]->name(); });
  sewer.SewBy([](size_t) { return 0; });
  NewBodies bodies = sewer.Finish();
  for (NewBodies::Item& item : bodies.items) item.place = places[item.place];
  const std::vector<bool> replaced = std::exchange(bodies.replaced, std::vector<bool>(items.size()));
  for (size_t i = 0; i < open.size(); ++i) bodies.replaced[places[i]] = replaced[i];
  return bodies;
} catch (const Standard_Failure& failure) {
  throw GeometryError(failure.GetMessageString());
}

}  // namespace kvn::kernel
