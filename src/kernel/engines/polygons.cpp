#include "kernel/engines/polygons.h"

namespace kvn::kernel {

std::pair<double, Vec3> AreaAndCenter(const Polygon& polygon) {
  double area = 0;
  Vec3 center;
  for (size_t i = 2; i < polygon.size(); ++i) {
    const double part = Length(Cross(polygon[i - 1] - polygon[0], polygon[i] - polygon[0])) / 2;
    area += part, center += (polygon[0] + polygon[i - 1] + polygon[i]) * (part / 3);
  }
  return {area, area > 0 ? center * (1 / area) : center};
}

Polygon Overlap(const TreeTriangle& a, const TreeTriangle& b) {
  const Vec3 o = b.corners[0], n = Normalized(Cross(b.corners[1] - o, b.corners[2] - o));
  Polygon polygon(a.corners, a.corners + 3);
  for (Vec3& p : polygon) p = p - n * Dot(p - o, n);
  for (int k = 0; k < 3 && !polygon.empty(); ++k) {
    const Vec3 c = b.corners[k], inwards = Cross(n, b.corners[(k + 1) % 3] - c);
    polygon = Clipped(polygon, [&](Vec3 p) { return Dot(p - c, inwards); });
  }
  return polygon;
}

Nearest NearestOf(const TreeTriangle& a, const TreeTriangle& b) {
  Nearest best{{}, {}, false};
  double square = std::numeric_limits<double>::max();
  const auto offer = [&](Vec3 p, Vec3 q) {
    if (const double d = Dot(p - q, p - q); d < square) square = d, best = {p, q, false};
  };
  Vec3 crossing;
  int crossings = 0;
  for (int side = 0; side < 2; ++side) {
    const TreeTriangle &t = side ? b : a, &other = side ? a : b;
    for (int k = 0; k < 3; ++k) {
      const Vec3 p = t.corners[k], way = t.corners[(k + 1) % 3] - p, q = NearestOn(other, p);
      side ? offer(q, p) : offer(p, q);
      if (const double s = TriangleTree::Cross(other, p, way); s >= 0 && s <= 1) crossing += p + way * s, ++crossings;
    }
  }
  if (crossings > 0) return {crossing * (1. / crossings), crossing * (1. / crossings), true};
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) {  // two edges
      const Vec3 p = a.corners[i], q = b.corners[j], u = a.corners[(i + 1) % 3] - p, v = b.corners[(j + 1) % 3] - q,
                 r = p - q;
      const double uu = Dot(u, u), vv = Dot(v, v), uv = Dot(u, v), ur = Dot(u, r), vr = Dot(v, r),
                   det = uu * vv - uv * uv;
      double s = det > 1e-12 * uu * vv ? std::clamp((uv * vr - vv * ur) / det, 0., 1.) : 0;
      const double t = vv > 0 ? std::clamp((uv * s + vr) / vv, 0., 1.) : 0;
      s = uu > 0 ? std::clamp((uv * t - ur) / uu, 0., 1.) : 0;
      offer(p + u * s, q + v * t);
    }
  return best;
}

}  // namespace kvn::kernel
