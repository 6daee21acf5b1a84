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
#include "kernel/formats/shared/bytes.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::catia {
namespace {

// Newer files have plain whole numbers. Others put small ones into a byte, which tells of larger ones how long they are.
class Numbers {
 public:
  explicit Numbers(std::string_view bytes)
      : in_(bytes), is_packed_(bytes.substr(1, 3) != std::string_view("\0\0\0", 3)) {}

  bool is_packed() const { return is_packed_; }
  Bytes& bytes() { return in_; }

  uint32_t Whole() {
    constexpr uint8_t kIsSmall = 1, kLongest = 4;
    if (!is_packed_) return in_.Get<uint32_t>();
    const auto first = in_.Get<uint8_t>();
    if (first % 4 == kIsSmall) return first / 4;
    if (first % 4 != 0 || first / 4 > kLongest) throw Unreadable{"number of a surface"};
    uint32_t number = 0, shift = 0;
    for (const char byte : in_.Take(first / 4)) number |= uint32_t{static_cast<uint8_t>(byte)} << shift, shift += 8;
    return number;
  }

 private:
  Bytes in_;
  const bool is_packed_;
};

struct Direction {
  uint32_t degree = 0;
  Knots knots = {};
  size_t poles = 0;
};

Direction ReadDirection(Numbers& in) {
  constexpr uint32_t kSmoothest = 5, kMost = 25;  // those of degree 5 are smooth to the second derivative
  constexpr uint8_t kBeginsAtFirst = 4;
  Direction direction;
  direction.degree = in.Whole();
  if (direction.degree < 1 || direction.degree > kMost) throw Unreadable{"degree of a surface"};
  const uint32_t count = in.Whole();
  if (!(in.bytes().Get<uint8_t>() & kBeginsAtFirst)) in.Whole();
  direction.knots.values = in.bytes().List<double>(count);
  if (count < 2) throw Unreadable{"surface without knots"};
  direction.knots.multiplicities.assign(count, direction.degree == kSmoothest ? 3 : 1);
  direction.knots.multiplicities.front() = direction.knots.multiplicities.back() =
      static_cast<int>(direction.degree) + 1;
  for (const int times : direction.knots.multiplicities) direction.poles += times;
  direction.poles -= direction.degree + 1;
  return direction;
}

// Along the normal of the surface, where it is the same for all points.
std::optional<double> HeightAbove(const Handle(Geom_Surface)& surface, const std::vector<gp_XYZ>& points,
                                  double tolerance) try {
  FlatSurface flat(surface);
  std::optional<double> height;
  for (const gp_XYZ& point : points) {
    const gp_Pnt2d uv = flat.Foot(point, nullptr);
    gp_Pnt foot;
    gp_Vec du, dv;
    surface->D1(uv.X(), uv.Y(), foot, du, dv);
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

}  // namespace

void ExactSurfaces::Add(std::string_view spline) {
  Numbers in(spline);
  const Direction u = ReadDirection(in);
  if (!in.is_packed()) in.bytes().Pass(1);
  const Direction v = ReadDirection(in);
  in.bytes().Pass(in.is_packed() ? 1 : 3);
  const std::vector<double> numbers = in.bytes().List<double>(3 * u.poles * v.poles);
  std::vector<gp_Pnt> poles;
  Known known;
  for (size_t i = 0; i < numbers.size(); i += 3) {
    poles.emplace_back(numbers[i], numbers[i + 1], numbers[i + 2]);
    known.box.Extend(Vec3{numbers[i], numbers[i + 1], numbers[i + 2]});
  }
  known.surface =
      MakeSurface({static_cast<int>(u.degree), static_cast<int>(v.degree)}, poles, {}, u.poles, u.knots, v.knots);
  known_.push_back(known);
}

// Records of two families, one for small contents. Their heads differ in length, as the first byte tells.
ExactSurfaces::ExactSurfaces(std::string_view modelled) {
  constexpr uint8_t kLong = 0xa5, kShort = 0xb2, kSpline = 0x34;
  constexpr std::string_view kMarks = "\x03\x13\x83";
  for (size_t at = 0; at + 8 < modelled.size();) {
    const auto byte = [&](size_t i) { return static_cast<uint8_t>(modelled[at + i]); };
    const bool is_long = byte(0) >= kLong && byte(0) < kLong + 3, is_short = byte(0) >= kShort && byte(0) < kShort + 3;
    const size_t head = is_long ? 8 + byte(0) - kLong : 5 + byte(0) - kShort;
    const size_t size = is_long ? Bytes(modelled.substr(at + 3)).Get<uint32_t>() : byte(3);
    const bool is_record = (is_long || is_short) && kMarks.find(modelled[at + 1]) != kMarks.npos &&
                           head <= modelled.size() - at && size <= modelled.size() - at - head;
    if (is_record && byte(2) == kSpline) try {
        Add(modelled.substr(at + head, size));
      } catch (const Unreadable&) {  // a face that lies on it will miss it
      } catch (const Standard_Failure& failure) {
        ThrowIfOutOfMemory(failure);
      }
    at += is_record ? head + size : 1;
  }
}

ExactFace ExactSurfaces::FaceOn(const Outline& outline, const Outline::Face& face) const {
  constexpr size_t kSamples = 12;
  const double tolerance = 1e-6 * std::max(outline.size, 1.);
  std::vector<gp_XYZ> samples;
  Box box;
  for (size_t i = 0; i < face.triangles.size(); i += std::max<size_t>(face.triangles.size() / kSamples, 1)) {
    const gp_XYZ& point = samples.emplace_back(outline.points[face.triangles[i][i % 3]]);
    box.Extend(Vec3{point.X(), point.Y(), point.Z()});
  }
  if (samples.empty()) throw Unreadable{"face without triangles"};
  const Vec3 margin{tolerance, tolerance, tolerance};
  for (const Known& known : known_) {
    if (!Box{known.box.min - margin, known.box.max + margin}.Contains(box)) continue;
    if (const auto height = HeightAbove(known.surface, samples, tolerance); height && std::abs(*height) <= tolerance)
      return {known.surface, {}, FollowsNormal(outline, face, known.surface)};
  }
  for (const Known& known : known_)  // walls have such faces on their other side
    if (const auto height = HeightAbove(known.surface, samples, tolerance)) {
      const Handle(Geom_Surface) offset = new Geom_OffsetSurface(Extended(known.surface, std::abs(*height)), *height);
      return {offset, {}, FollowsNormal(outline, face, offset)};
    }
  throw Unreadable{"surface that isn't known"};
}

}  // namespace kvn::kernel::catia
