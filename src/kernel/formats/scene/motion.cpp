#include "kernel/formats/scene/motion.h"

#include <algorithm>
#include <cmath>

#include "base/report.h"
#include "kernel/formats/scene/output.h"

namespace kvn::kernel {
namespace {

constexpr double kInstant = 1e-6;  // how long a step takes
constexpr size_t kMostKeys = 100'000;

template <class V>
void Prepare(SceneTrack<V>& track, std::vector<double>& times) {
  auto& keys = track.keys;
  std::erase_if(keys, [](const auto& key) { return !std::isfinite(key.first); });
  std::ranges::stable_sort(keys, {}, &std::pair<double, V>::first);
  for (size_t i = 0; i < keys.size(); ++i) {
    if (track.steps && i > 0) times.push_back(keys[i].first - kInstant);
    times.push_back(keys[i].first);
  }
}

template <class V>
V ValueAt(const SceneTrack<V>& track, double time, const V& otherwise) {
  const auto& keys = track.keys;
  if (keys.empty()) return otherwise;
  const auto next = std::ranges::upper_bound(keys, time, {}, &std::pair<double, V>::first);
  if (next == keys.begin()) return next->second;
  const auto& from = *(next - 1);
  if (next == keys.end() || track.steps) return from.second;
  return Between(from.second, next->second, (time - from.first) / (next->first - from.first));
}

}  // namespace

std::vector<MotionKey> KeysOf(SceneTracks tracks, const MotionKey& otherwise) {
  std::vector<double> times;
  Prepare(tracks.position, times), Prepare(tracks.rotation, times), Prepare(tracks.scale, times);
  SortTimes(times);
  std::vector<MotionKey> keys;
  keys.reserve(times.size());
  for (const double time : times)
    keys.push_back({time, ValueAt(tracks.position, time, otherwise.position),
                    ValueAt(tracks.rotation, time, otherwise.rotation), ValueAt(tracks.scale, time, otherwise.scale)});
  return keys;
}

int StepsOfBend(double length) {
  constexpr double kPerSecond = 24;
  return static_cast<int>(std::clamp(std::ceil(length * kPerSecond - 0.01), 1., 32.));
}

namespace {

// Where the way from one key to the next is at that time. Its times run forward, its values as they like.
double OnBend(const SceneCurve::Key& from, const SceneCurve::Key& to, double time) {
  const auto at = [](double a, double b, double c, double d, double part) {
    const double rest = 1 - part;
    return rest * rest * (rest * a + 3 * part * b) + part * part * (3 * rest * c + part * d);
  };
  const double leaves = std::clamp(from.leaves.x, from.time, to.time);
  const double comes = std::clamp(from.comes.x, from.time, to.time);
  double low = 0, high = 1;
  for (int i = 0; i < 40; ++i) {
    const double middle = (low + high) / 2;
    (at(from.time, leaves, comes, to.time, middle) < time ? low : high) = middle;
  }
  return at(from.value, from.leaves.y, from.comes.y, to.value, low);
}

}  // namespace

double SceneCurve::At(double time) const {
  const auto next = std::ranges::upper_bound(keys, time, {}, &Key::time);
  if (next == keys.begin()) return keys.empty() ? 0 : keys.front().value;
  const Key& from = *(next - 1);
  if (next == keys.end() || from.way == Holds) return from.value;
  if (from.way == Bends) return OnBend(from, *next, time);
  return from.value + (next->value - from.value) * (time - from.time) / (next->time - from.time);
}

void SceneCurve::AddTimes(bool is_angle, std::vector<double>& all) const {
  for (size_t i = 0; i < keys.size(); ++i) {
    all.push_back(keys[i].time);
    if (i == 0) continue;
    const Key &from = keys[i - 1], &to = keys[i];
    const double length = to.time - from.time;
    if (from.way == Holds) all.push_back(to.time - std::min(kInstant, length / 2));
    const double turn = is_angle && from.way != Holds ? std::abs(to.value - from.value) : 0;
    int steps = static_cast<int>(std::clamp(turn / 90, 0., 1000.)) + 1;
    if (from.way == Bends) steps = std::max(steps, StepsOfBend(length));
    for (int step = 1; step < steps; ++step) all.push_back(from.time + length * step / steps);
  }
}

void SortTimes(std::vector<double>& times) {
  std::erase_if(times, [](double time) { return !std::isfinite(time); });
  std::ranges::sort(times);
  times.erase(std::unique(times.begin(), times.end()), times.end());
  if (times.size() > kMostKeys) throw ReadFailure{};
}

void ReportBending() {
  Report(Severity::Warning, "Animations bend shapes in this file: these stay as they are, only whole nodes move");
}

MotionKey KeyOf(const Matrix4x4& placement, double time) {
  const Trs trs = Decompose(placement);
  const Vec3 &x = trs.x, &y = trs.y, &z = trs.z;
  // Taken from the largest of the four, which can't be small.
  const double parts[] = {1 + x.x + y.y + z.z, 1 + x.x - y.y - z.z, 1 - x.x + y.y - z.z, 1 - x.x - y.y + z.z};
  const auto largest = std::max_element(std::begin(parts), std::end(parts));
  const double twice = std::sqrt(std::max(*largest, 1e-12)), part = 0.5 / twice;
  Quaternion turn;
  switch (largest - std::begin(parts)) {
    case 0:
      turn = {twice / 2, (y.z - z.y) * part, (z.x - x.z) * part, (x.y - y.x) * part};
      break;
    case 1:
      turn = {(y.z - z.y) * part, twice / 2, (x.y + y.x) * part, (z.x + x.z) * part};
      break;
    case 2:
      turn = {(z.x - x.z) * part, (x.y + y.x) * part, twice / 2, (y.z + z.y) * part};
      break;
    default:
      turn = {(x.y - y.x) * part, (z.x + x.z) * part, (y.z + z.y) * part, twice / 2};
  }
  return {time, trs.translation, turn, trs.scale};
}

}  // namespace kvn::kernel
