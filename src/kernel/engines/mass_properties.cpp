#include "kernel/engines/mass_properties.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepGProp_Domain.hxx>
#include <BRepGProp_Face.hxx>
#include <BRepGProp_Sinert.hxx>
#include <BRepGProp_Vinert.hxx>
#include <BRepTools.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Vertex.hxx>
#include <math.hxx>

#include "base/progress.h"
#include "kernel/geometry/error.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/topology/placed_shape.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using SecondMoments = std::array<double, 6>;

void AddSquare(SecondMoments& moments, Vec3 p, double mass) {
  const double squares[] = {p.x * p.x, p.y * p.y, p.z * p.z, p.x * p.y, p.x * p.z, p.y * p.z};
  for (int i = 0; i < 6; ++i) moments[i] += mass * squares[i];
}

Moments FromOcct(const GProp_GProps& properties) {
  Moments moments;
  moments.mass = properties.Mass();
  const gp_Pnt center = properties.CentreOfMass();
  moments.center = {center.X(), center.Y(), center.Z()};
  const gp_Mat i = properties.MatrixOfInertia();
  const double half_trace = (i(1, 1) + i(2, 2) + i(3, 3)) / 2;
  moments.second = {half_trace - i(1, 1), half_trace - i(2, 2), half_trace - i(3, 3), -i(1, 2), -i(1, 3), -i(2, 3)};
  return moments;
}

// A body that is inside out has the same volume.
void MakePositive(Moments& volume) {
  if (volume.mass >= 0) return;
  volume.mass = -volume.mass;
  for (double& moment : volume.second) moment = -moment;
}

// Whether integration with a fixed number of points is exact: it takes a tenth of the time.
bool IsSimple(const TopoDS_Face& face) {
  const GeomAbs_SurfaceType surface = BRepAdaptor_Surface(face, false).GetType();
  if (surface != GeomAbs_Cylinder && surface != GeomAbs_Cone) return false;
  for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
    if (BRep_Tool::Degenerated(edge)) continue;
    const GeomAbs_CurveType curve = BRepAdaptor_Curve(edge).GetType();
    if (curve != GeomAbs_Line && curve != GeomAbs_Circle) return false;
  }
  return true;
}

// The integrator is one for areas or one for the volume between the face and the location of the sum.
template <class Integrator>
void AddFace(const TopoDS_Face& face, bool is_simple, double error, const gp_Pnt& location, GProp_GProps& sum) {
  BRepGProp_Face surface(face);
  BRepGProp_Domain borders(face);
  Integrator integral;
  integral.SetLocation(location);
  if (is_simple) integral.Perform(surface, borders);
  else integral.Perform(surface, borders, error);
  sum.Add(integral);
}

// The integrators find nothing in a face that is the whole of a spline.
TopoDS_Face WithBorders(const TopoDS_Face& face) {
  if (TopExp_Explorer(face, TopAbs_EDGE).More()) return face;
  const TopoDS_Face whole = BRepBuilderAPI_MakeFace(BRep_Tool::Surface(face), BRep_Tool::Tolerance(face)).Face();
  return TopoDS::Face(whole.Oriented(face.Orientation()));
}

// --- planar faces: exactly, from their borders

// What masses at points add up to, seen from the location.
class Sums : public GProp_GProps {
 public:
  Sums(const gp_Pnt& location, double mass, const gp_XYZ& first, const gp_Mat& second) : GProp_GProps(location) {
    dim = mass;
    if (mass != 0) g = gp_Pnt(first / mass);
    const double trace = second(1, 1) + second(2, 2) + second(3, 3);
    inertia = gp_Mat(trace, 0, 0, 0, trace, 0, 0, 0, trace) - second;
  }
};

// Calls function(place, way) all along the borders of a face, in the parameters of its surface: what it adds up is an
// integral, exact for splines. The surface may break at some values of u.
template <class Function>
void AlongBorders(const TopoDS_Face& face, const std::vector<double>& u_breaks, const Function& function) {
  constexpr int kPoints = 10, kPieces = 4;  // of a stretch without breaks
  math_Vector places(1, kPoints), weights(1, kPoints);
  math::GaussPoints(kPoints, places), math::GaussWeights(kPoints, weights);
  for (TopExp_Explorer edges(face.Oriented(TopAbs_FORWARD), TopAbs_EDGE); edges.More(); edges.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
    const TopAbs_Orientation turned = edge.Orientation();
    double first, last;
    const Handle(Geom2d_Curve) border = BRep_Tool::CurveOnSurface(edge, face, first, last);
    if (border.IsNull() || (turned != TopAbs_FORWARD && turned != TopAbs_REVERSED)) continue;
    const Geom2dAdaptor_Curve curve(border, first, last);
    const auto add = [&](double begin, double end) {
      const double half = (end - begin) / 2, middle = (begin + end) / 2;
      for (int k = 1; k <= kPoints; ++k) {
        gp_Pnt2d place;
        gp_Vec2d along;
        curve.D1(middle + half * places(k), place, along);
        function(place, along * (half * weights(k) * (turned == TopAbs_REVERSED ? -1 : 1)));
      }
    };
    // Up to each place where the border passes a break of the surface.
    const auto add_parts = [&](double begin, double end) {
      const double from = curve.Value(begin).X(), to = curve.Value(end).X(), way = to < from ? -1 : 1;
      std::vector<double> met;
      for (const double u : u_breaks)
        if ((u - from) * way > 0 && (to - u) * way > 0) met.push_back(u);
      if (way < 0) std::ranges::reverse(met);
      for (const double u : met) {
        double low = begin, high = end;
        for (int i = 0; i < 50; ++i)
          (((curve.Value((low + high) / 2).X() - u) * way < 0) ? low : high) = (low + high) / 2;
        add(begin, low);
        begin = low;
      }
      add(begin, end);
    };
    TColStd_Array1OfReal breaks(1, curve.NbIntervals(GeomAbs_CN) + 1);
    curve.Intervals(breaks, GeomAbs_CN);
    const int pieces = curve.GetType() == GeomAbs_Line ? 1 : kPieces;
    for (int i = breaks.Lower(); i < breaks.Upper(); ++i) {
      // The outermost ones may lie beyond the border.
      const double begin = std::clamp(breaks(i), first, last), end = std::clamp(breaks(i + 1), first, last);
      for (int piece = 0; piece < pieces; ++piece)
        add_parts(begin + (end - begin) * piece / pieces, begin + (end - begin) * (piece + 1) / pieces);
    }
  }
}

// The integrals of 1, u, v, uu, uv and vv, where u and v are counted from a point near the face. Each is one of u^n dv
// along the borders.
struct PlanarIntegrals {
  PlanarIntegrals(const TopoDS_Face& face, const gp_Pnt2d& from) {
    AlongBorders(face, {}, [&](const gp_Pnt2d& place, const gp_Vec2d& way) {
      const double u = place.X() - from.X(), v = place.Y() - from.Y(), dv = way.Y();
      one += u * dv, this->u += u * u / 2 * dv, this->v += u * v * dv;
      uu += u * u * u / 3 * dv, uv += u * u / 2 * v * dv, vv += u * v * v * dv;
    });
    if (one < 0)
      for (double* integral : {&one, &this->u, &this->v, &uu, &uv, &vv}) *integral = -*integral;
  }

  double one = 0, u = 0, v = 0, uu = 0, uv = 0, vv = 0;
};

gp_Mat Product(const gp_XYZ& a, const gp_XYZ& b) {
  gp_Mat product;
  for (int row = 1; row <= 3; ++row)
    for (int column = 1; column <= 3; ++column)
      product(row, column) = (a.Coord(row) * b.Coord(column) + b.Coord(row) * a.Coord(column)) / 2;
  return product;
}

// The area, and the volume of the cone between the face and the location.
void AddPlanarFace(const TopoDS_Face& face, const gp_Pnt& location, GProp_GProps& surface, GProp_GProps* volume) {
  double u_min, u_max, v_min, v_max;
  BRepTools::UVBounds(face, u_min, u_max, v_min, v_max);
  const gp_Pnt2d from((u_min + u_max) / 2, (v_min + v_max) / 2);
  const PlanarIntegrals sum(face, from);
  gp_Pnt point;
  gp_Vec du, dv;
  BRep_Tool::Surface(face)->D1(from.X(), from.Y(), point, du, dv);
  const gp_XYZ start = point.XYZ() - location.XYZ(), x = du.XYZ(), y = dv.XYZ(), offset = x * sum.u + y * sum.v;
  const gp_XYZ first = start * sum.one + offset;
  const gp_Mat second = Product(start, start) * sum.one + Product(start, offset) * 2 + Product(x, x) * sum.uu +
                        Product(x, y) * (2 * sum.uv) + Product(y, y) * sum.vv;
  surface.Add(Sums(location, sum.one, first, second));
  if (!volume) return;
  const double height = start.Dot(x.Crossed(y)) * (face.Orientation() == TopAbs_REVERSED ? -1 : 1);
  volume->Add(Sums(location, height * sum.one / 3, first * (height / 4), second * (height / 5)));
}

// --- extruded faces: exactly too

// Between these a curve is smooth, and not too long.
std::vector<double> BreaksOf(Handle(Geom_Curve) curve, Interval range) {
  std::vector<double> breaks;
  if (const auto trimmed = Handle(Geom_TrimmedCurve)::DownCast(curve)) curve = trimmed->BasisCurve();
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve);
  if (spline.IsNull()) {
    constexpr int kPieces = 8;
    for (int i = 1; i < kPieces; ++i) breaks.push_back(range.min + range.Length() * i / kPieces);
    return breaks;
  }
  const double period = spline->IsPeriodic() ? spline->Period() : 0;
  const double turn = period ? std::floor((range.min - spline->FirstParameter()) / period) * period : 0;
  for (double shift = turn; spline->FirstParameter() + shift < range.max; shift += period) {
    for (int i = 1; i <= spline->NbKnots(); ++i) breaks.push_back(spline->Knot(i) + shift);
    if (!period) break;
  }
  return breaks;
}

// Along the direction, all grows with the distance alone: what remains is an integral along the profile.
void AddExtrudedFace(const TopoDS_Face& face, const gp_Pnt& location, GProp_GProps& surface, GProp_GProps* volume) {
  const auto extruded = Handle(Geom_SurfaceOfLinearExtrusion)::DownCast(BRep_Tool::Surface(face));
  const gp_XYZ direction = extruded->Direction().XYZ();
  const Domain reach = ReachOf(face);
  const Handle(Geom_Curve) profile = extruded->BasisCurve();
  struct {
    double mass = 0;
    gp_XYZ first;
    gp_Mat second = gp_Mat(0, 0, 0, 0, 0, 0, 0, 0, 0);
  } area, cone;
  AlongBorders(face, BreaksOf(profile, reach.u), [&](const gp_Pnt2d& place, const gp_Vec2d& way) {
    gp_Pnt at;
    gp_Vec along;
    profile->D1(place.X(), at, along);
    const gp_XYZ foot = at.XYZ() + direction * reach.v.min - location.XYZ(), normal = along.XYZ().Crossed(direction);
    const double v = place.Y() - reach.v.min;
    const gp_XYZ first = foot * v + direction * (v * v / 2);
    const gp_Mat second =
        Product(foot, foot) * v + Product(foot, direction) * (v * v) + Product(direction, direction) * (v * v * v / 3);
    const auto add = [&](auto& sum, double weight) {
      sum.mass += weight * v, sum.first += first * weight, sum.second += second * weight;
    };
    add(area, -way.X() * normal.Modulus()), add(cone, -way.X() * foot.Dot(normal));
  });
  const double side = face.Orientation() == TopAbs_REVERSED ? -1 : 1;
  surface.Add(Sums(location, area.mass, area.first, area.second));
  if (volume) volume->Add(Sums(location, cone.mass * side / 3, cone.first * (side / 4), cone.second * (side / 5)));
}

// --- bodies

// A point near the middle keeps the sums exact for bodies that are far from the origin.
gp_Pnt MiddleOf(const TopoDS_Shape& shape) {
  gp_XYZ sum;
  int count = 0;
  for (TopExp_Explorer vertices(shape, TopAbs_VERTEX); vertices.More(); vertices.Next(), ++count)
    sum += BRep_Tool::Pnt(TopoDS::Vertex(vertices.Current())).XYZ();
  return count > 0 ? sum / count : sum;
}

MassProperties PropertiesOf(const TopoDS_Shape& shape, double accuracy) try {
  const double error = std::pow(10, -2 - 4 * accuracy);
  const gp_Pnt middle = MiddleOf(shape);
  GProp_GProps surface(middle), volume(middle);
  MassProperties properties;
  const auto add = [&](const TopoDS_Shape& shape, bool encloses_volume) {
    if (IsBreakRequested()) throw Interrupted{};  // splines take their time
    const TopoDS_Face face = WithBorders(TopoDS::Face(shape));
    if (BRepAdaptor_Surface(face, false).GetType() == GeomAbs_Plane)
      return AddPlanarFace(face, middle, surface, encloses_volume ? &volume : nullptr);
    if (BRep_Tool::Surface(face)->IsKind(STANDARD_TYPE(Geom_SurfaceOfLinearExtrusion)))
      return AddExtrudedFace(face, middle, surface, encloses_volume ? &volume : nullptr);
    const bool is_simple = IsSimple(face);
    AddFace<BRepGProp_Sinert>(face, is_simple, error, middle, surface);
    if (encloses_volume) AddFace<BRepGProp_Vinert>(face, is_simple, error, middle, volume);
  };
  for (TopExp_Explorer shells(shape, TopAbs_SHELL); shells.More(); shells.Next()) {
    const bool is_closed = BRep_Tool::IsClosed(shells.Current());
    properties.closed |= is_closed;
    for (TopExp_Explorer faces(shells.Current(), TopAbs_FACE); faces.More(); faces.Next())
      add(faces.Current(), is_closed);
  }
  for (TopExp_Explorer faces(shape, TopAbs_FACE, TopAbs_SHELL); faces.More(); faces.Next()) add(faces.Current(), false);
  properties.surface = FromOcct(surface);
  if (properties.closed) properties.volume = FromOcct(volume);
  MakePositive(properties.volume);
  if (!std::isfinite(properties.surface.mass) || !std::isfinite(properties.volume.mass))
    throw GeometryError("A body without end can't be measured");
  return properties;
} catch (const Standard_Failure& failure) {
  throw GeometryError(failure.GetMessageString());
}

// --- meshes

// Sums up triangles, or tetrahedra between them and one point.
class MeshSum {
 public:
  explicit MeshSum(double second_divisor) : second_divisor_(second_divisor) {}

  // The corners as seen from the reference point; a tetrahedron has its fourth corner there.
  void Add(double mass, Vec3 a, Vec3 b, Vec3 c, double corners) {
    const Vec3 sum = a + b + c;
    mass_ += mass;
    first_ += sum * (mass / corners);
    for (Vec3 p : {sum, a, b, c}) AddSquare(second_, p, mass / second_divisor_);
  }

  Moments Finish(Vec3 reference) const {
    if (mass_ == 0) return {};
    Moments moments{mass_, first_ * (1 / mass_), second_};
    AddSquare(moments.second, moments.center, -mass_);
    moments.center += reference;
    return moments;
  }

 private:
  double second_divisor_;
  double mass_ = 0;
  Vec3 first_;
  SecondMoments second_{};
};

}  // namespace

Moments& Moments::operator+=(const Moments& other) {
  const double total = mass + other.mass;
  if (total == 0) return *this;
  const Vec3 common = center * (mass / total) + other.center * (other.mass / total);
  for (int i = 0; i < 6; ++i) second[i] += other.second[i];
  AddSquare(second, center - common, mass);
  AddSquare(second, other.center - common, other.mass);
  mass = total, center = common;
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
  MeshSum surface(12), volume(20);
  const auto corner = [&](const Triangle& triangle, int i) {
    return placement.TransformPoint(mesh.Point(triangle.corners[i].point)) - reference;
  };
  for (const TessellationFace& face : mesh.faces) {
    ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
      const Vec3 a = corner(triangle, 0), b = corner(triangle, 1), c = corner(triangle, 2);
      surface.Add(Length(Cross(b - a, c - a)) / 2, a, b, c, 3);
      volume.Add(Dot(a, Cross(b, c)) / 6, a, b, c, 4);
    });
  }
  MassProperties properties{surface.Finish(reference), volume.Finish(reference), true};
  MakePositive(properties.volume);
  return properties;
}

}  // namespace kvn::kernel
