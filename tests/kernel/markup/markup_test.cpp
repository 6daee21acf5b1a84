// What only readers make: the host can ask for it all the same.
#include <gmock/gmock.h>
#include <kvnlibs/dll.h>
#include <kvnlibs/markup.h>

#include "frame/handles.h"
#include "kernel/markup/view.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

class MarkupTest : public testing::Test {
 protected:
  void SetUp() override { KVNDllInitialize(24, 0); }
  void TearDown() override { KVNDllTerminate(); }
};

TEST_F(MarkupTest, AMarkupOnTheScreenHasAPositionAndAnOffset) {
  auto markup = Make<Markup>();
  auto on_plane = Make<MarkupPosition2D>();
  on_plane->point = {3, 4};
  on_plane->value = 5;
  markup->position = on_plane;

  uint8_t on_screen = 7;
  KVNMDPosition2DData position{sizeof position, {sizeof position.m_sPoint, 0, 0}, 0, nullptr};
  KVNVector2dData offset{sizeof offset, 9, 9};
  const auto ask = [&] { return KVNMarkupPositionIsScreenLocation(HandleOf(markup), &on_screen, &position, &offset); };
  ASSERT_EQ(ask(), KVN_SUCCESS);
  EXPECT_EQ(on_screen, 0) << "it stands in the model";
  EXPECT_EQ(offset.m_dX, 9);

  markup->is_on_screen = true;
  ASSERT_EQ(ask(), KVN_SUCCESS);
  EXPECT_EQ(on_screen, 1);
  EXPECT_EQ(position.m_sPoint.m_dY, 4);
  EXPECT_EQ(position.m_dPositionValue, 5);
  EXPECT_EQ(offset.m_dX, 0);
  markup->screen_offset = {1, 2};
  ASSERT_EQ(ask(), KVN_SUCCESS);
  EXPECT_EQ(offset.m_dY, 2);

  markup->position = Make<MarkupPosition3D>();
  ASSERT_EQ(ask(), KVN_SUCCESS);
  EXPECT_EQ(on_screen, 0);
}

TEST_F(MarkupTest, PositionsReachTheHost) {
  auto in_space = Make<MarkupPosition3D>();
  in_space->point = {1, 2, 3};
  KVNMDPosition3DData point{sizeof point, {sizeof point.m_sPoint, 0, 0, 0}};
  ASSERT_EQ(KVNMDPosition3DGet(HandleOf(in_space), &point), KVN_SUCCESS);
  EXPECT_EQ(point.m_sPoint.m_dZ, 3);

  auto markup = Make<Markup>();
  auto beside = Make<MarkupPositionReference>();
  beside->reference = markup.get();
  beside->code = 8;
  beside->offset = {6, 7};
  KVNMDPositionReferenceData reference{sizeof reference, nullptr, 0, {sizeof reference.m_sOffset, 0, 0}};
  ASSERT_EQ(KVNMDPositionReferenceGet(HandleOf(beside), &reference), KVN_SUCCESS);
  EXPECT_EQ(reference.m_pReference, HandleOf(markup));
  EXPECT_EQ(reference.m_uiReferenceCode, 8u);
  EXPECT_EQ(reference.m_sOffset.m_dY, 7);
  EXPECT_EQ(KVNMDPosition3DGet(HandleOf(beside), &point), KVN_INVALID_ENTITY_TYPE);
}

TEST_F(MarkupTest, AStubHasACodeForEachValue) {
  auto stub = Make<LeaderStub>();
  stub->values = {1.5, 2.5};
  stub->codes = {7, 8};
  KVNMDMarkupLeaderStubData data{sizeof data, 0, nullptr, nullptr};
  ASSERT_EQ(KVNMDMarkupLeaderStubGet(HandleOf(stub), &data), KVN_SUCCESS);
  ASSERT_EQ(data.m_uiValuesSize, 2u);
  EXPECT_EQ(data.m_pdValues[1], 2.5);
  EXPECT_EQ(data.m_puiCodes[1], 8u);
  EXPECT_EQ(KVNMDMarkupLeaderStubGet(nullptr, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_puiCodes, nullptr);
  stub->codes.pop_back();
  EXPECT_EQ(KVNMDMarkupLeaderStubGet(HandleOf(stub), &data), KVN_ERROR);
}

TEST_F(MarkupTest, ASetNeverHoldsItself) {
  auto outer = Make<AnnotationSet>(), inner = Make<AnnotationSet>();
  auto item = Make<AnnotationItem>();
  EXPECT_TRUE(outer->Add(inner.get()));
  EXPECT_TRUE(inner->Add(item.get()));
  EXPECT_FALSE(inner->Add(outer.get()));
  EXPECT_FALSE(outer->Add(outer.get()));
  EXPECT_THAT(inner->annotations(), ElementsAre(item));
}

// A link points; it neither keeps its target alive nor outlives it.
TEST_F(MarkupTest, ALinkKnowsWhenItsTargetIsGone) {
  auto link = Make<MarkupLinkedItem>();
  auto markup = Make<Markup>();
  ASSERT_TRUE(link->SetTarget(markup.get()));
  EXPECT_EQ(link->target(), markup.get());
  markup = nullptr;
  EXPECT_EQ(link->target(), nullptr);
}

}  // namespace
}  // namespace kvn::kernel
