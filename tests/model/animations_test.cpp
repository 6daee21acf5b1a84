// Animations that hosts build.
#include <kvnlibs/animation.h>

#include "round_trip.h"

namespace kvn::test {
namespace {

template <class D>
D GetFrom(KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle entity) {
  D data = Prepared<D>();
  EXPECT_EQ(get(entity, &data), KVN_SUCCESS);
  return data;
}

TEST_F(HostTest, AnimationsAreReadAsTheyWereBuilt) {
  char name[] = "Arm";
  KVNAnimU3DKeyFrameData keys[2] = {};
  keys[0].m_sRotation.m_dW = 1;
  keys[1] = {0, 2.5, {0, 1, 2, 3}, {0, 0.5, 0.5, -0.5, 0.5}, {0, 4, 5, 6}};
  KVNAnimU3DMotionTrackData tracks[] = {{0, name, 2, keys}, {0, nullptr, 0, nullptr}};
  const KVNEntityHandle motion = Make(api.KVNAnimU3DMotionResourceCreate,
                                      KVNAnimU3DMotionResourceData{sizeof(KVNAnimU3DMotionResourceData), 2, tracks});
  auto resource = GetFrom(api.KVNAnimU3DMotionResourceGet, motion);
  ASSERT_EQ(resource.m_uiTracksSize, 2u);
  const KVNAnimU3DMotionTrackData& track = resource.m_asTracks[0];
  EXPECT_STREQ(track.m_pcName, "Arm");
  EXPECT_EQ(track.m_usDataSize, 0);
  ASSERT_EQ(track.m_uiKeyFramesSize, 2u);
  const KVNAnimU3DKeyFrameData& key = track.m_asKeyFrames[1];
  EXPECT_EQ(key.m_dTime, 2.5);
  ExpectSame(key.m_sPosition, keys[1].m_sPosition);
  EXPECT_EQ(key.m_sRotation.m_dW, 0.5);
  EXPECT_EQ(key.m_sRotation.m_dY, -0.5);
  ExpectSame(key.m_sScale, keys[1].m_sScale);
  EXPECT_EQ(resource.m_asTracks[1].m_pcName, nullptr);
  EXPECT_EQ(api.KVNAnimU3DMotionResourceGet(nullptr, &resource), KVN_SUCCESS);
  EXPECT_EQ(resource.m_asTracks, nullptr);

  const KVNEntityHandle item = Make(api.KVNMiscMarkupLinkedItemCreate, Prepared<KVNMiscMarkupLinkedItemData>());
  auto channel_data = Prepared<KVNAnimU3DMotionInformationData>();
  channel_data.m_pMotionResource = item;
  KVNEntityHandle channel = nullptr;
  EXPECT_EQ(api.KVNAnimU3DMotionInformationCreate(&channel_data, &channel), KVN_INVALID_ENTITY_TYPE);
  channel_data = {sizeof channel_data, motion, item, 3, 0.25, 2};
  channel = Make(api.KVNAnimU3DMotionInformationCreate, channel_data);
  const auto information = GetFrom(api.KVNAnimU3DMotionInformationGet, channel);
  EXPECT_EQ(information.m_pMotionResource, motion);
  EXPECT_EQ(information.m_pTarget, item);
  EXPECT_EQ(information.m_uiMotionAttributes, 3u);
  EXPECT_EQ(information.m_dTimeOffset, 0.25);

  KVNEntityHandle channels[] = {nullptr, channel};
  const KVNEntityHandle modifier =
      Make(api.KVNAnimU3DAnimationModifierCreate,
           KVNAnimU3DAnimationModifierData{sizeof(KVNAnimU3DAnimationModifierData), 1, 0.1, 2, channels, 0.5});
  auto animation = GetFrom(api.KVNAnimU3DAnimationModifierGet, modifier);
  EXPECT_EQ(animation.m_dTimeScale, double(0.1f));
  ASSERT_EQ(animation.m_uiChannelsSize, 2u);
  EXPECT_EQ(animation.m_ppChannels[0], nullptr);
  EXPECT_EQ(animation.m_ppChannels[1], channel);
  api.KVNAnimU3DAnimationModifierGet(nullptr, &animation);

  const KVNEntityHandle library = Make(api.KVNAnimAnimationLibraryCreate, Prepared<KVNAnimAnimationLibraryData>());
  EXPECT_EQ(api.KVNAnimAnimationLibraryAdd(library, channel), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNAnimAnimationLibraryAdd(library, modifier), KVN_SUCCESS);
  auto content = GetFrom(api.KVNAnimAnimationLibraryGet, library);
  EXPECT_EQ(content.m_uiResourcesSize, 0u);
  ASSERT_EQ(content.m_uiAnimationsSize, 1u);
  EXPECT_EQ(content.m_ppAnimations[0], modifier);
  api.KVNAnimAnimationLibraryGet(nullptr, &content);

  const KVNEntityHandle occurrence = Make(api.KVNAsmProductOccurrenceCreate, Prepared<KVNAsmProductOccurrenceData>());
  KVNEntityHandle found = channel;
  EXPECT_EQ(api.KVNRootBaseAnimationLibraryGet(occurrence, &found), KVN_SUCCESS);
  EXPECT_EQ(found, nullptr);
  EXPECT_EQ(api.KVNRootBaseAnimationLibrarySet(occurrence, modifier), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNRootBaseAnimationLibrarySet(occurrence, library), KVN_SUCCESS);
  EXPECT_EQ(api.KVNRootBaseAnimationLibraryGet(occurrence, &found), KVN_SUCCESS);
  EXPECT_EQ(found, library);
  EXPECT_EQ(api.KVNRootBaseAnimationLibrarySet(occurrence, nullptr), KVN_SUCCESS);
  EXPECT_FALSE(IsAlive(library)) << "nobody holds it any more";
}

}  // namespace
}  // namespace kvn::test
