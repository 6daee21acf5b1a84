/*
 * Links the items of a body into a graph and answers where each of them stands in it. Adding a
 * co-edge to a loop, or a loop to a face, also records the way back up. Setters of geometry mark
 * the edge or face concerned with a number from BodyShape::NextChange. BrepData makes its graph
 * from the shape, and an index from the graph, when first asked; the lookups by item go through
 * that index, and adding a connex drops it.
 */
#include "kernel/topology/topology.h"

#include <algorithm>

#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"
#include "kernel/topology/body_shape.h"

namespace kvn::kernel {

Vec3 MultipleVertex::Point() const {
  Vec3 sum;
  for (Vec3 point : points) sum += point;
  // Without points, the sum is returned as it is, which avoids a division by zero.
  return points.empty() ? sum : sum * (1.0 / static_cast<double>(points.size()));
}

Edge::Edge(Curve* curve, Interval interval, Vertex* start, Vertex* end)
    : curve_(curve), interval_(interval), start_(start), end_(end) {}
Edge::~Edge() = default;

void Edge::SetCurve(Curve* curve) {
  curve_ = curve;
  changed_ = BodyShape::NextChange();
}
void Edge::SetInterval(Interval interval) {
  interval_ = interval;
  changed_ = BodyShape::NextChange();
}

CoEdge::CoEdge(Edge* edge, Sense sense, Sense uv_sense) : sense_(sense), uv_sense_(uv_sense), edge_(edge) {}
CoEdge::~CoEdge() = default;

void CoEdge::SetUvCurve(Curve* curve) {
  uv_curve_ = curve;
  Loop* const loop = this->loop();
  // The curve lies on the surface of one face, so that face is marked and not the edge, which the
  // adjacent face uses too. A co-edge that isn't in a face yet has nothing to mark.
  if (Face* const face = loop ? loop->face() : nullptr) face->changed_ = BodyShape::NextChange();
}

void Loop::Add(CoEdge* coedge) {
  coedges_.emplace_back(coedge);
  // The link names the loop that took the co-edge last.
  coedge->loop_ = this;
}

Face::Face(Surface* surface, const Domain& domain) : surface_(surface), domain_(domain) {}
Face::~Face() = default;

void Face::SetSurface(Surface* surface) {
  surface_ = surface;
  changed_ = BodyShape::NextChange();
}
void Face::Add(Loop* loop) {
  loops_.emplace_back(loop);
  loop->face_ = this;
}

void Shell::Add(Face* face, Sense sense) {
  // Both lists grow together: the index of a face, as in PlaceInShell, is also that of its sense.
  faces_.emplace_back(face);
  senses_.push_back(sense);
}

double Body::Scale() const {
  const double scale = context ? context->scale : 1;
  // No context, zero, a negative number, infinity and NaN all count as 1, so callers can multiply
  // by the result.
  return scale > 0 && std::isfinite(scale) ? scale : 1;
}

WireEdge::WireEdge(Curve* curve, Interval interval) : curve_(curve), interval_(interval) {}
WireEdge::~WireEdge() = default;

Ref<Curve> SingleWireBody::ScaledCurve() const {
  Curve* const curve = wire_edge ? wire_edge->curve() : nullptr;
  const double scale = Scale();
  // At a scale of 1 this is the curve itself, not a copy: changing it changes the body.
  return curve && scale != 1 ? Transformed(*curve, Matrix4x4(Placement(), {scale, scale, scale})) : Ref<Curve>(curve);
}

BrepData::BrepData() = default;
BrepData::~BrepData() = default;

const std::vector<Ref<Connex>>& BrepData::connexes() const {
  // Const for callers, though the first call may build the graph. With neither graph nor shape,
  // the list stays empty.
  if (!HasGraph() && shape_) BodyShape::MakeGraph(*this);
  return connexes_;
}

void BrepData::Add(Connex* connex) {
  // The graph has to be made from the shape first. Once a connex is in the list, HasGraph is true
  // and the items of the shape would never be added. Index and shape go afterwards, as neither
  // knows the new connex.
  connexes();
  connexes_.emplace_back(connex);
  index_.reset();
  shape_.reset();
  comes_from_shape_ = false;
}

// The result holds until the next Add, and so do the spans taken from it. It is built aside and
// stored last, so an exception midway leaves no half-made index.
const BrepData::Index& BrepData::GetIndex() const {
  if (index_) return *index_;
  auto index = std::make_unique<Index>();
  // An item's position tells whether it has been listed: no search.
  const auto list = [](auto& items, auto* item) {
    // A position may be the initial 0 or come from another body, so it counts only if that slot
    // holds this very item. A new edge says 0, finds another edge there, and is appended.
    if (!item || (item->position_ < items.size() && items[item->position_] == item)) return false;
    item->position_ = static_cast<uint32_t>(items.size());
    items.push_back(item);
    return true;
  };
  size_t uses = 0;
  for (const auto& connex : connexes()) {
    for (const auto& shell : connex->shells) {
      for (uint32_t i = 0; i < shell->faces().size(); ++i) {
        Face* const face = shell->faces()[i].get();
        // A face met again is skipped before its co-edges are counted, which keeps the total equal
        // to what the two passes visit. Its place stays the first one found.
        if (!list(index->faces, face)) continue;
        index->places.push_back({shell.get(), i});
        for (const auto& loop : face->loops()) {
          uses += loop->coedges().size();
          for (const auto& coedge : loop->coedges()) {
            Edge* const edge = coedge->edge();
            if (!list(index->edges, edge)) continue;
            list(index->vertices, edge->start());
            list(index->vertices, edge->end());
          }
        }
      }
    }
  }

  // Two passes: count the uses of each edge, then put them in their places.
  const auto for_each_use = [&](auto&& visit) {
    for (const Face* face : index->faces)
      for (const auto& loop : face->loops())
        for (const auto& coedge : loop->coedges()) visit(coedge.get(), coedge->edge()->position_);
  };
  // One entry more than there are edges, counted one place ahead, so that the running sum gives
  // the starts. Two edges used twice and once give 0, 2, 1 and then 0, 2, 3: the second begins at
  // 2 and ends before 3.
  index->first_uses.assign(index->edges.size() + 1, 0);
  for_each_use([&](CoEdge*, uint32_t edge) { ++index->first_uses[edge + 1]; });
  for (size_t i = 1; i < index->first_uses.size(); ++i) index->first_uses[i] += index->first_uses[i - 1];
  index->uses.resize(uses);
  // A copy serves as the write positions, since the starts themselves must stay.
  std::vector<uint32_t> next = index->first_uses;
  for_each_use([&](CoEdge* coedge, uint32_t edge) { index->uses[next[edge]++] = coedge; });

  index_ = std::move(index);
  return *index_;
}

template <class T>
uint32_t BrepData::Find(const std::vector<T*>& items, const T& item) {
  // The bounds come first: a position from a larger body, say 7, may lie beyond a list of 5. Items
  // are compared by address, not by content.
  if (item.position_ < items.size() && items[item.position_] == &item) return item.position_;
  // It stands in a second body, which has been listed since.
  const auto found = std::find(items.begin(), items.end(), &item);
  return found == items.end() ? kNowhere : static_cast<uint32_t>(found - items.begin());
}

std::span<Face* const> BrepData::Faces() const { return GetIndex().faces; }
std::span<Edge* const> BrepData::Edges() const { return GetIndex().edges; }
std::span<Vertex* const> BrepData::Vertices() const { return GetIndex().vertices; }
uint32_t BrepData::PositionOf(const Face& face) const { return Find(GetIndex().faces, face); }
uint32_t BrepData::PositionOf(const Edge& edge) const { return Find(GetIndex().edges, edge); }
uint32_t BrepData::PositionOf(const Vertex& vertex) const { return Find(GetIndex().vertices, vertex); }

BrepData::PlaceInShell BrepData::ShellOf(const Face& face) const {
  const uint32_t position = PositionOf(face);
  return position == kNowhere ? PlaceInShell() : GetIndex().places[position];
}

Face* BrepData::FaceOf(const Loop& loop) const {
  Face* const recorded = loop.face();
  // The recorded face counts only if it stands in this body; otherwise the loop is searched for by
  // address.
  if (recorded && PositionOf(*recorded) != kNowhere) return recorded;
  for (Face* face : Faces())
    for (const auto& other : face->loops())
      if (other.get() == &loop) return face;
  return nullptr;
}

std::span<CoEdge* const> BrepData::CoEdgesOf(const Edge& edge) const {
  const uint32_t position = PositionOf(edge);
  if (position == kNowhere) return {};
  const Index& index = GetIndex();
  // The extra entry in first_uses lets the last edge be read like the others.
  return std::span(index.uses)
      .subspan(index.first_uses[position], index.first_uses[position + 1] - index.first_uses[position]);
}

const Graphics* BrepData::FaceGraphics(uint32_t position) const {
  // Asking makes no graph: until there is one, the separate list answers, and default graphics in
  // it count as none.
  if (HasGraph()) return position < Faces().size() ? Faces()[position]->graphics() : nullptr;
  const bool given = position < face_graphics_.size() && face_graphics_[position] != Graphics();
  return given ? &face_graphics_[position] : nullptr;
}

uint32_t BrepData::FaceGraphicsCount() const {
  // A bound on the positions, not the number of faces that have graphics.
  return static_cast<uint32_t>(HasGraph() ? Faces().size() : face_graphics_.size());
}

void BrepData::SetFaceGraphics(uint32_t position, const Graphics& graphics) {
  if (HasGraph()) {
    // Here the position must be below the number of faces, as the list of faces can't grow.
    Faces()[position]->EditGraphics() = graphics;
  } else {
    // Setting position 4 in an empty list makes five entries; the first four are default and read
    // as none.
    if (face_graphics_.size() <= position) face_graphics_.resize(position + 1);
    face_graphics_[position] = graphics;
  }
}

}  // namespace kvn::kernel
