#include "kernel/engines/modeller_session.h"

#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <NCollection_DataMap.hxx>
#include <ShapeBuild_ReShape.hxx>
#include <ShapeFix_Shape.hxx>
#include <ShapeUpgrade_UnifySameDomain.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <cmath>
#include <set>
#include <unordered_set>

#include "base/report.h"
#include "kernel/engines/body_operation.h"
#include "kernel/engines/placed_mesh.h"
#include "kernel/engines/turns.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/place.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/occt/session.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

BrepData* BodyOf(const RepresentationItem& item) {
  const auto* const model = As<BrepModel>(&item);
  return model ? model->brep.get() : nullptr;
}

Matrix4x4 Scaled(Matrix4x4 placement, double scale) {
  for (size_t i = 0; i < 16; ++i)
    if (i % 4 != 3) placement.m[i] *= scale;
  return placement;
}

// What makes an entity look like this when nothing stands above it.
Graphics GraphicsOf(const Appearance& look, const Graphics* own) {
  Graphics graphics = own ? *own : Graphics();
  graphics.layer = look.layer;
  graphics.style = look.style == Style() ? Graphics::kNone : Tables().AddStyle(look.style);
  graphics.behaviour = look.imposed;
  if (look.show) graphics.behaviour |= GraphicsBehaviourShow;
  if (look.removed) graphics.behaviour |= GraphicsBehaviourRemoved;
  return graphics;
}

// References above may say something of single faces. These insist on it where the item imposes its own look.
Graphics GraphicsOfFace(const RepresentationItem& item, const Appearance& look, uint32_t face, const Graphics* own) {
  Graphics graphics = GraphicsOf(look.BelowFace(item, face, own ? *own : Graphics()), own);
  graphics.behaviour |= look.imposed >> 1;
  return graphics;
}
void KeepFaceLooks(const RepresentationItem& item, const Appearance& look, BrepData& copy) {
  for (uint32_t i = 0; i < copy.Faces().size(); ++i)
    copy.SetFaceGraphics(i, GraphicsOfFace(item, look, i, copy.FaceGraphics(i)));
}
void KeepFaceLooks(const RepresentationItem& item, const Appearance& look, Tessellation3D& copy) {
  for (uint32_t i = 0; i < copy.faces.size(); ++i) {
    TessellationFace& face = copy.faces[i];
    if (face.styles.empty()) face.styles = {Graphics::kNone};
    uint16_t behaviour = 0;
    for (uint16_t& style : face.styles) {
      const Graphics own = GraphicsOf(face, style), whole = GraphicsOfFace(item, look, i, &own);
      style = whole.style, behaviour = whole.behaviour;
    }
    face.behaviour = behaviour;
  }
}

void KeepLook(const RepresentationItem& item, const Appearance& look, RepresentationItem& copy) {
  const Graphics whole = GraphicsOf(look, item.graphics());
  if (whole != Graphics() || item.graphics()) copy.EditGraphics() = whole;
  if (Appearance().Below(&whole) == look) return;
  if (auto* const model = As<BrepModel>(&copy); model && model->brep) {
    model->brep = Copied(*model->brep);  // others look different
    KeepFaceLooks(item, look, *model->brep);
  } else if (auto* const mesh = As<Tessellation3D>(copy.tessellation())) {
    KeepFaceLooks(item, look, *mesh);
  }
}

using Bodies = std::map<const BrepData*, Ref<BrepData>>;

// Without the mesh of a body: it can be made again.
Ref<RepresentationItem> CopyOf(const RepresentationItem& item, Bodies& copies) {
  const BrepData* const body = BodyOf(item);
  if (!body) return DeepCopy(item);
  Ref<BrepData>& copied = copies[body];
  if (!copied) copied = Copied(*body);
  auto copy = Make<BrepModel>(copied, static_cast<const BrepModel&>(item).solid);
  copy->TakeAfter(item);
  return copy;
}

double AreaOf(const TopoDS_Shape& shape) {
  GProp_GProps properties;
  BRepGProp::SurfaceProperties(shape, properties);
  return properties.Mass();
}

// Takes its time, so that the host may have lost patience.
bool IsValid(const TopoDS_Shape& shape) {
  const bool is_valid = BRepCheck_Analyzer(shape).IsValid();
  StopIf(IsBreakRequested());
  return is_valid;
}

bool IsClosed(const TopoDS_Shape& shape) {
  for (TopExp_Explorer shell(shape, TopAbs_SHELL); shell.More(); shell.Next())
    if (!BRep_Tool::IsClosed(shell.Current())) return false;
  return !TopExp_Explorer(shape, TopAbs_FACE, TopAbs_SHELL).More();
}

// What was named or coloured apart stays apart.
bool CanBecomeOne(const Face& a, const Face& b) {
  if (!a.HasDetails() && !b.HasDetails()) return true;
  const auto graphics = [](const Face& face) { return face.graphics() ? Graphics(*face.graphics()) : Graphics(); };
  return a.name() == b.name() && a.attributes().empty() && b.attributes().empty() && graphics(a) == graphics(b);
}

// Mends a body, then makes one of neighbours that lie on the same surface or curve.
class Healing {
 public:
  explicit Healing(BrepModel& model) : body_(*model.brep), operation_({&model}), shape_(operation_.shapes()[0]) {
    TopTools_IndexedMapOfShape faces;
    TopExp::MapShapes(shape_, TopAbs_FACE, faces);
    if (size_t(faces.Extent()) < body_.Faces().size()) throw GeometryError("faces of a body can't be evaluated");
  }

  // What is sound stays as it is: the algorithm opens some closed shells.
  void Mend(ProgressScope& progress) {
    if (IsValid(shape_)) return;
    ShapeFix_Shape fix(shape_);
    {
      const Handle(OcctProgress) shown = new OcctProgress(progress, 1);
      fix.Perform(shown->Start());
    }
    StopIf(IsBreakRequested());
    const Handle(BRepTools_History) steps = fix.Context()->History();
    if (IsSound(fix.Shape()) && KeepsFaces(*steps)) Take(fix.Shape(), *steps);
    else Report(Severity::Warning, "A part of the modeller has faults that can't be mended");
  }

  void JoinNeighbours() try {
    ShapeUpgrade_UnifySameDomain joining(shape_);
    joining.KeepShapes(Borders());
    joining.KeepShapes(EdgesBetweenTurns(shape_));
    joining.Build();
    const TopoDS_Shape& joined = joining.Shape();
    if (joined.IsSame(shape_)) return;
    // Surfaces that are nearly the same are not.
    const double area = AreaOf(shape_);
    if (std::abs(AreaOf(joined) - area) <= 1e-6 * area && IsSound(joined)) Take(joined, *joining.History());
  } catch (const Standard_Failure& failure) {  // they are sound as they are
    ThrowIfOutOfMemory(failure);
  }

  // Nothing when the body was sound.
  NewBodies Finish() { return has_changed_ ? operation_.Finish({{shape_, false, 0}}) : NewBodies(); }

 private:
  void Take(const TopoDS_Shape& shape, const BRepTools_History& steps) {
    operation_.Follow(steps);
    shape_ = shape;
    has_changed_ = true;
  }

  bool IsSound(const TopoDS_Shape& shape) const { return IsValid(shape) && (!was_closed_ || IsClosed(shape)); }

  // But for slivers.
  bool KeepsFaces(const BRepTools_History& steps) const {
    double lost = 0;
    for (TopExp_Explorer face(shape_, TopAbs_FACE); face.More(); face.Next())
      if (steps.IsRemoved(face.Current())) lost += AreaOf(face.Current());
    return lost == 0 || lost <= 1e-6 * AreaOf(shape_);
  }

  // The edges between faces that mustn't become one.
  TopTools_MapOfShape Borders() const {
    TopTools_MapOfShape borders;
    NCollection_DataMap<TopoDS_Shape, const Face*, TopTools_ShapeMapHasher> owners;
    const auto map = MapOf(body_);
    for (int i = 1; i <= map->faces.Extent(); ++i) {
      const Face* const face = body_.Faces()[i - 1];
      for (const TopoDS_Shape& now : operation_.steps().Modified(map->faces(i)))
        for (TopExp_Explorer edge(now, TopAbs_EDGE); edge.More(); edge.Next()) {
          const Face* const* const other = owners.Seek(edge.Current());
          if (!other) owners.Bind(edge.Current(), face);
          else if (!CanBecomeOne(**other, *face)) borders.Add(edge.Current());
        }
    }
    return borders;
  }

  const BrepData& body_;
  BodyOperation operation_;
  TopoDS_Shape shape_;
  const bool was_closed_ = IsClosed(shape_);
  bool has_changed_ = false;
};

// Which pieces of a new body each piece of the old one lives on in. Shells, loops and co-edges have no history of their
// own: they follow their faces and edges.
class Successors {
 public:
  using Step = std::pair<const Object*, const Object*>;

  Successors(const History& history, const BrepData& before, const BrepData& after) {
    Add(&before, &after);
    const auto connexes = ConnexesOf(before), new_connexes = ConnexesOf(after);
    for (const auto& [from, to] : history.faces()) {
      const Face &face = *before.Faces()[from.position], &new_face = *after.Faces()[to.position];
      Add(&face, &new_face);
      const Shell *const shell = before.ShellOf(face).shell, *const new_shell = after.ShellOf(new_face).shell;
      Add(shell, new_shell);
      Add(connexes.at(shell), new_connexes.at(new_shell));
    }
    for (const auto& [from, to] : history.edges()) {
      const Edge &edge = *before.Edges()[from.position], &new_edge = *after.Edges()[to.position];
      Add(&edge, &new_edge);
      for (const CoEdge* use : before.CoEdgesOf(edge))
        for (const CoEdge* new_use : after.CoEdgesOf(new_edge))
          if (known_.contains({use->loop()->face(), new_use->loop()->face()}))
            Add(use, new_use), Add(use->loop(), new_use->loop());
    }
    for (const auto& [from, to] : history.vertices())
      Add(before.Vertices()[from.position], after.Vertices()[to.position]);
  }

  const std::vector<Step>& steps() const { return steps_; }

 private:
  static std::unordered_map<const Shell*, const Connex*> ConnexesOf(const BrepData& body) {
    std::unordered_map<const Shell*, const Connex*> connexes;
    for (const auto& connex : body.connexes())
      for (const auto& shell : connex->shells) connexes.emplace(shell.get(), connex.get());
    return connexes;
  }
  void Add(const Object* from, const Object* to) {
    if (known_.emplace(from, to).second) steps_.emplace_back(from, to);
  }

  std::vector<Step> steps_;
  std::set<Step> known_;
};

}  // namespace

std::vector<Object*> PiecesOf(RepresentationItem& item) {
  BrepData* const body = BodyOf(item);
  if (!body) return {&item};
  std::vector<Object*> pieces{body};
  const auto add = [&](const auto& items) {
    for (const auto& item : items) pieces.push_back(&*item);
  };
  add(body->Faces()), add(body->Edges()), add(body->Vertices());
  add(body->connexes());
  for (const auto& connex : body->connexes()) add(connex->shells);
  for (const Face* face : body->Faces()) {
    add(face->loops());
    for (const auto& loop : face->loops()) add(loop->coedges());
  }
  return pieces;
}

ModellerSession::NewParts::~NewParts() {
  if (tags_.empty()) return;
  ModellerSession& session = Current();
  const std::lock_guard lock(session.mutex_);
  for (const Tag tag : tags_) session.parts_.erase(tag);
}

ModellerSession::NewParts ModellerSession::Add(const std::vector<Source>& sources, ProgressScope& progress,
                                               int32_t units) {
  ProgressScope phase(progress, units, int32_t(sources.size()));
  NewParts parts;
  Bodies copies;
  for (const auto& [item, place, unit, name] : sources) {
    Part part{CopyOf(*item, copies), {}};
    const auto system = Make<CoordinateSystem>(MakeTransformation(Scaled(place.placement, unit)));
    std::ignore = part.item->SetCoordinateSystem(system.get());
    KeepLook(*item, place.appearance, *part.item);
    if (item->name().empty() && !name.empty()) part.item->set_name(name);
    part.tags.resize(PiecesOf(*part.item).size());
    for (Tag& tag : part.tags) tag = ++last_;
    parts.tags_.push_back(part.tags[0]);
    {
      const std::lock_guard lock(mutex_);
      parts_.emplace(part.tags[0], std::move(part));
    }
    StopIf(phase.Step());
  }
  return parts;
}

const ModellerSession::Part& ModellerSession::PartAt(Tag part) const {
  const std::lock_guard lock(mutex_);
  return parts_.at(part);
}

const RepresentationItem* ModellerSession::ItemOf(Tag part) const {
  const std::lock_guard lock(mutex_);
  const auto found = parts_.find(part);
  return found == parts_.end() ? nullptr : found->second.item.get();
}

std::unordered_map<ModellerSession::Tag, std::string> ModellerSession::Names() const {
  const std::lock_guard lock(mutex_);
  std::unordered_map<Tag, std::string> names;
  for (const auto& [tag, part] : parts_) {
    const std::vector<Object*> pieces = PiecesOf(*part.item);
    for (size_t i = 0; i < pieces.size(); ++i)
      names.emplace(part.tags[i], std::string(InfoOf(pieces[i]->kind()).name) + " " + std::to_string(part.tags[i]));
  }
  return names;
}

ModellerSession::Part ModellerSession::Renumbered(const Part& old, const NewBodies& made, Changes& changes) {
  const auto& before = static_cast<const BrepModel&>(*old.item);
  const auto item = Make<BrepModel>(made.items[0].model->brep, before.solid);
  item->TakeAfter(before);
  std::ignore = item->SetCoordinateSystem(before.coordinate_system());

  const std::vector<Object*> pieces = PiecesOf(*old.item), new_pieces = PiecesOf(*item);
  std::unordered_map<const Object*, Tag> tags, new_tags;
  for (size_t i = 0; i < pieces.size(); ++i) tags[pieces[i]] = old.tags[i], changes[old.tags[i]];
  std::unordered_set<Tag> taken;
  const Successors successors(*made.histories[0], *before.brep, *item->brep);
  for (const auto& [from, to] : successors.steps()) {
    const Tag tag = tags.at(from);
    Tag& now = new_tags[to];
    if (!now) now = taken.insert(tag).second ? tag : ++last_;
    changes[tag].push_back(now);
  }
  Part part{item, {}};
  for (const Object* piece : new_pieces) {
    const Tag tag = new_tags[piece];
    part.tags.push_back(tag ? tag : ++last_);
  }
  return part;
}

ModellerSession::Changes ModellerSession::Heal(const std::vector<Tag>& tags, ProgressScope& progress,
                                               int32_t units) try {
  ProgressScope all(progress, units, int32_t(tags.size()));
  Changes changes;
  std::map<Tag, Part> healed;
  std::map<const BrepData*, NewBodies> bodies;
  for (const Tag tag : tags) {
    ProgressScope phase(all, 1, 1);
    const Part& old = PartAt(tag);
    auto* const model = As<BrepModel>(old.item.get());
    if (!model || !model->brep || healed.contains(tag)) continue;  // meshes stay as they are
    const auto [body, is_new] = bodies.try_emplace(model->brep.get());
    if (is_new) {
      Healing healing(*model);
      healing.Mend(phase);
      healing.JoinNeighbours();
      body->second = healing.Finish();
    }
    StopIf(IsBreakRequested());
    if (!body->second.items.empty()) healed.emplace(tag, Renumbered(old, body->second, changes));
  }
  const std::lock_guard lock(mutex_);
  for (auto& [tag, part] : healed) parts_.at(tag) = std::move(part);
  std::erase_if(changes, [](const auto& change) { return change.second == std::vector{change.first}; });
  return changes;
} catch (const Standard_Failure& failure) {
  ThrowIfOutOfMemory(failure);
  throw GeometryError(failure.GetMessageString());
}

}  // namespace kvn::kernel
