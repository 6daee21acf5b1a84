#include "kernel/formats/scene/motion.h"

#include <algorithm>
#include <cmath>

namespace kvn::kernel {
namespace {

constexpr double kInstant = 1e-6;  // how long a step takes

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
  std::ranges::sort(times);
  times.erase(std::unique(times.begin(), times.end()), times.end());
  std::vector<MotionKey> keys;
  keys.reserve(times.size());
  for (const double time : times)
    keys.push_back({time, ValueAt(tracks.position, time, otherwise.position),
                    ValueAt(tracks.rotation, time, otherwise.rotation), ValueAt(tracks.scale, time, otherwise.scale)});
  return keys;
}

}  // namespace kvn::kernel
