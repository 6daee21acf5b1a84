// What comes back of a model that holds one of everything.
#include <gmock/gmock.h>

#include <regex>

#include "io/io_test.h"
#include "model/model_text.h"
#include "model/whole_model.h"

namespace kvn::test {
namespace {

// SetUp builds a whole model around the body of a box and writes down its members as text. The
// tests then export or copy the model, and compare the text of what comes back with that of the
// original.
class WholeModels : public IoTest {
 protected:
  void SetUp() override {
    IoTest::SetUp();
    whole_.emplace(*Read(api.KVNAsmPartDefinitionGet, PartOf(Load(kModels + "part_box.stp"))).m_ppRepItems);
    before_ = ModelText(whole_->model).lines;
  }

  // What the file doesn't say, or says otherwise, but for lines that the expression allows.
  std::vector<std::string> Changes(const std::string& file, const std::string& allowed) {
    const ModelText after(Load(file));
    // The expression is searched for anywhere in the name of a member, so "m_sBoundingBox" allows
    // a change in each line that contains it. Expressions that mean the beginning need a ^.
    const std::regex pattern(allowed);
    std::vector<std::string> changes;
    // Goes through the old lines only: what the file adds is not reported. A value that went from
    // 1 to 2 gives "member = 1, now 2", a lost one just "member = 1".
    for (const auto& [member, value] : before_)
      if (const auto now = after.lines.find(member); now == after.lines.end() || now->second != value)
        if (!std::regex_search(member, pattern))
          changes.push_back(member + " = " + value + (now == after.lines.end() ? "" : ", now " + now->second));
    return changes;
  }

  // Optional because it needs the loaded box, which isn't there before SetUp.
  std::optional<WholeModel> whole_;
  std::map<std::string, std::string> before_;
};

TEST_F(WholeModels, ComeBackFromPrc) {
  const auto parameters = Prepared<KVNRWParamsExportPrcData>();
  ASSERT_EQ(api.KVNAsmModelFileExportToPrcFile(whole_->model, &parameters, Path("a.prc").c_str(), nullptr),
            KVN_SUCCESS);
  // Where it comes from is another file now, and boxes are measured anew.
  EXPECT_THAT(Changes(Path("a.prc"), "m_eModellerType|m_sBoundingBox"), testing::IsEmpty());

  KVNRWParamsLoadData solids = KVNReadEverything();
  // The same file once more, in a mode that must leave the drawing out when there are bodies to
  // read.
  solids.m_sGeneral.m_eReadingMode2D3D = 0;
  ASSERT_EQ(api.KVNAsmModelFileLoadFromFile(Path("a.prc").c_str(), &solids, &models_.emplace_back()), KVN_SUCCESS);
  EXPECT_FALSE(ModelText(models_.back()).lines.contains("DrawingModel DrawingModel RootBase.m_pcName"));
}

TEST_F(WholeModels, AreCopiedWithAllThatPointsIntoThem) {
  KVNEntityHandle copy = nullptr;
  ASSERT_EQ(api.KVNAsmProductOccurrenceDeepCopy(whole_->root, &copy), KVN_SUCCESS);
  // The copy is one occurrence and no model, so before_ doesn't fit and the root is described by
  // itself. This must happen before the model is deleted; the copy is read afterwards, which shows
  // whether it still points into the original.
  const std::map<std::string, std::string> before = ModelText(whole_->root).lines;
  ASSERT_EQ(api.KVNAsmModelFileDelete(whole_->model), KVN_SUCCESS);
  EXPECT_EQ(ModelText(copy).lines, before);
  // The copy was never inserted into a model, so no model takes it along when it goes.
  EXPECT_EQ(api.KVNEntityDelete(copy), KVN_SUCCESS);
}

// Outside the fixture because the callback is a plain function that can't capture anything. Tests
// clear it before they listen.
std::vector<std::string> warnings;
int32_t KeepWarning(const char*, const char* text) { return warnings.push_back(text), 0; }

TEST_F(WholeModels, BringToStepWhatItHoldsAndTellTheRest) {
  const KVNRWParamsExportStepData parameters = KVNWriteStep();
  warnings.clear();
  api.KVNDllSetCallbacksReport(nullptr, KeepWarning, nullptr);
  ASSERT_EQ(api.KVNAsmModelFileExportToStepFile(whole_->model, &parameters, Path("a.stp").c_str()), KVN_SUCCESS);
  // Taken out before the file is loaded again below, so that the warnings are those of the export.
  api.KVNDllSetCallbacksReport(nullptr, nullptr, nullptr);
  // Each phrase has to occur in some warning; further warnings do no harm.
  for (const char* lost : {"animations", "drawings", "textures", "without exact geometry", "a second value",
                           "further texts", "what a view hides", "colours of views", "for leaders",
                           "sets of annotations", "references of annotations", "only the name is written"})
    EXPECT_THAT(warnings, testing::Contains(testing::HasSubstr(lost)));

  const std::string described =
      "AsmProductOccurrence (Root|Wheel)|RiBrepModel body|RiCurve|RiPointSet|"
      "Markup(Text|Dimension|GDT)|MkpAnnotationItem Of|MkpView";
  // The lookahead turns the expression round: lines that begin with one of its four alternatives
  // must come back unchanged, and everything else may change. A view that loses its layer is thus
  // reported, but one that loses its colour isn't, which fits the warning about colours of views.
  EXPECT_THAT(
      Changes(Path("a.stp"), "^(?!(" + described +
                                 ").* RootBase.(m_pcName|m_ppAttributes)|"
                                 "MarkupDimension.* MarkupDimension.(m_dValue|m_pcPrefix|m_pcSuffix|m_eDimensionType|"
                                 "m_pDimensionValue MDDimensionValue.m_(pcText|dUpper|dLower))|"
                                 "(Ri(Curve|PointSet)|Markup(Text|Dimension|GDT)).*Graphics.*(color|Layer|Behaviour)|"
                                 "MkpView.*Graphics.*(Layer|Behaviour))"),
      testing::IsEmpty());
}

TEST_F(IoTest, HostsChooseWhetherFiltersApplyAndDrawingsCome) {
  const KVNEntityHandle model = Load(kModels + "part_box.stp");
  const auto& file = Read(api.KVNAsmModelFileGet, model);
  auto data = Prepared<KVNAsmFilterData>();
  data.m_bIsActive = data.m_sEntityItem.m_uiEntitiesSize = 1;
  data.m_sEntityItem.m_ppEntities = Read(api.KVNAsmPartDefinitionGet, PartOf(model)).m_ppRepItems;
  KVNEntityHandle filter = nullptr;
  ASSERT_EQ(api.KVNAsmFilterCreate(&data, &filter), KVN_SUCCESS);
  ASSERT_EQ(api.KVNAsmProductOccurrenceInsertDisplayFilter(file.m_ppProductOccurrences[0], filter), KVN_SUCCESS);
  const auto prc = Prepared<KVNRWParamsExportPrcData>();
  const std::string path = Path("filtered.prc");
  ASSERT_EQ(api.KVNAsmModelFileExportToPrcFile(model, &prc, path.c_str(), nullptr), KVN_SUCCESS);

  KVNRWParamsLoadData parameters = KVNReadEverything();
  // Uses the parameters by reference, so the switches set between the calls take effect.
  const auto load = [&](const std::string& from) {
    EXPECT_EQ(api.KVNAsmModelFileLoadFromFile(from.c_str(), &parameters, &models_.emplace_back()), KVN_SUCCESS);
    return Read(api.KVNAsmPartDefinitionGet, PartOf(models_.back()));
  };
  // The filter hides the one body. Reading everything brings it along nevertheless, leaving out
  // hidden objects drops it, and not applying the filter brings it back although hidden objects
  // are still left out.
  EXPECT_EQ(load(path).m_uiRepItemsSize, 1u);
  parameters.m_sGeneral.m_bReadHiddenObjects = 0;
  EXPECT_EQ(load(path).m_uiRepItemsSize, 0u);
  parameters.m_sGeneral.m_bReadActiveFilter = 0;
  EXPECT_EQ(load(path).m_uiRepItemsSize, 1u);

  const std::string line = Write("line.dxf", "0\nSECTION\n2\nENTITIES\n0\nLINE\n11\n5\n0\nENDSEC\n0\nEOF\n");
  // The mode that left the drawing out of the whole model; here the line is all there is, so it
  // has to come as a drawing.
  parameters.m_sGeneral.m_eReadingMode2D3D = 0;
  EXPECT_EQ(load(line).m_uiDrawingModelsSize, 1u) << "there are no bodies";
}

TEST_F(IoTest, ScenesThatAreLeftOutAreTold) {
  std::string text = Content(kModels + "cart.gltf");
  // An empty scene goes before the one that is there, which moves to index 1. The next line names
  // that index as the scene to show.
  text.insert(text.find('{', text.find("\"scenes\"")), "{}, ");
  text.insert(text.find('{') + 1, "\"scene\": 1, ");
  warnings.clear();
  api.KVNDllSetCallbacksReport(nullptr, KeepWarning, nullptr);
  Load(Write("two.gltf", text));
  api.KVNDllSetCallbacksReport(nullptr, nullptr, nullptr);
  EXPECT_THAT(warnings, testing::Contains("Of 2 scenes in the file one is read"));
}

}  // namespace
}  // namespace kvn::test
