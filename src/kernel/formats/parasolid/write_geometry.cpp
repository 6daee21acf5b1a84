/*
 * Turns OCCT curves and surfaces into nodes of the format, and returns with each node the map from
 * the OCCT parameters to those of the node. AddCurve and AddSurface take off trims, try the shapes
 * that the format has by name, and fall back to splines. Trim and AddCurveOn build on what these
 * returned, so a map has to travel with its node. Add collects nodes in chains and Depend notes
 * what refers to what. Only Finish links these, fills in the owners left open and enters the heads
 * of the chains in the body, so it has to come last.
 */
#include "kernel/formats/parasolid/write_geometry.h"

#include <Geom2dConvert.hxx>
#include <Geom2d_BSplineCurve.hxx>
#include <Geom2d_TrimmedCurve.hxx>
#include <GeomConvert.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <Precision.hxx>
#include <algorithm>
#include <numbers>

#include "kernel/bodies/smooth_pieces.h"
#include "kernel/geometry/occt_surface.h"

namespace kvn::kernel::parasolid {
namespace {

using std::numbers::pi;

// Null where the object is of another type, so that the result can serve as the condition of an if
// or a while.
template <class T, class Base>
Handle(T) As(const Handle(Base)& object) {
  return Handle(T)::DownCast(object);
}

// Multiplicities are integers in OCCT, but nodes keep their numbers as doubles.
template <class Array>
std::vector<double> NumbersOf(const Array& array) {
  return {array.begin(), array.end()};
}

// Knots and how often each counts. A periodic spline meets itself again, so that the knots go on at both ends.
struct KnotNodes {
  KnotNodes(std::vector<double> knots, std::vector<double> multiplicities, bool is_periodic)
      : knots(std::move(knots)), multiplicities(std::move(multiplicities)) {
    if (!is_periodic) return;
    // The arguments have the same names and are moved from by now, so the members are reached
    // through this.
    std::vector<double>& k = this->knots;
    // The step before the first knot is the last step of the period, and the step after the last
    // knot is the first one: 0, 1, 3 becomes -2, 0, 1, 3, 4.
    const double before = k.front() - (k.back() - k[k.size() - 2]), after = k.back() + (k[1] - k.front());
    k.insert(k.begin(), before), k.push_back(after);
    std::vector<double>& m = this->multiplicities;
    // Each end gives one of its counts to the new knot beside it, so that the sum still fits the
    // number of poles: for degree 3, 4, 1, 4 becomes 1, 3, 1, 3, 1, which is nine both times.
    m.front() -= 1, m.back() -= 1;
    m.insert(m.begin(), 1), m.push_back(1);
  }
  std::vector<double> knots, multiplicities;
};

// The cylinder or cone that a line makes around an axis, in the same parameters: the format wants these by their names.
// Null for anything else.
Handle(Geom_Surface) TurnedLine(const Geom_SurfaceOfRevolution& surface) {
  Handle(Geom_Curve) profile = surface.BasisCurve();
  while (const auto trimmed = As<Geom_TrimmedCurve>(profile)) profile = trimmed->BasisCurve();
  const auto line = As<Geom_Line>(profile);
  if (line.IsNull()) return {};
  constexpr double kStraight = 1e-9, kFlat = 1e-3;
  const gp_XYZ axis = surface.Axis().Direction().XYZ(), along = line->Lin().Direction().XYZ();
  const gp_XYZ start = line->Lin().Location().XYZ(), base = surface.Axis().Location().XYZ();
  // The point of the axis that is level with the origin of the line. With the surface placed
  // there, v = 0 falls on that origin and v stays the parameter of the line.
  const gp_XYZ foot = base + axis * (start - base).Dot(axis);
  const double radius = (start - foot).Modulus(), rise = along.Dot(axis);
  // A line with its origin on the axis gives no direction out from it, and one nearly square to
  // the axis makes a disc or almost one. Neither is turned into a named surface here.
  if (radius < Precision::Confusion() || std::abs(rise) < kFlat) return {};
  const gp_XYZ out = (start - foot) / radius;
  // A line that passes the axis askew makes a hyperboloid. For a cylinder or cone it has to lie in
  // one plane with the axis, so no part of its direction may point around it.
  if (std::abs(along.Dot(axis.Crossed(out))) > kStraight) return {};
  // v has to grow along the line, so the axis is turned where the line runs against it. That alone
  // would make u run backwards; reversing y makes up for it and leaves left-handed axes, which
  // AddElementary accounts for.
  gp_Ax3 place(foot, rise < 0 ? axis.Reversed() : axis, out);
  if (rise < 0) place.YReverse();
  const double slope = along.Dot(out);
  if (std::abs(slope) < kStraight) return new Geom_CylindricalSurface(place, radius);
  // A line from (5, 0, 0) along (.6, 0, .8) around z has radius 5 and slope .6. At v = 10 the cone
  // has radius 5 + 10 * .6 = 11, just where the line is.
  return new Geom_ConicalSurface(place, std::asin(slope), radius);
}

// Borders may reach a little beyond what they lie on; it can't be cut to more than there is.
Interval Clipped(Interval wanted, Interval defined) {
  return {std::max(wanted.min, defined.min), std::min(wanted.max, defined.max)};
}

// Whether the first and last poles are its ends.
bool IsClamped(const TColStd_Array1OfInteger& multiplicities, int degree) {
  // For degree 3, both end knots have to count 4 times.
  return multiplicities.First() > degree && multiplicities.Last() > degree;
}

// The slack lets a part that differs from the whole by rounding still count as all of it. Lengths
// are compared, not places.
bool Covers(Interval part, Interval whole) { return part.Length() >= whole.Length() * (1 - 1e-7); }

}  // namespace

// --- chains

uint32_t WrittenGeometry::Add(NodeType type, std::initializer_list<WrittenNodes::Field> fields,
                              std::vector<uint32_t>& chain) {
  return chain.emplace_back(nodes_.Add(type, fields));
}

// One node for each reference. They are gathered under the geometry referred to, and Finish closes
// them to a ring.
void WrittenGeometry::Depend(uint32_t owner, uint32_t shared) {
  owners_[shared].push_back(nodes_.Add(NodeType::GeometricOwner, {{"owner", owner}, {"shared_geometry", shared}}));
}

void WrittenGeometry::Finish() {
  for (const auto* chain : {&surfaces_, &curves_, &points_})
    for (size_t i = 0; i < chain->size(); ++i) {
      const uint32_t node = (*chain)[i];
      // The first has no previous and the last no next; these fields keep the value they were
      // added with.
      if (i > 0) nodes_.Set(node, {"previous", (*chain)[i - 1]});
      if (i + 1 < chain->size()) nodes_.Set(node, {"next", (*chain)[i + 1]});
      // WrittenNodes::Identify passes over nodes whose owner is 0, so it has to run after this.
      if (nodes_.Get(node, "owner") == 0) nodes_.Set(node, {"owner", body_});
    }
  const auto first = [](const std::vector<uint32_t>& chain) { return chain.empty() ? 0 : chain.front(); };
  nodes_.Set(body_, {"boundary_surface", first(surfaces_)});
  nodes_.Set(body_, {"boundary_curve", first(curves_)});
  nodes_.Set(body_, {"boundary_point", first(points_)});
  // A ring has at least one entry, as only Depend makes them. With three, the last leads back to
  // the first; a single one is its own next and previous.
  for (const auto& [shared, ring] : owners_) {
    nodes_.Set(shared, {"geometric_owner", ring.front()});
    for (size_t i = 0; i < ring.size(); ++i) {
      const uint32_t next = ring[(i + 1) % ring.size()];
      nodes_.Set(ring[i], {"next", next});
      nodes_.Set(next, {"previous", ring[i]});
    }
  }
}

// The place is in metres already, like the ends that Trim gets; only what comes as an OCCT object
// is scaled here.
uint32_t WrittenGeometry::AddPoint(const gp_XYZ& place) { return Add(NodeType::Point, {{"pvec", place}}, points_); }

// --- curves

WrittenGeometry::Curve WrittenGeometry::AddCurve(const Handle(Geom_Curve)& given, Interval part, bool is_whole) {
  // A trimmed curve has the parameters of its basis, so the part still holds once the trims are
  // off.
  Handle(Geom_Curve) curve = given;
  while (const auto trimmed = As<Geom_TrimmedCurve>(curve)) curve = trimmed->BasisCurve();
  // Shifts by whole turns until the part begins between 0 and 2 pi: one from -pi/2 gets 2 pi added
  // and begins at 3 pi/2. The 1e-12 leaves a start that is a rounding error below 0 where it is,
  // instead of sending it up to almost a full turn.
  const ParameterMap angle{1, -2 * pi * std::floor(part.min / (2 * pi) + 1e-12)};
  if (const auto line = As<Geom_Line>(curve)) {
    // It begins with the edge: far away, its direction isn't exact enough.
    const gp_XYZ start = Metres(line->Value(part.min)), direction = line->Position().Direction().XYZ();
    // The parameter of the node is the distance in metres from the start of the part: at .001
    // metres a unit, 10 to 30 becomes 0 to .02.
    return {Add(NodeType::Line, {{"pvec", start}, {"direction", direction}}, curves_), {metre_, -part.min * metre_}};
  }
  if (const auto circle = As<Geom_Circle>(curve)) {
    const gp_Ax2& axes = circle->Position();
    // gp_Ax2 is right-handed by definition, so angles keep their direction and need only the
    // shift.
    return {Add(NodeType::Circle,
                {{"centre", Metres(axes.Location())},
                 {"normal", axes.Direction().XYZ()},
                 {"x_axis", axes.XDirection().XYZ()},
                 {"radius", circle->Radius() * metre_}},
                curves_),
            angle};
  }
  if (const auto ellipse = As<Geom_Ellipse>(curve)) {
    const gp_Ax2& axes = ellipse->Position();
    return {Add(NodeType::Ellipse,
                {{"centre", Metres(axes.Location())},
                 {"normal", axes.Direction().XYZ()},
                 {"x_axis", axes.XDirection().XYZ()},
                 {"major_radius", ellipse->MajorRadius() * metre_},
                 {"minor_radius", ellipse->MinorRadius() * metre_}},
                curves_),
            angle};
  }
  // Other kinds of curve are converted over the part alone. A spline is copied, because the cuts
  // below change it in place and the one given may still be in use by the shape.
  auto spline = As<Geom_BSplineCurve>(curve);
  spline = spline.IsNull() ? GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(curve, part.min, part.max))
                           : As<Geom_BSplineCurve>(spline->Copy());
  // What is closed has to be periodic, and a piece of it is an open curve.
  const bool is_periodic = spline->IsPeriodic();
  if (is_periodic) {
    const Interval whole{spline->FirstParameter(), spline->LastParameter()};
    const double near = 1e-9 * whole.Length();  // cut there, less the last digit, a spline may get spikes
    if (std::abs(part.min - whole.min) > near || std::abs(part.max - whole.max) > near)
      spline->Segment(part.min, part.max);
    // Segment has opened the spline if it cut something, so only one that is used over its full
    // period is still periodic here.
    if (spline->IsPeriodic()) spline->SetNotPeriodic();
  }
  // Opening a periodic spline leaves its end knots with the counts they had. Cutting it to its own
  // full range raises these to degree + 1, so that the curve begins and ends at its poles.
  if (!IsClamped(spline->Multiplicities(), spline->Degree()))
    spline->Segment(spline->FirstParameter(), spline->LastParameter());
  // An open spline without kinks goes out at full length, and Trim can bound it later. One that
  // closes or has kinks is cut to the part, so that no seam or kink outside of the part comes
  // along.
  if (!is_periodic && !is_whole) {
    const Interval whole{spline->FirstParameter(), spline->LastParameter()}, used = Clipped(part, whole);
    const bool is_closed = spline->StartPoint().Distance(spline->EndPoint()) * metre_ <= kLinearResolution;
    if (is_closed || !KinksOf(spline, whole).empty()) spline->Segment(used.min, used.max);
  }
  // Poles are scaled but knots aren't, so the factor is 1. Cutting a periodic spline may give a
  // piece in another period: where a part from 1.2 comes back beginning at .2, the shift is -1.
  return {AddSpline(*spline, is_whole), {1, is_periodic ? spline->FirstParameter() - part.min : 0}};
}

uint32_t WrittenGeometry::AddSpline(const Geom_BSplineCurve& spline, bool is_periodic) {
  const bool is_rational = spline.IsRational();
  std::vector<double> vertices;
  for (int i = 1; i <= spline.NbPoles(); ++i) {
    const double weight = spline.Weight(i);
    // Poles are stored times their weight: at .001 metres a unit, (10, 0, 0) with weight .5
    // becomes .005, 0, 0 and then .5. The last pole of a periodic spline is read from the first,
    // so that the ends meet to the last digit.
    const gp_XYZ pole = Metres(spline.Pole(is_periodic && i == spline.NbPoles() ? 1 : i)) * weight;
    vertices.insert(vertices.end(), {pole.X(), pole.Y(), pole.Z()});
    if (is_rational) vertices.push_back(weight);
  }
  // n_knots has to count the two knots that this adds to a periodic spline, while n_vertices
  // counts the repeated pole.
  const KnotNodes knots(NumbersOf(spline.Knots()), NumbersOf(spline.Multiplicities()), is_periodic);
  const uint32_t nurbs = nodes_.Add(NodeType::NurbsCurve,
                                    {{"degree", spline.Degree()},
                                     {"n_vertices", spline.NbPoles()},
                                     {"vertex_dim", is_rational ? 4 : 3},
                                     {"n_knots", knots.knots.size()},
                                     {"knot_type", 1},
                                     {"periodic", is_periodic},
                                     {"closed", is_periodic},
                                     {"rational", is_rational},
                                     {"curve_form", 1},
                                     {"bspline_vertices", nodes_.AddArray(NodeType::SplineVertices, vertices)},
                                     {"knot_mult", nodes_.AddArray(NodeType::KnotMultiplicities, knots.multiplicities)},
                                     {"knots", nodes_.AddArray(NodeType::Knots, knots.knots)}});
  return Add(NodeType::SplineCurve, {{"nurbs", nurbs}}, curves_);
}

// The part is in the parameters of the curve given, so it goes through the map that came with the
// node. The ends are taken as they are, without a check that they lie on the curve.
uint32_t WrittenGeometry::Trim(const Curve& curve, Interval part, const gp_XYZ& from, const gp_XYZ& to) {
  const uint32_t trimmed = Add(NodeType::TrimmedCurve,
                               {{"basis_curve", curve.node},
                                {"point_1", from},
                                {"point_2", to},
                                {"parm_1", curve.parameter(part.min)},
                                {"parm_2", curve.parameter(part.max)}},
                               curves_);
  Depend(trimmed, curve.node);
  return trimmed;
}

uint32_t WrittenGeometry::AddCurveOn(const Surface& surface, const Handle(Geom2d_Curve)& curve, Interval part,
                                     const gp_XYZ& from, const gp_XYZ& to) {
  Handle(Geom2d_BSplineCurve) spline =
      Geom2dConvert::CurveToBSplineCurve(new Geom2d_TrimmedCurve(curve, part.min, part.max));
  if (spline->IsPeriodic()) spline->SetNotPeriodic();
  const bool is_rational = spline->IsRational();
  std::vector<double> vertices;
  for (int i = 1; i <= spline->NbPoles(); ++i) {
    const gp_Pnt2d pole = spline->Pole(i);
    // The map is a factor and a shift for each parameter, so moving the poles moves the curve
    // exactly. It has to come before the weight: u = 2 with shift 1 and weight .5 gives 1.5,
    // whereas weighting first would give 2.
    const Vec2 uv = surface.parameters(Vec2{pole.X(), pole.Y()}) * spline->Weight(i);
    vertices.insert(vertices.end(), {uv.x, uv.y});
    if (is_rational) vertices.push_back(spline->Weight(i));
  }
  const KnotNodes knots(NumbersOf(spline->Knots()), NumbersOf(spline->Multiplicities()), false);
  const uint32_t nurbs = nodes_.Add(NodeType::NurbsCurve,
                                    {{"degree", spline->Degree()},
                                     {"n_vertices", spline->NbPoles()},
                                     {"vertex_dim", is_rational ? 3 : 2},
                                     {"n_knots", knots.knots.size()},
                                     {"knot_type", 1},
                                     {"rational", is_rational},
                                     {"curve_form", 1},
                                     {"bspline_vertices", nodes_.AddArray(NodeType::SplineVertices, vertices)},
                                     {"knot_mult", nodes_.AddArray(NodeType::KnotMultiplicities, knots.multiplicities)},
                                     {"knots", nodes_.AddArray(NodeType::Knots, knots.knots)}});
  // Added past the chain: Finish neither links it to the curves in space nor gives it an owner.
  const uint32_t flat = nodes_.Add(NodeType::SplineCurve, {{"nurbs", nurbs}});
  const uint32_t lifted = Add(NodeType::SurfaceCurve, {{"surface", surface.node}, {"b_curve", flat}}, curves_);
  Depend(lifted, surface.node);
  // The poles are mapped already, so the curve needs no map. The range is read from the spline,
  // whose knots are what the node holds.
  return Trim({lifted, {}}, {spline->FirstParameter(), spline->LastParameter()}, from, to);
}

// --- surfaces

std::optional<WrittenGeometry::Surface> WrittenGeometry::AddElementary(const Handle(Geom_Surface)& surface,
                                                                       const Domain& part) {
  const auto elementary = As<Geom_ElementarySurface>(surface);
  if (elementary.IsNull()) return {};
  const gp_Ax3& axes = elementary->Position();
  const gp_XYZ z = axes.Direction().XYZ(), x = axes.XDirection().XYZ(), origin = Metres(axes.Location());
  // Here all axes are right-handed: where the others aren't, angles run backwards.
  const ParameterMap angle{axes.Direct() ? 1. : -1., 0}, length{metre_, 0};
  // The y axis of the format is z times x. With left-handed axes that of OCCT points the other
  // way, so v gets a negative factor.
  if (As<Geom_Plane>(surface)) {
    const uint32_t node = Add(NodeType::Plane, {{"pvec", origin}, {"normal", z}, {"x_axis", x}}, surfaces_);
    return Surface{node, {length, {axes.Direct() ? metre_ : -metre_, 0}}};
  }
  if (const auto cylinder = As<Geom_CylindricalSurface>(surface)) {
    const uint32_t node =
        Add(NodeType::Cylinder, {{"pvec", origin}, {"axis", z}, {"radius", cylinder->Radius() * metre_}, {"x_axis", x}},
            surfaces_);
    return Surface{node, {angle, length}};
  }
  if (const auto cone = As<Geom_ConicalSurface>(surface)) {
    // Half a cone, that opens along its axis, described where it has some width.
    const double slope = std::sin(cone->SemiAngle()), rise = std::cos(cone->SemiAngle());
    // The middle of the part tells which half is meant: past the tip, the signed width is
    // negative. With radius 5, slope .5 and v from -30 to -20 it is 5 - 12.5 = -7.5, so side is
    // -1. That half widens against the axis, so along is -1 too, and the node gets radius 7.5 and
    // a reversed axis.
    const double middle = (part.v.min + part.v.max) / 2, at_middle = cone->RefRadius() + middle * slope;
    const double side = at_middle < 0 ? -1 : 1, along = slope * side < 0 ? -1 : 1;
    // At the tip there is no width, so the place moves to where the half has a radius of one unit.
    // This divides by the slope, which isn't 0 for a cone in OCCT.
    const double start = std::abs(at_middle) > 1e-9 ? middle : middle + side / slope;
    const double radius = side * (cone->RefRadius() + start * slope);
    const gp_XYZ place = Metres(axes.Location().Translated(gp_Vec(axes.Direction()) * (start * rise)));
    const uint32_t node = Add(NodeType::Cone,
                              {{"pvec", place},
                               {"axis", z * along},
                               {"radius", radius * metre_},
                               {"sin_half_angle", std::abs(slope)},
                               {"cos_half_angle", rise},
                               {"x_axis", x * side}},
                              surfaces_);
    // v runs along the slope in OCCT but along the axis in the node, counted from the new place,
    // so that start becomes 0. A turned axis also turns the angle, hence the factor for u. Past
    // the tip u = 0 lies opposite to x, which is why x goes with side.
    const double height = along * rise * metre_;
    return Surface{node, {{angle.a * along, 0}, {height, -start * height}}};
  }
  if (const auto sphere = As<Geom_SphericalSurface>(surface)) {
    const uint32_t node =
        Add(NodeType::Sphere, {{"centre", origin}, {"radius", sphere->Radius() * metre_}, {"axis", z}, {"x_axis", x}},
            surfaces_);
    // v is the latitude, an angle that doesn't depend on the hand of the axes.
    return Surface{node, {angle, {}}};
  }
  if (const auto torus = As<Geom_ToroidalSurface>(surface)) {
    // One that crosses itself has an outer part and an inner one.
    const double major = torus->MajorRadius(), minor = torus->MinorRadius();
    // With major 2, minor 5 and v around pi, 2 - 5 = -3 is negative: the inner part. The node gets
    // major -2, a reversed x, and pi - v for v. At v = pi that is 0, and -2 + 5 = 3 along the
    // reversed x is the same point.
    const bool is_inner = major + minor * std::cos((part.v.min + part.v.max) / 2) < 0;
    const uint32_t node = Add(NodeType::Torus,
                              {{"centre", origin},
                               {"axis", z},
                               {"major_radius", (is_inner ? -major : major) * metre_},
                               {"minor_radius", minor * metre_},
                               {"x_axis", is_inner ? x.Reversed() : x}},
                              surfaces_);
    return Surface{node, {angle, is_inner ? ParameterMap{-1, pi} : ParameterMap()}};
  }
  return {};
}

std::optional<WrittenGeometry::Curve> WrittenGeometry::AddGenerator(const Handle(Geom_Curve)& given, Interval part) {
  Handle(Geom_Curve) curve = given;
  while (const auto trimmed = As<Geom_TrimmedCurve>(curve)) curve = trimmed->BasisCurve();
  const bool is_conic = !As<Geom_Circle>(curve).IsNull() || !As<Geom_Ellipse>(curve).IsNull();
  // Lines, too, get nothing here, and AddSurface then writes the surface as a spline.
  if (!is_conic && As<Geom_BSplineCurve>(curve).IsNull()) return {};
  const Interval whole{curve->FirstParameter(), curve->LastParameter()};
  // A spline that closes smoothly counts as whole whatever the part is. The resolution is in
  // metres, so it is divided to compare with lengths of the curve.
  return AddCurve(curve, part,
                  !is_conic && !curve->IsPeriodic() && ClosureOf(*curve, whole, kLinearResolution / metre_).is_smooth);
}

std::optional<WrittenGeometry::Surface> WrittenGeometry::AddSwept(const Geom_SurfaceOfLinearExtrusion& surface,
                                                                  const Domain& part) {
  const std::optional<Curve> section = AddGenerator(surface.BasisCurve(), part.u);
  if (!section) return {};
  const uint32_t node =
      Add(NodeType::SweptSurface, {{"section", section->node}, {"sweep", surface.Direction().XYZ()}}, surfaces_);
  Depend(node, section->node);
  // u is the parameter of the section and takes over its map; v is a distance along a unit
  // direction.
  return Surface{node, {section->parameter, {metre_, 0}}};
}

std::optional<WrittenGeometry::Surface> WrittenGeometry::AddSpun(const Handle(Geom_Surface)& given,
                                                                 const Domain& part) {
  // Needs a surface of revolution, as the result of the cast is used without a test for null;
  // AddSurface asks for the kind first.
  const auto surface = As<Geom_SurfaceOfRevolution>(WithoutTwin(given, part.v));
  const Handle(Geom_Curve) profile = surface->BasisCurve();
  const gp_Ax1 axis = surface->Axis();
  const std::optional<Curve> curve = AddGenerator(profile, part.v);
  if (!curve) return {};
  const uint32_t node =
      Add(NodeType::SpunSurface,
          {{"profile", curve->node}, {"base", Metres(axis.Location())}, {"axis", axis.Direction().XYZ()}}, surfaces_);
  Depend(node, curve->node);
  // The way from the axis to the profile, square to the axis: its length is the radius there.
  const auto from_axis = [&](double t) {
    const gp_Vec off(axis.Location(), profile->Value(t));
    return off - gp_Vec(axis.Direction()) * off.Dot(axis.Direction());
  };
  // It ends where it meets its axis.
  const double tolerance = kLinearResolution / metre_, first = profile->FirstParameter(),
               last = profile->LastParameter();
  // It is the ends of the whole profile that count here, not those of the part.
  if (from_axis(first).Magnitude() <= tolerance) {
    nodes_.Set(node, {"start", Metres(profile->Value(first))});
    nodes_.Set(node, {"start_param", curve->parameter(first)});
  }
  if (from_axis(last).Magnitude() <= tolerance) {
    nodes_.Set(node, {"end", Metres(profile->Value(last))});
    nodes_.Set(node, {"end_param", curve->parameter(last)});
  }
  // A profile in one plane with the axis has it for its x axis.
  constexpr int kSamples = 20;
  // The middle of the part gives the direction. Where it lies on the axis there is none, and
  // x_axis stays unset. Aside is square to the plane through the axis and this point, and 21
  // samples over the part have to stay within the tolerance of that plane.
  const gp_Vec out = from_axis((part.v.min + part.v.max) / 2);
  if (out.Magnitude() > tolerance) {
    const gp_Vec x = out.Normalized(), aside = gp_Vec(axis.Direction()).Crossed(x);
    bool is_flat = true;
    for (int i = 0; i <= kSamples && is_flat; ++i)
      is_flat = std::abs(from_axis(part.v.min + part.v.Length() * i / kSamples).Dot(aside)) <= tolerance;
    if (is_flat) nodes_.Set(node, {"x_axis", x.XYZ()});
  }
  return Surface{node, {{}, curve->parameter, true}};
}

WrittenGeometry::Surface WrittenGeometry::AddSurface(const Handle(Geom_Surface)& given, const Domain& part) {
  Handle(Geom_Surface) surface = given;
  while (const auto trimmed = As<Geom_RectangularTrimmedSurface>(surface)) surface = trimmed->BasisSurface();
  if (const auto offset = As<Geom_OffsetSurface>(surface)) {
    // OCCT knows the plain surface that some offsets amount to, as for a plane or a cylinder. That
    // one is written instead.
    const Handle(Geom_Surface) simple = offset->Surface();
    if (!simple.IsNull()) return AddSurface(simple, part);
    const Surface base = AddSurface(offset->BasisSurface(), part);
    // The offset is measured along the normal. Where the map turns the normal over, the sign
    // changes with it: 2 units at .001 metres become -.002.
    const double distance = offset->Offset() * metre_ * (base.parameters.FlipsNormal() ? -1 : 1);
    const uint32_t node =
        Add(NodeType::OffsetSurface, {{"check", 'U'}, {"surface", base.node}, {"offset", distance}}, surfaces_);
    Depend(node, base.node);
    return {node, base.parameters};
  }
  if (const auto turned = As<Geom_SurfaceOfRevolution>(surface))
    if (const Handle(Geom_Surface) simple = TurnedLine(*turned)) surface = simple;
  // Each of these attempts returns nothing for what it can't take, and what is left at the end
  // becomes a spline.
  if (const std::optional<Surface> elementary = AddElementary(surface, part)) return *elementary;
  if (const auto extrusion = As<Geom_SurfaceOfLinearExtrusion>(surface))
    if (const std::optional<Surface> swept = AddSwept(*extrusion, part)) return *swept;
  if (surface->IsKind(STANDARD_TYPE(Geom_SurfaceOfRevolution)))
    if (const std::optional<Surface> spun = AddSpun(surface, part)) return *spun;
  if (const auto spline = As<Geom_BSplineSurface>(surface))
    return AddSpline(As<Geom_BSplineSurface>(spline->Copy()), part);
  Domain whole;
  surface->Bounds(whole.u.min, whole.u.max, whole.v.min, whole.v.max);
  // On a periodic surface the part may lie beyond the first period: 3 pi/2 to 5 pi/2, clipped to 0
  // to 2 pi, would lose half. Otherwise clipping also gives an endless surface the limits that the
  // conversion needs.
  const Interval u = surface->IsUPeriodic() ? part.u : Clipped(part.u, whole.u),
                 v = surface->IsVPeriodic() ? part.v : Clipped(part.v, whole.v);
  return AddSpline(
      GeomConvert::SurfaceToBSplineSurface(new Geom_RectangularTrimmedSurface(surface, u.min, u.max, v.min, v.max)),
      part);
}

// Changes the spline in place, so callers have to hand over one of their own.
WrittenGeometry::Surface WrittenGeometry::AddSpline(Handle(Geom_BSplineSurface) spline, const Domain& part) {
  if (spline->IsUPeriodic()) spline->SetUNotPeriodic();
  if (spline->IsVPeriodic()) spline->SetVNotPeriodic();
  Domain whole;
  spline->Bounds(whole.u.min, whole.u.max, whole.v.min, whole.v.max);
  if (!IsClamped(spline->UMultiplicities(), spline->UDegree()) ||
      !IsClamped(spline->VMultiplicities(), spline->VDegree()))
    spline->Segment(whole.u.min, whole.u.max, whole.v.min, whole.v.max);
  // A closed surface has to be periodic. Where it isn't smooth there, the face can't go around it.
  const Closure u = ClosureOf(*spline, true, kLinearResolution / metre_),
                v = ClosureOf(*spline, false, kLinearResolution / metre_);
  // A direction that closes with a crease, or has kinks, is cut to the part unless the part covers
  // all of it. Other directions stay whole.
  const auto used = [&](const Closure& closure, bool along_u, Interval part, Interval whole_part) {
    const bool is_rough = (closure.is_closed && !closure.is_smooth) || !KinksOf(spline, along_u, whole).empty();
    return is_rough && !Covers(part, whole_part) ? Clipped(part, whole_part) : whole_part;
  };
  const Interval in_u = used(u, true, part.u, whole.u), in_v = used(v, false, part.v, whole.v);
  if (in_u != whole.u || in_v != whole.v) spline->Segment(in_u.min, in_u.max, in_v.min, in_v.max);
  const bool is_rational = spline->IsURational() || spline->IsVRational();
  const int u_count = spline->NbUPoles(), v_count = spline->NbVPoles();
  std::vector<double> vertices;
  // v runs fastest: the poles of one row in u are complete before the next row begins.
  for (int i = 1; i <= u_count; ++i)
    for (int j = 1; j <= v_count; ++j) {
      // Where a direction closes smoothly, its last row or column is read from the first, weights
      // included, so that the seam agrees to the last digit.
      const int row = u.is_smooth && i == u_count ? 1 : i, column = v.is_smooth && j == v_count ? 1 : j;
      const double weight = spline->Weight(row, column);
      const gp_XYZ pole = Metres(spline->Pole(row, column)) * weight;
      vertices.insert(vertices.end(), {pole.X(), pole.Y(), pole.Z()});
      if (is_rational) vertices.push_back(weight);
    }
  // The same flags choose the repeated poles, the added knots and the periodic fields below; these
  // have to agree.
  const KnotNodes u_knots(NumbersOf(spline->UKnots()), NumbersOf(spline->UMultiplicities()), u.is_smooth);
  const KnotNodes v_knots(NumbersOf(spline->VKnots()), NumbersOf(spline->VMultiplicities()), v.is_smooth);
  const uint32_t nurbs = nodes_.Add(
      NodeType::NurbsSurface, {{"u_periodic", u.is_smooth},
                               {"v_periodic", v.is_smooth},
                               {"u_degree", spline->UDegree()},
                               {"v_degree", spline->VDegree()},
                               {"n_u_vertices", u_count},
                               {"n_v_vertices", v_count},
                               {"u_knot_type", 1},
                               {"v_knot_type", 1},
                               {"n_u_knots", u_knots.knots.size()},
                               {"n_v_knots", v_knots.knots.size()},
                               {"rational", is_rational},
                               {"u_closed", u.is_smooth},
                               {"v_closed", v.is_smooth},
                               {"surface_form", 1},
                               {"vertex_dim", is_rational ? 4 : 3},
                               {"bspline_vertices", nodes_.AddArray(NodeType::SplineVertices, vertices)},
                               {"u_knot_mult", nodes_.AddArray(NodeType::KnotMultiplicities, u_knots.multiplicities)},
                               {"v_knot_mult", nodes_.AddArray(NodeType::KnotMultiplicities, v_knots.multiplicities)},
                               {"u_knots", nodes_.AddArray(NodeType::Knots, u_knots.knots)},
                               {"v_knots", nodes_.AddArray(NodeType::Knots, v_knots.knots)}});
  // Knots go out unscaled, so parameters pass through unchanged.
  return {Add(NodeType::SplineSurface, {{"nurbs", nurbs}}, surfaces_), {}};
}

}  // namespace kvn::kernel::parasolid
