// Dimensions and tolerances of a CAD file, as a host reads them.
#include <algorithm>
#include <vector>

#include "io_test.h"

namespace kvn::test {
namespace {

class Pmi : public IoTest {
 protected:
  KVNEntityHandle MarkupNamed(KVNEntityHandle part, const std::string& name) {
    const auto& data = Read(api.KVNAsmPartDefinitionGet, part);
    for (uint32_t i = 0; i < data.m_uiAnnotationsSize; ++i) {
      const KVNEntityHandle markup = Read(api.KVNMkpAnnotationItemGet, data.m_ppAnnotations[i]).m_pMarkup;
      if (Read(api.KVNRootBaseGet, markup).m_pcName == name) return markup;
    }
    return nullptr;
  }
};

TEST_F(Pmi, HostsReadDimensionsAndTolerances) {
  const KVNEntityHandle part = PartOf(Load(kModels + "pmi.stp"));

  const KVNEntityHandle diameter = MarkupNamed(part, "D16");
  const auto& dimension = Read(api.KVNMarkupDimensionGet, diameter);
  EXPECT_EQ(dimension.m_dValue, 16);
  const auto& value = Read(api.KVNMDDimensionValueGet, dimension.m_pDimensionValue);
  EXPECT_NEAR(value.m_dUpperTolerance, 0.1, 1e-12);
  EXPECT_NEAR(value.m_dLowerTolerance, -0.05, 1e-12);

  const auto& markup = Read(api.KVNMkpMarkupGet, diameter);
  EXPECT_TRUE(markup.m_pTessellation);
  ASSERT_EQ(markup.m_uiLinkedItemsSize, 1u);
  const auto& link = Read(api.KVNMiscMarkupLinkedItemGet, markup.m_ppLinkedItems[0]);
  const auto& face = Read(api.KVNMiscReferenceOnTopologyGet, link.m_pReference);
  ASSERT_EQ(face.m_uiIndexCount, 1u);
  EXPECT_EQ(face.m_puiIndices[0], 6u);

  const auto& gdt = Read(api.KVNMarkupGDTGet, MarkupNamed(part, "position of the hole"));
  ASSERT_EQ(gdt.m_uiToleranceSize, 1u);
  const auto& frame = Read(api.KVNMDSemanticFeatureControlFrameGet, gdt.m_ppTolerances[0]);
  const auto& row = Read(api.KVNMDFCFSemanticRowGet, frame.m_ppRows[0]);
  EXPECT_EQ(Read(api.KVNMDFCFToleranceValueGet, row.m_pToleranceValue).m_sValue.m_dValue, 0.05);
  EXPECT_STREQ(Read(api.KVNMDFCFRowDatumGet, row.m_pPrimaryRef).m_pcDatum, "A");
}

TEST_F(Pmi, HostsLeaveItOut) {
  KVNRWParamsLoadData parameters = KVNReadEverything();
  parameters.m_sGeneral.m_bReadPmis = 0;
  KVNEntityHandle model = nullptr;
  ASSERT_EQ(api.KVNAsmModelFileLoadFromFile((kModels + "pmi.stp").c_str(), &parameters, &model), KVN_SUCCESS);
  models_.push_back(model);
  const auto& part = Read(api.KVNAsmPartDefinitionGet, PartOf(model));
  EXPECT_EQ(part.m_uiAnnotationsSize, 0u);
  EXPECT_EQ(part.m_uiViewsSize, 0u);
}

// Of the one dimension in a drawing, and of a text beside it.
TEST_F(Pmi, HostsChooseDigitsAndUnits) {
  std::string drawing =
      "0|SECTION|2|HEADER|9|$INSUNITS|70|4|0|ENDSEC|0|SECTION|2|BLOCKS|"
      "0|BLOCK|2|*D1|0|TEXT|10|0|20|0|40|1|1|50.8|0|ENDBLK|0|ENDSEC|"
      "0|SECTION|2|ENTITIES|0|DIMENSION|2|*D1|70|32|42|50.8|0|TEXT|10|0|20|9|40|1|1|0.02|0|ENDSEC|0|EOF|";
  std::ranges::replace(drawing, '|', '\n');
  const std::string path = Write("plan.dxf", drawing);
  const auto text_of = [&](const KVNDrawingBlockBasicData& block) {
    return std::string(Read(api.KVNMarkupTextGet, block.m_ppMarkups[0]).m_ppcTexts[0]);
  };
  constexpr uint32_t kPoints = 0, kInches = 1, kNone = 26;
  const struct {
    int32_t digits;
    uint32_t unit;
    std::string shown;
  } cases[] = {{0, kNone, "50.8"}, {0, kPoints, "50.8"}, {3, kNone, "50.800"}, {1, kInches, "2.0"}};
  for (const auto& test : cases) {
    KVNRWParamsLoadData parameters = KVNReadEverything();
    parameters.m_sPmi.m_iNumberOfDigitsAfterDot = test.digits;
    parameters.m_sPmi.m_eDefaultUnit = test.unit;
    KVNEntityHandle model = nullptr;
    ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(path.c_str(), &parameters, &model), KVN_SUCCESS);
    models_.push_back(model);
    const auto& part = Read(api.KVNAsmPartDefinitionGet, PartOf(model));
    const auto& sheets = Read(api.KVNDrawingModelGet, part.m_ppDrawingModels[0]);
    const auto& sheet = Read(api.KVNDrawingSheetGet, sheets.m_ppDrwSheets[0]);
    const auto& block = Read(api.KVNDrawingBlockBasicGet, sheet.m_ppDrwBlocks[0]);
    const auto& dimension = Read(api.KVNDrawingBlockBasicGet, block.m_ppDrwBlocks[0]);
    EXPECT_EQ(text_of(block), "0.02") << "it measures nothing";
    EXPECT_EQ(text_of(Read(api.KVNDrawingBlockBasicGet, dimension.m_ppDrwBlocks[0])), test.shown);
  }
}

}  // namespace
}  // namespace kvn::test
