/*
 * Prepares the bodies of several items for an operation on their shapes and turns its pieces into
 * new items. The constructor copies each shape, moved into common coordinates where the items are
 * placed differently, and records which copy came from which original. Finish builds a body and a
 * model from each piece, completes the history over both stages and uses it to carry details and
 * looks along. It can run once, as it gives the history away.
 */
#include "kernel/engines/body_operation.h"

#include <BRepBuilderAPI_Copy.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "kernel/bodies/slits.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/cascade.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/place.h"
#include "kernel/topology/placed_shape.h"

namespace kvn::kernel {
namespace {

std::vector<BrepData*> BodiesOf(const std::vector<BrepModel*>& items) {
  std::vector<BrepData*> bodies;
  for (const BrepModel* item : items) bodies.push_back(item->brep.get());
  return bodies;
}

Matrix4x4 PlacementOf(const BrepModel& item) {
  const Transformation* const location = LocationOf(item);
  return location ? location->ToMatrix() : Matrix4x4();
}

// A copy is built as its original, so both are walked through in the same order.
void AddStepsToCopy(const TopoDS_Shape& original, const TopoDS_Shape& copy, BRepTools_History& steps) {
  for (const TopAbs_ShapeEnum type : {TopAbs_FACE, TopAbs_EDGE, TopAbs_VERTEX}) {
    TopTools_IndexedMapOfShape from, to;
    TopExp::MapShapes(original, type, from);
    TopExp::MapShapes(copy, type, to);
    if (from.Extent() != to.Extent()) throw GeometryError("a shape can't be copied");
    for (int i = 1; i <= from.Extent(); ++i) steps.AddModified(from(i), to(i));
  }
}

// The shape has the size that the body has in its part.
void TakeContext(BrepData& body, const BrepData& source) {
  body.context = source.context;
  if (source.Scale() == 1) return;
  // A context of its own is needed before the scale changes, since the source still uses the
  // shared one.
  body.context = Make<TopologyContext>(*source.context);
  body.context->scale = 1;
}

Graphics GraphicsOf(const GraphicEntity& entity) {
  const Graphics* const own = entity.graphics();
  return own ? *own : Graphics();
}

// What a face looked like in its item, as graphics of its own.
Graphics Merged(const Graphics& item, const Graphics* face) {
  const Appearance look = Appearance().Below(&item).Below(face);
  Graphics merged = face ? *face : Graphics();
  merged.style = look.style == Style() ? Graphics::kNone : Tables().AddStyle(look.style);
  merged.layer = look.layer;
  return merged;
}

}  // namespace

BodyOperation::BodyOperation(const std::vector<BrepModel*>& items) : items_(items), history_(BodiesOf(items)) {
  std::vector<Matrix4x4> placements;
  for (const BrepModel* item : items) placements.push_back(PlacementOf(*item));
  // Items that all have the same placement are worked on in their own coordinates, and Finish
  // gives the results the coordinate system of their source; otherwise the shapes are moved here
  // and it sets none.
  keeps_coordinates_ = std::ranges::all_of(placements, [&](const Matrix4x4& m) { return m.m == placements[0].m; });
  for (size_t i = 0; i < items.size(); ++i) {
    const TopoDS_Shape original = ShapeOf(*items[i]->brep);
    const TopoDS_Shape placed = Placed(original, keeps_coordinates_ ? Matrix4x4() : placements[i]);
    // False: only the topology is copied, and the geometry is shared with the original.
    shapes_.push_back(BRepBuilderAPI_Copy(placed, false).Shape());
    AddStepsToCopy(original, shapes_.back(), steps_);
  }
}

NewBodies BodyOperation::Finish(std::vector<Piece> pieces) {
  // Pieces of one source keep their order among themselves.
  std::ranges::stable_sort(pieces, {}, &Piece::source);
  NewBodies bodies;
  bodies.replaced.assign(items_.size(), true);
  std::vector<BrepData*> after;
  for (const Piece& piece : pieces) {
    const BrepModel& source = *items_[piece.source];
    MakeSlits(piece.shape);
    const Ref<BrepData> body = FromShape(piece.shape);
    if (!body) throw GeometryError("an operation leaves a body without faces");
    body->CopyDetails(*source.brep);
    TakeContext(*body, *source.brep);
    auto model = Make<BrepModel>(body, piece.is_solid);
    model->TakeAfter(source);
    if (keeps_coordinates_ && !model->SetCoordinateSystem(source.coordinate_system()))
      throw GeometryError("a coordinate system leads back to its item");
    after.push_back(body.get());
    bodies.items.push_back({std::move(model), piece.source});
  }
  history_.Finish(after, steps_);
  history_.CarryDetails();
  // CarryLooks reads history_, so it has to come before the move below.
  CarryLooks(bodies);
  bodies.histories.push_back(std::make_shared<History>(std::move(history_)));
  return bodies;
}

// Where items that look different become one, the looks go down to the faces.
void BodyOperation::CarryLooks(const NewBodies& bodies) const {
  std::unordered_map<const BrepData*, const BrepModel*> old_items;
  std::unordered_map<const BrepData*, BrepModel*> new_items;
  for (const BrepModel* item : items_) old_items.emplace(item->brep.get(), item);
  for (const auto& item : bodies.items) new_items.emplace(item.model->brep.get(), item.model.get());
  std::unordered_set<const BrepModel*> mixed;
  // A new item is mixed when one of its faces comes from an item with other graphics. When a red
  // box and a blue one become an item that is red, the faces of the blue box make it mixed, and
  // then all its faces get looks of their own, the red ones too.
  for (const auto& [from, to] : history_.faces())
    if (GraphicsOf(*old_items[from.body]) != GraphicsOf(*new_items[to.body])) mixed.insert(new_items[to.body]);
  if (mixed.empty()) return;
  for (const auto& [from, to] : history_.faces())
    if (mixed.contains(new_items[to.body]))
      to.body->SetFaceGraphics(to.position,
                               Merged(GraphicsOf(*old_items[from.body]), from.body->FaceGraphics(from.position)));
  // The faces hold the looks by now, so the item's own are emptied.
  for (const auto& item : bodies.items)
    if (mixed.contains(item.model.get())) item.model->EditGraphics() = Graphics();
}

}  // namespace kvn::kernel
