// Animations of product occurrences.
#include "kernel/animation/animation.h"

#include <kvnlibs/animation.h>

#include "frame/fields.h"
#include "kernel/model/product_occurrence.h"

using namespace kvn;
using kernel::Animation;
using kernel::AnimationChannel;
using kernel::AnimationLibrary;
using kernel::Motion;
using kernel::ProductOccurrence;

using ChannelData = KVNAnimU3DMotionInformationData;
using LibraryData = KVNAnimAnimationLibraryData;
using ModifierData = KVNAnimU3DAnimationModifierData;
using MotionData = KVNAnimU3DMotionResourceData;
using TrackData = KVNAnimU3DMotionTrackData;

template <>
inline constexpr std::tuple kvn::kAllocated<TrackData>{&TrackData::m_pcName, &TrackData::m_asKeyFrames};
template <>
inline constexpr std::tuple kvn::kAllocated<MotionData>{Elements{&MotionData::m_uiTracksSize, &MotionData::m_asTracks}};

namespace {

// As Links, with null for entries that the host leaves out.
template <class D, class K, class Count, class T>
struct SparseLinks : Links<D, K, Count, T> {
  using Links<D, K, Count, T>::Links;
  void Check(const D& d) const {
    for (KVNEntityHandle handle : ArrayOf(d.*this->array, d.*this->count)) NeedOrNull<T>(handle);
  }
  void Put(const D& d, K& k) const {
    for (KVNEntityHandle handle : ArrayOf(d.*this->array, d.*this->count))
      (k.*this->kernel).emplace_back(Find<T>(handle));
  }
};
template <class D, class K, class Count, class T>
SparseLinks(Count D::*, KVNEntityHandle* D::*, std::vector<kernel::Ref<T>> K::*) -> SparseLinks<D, K, Count, T>;

constexpr Record kChannel{Link{&ChannelData::m_pMotionResource, &AnimationChannel::motion},
                          Link{&ChannelData::m_pTarget, &AnimationChannel::target},
                          Value{&ChannelData::m_uiMotionAttributes, &AnimationChannel::attributes},
                          Value{&ChannelData::m_dTimeOffset, &AnimationChannel::time_offset},
                          Value{&ChannelData::m_dTimeScale, &AnimationChannel::time_scale}};

constexpr Record kModifier{
    Value{&ModifierData::m_uiAnimationAttributes, &Animation::attributes},
    Value{&ModifierData::m_dTimeScale, &Animation::time_scale},
    SparseLinks{&ModifierData::m_uiChannelsSize, &ModifierData::m_ppChannels, &Animation::channels},
    Value{&ModifierData::m_dBlendTime, &Animation::blend_time}};

constexpr Record kLibrary{
    SparseLinks{&LibraryData::m_uiResourcesSize, &LibraryData::m_ppResources, &AnimationLibrary::motions},
    SparseLinks{&LibraryData::m_uiAnimationsSize, &LibraryData::m_ppAnimations, &AnimationLibrary::animations}};

// The sizes of the structures within stay 0.
void Fill(const kernel::MotionTrack& track, TrackData& data) {
  data.m_usDataSize = 0;
  data.m_pcName = CopyNonEmptyText(track.name);
  CopyArray(track.keys, data.m_asKeyFrames, data.m_uiKeyFramesSize, [](const kernel::MotionKey& key) {
    const auto& [time, position, rotation, scale] = key;
    return KVNAnimU3DKeyFrameData{0,
                                  time,
                                  {0, position.x, position.y, position.z},
                                  {0, rotation.w, rotation.x, rotation.y, rotation.z},
                                  {0, scale.x, scale.y, scale.z}};
  });
}

kernel::MotionTrack TrackFrom(const TrackData& data) {
  kernel::MotionTrack track{TextFromHost(data.m_pcName), {}};
  for (const auto& key : ArrayOf(data.m_asKeyFrames, data.m_uiKeyFramesSize)) {
    const auto& rotation = key.m_sRotation;
    track.keys.push_back({key.m_dTime,
                          FromHost(key.m_sPosition),
                          {rotation.m_dW, rotation.m_dX, rotation.m_dY, rotation.m_dZ},
                          FromHost(key.m_sScale)});
  }
  return track;
}

}  // namespace

template <>
inline constexpr std::tuple kvn::kAllocated<ModifierData> = kModifier.Allocated();
template <>
inline constexpr std::tuple kvn::kAllocated<LibraryData> = kLibrary.Allocated();

KVNResultCode KVNAnimU3DMotionResourceGet(KVNEntityHandle resource, MotionData* data) {
  return Get<Motion>(resource, data, [](const Motion& motion, MotionData& data) {
    FillArray(motion.tracks, data.m_asTracks, data.m_uiTracksSize, Fill);
  });
}

KVNResultCode KVNAnimU3DMotionResourceCreate(const MotionData* data, KVNEntityHandle* resource) {
  return Create(data, resource, [](const MotionData& data) {
    auto motion = kernel::Make<Motion>();
    for (const TrackData& track : ArrayOf(data.m_asTracks, data.m_uiTracksSize))
      motion->tracks.push_back(TrackFrom(track));
    return motion;
  });
}

KVNResultCode KVNAnimU3DMotionInformationGet(KVNEntityHandle information, ChannelData* data) {
  return Get<AnimationChannel>(information, data, kChannel);
}
KVNResultCode KVNAnimU3DMotionInformationCreate(const ChannelData* data, KVNEntityHandle* information) {
  return Create(data, information, kChannel.Builds<AnimationChannel>());
}

KVNResultCode KVNAnimU3DAnimationModifierGet(KVNEntityHandle modifier, ModifierData* data) {
  return Get<Animation>(modifier, data, kModifier);
}
KVNResultCode KVNAnimU3DAnimationModifierCreate(const ModifierData* data, KVNEntityHandle* modifier) {
  return Create(data, modifier, kModifier.Builds<Animation>());
}

KVNResultCode KVNAnimAnimationLibraryGet(KVNEntityHandle library, LibraryData* data) {
  return Get<AnimationLibrary>(library, data, kLibrary);
}
KVNResultCode KVNAnimAnimationLibraryCreate(const LibraryData* data, KVNEntityHandle* library) {
  return Create(data, library, kLibrary.Builds<AnimationLibrary>());
}

KVNResultCode KVNAnimAnimationLibraryAdd(KVNEntityHandle library, KVNEntityHandle animation) {
  return Enter([&] {
    auto& object = Need<AnimationLibrary>(library);
    object.animations.emplace_back(&Need<Animation>(animation));
  });
}

KVNResultCode KVNRootBaseAnimationLibraryGet(KVNEntityHandle occurrence, KVNEntityHandle* library) {
  return Enter([&] {
    const auto& object = Need<ProductOccurrence>(occurrence);
    Require(library, KVN_INVALID_ENTITY_NULL);
    *library = HandleOf(object.animations);
  });
}

KVNResultCode KVNRootBaseAnimationLibrarySet(KVNEntityHandle occurrence, KVNEntityHandle library) {
  return Enter([&] {
    auto& object = Need<ProductOccurrence>(occurrence);
    object.animations = NeedOrNull<AnimationLibrary>(library);
  });
}
