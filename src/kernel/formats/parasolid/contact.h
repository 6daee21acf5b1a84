// Where surfaces are nearest to a point: fillets and intersections are known by that alone.
#pragma once

#include <Geom_Curve.hxx>
#include <gp_XYZ.hxx>
#include <optional>
#include <vector>

#include "kernel/bodies/flat_surface.h"

namespace kvn::kernel::parasolid {

// Looks near where it looked last.
class Contact {
 public:
  struct Place {
    gp_XYZ point, normal;  // the latter of unit length, as the file's surface has it without its sense
  };
  virtual ~Contact() = default;
  virtual Place At(const gp_XYZ& near) = 0;
  virtual void Restart() = 0;  // looks everywhere next time
};

class SurfaceContact final : public Contact {
 public:
  SurfaceContact(const Handle(Geom_Surface)& surface, bool is_flipped) : surface_(surface), is_flipped_(is_flipped) {}
  Place At(const gp_XYZ& near) override;
  void Restart() override { last_.reset(); }

 private:
  std::optional<gp_Pnt2d> Newton(const gp_XYZ& near, const gp_Pnt2d& start, double beyond) const;
  void MakeGrid();
  std::vector<size_t> StartsFor(const gp_Pnt& near) const;
  gp_Pnt2d FootOf(const gp_XYZ& near);

  FlatSurface surface_;
  const bool is_flipped_;
  std::vector<std::pair<gp_Pnt, gp_Pnt2d>> grid_;  // places and their parameters, to begin from
  size_t rows_ = 0;                                // of the grid, one after the other
  double size_ = 0;
  gp_XYZ last_near_;
  std::optional<gp_Pnt2d> last_;
};

class OffsetContact final : public Contact {
 public:
  OffsetContact(Contact& base, double distance) : base_(base), distance_(distance) {}
  Place At(const gp_XYZ& near) override;
  void Restart() override { base_.Restart(); }

 private:
  Contact& base_;
  const double distance_;  // along its normal
};

// The nearest place of a curve, found from the last one. Where that leads to one that isn't at the wanted distance, all
// of the curve is searched.
class CurveFoot {
 public:
  CurveFoot(const Handle(Geom_Curve)& curve, double distance) : curve_(curve), distance_(distance) {}
  double At(const gp_XYZ& near);
  void Restart() { last_.reset(); }
  const Handle(Geom_Curve)& curve() const { return curve_; }

 private:
  std::optional<double> Newton(const gp_XYZ& near, double start) const;

  const Handle(Geom_Curve) curve_;
  const double distance_;
  std::optional<double> last_;
};

// A pipe round a curve.
class PipeContact final : public Contact {
 public:
  PipeContact(const Handle(Geom_Curve)& spine, double radius, bool looks_inwards)
      : spine_(spine, radius), radius_(radius), looks_inwards_(looks_inwards) {}
  Place At(const gp_XYZ& near) override;
  void Restart() override { spine_.Restart(); }

 private:
  CurveFoot spine_;
  const double radius_;
  const bool looks_inwards_;
};

// Where both surfaces meet, in the plane through a point near. Nothing where they touch only, or don't meet there.
struct Meeting {
  gp_XYZ point, tangent;  // of unit length, as the normal of the plane runs
};
std::optional<Meeting> MeetingNear(Contact& a, Contact& b, const gp_XYZ& near, const gp_XYZ& plane_normal);

}  // namespace kvn::kernel::parasolid
