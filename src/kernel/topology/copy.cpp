// Copies of bodies.
#include <algorithm>

#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"
#include "kernel/topology/body_shape.h"

namespace kvn::kernel {
namespace {

// The arguments go to the constructor; CopyDetails then brings over what the constructor doesn't
// take.
template <class T, class... Args>
Ref<T> MakeLike(const T& original, Args&&... args) {
  auto copy = Make<T>(std::forward<Args>(args)...);
  copy->CopyDetails(original);
  return copy;
}

// Copies each vertex, edge and face once, in the order of the body's lists, so the copy of a part
// stands at the PositionOf its original. That keeps shared parts shared: two coedges of one edge
// get the same copy. Vertices must come before edges and edges before faces, as each looks up the
// ones before; CopyOf for a connex needs all faces.
class GraphCopier {
 public:
  explicit GraphCopier(const BrepData& body) : body_(body) {
    for (const Vertex* vertex : body.Vertices()) vertices_.push_back(CopyOf(*vertex));
    for (const Edge* edge : body.Edges()) edges_.push_back(CopyOf(*edge));
    for (const Face* face : body.Faces()) faces_.push_back(CopyOf(*face));
  }

  Ref<Connex> CopyOf(const Connex& connex) {
    auto copy = MakeLike(connex);
    for (const auto& shell : connex.shells) {
      copy->shells.push_back(MakeLike(*shell));
      copy->shells.back()->closed = shell->closed;
      for (size_t i = 0; i < shell->faces().size(); ++i)
        copy->shells.back()->Add(faces_[body_.PositionOf(*shell->faces()[i])].get(), shell->senses()[i]);
    }
    return copy;
  }

 private:
  Ref<Vertex> CopyOf(const Vertex& vertex) {
    if (const auto* unique = As<UniqueVertex>(&vertex)) return Make<UniqueVertex>(*unique);
    // Whatever is not a UniqueVertex is taken for a MultipleVertex, unchecked.
    return Make<MultipleVertex>(static_cast<const MultipleVertex&>(vertex));
  }

  Ref<Edge> CopyOf(const Edge& edge) {
    const auto copy_of = [&](const Vertex* vertex) {
      // An edge may lack a vertex at either end, and its copy then lacks it too.
      return vertex ? vertices_[body_.PositionOf(*vertex)].get() : nullptr;
    };
    auto copy = MakeLike(edge, edge.curve(), edge.interval(), copy_of(edge.start()), copy_of(edge.end()));
    copy->tolerance = edge.tolerance;
    return copy;
  }

  Ref<Face> CopyOf(const Face& face) {
    auto copy = MakeLike(face, face.surface(), face.domain());
    copy->tolerance = face.tolerance;
    // Loops and coedges are added in their old order, which CopyNeighbours relies on.
    for (const auto& loop : face.loops()) {
      const auto loop_copy = MakeLike(*loop, loop->sense());
      for (const auto& coedge : loop->coedges()) {
        Edge* const edge = edges_[body_.PositionOf(*coedge->edge())].get();
        const auto coedge_copy = MakeLike(*coedge, edge, coedge->sense(), coedge->uv_sense());
        coedge_copy->SetUvCurve(coedge->uv_curve());
        loop_copy->Add(coedge_copy.get());
      }
      copy->Add(loop_copy.get());
    }
    copy->outer_loop = face.outer_loop;
    return copy;
  }

  const BrepData& body_;
  std::vector<Ref<Vertex>> vertices_;
  std::vector<Ref<Edge>> edges_;
  std::vector<Ref<Face>> faces_;
};

// The uses of an edge come in the same order in both bodies.
void CopyNeighbours(const BrepData& from, const BrepData& to) {
  for (size_t i = 0; i < from.Edges().size(); ++i) {
    const auto uses = from.CoEdgesOf(*from.Edges()[i]), copies = to.CoEdgesOf(*to.Edges()[i]);
    for (size_t k = 0; k < uses.size(); ++k) {
      // Neighbours are matched by their place among the uses: if the third use has the first as
      // neighbour, copies[2] gets copies[0]. A neighbour that is not among the uses is left out.
      const auto neighbour = std::find(uses.begin(), uses.end(), uses[k]->neighbour());
      if (neighbour != uses.end()) copies[k]->SetNeighbour(copies[neighbour - uses.begin()]);
    }
  }
}

}  // namespace

Ref<BrepData> Copied(const BrepData& body) {
  auto copy = MakeLike(body);
  copy->context = body.context;
  copy->parsed_data = body.parsed_data;
  copy->given_box_ = body.given_box_;
  // A body that has only its shape so far is copied as a shape, without making the graph for it.
  // Otherwise the graph is copied and the copy gets no shape here.
  if (!body.HasGraph() && body.shape_) {
    copy->shape_ = std::make_unique<BodyShape>(*body.shape_);
    copy->face_graphics_ = body.face_graphics_;
  } else {
    GraphCopier copier(body);
    for (const auto& connex : body.connexes_) copy->connexes_.push_back(copier.CopyOf(*connex));
    // Needs the connexes in place, since it goes through the edges of the copy.
    CopyNeighbours(body, *copy);
  }
  // Asks for the present state: a body changed since it came from its shape gives a copy that
  // doesn't count as coming from one.
  copy->comes_from_shape_ = BodyShape::IsSound(body);
  return copy;
}

Ref<SingleWireBody> Copied(const SingleWireBody& body) {
  auto copy = MakeLike(body);
  copy->context = body.context;
  if (const WireEdge* edge = body.wire_edge.get()) copy->wire_edge = MakeLike(*edge, edge->curve(), edge->interval());
  return copy;
}

}  // namespace kvn::kernel
