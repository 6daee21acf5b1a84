/*
 * Turns the curve and surface nodes of a transmit file into Open CASCADE geometry, with lengths
 * multiplied by metre_. Surface and Curve look in their caches, mark the node as open with a
 * Visit, dispatch on its type and keep the result together with the factors for the file's
 * parameters. Simple shapes and splines are converted directly; intersections and curves on
 * surfaces are evaluated at places and fitted. Contacts and fillets have caches too, and lambdas
 * hold references into them, so entries must not be removed while the geometry is in use.
 * Intersection leaves its TruePlace in exactly_, where FilletOf looks after reading the spine.
 */
#include "kernel/formats/parasolid/geometry.h"

#include <GeomConvert.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Standard_Failure.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Ax3.hxx>

#include "kernel/bodies/body_maker.h"
#include "kernel/formats/parasolid/traced.h"

namespace kvn::kernel::parasolid {
namespace {

// Each use multiplies it by metre_, since the geometry is in units by then: with 1000 units to the
// metre the tolerance is 5e-5.
constexpr double kFit = 5e-8;  // of curves and surfaces that aren't known exactly, in metres

// Lets NaN, infinity and anything beyond 1e12 either way end the reading of this node, before it
// can spread into poles or axes. The bound applies to the number as it is in the file, before it
// is scaled.
double Checked(double value) {
  if (!std::isfinite(value) || std::abs(value) > 1e12) throw Unreadable{"number that isn't set"};
  return value;
}

gp_XYZ Checked(const gp_XYZ& triple) {
  for (int k = 1; k <= 3; ++k) Checked(triple.Coord(k));
  return triple;
}

// gp_Dir brings the vector to length one, so the file's needn't be exactly that long.
gp_Dir DirectionOf(const Node& node, FieldName field) { return gp_Dir(Checked(node.Triple(field))); }

// Some files have more room for them than they need.
Knots KnotsOf(const Node& values, const Node& multiplicities, int count) {
  Knots knots;
  // The count comes from another node than the array and is held against its real length. A count
  // below 2, also a negative one, is turned away before the cast to size_t.
  if (count < 2 || static_cast<size_t>(count) > values.Count("knots")) throw Unreadable{"knots"};
  for (int i = 0; i < count; ++i) {
    knots.values.push_back(Checked(values.Number("knots", i)));
    knots.multiplicities.push_back(multiplicities.Whole("mult", i));
  }
  return knots;
}

// The weights are empty for a spline that isn't rational; otherwise there is one for each point,
// in the same order.
struct Poles {
  std::vector<gp_Pnt> points;
  std::vector<double> weights;
};
// Those with weights are multiplied by them. Curves in the parameters of a surface have one coordinate less.
Poles PolesOf(const Node& vertices, size_t count, int dimension, bool is_rational, double scale) {
  // The flag counts as 1: dimension 4 with weights leaves three coordinates, dimension 3 with
  // weights leaves two. After the check below, dimension lies between 2 and 4, so the product with
  // count can't be negative.
  const int coordinates = dimension - is_rational;
  if (coordinates < 2 || coordinates > 3 || count * dimension > vertices.Count("vertices")) throw Unreadable{"poles"};
  Poles poles;
  for (size_t i = 0; i < count; ++i) {
    const auto at = [&](int k) { return Checked(vertices.Number("vertices", i * dimension + k)); };
    const double weight = is_rational ? at(coordinates) : 1;
    // It is divided by next, so zero must not get through.
    if (!(weight > 0)) throw Unreadable{"weight"};
    // Takes the weight out and the scale in at once. Stored values 4, 6, 0 with weight 2 and scale
    // 1000 have the factor 500 and give the pole (2000, 3000, 0).
    const double factor = scale / weight;
    poles.points.emplace_back(at(0) * factor, at(1) * factor, coordinates > 2 ? at(2) * factor : 0);
    if (is_rational) poles.weights.push_back(weight);
  }
  return poles;
}

// Splines may have knots and poles on both sides of the part that counts.
void CutToRange(const Handle(Geom_BSplineCurve)& curve) {
  // Where both end knots are repeated more often than the degree, as four times for a cubic, the
  // spline already begins and ends at its outer poles and nothing is cut. Otherwise Segment drops
  // what lies outside the valid range.
  if (curve->Multiplicity(1) > curve->Degree() && curve->Multiplicity(curve->NbKnots()) > curve->Degree()) return;
  curve->Segment(curve->FirstParameter(), curve->LastParameter());
}

}  // namespace

// What is being read, until it is.
class TransmittedGeometry::Visit {
 public:
  // Marks a node as open for as long as this object lives, so that a node reached again from
  // within its own reading throws instead of recursing for ever. If the constructor throws, the
  // destructor doesn't run, and the mark set by the outer visit stays.
  Visit(TransmittedGeometry& geometry, const Node& node) : geometry_(geometry), index_(node.index()) {
    constexpr size_t kDeepest = 40;
    if (!node) throw Unreadable{"missing curve or surface"};
    // The depth is tested before the insertion, so a node turned away for depth leaves no mark
    // behind.
    if (geometry.open_.size() >= kDeepest || !geometry.open_.insert(index_).second)
      throw Unreadable{"endless geometry"};
  }
  ~Visit() { geometry_.open_.erase(index_); }
  Visit(const Visit&) = delete;

 private:
  TransmittedGeometry& geometry_;
  const uint32_t index_;
};

gp_XYZ TransmittedGeometry::Position(const Node& node, FieldName field, size_t i) const {
  return Checked(node.Triple(field, i)) * metre_;
}

// --- surfaces

const TransmittedSurface& TransmittedGeometry::Surface(const Node& node) {
  // What is already made is returned before a Visit begins, so many nodes may share one surface.
  // The reference stays good while the map grows, as unordered_map doesn't move its elements;
  // OnSurface relies on that.
  const auto known = surfaces_.find(node.index());
  if (known != surfaces_.end()) return known->second;
  const Visit visit(*this, node);
  TransmittedSurface surface = ReadSurface(node);
  // Stored once the reading has succeeded; after a throw there is no entry, and a later call tries
  // again.
  return surfaces_[node.index()] = std::move(surface);
}

// A fillet's surface depends on the border given, so it isn't put into surfaces_; what is costly
// to share, the Fillet itself, is kept by FilletOf.
TransmittedSurface TransmittedGeometry::Surface(const Node& node, const std::vector<gp_XYZ>& border) {
  if (node.type() != NodeType::BlendedEdge) return Surface(node);
  const Visit visit(*this, node);
  return Blend(node, border);
}

TransmittedSurface TransmittedGeometry::ReadSurface(const Node& node) {
  const auto frame = [&](FieldName origin, FieldName axis) {
    return gp_Ax3(Position(node, origin), DirectionOf(node, axis), DirectionOf(node, "x_axis"));
  };
  const auto length = [&](FieldName field) { return Checked(node.Number(field)) * metre_; };
  switch (node.type()) {
    case NodeType::Plane:
      // Both parameters of a plane are lengths and scale with metre_. On a cylinder u is an angle
      // and keeps the factor 1, while v is a length.
      return {new Geom_Plane(frame("pvec", "normal")), false, metre_, metre_};
    case NodeType::Cylinder:
      return {new Geom_CylindricalSurface(frame("pvec", "axis"), length("radius")), false, 1, metre_};
    case NodeType::Cone: {  // it widens along its axis
      // Geom_ConicalSurface measures v along the slant, hence the division by the cosine: at a
      // half angle of 60 degrees the cosine is 0.5, and one metre of the file's v becomes two
      // along the slant.
      const double sine = Checked(node.Number("sin_half_angle")), cosine = Checked(node.Number("cos_half_angle"));
      return {new Geom_ConicalSurface(frame("pvec", "axis"), std::atan2(sine, cosine), length("radius")), false, 1,
              metre_ / cosine};
    }
    case NodeType::Sphere:
      return {new Geom_SphericalSurface(frame("centre", "axis"), length("radius"))};
    case NodeType::Torus:
      return Torus(node);
    case NodeType::SplineSurface:
      return Spline(node.To("nurbs"));
    case NodeType::OffsetSurface:
      return Offset(node);
    case NodeType::SweptSurface: {
      const TransmittedCurve& section = Curve(node.To("section"));
      return {new Geom_SurfaceOfLinearExtrusion(Periodic(section.curve), DirectionOf(node, "sweep")), false,
              section.parameter, metre_};
    }
    case NodeType::SpunSurface:
      return Spun(node);
    case NodeType::BlendedEdge:
      return Blend(node, {});
    default:
      throw Unreadable{"surface of kind " + std::to_string(static_cast<int>(node.type()))};
  }
}

// Those that meet themselves count only where they are farther out, or, with a negative radius, within.
TransmittedSurface TransmittedGeometry::Torus(const Node& node) const {
  // A major radius above the minor one gives a plain torus. Otherwise an arc is turned about the
  // axis, which keeps the parameters of a torus: u is the turn and v the angle on the circle.
  const gp_Ax3 axes(Position(node, "centre"), DirectionOf(node, "axis"), DirectionOf(node, "x_axis"));
  const double major = Checked(node.Number("major_radius")) * metre_;
  const double minor = Checked(node.Number("minor_radius")) * metre_;
  if (major > minor) return {new Geom_ToroidalSurface(axes, major, minor)};
  if (!(std::abs(major) <= minor)) throw Unreadable{"torus without surface"};
  const gp_Pnt centre = axes.Location().XYZ() + axes.XDirection().XYZ() * major;
  // At angle v the circle is major + minor * cos(v) away from the axis, which is zero at this
  // angle. With radii 1 and 2 the arc runs to 120 degrees on both sides, the outer part; with -1
  // and 2 to 60 degrees, the inner one.
  const double end = std::acos(-major / minor);
  const Handle(Geom_Curve) circle =
      new Geom_Circle(gp_Ax2(centre, axes.YDirection().Reversed(), axes.XDirection()), minor);
  return {new Geom_SurfaceOfRevolution(new Geom_TrimmedCurve(circle, -end, end), axes.Axis())};
}

TransmittedSurface TransmittedGeometry::Spline(const Node& node) const {
  const int columns = node.Whole("n_u_vertices"), rows = node.Whole("n_v_vertices");
  const bool is_rational = node.Whole("rational");
  if (columns < 2 || rows < 2) throw Unreadable{"poles of a surface"};
  // The cast comes before the multiplication, so the product is formed in size_t and not in int.
  // Only poles are scaled; knots stay as they are, and so the parameter factors remain 1.
  const Poles poles = PolesOf(node.To("bspline_vertices"), static_cast<size_t>(columns) * rows,
                              node.Whole("vertex_dim"), is_rational, metre_);
  const Knots u = KnotsOf(node.To("u_knots"), node.To("u_knot_mult"), node.Whole("n_u_knots"));
  const Knots v = KnotsOf(node.To("v_knots"), node.To("v_knot_mult"), node.Whole("n_v_knots"));
  const Handle(Geom_Surface) surface = MakeSurface({node.Whole("u_degree"), node.Whole("v_degree")}, poles.points,
                                                   poles.weights, static_cast<size_t>(columns), u, v);
  return {surface};
}

TransmittedSurface TransmittedGeometry::Offset(const Node& node) {
  // A copy, so the cached base stays as it is while its flip, factors and swap carry over to the
  // offset.
  TransmittedSurface surface = Surface(node.To("surface"));
  const double distance = Checked(node.Number("offset")) * metre_;
  // The distance counts along the file's normal, turned by the node's sense. A base that isn't
  // flipped under a positive node goes forward; if just one of these two is otherwise it goes
  // back, and if both are, forward again.
  const bool goes_back = surface.is_flipped == node.IsPositive();
  surface.surface = new Geom_OffsetSurface(surface.surface, goes_back ? -distance : distance);
  return surface;
}

TransmittedSurface TransmittedGeometry::Spun(const Node& node) {
  const TransmittedCurve& profile = Curve(node.To("profile"));
  const gp_Ax1 axis(Position(node, "base"), DirectionOf(node, "axis"));
  // Taken without Checked: limits that are equal, in falling order or NaN fail the comparison
  // below, and the profile stays whole.
  const double start = node.Number("start_param") * profile.parameter,
               end = node.Number("end_param") * profile.parameter;
  Handle(Geom_Curve) curve = Periodic(profile.curve);
  // Beyond the places where it meets the axis it would come round again.
  if (start < end) curve = new Geom_TrimmedCurve(curve, start, end);
  // The file has u along the profile and v as the turn, while Geom_SurfaceOfRevolution has them
  // the other way round, hence the swap. The factors belong to the file's u and v and are applied
  // before it.
  return {new Geom_SurfaceOfRevolution(curve, axis), true, profile.parameter, 1, true};
}

Fillet& TransmittedGeometry::FilletOf(const Node& blend) {
  // The slot is made empty at first. If something below throws it stays null, and the next call
  // starts over.
  std::unique_ptr<Fillet>& fillet = fillets_[blend.index()];
  if (fillet) return *fillet;
  if (blend.type() != NodeType::BlendedEdge) throw Unreadable{"fillet expected"};
  const double radius = std::max(std::abs(blend.Number("range")), std::abs(blend.Number("range", 1))) * metre_;
  // The spine has to be read before exactly_ is searched, because reading an intersection is what
  // puts its entry there. Other spines have none and pass an empty TruePlace.
  const Handle(Geom_Curve) spine = Curve(blend.To("spine")).curve;
  Contact &first = ContactWith(blend.To("surface")), &second = ContactWith(blend.To("surface", 1));
  const auto exactly = exactly_.find(blend.To("spine").index());
  return *(fillets_[blend.index()] = std::make_unique<Fillet>(
               spine, exactly == exactly_.end() ? TruePlace() : exactly->second, first, second, Checked(radius)));
}

// Its v begins at the second support, or at the first where the spine runs backwards.
TransmittedSurface TransmittedGeometry::Blend(const Node& node, const std::vector<gp_XYZ>& border) {
  return {FilletOf(node).Surface(border, kFit * metre_), node.To("spine").IsPositive()};
}

// Offsets and fillets become contacts built on another contact or on the spine, without a surface
// being made or fitted for them. Other kinds wrap the surface itself.
Contact& TransmittedGeometry::ContactWith(const Node& surface) {
  const auto known = contacts_.find(surface.index());
  if (known != contacts_.end()) return *known->second;
  std::unique_ptr<Contact> contact;
  if (surface.type() == NodeType::OffsetSurface) {
    const Visit visit(*this, surface);
    const double distance = Checked(surface.Number("offset")) * metre_;
    // The sign follows from this node's sense alone, unlike in Offset: whether the base is flipped
    // is already told to its SurfaceContact.
    contact = std::make_unique<OffsetContact>(ContactWith(surface.To("surface")),
                                              surface.IsPositive() ? distance : -distance);
  } else if (surface.type() == NodeType::BlendedEdge) {
    const Visit visit(*this, surface);
    const Node spine = surface.To("spine");
    const double radius = std::max(std::abs(surface.Number("range")), std::abs(surface.Number("range", 1))) * metre_;
    contact = std::make_unique<PipeContact>(Curve(spine).curve, Checked(radius), !spine.IsPositive());
  } else {
    // No Visit here, since Surface opens one for the same node and a second would throw as endless
    // geometry.
    const TransmittedSurface& made = Surface(surface);
    contact = std::make_unique<SurfaceContact>(made.surface, made.is_flipped);
  }
  return *(contacts_[surface.index()] = std::move(contact));
}

// --- curves

const TransmittedCurve& TransmittedGeometry::Curve(const Node& node) {
  const auto known = curves_.find(node.index());
  if (known != curves_.end()) return known->second;
  const Visit visit(*this, node);
  TransmittedCurve curve = ReadCurve(node);
  // Trimmed has already set the direction from its two parameters; for the rest it is the node's
  // sense.
  if (!curve.is_trimmed) curve.is_reversed = !node.IsPositive();
  return curves_[node.index()] = std::move(curve);
}

TransmittedCurve TransmittedGeometry::ReadCurve(const Node& node) {
  const auto length = [&](FieldName field) { return Checked(node.Number(field)) * metre_; };
  const auto axes = [&] {
    return gp_Ax2(Position(node, "centre"), DirectionOf(node, "normal"), DirectionOf(node, "x_axis"));
  };
  switch (node.type()) {
    case NodeType::Line:
      return {new Geom_Line(Position(node, "pvec"), DirectionOf(node, "direction")), metre_};
    case NodeType::Circle:
      return {new Geom_Circle(axes(), length("radius"))};
    case NodeType::Ellipse:
      return {new Geom_Ellipse(axes(), length("major_radius"), length("minor_radius"))};
    case NodeType::SplineCurve:
      return {SplineCurve(node.To("nurbs"), false)};
    case NodeType::Intersection:
      return Intersection(node);
    case NodeType::TrimmedCurve:
      return Trimmed(node);
    case NodeType::SurfaceCurve:
      return OnSurface(node);
    case NodeType::Polyline:
      return Polyline(node.To("data"));
    default:
      throw Unreadable{"curve of kind " + std::to_string(static_cast<int>(node.type()))};
  }
}

Handle(Geom_BSplineCurve) TransmittedGeometry::SplineCurve(const Node& node, bool is_flat) const {
  const int count = node.Whole("n_vertices");
  if (count < 2) throw Unreadable{"poles of a curve"};
  // A flat curve has its poles in the parameters of a surface, which aren't lengths, so metre_
  // must not touch them.
  const Poles poles = PolesOf(node.To("bspline_vertices"), count, node.Whole("vertex_dim"), node.Whole("rational"),
                              is_flat ? 1 : metre_);
  const Handle(Geom_BSplineCurve) curve =
      MakeCurve(node.Whole("degree"), poles.points, poles.weights,
                KnotsOf(node.To("knots"), node.To("knot_mult"), node.Whole("n_knots")));
  // Cut first, because whether the curve is closed is judged by the ends that remain. Flat ones
  // are never made periodic: OnSurface walks their knots from the first to the last.
  CutToRange(curve);
  if (node.Whole("periodic") && !is_flat && curve->IsClosed()) curve->SetPeriodic();
  return curve;
}

TransmittedCurve TransmittedGeometry::Polyline(const Node& node) const {
  const Node points = node.To("pvec");
  std::vector<gp_Pnt> corners;
  const size_t count = points.Count("values");
  for (size_t i = 0; i < count; ++i) corners.emplace_back(Position(points, "values", i));
  // A closed polyline gets its first corner again at the end, so four corners give five points.
  // With two it would merely run back over itself.
  if (node.Whole("closed") && count > 2) corners.push_back(corners.front());
  return {MakePolyline(corners)};
}

// The file has points of it, with its parameter at each; where exactly it runs in between, the surfaces tell.
TransmittedCurve TransmittedGeometry::Intersection(const Node& node) {
  const Node chart = node.To("chart");
  const size_t count = chart.Count("hvec");
  std::vector<gp_XYZ> points;
  for (size_t i = 0; i < count; ++i) {
    const gp_XYZ point = Position(chart, "hvec", i);
    // Points within a nanometre of the one kept before are dropped, as they give no direction
    // between them.
    if (points.empty() || (point - points.back()).Modulus() > 1e-9 * metre_) points.push_back(point);
  }
  const size_t n = points.size();
  if (n < 2) throw Unreadable{"intersection without points"};

  // How a place near the curve gets onto it.
  TruePlace onto;
  try {
    const Node surfaces[] = {node.To("surface"), node.To("surface", 1)};
    // If one of the two is a blend bound, the curve is the border of that fillet and the other
    // surface isn't asked. The value is the index of the bound, or -1 for two ordinary surfaces.
    const int bound = surfaces[0].type() == NodeType::BlendBound   ? 0
                      : surfaces[1].type() == NodeType::BlendBound ? 1
                                                                   : -1;
    if (bound >= 0) {
      Fillet& fillet = FilletOf(surfaces[bound].To("blend"));
      const gp_XYZ& middle = points[n / 2];
      // The fillet touches two supports, and the file's bound isn't consulted for which: the one
      // whose touching line runs nearer to the middle point is taken, the second if they are
      // equal.
      const auto gap = [&](int support) { return (fillet.TouchedNear(support, middle) - middle).Modulus(); };
      const int support = gap(0) < gap(1) ? 0 : 1;
      onto = [&fillet, support](const CurvePlace& guess) { return fillet.BorderNear(support, guess); };
    } else {
      Contact &a = ContactWith(surfaces[0]), &b = ContactWith(surfaces[1]);
      // Contacts are shared through contacts_ with other curves and fillets on the same surfaces,
      // so both are restarted before this curve is followed.
      a.Restart(), b.Restart();
      // It outlives this call inside exactly_. The references stay good because the contacts are
      // owned by pointers in contacts_.
      onto = [&a, &b](const CurvePlace& guess) {
        const std::optional<Meeting> meeting = MeetingNear(a, b, guess.point, guess.speed);
        if (!meeting) throw Unreadable{"surfaces that only touch"};
        // The direction comes from the surfaces and the magnitude from the guess, so that the
        // curve keeps the pace of its parameter.
        return CurvePlace{guess.parameter, meeting->point, meeting->tangent * guess.speed.Modulus()};
      };
    }
  } catch (const Unreadable&) {
    // Without usable surfaces the curve goes smoothly through the file's points. No entry is left
    // in exactly_, so a fillet along it gets an empty TruePlace.
    return {FitCurve(points), metre_};
  } catch (const Standard_Failure&) {
    return {FitCurve(points), metre_};
  }
  // A base that isn't finite counts as 0, and a rate that is NaN or not above zero as 1.
  const double base = chart.Number("base_parameter"), rate = chart.Number("base_scale");
  TracedCurve traced(points, onto, std::isfinite(base) ? base * metre_ : 0, rate > 0 ? rate : 1);
  for (const bool is_first : {true, false}) {
    const Node limit = is_first ? node.To("start") : node.To("end");
    if (limit.Letter("type") == 'T') traced.AddEnd(Position(limit, "hvec"), is_first);
  }
  // This stores a copy, so the ends have to be added before it.
  exactly_[node.index()] = traced;
  return {Periodic(traced.Spline(kFit * metre_)), metre_};
}

TransmittedCurve TransmittedGeometry::Trimmed(const Node& node) {
  TransmittedCurve curve = Curve(node.To("basis_curve"));
  // The points know better than the parameters where the curve isn't the same as that of the file.
  const auto place = [&](FieldName parameter, FieldName point) {
    const double period = curve.curve->IsPeriodic() ? curve.curve->Period() : 0;
    double at = Checked(node.Number(parameter)) * curve.parameter;
    // A periodic curve may be trimmed across its seam, so its parameters are left to run past the
    // period.
    if (period == 0) at = std::clamp(at, curve.curve->FirstParameter(), curve.curve->LastParameter());
    const gp_Pnt end = Position(node, point), near = curve.curve->Value(at);
    if (near.Distance(end) < 1e-6 * metre_) return at;
    const double foot = FootOn(curve.curve, end);
    // The foot replaces the parameter only if it at least halves the distance to the file's point;
    // otherwise the parameter stands.
    if (curve.curve->Value(foot).Distance(end) > 0.5 * near.Distance(end)) return at;
    // Brings the foot to the turn the parameter was in: with period 6.283, parameter 6.5 and foot
    // 0.2, one turn is added and gives 6.483.
    return period > 0 ? foot + period * std::round((at - foot) / period) : foot;
  };
  double first = place("parm_1", "point_1"), last = place("parm_2", "point_2");
  // Decided by the file's own parameters, before the swap: from 5 to 2 is the stretch from 2 to 5
  // with edges running against it.
  curve.is_trimmed = true, curve.is_reversed = node.Number("parm_2") < node.Number("parm_1");
  if (curve.is_reversed) std::swap(first, last);
  if (!(last > first)) throw Unreadable{"trimmed curve without length"};
  curve.first = first, curve.last = last;
  return curve;
}

TransmittedCurve TransmittedGeometry::OnSurface(const Node& node) {
  const Handle(Geom_BSplineCurve) flat = SplineCurve(node.To("b_curve").To("nurbs"), true);
  const Node on = node.To("surface");
  std::function<CurvePlace(double t, int span)> at;
  const auto flat_at = [flat](double t, int span) {
    gp_Pnt point;
    gp_Vec speed;
    // Evaluates with the polynomial of the given span, so at a knot with a corner the speed is
    // that of the chosen side.
    flat->LocalD1(t, span, span + 1, point, speed);
    return std::pair(point, speed);
  };
  if (on.type() == NodeType::BlendedEdge) {
    Fillet& fillet = FilletOf(on);
    const bool is_positive = on.To("spine").IsPositive();
    const auto place = [&fillet, is_positive, along = Curve(on.To("spine")).parameter](const gp_XYZ& uv) {
      // The fillet counts v the other way where the spine is positive: 0.25 in the file is 0.75
      // there.
      return fillet.At(uv.X() * along, is_positive ? 1 - uv.Y() : uv.Y());
    };
    at = [flat_at, place](double t, int span) {
      constexpr double kStep = 1e-5;
      const auto [uv, speed] = flat_at(t, span);
      // The fillet gives points but no derivatives, so the speed is taken from two places a small
      // step before and behind along the flat curve's tangent.
      const gp_XYZ step = speed.XYZ() * kStep, point = place(uv.XYZ());
      return CurvePlace{t, point, (place(uv.XYZ() + step) - place(uv.XYZ() - step)) / (2 * kStep)};
    };
  } else {
    const TransmittedSurface& surface = Surface(on);
    at = [flat_at, &surface](double t, int span) {
      auto [uv, speed] = flat_at(t, span);
      // Scaled first and swapped after, for the speed as well; then the chain rule below gives the
      // speed in space.
      uv.SetCoord(uv.X() * surface.u, uv.Y() * surface.v, 0);
      speed.SetCoord(speed.X() * surface.u, speed.Y() * surface.v, 0);
      if (surface.swaps) uv.SetCoord(uv.Y(), uv.X(), 0), speed.SetCoord(speed.Y(), speed.X(), 0);
      gp_Pnt point;
      gp_Vec u, v;
      surface.surface->D1(uv.X(), uv.Y(), point, u, v);
      return CurvePlace{t, point.XYZ(), u.XYZ() * speed.X() + v.XYZ() * speed.Y()};
    };
  }
  // It may have corners at its knots.
  std::vector<Handle(Geom_BSplineCurve)> parts;
  // A part ends at the last knot or at one repeated at least as often as the degree. For a cubic
  // with multiplicities 4, 1, 3, 4 the parts run from knot 1 to 3 and from 3 to 4.
  for (int first = 1, last = 2; last <= flat->NbKnots(); ++last) {
    if (last < flat->NbKnots() && flat->Multiplicity(last) < flat->Degree()) continue;
    std::vector<CurvePlace> places;
    // The last knot is evaluated from the span before it, so that its speed belongs to this part
    // and not to the next.
    for (int i = first; i <= last; ++i) places.push_back(at(flat->Knot(i), std::min(i, last - 1)));
    // Halfway along whole turns of a coil, it is where a straight line would be.
    if (last == first + 1)
      places.insert(places.begin() + 1, at(std::lerp(flat->Knot(first), flat->Knot(last), 0.382), first));
    const auto exactly = [&](const CurvePlace& guess) {
      // The search stays within this part, so a parameter at its end doesn't take the span beyond
      // the corner.
      int span = first;
      while (span + 1 < last && flat->Knot(span + 1) <= guess.parameter) ++span;
      return at(guess.parameter, span);
    };
    parts.push_back(FitCurve(std::move(places), exactly, kFit * metre_));
    first = last;
  }
  // The parameter is still that of the flat curve, whose knots weren't scaled, so the factor stays
  // 1.
  return {Periodic(Chained(parts))};
}

}  // namespace kvn::kernel::parasolid
