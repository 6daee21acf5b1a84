/*
 * Reads the surfaces of a body's faces and then the curves of its edges, in the order of the
 * outline. The stream gives centers, radii and parts of an axis; which way a surface looks, what
 * is missing of its axis and where its seam goes are worked out from the triangles of the face.
 * Records are matched to the outline by their order alone, so each has to be passed to its very
 * end, or all that follow are misread. A kind that isn't known leaves a face without a surface and
 * an edge free.
 */
#include "kernel/formats/catia/outline_geometry.h"

#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <cmath>
#include <functional>
#include <numbers>

#include "kernel/bodies/flat_surface.h"
#include "kernel/formats/catia/scene.h"

namespace kvn::kernel::catia {
namespace {

enum Kind : uint16_t {
  Free = 0,
  Plane = 0x3332,
  Cylinder = 0x3333,
  Cone = 0x3334,
  Sphere = 0x3335,
  Line = 0x3336,
  Circle = 0x3337,
  Torus = 0x3338
};

// These numbers have their high byte first, those around them last.
class Numbers {
 public:
  // Takes the whole record out of the stream at once, so the stream stands behind it however many
  // of its numbers are read later. A record too short for a kind stays free.
  explicit Numbers(Bytes& stream) : object_(stream.Get<uint32_t>()), in_(Taken(stream), true) {
    if (in_.left() >= 2) kind_ = in_.Get<uint16_t>();
  }

  uint32_t object() const { return object_; }  // by this number the modeller knows it
  uint16_t kind() const { return kind_; }
  double Next() {
    const auto next = in_.Get<float>();
    if (!std::isfinite(next)) throw Unreadable{"number of a surface"};
    return Meant(next);
  }
  gp_XYZ Point() {
    const double x = Next(), y = Next();
    return {x, y, Next()};
  }

 private:
  static std::string_view Taken(Bytes& stream) {
    constexpr uint16_t kNoneInOlder = 0xFFFF;
    const auto size = stream.Get<uint16_t>();
    return stream.Take(size == kNoneInOlder ? 0 : size);
  }

  // Has to be declared before in_: members are initialized in this order, and both read from the
  // stream.
  const uint32_t object_;
  Bytes in_;
  uint16_t kind_ = Free;
};

constexpr size_t kBoundsAndSense = 41;  // behind the numbers of a face; that of cones depends on how they were made

// Where the faces begin.
Bytes FacesIn(const Outline& outline, std::string_view stream) {
  constexpr size_t kHead = 9;
  Bytes in(stream);
  in.Pass(outline.geometry);
  SmallNumber(in);  // of the bytes that follow
  in.Pass(kHead);
  return in;
}

// Holds for an axis of length 1 and a point measured from a place on it: (3, 4, 7) and the z axis
// give (4, -3, 0), which is 5 long.
double FromAxis(const gp_XYZ& point, const gp_XYZ& axis) { return point.Crossed(axis).Modulus(); }

// Reads a single face. Placed, Middle and Height measure from at_, and Height along the axis in
// exact_ too, so these have to be set before they are called.
class FaceReader {
 public:
  FaceReader(const Outline& outline, const Outline::Face& face) : outline_(outline), face_(face) {}

  ExactFace Read(Bytes& stream) {
    Numbers numbers(stream);
    stream.Pass(kBoundsAndSense);
    exact_.object = numbers.object();
    if (numbers.kind() == Plane) {
      MakePlane();
    } else if (numbers.kind() == Sphere) {
      at_ = numbers.Point();
      const gp_XYZ middle = Middle();
      // Any direction square to the middle of the face will do as axis: the poles are then a
      // quarter turn away from it. A whole sphere may have no middle, and takes x instead.
      const gp_XYZ axis = gp_Ax2(gp::Origin(), middle.Modulus() > 0 ? middle : gp_XYZ(1, 0, 0)).XDirection().XYZ();
      exact_.surface = new Geom_SphericalSurface(Placed(axis), numbers.Next());
    } else if (numbers.kind() == Cylinder || numbers.kind() == Cone || numbers.kind() == Torus) {
      MakeRound(numbers);
    }
    // Needs the finished surface, as it compares its normals with the triangles.
    if (!exact_.surface.IsNull()) exact_.follows_normal = FollowsNormal(outline_, face_, exact_.surface);
    return exact_;
  }

 private:
  using Gap = std::function<double(const gp_XYZ& axis, const gp_XYZ& point)>;  // between the surface and a point

  void MakePlane() {
    gp_XYZ normal = face_.normal;
    // Each product is as long as twice the area of its triangle, so thin ones with a poor normal
    // hardly count.
    if (normal.Modulus() < 0.5)  // it is drawn like a bent face
      for (const auto& [a, b, c] : face_.triangles)
        normal += (outline_.points[b] - outline_.points[a]).Crossed(outline_.points[c] - outline_.points[a]);
    if (!(normal.Modulus() > 0)) throw Unreadable{"plane without normal"};
    exact_.axis = normal.Normalized();
    exact_.surface = new Geom_Plane(Meant(outline_.points[face_.triangles[0][0]]), exact_.axis);
  }

  void MakeRound(Numbers& numbers) {
    at_ = numbers.Point();
    // The sign of the size belongs to the axis, and only its amount is the radius, or the half
    // angle of a cone.
    const double x = numbers.Next(), y = numbers.Next(), size = numbers.Next(), radius = std::abs(size);
    if (numbers.kind() == Cylinder) {
      FindAxis(x, y, size, [=](const gp_XYZ& axis, const gp_XYZ& p) { return FromAxis(p, axis) - radius; });
      exact_.surface = new Geom_CylindricalSurface(Placed(exact_.axis), radius);
    } else if (numbers.kind() == Torus) {
      const double minor = numbers.Next();
      // The distance from the circle in the middle of the tube, less the tube's radius. With radii
      // 10 and 2, a point 12 away from the axis at height 0 gives 2 - 2 = 0.
      FindAxis(x, y, size, [=](const gp_XYZ& axis, const gp_XYZ& p) {
        return std::hypot(FromAxis(p, axis) - radius, p.Dot(axis)) - minor;
      });
      exact_.surface = new Geom_ToroidalSurface(Placed(exact_.axis), radius, minor);
    } else {
      // A half angle is always less than a quarter turn, so a larger number can't be one, and the
      // angle has to come from the triangles.
      const bool is_told = radius < std::numbers::pi / 2;
      const double angle = is_told ? radius : FindTip(x, y, size), sine = std::sin(angle), cosine = std::cos(angle);
      if (is_told)
        FindAxis(x, y, size,
                 [=](const gp_XYZ& axis, const gp_XYZ& p) { return FromAxis(p, axis) * cosine - p.Dot(axis) * sine; });
      // The farthest height of the face becomes the place of the cone. At -4 with a slope of 0.5
      // the axis is turned round, the place moves 4 along it, and the radius there is 2.
      const double height = Height();  // away from the tip, where a cone has no normal
      if (height < 0) exact_.axis.Reverse();
      at_ += exact_.axis * std::abs(height);
      exact_.surface = new Geom_ConicalSurface(Placed(exact_.axis), angle, std::abs(height) * sine / cosine);
    }
  }

  // Older files don't tell a cone's half angle, and start anywhere on its axis.
  double FindTip(double x, double y, double sign) {
    constexpr double kSmall = 1e-3;  // what the rounding of the others may leave of the third part
    const double z = std::sqrt(std::max(1 - x * x - y * y, 0.));
    // Rounding of 1e-7 in x * x alone can leave a third part of about 3e-4, so one below kSmall is
    // taken for none.
    exact_.axis = gp_XYZ(x, y, z < kSmall ? 0 : std::copysign(z, sign)).Normalized();
    using Place = std::pair<double, double>;  // along the axis, and away from it
    Place low(HUGE_VAL, 0), high(-HUGE_VAL, 0);
    for (const auto& triangle : face_.triangles)
      for (const uint32_t corner : triangle) {
        const gp_XYZ point = outline_.points[corner] - at_;
        const Place place(point.Dot(exact_.axis), FromAxis(point, exact_.axis));
        low = std::min(low, place), high = std::max(high, place);
      }
    // From the lowest and the highest corner along the axis. If they are 3 away from it at 2, and
    // 5 away at 6, the slope is 0.5 and the tip is at 2 - 3 / 0.5 = -4. Without a difference in
    // height or in distance there is no cone.
    const double slope = (high.second - low.second) / (high.first - low.first);
    if (!std::isfinite(slope) || slope == 0) throw Unreadable{"cone without an angle"};
    at_ += exact_.axis * (low.first - low.second / slope);
    return std::atan(std::abs(slope));
  }

  // Of its third part only the sign is told, as that of the size. Where it is small, the others don't tell it exactly,
  // but points of the surface do.
  void FindAxis(double x, double y, double sign, const Gap& gap) {
    constexpr double kSmall = 0.05, kStep = 1e-6, kNothing = 1e-6;
    constexpr int kRounds = 4;
    double z = std::copysign(std::sqrt(std::max(1 - x * x - y * y, 0.)), sign);
    // A root near zero magnifies errors: at z = 0.01, one of 1e-7 in x becomes about 1e-5. So z is
    // moved until the corners fit the surface best, by least squares with slopes taken over a tiny
    // step. A z that is large enough is left alone.
    for (int round = 0; round < kRounds && std::abs(z) < kSmall; ++round) {
      const gp_XYZ now = gp_XYZ(x, y, z).Normalized(), next = gp_XYZ(x, y, z + kStep).Normalized();
      double wish = 0, weight = 0;
      for (const auto& triangle : face_.triangles)
        for (const uint32_t corner : triangle) {
          const gp_XYZ point = outline_.points[corner] - at_;
          const double here = gap(now, point), slope = (gap(next, point) - here) / kStep;
          wish -= here * slope, weight += slope * slope;
        }
      // No corner moves nearer or farther as the axis tilts, so nothing can be learned and
      // dividing would fail.
      if (!(weight > 0)) break;
      z += wish / weight;
    }
    if (std::abs(z) < kNothing) z = 0;
    exact_.axis = gp_XYZ(x, y, z).Normalized();
  }

  // A sum rather than a mean, which is enough for callers that use only its direction and the
  // ratio of its parts.
  gp_XYZ Middle() const {  // of the face, from the place of its surface
    gp_XYZ middle;
    for (const auto& triangle : face_.triangles)
      for (const uint32_t corner : triangle) middle += outline_.points[corner] - at_;
    return middle;
  }

  // So that its seam is on the other side, and poles as well.
  gp_Ax3 Placed(const gp_XYZ& axis) const {
    // The part of the middle that is square to the axis. For a face that goes all round it nearly
    // vanishes, and then any direction will do for the seam.
    const gp_XYZ middle = Middle(), across = middle - axis * middle.Dot(axis);
    return across.Modulus() > 1e-3 * middle.Modulus() ? gp_Ax3(at_, axis, across.Reversed()) : gp_Ax3(at_, axis);
  }

  double Height() const {
    double height = 0;
    for (const auto& triangle : face_.triangles)
      for (const uint32_t corner : triangle)
        if (const double one = (outline_.points[corner] - at_).Dot(exact_.axis); std::abs(one) > std::abs(height))
          height = one;
    return height;
  }

  const Outline& outline_;
  const Outline::Face& face_;
  ExactFace exact_;
  gp_XYZ at_;
};

ExactEdge ReadEdge(Bytes& stream) {
  constexpr uint8_t kEdge = 0x60, kOlderEdge = 0x52;  // which doesn't tell its faces
  ExactEdge edge;
  const auto mark = stream.Get<uint8_t>();
  if (mark != kEdge && mark != kOlderEdge) throw Unreadable{"edges that don't fit their body"};
  Numbers numbers(stream);
  if (numbers.kind() == Line) {
    edge.kind = ExactEdge::Kind::Line;
  } else if (numbers.kind() == Circle) {
    edge.kind = ExactEdge::Kind::Circle;
    edge.center = numbers.Point();
    edge.radius = numbers.Next();
  }
  // An older edge must not keep the zeros it starts with, since these would name the first face.
  // The number put there instead is no face's, so the triangles alone tell what is beside it.
  for (uint32_t& face : edge.faces) face = mark == kEdge ? SmallNumber(stream) : ExactEdge::kAnyFace;
  return edge;
}

}  // namespace

bool FollowsNormal(const Outline& outline, const Outline::Face& face, const Handle(Geom_Surface)& surface) {
  constexpr size_t kSamples = 12;
  FlatSurface flat(surface);
  double along = 0;
  // With 30 triangles the step is 30 / 12 = 2, and 15 are looked at; with fewer than 24 it is
  // every one.
  for (size_t i = 0; i < face.triangles.size(); i += std::max<size_t>(face.triangles.size() / kSamples, 1)) {
    const auto& [a, b, c] = face.triangles[i];
    const gp_XYZ &p = outline.points[a], &q = outline.points[b], &r = outline.points[c];
    const gp_Pnt2d uv = flat.Foot(p, nullptr);  // the middle may be far off the surface
    gp_Pnt foot;
    gp_Vec du, dv;
    surface->D1(uv.X(), uv.Y(), foot, du, dv);
    // A pole or the tip of a cone has no normal and is left out. The others count by the area of
    // their triangles, so a few bad small ones don't turn the result.
    if (const gp_XYZ normal = du.Crossed(dv).XYZ(); normal.Modulus() > 0)
      along += normal.Dot((q - p).Crossed(r - p)) / normal.Modulus();
  }
  return along > 0;
}

std::vector<uint32_t> FaceNumbersOf(const Outline& outline, std::string_view stream) {
  Bytes in = FacesIn(outline, stream);
  std::vector<uint32_t> numbers;
  for (size_t i = 0; i < outline.faces.size(); ++i) {
    // Making it already passes the numbers, whatever their size; the rest has to be passed just as
    // FaceReader does.
    numbers.push_back(Numbers(in).object());
    in.Pass(kBoundsAndSense);
  }
  return numbers;
}

ExactGeometry GeometryOf(const Outline& outline, std::string_view stream) {
  // Such a face begins with a zero byte and an edge with one of its two marks, so the first byte
  // tells where the edges start.
  constexpr size_t kCoarserMesh = 47;  // which is a face without a number
  Bytes in = FacesIn(outline, stream);
  ExactGeometry geometry;
  for (const Outline::Face& face : outline.faces) geometry.faces.push_back(FaceReader(outline, face).Read(in));
  while (in.left() > 0 && in.rest()[0] == '\0') in.Pass(kCoarserMesh);
  for (size_t i = 0; i < outline.edges.size(); ++i) geometry.edges.push_back(ReadEdge(in));
  return geometry;
}

}  // namespace kvn::kernel::catia
