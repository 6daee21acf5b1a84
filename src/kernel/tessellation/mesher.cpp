#include "kernel/tessellation/mesher.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepMesh_Context.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <IMeshData_Curve.hxx>
#include <IMeshData_Edge.hxx>
#include <IMeshData_Face.hxx>
#include <IMeshData_Model.hxx>
#include <IMeshData_Wire.hxx>
#include <Message_ProgressIndicator.hxx>
#include <Poly_PolygonOnTriangulation.hxx>
#include <Poly_Triangulation.hxx>
#include <Standard_Failure.hxx>
#include <algorithm>
#include <numbers>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/geometry/error.h"
#include "kernel/geometry/occt_surface.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/tessellation/body_mesher.h"
#include "kernel/tessellation/point_merger.h"
#include "kernel/tessellation/refine.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/tessellation/wires.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

bool plain_triangles_only = false;

Vec3 ToVec3(const gp_XYZ& p) { return {p.X(), p.Y(), p.Z()}; }

// Takes the triangles of meshed faces over into one tessellation. Neighbouring faces share the points of their edges.
class Collector {
 public:
  Collector(const MeshParameters& parameters, Tessellation3D& mesh)
      : parameters_(parameters), mesh_(mesh), edge_points_(1e-7 + 1e-15 * Length(mesh.origin)), normals_(1e-6) {
    mesh_.has_faces = true;
    mesh_.recompute_normals = !parameters.compute_normals;
  }

  // The map leads from the parameters that Open CASCADE uses to those that the texture points shall have.
  void Add(const TopoDS_Face& face, const UvMap& uv_map);
  void Finish();

 private:
  // An edge of the face as it runs along its loop, or the end of the loop. At a pole all nodes are one point.
  struct Wire {
    Handle(Poly_PolygonOnTriangulation) nodes;
    bool is_reversed = false, is_pole = false, is_end = false;
  };

  void FindWires(const TopoDS_Face& face, const TopLoc_Location& location);
  void AddPoints(const gp_Trsf& placement);
  void AddWires(TessellationFace& record);
  void AddTriangles(TessellationFace& record, const BRepAdaptor_Surface& surface, const UvMap& uv_map);
  uint32_t NormalAt(const BRepAdaptor_Surface& surface, gp_Pnt2d uv);
  uint32_t NormalNear(const BRepAdaptor_Surface& surface, int node, const int (&triangle)[3]);
  uint32_t AddNormal(Vec3 normal) { return 3 * normals_.Add(normal); }

  const MeshParameters& parameters_;
  Tessellation3D& mesh_;
  PointMerger edge_points_;             // of all faces
  std::vector<uint32_t> edge_indexes_;  // of the merged points, in the mesh
  PointMerger normals_;

  // The face at hand; nodes are counted from 1.
  Handle(Poly_Triangulation) triangles_;
  bool reversed_ = false;
  std::vector<Wire> wires_;
  std::vector<uint32_t> points_, node_normals_;
};

void Collector::Add(const TopoDS_Face& face, const UvMap& uv_map) {
  TessellationFace record;
  record.triangulated_start = static_cast<uint32_t>(mesh_.triangulated_indexes.size());
  record.wire_start = static_cast<uint32_t>(mesh_.wire_indexes.size());
  record.triangle_kinds = 0x0002;
  record.triangulated_sizes = {0};
  TopLoc_Location location;
  triangles_ = BRep_Tool::Triangulation(face, location);
  if (!triangles_.IsNull()) {
    reversed_ = face.Orientation() == TopAbs_REVERSED;
    FindWires(face, location);
    AddPoints(location.Transformation());
    AddWires(record);
    AddTriangles(record, BRepAdaptor_Surface(face, false), uv_map);
  }
  mesh_.faces.push_back(std::move(record));
}

void Collector::FindWires(const TopoDS_Face& face, const TopLoc_Location& location) {
  wires_.clear();
  for (const TopoDS_Wire& loop : LoopsOf(face)) {
    for (const TopoDS_Edge& edge : CoEdgesOf(loop, face)) {
      wires_.push_back({BRep_Tool::PolygonOnTriangulation(edge, triangles_, location),
                        edge.Orientation() == TopAbs_REVERSED, BRep_Tool::Degenerated(edge)});
    }
    wires_.push_back({nullptr, false, false, true});
  }
}

void Collector::AddPoints(const gp_Trsf& placement) {
  const int count = triangles_->NbNodes();
  const bool is_placed = placement.Form() != gp_Identity;
  const auto point = [&](int node) {
    gp_XYZ p = triangles_->Node(node).XYZ();
    if (is_placed) placement.Transforms(p);
    return ToVec3(p);
  };
  points_.assign(count + 1, kNoIndex);
  const auto share = [&](int node) {
    const Vec3 p = point(node);
    const uint32_t number = edge_points_.Add(p);
    if (number == edge_indexes_.size()) edge_indexes_.push_back(mesh_.AddPoint(p));
    points_[node] = edge_indexes_[number];
  };
  for (const Wire& wire : wires_)
    for (int i = 1; !wire.nodes.IsNull() && i <= wire.nodes->NbNodes(); ++i)
      if (const int node = wire.nodes->Node(i); points_[node] == kNoIndex) share(node);
  for (int node = 1; node <= count; ++node)
    if (points_[node] == kNoIndex) points_[node] = mesh_.AddPoint(point(node));
}

void Collector::AddWires(TessellationFace& record) {
  std::vector<uint32_t>& indexes = mesh_.wire_indexes;
  for (const Wire& wire : wires_) {
    if (wire.is_end) {
      record.wire_sizes.push_back(kEndOfLoop);
      continue;
    }
    const int count = wire.nodes.IsNull() || wire.is_pole ? 0 : wire.nodes->NbNodes();
    const int step = (count + kMaxEdgePoints - 2) / (kMaxEdgePoints - 1);  // the sizes have no room for more points
    const size_t begin = indexes.size();
    for (int i = 0; i < count; i += step) {
      const int at = i + step >= count ? count - 1 : i;
      indexes.push_back(points_[wire.nodes->Node(wire.is_reversed ? count - at : at + 1)]);
    }
    record.wire_sizes.push_back(static_cast<uint16_t>(indexes.size() - begin));
  }
}

void Collector::AddTriangles(TessellationFace& record, const BRepAdaptor_Surface& surface, const UvMap& uv_map) {
  const bool is_flat = surface.GetType() == GeomAbs_Plane, has_normals = parameters_.compute_normals;
  const bool has_uv = parameters_.keep_uv && triangles_->HasUVNodes();
  const bool one_normal = (is_flat || !has_normals) && !plain_triangles_only;
  record.triangle_kinds = (one_normal ? 0x0020 : 0x0002) << (has_uv ? 8 : 0);
  record.texture_count = has_uv;
  const auto texture_start = static_cast<uint32_t>(mesh_.texture_coordinates.size());
  for (int node = 1; has_uv && node <= triangles_->NbNodes(); ++node) {
    const gp_Pnt2d uv = triangles_->UVNode(node);
    const Vec2 shown = uv_map(Vec2{uv.X(), uv.Y()});
    mesh_.texture_coordinates.insert(mesh_.texture_coordinates.end(), {float(shown.x), float(shown.y)});
  }

  if (!has_normals) node_normals_.assign(points_.size(), 0);
  else if (is_flat) node_normals_.assign(points_.size(), NormalAt(surface, gp_Pnt2d(0, 0)));
  else {
    node_normals_.assign(1, kNoIndex);
    for (int node = 1; node <= triangles_->NbNodes(); ++node)
      node_normals_.push_back(NormalAt(surface, triangles_->UVNode(node)));
  }

  const TriangleKind& kind = *FindTriangleKind(record.triangle_kinds);
  for (int i = 1; i <= triangles_->NbTriangles(); ++i) {
    int nodes[3];
    triangles_->Triangle(i).Get(nodes[0], nodes[1], nodes[2]);
    if (reversed_) std::swap(nodes[1], nodes[2]);
    const uint32_t a = points_[nodes[0]], b = points_[nodes[1]], c = points_[nodes[2]];
    if (a == b || b == c || c == a) continue;  // at the pole of a sphere
    Corner corners[3];
    for (int k = 0; k < 3; ++k) {
      uint32_t normal = node_normals_[nodes[k]];
      if (normal == kNoIndex) normal = NormalNear(surface, nodes[k], nodes);
      corners[k] = {points_[nodes[k]], normal, texture_start + 2 * (nodes[k] - 1), 0};
    }
    AppendTriangle(mesh_.triangulated_indexes, kind, corners);
    ++record.triangulated_sizes[0];
  }
}

// kNoIndex where the surface has no normal of its own, as at the tip of a cone.
uint32_t Collector::NormalAt(const BRepAdaptor_Surface& surface, gp_Pnt2d uv) {
  gp_Pnt point;
  gp_Vec u, v;
  surface.D1(uv.X(), uv.Y(), point, u, v);
  const Vec3 normal = Cross(ToVec3(u.XYZ()), ToVec3(v.XYZ()));
  const double length = Length(normal);
  if (!(length > 1e-9 * u.SquareMagnitude() + 1e-9 * v.SquareMagnitude())) return kNoIndex;
  return AddNormal(normal * ((reversed_ ? -1 : 1) / length));
}

// There each triangle has the normal that the surface has a little further inside it.
uint32_t Collector::NormalNear(const BRepAdaptor_Surface& surface, int node, const int (&triangle)[3]) {
  const gp_XY uv = triangles_->UVNode(node).XY();
  gp_XY opposite;  // the middle of the other two corners
  for (int corner : triangle)
    if (corner != node) opposite += triangles_->UVNode(corner).XY() / 2;
  gp_Pnt point;
  gp_Vec u, v;
  surface.D1(uv.X(), uv.Y(), point, u, v);
  // The parameter along which nothing moves is arbitrary at the node itself.
  gp_XY near = uv * 0.999 + opposite * 0.001;
  if (u.SquareMagnitude() < v.SquareMagnitude()) near.SetX(opposite.X());
  else near.SetY(opposite.Y());
  const uint32_t normal = NormalAt(surface, near);
  return normal == kNoIndex ? AddNormal({0, 0, 1}) : normal;
}

void Collector::Finish() {
  mesh_.normals.reserve(3 * normals_.points().size());
  for (const Vec3& n : normals_.points())
    mesh_.normals.insert(mesh_.normals.end(), {float(n.x), float(n.y), float(n.z)});
}

// Lets the host stop a long meshing between two faces.
class BreakListener final : public Message_ProgressIndicator {
  Standard_Boolean UserBreak() override { return IsBreakRequested(); }
  void Show(const Message_ProgressScope&, Standard_Boolean) override {}
};

IMeshTools_Parameters ToOcct(const MeshParameters& parameters, double diagonal) {
  // Far outside of these limits a mesh would fill the memory or show nothing of the shape.
  const double finest = std::max(diagonal * 1e-6, 1e-7);
  const double height =
      parameters.chord_height > 0 ? parameters.chord_height : diagonal / std::max(parameters.chord_height_ratio, 1.);
  IMeshTools_Parameters occt;
  occt.Deflection = std::clamp(height, finest, std::max(diagonal, finest));
  occt.Angle = std::clamp(parameters.angle_tolerance, 0.5, 90.) * std::numbers::pi / 180;
  return occt;
}

// Open CASCADE's mesher looks for crossings between all segments of a border, and spends the cube of their number on
// one that crosses itself. Faces with long borders are left out.
class LastMesher final : public BRepMesh_Context {
  Standard_Boolean HealModel() override {
    LeaveOutLongBorders();
    return BRepMesh_Context::HealModel();
  }
  Standard_Boolean DiscretizeFaces(const Message_ProgressRange& range) override {
    LeaveOutLongBorders();  // healing makes them longer
    return BRepMesh_Context::DiscretizeFaces(range);
  }

  void LeaveOutLongBorders() const {
    constexpr int kLongest = 300;
    for (int i = 0; i < GetModel()->FacesNb(); ++i)
      if (const IMeshData::IFaceHandle& face = GetModel()->GetFace(i); SegmentsAround(*face) > kLongest)
        face->SetStatus(IMeshData_Failure);
  }
  static int SegmentsAround(const IMeshData_Face& face) {
    int segments = 0;
    for (int i = 0; i < face.WiresNb(); ++i)
      for (int k = 0; k < face.GetWire(i)->EdgesNb(); ++k)
        segments += face.GetWire(i)->GetEdge(k)->GetCurve()->ParametersNb();
    return segments;
  }
};

// Open CASCADE's mesher does what ours can't. It keeps the triangles that there are, and the segments of their edges.
void MeshFaces(const TopoDS_Shape& shape, const IMeshTools_Parameters& fineness) {
  constexpr double kCoarsest = 1e6;  // it divides the seams of damaged cones of such a size without end
  BodyMesher mesher(fineness.Deflection, fineness.Angle);
  if (mesher.Mesh(shape) || IsBreakRequested()) return;
  if (fineness.Deflection < kCoarsest) {
    const Handle(BreakListener) listener = new BreakListener;
    BRepMesh_IncrementalMesh rest;
    rest.SetShape(shape);
    rest.ChangeParameters() = fineness;
    rest.Perform(new LastMesher, listener->Start());
  }
  mesher.FillRest();
}

void ReportMissing(const std::vector<TopoDS_Face>& faces, const Tessellation3D& mesh, double chord_height) {
  size_t missing = 0;
  for (size_t i = 0; i < faces.size(); ++i)
    missing += mesh.faces[i].triangulated_sizes[0] == 0 && !BRep_Tool::Surface(faces[i]).IsNull() &&
               !IsThinner(faces[i], chord_height);
  if (missing > 0)
    Report(Severity::Warning, std::to_string(missing) + " of the " + std::to_string(faces.size()) +
                                  " faces of a body can't be meshed and are left out");
}

}  // namespace

MeshParameters MeshParameters::OfLevel(uint32_t level) {
  static constexpr struct {
    double angle, ratio;
  } kLevels[] = {{40, 50}, {40, 600}, {40, 2000}, {30, 5000}, {20, 10000}};
  const auto& values = kLevels[level < std::size(kLevels) ? level : 2];
  MeshParameters parameters;
  parameters.angle_tolerance = values.angle;
  parameters.chord_height_ratio = values.ratio;
  return parameters;
}

void SetPlainTrianglesOnly(bool only) { plain_triangles_only = only; }

Ref<Tessellation3D> MeshOf(const BrepData& body, const MeshParameters& parameters) try {
  const std::optional<Box> box = RoughBoxOf(body);
  if (!box) return nullptr;
  const TopoDS_Shape shape = ShapeOf(body);
  const IMeshTools_Parameters fineness = ToOcct(parameters, box->Diagonal());
  MeshFaces(shape, fineness);
  if (IsBreakRequested()) {
    BRepTools::Clean(shape);  // half a mesh would change the next one
    return nullptr;
  }
  auto mesh = Make<Tessellation3D>();
  mesh->origin = OriginFor(*box);
  Collector collector(parameters, *mesh);
  const std::vector<TopoDS_Face> faces = FacesOf(body);
  const std::shared_ptr<const ShapeMap> map = parameters.keep_uv ? MapOf(body) : nullptr;
  for (uint32_t i = 0; i < faces.size(); ++i) collector.Add(faces[i], map ? map->ParametersOf(i).Inverse() : UvMap());
  collector.Finish();
  ReportMissing(faces, *mesh, fineness.Deflection);
  BRepTools::Clean(shape);  // the triangles live in the tessellation from now on
  DropShape(body);
  if (mesh->triangulated_indexes.empty()) return nullptr;
  TakeLooks(body, *mesh);
  if (parameters.max_edge_length > 0)
    SplitLongEdges(*mesh, std::max(parameters.max_edge_length, box->Diagonal() / 1000));
  return mesh;
} catch (const GeometryError&) {
  return nullptr;
} catch (const Standard_Failure& failure) {
  ThrowIfOutOfMemory(failure);
  return nullptr;
}

void TakeLooks(const BrepData& body, Tessellation3D& mesh) {
  for (uint32_t i = 0; i < mesh.faces.size(); ++i) {
    const Graphics* const graphics = body.FaceGraphics(i);
    TessellationFace& face = mesh.faces[i];
    face.behaviour = graphics ? graphics->behaviour : 0;
    if (graphics && graphics->style != Graphics::kNone) face.styles.assign(1, graphics->style);
    else face.styles.clear();
  }
}

}  // namespace kvn::kernel
