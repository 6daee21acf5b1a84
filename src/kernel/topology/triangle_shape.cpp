#include "kernel/topology/triangle_shape.h"

#include <BRepGProp.hxx>
#include <BRep_Builder.hxx>
#include <GProp_GProps.hxx>
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <map>

#include "kernel/tessellation/point_merger.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

constexpr double kTolerance = 1e-7;

class TriangleBody {
 public:
  explicit TriangleBody(double size) : places_(kSamePlace * size) { builder_.MakeShell(shell_); }

  TopoDS_Face Add(std::array<Vec3, 3> corners) {
    std::array<int, 3> numbers;
    for (int i = 0; i < 3; ++i) numbers[i] = VertexOf(corners[i]), corners[i] = places_.points()[numbers[i]];
    const Vec3 normal = Cross(corners[1] - corners[0], corners[2] - corners[0]);
    const double longest = std::max(
        {Distance(corners[0], corners[1]), Distance(corners[1], corners[2]), Distance(corners[2], corners[0])});
    if (!(Length(normal) > kTolerance * longest)) return {};  // not higher than this
    TopoDS_Wire wire;
    builder_.MakeWire(wire);
    for (int i = 0; i < 3; ++i) builder_.Add(wire, EdgeOf(numbers[i], numbers[(i + 1) % 3]));
    wire.Closed(true);
    TopoDS_Face face;
    const gp_Ax3 axes(Point(corners[0]), Direction(normal), Direction(corners[1] - corners[0]));
    builder_.MakeFace(face, new Geom_Plane(axes), kTolerance);
    builder_.Add(face, wire);
    builder_.Add(shell_, face);
    ++faces_;
    return face;
  }

  TopoDS_Shape Shape() {
    if (faces_ == 0) return {};
    for (const auto& [ends, edge] : edges_)
      if (edge.uses != 2 || edge.balance != 0) return shell_;
    shell_.Closed(true);
    GProp_GProps volume;
    BRepGProp::VolumeProperties(shell_, volume);
    TopoDS_Solid solid;
    builder_.MakeSolid(solid);
    builder_.Add(solid, volume.Mass() < 0 ? shell_.Reversed() : TopoDS_Shape(shell_));
    return solid;
  }

 private:
  struct Side {
    TopoDS_Edge edge;
    int uses = 0, balance = 0;  // these one way, less those the other way
  };

  static gp_Pnt Point(Vec3 p) { return {p.x, p.y, p.z}; }
  static gp_Dir Direction(Vec3 v) { return {v.x, v.y, v.z}; }

  int VertexOf(Vec3 place) {
    const uint32_t number = places_.Add(place);
    if (number == vertices_.size()) builder_.MakeVertex(vertices_.emplace_back(), Point(place), kTolerance);
    return static_cast<int>(number);
  }

  TopoDS_Shape EdgeOf(int from, int to) {
    const bool is_forward = from < to;
    Side& side = edges_[{std::min(from, to), std::max(from, to)}];
    if (side.edge.IsNull()) {
      if (!is_forward) std::swap(from, to);
      const Vec3 from_place = places_.points()[from], along = places_.points()[to] - from_place;
      builder_.MakeEdge(side.edge, new Geom_Line(Point(from_place), Direction(along)), kTolerance);
      builder_.Add(side.edge, vertices_[from].Oriented(TopAbs_FORWARD));
      builder_.Add(side.edge, vertices_[to].Oriented(TopAbs_REVERSED));
      builder_.Range(side.edge, 0, Length(along));
    }
    ++side.uses, side.balance += is_forward ? 1 : -1;
    return side.edge.Oriented(is_forward ? TopAbs_FORWARD : TopAbs_REVERSED);
  }

  BRep_Builder builder_;
  TopoDS_Shell shell_;
  size_t faces_ = 0;
  PointMerger places_;
  std::vector<TopoDS_Vertex> vertices_;
  std::map<std::pair<int, int>, Side> edges_;
};

}  // namespace

TopoDS_Shape ShapeOfTriangles(const Tessellation3D& mesh, const Matrix4x4& placement, std::vector<TopoDS_Face>& faces) {
  Box box;
  for (uint32_t i = 0; i < mesh.PointCount(); ++i) box.Extend(placement.TransformPoint(mesh.Point(i)));
  TriangleBody body(box.Diagonal());
  for (const TessellationFace& face : mesh.faces)
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      const auto at = [&](int i) { return placement.TransformPoint(mesh.Point(triangle.corners[i].point)); };
      faces.push_back(body.Add({at(0), at(1), at(2)}));
    });
  return body.Shape();
}

}  // namespace kvn::kernel
