// Key-frame animations that a model brings along.
//
// An occurrence has a library of animations. An animation has a channel for each thing that it moves, and a channel
// plays a motion: where its target stands at each time, in the coordinates of the assembly above.
#pragma once

#include <string>
#include <vector>

#include "kernel/geometry/vector.h"
#include "kernel/model/references.h"

namespace kvn::kernel {

struct Quaternion {
  double w = 1, x = 0, y = 0, z = 0;
  bool operator==(const Quaternion&) const = default;
};
// The rotation at length 1; none for what is no rotation.
Quaternion Normalized(const Quaternion& q);
double AngleBetween(const Quaternion& a, const Quaternion& b);
// The rotation at a part of the way from one to the other: at an even speed, the shorter way round.
Quaternion Between(const Quaternion& a, const Quaternion& b, double part);
constexpr Vec3 Between(Vec3 a, Vec3 b, double part) { return a + (b - a) * part; }

struct MotionKey {
  double time = 0;  // seconds
  Vec3 position;
  Quaternion rotation;
  Vec3 scale{1, 1, 1};

  Matrix4x4 ToMatrix() const;
};

MotionKey Between(const MotionKey& a, const MotionKey& b, double part);

struct MotionTrack {
  std::string name;
  std::vector<MotionKey> keys;
};

class Motion final : public Of<Entity, Kind::Motion> {
 public:
  std::vector<MotionTrack> tracks;
};

class AnimationChannel final : public Of<Entity, Kind::AnimationChannel> {
 public:
  static constexpr uint32_t kRepeats = 1;  // among the attributes: again and again

  // The entity that the target names, or the occurrence where it names no other; null for none.
  Entity* Moved() const;

  Ref<Motion> motion;
  Ref<MarkupLinkedItem> target;
  uint32_t attributes = 0;
  double time_offset = 0, time_scale = 1;
};

class Animation final : public Of<Entity, Kind::Animation> {
 public:
  uint32_t attributes = 0;
  float time_scale = 1, blend_time = 0;
  std::vector<Ref<AnimationChannel>> channels;
};

class AnimationLibrary final : public Of<Entity, Kind::AnimationLibrary> {
 public:
  std::vector<Ref<Motion>> motions;
  std::vector<Ref<Animation>> animations;
};

}  // namespace kvn::kernel
