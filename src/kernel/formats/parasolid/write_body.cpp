/*
 * Writes a shape as one body node with its regions, shells, faces, loops, fins, edges, vertices
 * and geometry. BodyBuilder::Build goes through fixed steps, since later ones fill in or point at
 * nodes of earlier ones: faces, bare edge nodes, loops with fins, vertices, edges, then shells and
 * regions. Indices in parts_ are also those of faces_, edges_ and vertices_, so these vectors must
 * keep their order. AddBody is the way in and turns failures of the modelling library into
 * GeometryError; FarPlaceOf finds a shift for shapes that lie too far out.
 */
#include "kernel/formats/parasolid/write_body.h"

#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "base/groups.h"
#include "base/report.h"
#include "kernel/bodies/exact_edges.h"
#include "kernel/formats/parasolid/write_geometry.h"
#include "kernel/formats/parasolid/write_sides.h"
#include "kernel/geometry/error.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::parasolid {
namespace {

constexpr int kNone = WrittenEdges::kNone;
constexpr int kSolid = 1, kWire = 2, kSheet = 3, kGeneral = 6;  // types of bodies

// Nodes that point at the next of their kind, and mostly at the one before.
class Chain {
 public:
  // For fields that link one way, as loops of a face and fins at a vertex do.
  explicit Chain(FieldName next) : next_(next) {}
  Chain(FieldName next, FieldName previous) : next_(next), previous_(previous) {}

  // Appends at the end, so first() stays the same after the first call and callers may write it to
  // the owner again after each one.
  void Add(WrittenNodes& nodes, uint32_t node) {
    if (last_) nodes.Set(last_, {next_, node});
    if (last_ && previous_) nodes.Set(node, {*previous_, last_});
    if (!first_) first_ = node;
    last_ = node;
  }
  // Is 0 while the chain is empty, and is then written as a pointer to nothing.
  uint32_t first() const { return first_; }

 private:
  const FieldName next_;
  const std::optional<FieldName> previous_;
  uint32_t first_ = 0, last_ = 0;
};

Bnd_Box BoxOf(const TopoDS_Shape& shape) {
  Bnd_Box box;
  // The false leaves triangulations out, so the box doesn't depend on whether the shape has been
  // meshed.
  BRepBndLib::Add(shape, box, false);
  return box;
}

// The factor metre is the length of the shape's unit in metres: with 0.001, a coordinate of 600000
// is 600 m and doesn't fit.
bool Fits(const Bnd_Box& box, double metre) {
  if (box.IsVoid()) return true;
  for (const gp_Pnt& corner : {box.CornerMin(), box.CornerMax()})
    for (int i = 1; i <= 3; ++i)
      if (!(std::abs(corner.Coord(i)) * metre <= kSizeOfSpace / 2)) return false;
  return true;
}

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
    if (!Fits(BoxOf(whole), metre_))
      throw GeometryError("it reaches farther from the origin than these files allow, 500 m");
    // The resolution is in metres and the shape isn't, hence the division. From here on the work
    // is done on the shape of the pieces, whose faces may differ from those of the whole.
    const SmoothPieces pieces(whole, kLinearResolution / metre_);
    const TopoDS_Shape& shape = pieces.shape();
    CollectFaces(shape);
    // Has the order of faces_, so face indices that come back in parts_ can be used on faces_
    // directly.
    std::vector<TopoDS_Face> faces;
    for (const Face& face : faces_) faces.push_back(face.shape);
    const double resolution = kLinearResolution / metre_;
    // If there are faces, edges are taken from them alone; wires are looked at just in shapes
    // without any.
    parts_ = faces.empty() ? WiresOf(shape, resolution) : EdgesOf(faces, resolution);
    // Made bare, because the fins in AddLoops must point at them before AddEdge can fill them.
    for (size_t i = 0; i < parts_.edges.size(); ++i) edges_.push_back(nodes_.Add(NodeType::Edge));
    AddLoops();
    // Needs tips_ from AddLoops, and AddEdge in turn needs the vertices and the nodes of fins.
    AddVertices();
    for (size_t i = 0; i < edges_.size(); ++i) AddEdge(parts_.edges[i], edges_[i]);
    if (faces_.empty()) AddWireShells(shape);
    else AddFaceShells();
    geometry_.Finish();
    // Set last, since regions come with the shells and a body of mere points gets its vertices
    // there too.
    nodes_.Set(body_, {"region", regions_.first()});
    nodes_.Set(body_, {"vertex", vertex_chain_.first()});
    WrittenBody body{body_, pieces, {}, {}};
    for (const Face& face : faces_) body.faces.Bind(face.shape, static_cast<int>(face.node));
    for (size_t i = 0; i < edges_.size(); ++i) {
      body.edges.Bind(parts_.edges[i].shape, static_cast<int>(edges_[i]));
      // Edges that were joined into one lead to the same node.
      for (const TopoDS_Edge& rest : parts_.edges[i].rest) body.edges.Bind(rest, static_cast<int>(edges_[i]));
    }
    return body;
  }

 private:
  struct Face : SidedFace {
    uint32_t node = 0;
    WrittenGeometry::Surface surface = {};
  };
  using Edge = WrittenEdges::Edge;
  using FinOfEdge = WrittenEdges::FinOfEdge;
  using Vertex = WrittenEdges::Vertex;

  // --- faces

  void CollectFaces(const TopoDS_Shape& shape) {
    // Faces of solids come first, with the number of their solid; the second pass skips solids and
    // finds the loose faces.
    int solid = 0;
    for (TopExp_Explorer it(shape, TopAbs_SOLID); it.More(); it.Next(), ++solid)
      for (TopExp_Explorer face(it.Current(), TopAbs_FACE); face.More(); face.Next())
        AddFace(TopoDS::Face(face.Current()), solid);
    for (TopExp_Explorer face(shape, TopAbs_FACE, TopAbs_SOLID); face.More(); face.Next())
      AddFace(TopoDS::Face(face.Current()), kNone);
  }

  // A face may bound two solids, one on each side.
  void AddFace(const TopoDS_Face& shape, int solid) {
    // The map compares shapes without their orientation, so the second solid at a shared face
    // finds it here. Its indices begin at 1 and grow in step with faces_.
    const int known = face_map_.FindIndex(shape);
    if (known > 0) {
      Face& face = faces_[known - 1];
      // Side 0 is that of the orientation met first. If solid 0 has the face forward and solid 1
      // has it reversed, solids becomes {0, 1}.
      int& side = face.solids[face.shape.Orientation() != shape.Orientation()];
      if (side == kNone) side = solid;
      return;
    }
    Face face;
    face.shape = shape, face.solids[0] = solid;
    // A face that fails here enters neither face_map_ nor faces_, which keeps the two in step, and
    // the rest of the body is still written. Lack of memory is passed on instead.
    try {
      face.surface = geometry_.AddSurface(BRep_Tool::Surface(shape), ReachOf(shape));
    } catch (const Standard_Failure& failure) {
      ThrowIfOutOfMemory(failure);
      Report(Severity::Warning, "A face whose surface can't be written is left out");
      return;
    }
    // The sense is '-' if just one of the two holds: the surface as written has its normal
    // flipped, or the face is reversed. Both together cancel out.
    const bool is_turned = shape.Orientation() == TopAbs_REVERSED;
    face.node = nodes_.Add(NodeType::Face, {{"surface", face.surface.node},
                                            {"sense", face.surface.parameters.FlipsNormal() != is_turned ? '-' : '+'}});
    nodes_.Set(face.surface.node, {"owner", face.node});
    face_map_.Add(shape);
    faces_.push_back(std::move(face));
  }

  void AddLoops() {
    std::vector<Chain> of_faces(faces_.size(), Chain("next"));
    for (const WrittenEdges::Loop& loop : parts_.loops) {
      const uint32_t face = faces_[loop.face].node, node = nodes_.Add(NodeType::Loop, {{"face", face}});
      of_faces[loop.face].Add(nodes_, node);
      nodes_.Set(face, {"loop", of_faces[loop.face].first()});
      std::vector<uint32_t> fins;
      for (const auto& [edge, position] : loop.fins) {
        // A reference, because the node must stay in parts_ for AddEdge and AddFinCurve to find.
        FinOfEdge& fin = parts_.edges[edge].fins[position];
        fin.node = nodes_.Add(NodeType::Fin,
                              {{"loop", node}, {"edge", edges_[edge]}, {"sense", fin.fin.positive ? '+' : '-'}});
        fins.push_back(fin.node);
      }
      if (loop.tip != kNone) {  // a fin without an edge
        fins.push_back(nodes_.Add(NodeType::Fin, {{"loop", node}}));
        // The vertex has no node yet, so AddVertices makes this link later.
        tips_.emplace_back(loop.tip, fins[0]);
      }
      for (size_t i = 0; i < fins.size(); ++i) {
        // Closes the ring; a lone fin is its own next and previous. A loop must have at least one
        // fin by now, as fins[0] is read below.
        const uint32_t next = fins[(i + 1) % fins.size()];
        nodes_.Set(fins[i], {"forward", next});
        nodes_.Set(next, {"backward", fins[i]});
      }
      nodes_.Set(node, {"halfedge", fins[0]});
    }
  }

  // --- vertices

  void AddVertices() {
    for (const Vertex& vertex : parts_.vertices) {
      // Vertices that aren't there still take a place, with node 0, so that indices keep matching
      // parts_.vertices.
      const uint32_t node = vertex.is_there ? AddVertex(geometry_.Metres(vertex.place), vertex.tolerance * metre_) : 0;
      vertices_.push_back(node);
      fins_at_.push_back(Chain("next_at_vx"));
      if (node) nodes_.Set(node, {"owner", body_});
    }
    // Waits until the loop is done, since a tip may name any of the vertices.
    for (const auto& [vertex, fin] : tips_) AddFinAt(vertex, fin);
  }

  uint32_t AddVertex(const gp_XYZ& place, double tolerance) {
    const uint32_t point = geometry_.AddPoint(place), node = nodes_.Add(NodeType::Vertex, {{"point", point}});
    // Left unset for exact vertices; the value is already in metres here.
    if (tolerance > 0) nodes_.Set(node, {"tolerance", tolerance});
    nodes_.Set(point, {"owner", node});
    vertex_chain_.Add(nodes_, node);
    return node;
  }

  // Where the fin leads to.
  void AddFinAt(int vertex, uint32_t fin) {
    // Rings have no vertex to lead to.
    if (vertex == kNone) return;
    nodes_.Set(fin, {"vertex", vertices_[vertex]});
    fins_at_[vertex].Add(nodes_, fin);
    nodes_.Set(vertices_[vertex], {"halfedge", fins_at_[vertex].first()});
  }

  // --- edges with their fins

  void AddEdge(Edge& edge, uint32_t node) {
    // Must come before the fins are read below. With one or two there is only one order around the
    // edge.
    if (edge.fins.size() > 2) SortAround(edge);
    // An edge with a tolerance gets no curve of its own; its fins get one each, on their surfaces.
    // An exact edge has one curve for all its fins.
    if (edge.tolerance > 0) {
      nodes_.Set(node, {"tolerance", edge.tolerance * metre_});
      for (const FinOfEdge& fin : edge.fins) AddFinCurve(fin);
    } else {
      // A vertex with a tolerance doesn't say exactly where the curve ends, so the curve is
      // trimmed to its own end points.
      const bool is_loose =
          edge.start != kNone && (parts_.vertices[edge.start].tolerance > 0 || parts_.vertices[edge.end].tolerance > 0);
      const WrittenGeometry::Curve whole = geometry_.AddCurve(edge.curve, edge.part, edge.is_smooth);
      const uint32_t curve = is_loose
                                 ? geometry_.Trim(whole, edge.part, geometry_.Metres(edge.curve->Value(edge.part.min)),
                                                  geometry_.Metres(edge.curve->Value(edge.part.max)))
                                 : whole.node;
      nodes_.Set(node, {"curve", curve});
      nodes_.Set(curve, {"owner", node});
    }
    // An edge begins with a fin along it and one against it; where no face has such a one, it belongs to none.
    struct OrderedFin {
      uint32_t node;
      bool positive;
    };
    std::vector<OrderedFin> ring;
    for (const FinOfEdge& fin : edge.fins) ring.push_back({fin.node, fin.fin.positive});
    // The border of a sheet has one fin and gets the opposite one here; an edge of a wire has none
    // and gets both.
    for (const bool positive : {true, false})
      if (std::ranges::none_of(ring, [&](const OrderedFin& fin) { return fin.positive == positive; }))
        ring.push_back({nodes_.Add(NodeType::Fin, {{"edge", node}, {"sense", positive ? '+' : '-'}}), positive});
    while (!ring[0].positive || ring[1].positive) std::ranges::rotate(ring, ring.begin() + 1);
    nodes_.Set(node, {"halfedge", ring[0].node});
    for (size_t i = 0; i < ring.size(); ++i) {
      nodes_.Set(ring[i].node, {"other", ring[(i + 1) % ring.size()].node});
      // A fin along the edge leads to its end, one against it to its start. Fins without a face
      // are entered too.
      AddFinAt(ring[i].positive ? edge.end : edge.start, ring[i].node);
    }
  }

  // A fin's curve runs along the fin.
  void AddFinCurve(const FinOfEdge& fin) {
    const Handle(Geom_Surface) surface = BRep_Tool::Surface(faces_[fin.fin.face].shape);
    Handle(Geom2d_Curve) curve = fin.on_surface;
    Interval part = fin.part;
    if (!fin.fin.positive) {
      // Reversing swaps the ends: on a line, where t becomes -t, the part 2 to 5 turns into -5 to
      // -2. The parameters must be asked of the curve before it is replaced.
      part = {curve->ReversedParameter(part.max), curve->ReversedParameter(part.min)};
      curve = curve->Reversed();
    }
    // Takes the curve by reference and so sees the reversed one: part.min is where the fin begins.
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
  void SortAround(Edge& edge) const {
    gp_Pnt point;
    gp_Vec along;
    // Directions are compared at the middle of the edge, for the curve and for the curves on the
    // surfaces alike.
    edge.curve->D1((edge.part.min + edge.part.max) / 2, point, along);
    std::vector<std::pair<double, size_t>> angles;
    gp_Vec zero;
    for (size_t i = 0; i < edge.fins.size(); ++i) {
      const FinOfEdge& fin = edge.fins[i];
      const TopoDS_Face& face = faces_[fin.fin.face].shape;
      const gp_Pnt2d uv = fin.on_surface->Value((fin.part.min + fin.part.max) / 2);
      gp_Vec du, dv;
      BRep_Tool::Surface(face)->D1(uv.X(), uv.Y(), point, du, dv);
      // Normal times direction of the edge lies in the surface, square to the edge. It points into
      // the face for a fin along the edge on a forward face; if either is the other way round it
      // is reversed, if both are it stays.
      gp_Vec into = du.Crossed(dv).Crossed(along);
      if ((face.Orientation() == TopAbs_REVERSED) == fin.fin.positive) into.Reverse();
      if (i == 0) zero = into;
      // Angles count from the first fin. AngleWithRef fails on null vectors, as a degenerate
      // surface can give, so these count as 0.
      const double angle = into.Magnitude() > 0 && zero.Magnitude() > 0 ? zero.AngleWithRef(into, along) : 0;
      // Brings -π..π to 0..2π, so that -90° sorts as 270°. The small margin keeps fins that
      // coincide with the first from landing at the end through rounding.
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
    // Adds to the chain that the region already has, or begins one.
    shells_.try_emplace(region, Chain("next")).first->second.Add(nodes_, shell);
    nodes_.Set(region, {"shell", shells_.at(region).first()});
    return shell;
  }

  // Faces with a solid on both sides, solids mixed with loose faces, edges with more than two fins
  // and edges with two fins of the same direction make a body general. Otherwise a loose face or
  // an edge with a single fin makes it a sheet, even if the face came from a solid.
  int TypeOfFaces() const {
    bool has_solids = false, has_surfaces = false;
    for (const Face& face : faces_) {
      (face.solids[0] != kNone ? has_solids : has_surfaces) = true;
      if (face.solids[1] != kNone) return kGeneral;
    }
    if (has_solids && has_surfaces) return kGeneral;
    for (const Edge& edge : parts_.edges) {
      const size_t count = edge.fins.size();
      if (count > 2 || (count == 2 && edge.fins[0].fin.positive == edge.fins[1].fin.positive)) return kGeneral;
      if (count == 1) has_surfaces = true;
    }
    return has_surfaces ? kSheet : kSolid;
  }

  // Runs after AddEdge, which has sorted the fins around edges with more than two; the shells are
  // worked out from that order.
  void AddFaceShells() {
    const int type = TypeOfFaces();
    std::vector<std::vector<Fin>> fins;
    for (const Edge& edge : parts_.edges) {
      std::vector<Fin>& around = fins.emplace_back();
      for (const FinOfEdge& fin : edge.fins) around.push_back(fin.fin);
    }
    const std::vector<ShellOfSides> shells = ShellsOfSides(faces_.size(), fins);
    const PartedSpace space =
        PartSpace({faces_.begin(), faces_.end()}, shells, type != kSheet, kLinearResolution / metre_);
    std::vector<uint32_t> regions;
    for (const bool is_solid : space.are_solid) regions.push_back(AddRegion(is_solid));
    uint32_t first_shell = 0;
    for (size_t i = 0; i < shells.size(); ++i) {
      const ShellOfSides& shell = shells[i];
      const size_t region = space.region_of[i];
      const uint32_t node = AddShell(regions[region]);
      // In a sheet all shells belong to the body, in a solid just those of solid regions. In a
      // general body none do, and its "shell" stays 0.
      if (type == kSheet || (type == kSolid && space.are_solid[region])) {
        nodes_.Set(node, {"body", body_});
        if (!first_shell) first_shell = node;
      }
      // The two sides of a face can lie in different shells, so back and front are linked through
      // separate fields.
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
    // Here edges are chained over the whole body and owned by it, unlike in AddWireShells, where
    // shells own them.
    for (const uint32_t edge : edges_) {
      edges.Add(nodes_, edge);
      nodes_.Set(edge, {"owner", body_});
    }
    nodes_.Set(body_, {"edge", edges.first()});
    nodes_.Set(body_, {"body_type", type});
    nodes_.Set(body_, {"shell", first_shell});
  }

  // --- bodies without faces

  void AddWireShells(const TopoDS_Shape& shape) {
    const uint32_t region = AddRegion(false);
    uint32_t first_shell = 0;
    const auto add_shell = [&] {
      const uint32_t shell = AddShell(region);
      if (!first_shell) first_shell = shell;
      return shell;
    };
    size_t points = 0;
    // Points get shells of their own, but only if the shape has no edges.
    for (TopExp_Explorer it(shape, TopAbs_VERTEX); edges_.empty() && it.More(); it.Next(), ++points) {
      const uint32_t shell = add_shell(),
                     vertex = AddVertex(geometry_.Metres(BRep_Tool::Pnt(TopoDS::Vertex(it.Current()))), 0);
      nodes_.Set(vertex, {"owner", shell});
      nodes_.Set(shell, {"vertex", vertex});
    }
    // Edges that meet are one shell.
    Groups groups(vertices_.size());
    std::vector<int> ends(vertices_.size());
    for (const Edge& edge : parts_.edges) {
      if (edge.start == kNone) continue;
      groups.Join(edge.start, edge.end);
      // A closed edge with one vertex counts twice there, as two ends meet.
      ++ends[edge.start], ++ends[edge.end];
    }
    std::unordered_map<int, std::pair<uint32_t, Chain>> shells;
    int rings = 0;
    for (size_t i = 0; i < edges_.size(); ++i) {
      const int start = parts_.edges[i].start;
      // Rings share no vertex with others and get the keys -1, -2 and so on, which can't clash
      // with groups. Edges 0-1, 1-2 and 3-4 with one ring make three shells.
      const int key = start == kNone ? --rings : static_cast<int>(groups.Of(start));
      auto found = shells.find(key);
      if (found == shells.end()) found = shells.emplace(key, std::pair(add_shell(), Chain("next", "previous"))).first;
      auto& [shell, chain] = found->second;
      chain.Add(nodes_, edges_[i]);
      nodes_.Set(edges_[i], {"owner", shell});
      nodes_.Set(shell, {"edge", chain.first()});
    }
    if (!first_shell) throw GeometryError("a body without faces, edges and points");
    // A wire may not branch: a vertex where three edges end makes the body general, as does more
    // than one loose point.
    const bool is_wire = points <= 1 && std::ranges::all_of(ends, [](int count) { return count <= 2; });
    nodes_.Set(body_, {"body_type", is_wire ? kWire : kGeneral});
    if (!is_wire) return;
    nodes_.Set(body_, {"shell", first_shell});
    // Reaches every shell, as all were added to the chain of the one region.
    for (uint32_t shell = first_shell; shell; shell = static_cast<uint32_t>(nodes_.Get(shell, "next")))
      nodes_.Set(shell, {"body", body_});
  }

  WrittenNodes& nodes_;
  const double metre_;
  // Must stay declared before geometry_, whose constructor takes it.
  const uint32_t body_;
  WrittenGeometry geometry_;

  TopTools_IndexedMapOfShape face_map_;
  std::vector<Face> faces_;
  // Changed along the way: fins get their nodes in AddLoops and their order in SortAround.
  WrittenEdges parts_;
  std::vector<uint32_t> edges_, vertices_;  // nodes; 0 for vertices of rings
  std::vector<Chain> fins_at_;              // vertices
  std::vector<std::pair<int, uint32_t>> tips_;
  Chain regions_{"next", "previous"}, vertex_chain_{"next", "previous"};
  std::unordered_map<uint32_t, Chain> shells_;  // of regions
};

}  // namespace

// A face may have been split into several pieces, and pieces that couldn't be written are missing,
// so the result can be empty.
std::vector<uint32_t> WrittenBody::NodesOf(const TopoDS_Face& face) const {
  std::vector<uint32_t> nodes;
  for (const TopoDS_Face& piece : pieces.Of(face))
    if (const int* const piece_node = faces.Seek(piece)) nodes.push_back(*piece_node);
  return nodes;
}

// Gives nothing both if the shape fits where it is and if it is too large to fit anywhere; in the
// second case AddBody still throws.
std::optional<Vec3> FarPlaceOf(const TopoDS_Shape& shape, double metre) {
  const Bnd_Box box = BoxOf(shape);
  // Also returns for an empty box, which has no corners to ask for.
  if (Fits(box, metre)) return {};
  const gp_XYZ middle = (box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2;
  // In whole metres: what is moved by them stays as exact as it was.
  const auto rounded = [&](double value) { return std::round(value * metre) / metre; };
  // With 0.001 for metre, a middle of 1234567.8 is 1234.5678 m, is rounded to 1235 m and becomes
  // 1235000.
  const Vec3 place{rounded(middle.X()), rounded(middle.Y()), rounded(middle.Z())};
  gp_Trsf to_origin;
  to_origin.SetTranslation({-place.x, -place.y, -place.z});
  return Fits(box.Transformed(to_origin), metre) ? std::optional(place) : std::nullopt;
}

// The try spans the whole function, so failures while the builder is constructed are turned into
// GeometryError as well.
WrittenBody AddBody(WrittenNodes& nodes, const TopoDS_Shape& shape, double metre) try {
  return BodyBuilder(nodes, metre).Build(shape);
} catch (const Standard_Failure& failure) {
  ThrowIfOutOfMemory(failure);
  throw GeometryError(failure.GetMessageString());
}

}  // namespace kvn::kernel::parasolid
