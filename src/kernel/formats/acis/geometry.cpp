/*
 * Writes curves and surfaces as ACIS text records. CurveRecord and RecordOf strip trimmings, then
 * test for the shapes that have a record of their own; what is left is cut to the stretch in use
 * and turned into a B-spline. PieceOf does that for surfaces, and both AddSpline functions bring a
 * spline into open form with full end knots before its numbers go out. The words gather in one
 * Words object, so the order of the calls is the layout of the record. Flags beside the text tell
 * how a written surface relates to the one given.
 */
#include "kernel/formats/acis/geometry.h"

#include <GeomConvert.hxx>
#include <GeomConvert_ApproxSurface.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_Circle.hxx>
#include <Geom_ConicalSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Ellipse.hxx>
#include <Geom_Line.hxx>
#include <Geom_OffsetSurface.hxx>
#include <Geom_Plane.hxx>
#include <Geom_RectangularTrimmedSurface.hxx>
#include <Geom_SphericalSurface.hxx>
#include <Geom_ToroidalSurface.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::acis {
namespace {

// Gives a null handle when the object is of another kind, which ends the loops and picks the
// branches below.
template <class T, class Base>
Handle(T) As(const Handle(Base)& object) {
  return Handle(T)::DownCast(object);
}

// Borders may reach a little beyond the geometry that they lie on; it can't be cut to more than there is.
Interval Clipped(const Interval& wanted, const Interval& defined, bool is_periodic) {
  // A periodic parameter goes on round, so a range across the seam, such as 5 to 8 with a period
  // of 6, stays as it is.
  if (is_periodic) return wanted;
  return {std::max(wanted.min, defined.min), std::min(wanted.max, defined.max)};
}

// A bit more than the face takes, since its edges may lie a little beside the surface. At most once round.
Interval Widened(const Interval& wanted, const Interval& defined, bool is_periodic) {
  // A range of 2 to 4 on a surface defined from 0 to 10 becomes 1.98 to 4.02. With a period of 10
  // and a length of 9.9 the margin is 0.05 at either end, not 0.099, or the piece would overlap
  // itself.
  double more = 0.01 * wanted.Length();
  if (is_periodic) more = std::min((defined.Length() - wanted.Length()) / 2, more);
  return Clipped({wanted.min - more, wanted.max + more}, defined, is_periodic);
}

// The end knots, beyond which there are none, count once less than elsewhere.
template <class Knot, class Multiplicity>
void AddKnots(Words& words, int count, Knot&& knot, Multiplicity&& multiplicity) {
  // A clamped cubic has 4 at its end knots and is written with 3; inner knots keep their count.
  for (int i = 1; i <= count; ++i) words << knot(i) << multiplicity(i) - (i == 1 || i == count ? 1 : 0);
}

void AddEllipse(Words& words, const gp_Ax2& position, double major, double minor) {
  // The major axis is a vector that carries its own length, the minor one a ratio: 6 by 3 gives
  // 0.5, a circle 1.
  words << "ellipse-curve $-1" << position.Location().XYZ() << position.Direction().XYZ()
        << position.XDirection().XYZ() * major << minor / major;
}

// The curve is changed in place, so the caller must pass one that nobody else uses.
void AddSpline(Words& words, const Handle(Geom_BSplineCurve)& curve) {
  if (curve->IsPeriodic()) curve->SetNotPeriodic();
  // With an end knot counted no more often than the degree, the curve needn't begin or end at its
  // outer poles. Segment over the whole range raises the count to degree plus one and keeps the
  // shape.
  if (std::min(curve->Multiplicity(1), curve->Multiplicity(curve->NbKnots())) <= curve->Degree())
    curve->Segment(curve->FirstParameter(), curve->LastParameter());
  const bool rational = curve->IsRational();
  words << "intcurve-curve $-1 forward { exactcur" << (rational ? "nurbs" : "nubs") << curve->Degree()
        << (curve->IsClosed() ? "closed" : "open") << curve->NbKnots();
  AddKnots(
      words, curve->NbKnots(), [&](int i) { return curve->Knot(i); }, [&](int i) { return curve->Multiplicity(i); });
  for (int i = 1; i <= curve->NbPoles(); ++i) {
    // Poles are plain points, not multiplied by their weights.
    words << curve->Pole(i).XYZ();
    if (rational) words << curve->Weight(i);
  }
  // Fitted exactly; it lies on no surfaces that it was made from, and is smooth everywhere.
  words << "0 null_surface null_surface nullbs nullbs I I 0 0 0 }";
}

void AddSpline(Words& words, const Handle(Geom_BSplineSurface)& surface) {
  if (surface->IsUPeriodic()) surface->SetUNotPeriodic();
  if (surface->IsVPeriodic()) surface->SetVNotPeriodic();
  // One loose end in either direction is enough to cut both over their full range.
  if (std::min(surface->UMultiplicity(1), surface->UMultiplicity(surface->NbUKnots())) <= surface->UDegree() ||
      std::min(surface->VMultiplicity(1), surface->VMultiplicity(surface->NbVKnots())) <= surface->VDegree()) {
    Domain all;
    surface->Bounds(all.u.min, all.u.max, all.v.min, all.v.max);
    surface->Segment(all.u.min, all.u.max, all.v.min, all.v.max);
  }
  // Weights in one direction make the whole surface rational; a weight then follows each pole,
  // even where it is 1.
  const bool rational = surface->IsURational() || surface->IsVRational();
  const auto closure = [](bool closed) { return closed ? "closed" : "open"; };
  words << "spline-surface $-1 forward { exactsur" << (rational ? "nurbs" : "nubs") << surface->UDegree()
        << surface->VDegree();
  if (rational) words << "both";
  words << closure(surface->IsUClosed()) << closure(surface->IsVClosed()) << "none none" << surface->NbUKnots()
        << surface->NbVKnots();
  AddKnots(
      words, surface->NbUKnots(), [&](int i) { return surface->UKnot(i); },
      [&](int i) { return surface->UMultiplicity(i); });
  AddKnots(
      words, surface->NbVKnots(), [&](int i) { return surface->VKnot(i); },
      [&](int i) { return surface->VMultiplicity(i); });
  // u runs fastest: 3 by 2 poles come as (1,1), (2,1), (3,1), (1,2) and so on.
  for (int v = 1; v <= surface->NbVPoles(); ++v) {
    for (int u = 1; u <= surface->NbUPoles(); ++u) {
      words << surface->Pole(u, v).XYZ();
      if (rational) words << surface->Weight(u, v);
    }
  }
  words << "0 0 0 0 0 0 0 } I I I I #";
}

// Cuts a surface that closes open where the piece begins. Returns how far the piece was moved for it.
double OpenAtStart(const Handle(Geom_BSplineSurface)& surface, const Interval& u) {
  const double first = surface->UKnot(1), period = surface->UPeriod();
  // Brings the start into the first period. With knots from 0 and a period of 10, -3 stays -3 in
  // the inner fmod and becomes 7; 23 becomes 3, then 13, and the outer fmod makes it 3 again.
  const double start = first + std::max(std::fmod(std::fmod(u.min - first, period) + period, period), 0.);
  constexpr double kSame = 1e-9;
  // The origin can be set at a knot alone, so one is put here. Its multiplicity is raised up to
  // the degree, not by it, so that the surface can be opened there without changing shape.
  surface->InsertUKnot(start, surface->UDegree(), kSame, false);
  // The last knot is left out, since in a periodic surface it is the first one again.
  for (int i = 1; i < surface->NbUKnots(); ++i)
    if (std::abs(surface->UKnot(i) - start) <= kSame) {
      surface->SetUOrigin(i);
      break;
    }
  surface->SetUNotPeriodic();
  double low, high, other;
  surface->Bounds(low, high, other, other);
  // If -3 was wanted and the surface now starts at 7, this is 10: a piece from -3 to 2 has become
  // 7 to 12.
  return low - u.min;
}

// What is offset from a surface with kinks has them too: who smooths them leaves it by tenths of a millimetre.
Handle(Geom_BSplineSurface) Converted(const Handle(Geom_RectangularTrimmedSurface)& piece) {
  constexpr double kFit = 1e-5;
  constexpr int kMostDegree = 9, kMostPieces = 1000;
  if (piece->BasisSurface()->IsKind(STANDARD_TYPE(Geom_OffsetSurface))) {
    // Asking for no more than C0 in both directions lets kinks survive. A fit without a result
    // falls through to the general conversion.
    const GeomConvert_ApproxSurface fitted(piece, kFit, GeomAbs_C0, GeomAbs_C0, kMostDegree, kMostDegree, kMostPieces,
                                           0);
    if (fitted.IsDone() && fitted.HasResult()) return fitted.Surface();
  }
  return GeomConvert::SurfaceToBSplineSurface(piece);
}

Handle(Geom_BSplineSurface) PieceOf(const Handle(Geom_Surface)& surface, Interval u, Interval v) {
  // A copy, as inserting knots, moving the origin and cutting would otherwise change the surface
  // of the caller.
  const auto spline = As<Geom_BSplineSurface>(surface->Copy());
  if (spline.IsNull()) return Converted(new Geom_RectangularTrimmedSurface(surface, u.min, u.max, v.min, v.max));
  try {
    const auto open = [&](Interval& piece) {
      const double shift = OpenAtStart(spline, piece);
      double low, high, other;
      spline->Bounds(low, high, other, other);
      // The upper end is held to the bounds, which rounding in the shift could overstep.
      piece = {low, std::min(piece.max + shift, high)};
    };
    if (spline->IsUPeriodic()) open(u);
    if (spline->IsVPeriodic()) {
      // OpenAtStart works on u, so v takes its place for the moment and is put back before the
      // cut.
      spline->ExchangeUV();
      open(v);
      spline->ExchangeUV();
    }
    spline->Segment(u.min, u.max, v.min, v.max);
    return spline;
  } catch (const Standard_Failure& failure) {
    // Lack of memory must not pass for a cut that failed. The copy below is a fresh one because
    // the spline may be half changed by now.
    ThrowIfOutOfMemory(failure);
    return As<Geom_BSplineSurface>(surface->Copy());  // whole: some can't be cut a hair beside a knot
  }
}

// A cylinder is a cone that doesn't open.
void AddCone(Words& words, gp_Ax3 position, double radius, double angle) {
  // At the tip the radius vector would have no length. Moving by 1 / tan(angle) makes the radius
  // 1: a distance of 1 at 45 degrees, 1.732 at 30. A negative angle moves the place backwards,
  // where such a cone is wide.
  if (radius < 1e-9) {  // the axis must be described where the cone is wide
    radius = 1;
    position.Translate(gp_Vec(position.Direction()) / std::tan(angle));
  }
  // For a cylinder the sine is 0 and the cosine 1.
  words << "cone-surface $-1" << position.Location().XYZ() << position.Direction().XYZ()
        << position.XDirection().XYZ() * radius << "1 I I" << std::sin(angle) << std::cos(angle) << radius
        << "forward I I I I #";
}

}  // namespace

Words& Words::Add(std::string_view word) {
  if (!text_.empty()) text_ += ' ';
  text_ += word;
  return *this;
}
Words& Words::operator<<(double number) { return Add(NumberText(number + 0.)); }  // never "-0"
Words& Words::operator<<(int number) { return Add(std::to_string(number)); }
Words& Words::operator<<(const char* word) { return Add(word); }
Words& Words::operator<<(const gp_XYZ& vector) { return *this << vector.X() << vector.Y() << vector.Z(); }

std::string CurveRecord(const Handle(Geom_Curve)& given, const Interval& interval) {
  // Trimmings would hide the kind of curve from the tests below.
  Handle(Geom_Curve) curve = given;
  while (const auto trimmed = As<Geom_TrimmedCurve>(curve)) curve = trimmed->BasisCurve();
  Words words;
  if (const auto line = As<Geom_Line>(curve))
    words << "straight-curve $-1" << line->Position().Location().XYZ() << line->Position().Direction().XYZ();
  else if (const auto circle = As<Geom_Circle>(curve))
    AddEllipse(words, circle->Position(), circle->Radius(), circle->Radius());
  else if (const auto ellipse = As<Geom_Ellipse>(curve))
    AddEllipse(words, ellipse->Position(), ellipse->MajorRadius(), ellipse->MinorRadius());
  else {
    // The interval matters here alone: lines, circles and ellipses are written whole.
    const Interval range = Clipped(interval, {curve->FirstParameter(), curve->LastParameter()}, curve->IsPeriodic());
    AddSpline(words, GeomConvert::CurveToBSplineCurve(new Geom_TrimmedCurve(curve, range.min, range.max)));
  }
  words << "I I #";
  return words.text();
}

SurfaceRecord RecordOf(const Handle(Geom_Surface)& given, const Domain& domain) {
  Handle(Geom_Surface) surface = given;
  while (const auto trimmed = As<Geom_RectangularTrimmedSurface>(surface)) surface = trimmed->BasisSurface();
  Words words;
  if (const auto elementary = As<Geom_ElementarySurface>(surface)) {
    // Where axes are left-handed, the normal of the surface given points the other way.
    const gp_Ax3& position = elementary->Position();
    SurfaceRecord record{{}, false, false, position.Direct()};
    if (As<Geom_Plane>(surface)) {
      words << "plane-surface $-1" << position.Location().XYZ() << position.Direction().XYZ()
            << position.XDirection().XYZ() << "forward_v I I I I #";
    } else if (const auto cylinder = As<Geom_CylindricalSurface>(surface)) {
      AddCone(words, position, cylinder->Radius(), 0);
    } else if (const auto cone = As<Geom_ConicalSurface>(surface)) {
      AddCone(words, position, cone->RefRadius(), cone->SemiAngle());
      record.has_tip = true;
    } else if (const auto sphere = As<Geom_SphericalSurface>(surface)) {
      words << "sphere-surface $-1" << position.Location().XYZ() << sphere->Radius() << position.XDirection().XYZ()
            << position.Direction().XYZ() << "forward_v I I I I #";
    } else if (const auto torus = As<Geom_ToroidalSurface>(surface)) {
      // Where one crosses itself, a negative radius stands for the core within. Its normal points outwards in the file,
      // that of the surface given inwards.
      const double major = torus->MajorRadius(), minor = torus->MinorRadius();
      // Measured at the middle of the face. With radii 2 and 5, v around pi gives 2 - 5 = -3, the
      // core; v around 0 gives 7, the outer part. Where the major radius is the greater one, the
      // sum stays above 0.
      const bool is_core = major + minor * std::cos((domain.v.min + domain.v.max) / 2) < 0;
      words << "torus-surface $-1" << position.Location().XYZ() << position.Direction().XYZ()
            << (is_core ? -major : major) << minor << position.XDirection().XYZ() << "forward_v I I I I #";
      // Two reversals cancel out: a core on left-handed axes follows the normal again.
      record.follows_normal = position.Direct() != is_core;
    }
    record.text = words.text();
    // An elementary surface of none of these kinds has no text yet and goes on as a spline.
    if (!record.text.empty()) return record;
  }
  Domain defined;
  surface->Bounds(defined.u.min, defined.u.max, defined.v.min, defined.v.max);
  AddSpline(words, PieceOf(surface, Widened(domain.u, defined.u, surface->IsUPeriodic()),
                           Widened(domain.v, defined.v, surface->IsVPeriodic())));
  // The other members keep their defaults, which describe a spline.
  return {words.text()};
}

}  // namespace kvn::kernel::acis
