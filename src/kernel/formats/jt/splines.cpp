/*
 * Reads the spline curves and surfaces of a file and builds OCCT geometry from them. The file
 * stores them as parallel lists, one for each property, so Splines decodes the lists and Row then
 * deals out weights, coordinates and knots to one spline after the other. A first pass collects
 * the poles and judges over all splines whether they were written multiplied by their weights; a
 * second one builds the geometry. Broken lists throw, while a spline that can't be built stays
 * null at its place, so places in the result still match those in the file.
 */
#include "kernel/formats/jt/splines.h"

#include <Standard_Failure.hxx>
#include <array>
#include <cmath>
#include <unordered_map>

#include "kernel/bodies/body_maker.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel::jt {
namespace {

// What files leave out of knots: ends that are 0 and 1, and every other one where all within stand in pairs.
enum class KnotKind : uint8_t { PairsFrom0To1, Pairs, From0To1, Any, Even };
using KnotKinds = std::unordered_map<int32_t, KnotKind>;  // by spline; those that aren't there have even ones

class Splines {
 public:
  explicit Splines(Bytes& in) : in_(in), major_(in.layout().major) {}

  // What the packets expect and their form change with the major version. Numbers and Places agree
  // in version 9, but differ in what they expect in version 8 and since version 10.
  Integers Numbers() {
    return ReadIntegers(in_, major_ >= 10 ? Expected::Nothing : Expected::Last,
                        major_ >= 10 ? Form::Plain : Form::Usual);
  }
  Integers Places() {
    return ReadIntegers(in_, major_ == 8 ? Expected::Line : Expected::Last, major_ >= 10 ? Form::Plain : Form::Usual);
  }

  KnotKinds Kinds() {
    // The place of a mark is the number of its kind, and a list of splines follows for each mark
    // that is 1. Even has no mark: KindAt falls back to it for splines that are in none of the
    // lists. A spline named twice gets the later kind.
    const Integers are_there = in_.List<int32_t>();
    if (are_there.size() != 4) throw Unreadable{};
    KnotKinds kinds;
    for (size_t kind = 0; kind < are_there.size(); ++kind) {
      if (are_there[kind] != 1) continue;
      for (const int32_t place : Places()) kinds[place] = static_cast<KnotKind>(kind);
    }
    return kinds;
  }

  // Of all poles that have any.
  std::vector<double> Weights() {
    const int32_t count = in_.I32();
    const Integers places = Places();
    const std::vector<double> values = ReadReals(in_);
    if (count < 0 || places.size() != values.size()) throw Unreadable{};
    in_.Allow(sizeof(double) * static_cast<size_t>(count));
    // Poles that aren't named weigh 1: a count of 5 with places 1 and 3 and values 0.7 and 0.7
    // gives 1, 0.7, 1, 0.7, 1.
    std::vector<double> weights(static_cast<size_t>(count), 1);
    for (size_t i = 0; i < places.size(); ++i) {
      if (places[i] < 0 || places[i] >= count) throw Unreadable{};
      weights[static_cast<size_t>(places[i])] = values[i];
    }
    return weights;
  }

 private:
  Bytes& in_;
  const int major_;
};

// Takes what belongs to one spline after the other.
class Row {
 public:
  explicit Row(std::vector<double> values) : values_(std::move(values)) {}

  std::vector<double> Take(size_t count) {
    // next_ never passes the size, so this difference can't wrap around, whereas next_ + count
    // could.
    if (count > values_.size() - next_) throw Unreadable{};
    const auto begin = values_.begin() + static_cast<ptrdiff_t>(next_);
    next_ += count;
    return {begin, begin + static_cast<ptrdiff_t>(count)};
  }

 private:
  std::vector<double> values_;
  size_t next_ = 0;
};

std::vector<double> KnotsOf(KnotKind kind, int32_t degree, int32_t poles, Row& values) {
  // 25 is the highest degree that OCCT takes for B-splines. More poles than the degree keep the
  // subtraction for within from wrapping around.
  if (degree < 1 || degree > 25 || poles <= degree) throw Unreadable{};
  // A knot at either end is repeated degree + 1 times, and the ones within fill up to poles +
  // degree + 1 in all.
  const auto ends = static_cast<size_t>(degree) + 1, within = static_cast<size_t>(poles) - ends;
  const bool has_ends = kind == KnotKind::Pairs || kind == KnotKind::Any;
  const bool are_pairs = kind == KnotKind::Pairs || kind == KnotKind::PairsFrom0To1 || kind == KnotKind::Even;
  if (are_pairs && within % 2 != 0) throw Unreadable{};
  const size_t stored = are_pairs ? within / 2 : within;
  std::vector<double> inner;
  double first = 0, last = 1;
  if (kind == KnotKind::Even) {
    // Nothing is taken from the row for even knots. Degree 2 with 5 poles has 2 knots within, so
    // one pair at 1/2, and the result is 0 0 0 0.5 0.5 1 1 1, which is 5 + 2 + 1 knots.
    for (size_t i = 1; i <= stored; ++i) inner.push_back(static_cast<double>(i) / static_cast<double>(stored + 1));
  } else {
    // The row holds the first knot, those within and the last in this order, so the three takes
    // can't be swapped.
    if (has_ends) first = values.Take(1)[0];
    inner = values.Take(stored);
    if (has_ends) last = values.Take(1)[0];
  }
  std::vector<double> knots(ends, first);
  for (const double knot : inner) knots.insert(knots.end(), are_pairs ? 2 : 1, knot);
  knots.insert(knots.end(), ends, last);
  return knots;
}

std::vector<gp_Pnt> Points(const std::vector<double>& numbers) {
  std::vector<gp_Pnt> points;
  for (size_t i = 0; i + 3 <= numbers.size(); i += 3) points.emplace_back(numbers[i], numbers[i + 1], numbers[i + 2]);
  return points;
}

// Files count along u first.
template <class T>
std::vector<T> AlongV(const std::vector<T>& along_u, size_t rows) {
  std::vector<T> result;
  result.reserve(along_u.size());
  // Rows is the count along u. With 2 rows and 3 columns the places 0 to 5 come out as 0 2 4 1 3
  // 5, so that v runs fastest afterwards. An empty list stays empty, which is what weights of
  // plain splines need.
  for (size_t row = 0; row < rows; ++row)
    for (size_t i = row; i < along_u.size(); i += rows) result.push_back(along_u[i]);
  return result;
}

KnotKind KindAt(const KnotKinds& kinds, size_t place) {
  const auto known = kinds.find(static_cast<int32_t>(place));
  return known == kinds.end() ? KnotKind::Even : known->second;
}

size_t PoleCount(int32_t count) {
  constexpr int32_t kMost = 100'000'000;  // the product of two doesn't overflow
  if (count < 2 || count > kMost) throw Unreadable{};
  return static_cast<size_t>(count);
}

// The poles of a spline: where they are, but some systems write them multiplied by their weights.
struct Poles {
  // Most rational splines are arcs of circles: those of degree 2 tell. In a row, of those that lie a step apart.
  int ArcsIn(int32_t degree, size_t first, size_t step, size_t count, bool is_multiplied) const {
    int arcs = 0;
    // Arcs of degree 2 that follow each other share an end pole, hence the step of 2: poles 0 1 2,
    // then 2 3 4.
    for (size_t i = 0; degree == 2 && !weights.empty() && i + 2 < count; i += 2) {
      std::array<gp_XYZ, 3> corners;
      std::array<double, 3> w;
      for (size_t j = 0; j < 3; ++j) {
        const size_t place = first + (i + j) * step;
        w[j] = weights[place];
        corners[j] = points[place].XYZ() / (is_multiplied ? w[j] : 1);
      }
      const double one = (corners[1] - corners[0]).Modulus(), other = (corners[2] - corners[1]).Modulus();
      // In an arc, the two legs are equally long, and half the chord is a leg times the cosine of
      // half the angle, which is also the middle weight once the ends are scaled to 1. The quarter
      // circle (1,0), (1,1), (0,1) with weight 0.7071 has legs of 1 and half a chord of 0.7071, so
      // it counts. With its middle pole multiplied to (0.7071,0.7071) the legs are 0.7654, their
      // product with the weight is 0.5412, and it doesn't. A middle weight of 1 would be a
      // straight line or no arc.
      const double across = (corners[2] - corners[0]).Modulus() / 2, middle = w[1] / std::sqrt(w[0] * w[2]);
      constexpr double kNear = 1e-4;
      arcs +=
          middle < 1 - kNear && std::abs(one - other) < kNear * one && std::abs(across - middle * one) < kNear * one;
    }
    return arcs;
  }
  // A coordinate that is NaN fails the comparison, so such a spline counts as outside.
  bool LieWithin(double limit) const {
    return std::ranges::all_of(points, [&](const gp_Pnt& point) {
      return std::abs(point.X()) <= limit && std::abs(point.Y()) <= limit && std::abs(point.Z()) <= limit;
    });
  }
  // Weights are either empty, and nothing changes, or as many as the points.
  void Divide() {
    for (size_t i = 0; i < weights.size(); ++i) points[i].SetXYZ(points[i].XYZ() / weights[i]);
  }

  std::vector<gp_Pnt> points;
  std::vector<double> weights;
};

// How far poles may lie from the origin. A damaged number can lead anywhere, and a mesher would follow it for hours.
double LimitFor(const std::vector<double>& coordinates) {
  constexpr double kFar = 1e4;  // times as far as nine of ten
  std::vector<double> sizes(coordinates.size());
  std::ranges::transform(coordinates, sizes.begin(),
                         [](double value) { return std::isnan(value) ? 0 : std::abs(value); });
  if (sizes.empty()) return 0;
  // For any size above 0 this place is below the size: 1 gives 0, 10 gives 9, 20 gives 18. If the
  // value found there is 50, the limit is 500,000, and a few wild numbers above that place don't
  // move it.
  const auto most = sizes.begin() + static_cast<ptrdiff_t>(sizes.size() * 9 / 10);
  std::ranges::nth_element(sizes, most);
  return kFar * *most;
}

// Null for what makes no sense.
template <class Function>
auto MadeBy(const Function& function) -> decltype(function()) try {
  return function();
} catch (const Unreadable&) {
  return {};
} catch (const Standard_Failure& failure) {
  // Goes before the return, so that running out of memory isn't mistaken for a bad spline.
  ThrowIfOutOfMemory(failure);
  return {};
}

Poles PolesOf(size_t count, int32_t dimension, Row& points, Row& weights) {
  constexpr int32_t kRational = 4;
  // Three coordinates are taken for each pole even if the dimension is 4, as the weights come from
  // a row of their own that has entries for rational splines only.
  Poles poles{Points(points.Take(3 * count)), {}};
  if (dimension == kRational) poles.weights = weights.Take(count);
  // Written as a negation so that NaN is refused too. ArcsIn and Divide divide by weights and rely
  // on them being positive.
  if (std::ranges::any_of(poles.weights, [](double weight) { return !(weight > 0); })) throw Unreadable{};
  return poles;
}

}  // namespace

std::vector<Handle(Geom_BSplineCurve)> ReadCurves(Bytes& in) {
  Splines splines(in);
  const KnotKinds kinds = splines.Kinds();
  splines.Numbers();  // all of one kind
  const Integers degrees = splines.Numbers(), counts = splines.Numbers(), dimensions = splines.Numbers();
  splines.Numbers();
  Row weights(splines.Weights());
  const std::vector<double> coordinates = ReadReals(in);
  Row points(coordinates), knots(ReadReals(in));
  // The first list sets the number of splines, and the loops below index the other lists by it.
  if (counts.size() != degrees.size() || dimensions.size() != degrees.size()) throw Unreadable{};
  std::vector<Poles> poles;
  int plain = 0, multiplied = 0;
  for (size_t i = 0; i < degrees.size(); ++i) {
    const size_t count = PoleCount(counts[i]);
    const Poles& added = poles.emplace_back(PolesOf(count, dimensions[i], points, weights));
    // Both readings are tried on the same poles, and the sums run over all curves, as a single one
    // may have no arc to tell by.
    plain += added.ArcsIn(degrees[i], 0, 1, count, false), multiplied += added.ArcsIn(degrees[i], 0, 1, count, true);
  }
  const double limit = LimitFor(coordinates);
  std::vector<Handle(Geom_BSplineCurve)> curves(degrees.size());
  for (size_t i = 0; i < curves.size(); ++i) {
    // The knots are taken even if the curve is then skipped for its poles. Otherwise the next
    // curve would get the knots of this one. A failure here is outside MadeBy and ends the whole
    // reading.
    const std::vector<double> flat = KnotsOf(KindAt(kinds, i), degrees[i], counts[i], knots);
    if (!poles[i].LieWithin(limit)) continue;
    // A tie, such as no arcs at all, leaves the poles as they are.
    if (multiplied > plain) poles[i].Divide();
    curves[i] = MadeBy([&] { return MakeCurve(degrees[i], poles[i].points, poles[i].weights, KnotsFrom(flat)); });
  }
  return curves;
}

std::vector<Handle(Geom_BSplineSurface)> ReadSurfaces(Bytes& in) {
  Splines splines(in);
  const KnotKinds u_kinds = splines.Kinds(), v_kinds = splines.Kinds();
  splines.Numbers();
  const Integers u_degrees = splines.Numbers(), v_degrees = splines.Numbers();
  const Integers u_counts = splines.Numbers(), v_counts = splines.Numbers(), dimensions = splines.Numbers();
  splines.Numbers();
  Row weights(splines.Weights());
  const std::vector<double> coordinates = ReadReals(in);
  // The declarations run from left to right, as the file has the knots along u before those along
  // v.
  Row points(coordinates), u_knots(ReadReals(in)), v_knots(ReadReals(in));
  for (const Integers* list : {&v_degrees, &u_counts, &v_counts, &dimensions})
    if (list->size() != u_degrees.size()) throw Unreadable{};
  std::vector<Poles> poles;
  int plain = 0, multiplied = 0;
  for (size_t i = 0; i < u_degrees.size(); ++i) {
    const size_t rows = PoleCount(u_counts[i]), columns = PoleCount(v_counts[i]);
    Poles& added = poles.emplace_back(PolesOf(rows * columns, dimensions[i], points, weights));
    // From here on the pole at row r and column c is at r * columns + c, which the steps below and
    // MakeSurface count on.
    added.points = AlongV(added.points, rows), added.weights = AlongV(added.weights, rows);
    for (const bool is_multiplied : {false, true}) {
      int& arcs = is_multiplied ? multiplied : plain;
      // A row runs along v with neighbours 1 apart, a column along u with neighbours a whole row
      // apart.
      for (size_t row = 0; row < rows; ++row)
        arcs += added.ArcsIn(v_degrees[i], row * columns, 1, columns, is_multiplied);
      for (size_t column = 0; column < columns; ++column)
        arcs += added.ArcsIn(u_degrees[i], column, columns, rows, is_multiplied);
    }
  }
  const double limit = LimitFor(coordinates);
  std::vector<Handle(Geom_BSplineSurface)> surfaces(u_degrees.size());
  for (size_t i = 0; i < surfaces.size(); ++i) {
    const std::vector<double> u = KnotsOf(KindAt(u_kinds, i), u_degrees[i], u_counts[i], u_knots);
    // Both directions take their knots before the surface may be skipped, to keep both rows in
    // step with the surfaces.
    const std::vector<double> v = KnotsOf(KindAt(v_kinds, i), v_degrees[i], v_counts[i], v_knots);
    if (!poles[i].LieWithin(limit)) continue;
    if (multiplied > plain) poles[i].Divide();
    surfaces[i] = MadeBy([&] {
      return Handle(Geom_BSplineSurface)::DownCast(MakeSurface({u_degrees[i], v_degrees[i]}, poles[i].points,
                                                               poles[i].weights, PoleCount(u_counts[i]), KnotsFrom(u),
                                                               KnotsFrom(v)));
    });
  }
  return surfaces;
}

void PassFlatCurves(Bytes& in) {
  const Form form = in.layout().major >= 10 ? Form::Plain : Form::Usual;
  // The three marks stand together in front of the lists that they announce, so all are read
  // first.
  const bool has_whole = in.I32() == 1, has_boxes = in.I32() == 1, has_sides = in.I32() == 1;
  if (has_whole) ReadIntegers(in, Expected::Last, form);
  if (has_boxes) ReadIntegers(in, Expected::Last, form), ReadReals(in);
  if (has_sides) ReadIntegers(in, Expected::Last, form), ReadIntegers(in, Expected::Last, form);
  Splines splines(in);
  splines.Kinds();
  // The same sequence of lists as in ReadCurves, decoded just to bring the reader behind them. A
  // change of the layout there is needed here as well.
  for (int lists = 0; lists < 5; ++lists) splines.Numbers();
  splines.Weights();
  ReadReals(in), ReadReals(in);
}

}  // namespace kvn::kernel::jt
