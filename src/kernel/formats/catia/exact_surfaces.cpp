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
#include "kernel/formats/shared/bytes.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::catia {
namespace {

// How the modeller writes an object. Small whole numbers take one byte, which tells of larger ones how long they are;
// newer files have 4 bytes for each. Objects with a name of their own tell more.
enum class Form { Packed, Plain, Named };

class Numbers {
 public:
  Numbers(std::string_view bytes, Form form) : in_(bytes), form_(form) {}

  Form form() const { return form_; }
  Bytes& bytes() { return in_; }

  uint32_t Whole() {
    constexpr uint8_t kIsSmall = 1, kLongest = 4;
    if (form_ == Form::Plain) return in_.Get<uint32_t>();
    const auto first = in_.Get<uint8_t>();
    if (first % 4 == kIsSmall) return first / 4;
    if (first % 4 != 0 || first / 4 > kLongest) throw Unreadable{"number of a surface"};
    uint32_t number = 0, shift = 0;
    for (const char byte : in_.Take(first / 4)) number |= uint32_t{static_cast<uint8_t>(byte)} << shift, shift += 8;
    return number;
  }

 private:
  Bytes in_;
  const Form form_;
};

// Of knots: surfaces may be longer than what is used of them, and tell where that begins.
void ReadListHead(Numbers& in) {
  constexpr uint8_t kBeginsAtFirst = 4;
  const auto head = in.bytes().Get<uint8_t>();
  if (!(head & kBeginsAtFirst) && in.form() != Form::Named) in.Whole();
}

struct Direction {
  uint32_t degree = 0;
  Knots knots = {};
  size_t poles = 0;
};

Direction ReadDirection(Numbers& in) {
  constexpr uint32_t kSmoothest = 5, kMost = 25;  // those of degree 5 are smooth to the second derivative
  Direction direction;
  direction.degree = in.Whole();
  if (direction.degree < 1 || direction.degree > kMost) throw Unreadable{"degree of a surface"};
  if (in.form() == Form::Named) in.bytes().Pass(2);
  const uint32_t count = in.Whole();
  ReadListHead(in);
  direction.knots.values = in.bytes().List<double>(count);
  if (count < 2) throw Unreadable{"surface without knots"};
  std::vector<int>& times = direction.knots.multiplicities;
  times.assign(count, direction.degree == kSmoothest ? 3 : 1);
  times.front() = times.back() = static_cast<int>(direction.degree) + 1;
  if (in.form() == Form::Named)
    for (int& one : times) one = static_cast<int>(std::min(in.Whole(), direction.degree + 1));
  for (const int one : times) direction.poles += one;
  if (direction.poles <= direction.degree + 1) throw Unreadable{"surface without poles"};
  direction.poles -= direction.degree + 1;
  return direction;
}

Handle(Geom_Surface) ReadSpline(Numbers in) {
  constexpr uint8_t kIsRational = 4;
  if (in.form() == Form::Named) in.bytes().Pass(1);
  const Direction u = ReadDirection(in);
  if (in.form() == Form::Plain) in.bytes().Pass(1);
  const Direction v = ReadDirection(in);
  bool is_rational = in.bytes().Get<uint8_t>() & kIsRational;
  if (in.form() == Form::Plain) is_rational = in.bytes().Get<uint16_t>() > 0;
  const std::vector<double> numbers = in.bytes().List<double>(3 * u.poles * v.poles);
  if (is_rational && in.form() == Form::Packed && in.bytes().Get<uint8_t>() != 0) throw Unreadable{"packed weights"};
  const std::vector<double> weights = in.bytes().List<double>(is_rational ? u.poles * v.poles : 0);
  std::vector<gp_Pnt> poles;
  for (size_t i = 0; i < numbers.size(); i += 3) poles.emplace_back(numbers[i], numbers[i + 1], numbers[i + 2]);
  return MakeSurface({static_cast<int>(u.degree), static_cast<int>(v.degree)}, poles, weights, u.poles, u.knots,
                     v.knots);
}

Handle(Geom_Surface) ReadFillet(Numbers in) {
  if (in.form() == Form::Named) throw Unreadable{"fillet with a name"};
  const uint32_t count = in.Whole();
  in.Whole(), in.Whole();  // the degree, which is always 5; the count once more
  ReadListHead(in);
  std::vector<double> knots = in.bytes().List<double>(count);
  if (in.form() == Form::Plain) in.bytes().Pass(1);
  return BallWay(std::move(knots), in.bytes().List<double>(3 * BallWay::kNumbers * size_t{count})).Surface();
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

void ExactSurfaces::Add(const Handle(Geom_Surface)& surface) {
  const auto spline = Handle(Geom_BSplineSurface)::DownCast(surface);
  Known known{surface, {}};
  for (int i = 1; i <= spline->NbUPoles(); ++i)
    for (int j = 1; j <= spline->NbVPoles(); ++j) {
      const gp_Pnt pole = spline->Pole(i, j);
      known.box.Extend(Vec3{pole.X(), pole.Y(), pole.Z()});
    }
  known_.push_back(known);
}

// Objects are in records of several families: short ones, long ones, both with a name or without.
ExactSurfaces::ExactSurfaces(std::string_view modelled) {
  constexpr uint8_t kLong = 0xa5, kNamedLong = 0xa8, kShort = 0xb2, kNamedShort = 0xb5;
  enum Type : uint8_t { Fillet = 0x32, Spline = 0x34 };
  constexpr std::string_view kMarks = "\x03\x13\x83";
  for (size_t at = 0; at + 11 < modelled.size();) {
    const auto byte = [&](size_t i) { return static_cast<uint8_t>(modelled[at + i]); };
    const uint8_t family = byte(0);
    const bool is_long = family >= kLong && family <= kNamedLong, is_short = family >= kShort && family <= kNamedShort;
    const bool is_named = family == kNamedLong || family == kNamedShort;
    const size_t name = is_named ? 4 : family - (is_long ? kLong : kShort) + 1, head = (is_long ? 7 : 4) + name;
    const size_t size = is_long ? Bytes(modelled.substr(at + 3)).Get<uint32_t>() : byte(3);
    const bool is_record = (is_long || is_short) && kMarks.find(modelled[at + 1]) != kMarks.npos &&
                           head <= modelled.size() - at && size <= modelled.size() - at - head;
    if (is_record && (byte(2) == Spline || byte(2) == Fillet)) try {
        const std::string_view content = modelled.substr(at + head, size);
        const bool is_plain = content.substr(1, 3) == std::string_view("\0\0\0", 3);
        const Numbers numbers(content, is_named ? Form::Named : is_plain ? Form::Plain : Form::Packed);
        Add(byte(2) == Spline ? ReadSpline(numbers) : ReadFillet(numbers));
      } catch (const Unreadable&) {  // a face that lies on it will miss it
      } catch (const Standard_Failure& failure) {
        ThrowIfOutOfMemory(failure);
      }
    at += is_record ? head + size : 1;
  }
}

ExactFace ExactSurfaces::FaceOn(const Outline& outline, const Outline::Face& face) const {
  constexpr size_t kSamples = 12;
  constexpr double kSame = 1e-3;  // what the modeller can't tell apart
  const double tolerance = std::max(kSame, 1e-6 * outline.size);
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
