// Files say apart how position, rotation and scale of a node change; a motion has them all in each of its keys.
#pragma once

#include <utility>
#include <vector>

#include "kernel/animation/animation.h"

namespace kvn::kernel {

template <class V>
struct SceneTrack {
  std::vector<std::pair<double, V>> keys;  // seconds and value
  bool steps = false;                      // each value holds until the next, else one turns into the other
};

struct SceneTracks {
  SceneTrack<Vec3> position, scale;
  SceneTrack<Quaternion> rotation;
};

// What has no track stays as in the key that is given.
std::vector<MotionKey> KeysOf(SceneTracks tracks, const MotionKey& otherwise);
// How one of the numbers changes that place a node.
struct SceneCurve {
  std::vector<double> times, values;  // as many of each, in the order of time
  bool holds = false;                 // each value until the next, else one turns into the other

  double At(double time) const;  // 0 without values
  // When a motion needs a key to follow the curve: between two of them nodes turn the shorter way.
  void AddTimes(bool is_angle, std::vector<double>& times) const;
};
// Each once, in their order. Throws ReadFailure when there are more than any film has.
void SortTimes(std::vector<double>& times);

// Of a node that stands there at that time. What is skewed can't be told.
MotionKey KeyOf(const Matrix4x4& placement, double time);

}  // namespace kvn::kernel
