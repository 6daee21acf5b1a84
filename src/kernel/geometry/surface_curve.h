// Curves that are given by surfaces.
#pragma once

#include "kernel/geometry/curve.h"
#include "kernel/geometry/surface.h"

namespace kvn::kernel {

// surface(uv_curve(t))
class CurveOnSurface final : public CurveOf<CurveOnSurface, Kind::CurveOnSurface> {
 public:
  CurveOnSurface() = default;
  CurveOnSurface(Curve* uv_curve, Surface* surface) : uv_curve(uv_curve), surface(surface) {
    Trim(uv_curve->interval());
  }
  Ref<Curve> uv_curve;
  Ref<Surface> surface;

  bool IsSound() const override { return uv_curve && surface; }

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  Interval DefinitionRange() const override { return uv_curve->DefinedRange(); }
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

// Where a curve that follows from surfaces ends, and why: 0 help point, 1 terminator, 2 limit, 3 boundary.
struct CurveLimit {
  Vec3 point;
  uint32_t kind = 0;
};

// Where two surfaces meet. The points lead the way, the surfaces say where exactly it runs.
class CurveIntersection final : public CurveOf<CurveIntersection, Kind::CurveIntersection> {
 public:
  struct Crossing {
    Vec3 position;
    Vec2 uv1, uv2;
    Vec3 tangent;
    double parameter = 0, scale = 0;
    uint8_t flag = 0;
  };
  Ref<Surface> surface1, surface2;
  bool sense1 = true, sense2 = true, sense_cross = true;
  std::vector<Crossing> crossings;
  CurveLimit start, end;
  double chord_error = 0, angle_error = 0;
  bool parameter_respected = false;
  Interval range;  // which the crossings share out evenly when they have no parameters

  bool IsSound() const override { return true; }

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  std::vector<double> DefinitionBreaks(Interval part) const override;

 private:
  double ParameterOf(size_t crossing) const;
};

// A border of a blend between two surfaces, known by points on it.
class CurveBlend02Boundary final : public CurveOf<CurveBlend02Boundary, Kind::CurveBlend02Boundary> {
 public:
  Ref<Surface> blend;
  uint32_t bound = 0;
  std::vector<Vec3> points;
  double chord_error = 0, angle_error = 0;
  Ref<Surface> bound_surface;
  bool sense_bound_surface = true, intersection_order = true, sense_intersection_order = true;
  double base_parameter = 0, base_scale = 0;
  CurveLimit start, end;
  Interval range;  // which the points share out evenly

  bool IsSound() const override { return true; }

 protected:
  void EvaluateDefinition(double u, int order, Vec3* results) const override;
  std::vector<double> DefinitionBreaks(Interval part) const override;
};

}  // namespace kvn::kernel
