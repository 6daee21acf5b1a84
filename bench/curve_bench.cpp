// What it costs to read a curve, to evaluate it, and to project onto it.
#include <benchmark/benchmark.h>
#include <kvnlibs/kvnlibs.h>

#include <numbers>
#include <vector>

#include "frame/records.h"
#include "geometry/curve_data.h"

namespace {

using kvn::Prepared;

// Times reading a circle's data, then evaluating, projecting onto and measuring two curves, a
// circle and a cubic spline. Circle and Spline each initialise the library and return a new curve;
// the captured benchmarks get one of them as a function pointer and call it once, before the timed
// loop. Shown prepares a record and sets the end of its parameter interval and its first
// coefficient.
template <class D>
D Shown(double max) {
  D data = Prepared<D>();
  data.m_sParameterization.m_sInterval.m_dMax = max;
  data.m_sParameterization.m_dCoeffA = 1;
  return data;
}

KVNEntityHandle Circle() {
  KVNDllInitialize(24, 0);
  auto data = Shown<KVNCrvCircleData>(2 * std::numbers::pi);
  data.m_dRadius = 5;
  KVNEntityHandle circle = nullptr;
  KVNCrvCircleCreate(&data, &circle);
  return circle;
}

KVNEntityHandle Spline() {
  KVNDllInitialize(24, 0);
  constexpr uint32_t kCount = 100;
  std::vector<KVNVector3dData> points;
  // Three zeros here, 0 to 97 from the loop and three more 97s make 3 + 98 + 3 = 104 knots, as 100
  // points of degree 3 need: 100 + 3 + 1. Both end values thus occur four times, which makes the
  // curve start and end at its outer control points.
  std::vector<double> knots(3);
  for (uint32_t i = 0; i < kCount; ++i)
    points.push_back({sizeof(KVNVector3dData), 1.0 * i, std::sin(i), std::cos(3.0 * i)});
  for (uint32_t i = 0; i + 2 < kCount; ++i) knots.push_back(i);
  knots.insert(knots.end(), 3, kCount - 3.0);
  auto data = Prepared<KVNCrvNurbsData>();
  data.m_uiDegree = 3;
  data.m_uiControlPointCount = kCount, data.m_pControlPoints = points.data();
  data.m_uiKnotCount = static_cast<uint32_t>(knots.size()), data.m_pdKnots = knots.data();
  KVNEntityHandle spline = nullptr;
  KVNCrvNurbsCreate(&data, &spline);
  return spline;
}

void GetCircle(benchmark::State& state) {
  const KVNEntityHandle circle = Circle();
  auto data = Prepared<KVNCrvCircleData>();
  for (auto _ : state) benchmark::DoNotOptimize(KVNCrvCircleGet(circle, &data));
}
BENCHMARK(GetCircle);

void Evaluate(benchmark::State& state, KVNEntityHandle (*make)()) {
  const KVNEntityHandle curve = make();
  KVNVector3dData results[3];
  // Each record carries its own size, so all three are set before the first call.
  for (auto& result : results) result.m_usDataSize = sizeof result;
  double t = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(KVNCrvEvaluate(curve, t, 2, results));
    // Moves on by 0.01, so that rounds don't repeat one parameter, and starts again from 0 once t
    // has reached 6. It stays below 6.01, short of both the circle's 2π and the spline's last
    // knot, 97.
    t = t < 6 ? t + 0.01 : 0;
  }
}
BENCHMARK_CAPTURE(Evaluate, circle, Circle);
BENCHMARK_CAPTURE(Evaluate, spline, Spline);

void Project(benchmark::State& state, KVNEntityHandle (*make)()) {
  const KVNEntityHandle curve = make();
  const KVNVector3dData point{sizeof point, 3, 4, 5};
  for (auto _ : state) {
    uint32_t count;
    double* parameters;
    KVNCrvProjectPoint(curve, &point, &count, &parameters, nullptr);
    // Gets the pointer that the call above has set, and is part of the measured time.
    KVNCrvProjectPoint(nullptr, nullptr, nullptr, &parameters, nullptr);
  }
}
BENCHMARK_CAPTURE(Project, circle, Circle);
BENCHMARK_CAPTURE(Project, spline, Spline);

void Length(benchmark::State& state, KVNEntityHandle (*make)()) {
  const KVNEntityHandle curve = make();
  double length;
  for (auto _ : state) benchmark::DoNotOptimize(KVNCurveLength(curve, nullptr, &length));
}
BENCHMARK_CAPTURE(Length, circle, Circle);
BENCHMARK_CAPTURE(Length, spline, Spline);

}  // namespace
