// What only readers make: the host can ask for it all the same.
#include <gmock/gmock.h>
#include <kvnlibs/dll.h>
#include <kvnlibs/markup.h>

#include "frame/handles.h"
#include "host.h"
#include "kernel/markup/dimension.h"
#include "kernel/markup/symbols.h"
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

template <class D>
D Read(KVNResultCode (*get)(KVNEntityHandle, D*), const auto& object) {
  D data = test::Prepared<D>();
  EXPECT_EQ(get(HandleOf(object), &data), KVN_SUCCESS);
  return data;
}

TEST_F(MarkupTest, PartsOfDimensionsReachTheHost) {
  auto line = Make<DimensionLine>();
  line->second_symbol = Make<DimensionLineSymbol>();
  line->second_symbol->codes = {1, 2, 3, 4, 5};
  line->foreshortened = Make<DimensionForeshortened>();
  line->foreshortened->short_code = 6;
  line->codes = {7, 8, 9, 10};
  const auto line_data = Read(KVNMDDimensionLineGet, line);
  EXPECT_EQ(line_data.m_pLinePart1, nullptr);
  EXPECT_EQ(line_data.m_uiLineCode5, 10u);
  EXPECT_EQ(Read(KVNMDDimensionLineSymbolGet, line->second_symbol).m_uiSymbolCode5, 5u);
  EXPECT_EQ(Read(KVNMDDimensionForeshortenedGet, line->foreshortened).m_usForeshortenedCode, 6);

  auto extension = Make<DimensionExtensionLine>();
  extension->funnel = Make<DimensionFunnel>();
  extension->funnel->values = {1, 2, 3};
  extension->second_extremity = Make<DimensionExtremity>();
  extension->second_extremity->values = {1, 2.5};
  const auto extension_data = Read(KVNMDDimensionExtentionLineGet, extension);
  EXPECT_EQ(extension_data.m_sExtremity2.m_dExtremityValue2, 2.5);
  EXPECT_EQ(Read(KVNMDDimensionFunnelGet, extension->funnel).m_dFunnelValue3, 3);
  const auto extremity = Read(KVNMDDimensionExtremityGet, extension->second_extremity);
  EXPECT_EQ(extremity.m_dExtremityValue1, 1);
  EXPECT_EQ(extremity.m_dExtremityValue2, 0);
}

TEST_F(MarkupTest, SizesOfTolerancesAreDimensionValues) {
  auto size = Make<ToleranceSize>();
  auto& value = *size->values.emplace_back(Make<ToleranceSizeValue>());
  value.value = 3;
  value.flags = 0xff;
  value.texts[6] = "H7";
  value.size_text = "size";
  auto sizes = Read(KVNMDToleranceSizeGet, size);
  ASSERT_EQ(sizes.m_uiValuesSize, 1u);
  auto data = test::Prepared<KVNMDToleranceSizeValueData>();
  ASSERT_EQ(KVNMDToleranceSizeValueGet(sizes.m_ppValues[0], &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_sDimensionValue.m_dSecondValue, 3) << "there is no other";
  EXPECT_EQ(data.m_sDimensionValue.m_uiValueFlags, 0x3fu);
  EXPECT_STREQ(data.m_sDimensionValue.m_pcText7, "H7");
  EXPECT_STREQ(data.m_pcSizeValueText, "size");
  KVNMDToleranceSizeValueGet(nullptr, &data);
  EXPECT_EQ(data.m_sDimensionValue.m_pcText7, nullptr);
  KVNMDToleranceSizeGet(nullptr, &sizes);
}

TEST_F(MarkupTest, WeldingsReachTheHost) {
  auto spot = Make<SpotWeldingMarkup>();
  spot->vectors[2] = {1, 2, 3};
  EXPECT_EQ(Read(KVNMarkupSpotWeldingGet, spot).m_sVector3.m_dZ, 3);
  auto line = Make<LineWeldingMarkup>();
  line->codes1 = {4, 5};
  line->texts2[6] = "a5";
  line->text_list2 = {"one", "two"};
  auto data = Read(KVNMarkupLineWeldingGet, line);
  EXPECT_EQ(data.m_uiGroup2Code0, 4u);
  EXPECT_STREQ(data.m_pcGroup2Text7, "a5");
  ASSERT_EQ(data.m_uiTextList2Size, 2u);
  EXPECT_STREQ(data.m_ppcTextList2[1], "two");
  KVNMarkupLineWeldingGet(nullptr, &data);
  EXPECT_EQ(data.m_ppcTextList2, nullptr);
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
