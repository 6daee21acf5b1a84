/*
 * Finds the curve of an edge from its points and the two surfaces that meet there. Each point is
 * first given its parameters on both surfaces, and these stations feed a row of attempts: an exact
 * ellipse, a line of constant parameter, a crossing refined step by step, and at last a curve for
 * surfaces that merely touch. An attempt that fails gives null and leaves the stations as they
 * were for the next one. Only when the last one fails is the edge Unreadable.
 */
#include "kernel/formats/catia/exact_crossing.h"

#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_ElementarySurface.hxx>
#include <Geom_Ellipse.hxx>
#include <IntAna_QuadQuadGeo.hxx>
#include <TColStd_HArray1OfReal.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <algorithm>

#include "kernel/bodies/body_maker.h"
#include "kernel/bodies/crossings.h"
#include "kernel/bodies/flat_surface.h"

namespace kvn::kernel::catia {
namespace {

struct Station {
  gp_Pnt point;
  gp_Pnt2d uv[2];  // on both surfaces
};

// The parameters have to rise from point to point, so no two neighbours may coincide. The arrays
// of the library count from 1.
Handle(Geom_BSplineCurve) Through(const std::vector<gp_Pnt>& points, const std::vector<double>& parameters) {
  const int count = static_cast<int>(points.size());
  const Handle(TColgp_HArray1OfPnt) places = new TColgp_HArray1OfPnt(1, count);
  const Handle(TColStd_HArray1OfReal) at = new TColStd_HArray1OfReal(1, count);
  for (int i = 0; i < count; ++i) places->SetValue(i + 1, points[i]), at->SetValue(i + 1, parameters[i]);
  GeomAPI_Interpolate curve(places, at, false, 1e-12);
  curve.Perform();
  if (!curve.IsDone()) throw Unreadable{"points without a curve"};
  return curve.Curve();
}

class Between {
 public:
  // Needs at least two points, as the ellipse takes its direction from the first two. The foot of
  // the point before is passed on as a hint for the next.
  Between(const Handle(Geom_Surface)& left, const Handle(Geom_Surface)& right, const std::vector<gp_XYZ>& points,
          double resolution)
      : flats_{FlatSurface(left), FlatSurface(right)}, resolution_(resolution) {
    for (const gp_XYZ& point : points) {
      Station station{point, {}};
      for (const int side : {0, 1})
        station.uv[side] = flats_[side].Foot(point, stations_.empty() ? nullptr : &stations_.back().uv[side]);
      stations_.push_back(station);
    }
  }

  Handle(Geom_Curve) Make() {
    Handle(Geom_Curve) curve = Ellipse();
    // Free surfaces mostly end where their faces do.
    for (const int side : {0, 1})
      if (curve.IsNull() && !IsSimple(side)) curve = LineOn(side);
    // Lines on simple surfaces wait until the crossing has failed, while those on free surfaces
    // are tried before it.
    if (curve.IsNull()) curve = Crossing();
    for (const int side : {0, 1})
      if (curve.IsNull() && IsSimple(side)) curve = LineOn(side);
    return curve.IsNull() ? Touching() : curve;
  }

 private:
  bool IsSimple(int side) const { return flats_[side].surface->IsKind(STANDARD_TYPE(Geom_ElementarySurface)); }

  Handle(Geom_Curve) Ellipse() const {
    for (const int side : {0, 1}) {
      const FlatSurface &plane = flats_[side], &other = flats_[1 - side];
      // Either surface may be the plane. A cut straight across the cylinder gives a circle and one
      // along it gives lines, so neither is taken here.
      if (plane.type != GeomAbs_Plane || other.type != GeomAbs_Cylinder) continue;
      const IntAna_QuadQuadGeo crossing(plane.adaptor.Plane(), other.adaptor.Cylinder(), 1e-9, 1e-9);
      if (!crossing.IsDone() || crossing.TypeInter() != IntAna_Ellipse) continue;
      gp_Elips ellipse = crossing.Ellipse(1);
      const gp_XYZ center = ellipse.Location().XYZ(), way = stations_[1].point.XYZ() - stations_[0].point.XYZ();
      // The ellipse has to run from the first point to the second. With the centre at 0 and points
      // (2,0) and (0,1) the product is 2 along an upward axis, which stays; a negative one turns
      // the axis round.
      if ((stations_[0].point.XYZ() - center).Crossed(way).Dot(ellipse.Axis().Direction().XYZ()) < 0)
        ellipse.SetAxis(ellipse.Axis().Reversed());
      return new Geom_Ellipse(ellipse);
    }
    return nullptr;
  }

  // A line of one parameter that has all of the points.
  Handle(Geom_Curve) LineOn(int side) const {
    const Handle(Geom_Surface)& surface = flats_[side].surface;
    const gp_Pnt2d middle = stations_[stations_.size() / 2].uv[side];
    for (const bool is_u : {true, false}) {
      // A line of constant u runs along v, so its parameter is the second coordinate: on u = 0.3
      // the station (0.3, 0.1) is compared with the line at 0.1.
      const auto at = [&](const Station& station) { return station.uv[side].Coord(is_u ? 2 : 1); };
      const Handle(Geom_Curve) line = is_u ? surface->UIso(middle.X()) : surface->VIso(middle.Y());
      const auto is_on = [&](const Station& station) {
        return line->Value(at(station)).Distance(station.point) <= 2 * resolution_;
      };
      if (std::ranges::all_of(stations_, is_on))
        return at(stations_.front()) < at(stations_.back()) ? line : line->Reversed();
    }
    return nullptr;
  }

  // Moves to where the surfaces meet, or nearly meet: one of them may end a bit too early.
  bool Settle(Station& station, double reach) const {
    // The strict tolerance goes first, and the loose one only serves where it fails. The start is
    // set up afresh for each, and the station changes only on success.
    for (const double tolerance : {resolution_ / 1000, resolution_}) {
      SurfaceNear near[] = {{flats_[0].surface, station.uv[0]}, {flats_[1].surface, station.uv[1]}};
      const auto point = MeetingOf(near, station.point, tolerance, reach);
      if (!point) continue;
      station.point = *point;
      for (const int side : {0, 1}) station.uv[side] = near[side].uv;
      return true;
    }
    return false;
  }

  // More points are added where the curve through them leaves the surfaces. Null where these don't cross.
  Handle(Geom_Curve) Crossing() const {
    constexpr size_t kMost = 5000;
    std::vector<Station> stations = stations_;
    for (Station& station : stations)
      if (!Settle(station, 20 * resolution_)) return nullptr;
    while (stations.size() < kMost) {
      std::vector<gp_Pnt> points;
      std::vector<double> lengths;
      for (const Station& station : stations) {
        // Distances along the points are the parameters, and they are measured anew in each round
        // because stations have been added.
        lengths.push_back(points.empty() ? 0 : lengths.back() + points.back().Distance(station.point));
        points.push_back(station.point);
      }
      const Handle(Geom_BSplineCurve) curve = Through(points, lengths);
      std::vector<Station> more;
      for (size_t i = 0; i + 1 < stations.size(); ++i) {
        more.push_back(stations[i]);
        Station middle{curve->Value((lengths[i] + lengths[i + 1]) / 2), {}};
        const gp_Pnt before = middle.point;
        for (const int side : {0, 1}) middle.uv[side] = (stations[i].uv[side].XY() + stations[i + 1].uv[side].XY()) / 2;
        if (!Settle(middle, lengths[i + 1] - lengths[i])) return nullptr;
        // A middle that hardly moved shows that the curve is already good there, so it isn't kept.
        // A round turns n stations into at most 2n - 1, and one that adds none ends the search.
        if (middle.point.Distance(before) > resolution_ / 100) more.push_back(middle);
      }
      more.push_back(stations.back());
      if (more.size() == stations.size()) return Handle(Geom_Curve)(curve);
      stations = std::move(more);
    }
    return nullptr;
  }

  // Any curve will do that the modeller couldn't tell from those of the surfaces.
  Handle(Geom_Curve) Touching() {
    constexpr double kSame = 1e-3;
    std::vector<gp_Pnt> flat;
    std::vector<double> lengths;
    for (const Station& station : stations_) {
      // The point of this station isn't in the list yet, so the list's size less 1 is the station
      // before: for the third station, 2 - 1 gives the second.
      lengths.push_back(flat.empty() ? 0 : lengths.back() + stations_[flat.size() - 1].point.Distance(station.point));
      flat.emplace_back(station.uv[0].X(), station.uv[0].Y(), 0);
    }
    const Handle(Geom_BSplineCurve) way = Through(flat, lengths);
    for (size_t i = 0; i + 1 < flat.size(); ++i) {
      const gp_Pnt uv = way->Value((lengths[i] + lengths[i + 1]) / 2);
      const gp_Pnt here = flats_[0].surface->Value(uv.X(), uv.Y());
      const gp_Pnt2d there = flats_[1].Foot(here, &stations_[i].uv[1]);
      if (flats_[1].surface->Value(there.X(), there.Y()).Distance(here) > kSame)
        throw Unreadable{"curve that nothing tells"};
    }
    return OnSurface(way, 0, lengths.back(), flats_[0].surface);
  }

  FlatSurface flats_[2];
  const double resolution_;
  std::vector<Station> stations_;
};

}  // namespace

Handle(Geom_Curve) CurveBetween(const Handle(Geom_Surface)& left, const Handle(Geom_Surface)& right,
                                const std::vector<gp_XYZ>& points, double resolution) {
  return Between(left, right, points, resolution).Make();
}

}  // namespace kvn::kernel::catia
