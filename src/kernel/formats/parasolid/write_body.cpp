#include "kernel/formats/parasolid/write_body.h"

#include <BRepBndLib.hxx>
#include <BRepClass3d_SolidClassifier.hxx>
#include <BRepGProp.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <numeric>

#include "base/report.h"
#include "kernel/formats/parasolid/write_crossings.h"
#include "kernel/formats/parasolid/write_geometry.h"
#include "kernel/formats/parasolid/write_sides.h"
#include "kernel/geometry/error.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/topology/seamless_loops.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

constexpr int kNone = -1;
constexpr int kSolid = 1, kWire = 2, kSheet = 3, kGeneral = 6;  // types of bodies

// Nodes that point at the next of their kind, and mostly at the one before.
class Chain {
 public:
  explicit Chain(FieldName next) : next_(next) {}
  Chain(FieldName next, FieldName previous) : next_(next), previous_(previous) {}

  void Add(WrittenNodes& nodes, uint32_t node) {
    if (last_) nodes.Set(last_, {next_, node});
    if (last_ && previous_) nodes.Set(node, {*previous_, last_});
    if (!first_) first_ = node;
    last_ = node;
  }
  uint32_t first() const { return first_; }

 private:
  const FieldName next_;
  const std::optional<FieldName> previous_;
  uint32_t first_ = 0, last_ = 0;
};

class BodyBuilder {
 public:
  BodyBuilder(WrittenNodes& nodes, double metre)
      : nodes_(nodes),
        metre_(metre),
        body_(nodes.Add(
            NodeType::Body,
            {{"res_size", kSizeOfSpace}, {"res_linear", kLinearResolution}, {"state", 1}, {"nom_geom_state", 1}})),
        geometry_(nodes, body_, metre) {}

  WrittenBody Build(const TopoDS_Shape& whole) {
    CheckSize(whole);
    const SmoothPieces pieces(whole, kLinearResolution / metre_);
    const TopoDS_Shape& shape = pieces.shape();
    CollectFaces(shape);
    for (size_t i = 0; i < faces_.size(); ++i) CollectLoops(i);
    if (faces_.empty()) CollectWires(shape);
    for (Edge& edge : edges_) Measure(edge);
    CorrectEdges();
    JoinEdges();
    AddLoops();
    std::erase_if(edges_, [](const Edge& edge) { return edge.is_joined; });
    for (Edge& edge : edges_) AddEnds(edge);
    AddVertices();
    for (Edge& edge : edges_) AddEdge(edge);
    if (faces_.empty()) AddWireShells();
    else AddFaceShells();
    if (!regions_.first()) throw GeometryError("a body without faces, edges and points");
    geometry_.Finish();
    nodes_.Set(body_, {"region", regions_.first()});
    nodes_.Set(body_, {"vertex", vertex_chain_.first()});
    WrittenBody body{body_, pieces, {}};
    for (const Face& face : faces_) body.faces.Bind(face.shape, static_cast<int>(face.node));
    return body;
  }

 private:
  struct Face {
    TopoDS_Face shape;  // turned as it is in its shell
    uint32_t node = 0;
    int solids[2] = {kNone, kNone};  // that lie behind it and before it
    WrittenGeometry::Surface surface = {};
  };
  struct FinOfEdge {
    uint32_t node = 0;
    Fin fin;
    Handle(Geom2d_Curve) on_surface;
    Interval part;
  };
  struct Edge {
    uint32_t node = 0;
    int start = kNone, end = kNone;  // vertices; a ring has none
    std::vector<FinOfEdge> fins;
    Handle(Geom_Curve) curve;
    Interval part;
    double tolerance = 0;    // in metres; 0 where the curve lies in all surfaces
    bool is_joined = false;  // another one goes on as this
  };
  struct Loop {
    size_t face;
    std::vector<std::pair<size_t, size_t>> fins = {};  // by their edges
    int tip = kNone;                                   // the vertex that it is, where it has no fins
  };
  struct Vertex {
    gp_XYZ place;
    uint32_t node = 0;
    double tolerance = 0;
    std::vector<gp_XYZ> ends = {};  // of its edges
    bool has_moved = false;
    Chain fins{"next_at_vx"};
  };

  void CheckSize(const TopoDS_Shape& shape) const {
    Bnd_Box box;
    BRepBndLib::Add(shape, box, false);
    if (box.IsVoid()) return;
    for (const gp_Pnt& corner : {box.CornerMin(), box.CornerMax()})
      for (int i = 1; i <= 3; ++i)
        if (!(std::abs(corner.Coord(i)) * metre_ <= kSizeOfSpace / 2))
          throw GeometryError("it reaches farther from the origin than these files allow, 500 m");
  }

  // --- faces

  void CollectFaces(const TopoDS_Shape& shape) {
    int solid = 0;
    for (TopExp_Explorer it(shape, TopAbs_SOLID); it.More(); it.Next(), ++solid)
      for (TopExp_Explorer face(it.Current(), TopAbs_FACE); face.More(); face.Next())
        AddFace(TopoDS::Face(face.Current()), solid);
    for (TopExp_Explorer face(shape, TopAbs_FACE, TopAbs_SOLID); face.More(); face.Next())
      AddFace(TopoDS::Face(face.Current()), kNone);
  }

  // A face may bound two solids, one on each side.
  void AddFace(const TopoDS_Face& shape, int solid) {
    const int known = face_map_.FindIndex(shape);
    if (known > 0) {
      Face& face = faces_[known - 1];
      int& side = face.solids[face.shape.Orientation() != shape.Orientation()];
      if (side == kNone) side = solid;
      return;
    }
    Face face{shape};
    face.solids[0] = solid;
    try {
      face.surface = geometry_.AddSurface(BRep_Tool::Surface(shape), ReachOf(shape));
    } catch (const Standard_Failure& failure) {
      ThrowIfOutOfMemory(failure);
      Report(Severity::Warning, "A face whose surface can't be written is left out");
      return;
    }
    const bool is_turned = shape.Orientation() == TopAbs_REVERSED;
    face.node = nodes_.Add(NodeType::Face, {{"surface", face.surface.node},
                                            {"sense", face.surface.parameters.FlipsNormal() != is_turned ? '-' : '+'}});
    nodes_.Set(face.surface.node, {"owner", face.node});
    face_map_.Add(shape);
    faces_.push_back(std::move(face));
  }

  void CollectLoops(size_t index) {
    const Face& face = faces_[index];
    const TopoDS_Face plain = TopoDS::Face(face.shape.Oriented(TopAbs_FORWARD));
    for (const LoopEdges& edges : SeamlessLoopsOf(face.shape)) {
      Loop loop{index};
      if (BRep_Tool::Degenerated(edges[0].edge)) {
        if (!face.surface.has_tips) continue;
        loop.tip = VertexOf(TopExp::FirstVertex(edges[0].edge));
        ++uses_[loop.tip];
      } else {
        for (const auto& [use, is_reversed] : edges) {
          const size_t edge = EdgeOf(use);
          FinOfEdge fin{0, {static_cast<uint32_t>(index), !is_reversed}, nullptr, {}};
          fin.on_surface = BRep_Tool::CurveOnSurface(use, plain, fin.part.min, fin.part.max);
          loop.fins.emplace_back(edge, edges_[edge].fins.size());
          edges_[edge].fins.push_back(std::move(fin));
        }
      }
      loops_.push_back(std::move(loop));
    }
    for (TopExp_Explorer it(plain, TopAbs_EDGE); it.More(); it.Next())
      if (const TopoDS_Edge& edge = TopoDS::Edge(it.Current()); BRep_Tool::IsClosed(edge, plain))
        for (TopExp_Explorer end(edge, TopAbs_VERTEX); end.More(); end.Next()) seam_ends_.Add(end.Current());
  }

  void AddLoops() {
    for (Edge& edge : edges_)
      if (!edge.is_joined) edge.node = nodes_.Add(NodeType::Edge);
    std::vector<Chain> of_faces(faces_.size(), Chain("next"));
    for (const Loop& loop : loops_) {
      const uint32_t face = faces_[loop.face].node, node = nodes_.Add(NodeType::Loop, {{"face", face}});
      of_faces[loop.face].Add(nodes_, node);
      nodes_.Set(face, {"loop", of_faces[loop.face].first()});
      std::vector<uint32_t> fins;
      for (const auto& [index, position] : loop.fins) {
        Edge& edge = edges_[index];
        if (edge.is_joined) continue;
        FinOfEdge& fin = edge.fins[position];
        fin.node =
            nodes_.Add(NodeType::Fin, {{"loop", node}, {"edge", edge.node}, {"sense", fin.fin.positive ? '+' : '-'}});
        fins.push_back(fin.node);
      }
      if (loop.tip != kNone) {  // a fin without an edge
        fins.push_back(nodes_.Add(NodeType::Fin, {{"loop", node}}));
        tips_.emplace_back(loop.tip, fins[0]);
      }
      for (size_t i = 0; i < fins.size(); ++i) {
        const uint32_t next = fins[(i + 1) % fins.size()];
        nodes_.Set(fins[i], {"forward", next});
        nodes_.Set(next, {"backward", fins[i]});
      }
      nodes_.Set(node, {"halfedge", fins[0]});
    }
  }

  // --- edges

  size_t EdgeOf(const TopoDS_Edge& use) {
    const auto index = static_cast<size_t>(edge_map_.Add(use)) - 1;
    if (index < edges_.size()) return index;
    Edge& edge = edges_.emplace_back();
    const TopoDS_Edge shape = TopoDS::Edge(use.Oriented(TopAbs_FORWARD));
    edge.curve = BRep_Tool::Curve(shape, edge.part.min, edge.part.max);
    if (edge.curve.IsNull() && BRepLib::BuildCurve3d(shape))
      edge.curve = BRep_Tool::Curve(shape, edge.part.min, edge.part.max);
    if (edge.curve.IsNull()) throw GeometryError("an edge has no curve");
    TopoDS_Vertex start, end;
    TopExp::Vertices(shape, start, end);
    if (start.IsNull() || end.IsNull()) throw GeometryError("an edge has no ends");
    edge.start = VertexOf(start), edge.end = VertexOf(end);
    ++uses_[edge.start], ++uses_[edge.end];
    return index;
  }

  int VertexOf(const TopoDS_Vertex& shape) {
    const int index = vertex_map_.Add(shape) - 1;
    if (index < static_cast<int>(vertices_.size())) return index;
    vertices_.push_back({geometry_.Metres(BRep_Tool::Pnt(shape))});
    uses_.push_back(0);
    return index;
  }

  bool IsClosedAndSmooth(const Edge& edge) const {
    return edge.start == edge.end && ClosureOf(*edge.curve, edge.part, kLinearResolution / metre_).is_smooth;
  }

  // How far the curve lies beside the surfaces of the edge's faces. Where that is more than nothing, the edge has no
  // curve of its own, and each face its idea of it.
  void Measure(Edge& edge) {
    constexpr int kSamples = 37;  // splines often fit at halves and quarters, and nowhere else
    double beside = 0, apart = 0;
    for (const FinOfEdge& fin : edge.fins) {
      if (fin.on_surface.IsNull()) continue;
      const Handle(Geom_Surface) surface = BRep_Tool::Surface(faces_[fin.fin.face].shape);
      const double stretch = fin.part.Length() / edge.part.Length();
      for (int i = 0; i <= kSamples; ++i) {
        const double t = edge.part.min + edge.part.Length() * i / kSamples;
        const gp_Pnt2d uv = fin.on_surface->Value(fin.part.min + (t - edge.part.min) * stretch);
        gp_Pnt point;
        gp_Vec along;
        edge.curve->D1(t, point, along);
        const gp_Vec gap(point, surface->Value(uv.X(), uv.Y()));
        apart = std::max(apart,
                         along.Magnitude() > 0 ? gap.Crossed(along).Magnitude() / along.Magnitude() : gap.Magnitude());
        SurfaceNear near{surface, uv};
        beside = std::max(beside, Approach(near, point));
      }
    }
    if (beside * metre_ > kLinearResolution) edge.tolerance = 2 * std::max(apart, beside) * metre_;
  }

  static gp_Pnt2d OnSurface(const FinOfEdge& fin, double share) {
    return fin.on_surface->Value(fin.part.min + share * fin.part.Length());
  }

  // Exact curves and vertices, where the faces of rough edges cross.
  void CorrectEdges() {
    struct Corner {
      double reach = 0;
      std::vector<SurfaceNear> surfaces = {};
    };
    std::unordered_map<int, Corner> corners;
    for (const Edge& edge : edges_)
      if (edge.tolerance > 0)
        for (const int vertex : {edge.start, edge.end})
          corners[vertex].reach = std::max(corners[vertex].reach, edge.tolerance / metre_);
    if (corners.empty()) return;
    for (const Edge& edge : edges_)
      for (const bool at_end : {false, true}) {
        const auto corner = corners.find(at_end ? edge.end : edge.start);
        if (corner == corners.end()) continue;
        std::vector<SurfaceNear>& surfaces = corner->second.surfaces;
        for (const FinOfEdge& fin : edge.fins) {
          const Handle(Geom_Surface) surface = BRep_Tool::Surface(faces_[fin.fin.face].shape);
          if (!fin.on_surface.IsNull() &&
              std::ranges::none_of(surfaces, [&](const SurfaceNear& known) { return known.surface == surface; }))
            surfaces.push_back({surface, OnSurface(fin, at_end)});
        }
      }
    const double tolerance = kLinearResolution / metre_ / 2;
    std::unordered_map<int, gp_Pnt> places;
    for (auto& [vertex, corner] : corners) {
      const gp_Pnt place = BRep_Tool::Pnt(TopoDS::Vertex(vertex_map_(vertex + 1)));
      const std::optional<gp_Pnt> meeting = MeetingOf(corner.surfaces, place, tolerance / 4, corner.reach);
      places.emplace(vertex, meeting.value_or(place));
      if (meeting) vertices_[vertex].place = geometry_.Metres(*meeting), vertices_[vertex].has_moved = true;
    }
    for (Edge& edge : edges_) {
      if (edge.tolerance == 0 || edge.fins.size() != 2 || edge.fins[0].on_surface.IsNull() ||
          edge.fins[1].on_surface.IsNull())
        continue;
      const bool is_ring = uses_[edge.start] == 2 && IsClosedAndSmooth(edge);
      const auto rough = [&](double share) {
        RoughPlace place;
        edge.curve->D1(edge.part.min + share * edge.part.Length(), place.point, place.along);
        if (!is_ring && share == 0) place.point = places.at(edge.start);
        if (!is_ring && share == 1) place.point = places.at(edge.end);
        for (const int side : {0, 1}) place.uv[side] = OnSurface(edge.fins[side], share);
        return place;
      };
      const Handle(Geom_Curve) curve = CrossingOf({BRep_Tool::Surface(faces_[edge.fins[0].fin.face].shape),
                                                   BRep_Tool::Surface(faces_[edge.fins[1].fin.face].shape)},
                                                  rough, is_ring, tolerance, edge.tolerance / metre_);
      if (curve.IsNull()) continue;
      edge.curve = curve;
      edge.part = {curve->FirstParameter(), curve->LastParameter()};
      edge.tolerance = 0;
    }
  }

  // Where the curve is nearest to its end, which may have moved a little.
  double EndOf(const Edge& edge, double t, const Vertex& vertex) const {
    if (!vertex.has_moved || edge.tolerance > 0) return t;
    const gp_Pnt place = vertex.place / metre_;
    for (int step = 0; step < 3; ++step) {
      gp_Pnt point;
      gp_Vec along;
      edge.curve->D1(t, point, along);
      if (along.SquareMagnitude() == 0) break;
      t += along.Dot(gp_Vec(point, place)) / along.SquareMagnitude();
      if (!edge.curve->IsPeriodic()) t = std::clamp(t, edge.curve->FirstParameter(), edge.curve->LastParameter());
    }
    return t;
  }

  // Where a seam cut a curve in two, there is no vertex without it.
  void JoinEdges() {
    std::vector<int> ending(vertices_.size(), kNone), starting = ending;
    for (size_t i = 0; i < edges_.size(); ++i) ending[edges_[i].end] = starting[edges_[i].start] = static_cast<int>(i);
    for (size_t i = 0; i < vertices_.size(); ++i) {
      const int before = ending[i], after = starting[i];
      if (uses_[i] != 2 || before == kNone || after == kNone || before == after ||
          !seam_ends_.Contains(vertex_map_(static_cast<int>(i) + 1)))
        continue;
      Edge &edge = edges_[before], &rest = edges_[after];
      if (edge.curve != rest.curve || edge.tolerance + rest.tolerance > 0 || edge.fins.size() > 2) continue;
      double gap = edge.part.max - rest.part.min;
      if (edge.curve->IsPeriodic()) gap -= std::round(gap / edge.curve->Period()) * edge.curve->Period();
      if (std::abs(gap) > 1e-7 * edge.part.Length()) continue;
      edge.part.max += rest.part.Length();
      edge.end = rest.end;
      ending[edge.end] = before;
      rest.is_joined = true;
    }
  }

  // A ring has none.
  void AddEnds(Edge& edge) {
    const bool is_ring = uses_[edge.start] == 2 && IsClosedAndSmooth(edge);
    if (is_ring) {
      edge.start = edge.end = kNone;
      return;
    }
    edge.part = {EndOf(edge, edge.part.min, vertices_[edge.start]), EndOf(edge, edge.part.max, vertices_[edge.end])};
    const auto note = [&](int vertex, const gp_XYZ& end) {
      vertices_[vertex].ends.push_back(end);
      vertices_[vertex].tolerance = std::max(vertices_[vertex].tolerance, edge.tolerance);
    };
    note(edge.start, geometry_.Metres(edge.curve->Value(edge.part.min)));
    note(edge.end, geometry_.Metres(edge.curve->Value(edge.part.max)));
  }

  // --- vertices

  void AddVertices() {
    for (const auto& [vertex, fin] : tips_) vertices_[vertex].ends.push_back(vertices_[vertex].place);
    for (Vertex& vertex : vertices_) {
      if (vertex.ends.empty()) continue;  // of a ring
      const auto farthest = [&](const gp_XYZ& place) {
        double distance = 0;
        for (const gp_XYZ& end : vertex.ends) distance = std::max(distance, (end - place).Modulus());
        return distance;
      };
      double distance = farthest(vertex.place);
      if (distance > kLinearResolution / 2) {  // it is where its edges meet
        const gp_XYZ middle =
            std::accumulate(vertex.ends.begin(), vertex.ends.end(), gp_XYZ()) / double(vertex.ends.size());
        if (farthest(middle) < distance) vertex.place = middle, distance = farthest(middle);
      }
      if (vertex.tolerance > 0 || distance > kLinearResolution) vertex.tolerance += 1.01 * distance;
      vertex.node = AddVertex(vertex.place, vertex.tolerance);
      nodes_.Set(vertex.node, {"owner", body_});
      vertex_chain_.Add(nodes_, vertex.node);
    }
    for (const auto& [vertex, fin] : tips_) AddFinAt(vertex, fin);
  }

  uint32_t AddVertex(const gp_XYZ& place, double tolerance) {
    const uint32_t point = geometry_.AddPoint(place), node = nodes_.Add(NodeType::Vertex, {{"point", point}});
    if (tolerance > 0) nodes_.Set(node, {"tolerance", tolerance});
    nodes_.Set(point, {"owner", node});
    return node;
  }

  // Where the fin leads to.
  void AddFinAt(int vertex, uint32_t fin) {
    if (vertex == kNone) return;
    Vertex& at = vertices_[vertex];
    nodes_.Set(fin, {"vertex", at.node});
    at.fins.Add(nodes_, fin);
    nodes_.Set(at.node, {"halfedge", at.fins.first()});
  }

  // --- edges with their fins

  void AddEdge(Edge& edge) {
    if (edge.fins.size() > 2) SortAround(edge);
    if (edge.tolerance > 0) {
      nodes_.Set(edge.node, {"tolerance", edge.tolerance});
      for (const FinOfEdge& fin : edge.fins) AddFinCurve(fin);
    } else {
      const bool is_loose = (edge.start != kNone && vertices_[edge.start].tolerance > 0) ||
                            (edge.end != kNone && vertices_[edge.end].tolerance > 0);
      const WrittenGeometry::Curve whole = geometry_.AddCurve(edge.curve, edge.part, IsClosedAndSmooth(edge));
      const uint32_t curve = is_loose
                                 ? geometry_.Trim(whole, edge.part, geometry_.Metres(edge.curve->Value(edge.part.min)),
                                                  geometry_.Metres(edge.curve->Value(edge.part.max)))
                                 : whole.node;
      nodes_.Set(edge.node, {"curve", curve});
      nodes_.Set(curve, {"owner", edge.node});
    }
    // An edge begins with a fin along it and one against it; where no face has such a one, it belongs to none.
    struct OrderedFin {
      uint32_t node;
      bool positive;
    };
    std::vector<OrderedFin> ring;
    for (const FinOfEdge& fin : edge.fins) ring.push_back({fin.node, fin.fin.positive});
    for (const bool positive : {true, false})
      if (std::ranges::none_of(ring, [&](const OrderedFin& fin) { return fin.positive == positive; }))
        ring.push_back({nodes_.Add(NodeType::Fin, {{"edge", edge.node}, {"sense", positive ? '+' : '-'}}), positive});
    for (size_t i = 0; !ring[0].positive || ring[1].positive; ++i) std::ranges::rotate(ring, ring.begin() + 1);
    nodes_.Set(edge.node, {"halfedge", ring[0].node});
    for (size_t i = 0; i < ring.size(); ++i) {
      nodes_.Set(ring[i].node, {"other", ring[(i + 1) % ring.size()].node});
      AddFinAt(ring[i].positive ? edge.end : edge.start, ring[i].node);
    }
  }

  // A fin's curve runs along the fin.
  void AddFinCurve(const FinOfEdge& fin) {
    if (fin.on_surface.IsNull()) throw GeometryError("an edge has no curve on a surface");
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(faces_[fin.fin.face].shape);
    Handle(Geom2d_Curve) curve = fin.on_surface;
    Interval part = fin.part;
    if (!fin.fin.positive) {
      part = {curve->ReversedParameter(part.max), curve->ReversedParameter(part.min)};
      curve = curve->Reversed();
    }
    const auto point = [&](double t) {
      const gp_Pnt2d uv = curve->Value(t);
      return geometry_.Metres(surface->Value(uv.X(), uv.Y()));
    };
    const uint32_t node =
        geometry_.AddCurveOn(faces_[fin.fin.face].surface, curve, part, point(part.min), point(part.max));
    nodes_.Set(fin.node, {"curve", node});
    nodes_.Set(node, {"owner", fin.node});
  }

  // Clockwise, looking along the edge.
  void SortAround(Edge& edge) {
    gp_Pnt point;
    gp_Vec along;
    edge.curve->D1((edge.part.min + edge.part.max) / 2, point, along);
    std::vector<std::pair<double, size_t>> angles;
    gp_Vec zero;
    for (size_t i = 0; i < edge.fins.size(); ++i) {
      const FinOfEdge& fin = edge.fins[i];
      const TopoDS_Face& face = faces_[fin.fin.face].shape;
      gp_Vec du, dv;
      if (!fin.on_surface.IsNull()) {
        const gp_Pnt2d uv = fin.on_surface->Value((fin.part.min + fin.part.max) / 2);
        BRep_Tool::Surface(face)->D1(uv.X(), uv.Y(), point, du, dv);
      }
      gp_Vec into = du.Crossed(dv).Crossed(along);
      if ((face.Orientation() == TopAbs_REVERSED) == fin.fin.positive) into.Reverse();
      if (i == 0) zero = into;
      const double angle = into.Magnitude() > 0 && zero.Magnitude() > 0 ? zero.AngleWithRef(into, along) : 0;
      angles.emplace_back(angle < -1e-9 ? angle + 2 * M_PI : angle, i);
    }
    std::ranges::sort(angles);
    std::vector<FinOfEdge> sorted;
    for (const auto& [angle, i] : angles) sorted.push_back(edge.fins[i]);
    edge.fins = std::move(sorted);
  }

  // --- shells and regions

  uint32_t AddRegion(bool is_solid) {
    const uint32_t region = nodes_.Add(NodeType::Region, {{"body", body_}, {"type", is_solid ? 'S' : 'V'}});
    regions_.Add(nodes_, region);
    return region;
  }

  uint32_t AddShell(uint32_t region) {
    const uint32_t shell = nodes_.Add(NodeType::Shell, {{"region", region}});
    shells_.try_emplace(region, Chain("next")).first->second.Add(nodes_, shell);
    nodes_.Set(region, {"shell", shells_.at(region).first()});
    return shell;
  }

  int TypeOfFaces() const {
    bool has_solids = false, has_surfaces = false;
    for (const Face& face : faces_) {
      (face.solids[0] != kNone ? has_solids : has_surfaces) = true;
      if (face.solids[1] != kNone) return kGeneral;
    }
    if (has_solids && has_surfaces) return kGeneral;
    for (const Edge& edge : edges_) {
      const size_t count = edge.fins.size();
      if (count > 2 || (count == 2 && edge.fins[0].fin.positive == edge.fins[1].fin.positive)) return kGeneral;
      if (count == 1) has_surfaces = true;
    }
    return has_surfaces ? kSheet : kSolid;
  }

  void AddFaceShells() {
    const int type = TypeOfFaces();
    std::vector<std::vector<Fin>> fins;
    for (const Edge& edge : edges_) {
      std::vector<Fin>& around = fins.emplace_back();
      for (const FinOfEdge& fin : edge.fins) around.push_back(fin.fin);
    }
    const std::vector<ShellOfSides> shells = ShellsOfSides(faces_.size(), fins);
    const auto solid_of = [&](const ShellOfSides& shell) {
      const FaceSide& side = shell.sides[0];
      return type == kSheet ? kNone : faces_[side.face].solids[side.front];
    };
    const uint32_t outside = AddRegion(false);
    std::vector<uint32_t> regions(shells.size(), outside);
    std::unordered_map<int, uint32_t> solids;
    std::vector<Cavity> cavities;
    const bool has_cavities = shells.size() > (type == kSolid ? 2 : 1);
    for (size_t i = 0; i < shells.size(); ++i) {
      if (const int solid = solid_of(shells[i]); solid != kNone) {
        uint32_t& region = solids[solid];
        if (!region) region = AddRegion(true);
        regions[i] = region;
      } else if (const TopoDS_Solid space = has_cavities ? SpaceIn(shells[i]) : TopoDS_Solid(); !space.IsNull()) {
        regions[i] = AddRegion(false);
        cavities.push_back({regions[i], space, VolumeOf(space)});
      }
    }
    std::ranges::sort(cavities, {}, &Cavity::volume);
    uint32_t first_shell = 0;
    for (size_t i = 0; i < shells.size(); ++i) {
      const ShellOfSides& shell = shells[i];
      const bool is_solid = solid_of(shell) != kNone;
      if (regions[i] == outside) regions[i] = RegionAround(shell, cavities).value_or(outside);
      const uint32_t node = AddShell(regions[i]);
      if (type == kSheet || (type == kSolid && is_solid)) {
        nodes_.Set(node, {"body", body_});
        if (!first_shell) first_shell = node;
      }
      Chain back("next", "previous"), front("next_front", "previous_front");
      for (const FaceSide& side : shell.sides) {
        const uint32_t face = faces_[side.face].node;
        (side.front ? front : back).Add(nodes_, face);
        if (side.front) nodes_.Set(face, {"front_shell", node});
        else nodes_.Set(face, {"shell", node});
      }
      nodes_.Set(node, {"face", back.first()});
      nodes_.Set(node, {"front_face", front.first()});
    }
    Chain edges("next", "previous");
    for (const Edge& edge : edges_) {
      edges.Add(nodes_, edge.node);
      nodes_.Set(edge.node, {"owner", body_});
    }
    nodes_.Set(body_, {"edge", edges.first()});
    nodes_.Set(body_, {"body_type", type});
    nodes_.Set(body_, {"shell", first_shell});
  }

  struct Cavity {
    uint32_t region;
    TopoDS_Solid space;
    double volume;
  };

  static double VolumeOf(const TopoDS_Shape& shape) {
    GProp_GProps volume;
    BRepGProp::VolumeProperties(shape, volume);
    return volume.Mass();
  }

  // The space that the sides look into, if they enclose one.
  TopoDS_Solid SpaceIn(const ShellOfSides& shell) const {
    std::vector<bool> met(faces_.size());
    TopoDS_Shell faces;
    BRep_Builder builder;
    builder.MakeShell(faces);
    for (const FaceSide& side : shell.sides) {
      if (met[side.face]) return {};  // it goes around the border of a sheet
      met[side.face] = true;
      const TopoDS_Face& face = faces_[side.face].shape;
      builder.Add(faces, side.front ? face.Reversed() : TopoDS_Shape(face));
    }
    if (VolumeOf(faces) <= 0) return {};
    TopoDS_Solid space;
    builder.MakeSolid(space);
    builder.Add(space, faces);
    return space;
  }

  // That of the smallest cavity that the shell lies in.
  std::optional<uint32_t> RegionAround(const ShellOfSides& shell, const std::vector<Cavity>& cavities) const {
    const TopExp_Explorer vertex(faces_[shell.sides[0].face].shape, TopAbs_VERTEX);
    if (cavities.empty() || !vertex.More()) return {};
    const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()));
    for (const Cavity& cavity : cavities)
      if (BRepClass3d_SolidClassifier(cavity.space, point, kLinearResolution / metre_).State() == TopAbs_IN)
        return cavity.region;
    return {};
  }

  // --- bodies without faces

  void CollectWires(const TopoDS_Shape& shape) {
    for (TopExp_Explorer edge(shape, TopAbs_EDGE); edge.More(); edge.Next())
      if (!BRep_Tool::Degenerated(TopoDS::Edge(edge.Current()))) EdgeOf(TopoDS::Edge(edge.Current()));
    if (!edges_.empty()) return;
    for (TopExp_Explorer vertex(shape, TopAbs_VERTEX); vertex.More(); vertex.Next())
      points_.push_back(geometry_.Metres(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()))));
  }

  void AddWireShells() {
    if (edges_.empty() && points_.empty()) return;
    const uint32_t region = AddRegion(false);
    uint32_t first_shell = 0;
    const auto add_shell = [&] {
      const uint32_t shell = AddShell(region);
      if (!first_shell) first_shell = shell;
      return shell;
    };
    for (const gp_XYZ& place : points_) {
      const uint32_t shell = add_shell(), vertex = AddVertex(place, 0);
      nodes_.Set(vertex, {"owner", shell});
      nodes_.Set(shell, {"vertex", vertex});
      vertex_chain_.Add(nodes_, vertex);
    }
    // Edges that meet are one shell.
    std::vector<int> above(vertices_.size());
    std::iota(above.begin(), above.end(), 0);
    const auto top = [&](int vertex) {
      while (above[vertex] != vertex) vertex = above[vertex] = above[above[vertex]];
      return vertex;
    };
    for (const Edge& edge : edges_)
      if (edge.start != kNone) above[top(edge.start)] = top(edge.end);
    std::unordered_map<int, std::pair<uint32_t, Chain>> shells;
    int rings = 0;
    for (const Edge& edge : edges_) {
      const int key = edge.start == kNone ? --rings : top(edge.start);
      auto found = shells.find(key);
      if (found == shells.end()) found = shells.emplace(key, std::pair(add_shell(), Chain("next", "previous"))).first;
      auto& [shell, chain] = found->second;
      chain.Add(nodes_, edge.node);
      nodes_.Set(edge.node, {"owner", shell});
      nodes_.Set(shell, {"edge", chain.first()});
    }
    const bool is_wire =
        edges_.empty() ? points_.size() == 1 : std::ranges::all_of(uses_, [](int uses) { return uses <= 2; });
    nodes_.Set(body_, {"body_type", is_wire ? kWire : kGeneral});
    if (!is_wire) return;
    nodes_.Set(body_, {"shell", first_shell});
    for (uint32_t shell = first_shell; shell; shell = static_cast<uint32_t>(nodes_.Get(shell, "next")))
      nodes_.Set(shell, {"body", body_});
  }

  WrittenNodes& nodes_;
  const double metre_;
  const uint32_t body_;
  WrittenGeometry geometry_;

  TopTools_IndexedMapOfShape face_map_, edge_map_, vertex_map_;
  TopTools_MapOfShape seam_ends_;  // vertices
  std::vector<Face> faces_;
  std::vector<Loop> loops_;
  std::vector<Edge> edges_;
  std::vector<Vertex> vertices_;
  std::vector<int> uses_;  // of the vertices, by ends of edges and by tips
  std::vector<std::pair<int, uint32_t>> tips_;
  std::vector<gp_XYZ> points_;
  Chain regions_{"next", "previous"}, vertex_chain_{"next", "previous"};
  std::unordered_map<uint32_t, Chain> shells_;  // of regions
};

}  // namespace

std::vector<uint32_t> WrittenBody::NodesOf(const TopoDS_Face& face) const {
  std::vector<uint32_t> nodes;
  for (const TopoDS_Face& piece : pieces.Of(face))
    if (const int* const piece_node = faces.Seek(piece)) nodes.push_back(*piece_node);
  return nodes;
}

WrittenBody AddBody(WrittenNodes& nodes, const TopoDS_Shape& shape, double metre) try {
  return BodyBuilder(nodes, metre).Build(shape);
} catch (const Standard_Failure& failure) {
  ThrowIfOutOfMemory(failure);
  throw GeometryError(failure.GetMessageString());
}

}  // namespace kvn::kernel
