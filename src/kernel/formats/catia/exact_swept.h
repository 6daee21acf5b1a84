// Surfaces that something leaves on its way: a curve that is moved straight on or turned round an axis, or a rolling ball.
#pragma once

#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <vector>

#include "kernel/formats/shared/bytes.h"

namespace kvn::kernel::catia {

// The way follows: a direction, or a chart whose origin is on the axis.
enum class Way : bool { Straight, Round };
Handle(Geom_Surface) SweptSurface(const Handle(Geom_Curve)& curve, Way way, Bytes& in);

// At each knot of the ball's way: both points where it touches, its centre, the angle in between.
constexpr size_t kFilletNumbers = 10;
// Row by row: the numbers at all knots, then all first derivatives, then all second ones. Throws Unreadable.
Handle(Geom_Surface) FilletSurface(const std::vector<double>& knots, const std::vector<double>& rows);

}  // namespace kvn::kernel::catia
