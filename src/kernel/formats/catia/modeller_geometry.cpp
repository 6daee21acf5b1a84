/*
 * Resolves the numbers of objects into surfaces, curves and the ends of edges, following their
 * references on demand. SurfaceAt and TraceAt call each other through the readers and keep what
 * they made in maps, so that an object is read once however many others use it. An empty entry
 * goes in before reading starts, which is how an object that leads back to itself is noticed.
 * Nesting limits the depth, and charges to the objects' allowance limit the total work.
 * CurveBetween joins it all: two points name one curve, whose trace, surface and parameters give
 * the edge.
 */
#include "kernel/formats/catia/modeller_geometry.h"

#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_SurfaceOfLinearExtrusion.hxx>
#include <Geom_SurfaceOfRevolution.hxx>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/catia/modeller_chart.h"

namespace kvn::kernel::catia {
namespace {

using Form = ModellerObject::Form;

constexpr int kPole = 32;  // bytes

// This relies on the enumerators between Crossing and Border being those of edges.
bool IsOfEdge(const ModellerObject& object) {
  return object.type >= ModellerObject::Crossing && object.type <= ModellerObject::Border;
}

// What takes long to make has many poles.
size_t SizeOf(const Handle(Geom_Surface)& surface) {
  // A null handle counts as 0 too, so this may be asked before the surface is checked. A spline of
  // 10 by 20 poles counts as 6400 bytes.
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface);
  return spline.IsNull() ? 0 : size_t{kPole} * spline->NbUPoles() * spline->NbVPoles();
}

size_t SizeOf(const Handle(Geom_Curve)& curve) {
  const auto spline = Handle(Geom_BSplineCurve)::DownCast(curve);
  return spline.IsNull() ? 0 : size_t{kPole} * spline->NbPoles();
}

}  // namespace

ModellerGeometry::Nesting::Nesting(int& depth) : depth_(depth) {
  constexpr int kDeepest = 100;
  if (++depth_ <= kDeepest) return;
  // The destructor doesn't run when the constructor throws, so the step is taken back here.
  --depth_;
  throw Unreadable{"geometry that refers to too many others"};
}

// --- surfaces

const MeasuredSurface& ModellerGeometry::SurfaceAt(uint32_t number) {
  // References into a std::map stay valid while nested reads insert others. If reading throws, the
  // empty entry stays, and later calls fail at the check below without reading again.
  const auto [found, is_new] = surfaces_.try_emplace(number);
  if (is_new) {
    const Nesting nesting(depth_);
    found->second = ReadSurfaceAt(objects_.At(number));
    objects_.Charge(SizeOf(found->second.surface));
  }
  if (found->second.surface.IsNull()) throw Unreadable{"surface that isn't known"};  // or that refers to itself
  return found->second;
}

MeasuredSurface ModellerGeometry::SurfaceOfFace(uint32_t face) {
  const ModellerObject& object = objects_.At(face);
  const std::vector<uint32_t> parts = ObjectReader(object).References();
  if (object.type != ModellerObject::Face || parts.empty()) throw Unreadable{"face without a surface"};
  MeasuredSurface surface = SurfaceAt(parts[0]);
  // The copy is charged again, as many faces may share one surface and each gets its own poles.
  objects_.Charge(SizeOf(surface.surface));
  surface.surface = Handle(Geom_Surface)::DownCast(surface.surface->Copy());
  return surface;
}

MeasuredSurface ModellerGeometry::ReadSurfaceAt(const ModellerObject& object) {
  ObjectReader in(object);
  switch (object.type) {
    case ModellerObject::Extrusion:
    case ModellerObject::Revolution:
      return ReadSwept(object);
    case ModellerObject::Parallel: {
      const MeasuredSurface& surface = SurfaceAt(in.KnownReferences(1)[0]);
      return Parallel(surface, in.Get<double>());
    }
    case ModellerObject::Stretched:
      return ReadStretched(object);
    case ModellerObject::Wrapped:
      return SurfaceAt(in.KnownReferences(1)[0]);
    case ModellerObject::Side:
      // It has to name two objects, but the first alone gives the surface.
      return SurfaceAt(in.KnownReferences(2)[0]);
    case ModellerObject::Rounding:
    case ModellerObject::Corner:
    case ModellerObject::OlderChamfer:
    case ModellerObject::Chamfer: {
      const std::vector<uint32_t> surfaces = in.References();
      // An empty result isn't an error yet: SurfaceAt throws when it finds no surface in it.
      return surfaces.empty() ? MeasuredSurface() : SurfaceAt(surfaces[0]);
    }
    case ModellerObject::Wall: {
      const std::vector<uint32_t> surfaces = in.References();
      if (surfaces.empty()) return {};
      // A copy, so that the new range doesn't reach the surface that others use.
      MeasuredSurface wall = SurfaceAt(surfaces[0]);
      wall.range.v = {0, 0};  // where it begins: lines only leave out that
      return wall;
    }
    default:
      return ReadSurface(object);
  }
}

// A curve that is moved straight on, or turned round an axis. Its parameter is the file's u.
MeasuredSurface ModellerGeometry::ReadSwept(const ModellerObject& object) {
  ObjectReader in(object);
  const Trace& swept = TraceAt(in.KnownReferences(1)[0]);
  // A curve told on a surface has to be brought into space first, which works for planes alone;
  // others throw.
  const Handle(Geom_Curve) curve = swept.surface ? InSpace(swept, SurfaceAt(swept.surface)) : swept.curve;
  if (object.type == ModellerObject::Extrusion) {
    const gp_XYZ way = ReadPoint(in.bytes());
    // The extrusion makes its direction a unit one, so the file's v is scaled by the length of the
    // way: for a length of 5, v = 2 lies 10 along.
    return {new Geom_SurfaceOfLinearExtrusion(Periodic(curve), way),
            {swept.range, in.Range()},
            swept.parameter,
            {way.Modulus()}};
  }
  const gp_XYZ origin = ReadPoint(in.bytes());
  // Two triples are read just to reach the axis' direction, the last of the four.
  ReadPoint(in.bytes()), ReadPoint(in.bytes());
  const gp_Ax1 axis(origin, ReadPoint(in.bytes()));
  // The file tells the turn first, but u runs along the curve, so they change places in the range
  // below.
  const Interval turn = in.Range(), along = in.Range();
  in.Whole(), in.Whole();
  // The surface's own first parameter is the angle, while the file's u follows the curve, hence
  // the true at the end. The last number turns v into radians: with 50, v = 100 is an angle of 2.
  return {new Geom_SurfaceOfRevolution(Periodic(curve), axis),
          {along, turn},
          swept.parameter,
          {1 / in.Get<double>()},
          true};
}

MeasuredSurface ModellerGeometry::ReadStretched(const ModellerObject& object) {
  ObjectReader in(object);
  const MeasuredSurface& surface = SurfaceAt(in.KnownReferences(1)[0]);
  const std::vector<double> corners = in.Doubles(4);
  for (int i = 0; i < 4; ++i) in.Whole();
  const std::vector<double> m = in.Doubles(9);
  const gp_Mat matrix(m[0], m[1], m[2], m[3], m[4], m[5], m[6], m[7], m[8]);
  // The corners come as both lower bounds and then both upper ones, and are paired here into a
  // range of u and one of v.
  return Stretched(surface, matrix, ReadPoint(in.bytes()), {{corners[0], corners[2]}, {corners[1], corners[3]}});
}

// --- curves

const Trace& ModellerGeometry::TraceAt(uint32_t number) {
  const auto [found, is_new] = traces_.try_emplace(number);
  if (is_new) {
    const Nesting nesting(depth_);
    const ModellerObject& object = objects_.At(number);
    const auto surface_at = [&](uint32_t surface) -> const MeasuredSurface& { return SurfaceAt(surface); };
    found->second = IsOfEdge(object) ? ReadEdgeCurve(object) : ReadTrace(object, surface_at);
  }
  if (found->second.curve.IsNull()) throw Unreadable{"curve that isn't known"};  // or that follows itself
  return found->second;
}

// It follows the first of its curves, which lie on the faces beside it. Packed ones may tell another range of it, before
// the tolerance that stands last.
Trace ModellerGeometry::ReadEdgeCurve(const ModellerObject& object) {
  enum Known { IsExact = 1, Start = 1, End = 2 };
  ObjectReader in(object);
  const std::vector<uint32_t> curves = in.References();
  if (curves.empty()) throw Unreadable{"edge without a curve"};
  // A copy, since the ends set below belong to this edge and not to the curve that it follows.
  Trace trace = TraceAt(curves[0]);
  if (!in.Is(Form::Packed)) return trace;
  const auto head = in.Get<uint8_t>(), known = in.Get<uint8_t>();
  std::string_view rest = in.bytes().rest();
  // Reads from the back, as what stands in between isn't decoded. The order of the calls below is
  // therefore the reverse of the file's: tolerance, end, start.
  const auto take_last = [&] {
    if (rest.size() < sizeof(double)) throw Unreadable{"edge without ends"};
    const auto last = Bytes(rest.substr(rest.size() - sizeof(double))).Get<double>();
    rest.remove_suffix(sizeof(double));
    return last;
  };
  if (!(head & IsExact)) take_last();
  if (!(known & End)) trace.range.max = take_last();
  if (!(known & Start)) trace.range.min = take_last();
  return trace;
}

double ModellerGeometry::ReadParameter(ObjectReader& in, uint32_t curve, bool has_piece) {
  const auto parameter = in.Get<double>();
  if (!has_piece) return parameter;
  const Trace& trace = TraceAt(curve);
  // A number that is too low turns into a huge size_t and fails the check below. With a first
  // piece of 1, the number 2 gives piece 2; if that begins at 3, a parameter of 0.5 becomes 3.5.
  const auto piece = static_cast<size_t>(int64_t{trace.first_piece} + in.Whole() - 1);
  if (trace.pieces.empty()) return parameter;
  if (piece >= trace.pieces.size()) throw Unreadable{"point that isn't on its curve"};
  return parameter + trace.pieces[piece];
}

// On the curve of an edge, which comes before those that it follows, and has the parameter of the first. Packed points
// may stand at its ends, or tell it once for both.
double ModellerGeometry::ParameterOf(const ModellerObject& point) {
  constexpr uint8_t kIsSame = 0x80;
  enum Place { Told, AtEnd, AtStart };
  ObjectReader in(point);
  const std::vector<uint32_t> curves = in.References();
  if (curves.size() < 2) throw Unreadable{"edge without ends"};
  if (in.HasNumbers()) in.Count();
  if (!in.Is(Form::Packed)) return ReadParameter(in, curves[0], true);
  const auto head = in.Get<uint8_t>();
  const uint32_t curve = curves[head & kIsSame ? 1 : 0];
  // The place has two bits, whose position depends on the highest one: 0x84 means the end of the
  // second curve, 0x20 the start of the first.
  const int place = head >> (head & kIsSame ? 2 : 4) & 3;
  if (place == AtEnd) return TraceAt(curve).range.max;
  if (place == AtStart) return TraceAt(curve).range.min;
  const uint8_t type = objects_.At(curve).type;
  // Packed points on lines and circles have no number of a piece behind their parameter; reading
  // one would take bytes of something else.
  return ReadParameter(in, curve, type != ModellerObject::LineOnSurface && type != ModellerObject::CircleOnSurface);
}

EdgeCurve ModellerGeometry::CurveBetween(uint32_t from, uint32_t to) {
  const auto curve_of = [&](uint32_t number) {
    const ModellerObject& point = objects_.At(number);
    const std::vector<uint32_t> curves = ObjectReader(point).References();
    if (point.type != ModellerObject::PointOnCurve || curves.empty()) throw Unreadable{"edge without ends"};
    return curves[0];
  };
  const uint32_t curve = curve_of(from);
  // Both points have to name the same curve first, or their parameters couldn't be compared.
  if (curve_of(to) != curve) throw Unreadable{"edge whose ends don't lie on its curve"};
  const Trace& trace = TraceAt(curve);
  const EdgeCurve made =
      InSpace(trace, SurfaceAt(trace.surface), ParameterOf(objects_.At(from)), ParameterOf(objects_.At(to)));
  // Each call makes a new curve, so it is charged even where the trace was known.
  objects_.Charge(SizeOf(made.curve));
  return made;
}

}  // namespace kvn::kernel::catia
