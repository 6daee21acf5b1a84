// The topology of a body, our own graph: a body holds connexes, a connex shells, a shell faces, a face loops, a loop
// co-edges, and a co-edge uses an edge between two vertices. Two faces meet in one edge, used by a co-edge of each.
//
// A graph is built from the bottom up: an item is complete when it is put into the one above. Afterwards only geometry
// changes, through the setters. A body read from a file makes its graph when it is first asked for: see shape.h.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/object/entity.h"

namespace kvn::kernel {

class BrepData;
struct BodyShape;  // see shape.h
class Curve;
class Face;
class Loop;
class Shell;
class Surface;

// How an item runs along the one that holds it.
enum class Sense : uint8_t { Reversed = 0, Same = 1, Unknown = 2 };

// An interval or domain that doesn't trim.
inline constexpr Interval kUntrimmed{0, -1};

class TopologyContext final : public Of<Entity, Kind::TopologyContext> {
 public:
  uint8_t behaviour = 0;
  double precision = 1e-7;
  double tolerance = 1e-3;
  double size_limit = 100 * 1e-7;
  double scale = 1;  // from the units of the body to those of its part
};

class TopologyItem : public Of<GraphicEntity, Kind::TopologyItem> {
 private:
  friend class BrepData;
  uint32_t position_ = 0;  // among the items of its kind in the body that listed it last
};

class Vertex : public Of<TopologyItem, Kind::Vertex> {
 public:
  virtual Vec3 Point() const = 0;
};

class UniqueVertex final : public Of<Vertex, Kind::UniqueVertex> {
 public:
  UniqueVertex() = default;
  explicit UniqueVertex(Vec3 point, double tolerance = 0) : point(point), tolerance(tolerance) {}
  Vec3 Point() const override { return point; }

  Vec3 point;
  double tolerance = 0;
};

// The ends of several curves that should meet and don't.
class MultipleVertex final : public Of<Vertex, Kind::MultipleVertex> {
 public:
  Vec3 Point() const override;  // their centre

  std::vector<Vec3> points;
};

class Edge final : public Of<TopologyItem, Kind::Edge> {
  friend struct BodyShape;
  uint32_t changed_ = 0;

 public:
  Edge(Curve* curve, Interval interval, Vertex* start, Vertex* end);
  ~Edge() override;

  // Null for a degenerate edge, which is a point in space, and for one that is known by its UV curves only.
  Curve* curve() const { return curve_.get(); }
  void SetCurve(Curve* curve);

  // The stretch of the curve; the whole curve when empty.
  const Interval& interval() const { return interval_; }
  void SetInterval(Interval interval);

  Vertex* start() const { return start_.get(); }
  Vertex* end() const { return end_.get(); }

  double tolerance = 0;  // 0: the default

 private:
  Ref<Curve> curve_;
  Interval interval_;
  Ref<Vertex> start_, end_;
};

class CoEdge final : public Of<TopologyItem, Kind::CoEdge> {
 public:
  explicit CoEdge(Edge* edge, Sense sense = Sense::Same, Sense uv_sense = Sense::Same);
  ~CoEdge() override;

  Sense sense() const { return sense_; }        // of the edge along the loop
  Sense uv_sense() const { return uv_sense_; }  // of the UV curve along the loop
  Edge* edge() const { return edge_.get(); }

  // The edge on the surface of the face. Null when nobody needs it: it follows from the edge's curve.
  Curve* uv_curve() const { return uv_curve_.get(); }
  void SetUvCurve(Curve* curve);

  // The use of the same edge by the adjacent face.
  CoEdge* neighbour() const { return neighbour_.get(); }
  void SetNeighbour(CoEdge* neighbour) { neighbour_ = neighbour; }

  Loop* loop() const { return loop_.get(); }
  Vertex* Start() const { return sense_ == Sense::Reversed ? edge_->end() : edge_->start(); }
  Vertex* End() const { return sense_ == Sense::Reversed ? edge_->start() : edge_->end(); }

 private:
  friend class Loop;
  Sense sense_, uv_sense_;
  Ref<Edge> edge_;
  Ref<Curve> uv_curve_;
  Weak<CoEdge> neighbour_;
  Weak<Loop> loop_;
};

class Loop final : public Of<TopologyItem, Kind::Loop> {
 public:
  explicit Loop(Sense sense = Sense::Same) : sense_(sense) {}

  Sense sense() const { return sense_; }  // Same: the face lies to the left, seen against the surface normal
  const std::vector<Ref<CoEdge>>& coedges() const { return coedges_; }
  void Add(CoEdge* coedge);

  Face* face() const { return face_.get(); }

 private:
  friend class Face;
  Sense sense_;
  Weak<Face> face_;
  std::vector<Ref<CoEdge>> coedges_;
};

class Face final : public Of<TopologyItem, Kind::Face> {
 public:
  static constexpr uint32_t kNoLoop = ~0u;

  explicit Face(Surface* surface, const Domain& domain = {kUntrimmed, kUntrimmed});
  ~Face() override;

  Surface* surface() const { return surface_.get(); }
  void SetSurface(Surface* surface);

  // The part of the surface that the face lies in; the whole surface when empty.
  const Domain& domain() const { return domain_; }

  const std::vector<Ref<Loop>>& loops() const { return loops_; }
  void Add(Loop* loop);
  uint32_t outer_loop = kNoLoop;
  uint32_t FindOuterLoop() const;  // kNoLoop when there are no loops

  double tolerance = 0;  // 0: the default

 private:
  friend struct BodyShape;
  friend class CoEdge;
  uint32_t changed_ = 0;
  Ref<Surface> surface_;
  Domain domain_;
  std::vector<Ref<Loop>> loops_;
};

class Shell final : public Of<TopologyItem, Kind::Shell> {
 public:
  const std::vector<Ref<Face>>& faces() const { return faces_; }
  const std::vector<Sense>& senses() const { return senses_; }  // Same: the surface normal points out of the material
  void Add(Face* face, Sense sense = Sense::Same);

  bool closed = false;  // bounds a solid

 private:
  std::vector<Ref<Face>> faces_;
  std::vector<Sense> senses_;
};

// The shells of one solid, the outer one first; or one open shell.
class Connex final : public Of<TopologyItem, Kind::Connex> {
 public:
  std::vector<Ref<Shell>> shells;
};

class Body : public Of<TopologyItem, Kind::Body> {
 public:
  Ref<TopologyContext> context;

  // From the units of its curves, surfaces and points to those of its part. Everything else that is asked of a body -
  // shape, mesh, box, mass - is in the units of the part.
  double Scale() const;
};

// What the source modeller stored for itself; it travels with the body, and nobody here reads it.
struct ParsedData {
  uint32_t code = 0;
  double value = 0;
  std::string payload;
};

class BrepData final : public Of<Body, Kind::BrepData> {
 public:
  BrepData();
  ~BrepData() override;

  const std::vector<Ref<Connex>>& connexes() const;
  void Add(Connex* connex);
  bool HasGraph() const { return !connexes_.empty(); }  // else it is made when it is asked for

  // All items in the order of the graph, each once. An item's place here is its position: it stays the same as long as
  // the body lives, in copies of it, and in shapes made from it.
  std::span<Face* const> Faces() const;
  std::span<Edge* const> Edges() const;
  std::span<Vertex* const> Vertices() const;

  static constexpr uint32_t kNowhere = ~0u;
  uint32_t PositionOf(const Face& face) const;
  uint32_t PositionOf(const Edge& edge) const;
  uint32_t PositionOf(const Vertex& vertex) const;

  // Who holds an item within this body; null when nobody does.
  struct PlaceInShell {
    Shell* shell = nullptr;
    uint32_t index = 0;
  };
  PlaceInShell ShellOf(const Face& face) const;
  Face* FaceOf(const Loop& loop) const;
  std::span<CoEdge* const> CoEdgesOf(const Edge& edge) const;

  // The graphics of a face, also while there is no graph yet. Null for none.
  const Graphics* FaceGraphics(uint32_t position) const;
  uint32_t FaceGraphicsCount() const;  // no face from this position on has any
  void SetFaceGraphics(uint32_t position, const Graphics& graphics);

  // Computed unless somebody knew it. Nothing for a body without limits, like the whole of a plane.
  std::optional<Box> BoundingBox() const;
  std::optional<Box> UnscaledBox() const;                            // in the units of its points
  std::optional<Box> BoundingBox(const Matrix4x4& placement) const;  // of the body that stands there, as exactly
  void SetBoundingBox(const Box& unscaled) { given_box_ = unscaled; }
  const std::optional<Box>& given_bounding_box() const { return given_box_; }

  std::optional<ParsedData> parsed_data;

 private:
  friend struct BodyShape;
  friend Ref<BrepData> Copied(const BrepData& body);

  struct Index {
    std::vector<Face*> faces;
    std::vector<PlaceInShell> places;  // of the faces
    std::vector<Edge*> edges;
    std::vector<uint32_t> first_uses;  // edge i is used by uses[first_uses[i]] up to uses[first_uses[i + 1]]
    std::vector<CoEdge*> uses;
    std::vector<Vertex*> vertices;
  };
  const Index& GetIndex() const;
  template <class T>
  static uint32_t Find(const std::vector<T*>& items, const T& item);

  // Made when they are needed.
  mutable std::vector<Ref<Connex>> connexes_;
  mutable std::unique_ptr<Index> index_;
  mutable std::unique_ptr<BodyShape> shape_;
  bool comes_from_shape_ = false;
  mutable std::vector<Graphics> face_graphics_;  // until there are faces
  std::optional<Box> given_box_;
  mutable std::optional<Box> box_;
  mutable uint32_t box_made_ = 0;  // as BodyShape::made
};

class WireEdge final : public Of<TopologyItem, Kind::WireEdge> {
 public:
  WireEdge(Curve* curve, Interval interval = kUntrimmed);
  ~WireEdge() override;

  Curve* curve() const { return curve_.get(); }
  const Interval& interval() const { return interval_; }

 private:
  Ref<Curve> curve_;
  Interval interval_;
};

// One curve as a body.
class SingleWireBody final : public Of<Body, Kind::SingleWireBody> {
 public:
  Ref<WireEdge> wire_edge;

  Ref<Curve> ScaledCurve() const;  // with the interval and parameter of its own; null for none
};

// With the names, attributes and graphics of all items. Curves and surfaces are shared.
Ref<BrepData> Copied(const BrepData& body);
Ref<SingleWireBody> Copied(const SingleWireBody& body);

}  // namespace kvn::kernel
