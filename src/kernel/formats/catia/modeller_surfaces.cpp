/*
 * Builds a geometric surface from the content of an object, along with the maps that lead from the
 * file's parameters to those of that surface. ReadSurface picks a reader by type, and the readers
 * take their fields strictly in the order of the file, so reads can't be swapped. At then
 * evaluates in the file's parameters, either through the maps or through a function of the
 * surface's own. Parallel and Stretched derive further surfaces that are still asked with the
 * parameters of the first.
 */
#include "kernel/formats/catia/modeller_surfaces.h"

#include <Geom_BSplineSurface.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <algorithm>
#include <numbers>

#include "kernel/bodies/body_maker.h"
#include "kernel/formats/catia/modeller_chart.h"
#include "kernel/formats/catia/modeller_fillet.h"
#include "kernel/formats/catia/modeller_sampled.h"
#include "kernel/formats/catia/modeller_splines.h"

namespace kvn::kernel::catia {
namespace {

using Form = ModellerObject::Form;

// Stands for no limit. Sampled cuts such a range down to 1e4 on either side.
constexpr Interval kEndless{-1e7, 1e7};

// Packed ones leave out what is 0 or 1 of their directions, and that they are endless.
MeasuredSurface ReadPackedPlane(ObjectReader& in) {
  constexpr int kIsEndless = 1 << 12;
  Chart chart{};
  // Bits 0 to 2 mark coordinates of the origin that stay 0, bits 4 to 6 those of x, bits 8 to 10
  // those of y. With bit 3 or 7 set, the remaining ones of x or y are 1 and not in the file: 104
  // has bits 3, 5 and 6, so x is (1, 0, 0).
  const int32_t bits = in.Whole();
  const auto read = [&](gp_XYZ& vector, int first, bool has_ones) {
    for (int i = 0; i < 3; ++i)
      if (!(bits >> (first + i) & 1)) vector.SetCoord(i + 1, has_ones ? 1 : in.Get<double>());
  };
  read(chart.origin, 0, false);
  read(chart.x, 4, bits >> 3 & 1);
  read(chart.y, 8, bits >> 7 & 1);
  MeasuredSurface plane{new Geom_Plane(chart.Place()), {kEndless, kEndless}};
  if (!(bits & kIsEndless)) plane.range = {in.Range(), in.Range()};
  return plane;
}

MeasuredSurface ReadPlane(ObjectReader& in) {
  constexpr size_t kFull = 120;
  if (in.Is(Form::Packed)) return ReadPackedPlane(in);
  // Has to be asked before the chart is read, since it goes by the bytes that are left.
  const bool is_full = in.HasNumbers() && in.bytes().left() == kFull;
  const Chart chart = ReadChart(in.bytes(), is_full ? Zeros::Stored : Zeros::LeftOut);
  return {new Geom_Plane(chart.Place()), {kEndless, kEndless}};
}

MeasuredSurface ReadCylinder(ObjectReader& in) {
  const Chart chart = ReadChart(in.bytes(), in.HasNumbers() ? Zeros::Stored : Zeros::LeftOut);
  const auto radius = in.Get<double>();
  // The file's u is a length along the circle, ours an angle: with radius 2, a u of 3 is an angle
  // of 1.5. Heights are the same in both.
  return {new Geom_CylindricalSurface(chart.Place(), radius), {in.Range(), in.Range()}, {1 / radius}};
}

// Cones, spheres and tori have all three axes, which may be left-handed, and angles with what one of these is worth.
MeasuredSurface ReadRound(ObjectReader& in, uint8_t type) {
  const bool is_torus = type == ModellerObject::Torus, is_sphere = type == ModellerObject::Sphere;
  const gp_XYZ origin = ReadPoint(in.bytes()), x = ReadPoint(in.bytes()), y = ReadPoint(in.bytes());
  gp_Ax3 place(origin, ReadPoint(in.bytes()), x);
  // The constructor makes a right-handed system from the axis and x. If its y points against the
  // one in the file, that is left-handed.
  if (place.YDirection().XYZ().Dot(y) < 0) place.YReverse();
  const auto size = in.Get<double>();  // of a cone the angle between it and its circles
  const double other = is_sphere ? 0 : in.Get<double>();
  const Interval turn = in.Range();
  if (is_torus) in.Range();  // once round it
  const Interval across = in.Range();
  if (is_torus) in.Range();
  MeasuredSurface round;
  const auto u_unit = in.Get<double>(), v_unit = is_torus ? in.Get<double>() : is_sphere ? u_unit : 1;
  // The file has angles here, but the range is kept as it counts: 0 to 2 with a unit of 10 becomes
  // 0 to 20, and the map divides by 10 again. A cone's v is no angle, so its unit is 1.
  round.range = {{turn.min * u_unit, turn.max * u_unit}, {across.min * v_unit, across.max * v_unit}};
  round.u_map = {1 / u_unit}, round.v_map = {1 / v_unit};
  // The cone's constructor wants the angle to the axis: π/3 to the circles makes π/6.
  if (is_torus) round.surface = new Geom_ToroidalSurface(place, size, other);
  else if (is_sphere) round.surface = new Geom_SphericalSurface(place, size);
  else round.surface = new Geom_ConicalSurface(place, std::numbers::pi / 2 - size, other);
  return round;
}

// Each end is told from where its piece begins.
Domain ReadUsedPart(ObjectReader& in, const SplineBasis& u, const SplineBasis& v) {
  const SplineBasis* const bases[] = {&u, &u, &v, &v};
  double ends[4];
  for (int i = 0; i < 4; ++i) {
    const std::vector<double>& knots = bases[i]->knots.values;
    // With first at 1 and a 3 in the file this is knot 3. A negative sum becomes a huge index,
    // which the next check refuses.
    const auto piece = static_cast<size_t>(int64_t{bases[i]->first} + in.Whole() - 1);
    if (piece >= knots.size()) throw Unreadable{"surface that ends beyond its knots"};
    ends[i] = knots[piece];
  }
  // The four offsets follow all four piece numbers, hence a loop of its own. A knot at 10 and an
  // offset of 2.5 end the part at 12.5.
  for (double& end : ends) end += in.Get<double>();
  return {{ends[0], ends[1]}, {ends[2], ends[3]}};
}

// Rows like the one before, or the same from both ends, are told once. Older packed files have all weights as they are.
std::vector<double> ReadPackedWeights(ObjectReader& in, size_t rows, size_t columns) {
  enum Row : uint8_t { IsEven = 1, IsLast = 2, IsOne = 4 };
  constexpr double kLeast = 1e-6, kMost = 1e6;
  const auto is_weight = [](double value) { return value > kLeast && value < kMost; };
  std::vector<double> weights;
  // Looks ahead on a copy, so the reader stays where it is. A plausible weight here means that
  // there are no row marks.
  if (is_weight(Bytes(in.bytes()).Get<double>())) {
    weights = in.Doubles(rows * columns);
  } else {
    for (size_t i = 0; i < rows; ++i) {
      const auto row = in.Get<uint8_t>();
      if (row == IsLast && i > 0) {
        // The list grows with each step, so the same expression walks through the whole row
        // before.
        for (size_t k = 0; k < columns; ++k) weights.push_back(weights[weights.size() - columns]);
        continue;
      }
      const size_t pairs = columns / 2;
      const bool is_one = row == (IsEven | IsOne);
      if ((row != IsEven && !is_one) || pairs == 0 || pairs > 16) throw Unreadable{"packed weights"};
      // One bit for each pair: five columns have two pairs, so this has to be 3. Halves 1 and 0.8
      // with a middle of 0.6 then give 1, 0.8, 0.6, 0.8, 1. More than 16 pairs would not fit into
      // the two bytes.
      if (in.Get<uint16_t>() != (1u << pairs) - 1) throw Unreadable{"packed weights"};
      if (is_one && in.Get<uint16_t>() != pairs - 1) throw Unreadable{"packed weights"};
      std::vector<double> half = in.Doubles(is_one ? 1 : pairs);
      half.resize(pairs, half[0]);
      weights.insert(weights.end(), half.begin(), half.end());
      if (columns % 2) weights.push_back(in.Get<double>());
      weights.insert(weights.end(), half.rbegin(), half.rend());
    }
  }
  if (!std::ranges::all_of(weights, is_weight)) throw Unreadable{"packed weights"};
  return weights;
}

MeasuredSurface ReadSpline(ObjectReader& in) {
  const SplineBasis u = ReadBasis(in), v = ReadBasis(in);
  // The flag takes two bytes in these two forms, and is a whole number in the others.
  const bool is_rational = in.Is(Form::Older) || in.Is(Form::Plain) ? in.Get<uint16_t>() : in.Whole();
  const std::vector<gp_Pnt> poles = ReadPoints(in.bytes(), u.Poles() * v.Poles());
  const std::vector<double> weights = !is_rational          ? std::vector<double>()
                                      : in.Is(Form::Packed) ? ReadPackedWeights(in, u.Poles(), v.Poles())
                                                            : in.Doubles(poles.size());
  const Domain range = in.Is(Form::Packed) ? ReadUsedPart(in, u, v) : Domain{u.Range(), v.Range()};
  return {MakeSurface({u.degree, v.degree}, poles, weights, u.Poles(), u.knots, v.knots), range};
}

// Lines from one border to another one. Faces may reach a bit farther than told.
MeasuredSurface ReadRuled(ObjectReader& in) {
  constexpr size_t kNumbers = 6;
  constexpr double kBeyond = 0.25;  // of its width
  in.Whole();
  const std::vector<double> knots = ReadBasis(in).knots.values;
  const std::vector<double> rows = in.Doubles(3 * kNumbers * knots.size());
  const Domain range{in.Range(), in.Range()};
  const Interval borders = in.Range();  // their parameters
  if (!(borders.Length() > 0)) throw Unreadable{"ruled surface without width"};
  const std::vector<gp_Pnt> border = QuinticPoles(knots, BentPoints(rows, kNumbers, 0)),
                            second = QuinticPoles(knots, BentPoints(rows, kNumbers, 3));
  // With borders at 0 and 10 and v from 0 to 10, the poles lie at -2.5 and 12.5, that is at -0.25
  // and 1.25 of the way between the borders. The range itself stays as told.
  const double more = kBeyond * range.v.Length(), ends[] = {range.v.min - more, range.v.max + more};
  std::vector<gp_Pnt> poles;
  for (size_t i = 0; i < border.size(); ++i)
    for (const double along : ends)
      poles.emplace_back(border[i].XYZ() +
                         (second[i].XYZ() - border[i].XYZ()) * ((along - borders.min) / borders.Length()));
  const Knots along{{ends[0], ends[1]}, {2, 2}};
  return {MakeSurface({5, 1}, poles, {}, border.size(), QuinticKnots(knots), along), range};
}

// Across it the file counts along the arc, and our surface as a rational curve does.
MeasuredSurface ReadFillet(ObjectReader& in) {
  constexpr double kStep = 1e-5;  // of its size
  in.Whole();
  const std::vector<double> knots = ReadBasis(in).knots.values;
  const Fillet fillet(knots, in.Doubles(3 * Fillet::kNumbers * knots.size()));
  const Domain range{in.Range(), in.Range()};
  // Works on a copy of the fillet, so it may be called long after this function has returned.
  const auto own = [=](double u, double v) {
    const auto at = [&](double along, double across) {
      return fillet.At(along, (across - range.v.min) / range.v.Length());
    };
    // Stays within the knots: at the ends the difference becomes one-sided, and is divided by the
    // distance really taken.
    const double before = std::max(u - kStep * range.u.Length(), knots.front());
    const double after = std::min(u + kStep * range.u.Length(), knots.back()), step = kStep * range.v.Length();
    return SurfacePoint{at(u, v), (at(after, v) - at(before, v)) / (after - before),
                        (at(u, v + step) - at(u, v - step)) / (2 * step)};
  };
  return {fillet.Surface(), range, {}, {}, false, own};
}

}  // namespace

SurfacePoint MeasuredSurface::At(double u, double v) const {
  if (own) return own(u, v);
  // If turned, the file's v goes in as our u, and the derivatives trade places on their way out.
  // They are then scaled by the maps, as the chain rule asks: on a cylinder of radius 2, one of
  // length 2 becomes 1.
  double ours[] = {u_map(u), v_map(v)};
  gp_Pnt point;
  gp_Vec along[2];
  surface->D1(ours[is_turned], ours[!is_turned], point, along[is_turned], along[!is_turned]);
  return {point.XYZ(), along[0].XYZ() * u_map.a, along[1].XYZ() * v_map.a};
}

MeasuredSurface ReadSurface(const ModellerObject& object) {
  ObjectReader in(object);
  const auto read = [&](auto function, auto... more) {
    // References come before the content, so they have to be passed first. Types without a reader
    // here aren't read at all and give an empty result.
    in.KnownReferences(0);
    return function(in, more...);
  };
  switch (object.type) {
    case ModellerObject::Plane:
      return read(ReadPlane);
    case ModellerObject::Cylinder:
      return read(ReadCylinder);
    case ModellerObject::Cone:
    case ModellerObject::Sphere:
    case ModellerObject::Torus:
      return read(ReadRound, object.type);
    case ModellerObject::Spline:
      return read(ReadSpline);
    case ModellerObject::Ruled:
      return read(ReadRuled);
    case ModellerObject::Rolled:
      return read(ReadFillet);
    default:
      return {};
  }
}

MeasuredSurface Parallel(const MeasuredSurface& surface, double distance) {
  if (surface.own) throw Unreadable{"surface beside a fillet"};
  MeasuredSurface parallel = surface;
  // A turned surface has its normal on the other side, so a distance of 3 becomes -3. Range and
  // maps stay, and a point keeps its parameters.
  const Handle(Geom_OffsetSurface) offset =
      new Geom_OffsetSurface(surface.surface, surface.is_turned ? -distance : distance);
  parallel.surface = offset->Surface();  // that of a plane is a plane
  if (parallel.surface.IsNull()) parallel.surface = offset;
  return parallel;
}

MeasuredSurface Stretched(const MeasuredSurface& surface, const gp_Mat& matrix, const gp_XYZ& way,
                          const Domain& range) {
  const auto moved = [=](const SurfacePoint& place) {
    return SurfacePoint{place.point * matrix + way, place.along_u * matrix, place.along_v * matrix};
  };
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface.surface);
  // Other kinds, such as a cylinder, needn't stay what they are under a matrix, so they are
  // sampled. That happens in the file's parameters, and the result needs no maps.
  if (spline.IsNull())
    return {Sampled([&](double u, double v) { return moved(surface.At(u, v)); }, surface.range), range};
  MeasuredSurface stretched = surface;
  stretched.range = range;
  // The given surface may be in use elsewhere, so a copy is changed. Moving the poles moves a
  // spline exactly, and weights, knots and maps remain valid.
  const auto copy = Handle(Geom_BSplineSurface)::DownCast(spline->Copy());
  for (int i = 1; i <= copy->NbUPoles(); ++i)
    for (int k = 1; k <= copy->NbVPoles(); ++k) copy->SetPole(i, k, copy->Pole(i, k).XYZ() * matrix + way);
  stretched.surface = copy;
  if (surface.own) stretched.own = [=, own = surface.own](double u, double v) { return moved(own(u, v)); };
  return stretched;
}

}  // namespace kvn::kernel::catia
