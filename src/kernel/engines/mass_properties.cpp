#include "kernel/engines/mass_properties.h"

#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRep_Tool.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <cmath>

#include "base/progress.h"
#include "kernel/engines/face_integral.h"
#include "kernel/engines/surface_foot.h"
#include "kernel/geometry/error.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/topology/placed_shape.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

// A body that is inside out has the same volume.
void MakePositive(Moments& volume) {
  if (volume.mass >= 0) return;
  volume.mass = -volume.mass;
  for (double& moment : volume.second) moment = -moment;
}

// Faces are measured along their borders, and one that is the whole of a spline has none.
TopoDS_Face WithBorders(const TopoDS_Face& face) {
  if (TopExp_Explorer(face, TopAbs_EDGE).More()) return face;
  const TopoDS_Face whole = BRepBuilderAPI_MakeFace(BRep_Tool::Surface(face), BRep_Tool::Tolerance(face)).Face();
  return TopoDS::Face(whole.Oriented(face.Orientation()));
}

// A point near the middle keeps the sums exact for bodies that are far from the origin.
Vec3 MiddleOf(const TopoDS_Shape& shape) {
  Vec3 sum;
  int count = 0;
  for (TopExp_Explorer vertices(shape, TopAbs_VERTEX); vertices.More(); vertices.Next(), ++count)
    sum += ToVec(BRep_Tool::Pnt(TopoDS::Vertex(vertices.Current())).XYZ());
  return count > 0 ? sum * (1. / count) : sum;
}

MassProperties PropertiesOf(const TopoDS_Shape& shape, double accuracy) try {
  const int points = 3 + static_cast<int>(std::lround(3 * accuracy));
  const Vec3 middle = MiddleOf(shape);
  MomentSum surface, volume;
  MassProperties properties;
  const auto add = [&](const TopoDS_Shape& face, bool encloses_volume) {
    if (IsBreakRequested()) throw Interrupted{};  // splines take their time
    AddFace(WithBorders(TopoDS::Face(face)), points, middle, surface, encloses_volume ? &volume : nullptr);
  };
  for (TopExp_Explorer shells(shape, TopAbs_SHELL); shells.More(); shells.Next()) {
    const bool is_closed = BRep_Tool::IsClosed(shells.Current());
    properties.closed |= is_closed;
    for (TopExp_Explorer faces(shells.Current(), TopAbs_FACE); faces.More(); faces.Next())
      add(faces.Current(), is_closed);
  }
  for (TopExp_Explorer faces(shape, TopAbs_FACE, TopAbs_SHELL); faces.More(); faces.Next()) add(faces.Current(), false);
  properties.surface = surface.Finish(middle);
  if (properties.closed) properties.volume = volume.Finish(middle);
  MakePositive(properties.volume);
  if (!std::isfinite(properties.surface.mass) || !std::isfinite(properties.volume.mass))
    throw GeometryError("A body without end can't be measured");
  return properties;
} catch (const Standard_Failure& failure) {
  throw GeometryError(failure.GetMessageString());
}

}  // namespace

Moments& Moments::operator+=(const Moments& other) {
  const double total = mass + other.mass;
  if (total == 0) return *this;
  const Vec3 common = center * (mass / total) + other.center * (other.mass / total);
  MomentSum sum{total, {}, second};
  for (int i = 0; i < 6; ++i) sum.second[i] += other.second[i];
  sum.AddSquare(center - common, mass);
  sum.AddSquare(other.center - common, other.mass);
  *this = {total, common, sum.second};
  return *this;
}

Moments Moments::Transformed(const Matrix4x4& placement, double mass_factor) const {
  Moments placed{mass * mass_factor, placement.TransformPoint(center), {}};
  // The moments are a sum of squares; each of the three columns is transformed, then each of the three rows.
  const Vec3 columns[] = {
      {second[0], second[3], second[4]}, {second[3], second[1], second[5]}, {second[4], second[5], second[2]}};
  Vec3 rows[3];
  for (int i = 0; i < 3; ++i) rows[i] = placement.TransformVector(columns[i]) * mass_factor;
  const Vec3 x = placement.TransformVector({rows[0].x, rows[1].x, rows[2].x});
  const Vec3 y = placement.TransformVector({rows[0].y, rows[1].y, rows[2].y});
  const Vec3 z = placement.TransformVector({rows[0].z, rows[1].z, rows[2].z});
  placed.second = {x.x, y.y, z.z, x.y, x.z, y.z};
  return placed;
}

std::array<double, 9> Moments::Inertia() const {
  const auto& [xx, yy, zz, xy, xz, yz] = second;
  return {yy + zz, -xy, -xz, -xy, xx + zz, -yz, -xz, -yz, xx + yy};
}

MassProperties& MassProperties::operator+=(const MassProperties& other) {
  surface += other.surface;
  volume += other.volume;
  closed = closed || other.closed;
  return *this;
}

std::optional<MassProperties> Transformed(const MassProperties& properties, const Matrix4x4& placement) {
  const std::optional<double> scale = placement.UniformScale();
  if (!scale) return {};
  return MassProperties{properties.surface.Transformed(placement, *scale * *scale),
                        properties.volume.Transformed(placement, *scale * *scale * *scale), properties.closed};
}

MassProperties PropertiesOf(const BrepData& body, const Matrix4x4& placement, double accuracy) {
  const TopoDS_Shape shape = ShapeOf(body);
  const MassProperties properties = placement.UniformScale() ? *Transformed(PropertiesOf(shape, accuracy), placement)
                                                             : PropertiesOf(Placed(shape, placement), accuracy);
  DropShape(body);
  return properties;
}

double AreaOf(const Face& face, const BrepData& body) {
  const uint32_t position = body.PositionOf(face);
  if (position == BrepData::kNowhere) throw GeometryError("The face belongs to another body");
  const TopoDS_Face shape = TopoDS::Face(MapOf(body)->faces(static_cast<int>(position) + 1));
  if (BRep_Tool::Surface(shape).IsNull()) throw GeometryError("The face can't be evaluated");
  return PropertiesOf(shape, 1).surface.mass;
}

MassProperties PropertiesOf(const Tessellation3D& mesh, const Matrix4x4& placement) {
  const Box box = mesh.BoundingBox();
  if (box.IsEmpty()) return {};
  const Vec3 reference = placement.TransformPoint((box.min + box.max) * 0.5);
  MomentSum surface, volume;
  // Triangles, or tetrahedra between them and the reference point.
  const auto add = [](MomentSum& sum, double mass, const Vec3(&corners)[3], int count) {
    const Vec3 first = corners[0] + corners[1] + corners[2];
    sum.mass += mass, sum.first += first * (mass / count);
    for (Vec3 p : {first, corners[0], corners[1], corners[2]}) sum.AddSquare(p, mass / (count * (count + 1)));
  };
  const auto corner = [&](const Triangle& triangle, int i) {
    return placement.TransformPoint(mesh.Point(triangle.corners[i].point)) - reference;
  };
  for (const TessellationFace& face : mesh.faces) {
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      const Vec3 a = corner(triangle, 0), b = corner(triangle, 1), c = corner(triangle, 2);
      add(surface, Length(Cross(b - a, c - a)) / 2, {a, b, c}, 3);
      add(volume, Dot(a, Cross(b, c)) / 6, {a, b, c}, 4);
    });
  }
  MassProperties properties{surface.Finish(reference), volume.Finish(reference), true};
  MakePositive(properties.volume);
  return properties;
}

}  // namespace kvn::kernel
