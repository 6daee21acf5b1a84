#include "kernel/formats/prc/compressed_body.h"

#include <algorithm>
#include <numbers>

namespace kvn::kernel::prc {

namespace {

enum FaceType {
  IsoPlane = 2,
  IsoCylinder,
  IsoTorus,
  IsoSphere,
  IsoCone,
  IsoNurbs,
  AnaPlane,
  AnaCylinder,
  AnaTorus,
  AnaSphere,
  AnaCone,
  AnaNurbs,
  AnaGeneric
};

enum CurveType { LineType = 0, CircleType = 1, HermiteType = 2, CompositeType = 13 };

// A stored curve between two vertices. What follows from others lacks its curve until the surface is known.
struct Wire {
  Ref<Vertex> start, end;
  Ref<Curve> curve;
  bool is_circle = false;
  Vec3 centre, normal;  // of a circle
  Ref<Edge> edge;       // when it is used
  CoEdge* last_use = nullptr;
};

Vec3 Normal(Vec3 a, Vec3 b) { return Normalized(Cross(a, b)); }

Ref<Curve> LineBetween(Vec3 a, Vec3 b) {
  auto line = Make<CurveLine>();
  const Vec3 x = Normalized(b - a);
  const Vec3 y = Normalized(std::abs(x.z) < 0.9 ? Cross({0, 0, 1}, x) : Cross({1, 0, 0}, x));
  line->set_frame({{a, x, y}, {1, 1, 1}});
  line->Trim({0, Distance(a, b)});
  return line;
}

// From a by an angle about the normal.
Ref<Curve> Arc(Vec3 centre, Vec3 normal, Vec3 a, double angle) {
  auto circle = Make<CurveCircle>(Distance(centre, a));
  const Vec3 x = Normalized(a - centre);
  circle->set_frame({{centre, x, Cross(normal, x)}, {1, 1, 1}});
  circle->Trim({0, angle});
  return circle;
}
double AngleBetween(Vec3 centre, Vec3 normal, Vec3 a, Vec3 b) {
  const Vec3 x = a - centre, y = b - centre;
  const double angle = std::atan2(Dot(Cross(x, y), normal), Dot(x, y));
  return angle > 1e-9 ? angle : angle + 2 * std::numbers::pi;
}

class BodyReader {
 public:
  explicit BodyReader(In& s) : in_(s), s_(s) {}

  Ref<Body> ReadBrep() {
    auto body = Make<BrepData>();
    tolerance_ = s_.bits.Double();
    width_ = static_cast<int>(s_.bits.Bits(5));
    width_ = static_cast<int>(s_.bits.Bits(width_));
    if (width_ > 32) throw Unreadable{"numbers that are too long"};
    in_face_ = true;
    next_vertex_[1] = static_cast<uint32_t>(s_.bits.Bits(width_));
    next_wire_[1] = static_cast<uint32_t>(s_.bits.Bits(width_));
    if (s_.bits.Bit()) {
      auto connex = Make<Connex>();
      if (Ref<Shell> shell = ReadShell(); !shell->faces().empty()) connex->shells.push_back(shell);
      if (!connex->shells.empty()) body->Add(connex.get());
    } else {
      for (uint32_t connexes = s_.SizedUint(); connexes > 0; --connexes) {
        auto connex = Make<Connex>();
        for (uint32_t shells = s_.SizedUint(); shells > 0; --shells)
          if (Ref<Shell> shell = ReadShell(); !shell->faces().empty()) connex->shells.push_back(shell);
        if (!connex->shells.empty()) body->Add(connex.get());
      }
    }
    for (const Ref<Face>& face : faces_) {
      if (!s_.bits.Bit()) continue;
      Base(in_, *face);
      face->set_ids(s_.bits.Uint(), 0);
    }
    auto& stored = in_.file.faces.back();
    stored.insert(stored.end(), faces_.begin(), faces_.end());
    return is_complete_ && !faces_.empty() ? body : nullptr;
  }

  Ref<Body> ReadWire() {
    tolerance_ = s_.bits.Double();
    if (!s_.bits.Bit()) throw Unreadable{"a curve expected"};
    Wire wire;
    ReadWire(wire, true);
    if (!wire.curve) return nullptr;
    auto body = Make<SingleWireBody>();
    body->wire_edge = Make<WireEdge>(wire.curve.get(), wire.curve->interval());
    return body;
  }

 private:
  // --- vertices and curves: numbers of iso faces and of others run apart

  Ref<Vertex> ReadVertex() {
    if (in_face_ && !s_.bits.Bit()) {
      const auto known = vertices_.find(static_cast<uint32_t>(s_.bits.Bits(width_)));
      if (known == vertices_.end()) throw Unreadable{"a reference to nothing"};
      return known->second;
    }
    return NewVertex(s_.Point(tolerance_ / 100));
  }
  Ref<Vertex> NewVertex(Vec3 point) {
    Ref<Vertex> vertex = Make<UniqueVertex>(point, tolerance_);
    if (in_face_) vertices_[next_vertex_[!is_iso_]++] = vertex;
    return vertex;
  }

  uint32_t NewNumber() { return next_wire_[!is_iso_]++; }

  Wire& Known(uint32_t number) {
    const auto known = wires_.find(number);
    if (known == wires_.end()) throw Unreadable{"a reference to nothing"};
    return known->second;
  }

  // A curve and whether it was new: it runs with the loop then, else against it.
  std::pair<Wire*, bool> ReadReference() {
    if (!s_.bits.Bit()) return {&Known(static_cast<uint32_t>(s_.bits.Bits(width_))), false};
    return {&ReadNew(true), true};
  }
  Wire& ReadNew(bool with_curve_bit) {
    const In::Level level(in_);
    Wire& wire = wires_[NewNumber()];
    ReadWire(wire, with_curve_bit);
    return wire;
  }

  void ReadWire(Wire& wire, bool with_curve_bit) {
    if (with_curve_bit && !s_.bits.Bit()) throw Unreadable{"a curve that refers to another"};
    uint64_t type = s_.bits.Bits(2);
    if (type == 3) type = 12 + s_.bits.Bits(2);
    if (type == CircleType) return ReadCircle(wire, true);
    wire.start = ReadVertex(), wire.end = ReadVertex();
    const Vec3 a = wire.start->Point(), b = wire.end->Point();
    if (type == LineType) {
      if (Distance(a, b) > 0) wire.curve = LineBetween(a, b);
    } else if (type == HermiteType) {
      wire.curve = ReadHermite(a, b);
    } else if (type == CompositeType) {
      wire.curve = ReadComposite();
    } else {
      throw Unreadable{"an unknown curve"};
    }
  }

  void ReadCircle(Wire& wire, bool has_ends) {
    const bool is_particular = s_.bits.Bit(), is_full = is_particular && s_.bits.Bit();
    if (has_ends) wire.start = ReadVertex(), wire.end = ReadVertex();
    const double unit = tolerance_ / 100;
    wire.is_circle = true;
    const Vec3 a = wire.start ? wire.start->Point() : Vec3(), b = wire.end ? wire.end->Point() : Vec3();
    double angle = std::numbers::pi;
    if (is_particular && !is_full) {
      const Vec3 middle = s_.Point(unit);
      wire.centre = (a + b) * 0.5;
      wire.normal = Normal(a - wire.centre, middle - wire.centre);
    } else {
      wire.centre = s_.Point(unit);
      if (is_full) {
        wire.normal = Normalized(s_.Point(unit));
        angle = 2 * std::numbers::pi;
      } else {
        const bool is_long = s_.bits.Bit();
        wire.normal = Normal(a - wire.centre, b - wire.centre) * (is_long ? -1 : 1);
        angle = AngleBetween(wire.centre, wire.normal, a, b);
      }
    }
    if (has_ends) SetArc(wire, angle);
  }
  static void SetArc(Wire& wire, double angle) {
    const Vec3 a = wire.start->Point();
    if (Distance(a, wire.centre) > 0 && Length(wire.normal) > 0) wire.curve = Arc(wire.centre, wire.normal, a, angle);
  }

  // Cubic arcs from point to point.
  Ref<Curve> ReadHermite(Vec3 a, Vec3 b) {
    const auto count = static_cast<size_t>(s_.bits.Bits(static_cast<int>(s_.bits.Bits(4))));
    if (count < 2) throw Unreadable{"a curve without points"};
    const double unit = tolerance_ / 2;
    const auto vector = [&](uint64_t width) { return width > 30 ? s_.Vector() : s_.Vector(width, unit); };
    std::vector<Vec3> points{a}, tangents;
    uint64_t width = s_.bits.Bits(6);
    for (size_t i = 2; i < count; ++i) points.push_back(points.back() + vector(width));
    points.push_back(b);
    width = s_.bits.Bits(6);
    for (size_t i = 0; i < count; ++i) tangents.push_back(Normalized(vector(width)));
    auto curve = Make<CurveNurbs>();
    curve->degree = 3;
    curve->knots.assign(4, 0);
    curve->control_points = {a};
    for (size_t i = 1; i < count; ++i) {
      const double third = Distance(points[i - 1], points[i]) / 3;
      curve->control_points.push_back(points[i - 1] + tangents[i - 1] * third);
      curve->control_points.push_back(points[i] - tangents[i] * third);
      curve->control_points.push_back(points[i]);
      curve->knots.insert(curve->knots.end(), i + 1 < count ? 3 : 4, static_cast<double>(i));
    }
    Ref<Curve> result = curve;
    Complete(result, [&] { result->TrimToDefinition(); });
    return result;
  }

  Ref<Curve> ReadComposite() {
    s_.bits.Uint();  // dimension
    auto composite = Make<CurveComposite>();
    composite->closed = s_.bits.Bit();
    for (uint32_t count = s_.bits.Count(3); count > 0; --count) {
      bool forward = true;
      Ref<Curve> part;
      if (in_face_) {
        const auto [wire, is_new] = ReadReference();
        part = wire->curve, forward = is_new;
      } else {
        if (!s_.bits.Bit()) throw Unreadable{"a curve expected"};
        const In::Level level(in_);
        Wire wire;
        ReadWire(wire, true);
        part = wire.curve;
      }
      if (!part) return nullptr;
      composite->curves.push_back(part);
      composite->senses.push_back(forward);
    }
    Ref<Curve> result = composite;
    Complete(result, [&] { result->TrimToDefinition(); });
    return result;
  }

  // --- loops

  struct Use {
    Wire* wire;
    bool forward;
    Vertex* Start() const { return forward ? wire->start.get() : wire->end.get(); }
    Vertex* End() const { return forward ? wire->end.get() : wire->start.get(); }
  };
  struct StoredLoop {
    Sense sense = Sense::Same;
    std::vector<Use> uses;

    // A damaged file can name a curve that isn't complete yet.
    void Check() const {
      for (const Use& use : uses)
        if (!use.wire->start || !use.wire->end) throw Unreadable{"an edge without ends"};
    }
  };

  std::vector<StoredLoop> ReadLoops() {
    std::vector<StoredLoop> loops;
    for (bool more = true; more;) {
      StoredLoop& loop = loops.emplace_back();
      loop.sense = s_.bits.Bit() ? Sense::Same : Sense::Reversed;
      while (true) {
        if (!s_.bits.Bit()) {
          loop.uses.push_back({&Known(static_cast<uint32_t>(s_.bits.Bits(width_))), false});
        } else if (s_.bits.Bit()) {
          loop.uses.push_back({&ReadNew(false), true});
        } else {
          const uint64_t end = s_.bits.Bits(4);
          if (end > 1) throw Unreadable{"a loop without an end"};
          more = end == 0;
          loop.Check();
          break;
        }
      }
    }
    return loops;
  }

  // Four sides: the last two follow from the first.
  StoredLoop ReadSides() {
    StoredLoop loop;
    loop.sense = s_.bits.Bit() ? Sense::Same : Sense::Reversed;
    for (int i = 0; i < 2; ++i) {
      const auto [wire, is_new] = ReadReference();
      loop.uses.push_back({wire, is_new});
    }
    uint32_t numbers[2];
    bool is_new[2];
    for (int i = 0; i < 2; ++i) {
      is_new[i] = s_.bits.Bit();
      numbers[i] = is_new[i] ? NewNumber() : static_cast<uint32_t>(s_.bits.Bits(width_));
    }
    Ref<Vertex> corner;
    if (is_new[0] && is_new[1]) corner = ReadVertex();
    for (int i = 0; i < 2; ++i) loop.uses.push_back({is_new[i] ? &wires_[numbers[i]] : &Known(numbers[i]), is_new[i]});
    const Use third = loop.uses[2], fourth = loop.uses[3];
    if (!corner) corner = is_new[0] ? fourth.Start() : third.End();
    if (is_new[0]) third.wire->start = loop.uses[1].End(), third.wire->end = corner;
    if (is_new[1]) fourth.wire->start = corner, fourth.wire->end = loop.uses[0].Start();
    loop.Check();
    return loop;
  }

  // The sides that a surface of revolution or a plane leaves open: circles about the axis or through it, or lines.
  static void Deduce(Wire& wire, const Wire& model, const Surface& surface) {
    if (wire.curve || !wire.start || !wire.end) return;
    const Vec3 a = wire.start->Point(), b = wire.end->Point();
    if (!model.is_circle) {
      if (Distance(a, b) > 0) wire.curve = LineBetween(a, b);
      return;
    }
    wire.is_circle = true;
    const Placement axes = surface.frame().placement;
    const Vec3 axis = axes.Z(), from = a - axes.origin;
    const auto* const torus = As<SurfaceTorus>(&surface);
    const bool around = std::abs(Dot(model.normal, axis)) > 0.5;
    if (around) {
      wire.centre = axes.origin + axis * Dot(from, axis), wire.normal = -model.normal;  // it runs back
    } else {
      const Vec3 out = Normalized(from - axis * Dot(from, axis));
      wire.centre = torus ? axes.origin + out * torus->major_radius : axes.origin;
      wire.normal = Normal(a - wire.centre, b - wire.centre);
    }
    SetArc(wire, AngleBetween(wire.centre, wire.normal, a, b));
  }

  // --- faces

  Ref<Shell> ReadShell() {
    auto shell = Make<Shell>();
    const bool is_single = s_.bits.Bit();
    const uint32_t count = is_single ? 1 : s_.SizedUint();
    if (count > s_.bits.BitsLeft() / 5 + 4) throw Unreadable{"a list ends too early"};
    std::vector<std::pair<Ref<Face>, Sense>> stored;
    size_t iso_count = 0;
    for (uint32_t i = 0; i < count; ++i) {
      stored.push_back(ReadFace());
      iso_count += is_iso_;
    }
    // All iso faces came first; this is their original order.
    size_t next_iso = 0, next_other = iso_count;
    for (uint32_t i = 0; i < count; ++i) {
      size_t& next = s_.bits.Bit() ? next_iso : next_other;
      if (next >= stored.size()) throw Unreadable{"too few poles"};
      const auto& [face, sense] = stored[next++];
      shell->Add(face.get(), sense);
      faces_.push_back(face);
    }
    return shell;
  }

  std::pair<Ref<Face>, Sense> ReadFace() {
    if (s_.bits.Bit()) throw Unreadable{"a curve among surfaces"};
    const auto type = static_cast<int>(s_.bits.Bits(4));
    if (type < IsoPlane || type > AnaGeneric) throw Unreadable{"an unknown surface"};
    is_iso_ = type <= IsoNurbs;
    if (type == IsoNurbs) return ReadNurbsFace();

    Vec3 normal;
    bool first_is_major = false;
    if (type == IsoPlane || type == AnaPlane) {
      normal.x = s_.bits.Double(), normal.y = s_.bits.Double();
      normal.z = std::sqrt(std::max(0.0, 1 - normal.x * normal.x - normal.y * normal.y)) * (s_.bits.Bit() ? 1 : -1);
    }
    if (type == IsoTorus) first_is_major = s_.bits.Bit();
    const Sense sense = s_.bits.Bit() ? Sense::Same : Sense::Reversed;
    std::vector<StoredLoop> loops;
    if (is_iso_) loops.push_back(ReadSides());
    else if (s_.bits.Bit()) loops = ReadLoops();
    if (type == AnaTorus && !loops.empty() && std::all_of(loops.begin(), loops.end(), IsPoint))
      s_.Point(tolerance_ / 100);

    Ref<Surface> surface =
        is_iso_ ? SurfaceOf(type, normal, first_is_major, loops[0]) : ReadSurface(type, normal, loops);
    if (surface && is_iso_)
      for (int i = 2; i < 4; ++i) Deduce(*loops[0].uses[i].wire, *loops[0].uses[i - 2].wire, *surface);
    is_complete_ &= bool(surface);
    auto face = Make<Face>(surface.get());
    for (const StoredLoop& loop : loops)
      if (!IsPoint(loop)) AddLoop(*face, loop);
    return {face, sense};
  }

  static bool IsPoint(const StoredLoop& loop) { return loop.uses.size() == 1 && !loop.uses[0].wire->curve; }

  void AddLoop(Face& face, const StoredLoop& stored) {
    auto loop = Make<Loop>(stored.sense);
    for (const Use& use : stored.uses) {
      Wire& wire = *use.wire;
      if (!wire.edge) {
        const Interval interval = wire.curve ? wire.curve->interval() : Interval{0, 1};
        wire.edge = Make<Edge>(wire.curve.get(), interval, wire.start.get(), wire.end.get());
        wire.edge->tolerance = tolerance_;
      }
      const Sense sense = use.forward ? Sense::Same : Sense::Reversed;
      auto coedge = Make<CoEdge>(wire.edge.get(), sense, sense);
      Join(*coedge, wire.last_use);
      loop->Add(coedge.get());
    }
    face.Add(loop.get());
  }

  // --- surfaces

  // Through an origin, about an axis; seen whole.
  template <class T>
  static Ref<Surface> Placed(Ref<T> surface, Vec3 origin, Vec3 axis, Vec3 towards = {}) {
    Vec3 x = towards - axis * Dot(towards, axis);
    if (Length(x) < 1e-9) x = std::abs(axis.z) < 0.9 ? Cross({0, 0, 1}, axis) : Cross({1, 0, 0}, axis);
    x = Normalized(x);
    Ref<Surface> result = surface;
    Complete(result, [&] {
      result->set_frame({{origin, x, Cross(axis, x)}, {1, 1, 1}});
      result->TrimToDefinition();
    });
    return result;
  }

  static double FromAxis(Vec3 point, Vec3 origin, Vec3 axis) { return Length(Cross(point - origin, axis)); }

  static Ref<Surface> Cone(Vec3 origin, Vec3 axis, double radius, Vec3 other_point) {
    auto cone = Make<SurfaceCone>();
    const double height = Dot(other_point - origin, axis);
    cone->radius = radius;
    cone->semi_angle = std::atan2(FromAxis(other_point, origin, axis) - radius, height);
    if (height < 0) cone->semi_angle = std::atan((FromAxis(other_point, origin, axis) - radius) / height);
    return Placed(cone, origin, axis);
  }

  static std::optional<Vec3> AnyPoint(const std::vector<StoredLoop>& loops) {
    for (const StoredLoop& loop : loops)
      for (const Use& use : loop.uses)
        if (use.wire->start) return use.wire->start->Point();
    return std::nullopt;
  }

  // With its surface stored.
  Ref<Surface> ReadSurface(int type, Vec3 normal, const std::vector<StoredLoop>& loops) {
    const double unit = tolerance_ / 100;
    const auto point = AnyPoint(loops);
    switch (type) {
      case AnaPlane:
        return point ? Placed(Make<SurfacePlane>(), *point, normal) : nullptr;
      case AnaCylinder: {
        const Vec3 origin = s_.Point(unit), axis = Normalized(s_.Point(unit));
        auto cylinder = Make<SurfaceCylinder>();
        if (point) cylinder->radius = FromAxis(*point, origin, axis);
        return Placed(cylinder, origin, axis);
      }
      case AnaTorus: {
        const Vec3 centre = s_.Point(unit), x = s_.Point(unit), y = s_.Vector();
        auto torus = Make<SurfaceTorus>();
        torus->major_radius = Length(x), torus->minor_radius = Length(y);
        return Placed(torus, centre, Normal(x, y), x);
      }
      case AnaSphere: {
        const Vec3 centre = s_.Point(unit);
        auto sphere = Make<SurfaceSphere>();
        if (point) sphere->radius = Distance(*point, centre);
        return Placed(sphere, centre, {0, 0, 1});
      }
      case AnaCone: {
        const Vec3 origin = s_.Point(unit), apex = s_.Point(unit);
        const Vec3 axis = Normalized(origin - apex);
        if (!point) return nullptr;
        const double height = Dot(*point - apex, axis), radius = FromAxis(*point, apex, axis);
        if (height == 0) return nullptr;
        auto cone = Make<SurfaceCone>();
        cone->semi_angle = std::atan(radius / height);
        cone->radius = Distance(origin, apex) * std::tan(cone->semi_angle);
        return Placed(cone, origin, axis);
      }
      case AnaNurbs:
        return ReadCompressedNurbs(in_, tolerance_);
      default: {
        Ref<Surface> surface;
        SurfaceInPlace(in_, surface);
        return surface;
      }
    }
  }

  // Which follows from its sides.
  static Ref<Surface> SurfaceOf(int type, Vec3 normal, bool first_is_major, const StoredLoop& loop) {
    const Wire &first = *loop.uses[0].wire, &second = *loop.uses[1].wire;
    const Vec3 corner = loop.uses[0].Start()->Point(), opposite = loop.uses[2].Start()->Point();
    const Wire& circle = first.is_circle ? first : second;
    if (type == IsoPlane) return Placed(Make<SurfacePlane>(), corner, normal);
    if (!circle.is_circle) return nullptr;
    if (type == IsoCylinder) {
      auto cylinder = Make<SurfaceCylinder>();
      cylinder->radius = Distance(circle.centre, corner);
      return Placed(cylinder, circle.centre, circle.normal);
    }
    if (type == IsoCone) {
      // A point of the other side lies on another circle about the same axis.
      const Vec3 here = circle.start->Point(), there = first.is_circle ? opposite : corner;
      return Cone(circle.centre, circle.normal, Distance(circle.centre, here), there);
    }
    if (!first.is_circle || !second.is_circle) return nullptr;
    if (type == IsoSphere) {
      // The circles' axes meet in the centre: from the first, s along its normal until it lies on the second's.
      const Vec3 between = second.centre - first.centre, across = Cross(first.normal, second.normal);
      const double size = Dot(across, across);
      if (size < 1e-12) return nullptr;
      const double along = Dot(Cross(between, second.normal), across) / size;
      const Vec3 centre = first.centre + first.normal * along;
      // The poles lie on the axis of the sides that are parallels: the fourth side is no meridian about the other one.
      const auto out = [&](Vec3 point) {
        const Vec3 from = point - centre;
        return Normalized(from - first.normal * Dot(from, first.normal));
      };
      const bool is_first_parallel =
          Distance(out(loop.uses[3].Start()->Point()), out(loop.uses[3].End()->Point())) < 1e-3;
      auto sphere = Make<SurfaceSphere>();
      sphere->radius = Distance(centre, corner);
      return Placed(sphere, centre, is_first_parallel ? first.normal : second.normal);
    }
    const Wire &major = first_is_major ? first : second, &minor = first_is_major ? second : first;
    auto torus = Make<SurfaceTorus>();
    const double height = Dot(minor.centre - major.centre, major.normal);
    const Vec3 centre = major.centre + major.normal * height;
    torus->major_radius = Distance(centre, minor.centre);
    torus->minor_radius = Distance(minor.centre, minor.start->Point());
    return Placed(torus, centre, major.normal);
  }

  // A spline whose borders are the sides: the whole of it is the face, and its neighbours may name the borders.
  std::pair<Ref<Face>, Sense> ReadNurbsFace() {
    const Sense sense = s_.bits.Bit() ? Sense::Same : Sense::Reversed;
    s_.bits.Bits(4);  // how loop and sides run
    const Ref<SurfaceNurbs> surface = ReadCompressedNurbs(in_, tolerance_);
    is_complete_ &= bool(surface);
    Use sides[4];
    for (Use& side : sides) {
      if (s_.bits.Bit()) {
        side = {&Known(static_cast<uint32_t>(s_.bits.Bits(width_))), false};
        continue;
      }
      side = {&wires_[NewNumber()], true};
      if (!s_.bits.Bit() && s_.bits.Bit()) ReadCircle(*side.wire, false);
    }
    // The vertex after each side, in the order of the file.
    for (const int i : {3, 0, 1, 2}) {
      const Use &before = sides[i], &after = sides[(i + 1) % 4];
      Ref<Vertex> vertex = !before.forward ? before.End() : !after.forward ? after.Start() : nullptr;
      if (before.forward && after.forward) vertex = ReadVertex();
      if (before.forward) before.wire->end = vertex;
      if (after.forward) after.wire->start = vertex;
    }
    for (const Use& side : sides)
      if (side.forward && surface) SetBorder(*side.wire, *surface);
    return {Make<Face>(surface.get()), sense};
  }

  // The border of a spline surface that runs between the ends of the wire.
  static void SetBorder(Wire& wire, const SurfaceNurbs& surface) {
    if (!wire.start || !wire.end) return;
    const size_t u_count = surface.UCount(), v_count = surface.VCount();
    double nearest = std::numeric_limits<double>::max();
    for (int border = 0; border < 8; ++border) {
      const bool along_u = border & 1, far_side = border & 2, backwards = border & 4;
      auto curve = Make<CurveNurbs>();
      curve->degree = along_u ? surface.u_degree : surface.v_degree;
      curve->knots = along_u ? surface.u_knots : surface.v_knots;
      for (size_t i = 0; i < (along_u ? u_count : v_count); ++i) {
        const size_t at =
            along_u ? i * v_count + (far_side ? v_count - 1 : 0) : (far_side ? u_count - 1 : 0) * v_count + i;
        curve->control_points.push_back(surface.control_points[at]);
        if (!surface.weights.empty()) curve->weights.push_back(surface.weights[at]);
      }
      if (backwards) {
        std::reverse(curve->control_points.begin(), curve->control_points.end());
        std::reverse(curve->weights.begin(), curve->weights.end());
        std::reverse(curve->knots.begin(), curve->knots.end());
        const double last = curve->knots.front();
        for (double& knot : curve->knots) knot = last - knot;
      }
      const double distance = Distance(curve->control_points.front(), wire.start->Point()) +
                              Distance(curve->control_points.back(), wire.end->Point());
      if (distance >= nearest) continue;
      nearest = distance;
      wire.curve = curve;
      Complete(wire.curve, [&] { wire.curve->TrimToDefinition(); });
    }
  }

  In& in_;
  ShortNumbers s_;
  double tolerance_ = 0;
  int width_ = 0;  // bits of a number
  bool in_face_ = false, is_iso_ = false, is_complete_ = true;
  uint32_t next_vertex_[2] = {}, next_wire_[2] = {};  // of iso faces, of others
  std::unordered_map<uint32_t, Ref<Vertex>> vertices_;
  std::unordered_map<uint32_t, Wire> wires_;
  std::vector<Ref<Face>> faces_;
};

}  // namespace

Ref<Body> ReadCompressedBody(In& s, uint32_t code) {
  if (s.bits.Bit()) SkipBase(s), s.Uint(0);
  s.Byte(0);
  return code == 156 ? BodyReader(s).ReadBrep() : BodyReader(s).ReadWire();
}

}  // namespace kvn::kernel::prc
