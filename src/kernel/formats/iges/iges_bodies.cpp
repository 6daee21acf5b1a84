#include "kernel/formats/iges/iges_bodies.h"
#include "base/report.h"
#include "kernel/occt/out_of_memory.h"

#include <Adaptor3d_CurveOnSurface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepTools.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRep_Tool.hxx>
#include <Geom2dAdaptor_Curve.hxx>
#include <GeomAPI.hxx>
#include <GeomAdaptor_Surface.hxx>
#include <GeomFill.hxx>
#include <GeomLib.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Hyperbola.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Parabola.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <Standard_Failure.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Pln.hxx>
#include <set>

namespace kvn::kernel {
namespace {

constexpr size_t kMostParts = 100000;  // of a boundary: curves of curves multiply

bool IsCurve(int type) {
  static const std::set<int> types = {100, 102, 104, 106, 110, 112, 126};
  return types.count(type);
}

bool IsSurface(int type) {
  static const std::set<int> types = {108, 114, 118, 120, 122, 128, 140, 190, 192, 194, 196, 198};
  return types.count(type);
}

bool IsBody(int type) { return type == 186 || type == 514 || type == 144 || type == 143; }

bool IsDrawn(int type) { return IsBody(type) || IsCurve(type) || IsSurface(type) || type == 116; }

}  // namespace

// Ends cycles and endless nesting.
class IgesBodies::Visit {
 public:
  Visit(IgesBodies& bodies, int entity) : bodies_(bodies), entity_(entity) {
    constexpr int kDeepest = 40;
    if (entity <= 0) throw Unreadable{"missing entity"};
    if (bodies.open_[entity]) throw Unreadable{"entity contains itself"};
    if (bodies.depth_ >= kDeepest) throw Unreadable{"nested too deep"};
    if (entity != bodies.body_) bodies.used_[entity] = 1;
    bodies.open_[entity] = 1, ++bodies.depth_;
  }
  ~Visit() { bodies_.open_[entity_] = 0, --bodies_.depth_; }
  Visit(const Visit&) = delete;

 private:
  IgesBodies& bodies_;
  const int entity_;
};

IgesBodies::IgesBodies(const IgesText& text, double unit, double unstated)
    : text_(text),
      unit_(text.Unit().value_or(unstated) / unit),
      is_body_(text.Count()),
      stands_free_(text.Count()),
      open_(text.Count()),
      used_(text.Count()) {
  std::vector<char> in_subfigure(text.Count());
  for (int i = 1; i < text.Count(); ++i)
    if (text.At(i).type == 308)
      for (int part : PartsOf(i)) in_subfigure[part] = 1;
  for (int i = 1; i < text.Count(); ++i) {
    // Some files say of every shell that it depends on a solid.
    const int type = text.At(i).type;
    stands_free_[i] = !in_subfigure[i] && (IsBody(type) || !text.At(i).dependent);
    is_body_[i] = IsDrawn(type) && (stands_free_[i] || in_subfigure[i]);
  }
}

std::vector<int> IgesBodies::Bodies() const {
  std::vector<int> bodies;
  for (int i = 1; i < text_.Count(); ++i)
    if (is_body_[i]) bodies.push_back(i);
  const auto rank = [&](int body) {
    const int type = text_.At(body).type;
    return type == 186 ? 0 : IsBody(type) ? 1 : IsSurface(type) ? 2 : IsCurve(type) ? 3 : 4;
  };
  std::ranges::stable_sort(bodies, {}, rank);
  return bodies;
}

// --- subfigures

std::vector<int> IgesBodies::PartsOf(int subfigure) const try {
  IgesValues values = text_.Values(subfigure);
  values.Pass(2);  // depth and name
  std::vector<int> parts;
  for (int n = values.Count(); n > 0; --n)
    if (const int part = Reference(values)) parts.push_back(part);
  return parts;
} catch (const Unreadable&) {
  return {};
}

void IgesBodies::AddInstances(int entity, const gp_Trsf& place, std::vector<Instance>& instances) {
  constexpr int kMost = 1000000;  // subfigures of subfigures multiply
  if (++instance_steps_ > kMost) throw Unreadable{"too many instances"};
  const IgesText::Entity& e = text_.At(entity);
  if (e.type != 408) {
    if (IsDrawn(e.type)) instances.push_back({entity, place});
    return;
  }
  const Visit visit(*this, entity);
  IgesValues values = text_.Values(entity);
  const int subfigure = Reference(values);
  const gp_XYZ offset = Triple(values) * unit_;
  const double scale = values.AtEnd() ? 1 : values.Number();
  if (!subfigure || text_.At(subfigure).type != 308) throw Unreadable{"subfigure expected"};
  gp_Trsf own = OwnMatrix(entity), scaled, moved;
  own.SetTranslationPart(gp_Vec(own.TranslationPart() * unit_));
  if (scale > 0 && scale != 1) scaled.SetScale(gp_Pnt(0, 0, 0), scale);
  moved.SetTranslation(gp_Vec(offset));
  for (int part : PartsOf(subfigure)) AddInstances(part, place * own * moved * scaled, instances);
}

std::vector<IgesBodies::Instance> IgesBodies::Instances() {
  std::vector<Instance> instances;
  instance_steps_ = 0;
  for (int i = 1; i < text_.Count(); ++i) try {
      if (stands_free_[i]) AddInstances(i, {}, instances);
    } catch (const Unreadable&) {
    }
  return instances;
}

// --- places

gp_XYZ IgesBodies::Triple(IgesValues& values) {
  const double x = values.Number(), y = values.Number(), z = values.Number();
  return {x, y, z};
}

gp_Trsf IgesBodies::Matrix(int entity) {
  gp_Trsf matrix;
  if (!entity) return matrix;
  const Visit visit(*this, entity);
  if (text_.At(entity).type != 124) throw Unreadable{"matrix expected"};
  IgesValues values = text_.Values(entity);
  double m[12];
  for (double& value : m) value = values.Number();
  matrix.SetValues(m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8], m[9], m[10], m[11]);
  return OwnMatrix(entity) * matrix;
}

template <class Geometry>
Handle(Geometry) IgesBodies::Placed(int entity, const Handle(Geometry)& geometry) {
  if (geometry.IsNull()) throw Unreadable{"empty geometry"};
  const gp_Trsf matrix = OwnMatrix(entity);
  return matrix.Form() == gp_Identity ? geometry : Handle(Geometry)::DownCast(geometry->Transformed(matrix));
}

template <class Geometry>
Handle(Geometry) IgesBodies::InMillimetres(const Handle(Geometry)& geometry) const {
  if (unit_ == 1) return geometry;
  gp_Trsf scale;
  scale.SetScale(gp_Pnt(0, 0, 0), unit_);
  return Handle(Geometry)::DownCast(geometry->Transformed(scale));
}

gp_Pnt IgesBodies::Point(int entity) {
  if (!entity || text_.At(entity).type != 116) throw Unreadable{"point expected"};
  IgesValues values = text_.Values(entity);
  return gp_Pnt(Triple(values)).Transformed(OwnMatrix(entity));
}

gp_Dir IgesBodies::Direction(int entity) {
  if (!entity || text_.At(entity).type != 123) throw Unreadable{"direction expected"};
  IgesValues values = text_.Values(entity);
  return gp_Dir(Triple(values)).Transformed(OwnMatrix(entity));
}

gp_Ax3 IgesBodies::Placement(int location, int axis, int reference) {
  const gp_Pnt origin = Point(location);
  const gp_Dir z = axis ? Direction(axis) : gp_Dir(0, 0, 1);
  if (!reference) return {origin, z};
  const gp_Dir x = Direction(reference);
  return x.IsParallel(z, 1e-9) ? gp_Ax3(origin, z) : gp_Ax3(origin, z, x);
}

// --- curves

Handle(Geom_Curve) IgesBodies::Curve(int entity) {
  const Visit visit(*this, entity);
  Handle(Geom_Curve)& curve = curves_[entity];
  if (curve.IsNull()) curve = Placed(entity, ReadCurve(entity));
  return curve;
}

Handle(Geom_Curve) IgesBodies::ReadCurve(int entity) {
  IgesValues values = text_.Values(entity);
  switch (text_.At(entity).type) {
    case 100:
      return Arc(values);
    case 102: {
      std::vector<Handle(Geom_Curve)> parts;
      for (int n = values.Count(); n > 0; --n) parts.push_back(Curve(Reference(values)));
      return Join(parts, 0.01);
    }
    case 104:
      return ConicArc(values);
    case 106:
      return Points(entity, values);
    case 110: {
      const gp_XYZ from = Triple(values), to = Triple(values);
      const double length = (to - from).Modulus();
      if (length < Precision::Confusion()) throw Unreadable{"line without length"};
      return new Geom_TrimmedCurve(new Geom_Line(from, to - from), 0, length);
    }
    case 112:
      return SplineCurve(values);
    case 126:
      return BSplineCurve(values);
  }
  throw Unreadable{"curve: " + std::to_string(text_.At(entity).type)};
}

Handle(Geom_Curve) IgesBodies::Arc(IgesValues& values) {
  const double z = values.Number(), x = values.Number(), y = values.Number();
  const double x1 = values.Number() - x, y1 = values.Number() - y, x2 = values.Number() - x, y2 = values.Number() - y;
  const double first = std::atan2(y1, x1);
  double last = std::atan2(y2, x2);
  if (last <= first + 1e-9) last += 2 * M_PI;
  const Handle(Geom_Circle) circle = new Geom_Circle(gp_Ax2({x, y, z}, gp_Dir(0, 0, 1)), std::hypot(x1, y1));
  if (last - first > 2 * M_PI - 1e-9) return new Geom_TrimmedCurve(circle, first, first + 2 * M_PI);
  return new Geom_TrimmedCurve(circle, first, last);
}

// A x2 + B xy + C y2 + D x + E y + F = 0, turned into its main axes.
Handle(Geom_Curve) IgesBodies::ConicArc(IgesValues& values) {
  double f[6];
  for (double& value : f) value = values.Number();
  const double z = values.Number(), x1 = values.Number(), y1 = values.Number(), x2 = values.Number(),
               y2 = values.Number();
  const double determinant = f[0] * f[2] - f[1] * f[1] / 4;
  const double size = std::max({std::abs(f[0]), std::abs(f[1]), std::abs(f[2])});
  if (!(size > 0) || std::abs(determinant) < 1e-12 * size * size) throw Unreadable{"parabola"};
  const double cx = (f[1] * f[4] / 2 - f[2] * f[3]) / (2 * determinant);
  const double cy = (f[1] * f[3] / 2 - f[0] * f[4]) / (2 * determinant);
  const double rest = f[5] + (f[3] * cx + f[4] * cy) / 2, turn = std::atan2(f[1], f[0] - f[2]) / 2;
  const double c = std::cos(turn), s = std::sin(turn);
  const double a = f[0] * c * c + f[1] * c * s + f[2] * s * s, b = f[0] * s * s - f[1] * c * s + f[2] * c * c;
  const double rx2 = -rest / a, ry2 = -rest / b;  // squares of the radii, one negative for a hyperbola
  gp_Dir along(c, s, 0);
  double major = rx2, minor = ry2;
  if (determinant > 0 ? rx2 < ry2 : rx2 < 0) along = gp_Dir(-s, c, 0), std::swap(major, minor);
  if (!(major > 0)) throw Unreadable{"conic without points"};
  const gp_Ax2 place({cx, cy, z}, gp_Dir(0, 0, 1), along);
  Handle(Geom_Curve) conic;
  if (determinant > 0) conic = new Geom_Ellipse(place, std::sqrt(major), std::sqrt(minor));
  else conic = new Geom_Hyperbola(place, std::sqrt(major), std::sqrt(-minor));
  const double first = FootOn(conic, {x1, y1, z});
  double last = FootOn(conic, {x2, y2, z});
  if (determinant > 0 && last <= first + 1e-9) last += 2 * M_PI;
  if (last < first) return new Geom_TrimmedCurve(conic->Reversed(), -first, -last);
  return new Geom_TrimmedCurve(conic, first, last);
}

Handle(Geom_Curve) IgesBodies::Points(int entity, IgesValues& values) {
  const int kind = values.Whole(), count = values.Count();
  const double height = kind == 1 ? values.Number() : 0;
  std::vector<gp_Pnt> points;
  for (int i = 0; i < count; ++i) {
    const double x = values.Number(), y = values.Number();
    points.push_back({x, y, kind == 1 ? height : values.Number()});
    if (kind == 3) values.Pass(3);
  }
  const int form = text_.At(entity).form;
  if (form == 63 && !points.empty()) points.push_back(points.front());
  if (form != 63 && (form < 11 || form > 13)) throw Unreadable{"points without line"};
  return MakePolyline(points);
}

// The corners of a cubic in the form of Bezier, from its coefficients over a range.
static void ToBezier(const gp_XYZ (&c)[4], double range, gp_XYZ (&poles)[4]) {
  const gp_XYZ b = c[1] * range, q = c[2] * range * range, d = c[3] * range * range * range;
  poles[0] = c[0], poles[1] = c[0] + b / 3, poles[2] = c[0] + b * (2. / 3) + q / 3, poles[3] = c[0] + b + q + d;
}

static Knots PieceKnots(const std::vector<double>& breaks) {
  Knots knots;
  knots.values = breaks;
  knots.multiplicities.assign(breaks.size(), 3);
  knots.multiplicities.front() = knots.multiplicities.back() = 4;
  return knots;
}

Handle(Geom_Curve) IgesBodies::SplineCurve(IgesValues& values) {
  values.Pass(3);
  const int pieces = values.Count();
  std::vector<double> breaks;
  for (int i = 0; i <= pieces; ++i) breaks.push_back(values.Number());
  std::vector<gp_Pnt> all;
  for (int i = 0; i < pieces; ++i) {
    gp_XYZ c[4], poles[4];
    for (int k = 1; k <= 3; ++k)
      for (gp_XYZ& power : c) power.SetCoord(k, values.Number());
    ToBezier(c, breaks[i + 1] - breaks[i], poles);
    for (int p = i ? 1 : 0; p < 4; ++p) all.push_back(poles[p]);
  }
  if (pieces < 1) throw Unreadable{"spline without pieces"};
  return MakeCurve(3, all, {}, PieceKnots(breaks));
}

Handle(Geom_Curve) IgesBodies::BSplineCurve(IgesValues& values) {
  const int last = values.Count(), degree = values.Count(25);
  values.Pass(2);
  const bool polynomial = values.Whole() == 1;
  values.Pass(1);
  std::vector<double> knots, weights;
  for (int i = 0; i < last + degree + 2; ++i) knots.push_back(values.Needed());
  for (int i = 0; i <= last; ++i) weights.push_back(values.Needed());
  std::vector<gp_Pnt> poles;
  for (int i = 0; i <= last; ++i) poles.push_back(Triple(values));
  const Handle(Geom_BSplineCurve) curve =
      MakeCurve(degree, poles, polynomial ? std::vector<double>() : weights, KnotsFrom(knots));
  const double from = std::max(values.Number(), curve->FirstParameter());
  const double to = std::min(values.Number(), curve->LastParameter());
  const double tiny = 1e-9 * (curve->LastParameter() - curve->FirstParameter());
  const bool whole = from < curve->FirstParameter() + tiny && to > curve->LastParameter() - tiny;
  // Few algorithms can do with splines that don't begin and end in their poles.
  const bool has_ends = curve->Multiplicity(1) > degree && curve->Multiplicity(curve->NbKnots()) > degree;
  if (!(whole && has_ends) && to > from + tiny) curve->Segment(from, to);
  return Handle(Geom_Curve)(curve);
}

// --- surfaces

Handle(Geom_Surface) IgesBodies::Surface(int entity) {
  const Visit visit(*this, entity);
  return Placed(entity, ReadSurface(entity));
}

Handle(Geom_Surface) IgesBodies::ReadSurface(int entity) {
  IgesValues values = text_.Values(entity);
  const int type = text_.At(entity).type;
  switch (type) {
    case 108: {
      const gp_XYZ normal = Triple(values);
      const double distance = values.Number(), square = normal.SquareModulus();
      if (!(square > 1e-30)) throw Unreadable{"plane without normal"};
      return new Geom_Plane(normal * (distance / square), normal);
    }
    case 114:
      return SplineSurface(values);
    case 118: {
      const Handle(Geom_Curve) first = Curve(Reference(values)), second = Curve(Reference(values));
      return GeomFill::Surface(first, values.Whole() == 1 ? second->Reversed() : second);
    }
    case 120:
      return Revolution(values);
    case 122: {
      const Handle(Geom_Curve) curve = Periodic(Curve(Reference(values)));
      const gp_Vec way(curve->Value(curve->FirstParameter()), gp_Pnt(Triple(values)));
      return new Geom_RectangularTrimmedSurface(new Geom_SurfaceOfLinearExtrusion(curve, way), 0., way.Magnitude(),
                                                false);
    }
    case 128:
      return BSplineSurface(values);
    case 140:
      return Offset(values);
    case 190:
    case 192:
    case 194:
    case 196:
    case 198:
      return Analytic(entity, values);
  }
  throw Unreadable{"surface: " + std::to_string(type)};
}

Handle(Geom_Surface) IgesBodies::Revolution(IgesValues& values) {
  const Handle(Geom_Curve) axis = Curve(Reference(values)), curve = Periodic(Curve(Reference(values)));
  const double from = values.Number(), to = values.Number();
  gp_Pnt origin;
  gp_Vec along;
  axis->D1(axis->FirstParameter(), origin, along);
  // IGES has the angle as second parameter: an axis the other way makes up for it.
  const Handle(Geom_SurfaceOfRevolution) whole = new Geom_SurfaceOfRevolution(curve, gp_Ax1(origin, -along));
  if (to - from > 2 * M_PI - 1e-6 || to <= from) return Handle(Geom_Surface)(whole);
  return new Geom_RectangularTrimmedSurface(whole, -to, -from, true);
}

Handle(Geom_Surface) IgesBodies::Offset(IgesValues& values) {
  const gp_XYZ side = Triple(values);
  const double distance = values.Number();
  const Handle(Geom_Surface) basis = Surface(Reference(values));
  double u1, u2, v1, v2;
  basis->Bounds(u1, u2, v1, v2);
  gp_Pnt at;
  gp_Vec u, v;
  basis->D1((u1 + u2) / 2, (v1 + v2) / 2, at, u, v);
  return new Geom_OffsetSurface(basis, u.Crossed(v).XYZ().Dot(side) < 0 ? -distance : distance);
}

Handle(Geom_Surface) IgesBodies::Analytic(int entity, IgesValues& values) {
  const int type = text_.At(entity).type;
  const bool directed = text_.At(entity).form == 1;
  const int location = Reference(values);
  if (type == 196) {
    const double radius = values.Number();
    const int axis = directed ? Reference(values) : 0;
    return new Geom_SphericalSurface(Placement(location, axis, directed ? Reference(values) : 0), radius);
  }
  const int axis = Reference(values);
  double sizes[2] = {0, 0};
  for (int i = 0; i < (type == 190 ? 0 : type == 192 ? 1 : 2); ++i) sizes[i] = values.Number();
  const gp_Ax3 place = Placement(location, axis, directed ? Reference(values) : 0);
  if (type == 190) return new Geom_Plane(place);
  if (type == 192) return new Geom_CylindricalSurface(place, sizes[0]);
  if (type == 194) return new Geom_ConicalSurface(place, sizes[1] * M_PI / 180, sizes[0]);
  return new Geom_ToroidalSurface(place, sizes[0], sizes[1]);
}

// Patches of bicubic polynomials, each with 16 coefficients for x, y and z; the last row and column hold nothing new.
Handle(Geom_Surface) IgesBodies::SplineSurface(IgesValues& values) {
  values.Pass(2);
  const int rows = values.Count(10000), columns = values.Count(10000);
  if (rows < 1 || columns < 1) throw Unreadable{"spline without patches"};
  values.Expect(size_t(rows) * (columns + 1) * 48);
  std::vector<double> u, v;
  for (int i = 0; i <= rows; ++i) u.push_back(values.Number());
  for (int i = 0; i <= columns; ++i) v.push_back(values.Number());
  const size_t width = 3 * columns + 1;
  std::vector<gp_Pnt> poles((3 * rows + 1) * width);
  for (int i = 0; i < rows; ++i)
    for (int j = 0; j <= columns; ++j) {
      gp_XYZ powers[4][4], rows_of[4][4];  // [v][u]
      for (int k = 1; k <= 3; ++k)
        for (auto& power : powers)
          for (gp_XYZ& coefficient : power) coefficient.SetCoord(k, values.Number());
      if (j == columns) continue;
      for (int b = 0; b < 4; ++b) ToBezier(powers[b], u[i + 1] - u[i], rows_of[b]);
      for (int a = 0; a < 4; ++a) {
        const gp_XYZ across[4] = {rows_of[0][a], rows_of[1][a], rows_of[2][a], rows_of[3][a]};
        gp_XYZ corner[4];
        ToBezier(across, v[j + 1] - v[j], corner);
        for (int b = 0; b < 4; ++b) poles[(3 * i + a) * width + 3 * j + b] = corner[b];
      }
    }
  return MakeSurface({3, 3}, poles, {}, 3 * rows + 1, PieceKnots(u), PieceKnots(v));
}

Handle(Geom_Surface) IgesBodies::BSplineSurface(IgesValues& values) {
  const int last[2] = {values.Count(), values.Count()}, degree[2] = {values.Count(25), values.Count(25)};
  values.Pass(2);
  const bool polynomial = values.Whole() == 1;
  values.Pass(2);
  const size_t rows = last[0] + 1, columns = last[1] + 1;
  values.Expect(rows * columns * 4);
  std::vector<double> knots[2];
  for (int k = 0; k < 2; ++k)
    for (int i = 0; i < last[k] + degree[k] + 2; ++i) knots[k].push_back(values.Needed());
  std::vector<double> weights(rows * columns);
  std::vector<gp_Pnt> poles(rows * columns);
  for (size_t j = 0; j < columns; ++j)
    for (size_t i = 0; i < rows; ++i) weights[i * columns + j] = values.Needed();
  for (size_t j = 0; j < columns; ++j)
    for (size_t i = 0; i < rows; ++i) poles[i * columns + j] = Triple(values);
  if (polynomial) weights.clear();
  return MakeSurface(degree, poles, weights, rows, KnotsFrom(knots[0]), KnotsFrom(knots[1]));
}

// --- trimmed surfaces

// The single curves of a boundary, however deep they nest.
void IgesBodies::AddParts(int curve, std::vector<Handle(Geom_Curve)>& parts) {
  const Visit visit(*this, curve);
  if (parts.size() > kMostParts) throw Unreadable{"endless boundary"};
  if (text_.At(curve).type != 102) {
    parts.push_back(InMillimetres(Placed(curve, ReadCurve(curve))));
    return;
  }
  const size_t first = parts.size();
  IgesValues values = text_.Values(curve);
  for (int n = values.Count(); n > 0; --n) AddParts(Reference(values), parts);
  const gp_Trsf matrix = OwnMatrix(curve);
  if (matrix.Form() != gp_Identity)
    for (size_t i = first; i < parts.size(); ++i)
      parts[i] = Handle(Geom_Curve)::DownCast(parts[i]->Transformed(matrix));
}

// A seam stands in a boundary twice, as two curves: the earlier one, or the curve itself if it is none.
static size_t SeamPartner(const std::vector<Handle(Geom_Curve)>& parts, size_t i) {
  constexpr double kSame = 1e-4;
  const auto at = [&](size_t part, double share) {
    const Handle(Geom_Curve)& c = parts[part];
    return c->Value(c->FirstParameter() + share * (c->LastParameter() - c->FirstParameter()));
  };
  if (at(i, 0).Distance(at(i, 1)) < kSame) return i;
  for (size_t j = 0; j < i; ++j) {
    if (at(i, 0.5).Distance(at(j, 0.5)) > kSame) continue;
    const bool same = at(i, 0).Distance(at(j, 0)) < kSame && at(i, 1).Distance(at(j, 1)) < kSame;
    if (same || (at(i, 0).Distance(at(j, 1)) < kSame && at(i, 1).Distance(at(j, 0)) < kSame)) return j;
  }
  return i;
}

// Turns each curve so that it follows the last one; neighbours share a vertex, and both uses of a seam the same two.
struct OpenBoundary : Unreadable {};

RawLoop IgesBodies::LoopOf(std::vector<Handle(Geom_Curve)> parts) {
  constexpr double kWidestGap = 0.1;
  constexpr double kClearly = 1e-5;  // a closed curve keeps its direction, however its ends are rounded
  const auto start = [](const Handle(Geom_Curve)& c) { return c->Value(c->FirstParameter()); };
  const auto end = [](const Handle(Geom_Curve)& c) { return c->Value(c->LastParameter()); };
  parts.erase(std::remove_if(parts.begin(), parts.end(),
                             [&](const Handle(Geom_Curve)& c) {  // a pole
                               const gp_Pnt middle = c->Value((c->FirstParameter() + c->LastParameter()) / 2);
                               return start(c).Distance(end(c)) < 1e-6 && start(c).Distance(middle) < 1e-6;
                             }),
              parts.end());
  if (parts.empty()) throw Unreadable{"boundary without length"};
  std::vector<char> forward(parts.size(), 1);
  gp_Pnt at = end(parts[0]);
  if (parts.size() > 1) {
    const auto off = [&](const gp_Pnt& p) { return std::min(p.Distance(start(parts[1])), p.Distance(end(parts[1]))); };
    if (off(start(parts[0])) < off(at) - kClearly) forward[0] = 0, at = start(parts[0]);
  }
  const gp_Pnt first = forward[0] ? start(parts[0]) : end(parts[0]);
  std::vector<TopoDS_Vertex> vertices{MakeVertex(first)};
  for (size_t i = 1; i < parts.size(); ++i) {
    forward[i] = at.Distance(start(parts[i])) <= at.Distance(end(parts[i])) + kClearly;
    const gp_Pnt next = forward[i] ? start(parts[i]) : end(parts[i]);
    if (at.Distance(next) > kWidestGap) throw OpenBoundary{{"gap in a boundary"}};
    vertices.push_back(MakeVertex((at.XYZ() + next.XYZ()) / 2));
    at = forward[i] ? end(parts[i]) : start(parts[i]);
  }
  if (at.Distance(first) > kWidestGap) throw OpenBoundary{{"open boundary"}};
  const auto after = [&](size_t i) { return (i + 1) % parts.size(); };
  std::vector<size_t> seams;
  for (size_t i = 0; i < parts.size(); ++i) {
    const size_t seam = seams.emplace_back(SeamPartner(parts, i));
    if (seam < i) vertices[i] = vertices[after(seam)], vertices[after(i)] = vertices[seam];
  }
  RawLoop loop;
  std::vector<TopoDS_Edge> edges;
  for (size_t i = 0; i < parts.size(); ++i) {
    const size_t seam = seams[i];
    TopoDS_Vertex from = vertices[i], to = vertices[after(i)];
    if (!forward[i]) std::swap(from, to);
    edges.push_back(seam < i ? edges[seam] : MakeWholeEdge(parts[i], from, to));
    const bool along = seam < i ? !forward[seam] : forward[i];
    loop.edges.push_back(TopoDS::Edge(edges[i].Oriented(along ? TopAbs_FORWARD : TopAbs_REVERSED)));
  }
  return loop;
}

// Of the two ways in which a file may give a boundary the one in space is the better one.
RawLoop IgesBodies::CurveOnSurface(int entity, const Handle(Geom_Surface)& surface) {
  if (!entity || text_.At(entity).type != 142) throw Unreadable{"curve on a surface expected"};
  IgesValues values = text_.Values(entity);
  values.Pass(2);
  const int flat = Reference(values), curve = Reference(values);
  std::vector<Handle(Geom_Curve)> parts;
  if (curve) try {
      AddParts(curve, parts);
      return LoopOf(parts);
    } catch (const Unreadable&) {
      if (!flat) throw;
      parts.clear();
    }
  if (!flat || surface->DynamicType() != STANDARD_TYPE(Geom_BSplineSurface))
    throw Unreadable{"boundary in surface parameters only"};
  AddFlatParts(flat, surface, parts);
  return LoopOf(parts);
}

// Curves in the parameters of a surface, brought into space.
void IgesBodies::AddFlatParts(int curve, const Handle(Geom_Surface)& surface, std::vector<Handle(Geom_Curve)>& parts) {
  const Visit visit(*this, curve);
  if (parts.size() > kMostParts) throw Unreadable{"endless boundary"};
  if (text_.At(curve).type == 102) {
    IgesValues values = text_.Values(curve);
    for (int n = values.Count(); n > 0; --n) AddFlatParts(Reference(values), surface, parts);
    return;
  }
  constexpr double kFit = 1e-5;
  const Handle(Geom2d_Curve) flat = GeomAPI::To2d(Placed(curve, ReadCurve(curve)), gp_Pln());
  const Handle(Geom2dAdaptor_Curve) way = new Geom2dAdaptor_Curve(flat);
  Adaptor3d_CurveOnSurface on_surface(way, new GeomAdaptor_Surface(surface));
  Handle(Geom_Curve) in_space;
  double worst = 0, average = 0;
  GeomLib::BuildCurve3d(kFit, on_surface, way->FirstParameter(), way->LastParameter(), in_space, worst, average);
  if (in_space.IsNull()) throw Unreadable{"boundary that leaves its surface"};
  parts.push_back(in_space);
}

// How far curves in the parameters of a surface reach.
void IgesBodies::Reach(int curve, double (&low)[2], double (&high)[2]) {
  const Visit visit(*this, curve);
  if (text_.At(curve).type == 102) {
    IgesValues values = text_.Values(curve);
    for (int n = values.Count(); n > 0; --n) Reach(Reference(values), low, high);
    return;
  }
  constexpr int kPieces = 8;
  const Handle(Geom_Curve) flat = Placed(curve, ReadCurve(curve));
  for (int i = 0; i <= kPieces; ++i) {
    const double first = flat->FirstParameter(), last = flat->LastParameter();
    const gp_Pnt at = flat->Value(first + (last - first) * i / kPieces);
    for (int k = 0; k < 2; ++k)
      low[k] = std::min(low[k], at.Coord(k + 1)), high[k] = std::max(high[k], at.Coord(k + 1));
  }
}

// On surfaces that close, borders in space leave open how far round the face goes. Its curves in their parameters tell,
// or else where the surface ends.
FreeLoops IgesBodies::WidthOf(const Handle(Geom_Surface)& surface, int boundary) {
  FreeLoops loops;
  const auto trimmed = Handle(Geom_RectangularTrimmedSurface)::DownCast(surface);
  const Handle(Geom_Surface) whole = trimmed.IsNull() ? surface : trimmed->BasisSurface();
  const bool is_turned = whole->IsKind(STANDARD_TYPE(Geom_SurfaceOfRevolution));  // the file has its angle second
  if (!is_turned && !whole->IsUPeriodic() && !whole->IsVPeriodic()) return loops;
  double low[2] = {1e300, 1e300}, high[2] = {-1e300, -1e300};
  if (!trimmed.IsNull()) surface->Bounds(low[0], high[0], low[1], high[1]);
  IgesValues values = text_.Values(boundary);
  values.Pass(2);
  if (const int flat = Reference(values)) try {
      double from[2] = {1e300, 1e300}, to[2] = {-1e300, -1e300};
      Reach(flat, from, to);
      for (int k = 0; k < 2; ++k) low[k] = from[is_turned ? 1 - k : k], high[k] = to[is_turned ? 1 - k : k];
    } catch (const Unreadable&) {
    }
  for (int k = 0; k < 2; ++k) loops.width[k] = std::max(high[k] - low[k], 0.);
  return loops;
}

bool HasEnds(const Handle(Geom_Surface)& surface) {
  double ends[4];
  surface->Bounds(ends[0], ends[1], ends[2], ends[3]);
  return std::ranges::none_of(ends, [](double end) { return Precision::IsInfinite(end); });
}

// Round all of a surface, along its seam where it has one.
RawLoop IgesBodies::BorderOf(const Handle(Geom_Surface)& surface) {
  BRepBuilderAPI_MakeFace maker(surface, Precision::Confusion());
  if (!maker.IsDone()) throw Unreadable{"endless surface"};
  const TopoDS_Face face = maker;
  RawLoop loop;
  for (BRepTools_WireExplorer edge(BRepTools::OuterWire(face), face); edge.More(); edge.Next())
    if (!BRep_Tool::Degenerated(edge.Current())) loop.edges.push_back(edge.Current());
  return loop;
}

TopoDS_Shape IgesBodies::TrimmedSurface(int entity) {
  IgesValues values = text_.Values(entity);
  const Handle(Geom_Surface) surface = InMillimetres(Surface(Reference(values)));
  const bool trimmed = values.Whole() != 0;
  const int holes = values.Count();
  const int outer = Reference(values);
  std::vector<RawLoop> loops;
  loops_.emplace();
  if (trimmed) try {
      loops.push_back(CurveOnSurface(outer, surface)), loops_ = WidthOf(surface, outer);
    } catch (const OpenBoundary&) {  // others take the limits of the surface then
      if (!HasEnds(surface)) throw;
      Report(Severity::Warning, "A boundary isn't closed: its face reaches as far as the surface");
    }
  if (holes && loops.empty()) loops.push_back(BorderOf(surface));
  for (int i = 0; i < holes; ++i) loops.push_back(CurveOnSurface(Reference(values), surface));
  return MakeFace(surface, loops);
}

TopoDS_Shape IgesBodies::BoundedSurface(int entity) {
  IgesValues values = text_.Values(entity);
  values.Pass(1);
  const Handle(Geom_Surface) surface = InMillimetres(Surface(Reference(values)));
  std::vector<RawLoop> loops;
  loops_.emplace();
  for (int n = values.Count(); n > 0; --n) {
    const int boundary = Reference(values);
    if (!boundary || text_.At(boundary).type != 141) throw Unreadable{"boundary expected"};
    IgesValues parts = text_.Values(boundary);
    parts.Pass(3);
    std::vector<Handle(Geom_Curve)> curves;
    for (int m = parts.Count(); m > 0; --m) {
      AddParts(Reference(parts), curves);
      parts.Pass(1);
      parts.Pass(parts.Count());
    }
    loops.push_back(LoopOf(curves));
  }
  return MakeFace(surface, loops);
}

// --- solids

TopoDS_Vertex IgesBodies::Vertex(int list, int index) {
  TopoDS_Vertex& vertex = vertices_[static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(index)];
  if (!vertex.IsNull()) return vertex;
  if (!list || text_.At(list).type != 502) throw Unreadable{"vertices expected"};
  IgesValues values = text_.Values(list);
  const int count = values.Count();
  if (index < 1 || index > count) throw Unreadable{"missing vertex"};
  const gp_Trsf matrix = OwnMatrix(list);
  for (int i = 1; i <= count; ++i) {  // all at once: lists are long
    TopoDS_Vertex& other = vertices_[static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(i)];
    const gp_XYZ at = gp_Pnt(Triple(values)).Transformed(matrix).XYZ() * unit_;
    if (other.IsNull()) other = MakeVertex(at);
  }
  return vertices_[static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(index)];
}

TopoDS_Edge IgesBodies::Edge(int list, int index) {
  const auto key = [&](int i) { return static_cast<int64_t>(list) << 32 | static_cast<uint32_t>(i); };
  if (const auto known = edges_.find(key(index)); known != edges_.end()) return known->second;
  if (!list || text_.At(list).type != 504) throw Unreadable{"edges expected"};
  IgesValues values = text_.Values(list);
  const int count = values.Count();
  if (index < 1 || index > count) throw Unreadable{"missing edge"};
  for (int i = 1; i <= count; ++i) {
    const int curve = Reference(values), from_list = Reference(values), from = values.Whole();
    const int to_list = Reference(values), to = values.Whole();
    if (edges_.count(key(i))) continue;
    edges_[key(i)] = MakeEdge(InMillimetres(Curve(curve)), Vertex(from_list, from), Vertex(to_list, to));
  }
  return edges_[key(index)];
}

TopoDS_Face IgesBodies::Face(int entity) {
  if (const auto known = faces_.find(entity); known != faces_.end()) return TopoDS::Face(known->second);
  const Visit visit(*this, entity);
  if (text_.At(entity).type != 510) throw Unreadable{"face expected"};
  IgesValues values = text_.Values(entity);
  const Handle(Geom_Surface) surface = InMillimetres(Surface(Reference(values)));
  const int count = values.Count();
  values.Pass(1);
  std::vector<RawLoop> loops(count);
  for (RawLoop& loop : loops) {
    const int list = Reference(values);
    if (!list || text_.At(list).type != 508) throw Unreadable{"loop expected"};
    IgesValues uses = text_.Values(list);
    for (int n = uses.Count(); n > 0; --n) {
      const bool point = uses.Whole() == 1;
      const int from = Reference(uses), index = uses.Whole();
      const bool forward = uses.Whole() != 0;
      for (int curves = uses.Count(); curves > 0; --curves) uses.Pass(2);
      if (point) loop.only = Vertex(from, index);  // a pole, found again later
      else loop.edges.push_back(TopoDS::Edge(Edge(from, index).Oriented(forward ? TopAbs_FORWARD : TopAbs_REVERSED)));
    }
  }
  const TopoDS_Face face = MakeFace(surface, loops);
  faces_[entity] = face;
  return face;
}

TopoDS_Shape IgesBodies::Shell(int entity) {
  const Visit visit(*this, entity);
  if (text_.At(entity).type != 514) throw Unreadable{"shell expected"};
  BRep_Builder builder;
  TopoDS_Shell shell;
  builder.MakeShell(shell);
  IgesValues values = text_.Values(entity);
  const int lost_before = lost_;
  for (int n = values.Count(); n > 0; --n) {
    const int face = Reference(values);
    const bool forward = values.Whole() != 0;
    try {
      builder.Add(shell, Face(face).Oriented(forward ? TopAbs_FORWARD : TopAbs_REVERSED));
    } catch (const Unreadable&) {
      ++lost_;
    } catch (const Standard_Failure& failure) {
      ThrowIfOutOfMemory(failure);
      ++lost_;
    }
  }
  if (shell.NbChildren() == 0) throw Unreadable{"shell without faces"};
  shell.Closed(text_.At(entity).form != 2 && lost_ == lost_before);
  return shell;
}

TopoDS_Shape IgesBodies::Solid(int entity) {
  BRep_Builder builder;
  TopoDS_Solid solid;
  builder.MakeSolid(solid);
  IgesValues values = text_.Values(entity);
  const auto add = [&] {
    const TopoDS_Shape shell = Shell(Reference(values));
    builder.Add(solid, shell.Oriented(values.Whole() ? TopAbs_FORWARD : TopAbs_REVERSED));
  };
  add();
  for (int n = values.Count(); n > 0; --n) add();
  return solid;
}

TopoDS_Shape IgesBodies::Body(int entity) {
  const int type = text_.At(entity).type;
  body_ = entity, lost_ = 0, loops_.reset();
  switch (type) {
    case 186:
      return Solid(entity);
    case 514:
      return Shell(entity);
    case 144:
      return TrimmedSurface(entity);
    case 143:
      return BoundedSurface(entity);
    case 116:
      return MakeVertex(Point(entity).XYZ() * unit_);
  }
  if (IsCurve(type)) return MakeWholeEdge(InMillimetres(Curve(entity)));
  return MakeFace(InMillimetres(Surface(entity)), {});
}

TopLoc_Location IgesBodies::Place(int entity) {
  const int type = text_.At(entity).type;
  if (type != 186 && type != 514 && type != 144 && type != 143) return {};  // done with the geometry
  gp_Trsf matrix = OwnMatrix(entity);
  if (matrix.Form() == gp_Identity) return {};
  matrix.SetTranslationPart(gp_Vec(matrix.TranslationPart() * unit_));
  return matrix;
}

}  // namespace kvn::kernel
