#include "kernel/engines/moved_reference.h"

#include <algorithm>

#include "kernel/geometry/error.h"

namespace kvn::kernel {
namespace {

const CoEdge* CoEdgeAt(const BrepData& body, std::span<const uint32_t> way) {
  if (way.size() < 3 || way[0] >= body.Faces().size()) return nullptr;
  const auto& loops = body.Faces()[way[0]]->loops();
  if (way[1] >= loops.size() || way[2] >= loops[way[1]]->coedges().size()) return nullptr;
  return loops[way[1]]->coedges()[way[2]].get();
}

// To the use of an edge by a face; empty when the face doesn't use it.
std::vector<uint32_t> WayTo(const BrepData& body, const Edge& edge, uint32_t face) {
  const auto& loops = body.Faces()[face]->loops();
  for (uint32_t l = 0; l < loops.size(); ++l)
    for (uint32_t c = 0; c < loops[l]->coedges().size(); ++c)
      if (loops[l]->coedges()[c]->edge() == &edge) return {face, l, c};
  return {};
}

}  // namespace

void ReferenceMover::ReadHistories() {
  if (std::exchange(has_read_, true)) return;
  const auto read = [](const std::vector<History::Step>& steps, Places& places) {
    for (const auto& [from, to] : steps) places[from.body][from.position].push_back(to);
  };
  for (const auto& history : histories_) {
    read(history->faces(), faces_);
    read(history->edges(), edges_);
    read(history->vertices(), vertices_);
  }
}

const std::vector<History::Place>& ReferenceMover::At(const Places& places, const BrepData& body, uint32_t position) {
  static const std::vector<History::Place> kNone;
  const auto items = places.find(&body);
  if (items == places.end()) return kNone;
  const auto found = items->second.find(position);
  return found == items->second.end() ? kNone : found->second;
}

void ReferenceMover::Move(ReferenceOnTopology& reference) try {
  const BrepData* const body = reference.brep.get();
  if (!body) return;
  ReadHistories();
  if (!faces_.contains(body)) return;
  const size_t length = reference.item_kind == Kind::Face   ? 1
                        : reference.item_kind == Kind::Edge ? 3
                                                            : std::max<size_t>(reference.indices.size(), 1);
  BrepData* now = nullptr;
  Way ways;
  for (size_t i = 0; i + length <= reference.indices.size(); i += length) {
    const auto start = reference.indices.begin() + i;
    for (const Follower& follower : FollowersOf(*body, reference.item_kind, Way(start, start + length))) {
      if (!now) now = follower.body;
      if (follower.body == now) ways.insert(ways.end(), follower.way.begin(), follower.way.end());
    }
  }
  if (reference.indices.empty()) now = faces_.at(body).begin()->second[0].body;
  if (!now) return;
  reference.brep = now;
  reference.indices = std::move(ways);
} catch (const GeometryError&) {
  // Of a body that can't be read, nobody knows the faces.
}

std::vector<ReferenceMover::Follower> ReferenceMover::FollowersOf(const BrepData& body, Kind kind,
                                                                  const Way& way) const {
  if (kind == Kind::Edge) return FollowersOfEdge(body, way);
  std::vector<Follower> followers;
  if (way.size() == 4) {
    const CoEdge* const coedge = CoEdgeAt(body, way);
    const Vertex* const vertex = !coedge ? nullptr : way[3] ? coedge->edge()->end() : coedge->edge()->start();
    if (!vertex) return {};
    const auto& vertices = At(vertices_, body, body.PositionOf(*vertex));
    for (Follower& edge : FollowersOfEdge(body, way)) {
      const Edge& now = *CoEdgeAt(*edge.body, edge.way)->edge();
      for (const History::Place& place : vertices) {
        if (place.body != edge.body) continue;
        const Vertex* const end = edge.body->Vertices()[place.position];
        if (end != now.start() && end != now.end()) continue;
        edge.way.push_back(end == now.start() ? 0 : 1);
        return {edge};
      }
    }
    return {};
  }
  for (const History::Place& face : At(faces_, body, way[0])) {
    followers.push_back({face.body, way});  // within their faces, loops and their edges keep their order
    followers.back().way[0] = face.position;
  }
  return followers;
}

std::vector<ReferenceMover::Follower> ReferenceMover::FollowersOfEdge(const BrepData& body, const Way& way) const {
  const CoEdge* const coedge = CoEdgeAt(body, way);
  if (!coedge) return {};
  std::vector<Follower> followers;
  for (const History::Place& edge : At(edges_, body, body.PositionOf(*coedge->edge()))) {
    for (const History::Place& face : At(faces_, body, way[0])) {
      if (face.body != edge.body) continue;
      Way now = WayTo(*face.body, *face.body->Edges()[edge.position], face.position);
      if (!now.empty()) followers.push_back({face.body, std::move(now)});
    }
  }
  return followers;
}

}  // namespace kvn::kernel
