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

}  // namespace kvn::kernel
