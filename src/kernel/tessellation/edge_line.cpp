#include "kernel/tessellation/edge_line.h"

#include <TColStd_Array1OfReal.hxx>
#include <algorithm>
#include <cmath>

namespace kvn::kernel {
namespace {

// Samples show every bend of the curve; a stretch becomes one segment where all samples in it allow that.
class CurveCutter {
 public:
  CurveCutter(const GeomAdaptor_Curve& curve, double height, double angle, EdgeLine& line)
      : curve_(curve), height_(height), most_turned_(std::cos(angle)), line_(line) {}

  void AddSegments();

 private:
  struct Sample {
    double t;
    gp_Pnt at;
    gp_Vec along;
  };

  Sample SampleAt(double t) const;
  std::vector<Sample> Samples() const;
  bool IsStraight(const Sample* a, const Sample* b) const;
  void Add(const Sample& sample) { line_.parameters.push_back(sample.t), line_.points.push_back(sample.at); }
  void Cut(const Sample* a, const Sample* b);
  void Halve(const Sample& a, const Sample& b, int depth);

  const GeomAdaptor_Curve& curve_;
  const double height_, most_turned_;  // the latter as a cosine
  EdgeLine& line_;
};

CurveCutter::Sample CurveCutter::SampleAt(double t) const {
  Sample sample{t, {}, {}};
  curve_.D1(t, sample.at, sample.along);
  if (const double speed = sample.along.Magnitude(); speed > 1e-12) sample.along /= speed;
  return sample;
}

// Some in each stretch without kinks.
std::vector<CurveCutter::Sample> CurveCutter::Samples() const {
  constexpr int kFewest = 4, kInEach = 2;
  const int spans = curve_.NbIntervals(GeomAbs_CN), parts = spans < kFewest / kInEach ? kFewest : kInEach;
  TColStd_Array1OfReal ends(1, spans + 1);
  curve_.Intervals(ends, GeomAbs_CN);
  // Those of a periodic spline begin anew with each period.
  const double turns = curve_.FirstParameter() - ends(1);
  std::vector<Sample> samples;
  samples.reserve(spans * parts + 1);
  for (int i = 1; i <= spans; ++i)
    for (int k = 0; k < parts; ++k) samples.push_back(SampleAt(turns + ends(i) + (ends(i + 1) - ends(i)) * k / parts));
  samples.push_back(SampleAt(curve_.LastParameter()));
  return samples;
}

bool CurveCutter::IsStraight(const Sample* a, const Sample* b) const {
  const gp_Vec chord(a->at, b->at);
  const double length = chord.Magnitude();
  for (const Sample* s = a + 1; s <= b; ++s) {
    const gp_Vec off(a->at, s->at);
    const double rise = length > 1e-12 ? off.Crossed(chord).Magnitude() / length : off.Magnitude();
    if (rise > height_ || (length > height_ / 10 && a->along.Dot(s->along) < most_turned_)) return false;
  }
  return true;
}

// Between two samples in the list.
void CurveCutter::Cut(const Sample* a, const Sample* b) {
  constexpr int kHalvings = 8;
  if (b == a + 1) return Halve(*a, *b, kHalvings);
  if (IsStraight(a, b)) return Add(*b);
  const Sample* const middle = a + (b - a) / 2;
  Cut(a, middle), Cut(middle, b);
}

// Where the list has no more samples.
void CurveCutter::Halve(const Sample& a, const Sample& b, int depth) {
  const Sample piece[] = {a, SampleAt((a.t + b.t) / 2), b};
  if (depth == 0 || IsStraight(piece, piece + 2)) return Add(b);
  Halve(a, piece[1], depth - 1), Halve(piece[1], b, depth - 1);
}

void CurveCutter::AddSegments() {
  const std::vector<Sample> samples = Samples();
  const size_t end = samples.size() - 1;
  const int pieces = samples[0].at.Distance(samples[end].at) > height_ ? 1 : 4;  // a closed curve keeps its inside
  for (int i = 0; i < pieces; ++i) Cut(&samples[end * i / pieces], &samples[end * (i + 1) / pieces]);
}

int SegmentsOf(const gp_Circ& circle, double length, double height, double angle) {
  const double flat = std::acos(1 - std::min(height / circle.Radius(), 1.));
  const double segments = std::ceil(length / std::min(angle, 2 * flat) - 1e-6);
  return static_cast<int>(std::clamp(segments, length > 3 ? 3. : 1., 1e4));
}

}  // namespace

EdgeLine CutCurve(const GeomAdaptor_Curve& curve, double height, double angle) {
  const double first = curve.FirstParameter(), last = curve.LastParameter();
  EdgeLine line{{first}, {curve.Value(first)}};
  const bool is_line = curve.GetType() == GeomAbs_Line;
  if (!is_line && curve.GetType() != GeomAbs_Circle) {
    CurveCutter(curve, height, angle, line).AddSegments();
    return line;
  }
  const int count = is_line ? 1 : SegmentsOf(curve.Circle(), last - first, height, angle);
  for (int i = 1; i <= count; ++i) {
    const double t = i == count ? last : first + (last - first) * i / count;
    line.parameters.push_back(t), line.points.push_back(curve.Value(t));
  }
  return line;
}

}  // namespace kvn::kernel
