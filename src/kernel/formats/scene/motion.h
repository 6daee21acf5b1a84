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

// Merges the tracks into key frames. A component without a track keeps its value from `otherwise`.
std::vector<MotionKey> KeysOf(SceneTracks tracks, const MotionKey& otherwise);
// Motions go straight from key to key. A way that bends becomes so many of these, for its length in seconds.
int StepsOfBend(double length);
// The place on a curve from 0 to 1 that leaves and arrives in these directions.
constexpr double Bend(double from, double leaving, double to, double arriving, double part) {
  const double rest = 1 - part;
  return rest * rest * (from * (1 + 2 * part) + leaving * part) + part * part * (to * (3 - 2 * part) - arriving * rest);
}

// How one of the numbers changes that place a node.
struct SceneCurve {
  enum Way : uint8_t { Straight, Holds, Bends };
  struct Key {
    double time, value;
    Way way = Straight;      // to the next one
    Vec2 leaves{}, comes{};  // for one that bends: the times and values that it is drawn towards on its way

    bool operator==(const Key&) const = default;
  };
  std::vector<Key> keys;  // in the order of time

  double At(double time) const;  // 0 without keys
  // When a motion needs a key to follow the curve: between two of them nodes turn the shorter way.
  void AddTimes(bool is_angle, std::vector<double>& times) const;
};
// Sorts the times and keeps each once. Throws ReadFailure when there are more than any film has.
void SortTimes(std::vector<double>& times);

// Tells the host that animations are left out which bend shapes, by bones or towards other shapes.
void ReportBending();

// The key of a node that stands there at that time. What is skewed can't be told.
MotionKey KeyOf(const Matrix4x4& placement, double time);

}  // namespace kvn::kernel
