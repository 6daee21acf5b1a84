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
  const KVNEntityHandle motion = Make(kvn.KVNAnimU3DMotionResourceCreate,
                                      KVNAnimU3DMotionResourceData{sizeof(KVNAnimU3DMotionResourceData), 2, tracks});
  auto resource = GetFrom(kvn.KVNAnimU3DMotionResourceGet, motion);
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
  EXPECT_EQ(kvn.KVNAnimU3DMotionResourceGet(nullptr, &resource), KVN_SUCCESS);
  EXPECT_EQ(resource.m_asTracks, nullptr);

  const KVNEntityHandle item = Make(kvn.KVNMiscMarkupLinkedItemCreate, Prepared<KVNMiscMarkupLinkedItemData>());
  auto channel_data = Prepared<KVNAnimU3DMotionInformationData>();
  channel_data.m_pMotionResource = item;
  KVNEntityHandle channel = nullptr;
  EXPECT_EQ(kvn.KVNAnimU3DMotionInformationCreate(&channel_data, &channel), KVN_INVALID_ENTITY_TYPE);
  channel_data = {sizeof channel_data, motion, item, 3, 0.25, 2};
  channel = Make(kvn.KVNAnimU3DMotionInformationCreate, channel_data);
  const auto information = GetFrom(kvn.KVNAnimU3DMotionInformationGet, channel);
  EXPECT_EQ(information.m_pMotionResource, motion);
  EXPECT_EQ(information.m_pTarget, item);
  EXPECT_EQ(information.m_uiMotionAttributes, 3u);
  EXPECT_EQ(information.m_dTimeOffset, 0.25);

  KVNEntityHandle channels[] = {nullptr, channel};
  const KVNEntityHandle modifier =
      Make(kvn.KVNAnimU3DAnimationModifierCreate,
           KVNAnimU3DAnimationModifierData{sizeof(KVNAnimU3DAnimationModifierData), 1, 0.1, 2, channels, 0.5});
  auto animation = GetFrom(kvn.KVNAnimU3DAnimationModifierGet, modifier);
  EXPECT_EQ(animation.m_dTimeScale, double(0.1f));
  ASSERT_EQ(animation.m_uiChannelsSize, 2u);
  EXPECT_EQ(animation.m_ppChannels[0], nullptr);
  EXPECT_EQ(animation.m_ppChannels[1], channel);
  kvn.KVNAnimU3DAnimationModifierGet(nullptr, &animation);

  const KVNEntityHandle library = Make(kvn.KVNAnimAnimationLibraryCreate, Prepared<KVNAnimAnimationLibraryData>());
  EXPECT_EQ(kvn.KVNAnimAnimationLibraryAdd(library, channel), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(kvn.KVNAnimAnimationLibraryAdd(library, modifier), KVN_SUCCESS);
  auto content = GetFrom(kvn.KVNAnimAnimationLibraryGet, library);
  EXPECT_EQ(content.m_uiResourcesSize, 0u);
  ASSERT_EQ(content.m_uiAnimationsSize, 1u);
  EXPECT_EQ(content.m_ppAnimations[0], modifier);
  kvn.KVNAnimAnimationLibraryGet(nullptr, &content);

  const KVNEntityHandle occurrence = Make(kvn.KVNAsmProductOccurrenceCreate, Prepared<KVNAsmProductOccurrenceData>());
  KVNEntityHandle found = channel;
  EXPECT_EQ(kvn.KVNRootBaseAnimationLibraryGet(occurrence, &found), KVN_SUCCESS);
  EXPECT_EQ(found, nullptr);
  EXPECT_EQ(kvn.KVNRootBaseAnimationLibrarySet(occurrence, modifier), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(kvn.KVNRootBaseAnimationLibrarySet(occurrence, library), KVN_SUCCESS);
  EXPECT_EQ(kvn.KVNRootBaseAnimationLibraryGet(occurrence, &found), KVN_SUCCESS);
  EXPECT_EQ(found, library);
  EXPECT_EQ(kvn.KVNRootBaseAnimationLibrarySet(occurrence, nullptr), KVN_SUCCESS);
  EXPECT_FALSE(IsAlive(library)) << "nobody holds it any more";
}

}  // namespace
}  // namespace kvn::test
