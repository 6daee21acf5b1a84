// Videos and sounds: they go into the file with their settings.
#include <gmock/gmock.h>

#include <filesystem>

#include "pdf_test.h"

namespace kvn::test {
namespace {

class RichMediaTest : public PdfTest {
 protected:
  KVNResultCode Insert(const std::string& file, const KVNPDFRichMediaAnnotData& data) {
    KVNPDFRichMediaAnnot media = nullptr;
    const KVNResultCode code = api.KVNPDFRichMediaAnnotCreateFromFile(document, &data, file.c_str(), &media);
    if (code != KVN_SUCCESS) return code;
    const KVNPDFRectData place{sizeof place, 10, 20, 110, 80};
    return api.KVNPDFPageInsertRichMediaAnnot(page, media, &place);
  }
  static std::string SettingsOf(const pdflib::Object& annotation) {
    return annotation["RichMediaContent"]["Configurations"][0]["Instances"][0]["Params"]["FlashVars"].Text();
  }

  std::string folder = std::filesystem::path(TemporaryPath("")).parent_path().string() + "/";
  KVNPDFPage page = nullptr;
};

TEST_F(RichMediaTest, FilesPlayWithTheirSettings) {
  page = AddPage();
  auto data = Prepared<KVNPDFRichMediaAnnotData>();
  data.m_eActivation = 2;
  data.m_eDeactivation = 5;
  data.m_iBorderWidth = 3;
  data.m_eSkin = 1;
  data.m_sSkinBackgroundColor = Rgb(1, 0.5, 0);
  data.m_iSkinBackgroundAlpha = 100;
  data.m_iVolume = 50;
  data.m_pcName = "Film";
  ASSERT_EQ(api.KVNPDFImageCreateFromFile(document, KVN_TEST_MODELS "/checker.png", 0, &data.m_pPosterImage),
            KVN_SUCCESS);
  EXPECT_EQ(Insert(folder + "none.mp4", data), KVNPDF_CANNOT_ACCESS_FILE);
  ASSERT_TRUE(WriteFile(folder + "a&b.mp4", "film"));
  ASSERT_TRUE(WriteFile(folder + "tone.mp3", "tone"));
  ASSERT_EQ(Insert(folder + "a&b.mp4", data), KVN_SUCCESS);
  data.m_pcName = nullptr;
  data.m_pPosterImage = nullptr;
  ASSERT_EQ(Insert(folder + "tone.mp3", data), KVN_SUCCESS);

  const pdflib::Document saved = Saved();
  const std::vector<pdflib::Object> annotations = saved.page(0).Annotations();
  ASSERT_EQ(annotations.size(), 2u);
  const pdflib::Object &film = annotations[0], &tone = annotations[1];
  EXPECT_TRUE(film["Subtype"].IsName("RichMedia"));
  EXPECT_EQ(film["NM"].Text(), "Film");
  EXPECT_EQ(film["Border"][2].Integer(), 3);
  EXPECT_TRUE(film["AP"]["N"]);
  EXPECT_TRUE(film["RichMediaSettings"]["Activation"]["Condition"].IsName("PV"));
  EXPECT_TRUE(film["RichMediaSettings"]["Deactivation"]["Condition"].IsName("PI"));
  EXPECT_EQ(SettingsOf(film),
            "source=a%26b.mp4&skin=SkinOverPlayMute.swf&skinAutoHide=false&skinBackgroundColor=0xff7f00"
            "&skinBackgroundAlpha=1&volume=0.5");
  const pdflib::Object names = film["RichMediaContent"]["Assets"]["Names"];
  ASSERT_EQ(names.size(), 2u);
  EXPECT_EQ(names[0].Text(), "a&b.mp4");
  EXPECT_EQ(names[1]["EF"]["F"].Bytes(), "film");

  EXPECT_THAT(tone["NM"].Text(), testing::StartsWith("RMAnnot_"));
  EXPECT_EQ(SettingsOf(tone), "source=tone.mp3&autoPlay=true&volume=0.5");
  EXPECT_TRUE(tone["RichMediaContent"]["Configurations"][0]["Subtype"].IsName("Sound"));
  EXPECT_FALSE(tone["AP"]);
}

}  // namespace
}  // namespace kvn::test
