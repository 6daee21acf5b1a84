#include "kernel/formats/catia/exact_surfaces.h"

#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Standard_Failure.hxx>
#include <TColStd_Array1OfInteger.hxx>
#include <TColStd_Array1OfReal.hxx>
#include <TColgp_Array2OfPnt.hxx>
#include <algorithm>
#include <cmath>
#include <optional>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/flat_surface.h"
#include "kernel/formats/catia/exact_fillet.h"
#include "kernel/formats/catia/exact_records.h"
#include "kernel/formats/catia/exact_swept.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::catia {
namespace {

using Form = ExactObject::Form;

struct Direction {
  uint32_t degree = 0;
  Knots knots = {};
  size_t poles = 0;
};

Direction ReadDirection(ObjectReader& in) {
  constexpr uint32_t kSmoothest = 5, kMost = 25;  // those of degree 5 are smooth to the second derivative
  Direction direction;
  direction.degree = in.Whole();
  if (direction.degree < 1 || direction.degree > kMost) throw Unreadable{"degree of a surface"};
  if (in.Is(Form::Numbered)) in.Pass(2);
  const uint32_t count = in.Whole();
  direction.knots.values = ReadKnots(in, count);
  std::vector<int>& times = direction.knots.multiplicities;
  times.assign(count, direction.degree == kSmoothest ? 3 : 1);
  times.front() = times.back() = static_cast<int>(direction.degree) + 1;
  if (in.Is(Form::Numbered))
    for (int& one : times) one = static_cast<int>(std::min(in.Whole(), direction.degree + 1));
  for (const int one : times) direction.poles += one;
  if (direction.poles <= direction.degree + 1) throw Unreadable{"surface without poles"};
  direction.poles -= direction.degree + 1;
  return direction;
}

Handle(Geom_Surface) ReadSpline(const ExactObject& object) {
  ObjectReader in(object);
  constexpr uint8_t kIsRational = 4;
  if (in.Is(Form::Numbered)) in.Pass(1);
  const Direction u = ReadDirection(in);
  if (in.Is(Form::Plain)) in.Pass(1);
  const Direction v = ReadDirection(in);
  bool is_rational = in.Get<uint8_t>() & kIsRational;
  if (in.Is(Form::Plain)) is_rational = in.Get<uint16_t>() > 0;
  const std::vector<double> numbers = in.Doubles(3 * u.poles * v.poles);
  if (is_rational && in.Is(Form::Packed) && in.Get<uint8_t>() != 0) throw Unreadable{"packed weights"};
  const std::vector<double> weights = in.Doubles(is_rational ? u.poles * v.poles : 0);
  std::vector<gp_Pnt> poles;
  for (size_t i = 0; i < numbers.size(); i += 3) poles.emplace_back(numbers[i], numbers[i + 1], numbers[i + 2]);
  return MakeSurface({static_cast<int>(u.degree), static_cast<int>(v.degree)}, poles, weights, u.poles, u.knots,
                     v.knots);
}

Handle(Geom_Surface) ReadFillet(const ExactObject& object) {
  ObjectReader in(object);
  const bool is_numbered = in.Is(Form::Numbered);
  if (is_numbered) in.Pass(1);
  const uint32_t count = in.Whole();
  in.Whole();  // the degree, which is always 5
  if (is_numbered) in.Pass(2);
  in.Whole();  // the count once more
  std::vector<double> knots = ReadKnots(in, count);
  for (uint32_t i = 0; is_numbered && i < count; ++i) in.Whole();  // how often they count
  if (in.Is(Form::Plain)) in.Pass(1);
  return BallWay(std::move(knots), in.Doubles(3 * BallWay::kNumbers * size_t{count})).Surface();
}

// The pole that a piece between two knots would have for others: those of its own lie around it, p + 1 on either side.
gp_XYZ PoleFor(std::vector<gp_XYZ> poles, const std::vector<double>& knots, const std::vector<double>& wanted) {
  const size_t degree = poles.size() - 1;
  for (size_t r = 1; r <= degree; ++r)
    for (size_t j = degree; j >= r; --j) {
      const double share = (wanted[r - 1] - knots[j]) / (knots[j + degree - r + 1] - knots[j]);
      poles[j] = poles[j - 1] * (1 - share) + poles[j] * share;
    }
  return poles[degree];
}

// As if the first piece had always begun earlier.
Handle(Geom_BSplineSurface) BeginningEarlier(const Handle(Geom_BSplineSurface)& surface, double length) {
  const int degree = surface->UDegree(), rows = surface->NbUPoles(), columns = surface->NbVPoles();
  std::vector<double> knots;
  for (int i = 1; i <= surface->NbUKnots(); ++i)
    knots.insert(knots.end(), surface->UMultiplicity(i), surface->UKnot(i));
  TColgp_Array2OfPnt poles(1, rows, 1, columns);
  surface->Poles(poles);
  const double start = knots[0] - length;
  for (int column = 1; column <= columns; ++column) {
    std::vector<gp_XYZ> piece;
    for (int i = 0; i <= degree; ++i) piece.push_back(poles(i + 1, column).XYZ());
    for (int i = 0; i < degree; ++i) {
      std::vector<double> wanted(knots.begin() + i + 1, knots.begin() + i + 1 + degree);
      std::fill_n(wanted.begin(), degree - i, start);
      poles(i + 1, column) = PoleFor(piece, knots, wanted);
    }
  }
  TColStd_Array1OfReal u(1, surface->NbUKnots()), v(1, surface->NbVKnots());
  surface->UKnots(u), surface->VKnots(v);
  TColStd_Array1OfInteger u_times(1, u.Length()), v_times(1, v.Length());
  surface->UMultiplicities(u_times), surface->VMultiplicities(v_times);
  u(1) = start;
  return new Geom_BSplineSurface(poles, u, v, u_times, v_times, degree, surface->VDegree());
}

// Where a wall ends, one of its sides may be longer than the other.
Handle(Geom_Surface) Extended(const Handle(Geom_Surface)& surface, double length) {
  auto longer = Handle(Geom_BSplineSurface)::DownCast(surface->Copy());
  for (int i = 0; i < 4; ++i) {  // each end is the first one once; both ways turn round, and the normal stays
    if (!longer->IsUPeriodic() && !longer->IsURational()) {
      double u[2], v[2];
      longer->Bounds(u[0], u[1], v[0], v[1]);
      const double across = longer->Value(u[0], v[0]).Distance(longer->Value(u[1], v[0]));
      longer = BeginningEarlier(longer, length * (u[1] - u[0]) / std::max(across, length));
    }
    if (i % 2 == 0) longer->UReverse();
    else longer->ExchangeUV();
  }
  return longer;
}

Handle(Geom_Surface) ReadSurface(const ExactObjects& objects, const ExactObject& object) {
  switch (object.type) {
    case ExactObject::Spline:
      return ReadSpline(object);
    case ExactObject::Fillet:
      return ReadFillet(object);
    case ExactObject::Extrusion:
    case ExactObject::Revolution:
      return SweptSurface(objects, object);
    default:
      return nullptr;
  }
}

// Their count comes before.
uint32_t FirstReference(const ExactObject& object) {
  ObjectReader in(object);
  in.Pass(1);
  return in.Reference();
}

// Not always closely.
Box BoxAround(const Handle(Geom_Surface)& surface) {
  constexpr double kFar = 1e9;
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface);
  if (spline.IsNull()) return {{-kFar, -kFar, -kFar}, {kFar, kFar, kFar}};
  Box box;
  for (int i = 1; i <= spline->NbUPoles(); ++i)
    for (int j = 1; j <= spline->NbVPoles(); ++j) {
      const gp_Pnt pole = spline->Pole(i, j);
      box.Extend(Vec3{pole.X(), pole.Y(), pole.Z()});
    }
  return box;
}

}  // namespace

ExactSurfaces::ExactSurfaces(std::string_view modelled) {
  const ExactObjects objects(modelled);
  std::unordered_map<uint32_t, size_t> places;
  for (const ExactObject& object : objects.all()) try {
      const Handle(Geom_Surface) surface = ReadSurface(objects, object);
      if (surface.IsNull()) continue;
      places[object.number] = known_.size();
      known_.push_back({surface, BoxAround(surface)});
    } catch (const Unreadable&) {  // a face that lies on it will miss it
    } catch (const Standard_Failure& failure) {
      ThrowIfOutOfMemory(failure);
    }
  for (const ExactObject& object : objects.all()) try {
      if (object.type != ExactObject::Face) continue;
      uint32_t surface = FirstReference(object);
      if (!places.contains(surface) && objects.At(surface).type == ExactObject::Rounding)
        surface = FirstReference(objects.At(surface));
      if (const auto place = places.find(surface); place != places.end()) of_faces_[object.number] = place->second;
    } catch (const Unreadable&) {  // its points may tell
    }
  for (const auto& [face, surface] : ExactRecords(modelled).Surfaces()) {
    of_faces_[face] = known_.size();
    known_.push_back({surface, BoxAround(surface)});
  }
}

// Along the normal of the surface, where it is the same for all points.
std::optional<double> ExactSurfaces::HeightAbove(const Known& known, const std::vector<gp_XYZ>& points,
                                                 double tolerance) try {
  if (tries_left_ == 0) return {};
  --tries_left_;
  FlatSurface flat(known.surface);
  std::optional<double> height;
  for (const gp_XYZ& point : points) {
    const gp_Pnt2d uv = flat.Foot(point, nullptr);
    gp_Pnt foot;
    gp_Vec du, dv;
    known.surface->D1(uv.X(), uv.Y(), foot, du, dv);
    const gp_XYZ normal = du.Crossed(dv).XYZ(), way = point - foot.XYZ();
    if (!(normal.Modulus() > 0)) continue;
    const double one = way.Dot(normal) / normal.Modulus();
    if (!height) height = one;
    if (std::abs(one - *height) > tolerance || std::abs(way.Modulus() - std::abs(one)) > tolerance) return {};
  }
  return height;
} catch (const Unreadable&) {  // a point without a foot
  return {};
}

// Others have no parallel ones, and cost endless time where somebody asks for them.
bool HasNormalsEverywhere(const Geom_Surface& surface) {
  constexpr int kSteps = 12;
  double u_min, u_max, v_min, v_max;
  surface.Bounds(u_min, u_max, v_min, v_max);
  for (int i = 0; i < kSteps * kSteps; ++i) {
    const double u = (i / kSteps + 0.5) / kSteps, v = (i % kSteps + 0.5) / kSteps;
    gp_Pnt point;
    gp_Vec du, dv;
    surface.D1(u_min + (u_max - u_min) * u, v_min + (v_max - v_min) * v, point, du, dv);
    if (!(du.Crossed(dv).Magnitude() > 1e-9 * du.Magnitude() * dv.Magnitude())) return false;
  }
  return true;
}

void ExactSurfaces::Complete(ExactFace& exact, const Outline& outline, const Outline::Face& face) {
  constexpr size_t kSamples = 6;                    // triangles
  constexpr double kSame = 1e-3, kImported = 1e-2;  // what the modeller can't tell apart; how well others did it
  const double usual = std::max(kSame, 1e-6 * outline.size);
  std::vector<gp_XYZ> samples;
  Box box;
  // All corners: one of each may lie on a single edge, which other faces have as well.
  for (size_t i = 0; i < face.triangles.size(); i += std::max<size_t>(face.triangles.size() / kSamples, 1))
    for (const uint32_t corner : face.triangles[i]) {
      const gp_XYZ& point = samples.emplace_back(outline.points[corner]);
      box.Extend(Vec3{point.X(), point.Y(), point.Z()});
    }
  if (samples.empty()) throw Unreadable{"face without triangles"};
  const Vec3 margin{kImported, kImported, kImported};
  const auto take = [&](const Handle(Geom_Surface)& surface) {
    exact.surface = surface;
    exact.follows_normal = FollowsNormal(outline, face, surface);
  };
  const auto has_all = [&](const Known& known, double tolerance) {
    if (!Box{known.box.min - margin, known.box.max + margin}.Contains(box)) return false;
    const auto height = HeightAbove(known, samples, tolerance);
    return height && std::abs(*height) <= tolerance;
  };
  const auto own = of_faces_.find(exact.object);
  for (const double tolerance : {usual, kImported}) {
    if (own != of_faces_.end() && has_all(known_[own->second], tolerance)) return take(known_[own->second].surface);
    for (const Known& known : known_)
      if (has_all(known, tolerance)) return take(known.surface);
  }
  for (const Known& known : known_)  // walls have such faces on their other side
    if (known.surface->IsKind(STANDARD_TYPE(Geom_BSplineSurface)))
      if (const auto height = HeightAbove(known, samples, usual)) {
        const Handle(Geom_Surface) longer = Extended(known.surface, std::abs(*height));
        if (HasNormalsEverywhere(*longer)) return take(new Geom_OffsetSurface(longer, *height));
      }
  throw Unreadable{"surface that isn't known"};
}

}  // namespace kvn::kernel::catia
