#include "kernel/formats/scene/model_motions.h"

#include <algorithm>

#include "base/report.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

// In the time of the animation.
std::vector<MotionKey> KeysOf(const AnimationChannel& channel, double speed) {
  std::vector<MotionKey> keys;
  if (channel.motion && !channel.motion->tracks.empty()) keys = channel.motion->tracks.front().keys;
  if (channel.time_scale > 0) speed *= channel.time_scale;
  for (MotionKey& key : keys) key.time = key.time / speed + channel.time_offset;
  return keys;
}

}  // namespace

ModelMotions::ModelMotions(const ModelFile& model) {
  bool is_any_lost = false;
  for (const ProductOccurrence* holder : model.Occurrences()) {
    if (!holder->animations) continue;
    for (const auto& animation : holder->animations->animations) {
      if (!animation) continue;
      const auto index = static_cast<uint32_t>(names_.size());
      names_.push_back(animation->name());
      for (const auto& channel : animation->channels) {
        const Entity* const moved = channel ? channel->Moved() : nullptr;
        if (!moved) continue;
        auto keys = KeysOf(*channel, animation->time_scale > 0 ? animation->time_scale : 1);
        if (keys.empty()) continue;
        end_ = std::max(end_, keys.back().time);
        if (const auto* target = As<ProductOccurrence>(moved))
          motions_[target].push_back({index, std::move(keys), (channel->attributes & AnimationChannel::kRepeats) != 0});
        else is_any_lost = true;
      }
    }
  }
  if (is_any_lost) Report(Severity::Warning, "The format moves whole components only; other animations are left out");
}

std::vector<SceneMotion> ModelMotions::Of(const ProductOccurrence& occurrence, double factor) const {
  const auto found = motions_.find(&occurrence);
  if (found == motions_.end()) return {};
  std::vector<SceneMotion> motions = found->second;
  for (SceneMotion& motion : motions)
    for (MotionKey& key : motion.keys) key.position = key.position * factor;
  return motions;
}

}  // namespace kvn::kernel
