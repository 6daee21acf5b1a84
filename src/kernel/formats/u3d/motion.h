// How the nodes of U3D files move.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "kernel/animation/animation.h"
#include "kernel/formats/u3d/coder.h"

namespace kvn::kernel::u3d {

// Where a node is taken at each time, in its own coordinates: none of it leaves the node where it stands.
struct MotionValues {
  std::vector<MotionKey> keys;
  std::string animation;  // that it belongs to, in files of our own
};

struct PlayedMotion {
  std::string motion;
  bool repeats = false;
  double offset = 0, speed = 1;
};

// The data of a motion behind its name. Nodes follow the first track; the others are for bones.
std::vector<MotionKey> ReadMotion(BlockReader& in);
std::string MotionBlock(const std::string& name, std::span<const MotionKey> keys, const std::string& animation);

// The data of an animation modifier behind the name of its node; nothing for one that moves bones.
std::optional<std::vector<PlayedMotion>> ReadAnimationModifier(BlockReader& in);
std::string AnimationModifierOf(const std::string& node, std::span<const PlayedMotion> motions);

}  // namespace kvn::kernel::u3d
