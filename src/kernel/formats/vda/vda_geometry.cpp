/*
 * Builds Open CASCADE curves and surfaces from piecewise polynomials given as coefficients of
 * powers. Pieces are raised to the highest order among them, turned into Bezier corners by
 * ToBezier and joined into one B-spline, with shared corners where they meet. A border is cut from
 * the curve in space that it names or, failing that, computed from its curve in surface
 * parameters. Surfaces and curves in space are kept by name, as several borders may use the same
 * one. Values are read strictly in sequence, so the order of the reads is the file format.
 */
#include "kernel/formats/vda/vda_geometry.h"

#include <Geom_Circle.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <algorithm>
#include <array>

namespace kvn::kernel {
namespace {

// Order is degree plus one, so the highest degree is 25. The arrays in ToBezier have this size
// too, and OrderOf keeps indexes inside them.
constexpr size_t kHighestOrder = 26;  // that Open CASCADE knows

// Coefficients of powers, one after the other in each row, and the corners in the form of Bezier that they stand for.
// Where the highest powers are missing, it is as if they were there with nothing.
void ToBezier(std::vector<gp_XYZ>& values, size_t start, size_t step, size_t order) {
  static const auto kBinomials = [] {
    std::array<std::array<double, kHighestOrder>, kHighestOrder> all{};
    // Pascal's triangle: both ends of a row are set to 1, so the row above isn't asked for an
    // index outside it. Row 4 is 1 4 6 4 1.
    for (size_t n = 0; n < kHighestOrder; ++n)
      for (size_t k = 0; k <= n; ++k) all[n][k] = k == 0 || k == n ? 1 : all[n - 1][k - 1] + all[n - 1][k];
    return all;
  }();
  // Corner i needs coefficients 0 to i, so the results are kept apart until all are done; writing
  // them back at once would spoil what later corners read.
  std::array<gp_XYZ, kHighestOrder> corners;
  // Coefficient k counts with C(i, k) / C(order - 1, k). The polynomial t in order 3 has
  // coefficients 0, 1, 0: corner 1 is 1/2 and corner 2 is 2/2, which gives 0, 0.5, 1.
  for (size_t i = 0; i < order; ++i)
    for (size_t k = 0; k <= i; ++k)
      corners[i] += values[start + k * step] * (kBinomials[i][k] / kBinomials[order - 1][k]);
  for (size_t i = 0; i < order; ++i) values[start + i * step] = corners[i];
}

size_t OrderOf(VdaValues& values) {
  const size_t order = values.Count();
  if (order < 1 || order > kHighestOrder) throw Unreadable{"polynomial of order " + std::to_string(order)};
  return order;
}

// Inner knots get the degree as multiplicity, which fits pieces that share an end corner. Three
// pieces of order 4 give 4, 3, 3, 4: 14 less 4 leaves 10 poles, or 3 * 3 + 1. The order must be at
// least 2, or inner knots would have multiplicity 0.
Knots KnotsAt(const std::vector<double>& breaks, size_t order) {
  const auto degree = static_cast<int>(order) - 1;
  Knots knots{breaks, std::vector<int>(breaks.size(), degree)};
  knots.multiplicities.front() = knots.multiplicities.back() = degree + 1;
  // The negation refuses NaN as well as equal or falling breaks.
  for (size_t i = 1; i < breaks.size(); ++i)
    if (!(breaks[i] > breaks[i - 1])) throw Unreadable{"parameters that don't grow"};
  return knots;
}

// Polynomials in one parameter, each from 0 to 1 over its piece, with so many coordinates.
Handle(Geom_BSplineCurve) Pieces(VdaValues& values, size_t pieces, int coordinates) {
  const std::vector<double> breaks = values.Numbers(pieces + 1);
  std::vector<std::vector<gp_XYZ>> powers(pieces);
  // A B-spline needs at least degree 1, so constant pieces are raised to order 2.
  size_t order = 2;
  for (std::vector<gp_XYZ>& piece : powers) {
    piece.resize(OrderOf(values));
    order = std::max(order, piece.size());
    // Numbers come by coordinate: all powers of x, then all of y. With two coordinates Z stays 0.
    for (int k = 1; k <= coordinates; ++k)
      for (gp_XYZ& power : piece) power.SetCoord(k, values.Number());
  }
  std::vector<gp_Pnt> poles;
  for (std::vector<gp_XYZ>& piece : powers) {
    piece.resize(order);
    ToBezier(piece, 0, 1, order);
    // After the first piece, the first corner is skipped as it is the last of the piece before.
    // Orders 2 and 4 are both raised to 4 and give 4 + 3 = 7 poles.
    for (size_t i = poles.empty() ? 0 : 1; i < order; ++i) poles.emplace_back(piece[i]);
  }
  if (pieces < 1) throw Unreadable{"curve without pieces"};
  return MakeCurve(static_cast<int>(order) - 1, poles, {}, KnotsAt(breaks, order));
}

// Until Raise has run, corners holds the coefficients of powers in the same layout, with entry (i,
// j) at j * orders[0] + i.
struct Patch {
  size_t orders[2];
  std::vector<gp_XYZ> corners;  // in the form of Bezier, the first parameter runs first
};

// Copies the coefficients into a grid of the common orders, with zeros in the added places, then
// converts along one parameter and after that along the other. patch.orders keeps its old values,
// so afterwards index corners with the common orders, and don't call this twice.
void Raise(Patch& patch, const size_t (&orders)[2]) {
  std::vector<gp_XYZ> all(orders[0] * orders[1]);
  for (size_t j = 0; j < patch.orders[1]; ++j)
    for (size_t i = 0; i < patch.orders[0]; ++i) all[j * orders[0] + i] = patch.corners[j * patch.orders[0] + i];
  for (size_t j = 0; j < orders[1]; ++j) ToBezier(all, j * orders[0], 1, orders[0]);
  for (size_t i = 0; i < orders[0]; ++i) ToBezier(all, i, orders[0], orders[1]);
  patch.corners = std::move(all);
}

// Whether the second piece follows the first in the first parameter. Programs differ in the order, but pieces meet.
bool RunInRows(const Patch& first, const Patch& second, const size_t (&orders)[2]) {
  // Compares where the second patch starts with the ends of the first along either parameter. Both
  // must have been through Raise, since coefficients of powers aren't points. A tie counts as the
  // first parameter.
  const gp_XYZ start = second.corners[0], *const corners = first.corners.data();
  return (corners[orders[0] - 1] - start).SquareModulus() <=
         (corners[(orders[1] - 1) * orders[0]] - start).SquareModulus();
}

}  // namespace

// A name that belongs to another kind of element counts as missing too.
const VdaText::Element& VdaGeometry::At(std::string_view name, std::string_view kind) const {
  const VdaText::Element* const element = text_.Find(name);
  if (!element || element->kind != kind) throw Unreadable{"missing: " + std::string(name)};
  return *element;
}

// The numbers are centre, radius, two axes and two angles in degrees. The normal is the cross
// product of the axes, so their order decides the sense of rotation.
Handle(Geom_Curve) VdaGeometry::Circle(VdaValues values) const {
  const std::vector<double> n = values.Numbers(12);
  const gp_Vec x(n[4], n[5], n[6]), y(n[7], n[8], n[9]);
  const gp_Ax2 place(gp_Pnt(n[0], n[1], n[2]), gp_Dir(x.Crossed(y)), gp_Dir(x));
  const Handle(Geom_Circle) circle = new Geom_Circle(place, n[3]);
  const double from = n[10] * M_PI / 180, to = n[11] * M_PI / 180;
  // A full turn, such as 0 to 360, is returned untrimmed; 1e-9 allows for rounding.
  if (std::abs(to - from) > 2 * M_PI - 1e-9) return Handle(Geom_Curve)(circle);
  return new Geom_TrimmedCurve(circle, from, to);
}

Handle(Geom_BSplineCurve) VdaGeometry::Curve(VdaValues values) const {
  const size_t pieces = values.Count(4);
  return Pieces(values, pieces, 3);
}

Handle(Geom_BSplineSurface) VdaGeometry::Surface(VdaValues values) const {
  const size_t rows = values.Count(), columns = values.Count(std::max<size_t>(rows, 1));  // of pieces
  const std::vector<double> u = values.Numbers(rows + 1), v = values.Numbers(columns + 1);
  std::vector<Patch> patches(rows * columns);
  size_t orders[2] = {2, 2};
  for (Patch& patch : patches) {
    for (size_t& order : patch.orders) order = OrderOf(values);
    for (int k = 0; k < 2; ++k) orders[k] = std::max(orders[k], patch.orders[k]);
    patch.corners.resize(patch.orders[0] * patch.orders[1]);
    for (int k = 1; k <= 3; ++k)
      for (gp_XYZ& power : patch.corners) power.SetCoord(k, values.Number());
  }
  if (patches.empty()) throw Unreadable{"surface without pieces"};
  // Neighbours share a line of poles: 3 rows of order 4 need 3 * 3 + 1 = 10.
  const size_t height = rows * (orders[0] - 1) + 1, width = columns * (orders[1] - 1) + 1;
  // One patch of high order raises all others, so a small file could ask for a huge grid: 100 by
  // 100 pieces in order 26 need 2501 * 2501 poles. This must be checked before Raise allocates.
  if (height * width > text_.size() + 1000) throw Unreadable{"surface of too many orders"};
  for (Patch& patch : patches) Raise(patch, orders);
  // With a single row or column both index formulas below agree, and patches[1] may not exist.
  const bool rows_run_first = rows < 2 || columns < 2 || RunInRows(patches[0], patches[1], orders);
  std::vector<gp_Pnt> poles(height * width);
  for (size_t column = 0; column < columns; ++column)
    for (size_t row = 0; row < rows; ++row) {
      const Patch& patch = patches[rows_run_first ? column * rows + row : row * columns + column];
      // In poles the second parameter runs first, in a patch the first does. With orders of 4 and
      // 3 columns, width is 10, and the first corner of row 1, column 2 goes to 3 * 10 + 6 = 36.
      // Shared poles are written again by the next patch.
      for (size_t j = 0; j < orders[1]; ++j)
        for (size_t i = 0; i < orders[0]; ++i)
          poles[(row * (orders[0] - 1) + i) * width + column * (orders[1] - 1) + j] =
              gp_Pnt(patch.corners[j * orders[0] + i]);
    }
  const Handle(Geom_Surface) surface = MakeSurface({static_cast<int>(orders[0]) - 1, static_cast<int>(orders[1]) - 1},
                                                   poles, {}, height, KnotsAt(u, orders[0]), KnotsAt(v, orders[1]));
  return Handle(Geom_BSplineSurface)::DownCast(surface);
}

// If building throws, the entry stays null and the next call tries again.
Handle(Geom_Surface) VdaGeometry::SurfaceAt(std::string_view name) {
  Handle(Geom_BSplineSurface)& surface = surfaces_[name];
  if (surface.IsNull()) surface = Surface(text_.Values(At(name, "SURF")));
  return surface;
}

// Samples the border in surface parameters, X for u and Y for v, at nine even places including
// both ends. The domain can only grow, so one can take in all borders of a face, and from may be
// greater than to.
void VdaGeometry::Reach(std::string_view name, double from, double to, Domain& domain) const {
  constexpr int kSteps = 8;
  VdaValues values = text_.Values(At(name, "CONS"));
  for (int i = 0; i < 2; ++i) values.Word();
  values.Numbers(2);
  const size_t pieces = values.Count(3);
  const Handle(Geom_BSplineCurve) flat = Pieces(values, pieces, 2);
  for (int i = 0; i <= kSteps; ++i) {
    const gp_Pnt at = flat->Value(from + (to - from) * i / kSteps);
    domain.u = {std::min(domain.u.min, at.X()), std::max(domain.u.max, at.X())};
    domain.v = {std::min(domain.v.min, at.Y()), std::max(domain.v.max, at.Y())};
  }
}

// The first and last break bound the whole border.
Handle(Geom_Curve) VdaGeometry::WholeBorder(std::string_view name) {
  VdaValues values = text_.Values(At(name, "CONS"));
  for (int i = 0; i < 2; ++i) values.Word();
  values.Numbers(2);
  const std::vector<double> breaks = values.Numbers(values.Count(3) + 1);
  return Border(name, breaks.front(), breaks.back());
}

// A curve in space stands beside most: it is what neighbours have in common.
Handle(Geom_Curve) VdaGeometry::Border(std::string_view name, double from, double to) {
  VdaValues values = text_.Values(At(name, "CONS"));
  const std::string_view surface = values.Word(), curve = values.Word();
  const std::vector<double> ends = values.Numbers(2);
  const size_t pieces = values.Count(3);
  const VdaText::Element* const in_space = text_.Find(curve);
  if (in_space && in_space->kind == "CURVE") {
    const std::vector<double> breaks = values.Numbers(pieces + 1);
    const double width = breaks.back() - breaks.front();
    if (!(std::abs(width) > 0)) throw Unreadable{"curve without length"};
    // Maps border parameters linearly onto the curve in space. With breaks from 0 to 2 and ends 5
    // and 9, 0.5 becomes 5 + 0.25 * 4 = 6.
    const auto on_curve = [&](double at) { return ends[0] + (at - breaks.front()) / width * (ends[1] - ends[0]); };
    Handle(Geom_BSplineCurve)& whole = curves_[curve];
    if (whole.IsNull()) whole = Curve(text_.Values(*in_space));
    // Segment and Reverse change a curve in place, so they get a copy and the one in curves_ stays
    // whole for other borders.
    const Handle(Geom_BSplineCurve) part = Handle(Geom_BSplineCurve)::DownCast(whole->Copy());
    const auto [first, last] = std::minmax({on_curve(from), on_curve(to)});
    const double tiny = 1e-9 * (part->LastParameter() - part->FirstParameter());
    // Cuts if more than a billionth of the range falls away at an end. The limits are held within
    // the curve, as rounding may put them just outside.
    if (first > part->FirstParameter() + tiny || last < part->LastParameter() - tiny)
      part->Segment(std::max(first, part->FirstParameter()), std::min(last, part->LastParameter()));
    // This comes after Segment, because reversing changes which point a parameter stands for. If
    // ends fall and from is greater than to, the two cancel out.
    if (on_curve(from) > on_curve(to)) part->Reverse();
    return Handle(Geom_Curve)(part);
  }
  // Without a curve in space, the one in surface parameters is laid on the surface. values stands
  // just behind the count, where Pieces expects the breaks.
  const auto [first, last] = std::minmax({from, to});
  Handle(Geom_Curve) border = OnSurface(Pieces(values, pieces, 2), first, last, SurfaceAt(surface));
  if (from > to) border->Reverse();
  return border;
}

}  // namespace kvn::kernel
