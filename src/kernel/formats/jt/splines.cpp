#include "kernel/formats/jt/splines.h"

#include <optional>

#include "kernel/bodies/body_maker.h"

namespace kvn::kernel::jt {
namespace {

// What files leave out of knots: ends that are 0 and 1, and every other one where all within stand in pairs.
enum class KnotKind : uint8_t { PairsFrom0To1, Pairs, From0To1, Any, Even };

class Splines {
 public:
  explicit Splines(Bytes& in) : in_(in), major_(in.layout().major) {}

  Integers Numbers() {
    return ReadIntegers(in_, major_ >= 10 ? Expected::Nothing : Expected::Last,
                        major_ >= 10 ? Form::Plain : Form::Usual);
  }
  Integers Places() {
    return ReadIntegers(in_, major_ == 8 ? Expected::Line : Expected::Last, major_ >= 10 ? Form::Plain : Form::Usual);
  }

  // By spline; those that aren't named have even ones.
  std::vector<KnotKind> Kinds() {
    const Integers are_there = in_.List<int32_t>();
    if (are_there.size() != 4) throw Damage{};
    std::vector<KnotKind> kinds;
    for (size_t kind = 0; kind < are_there.size(); ++kind) {
      if (are_there[kind] != 1) continue;
      for (const int32_t place : Places()) {
        if (place < 0 || place > kMost) throw Damage{};
        if (static_cast<size_t>(place) >= kinds.size()) kinds.resize(static_cast<size_t>(place) + 1, KnotKind::Even);
        kinds[static_cast<size_t>(place)] = static_cast<KnotKind>(kind);
      }
    }
    return kinds;
  }

  // Of all poles that have any.
  std::vector<double> Weights() {
    const int32_t count = in_.I32();
    const Integers places = Places();
    const std::vector<double> values = ReadReals(in_);
    if (count < 0 || places.size() != values.size()) throw Damage{};
    in_.Allow(sizeof(double) * static_cast<size_t>(count));
    std::vector<double> weights(static_cast<size_t>(count), 1);
    for (size_t i = 0; i < places.size(); ++i) {
      if (places[i] < 0 || places[i] >= count) throw Damage{};
      weights[static_cast<size_t>(places[i])] = values[i];
    }
    return weights;
  }

 private:
  static constexpr int32_t kMost = 50'000'000;
  Bytes& in_;
  const int major_;
};

// Takes what belongs to one spline after the other.
class Row {
 public:
  explicit Row(std::vector<double> values) : values_(std::move(values)) {}

  std::vector<double> Take(size_t count) {
    if (count > values_.size() - next_) throw Damage{};
    const auto begin = values_.begin() + static_cast<ptrdiff_t>(next_);
    next_ += count;
    return {begin, begin + static_cast<ptrdiff_t>(count)};
  }

 private:
  std::vector<double> values_;
  size_t next_ = 0;
};

std::vector<double> KnotsOf(KnotKind kind, int32_t degree, int32_t poles, Row& values) {
  if (degree < 1 || degree > 25 || poles <= degree) throw Damage{};
  const auto ends = static_cast<size_t>(degree) + 1, within = static_cast<size_t>(poles) - ends;
  const bool has_ends = kind == KnotKind::Pairs || kind == KnotKind::Any;
  const bool are_pairs = kind == KnotKind::Pairs || kind == KnotKind::PairsFrom0To1 || kind == KnotKind::Even;
  if (are_pairs && within % 2 != 0) throw Damage{};
  const size_t stored = are_pairs ? within / 2 : within;
  std::vector<double> inner;
  double first = 0, last = 1;
  if (kind == KnotKind::Even) {
    for (size_t i = 1; i <= stored; ++i) inner.push_back(static_cast<double>(i) / static_cast<double>(stored + 1));
  } else {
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
  for (size_t row = 0; row < rows; ++row)
    for (size_t i = row; i < along_u.size(); i += rows) result.push_back(along_u[i]);
  return result;
}

KnotKind KindAt(const std::vector<KnotKind>& kinds, size_t place) {
  return place < kinds.size() ? kinds[place] : KnotKind::Even;
}

size_t PoleCount(int32_t count) {
  if (count < 2) throw Damage{};
  return static_cast<size_t>(count);
}

}  // namespace

std::vector<Handle(Geom_BSplineCurve)> ReadCurves(Bytes& in) {
  Splines splines(in);
  const std::vector<KnotKind> kinds = splines.Kinds();
  splines.Numbers();  // all of one kind
  const Integers degrees = splines.Numbers(), counts = splines.Numbers(), dimensions = splines.Numbers();
  splines.Numbers();
  Row weights(splines.Weights()), poles(ReadReals(in)), knots(ReadReals(in));
  if (counts.size() != degrees.size() || dimensions.size() != degrees.size()) throw Damage{};
  std::vector<Handle(Geom_BSplineCurve)> curves;
  for (size_t i = 0; i < degrees.size(); ++i) {
    constexpr int32_t kRational = 4;
    const size_t count = PoleCount(counts[i]);
    const std::vector<gp_Pnt> points = Points(poles.Take(3 * count));
    const std::vector<double> of_curve = dimensions[i] == kRational ? weights.Take(count) : std::vector<double>();
    const std::vector<double> flat = KnotsOf(KindAt(kinds, i), degrees[i], counts[i], knots);
    Handle(Geom_BSplineCurve)& curve = curves.emplace_back();
    try {
      curve = MakeCurve(degrees[i], points, of_curve, KnotsFrom(flat));
    } catch (const Unreadable&) {
      curve.Nullify();
    }
  }
  return curves;
}

std::vector<Handle(Geom_Surface)> ReadSurfaces(Bytes& in) {
  Splines splines(in);
  const std::vector<KnotKind> u_kinds = splines.Kinds(), v_kinds = splines.Kinds();
  splines.Numbers();
  const Integers u_degrees = splines.Numbers(), v_degrees = splines.Numbers();
  const Integers u_counts = splines.Numbers(), v_counts = splines.Numbers(), dimensions = splines.Numbers();
  splines.Numbers();
  Row weights(splines.Weights()), poles(ReadReals(in)), u_knots(ReadReals(in)), v_knots(ReadReals(in));
  for (const Integers* list : {&v_degrees, &u_counts, &v_counts, &dimensions})
    if (list->size() != u_degrees.size()) throw Damage{};
  std::vector<Handle(Geom_Surface)> surfaces;
  for (size_t i = 0; i < u_degrees.size(); ++i) {
    constexpr int32_t kRational = 4;
    const size_t rows = PoleCount(u_counts[i]), columns = PoleCount(v_counts[i]);
    if (rows > in.left() + 50'000'000 / columns) throw Damage{};
    const std::vector<gp_Pnt> points = AlongV(Points(poles.Take(3 * rows * columns)), rows);
    const std::vector<double> of_surface =
        dimensions[i] == kRational ? AlongV(weights.Take(rows * columns), rows) : std::vector<double>();
    const std::vector<double> u = KnotsOf(KindAt(u_kinds, i), u_degrees[i], u_counts[i], u_knots);
    const std::vector<double> v = KnotsOf(KindAt(v_kinds, i), v_degrees[i], v_counts[i], v_knots);
    Handle(Geom_Surface)& surface = surfaces.emplace_back();
    try {
      surface = MakeSurface({u_degrees[i], v_degrees[i]}, points, of_surface, rows, KnotsFrom(u), KnotsFrom(v));
    } catch (const Unreadable&) {
      surface.Nullify();
    }
  }
  return surfaces;
}

void PassFlatCurves(Bytes& in) {
  const Form form = in.layout().major >= 10 ? Form::Plain : Form::Usual;
  const bool has_whole = in.I32() == 1, has_boxes = in.I32() == 1, has_sides = in.I32() == 1;
  if (has_whole) ReadIntegers(in, Expected::Last, form);
  if (has_boxes) ReadIntegers(in, Expected::Last, form), ReadReals(in);
  if (has_sides) ReadIntegers(in, Expected::Last, form), ReadIntegers(in, Expected::Last, form);
  Splines splines(in);
  splines.Kinds();
  for (int lists = 0; lists < 5; ++lists) splines.Numbers();
  splines.Weights();
  ReadReals(in), ReadReals(in);
}

}  // namespace kvn::kernel::jt
