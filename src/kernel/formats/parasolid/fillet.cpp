#include "kernel/formats/parasolid/fillet.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel {
namespace {

constexpr double kPi = std::numbers::pi;

gp_XYZ Unit(const gp_XYZ& vector) {
  const double length = vector.Modulus();
  if (!(length > 1e-12)) throw Unreadable{"fillet without direction"};
  return vector / length;
}

// Whatever lies across a direction, and changes little while that does.
gp_XYZ Across(const gp_XYZ& along) {
  const gp_XYZ axis = std::abs(along.Z()) < 0.9 ? gp_XYZ(0, 0, 1) : gp_XYZ(1, 0, 0);
  return Unit(axis - along * axis.Dot(along));
}

}  // namespace

CurvePlace Fillet::CentreAt(double along) const {
  gp_Pnt centre;
  gp_Vec speed;
  spine_->D1(along, centre, speed);
  const CurvePlace place{along, centre.XYZ(), speed.XYZ()};
  return onto_spine_ ? onto_spine_(place) : place;
}

gp_XYZ Fillet::TouchedNear(int support, const gp_XYZ& near) {
  return supports_[support]->At(CentreAt(foot_.At(near)).point).point;
}

CurvePlace Fillet::BorderNear(int support, const CurvePlace& guess) {
  const double t = foot_.At(guess.point), step = 1e-4 * (spine_->LastParameter() - spine_->FirstParameter());
  const bool is_open = !spine_->IsPeriodic();
  const double before = is_open ? std::max(t - step, spine_->FirstParameter()) : t - step;
  const double after = is_open ? std::min(t + step, spine_->LastParameter()) : t + step;
  const auto at = [&](double place) { return supports_[support]->At(CentreAt(place).point).point; };
  const gp_XYZ point = at(t), way = at(after) - at(before);
  const double length = way.Modulus();
  if (!(length > 1e-12)) return {guess.parameter, point, guess.speed};
  const double speed = guess.speed.Modulus() / length;
  return {guess.parameter, point, way * (way.Dot(guess.speed) < 0 ? -speed : speed)};
}

Fillet::Arc Fillet::ArcAt(double along) {
  const CurvePlace centre = CentreAt(along);
  const gp_XYZ tangent = Unit(centre.speed);
  gp_XYZ ends[2];
  for (int i = 0; i < 2; ++i) {
    const gp_XYZ way = supports_[i]->At(centre.point).point - centre.point;
    if (std::abs(way.Modulus() - radius_) > 0.01 * radius_) throw Unreadable{"a ball doesn't touch its surface"};
    ends[i] = Unit(way - tangent * way.Dot(tangent));
  }
  if (turn_ == 0) turn_ = tangent.Dot(ends[0].Crossed(ends[1])) < 0 ? -1 : 1;
  const gp_XYZ side = tangent.Crossed(ends[0]) * turn_;
  double angle = std::atan2(ends[1].Dot(side), ends[1].Dot(ends[0]));
  if (angle < -0.5) angle += 2 * kPi;
  return {centre.point, ends[0], side, std::max(angle, 0.)};
}

gp_XYZ Fillet::At(double along, double share) {
  const Arc arc = ArcAt(along);
  return arc.centre + (arc.start * std::cos(share * arc.angle) + arc.side * std::sin(share * arc.angle)) * radius_;
}

Fillet::Section Fillet::SectionAt(double along, int pieces, bool is_whole) {
  Arc arc;
  double first = 0;
  if (is_whole) {
    const CurvePlace centre = CentreAt(along);
    const gp_XYZ tangent = Unit(centre.speed), start = Across(tangent);
    arc = {centre.point, start, tangent.Crossed(start), 2 * kPi};
  } else {
    constexpr double kBeyond = 0.05;  // edges may lie a little outside
    arc = ArcAt(along);
    first = -kBeyond, arc.angle += 2 * kBeyond;
  }
  Section section;
  const double half = arc.angle / pieces / 2, weight = std::cos(half);
  for (int i = 0; i <= 2 * pieces; ++i) {
    const double angle = first + i * half, w = i % 2 ? weight : 1, reach = i % 2 ? radius_ / weight : radius_;
    const gp_XYZ pole = arc.centre + (arc.start * std::cos(angle) + arc.side * std::sin(angle)) * reach;
    section.insert(section.end(), {pole.X() * w, pole.Y() * w, pole.Z() * w, w});
  }
  return section;
}

Handle(Geom_Surface) Fillet::Surface(double tolerance) {
  constexpr int kFirst = 8, kMostRounds = 10;
  constexpr size_t kMost = 4000;
  const double low = spine_->FirstParameter(), high = spine_->LastParameter(), step = 1e-5 * (high - low);
  // Where the supports don't help, the face lies somewhere on the whole pipe.
  double widest = 0;
  bool is_whole = false;
  try {
    for (int i = 0; i <= kFirst; ++i) widest = std::max(widest, ArcAt(low + (high - low) * i / kFirst).angle);
  } catch (const Unreadable&) {
    is_whole = true;
  }
  const int pieces = is_whole ? 4 : 1 + static_cast<int>(widest * 1.2 / 1.8);

  struct Station {
    double along;
    Section section, slope;
  };
  const auto make = [&](double along) {
    const double before = std::max(along - step, low), after = std::min(along + step, high);
    Station station{along, SectionAt(along, pieces, is_whole), SectionAt(after, pieces, is_whole)};
    const Section other = SectionAt(before, pieces, is_whole);
    for (size_t i = 0; i < other.size(); ++i) station.slope[i] = (station.slope[i] - other[i]) / (after - before);
    return station;
  };
  const auto fits = [&](const Station& a, const Station& b, const Station& middle) {
    const double length = b.along - a.along;
    for (size_t i = 0; i < middle.section.size(); i += 4) {
      gp_XYZ off;
      for (int k = 0; k < 3; ++k)
        off.SetCoord(k + 1, (a.section[i + k] + b.section[i + k]) / 2 + (a.slope[i + k] - b.slope[i + k]) * length / 8 -
                                middle.section[i + k]);
      if (off.Modulus() > tolerance) return false;
    }
    return true;
  };
  std::vector<Station> stations;
  for (int i = 0; i <= kFirst; ++i) stations.push_back(make(low + (high - low) * i / kFirst));
  std::vector<char> is_good(stations.size());
  for (int round = 0; round < kMostRounds && stations.size() < kMost; ++round) {
    std::vector<Station> finer;
    std::vector<char> finer_good;
    const size_t before = stations.size();
    for (size_t i = 0; i < before; ++i) {
      finer.push_back(std::move(stations[i])), finer_good.push_back(is_good[i]);
      if (i + 1 == before || is_good[i]) continue;
      Station middle = make((finer.back().along + stations[i + 1].along) / 2);
      if (fits(finer.back(), stations[i + 1], middle)) finer_good.back() = true;
      else finer.push_back(std::move(middle)), finer_good.push_back(false);
    }
    stations = std::move(finer), is_good = std::move(finer_good);
    if (stations.size() == before) break;
  }

  std::vector<gp_Pnt> poles;
  std::vector<double> weights;
  Knots u, v;
  const auto add_row = [&](const Station& station, double reach) {
    for (size_t i = 0; i < station.section.size(); i += 4) {
      const auto at = [&](int k) { return station.section[i + k] + station.slope[i + k] * reach; };
      poles.emplace_back(at(0) / at(3), at(1) / at(3), at(2) / at(3)), weights.push_back(at(3));
    }
  };
  for (size_t i = 0; i < stations.size(); ++i) {
    const bool is_first = i == 0, is_last = i + 1 == stations.size();
    add_row(stations[i], is_first ? 0 : (stations[i - 1].along - stations[i].along) / 3);
    add_row(stations[i], is_last ? 0 : (stations[i + 1].along - stations[i].along) / 3);
    u.values.push_back(stations[i].along), u.multiplicities.push_back(is_first || is_last ? 4 : 2);
  }
  for (int i = 0; i <= pieces; ++i) {
    v.values.push_back(static_cast<double>(i) / pieces);
    v.multiplicities.push_back(i == 0 || i == pieces ? 3 : 2);
  }
  return MakeSurface({3, 2}, poles, weights, 2 * stations.size(), u, v);
}

}  // namespace kvn::kernel
