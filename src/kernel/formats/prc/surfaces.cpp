#include "kernel/formats/prc/geometry.h"

namespace kvn::kernel::prc {

namespace {

template <class S>
void NurbsFields(S& s, SurfaceNurbs& n) {
  bool is_rational = !n.weights.empty();
  s.Bit(is_rational);
  s.Uint(n.u_degree), s.Uint(n.v_degree);
  uint32_t last_u = 0, last_v = 0, last_u_knot = 0, last_v_knot = 0;
  if constexpr (!S::kReads) {
    last_u = static_cast<uint32_t>(n.UCount() - 1), last_v = static_cast<uint32_t>(n.VCount() - 1);
    last_u_knot = static_cast<uint32_t>(n.u_knots.size() - 1),
    last_v_knot = static_cast<uint32_t>(n.v_knots.size() - 1);
  }
  for (uint32_t* last : {&last_u, &last_v, &last_u_knot, &last_v_knot}) s.Uint(*last);
  const uint64_t count = (uint64_t{last_u} + 1) * (uint64_t{last_v} + 1);
  for (size_t i = 0; i < count; ++i) {
    if constexpr (S::kReads) n.control_points.emplace_back();
    double weight = is_rational && !S::kReads ? n.weights[i] : 1;
    Vec3 point = Stored(s, n.control_points[i] * weight, false);
    s.Vector(point);
    if (is_rational) s.Double(weight);
    if constexpr (S::kReads) {
      n.control_points[i] = is_rational && weight != 0 ? point * (1 / weight) : point;
      if (is_rational) n.weights.push_back(weight);
    }
  }
  s.Repeat(size_t{last_u_knot} + 1, n.u_knots, [&](double& knot) { s.Double(knot); });
  s.Repeat(size_t{last_v_knot} + 1, n.v_knots, [&](double& knot) { s.Double(knot); });
  s.Uint(1), s.Uint(9);
}

// Two unit vectors whose cross product has the given direction.
void AxesAcross(Vec3 direction, Vec3& x, Vec3& y) {
  const Vec3 z = Normalized(direction);
  x = Normalized(std::abs(z.z) < 0.9 ? Cross({0, 0, 1}, z) : Cross({0, 1, 0}, z));
  y = Cross(z, x);
}

template <class S>
void Blend02Fields(S& s, SurfaceBlend02& b) {
  const auto surface = [&](size_t i) {
    Ref<Surface> part(As<Surface>(b.parts[i].get()));
    SurfacePointer(s, part);
    b.parts[i] = part;
  };
  const auto curve = [&](size_t i) {
    Ref<Curve> part(As<Curve>(b.parts[i].get()));
    CurvePointer(s, part);
    b.parts[i] = part;
  };
  surface(0), curve(1), surface(2), curve(3), curve(4);
  for (bool& sense : b.senses) s.Bit(sense);
  s.Double(b.radius1), s.Double(b.radius2);
  surface(5), surface(6);
  s.Byte(b.variant);
}

template <class S>
void Blend03Fields(S& s, SurfaceBlend03& b) {
  const size_t count = s.Count(b.parameters.size(), 20);
  const auto doubles = [&](std::vector<double>& values) {
    s.Repeat(count, values, [&](double& value) { s.Double(value); });
  };
  const auto vectors = [&](std::vector<Vec3>& values) {
    s.Repeat(3 * count, values, [&](Vec3& value) { s.Vector(value); });
  };
  doubles(b.parameters);
  s.Repeat(count, b.multiplicities, [&](uint32_t& value) { s.Int(value); });
  vectors(b.points), doubles(b.angles);
  vectors(b.tangents), doubles(b.angle_derivatives);
  vectors(b.second_derivatives), doubles(b.angle_second_derivatives);
  s.Double(b.rail2_parameter), s.Double(b.trim_min), s.Double(b.trim_max);
  for (uint32_t& value : b.integers) s.Int(value);
  for (bool& flag : b.flags) s.Byte(flag);
  s.Doubles(b.extra);
}

template <class S, class T>
void OwnFields(S& s, T& t) {
  if constexpr (std::is_same_v<T, SurfaceNurbs>) {
    NurbsFields(s, t);
  } else if constexpr (std::is_same_v<T, SurfaceCylinder> || std::is_same_v<T, SurfaceSphere>) {
    s.Double(t.radius);
  } else if constexpr (std::is_same_v<T, SurfaceCone>) {
    s.Double(t.radius), s.Double(t.semi_angle);
  } else if constexpr (std::is_same_v<T, SurfaceTorus>) {
    s.Double(t.major_radius), s.Double(t.minor_radius);
  } else if constexpr (std::is_same_v<T, SurfaceExtrusion>) {
    s.Vector(t.direction);
    CurvePointer(s, t.curve);
  } else if constexpr (std::is_same_v<T, SurfaceRevolution>) {
    Vec3 x, y;
    AxesAcross(t.axis_direction, x, y);
    s.Double(0.0);
    s.Vector(t.axis_origin), s.Vector(x), s.Vector(y);
    if constexpr (S::kReads) t.axis_direction = Cross(x, y);
    CurvePointer(s, t.curve);
  } else if constexpr (std::is_same_v<T, SurfaceRuled>) {
    CurvePointer(s, t.curve1), CurvePointer(s, t.curve2);
  } else if constexpr (std::is_same_v<T, SurfaceFromCurves>) {
    s.Vector(t.origin);
    CurvePointer(s, t.curve1), CurvePointer(s, t.curve2);
  } else if constexpr (std::is_same_v<T, SurfacePipe>) {
    CurvePointer(s, t.centre), CurvePointer(s, t.origin);
    s.Double(t.radius);
  } else if constexpr (std::is_same_v<T, SurfaceBlend01>) {
    CurvePointer(s, t.centre), CurvePointer(s, t.origin), CurvePointer(s, t.tangent);
  } else if constexpr (std::is_same_v<T, SurfaceOffset>) {
    SurfacePointer(s, t.base);
    s.Double(t.distance);
  } else if constexpr (std::is_same_v<T, SurfaceCylindrical>) {
    SurfacePointer(s, t.base);
    s.Double(0.0);
  } else if constexpr (std::is_same_v<T, SurfaceTransform>) {
    SurfacePointer(s, t.base);
    FunctionFields(s, t.function);
  } else if constexpr (std::is_same_v<T, SurfaceBlend02>) {
    Blend02Fields(s, t);
  } else if constexpr (std::is_same_v<T, SurfaceBlend03>) {
    Blend03Fields(s, t);
  }
}

// Where and how a surface is seen.
struct Seen {
  Frame frame;
  kernel::Domain domain;
  UvMap map;
};

template <class S>
void Coefficients(S& s, UvMap& map) {
  s.Double(map.u.a), s.Double(map.v.a), s.Double(map.u.b), s.Double(map.v.b);
}

// A plane can't be stored with u and v exchanged, so its axes are.
void Straighten(Seen& seen) {
  if (!seen.map.swap) return;
  seen.map.swap = false;
  std::swap(seen.frame.placement.x, seen.frame.placement.y);
  std::swap(seen.frame.scale.x, seen.frame.scale.y);
}

template <class S>
void SeenFields(S& s, Seen& seen, bool is_plane) {
  if (is_plane) {
    Straighten(seen);
    Placed(s, seen.frame);
  } else {
    bool is_placed = !seen.frame.IsIdentity();
    s.Bit(is_placed);
    if (is_placed) Placed(s, seen.frame);
    s.Bit(seen.map.swap);
  }
  s.Domain(seen.domain);
  Coefficients(s, seen.map);
}

// In the format u runs between the curves of a ruled surface, in the kernel v does.
UvMap Stored(const Surface& surface, const UvMap& map) {
  return Is<SurfaceRuled>(&surface) ? map.Then({{}, {}, true}) : map;
}

template <class S>
void SurfaceFields(S& s, Ref<Surface>& surface) {
  Seen seen;
  if constexpr (!S::kReads)
    if (surface) seen = {surface->frame(), surface->domain(), Stored(*surface, surface->parameterization())};
  OneOf<SurfacePlane, SurfaceCylinder, SurfaceCone, SurfaceSphere, SurfaceTorus, SurfaceNurbs, SurfaceExtrusion,
        SurfaceRevolution, SurfaceRuled, SurfaceFromCurves, SurfaceOffset, SurfacePipe, SurfaceBlend01,
        SurfaceCylindrical, SurfaceTransform, SurfaceBlend02, SurfaceBlend03>(s, surface, [&]<class T>(T& t) {
    GeometryBase(s);
    s.End(kSurfaceBase);
    if constexpr (!std::is_same_v<T, SurfaceNurbs>) SeenFields(s, seen, std::is_same_v<T, SurfacePlane>);
    OwnFields(s, t);
  });
  if constexpr (S::kReads)
    Complete(surface, [&] {
      if (Is<SurfaceNurbs>(surface.get())) return surface->TrimToDefinition();
      if (!seen.frame.IsIdentity()) surface->set_frame(seen.frame);
      surface->SetParameterization(Stored(*surface, seen.map), seen.domain);
    });
}

}  // namespace

template <>
void SurfacePointer(Out& s, Ref<Surface>& surface) {
  s.Bit(false);
  SurfaceFields(s, surface);
}
template <>
void SurfacePointer(In& s, Ref<Surface>& surface) {
  ReadPointer(s, s.file.surfaces, surface, SurfaceFields<In>);
}

void SurfaceInPlace(In& s, Ref<Surface>& surface) { SurfaceFields(s, surface); }

void WritePlane(Out& s, SurfacePlane* plane) {
  Ref<Surface> surface(plane);
  if (!surface || surface->domain() == Domain()) {  // the cut of a view has no limits
    surface = plane ? plane->Clone() : new SurfacePlane();
    surface->TrimToDefinition();
  }
  SurfaceFields(s, surface);
}

Ref<SurfacePlane> ReadPlane(In& s) {
  Ref<Surface> surface;
  SurfaceFields(s, surface);
  return As<SurfacePlane>(surface.get());
}

}  // namespace kvn::kernel::prc
