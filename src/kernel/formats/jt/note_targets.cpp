/*
 * Finds what to write for the target of a link: a component, or a face or edge by number, with the
 * chain of names that leads to it. WrittenPieces keeps the numbers of bodies and meshes, so
 * AddBody and AddMesh have to come before Find. NoteTargets asks it for part and number, and adds
 * the chain where the piece lies in another part than that of the occurrence. Its list of
 * components is made once, at the first link that needs it.
 */
#include "kernel/formats/jt/note_targets.h"

#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <algorithm>

#include "kernel/formats/jt/names.h"
#include "kernel/formats/shared/topology_links.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::jt {

// Faces have their numbers from the list, or count on from first_face where it is empty, as for
// meshes. The list of edges has to follow the order in which MapShapes meets them.
struct WrittenPieces::Body {
  const PartDefinition* part;
  std::vector<uint32_t> faces, edges;
  uint32_t first_face = 0;  // of a mesh
  // For edges, from the first that is asked for.
  std::vector<TopoDS_Face> shapes = {};
  TopTools_IndexedMapOfShape edge_map = {};
};

// These stand below Body because destroying the bodies needs its full definition.
WrittenPieces::WrittenPieces() = default;
WrittenPieces::~WrittenPieces() = default;

void WrittenPieces::AddBody(const PartDefinition& part, const BrepData& body, std::vector<uint32_t> faces,
                            std::vector<uint32_t> edges) {
  bodies_[&body] = std::make_unique<Body>(Body{&part, std::move(faces), std::move(edges)});
}

void WrittenPieces::AddMesh(const PartDefinition& part, const RepresentationItem& item, uint32_t first_face) {
  const auto* const body = As<BrepModel>(&item);
  // Links to topology lead to the brep rather than the item that holds it, so Find looks for that.
  const Object* const key = body && body->brep ? static_cast<const Object*>(body->brep.get()) : &item;
  bodies_[key] = std::make_unique<Body>(Body{&part, {}, {}, first_face});
}

std::optional<WrittenPieces::Place> WrittenPieces::Find(const MarkupLinkedItem& link) const {
  const auto* const piece = As<ReferenceOnTopology>(link.target());
  const auto known = bodies_.find(piece ? piece->brep.get() : link.target());
  const std::vector<uint32_t>& at = piece ? piece->indices : link.indices;
  if (known == bodies_.end() || at.empty()) return {};
  Body& body = *known->second;
  if (piece ? piece->item_kind == Kind::Face : link.mesh_piece == MarkupLinkedItem::Face) {
    // In a mesh whose first face is 12, index 3 gives 15.
    const uint32_t number = body.faces.empty()          ? body.first_face + at[0]
                            : at[0] < body.faces.size() ? body.faces[at[0]]
                                                        : kNoIndex;
    return number == kNoIndex ? std::nullopt : std::optional(Place{body.part, Subject::Face, number});
  }
  if (!piece || piece->item_kind != Kind::Edge || body.edges.empty()) return {};
  if (body.shapes.empty()) {
    body.shapes = FacesOf(*piece->brep.get());
    TopExp::MapShapes(ShapeOf(*piece->brep.get()), TopAbs_EDGE, body.edge_map);
  }
  const TopoDS_Shape edge = ShapeAt(body.shapes, *piece);
  // The map counts from 1 and gives 0 for what it doesn't have.
  const auto index = static_cast<size_t>(edge.IsNull() ? 0 : body.edge_map.FindIndex(edge));
  if (index == 0 || index > body.edges.size() || body.edges[index - 1] == kNoIndex) return {};
  return Place{body.part, Subject::Edge, body.edges[index - 1]};
}

NoteTargets::NoteTargets(const WrittenPieces& pieces, const ComponentNames& names, const ProductOccurrence& occurrence)
    : pieces_(pieces), part_(occurrence.InheritedPart()), names_(&names), top_(&occurrence) {}

std::optional<NoteTarget> NoteTargets::Find(const MarkupLinkedItem& link) const {
  const auto* component = As<ProductOccurrence>(link.target());
  NoteTarget target{Subject::Component, 0, {}};
  const Object* wanted = component;
  if (!component) {
    const std::optional<WrittenPieces::Place> place = pieces_.Find(link);
    if (!place) return {};
    target = {place->subject, place->number, {}};
    if (place->part == part_) return target;
    // Where the link names no occurrence, the first component with that part stands for it.
    wanted = link.occurrence.get() ? link.occurrence.get() : place->part;
  }
  if (!top_) return {};
  FindComponents();
  const auto known = places_.find(wanted);
  if (known == places_.end()) return {};
  target.owner = NameAt(known->second);
  return target;
}

void NoteTargets::FindComponents() const {
  if (!components_.empty()) return;
  components_.push_back({top_, 0});
  // Breadth first, and by index because the list grows meanwhile. What is met again keeps its
  // first place.
  for (size_t i = 0; i < components_.size(); ++i)
    for (const ProductOccurrence* below : components_[i].occurrence->Components()) {
      if (!places_.emplace(below, components_.size()).second) continue;
      if (const PartDefinition* const part = below->InheritedPart()) places_.emplace(part, components_.size());
      components_.push_back({below, i});
    }
}

std::string NoteTargets::NameAt(size_t component) const {
  std::vector<std::string> steps;
  // Steps are gathered from the component upward and written in reverse. The top is 0 and adds no
  // step.
  for (size_t at = component; at > 0; at = components_[at].above) {
    const auto known = names_->find(components_[at].occurrence);
    steps.push_back(known == names_->end() ? "" : known->second);
  }
  std::string name(kChainBegin);
  for (size_t i = steps.size(); i-- > 0;) name += std::string(kBetweenNames) + steps[i];
  // NamedComponents ends a chain at the empty step between these two.
  return name + std::string(kBetweenNames) + std::string(kBetweenNames);
}

}  // namespace kvn::kernel::jt
