// Curves of entities, as Open CASCADE has them.
#pragma once

#include <Geom_Curve.hxx>
#include <gp_Ax3.hxx>
#include <vector>

#include "kernel/formats/rhino/chunk.h"
#include "kernel/geometry/curve.h"

namespace kvn::kernel::rhino {

// Curves may consist of several, end to end. Flat ones have no height.
struct CurvePiece {
  Handle(Geom_Curve) curve;
  Interval range;  // of that curve
  Interval share;  // of the parameter of the whole

  gp_Pnt Start() const { return curve->Value(range.min); }
  gp_Pnt End() const { return curve->Value(range.max); }
};
using Pieces = std::vector<CurvePiece>;

bool IsCurve(Id kind);
// Nothing for a line without length.
Pieces ReadCurve(Record& record);
// Without its class around it, as older bodies have them.
Pieces ReadCurveOfCurves(Chunk& data);

// What lies between two parameters.
Pieces PartOf(const Pieces& pieces, Interval part);
// One curve for all. Throws Unreadable where there is a gap.
CurvePiece Joined(const Pieces& pieces);

// Null for one without length.
Ref<Curve> ToModel(const Pieces& pieces);

// --- splines: the first and the last knot are missing, since they have no influence

struct Poles {
  std::vector<gp_Pnt> points;
  std::vector<double> weights;  // none: not rational
};
// Rational ones come multiplied by their weights.
Poles PolesOf(const std::vector<double>& numbers, int dimension, bool is_rational);
std::vector<double> AllKnots(const std::vector<double>& knots);
CurvePiece SplineOf(int order, const std::vector<double>& knots, const std::vector<double>& numbers, int dimension,
                    bool is_rational);

gp_Pnt ToPoint(Vec3 point);
gp_Ax3 ToAxes(const Placement& plane);

}  // namespace kvn::kernel::rhino
