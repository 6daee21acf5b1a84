#include "kernel/formats/catia/exact_surfaces.h"

#include <Geom_BSplineSurface.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Standard_Failure.hxx>
#include <algorithm>
#include <cmath>
#include <optional>

#include "kernel/bodies/flat_surface.h"
#include "kernel/bodies/longer_splines.h"
#include "kernel/formats/catia/exact_records.h"
#include "kernel/formats/catia/exact_stored.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::catia {
namespace {

constexpr double kSame = 1e-3, kImported = 1e-2;  // what the modeller can't tell apart; how well others did it

// Where a wall ends, one of its sides may be longer than the other.
Handle(Geom_Surface) Longer(const Handle(Geom_Surface)& surface, double length) {
  double u1, u2, v1, v2;
  surface->Bounds(u1, u2, v1, v2);
  const gp_Pnt corner = surface->Value(u1, v1);
  const auto longer = [&](double first, double last, const gp_Pnt& end) {
    const double more = length * (last - first) / std::max(corner.Distance(end), length);
    return Interval{first - more, last + more};
  };
  return Extended(surface, {longer(u1, u2, surface->Value(u2, v1)), longer(v1, v2, surface->Value(u1, v2))});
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

}  // namespace

ExactSurfaces::Samples ExactSurfaces::SamplesOf(const Outline& outline, const Outline::Face& face) {
  constexpr size_t kTriangles = 6;
  Samples samples;
  // All corners: one of each may lie on a single edge, which other faces have as well.
  for (size_t i = 0; i < face.triangles.size(); i += std::max<size_t>(face.triangles.size() / kTriangles, 1))
    for (const uint32_t corner : face.triangles[i]) {
      const gp_XYZ& point = samples.points.emplace_back(outline.points[corner]);
      samples.box.Extend(Vec3{point.X(), point.Y(), point.Z()});
    }
  if (samples.points.empty()) throw Unreadable{"face without triangles"};
  return samples;
}

ExactSurfaces::ExactSurfaces(std::string_view modelled) {
  const ExactObjects objects(modelled);
  std::unordered_map<uint32_t, size_t> places;
  for (const ExactObject& object : objects.all()) try {
      const Handle(Geom_Surface) surface = StoredSurface(objects, object);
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

void ExactSurfaces::Complete(ExactFace& exact, const Outline& outline, const Outline::Face& face) {
  exact.surface = SurfaceOf(exact.object, SamplesOf(outline, face), std::max(kSame, 1e-6 * outline.size));
  exact.follows_normal = FollowsNormal(outline, face, exact.surface);
}

Handle(Geom_Surface) ExactSurfaces::SurfaceOf(uint32_t face, const Samples& samples, double usual) {
  const Vec3 margin{kImported, kImported, kImported};
  const auto has_all = [&](const Known& known, double tolerance) {
    if (!Box{known.box.min - margin, known.box.max + margin}.Contains(samples.box)) return false;
    const auto height = HeightAbove(known, samples.points, tolerance);
    return height && std::abs(*height) <= tolerance;
  };
  const auto own = of_faces_.find(face);
  if (own != of_faces_.end() && has_all(known_[own->second], kImported)) return known_[own->second].surface;
  for (const double tolerance : {usual, kImported})
    for (const Known& known : known_)
      if (has_all(known, tolerance)) return known.surface;
  for (const Known& known : known_)  // walls have such faces on their other side
    if (known.surface->IsKind(STANDARD_TYPE(Geom_BSplineSurface)))
      if (const auto height = HeightAbove(known, samples.points, usual)) {
        const Handle(Geom_Surface) longer = Longer(known.surface, std::abs(*height));
        if (HasNormalsEverywhere(*longer)) return new Geom_OffsetSurface(longer, *height);
      }
  throw Unreadable{"surface that isn't known"};
}

}  // namespace kvn::kernel::catia
