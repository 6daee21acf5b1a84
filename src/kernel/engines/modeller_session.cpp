#include "kernel/engines/modeller_session.h"

#include <ShapeBuild_ReShape.hxx>
#include <ShapeFix_Shape.hxx>
#include <Standard_Failure.hxx>

#include "kernel/engines/body_operation.h"
#include "kernel/geometry/error.h"

namespace kvn::kernel {

std::vector<Object*> PiecesOf(RepresentationItem& item) {
  const auto* const model = As<BrepModel>(&item);
  if (!model || !model->brep) return {&item};
  BrepData& body = *model->brep;
  std::vector<Object*> pieces{&body};
  pieces.insert(pieces.end(), body.Faces().begin(), body.Faces().end());
  pieces.insert(pieces.end(), body.Edges().begin(), body.Edges().end());
  pieces.insert(pieces.end(), body.Vertices().begin(), body.Vertices().end());
  return pieces;
}

ModellerSession& ModellerSession::Current() {
  static Weak<ModellerSession> current;
  if (!current.get()) current = Make<ModellerSession>().Release();
  return *current.get();
}

ModellerSession::Part::Part(const Ref<RepresentationItem>& item)
    : item(item), face(last_ + 1), edge(face), vertex(face), end(face) {
  const auto* const model = As<BrepModel>(item.get());
  if (!model || !model->brep) return;
  edge = face + Tag(model->brep->Faces().size());
  vertex = edge + Tag(model->brep->Edges().size());
  end = vertex + Tag(model->brep->Vertices().size());
  last_ = end - 1;
}

ModellerSession::Tag ModellerSession::Add(const Ref<RepresentationItem>& item) {
  const Tag tag = ++last_;
  parts_.emplace(tag, item);
  return tag;
}

RepresentationItem* ModellerSession::ItemOf(Tag part) const {
  const auto found = parts_.find(part);
  return found == parts_.end() ? nullptr : found->second.item.get();
}

std::vector<ModellerSession::Tag> ModellerSession::TagsOf(Tag part) const {
  const auto found = parts_.find(part);
  if (found == parts_.end()) return {};
  std::vector<Tag> tags{part};
  for (Tag piece = found->second.face; piece < found->second.end; ++piece) tags.push_back(piece);
  return tags;
}

std::string ModellerSession::Describe(Tag entity) const {
  if (parts_.contains(entity)) return "BODY " + std::to_string(entity);
  for (const auto& [tag, part] : parts_) {
    if (entity < part.face || entity >= part.end) continue;
    const char* const kind = entity < part.edge ? "FACE " : entity < part.vertex ? "EDGE " : "VERTEX ";
    return kind + std::to_string(entity);
  }
  return "Unknown";
}

ModellerSession::Steps ModellerSession::Heal(const std::vector<Tag>& tags, const std::function<void()>& is_done) {
  Steps steps;
  std::map<Tag, Part> healed;
  for (const Tag tag : tags) {
    const auto found = parts_.find(tag);
    if (found == parts_.end()) throw GeometryError("there is no such part");
    if (!healed.contains(tag)) healed.emplace(tag, Healed(tag, found->second, steps));
    is_done();
  }
  for (const auto& [tag, part] : healed) parts_.at(tag) = part;
  return steps;
}

ModellerSession::Part ModellerSession::Healed(Tag tag, const Part& old, Steps& steps) try {
  steps.emplace_back(tag, tag);
  auto* const model = As<BrepModel>(old.item.get());
  if (!model || !model->brep) return old;  // meshes stay as they are

  BodyOperation operation({model});
  ShapeFix_Shape fix(operation.shapes()[0]);
  fix.Perform();
  operation.Follow(*fix.Context()->History());
  const NewBodies bodies = operation.Finish({{fix.Shape(), model->solid, 0}});

  const Part part(bodies.items[0].model);
  const auto follow = [&](const std::vector<History::Step>& items, Tag Part::*first) {
    for (const auto& [from, to] : items)
      steps.emplace_back(old.*first + Tag(from.position), part.*first + Tag(to.position));
  };
  follow(bodies.histories[0]->faces(), &Part::face);
  follow(bodies.histories[0]->edges(), &Part::edge);
  follow(bodies.histories[0]->vertices(), &Part::vertex);
  return part;
} catch (const Standard_Failure& failure) {
  throw GeometryError(failure.GetMessageString());
}

}  // namespace kvn::kernel
