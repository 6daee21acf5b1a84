#include "kernel/model/scene_size.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "kernel/animation/animation.h"
#include "kernel/model/model_file.h"
#include "kernel/model/occurrence_copy.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

std::optional<size_t> NodeCountOf(const ModelFile& model, size_t most) {
  struct Node {
    const ProductOccurrence* occurrence;
    size_t level;
  };
  std::vector<Node> open;
  for (const auto& root : model.roots) open.push_back({root.get(), 1});
  size_t count = 0;
  while (!open.empty()) {
    const Node node = open.back();
    open.pop_back();
    if (++count > most || node.level > kMostLevels) return {};
    for (const ProductOccurrence* component : node.occurrence->Components())
      open.push_back({component, node.level + 1});
  }
  return count;
}

bool SeparateNodes(ModelFile& model, size_t most) {
  if (!NodeCountOf(model, most)) return false;
  std::vector<ProductOccurrence*> open;
  std::unordered_set<const ProductOccurrence*> used;  // what takes the place of occurrences
  for (const auto& root : model.roots) open.push_back(root.get());
  while (!open.empty()) {
    ProductOccurrence& occurrence = *open.back();
    open.pop_back();
    if (occurrence.children().empty()) {
      const auto borrowed = occurrence.InheritedChildren();
      for (const auto& child : borrowed) occurrence.AddChild(AnotherUseOf(*child).get());
    }
    if (ProductOccurrence* external = occurrence.InheritedExternalData(); external && !used.insert(external).second)
      occurrence.SetExternalData(AnotherUseOf(*external).get());
    for (ProductOccurrence* component : occurrence.Components()) open.push_back(component);
  }
  return true;
}

namespace {

// What moves a root says where it stands in place of its location. Others that share the motion keep it as it is.
void ScaleMotionsOfRoots(ModelFile& model, double factor) {
  std::vector<AnimationChannel*> of_roots;
  std::unordered_set<const Motion*> of_others;
  for (const ProductOccurrence* holder : model.Occurrences()) {
    if (!holder->animations) continue;
    for (const auto& animation : holder->animations->animations) {
      if (!animation) continue;
      for (const auto& channel : animation->channels) {
        if (!channel || !channel->motion) continue;
        if (std::ranges::find(model.roots, channel->Moved(), &Ref<ProductOccurrence>::get) != model.roots.end())
          of_roots.push_back(channel.get());
        else of_others.insert(channel->motion.get());
      }
    }
  }
  std::unordered_map<const Motion*, Ref<Motion>> scaled;
  for (AnimationChannel* channel : of_roots) {
    const auto [known, is_new] = scaled.try_emplace(channel->motion.get(), channel->motion);
    Ref<Motion>& motion = known->second;
    if (is_new) {
      if (of_others.contains(motion.get())) motion = Make<Motion>(*motion);
      for (MotionTrack& track : motion->tracks)
        for (MotionKey& key : track.keys) key.position = key.position * factor, key.scale = key.scale * factor;
    }
    channel->motion = motion;
  }
}

}  // namespace

void ChangeUnit(ModelFile& model, double unit) {
  const double factor = model.unit / unit;
  if (std::abs(factor - 1) <= 1e-9) return;
  const Matrix4x4 scale({}, {factor, factor, factor});
  for (const auto& root : model.roots) {
    const ProductOccurrence* source = root.get();
    while (!source->location && source->prototype()) source = source->prototype();
    const Matrix4x4 placement = source->location ? source->location->ToMatrix() : Matrix4x4();
    root->location.Reset(MakeTransformation(placement * scale).Release());
  }
  ScaleMotionsOfRoots(model, factor);
  model.unit = unit;
}

}  // namespace kvn::kernel
