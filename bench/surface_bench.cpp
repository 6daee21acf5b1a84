// What it costs to evaluate surfaces, to project onto them, to convert and to recognise them.
#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "kernel/geometry/surface_query.h"

namespace {

using namespace kvn::kernel;

// A full turn, 10 long. Its frame is off the origin and turned, so that evaluation has a real
// placement to apply.
Ref<Surface> Cylinder() {
  auto cylinder = Make<SurfaceCylinder>();
  cylinder->radius = 5;
  cylinder->set_frame({{{1, 2, 3}, {0, 1, 0}, {0, 0, 1}}});
  cylinder->Trim({{0, 2 * std::numbers::pi}, {0, 10}});
  return cylinder;
}

// Bicubic, with 20 x 20 spans.
Ref<Surface> Spline() {
  auto spline = Make<SurfaceNurbs>();
  spline->u_degree = spline->v_degree = 3;
  spline->u_knots = {0, 0, 0};
  // With the three zeros before and the three 20s after, each end knot occurs four times, which
  // clamps a cubic to its border. That makes 3 + 21 + 3 = 27 knots, so 27 - 3 - 1 = 23 control
  // points each way.
  for (int i = 0; i <= 20; ++i) spline->u_knots.push_back(i);
  spline->u_knots.insert(spline->u_knots.end(), 3, 20);
  spline->v_knots = spline->u_knots;
  for (int i = 0; i < 23; ++i) {
    for (int j = 0; j < 23; ++j)
      spline->control_points.push_back({1.0 * i, 1.0 * j, std::sin(0.5 * i) * std::cos(0.4 * j)});
  }
  // Comes last, as the definition to trim to has to be there first.
  spline->TrimToDefinition();
  return spline;
}

// The function that makes the surface is the template argument; inside, Make means this one and
// not the kernel's function of that name.
template <auto Make>
void Evaluate(benchmark::State& state) {
  const Ref<Surface> surface = Make();
  Vec3 results[4];
  double u = 0;
  for (auto _ : state) {
    // A new place in each step. u runs from 0 to about 6 and starts again, which stays below the
    // cylinder's 2 pi and the spline's 20; v = 4 lies within both as well.
    surface->Evaluate({u = u < 6 ? u + 0.01 : 0, 4}, static_cast<int>(state.range(0)), results);
    benchmark::DoNotOptimize(results);
  }
}
BENCHMARK(Evaluate<Cylinder>)->Arg(0)->Arg(1);
BENCHMARK(Evaluate<Spline>)->Arg(0)->Arg(1);

template <auto Make>
void ProjectPoint(benchmark::State& state) {
  const Ref<Surface> surface = Make();
  for (auto _ : state) benchmark::DoNotOptimize(Project(*surface, {4, 7, 3}));
}
BENCHMARK(ProjectPoint<Cylinder>);
BENCHMARK(ProjectPoint<Spline>);

// The start {3, 6} lies right below the point: at u = 3 the control points 3, 4 and 5 weigh 1/6,
// 4/6 and 1/6, which gives x = 4, and likewise y = 7 at v = 6. To be compared with
// ProjectPoint<Spline>, which gets no start.
void ProjectNearby(benchmark::State& state) {
  const Ref<Surface> surface = Spline();
  for (auto _ : state) benchmark::DoNotOptimize(ProjectFrom(*surface, {4, 7, 3}, {3, 6}));
}
BENCHMARK(ProjectNearby);

// The cylinder is converted once, to 1e-6, and recognised to 1e-3, so that the error of the
// conversion is far below what recognition allows.
void Recognize(benchmark::State& state) {
  const Ref<Surface> cylinder = Cylinder(), spline = ToNurbs(*cylinder, cylinder->domain(), 1e-6, false);
  for (auto _ : state) benchmark::DoNotOptimize(RecognizeAnalytic(*spline, 1e-3));
}
BENCHMARK(Recognize);

// The opposite of Recognize: a wavy surface that is no analytic one.
void RecognizeNothing(benchmark::State& state) {
  const Ref<Surface> spline = Spline();
  for (auto _ : state) benchmark::DoNotOptimize(RecognizeAnalytic(*spline, 1e-3));
}
BENCHMARK(RecognizeNothing);

void BecomeNurbs(benchmark::State& state) {
  const Ref<Surface> cylinder = Cylinder();
  for (auto _ : state) benchmark::DoNotOptimize(ToNurbs(*cylinder, cylinder->domain(), 1e-6, state.range(0)));
}
BENCHMARK(BecomeNurbs)->Arg(0)->Arg(1);

}  // namespace
