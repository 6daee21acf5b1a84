/*
 * Puts texts, paths, pictures, buttons, media and tables on pages and checks what arrives in the
 * saved PDF. Objects are created for a document first and then inserted into one of its pages, so
 * both must belong to the same document. Results are judged from the file, by its dictionaries,
 * its content stream, its copied text or its drawn pixels. The last test leaves the fixture's page
 * aside and works on sheets it writes itself, with turned and cropped boxes.
 */
#include <gmock/gmock.h>

#include "kernel/pictures/picture.h"
#include "pdf_test.h"
#include "pdflib/name_tree.h"

namespace kvn::test {
namespace {

using testing::HasSubstr;

class PageTest : public PdfTest {
 protected:
  // The base must run first, since it makes the document that the page is appended to.
  void SetUp() override {
    PdfTest::SetUp();
    page = AddPage();
  }
  // A page may hold its content as one stream or as an array of streams, whose bytes are joined in
  // order. Each call saves the document again, so it sees all that was drawn so far.
  std::string Content() {
    const pdflib::Document saved = Saved();
    const pdflib::Object contents = saved.page(0).dictionary()["Contents"];
    if (contents.IsStream()) return contents.Bytes();
    std::string all;
    for (size_t i = 0; i < contents.size(); ++i) all += contents[i].Bytes();
    return all;
  }
  KVNPDFPage page;
};

TEST_F(PageTest, TextsCanBeMeasuredAndCopied) {
  auto data = Prepared<KVNPDFTextData>();
  data.m_pcTextString = "Schraube M8 × 20 – größte";
  data.m_eFontName = kKVNPDFHelveticaBold;
  data.m_iFontSize = 20;
  KVNPDFText text;
  ASSERT_EQ(api.KVNPDFTextCreate(document, &data, &text), KVN_SUCCESS);
  double width, again;
  ASSERT_EQ(api.KVNPDFTextGetWidth(text, &width, nullptr), KVN_SUCCESS);
  ASSERT_EQ(api.KVNPDFTextGetWidth(text, &again, nullptr), KVN_SUCCESS);
  // The text has 25 characters at size 20, so 200 asks for an average of just 0.4 of the font size
  // per character.
  EXPECT_GT(width, 200);
  EXPECT_EQ(width, again);
  EXPECT_EQ(api.KVNPDFPageInsertText(page, text, 50, 700), KVN_SUCCESS);

  auto system = Prepared<KVNPDFTextDataEx>();
  system.m_pcTextString = "Ωμέγα и Болт";
  system.m_pcFontName = "DejaVu Sans";
  system.m_iFontSize = 12;
  system.m_bEmbedFont = 1;
  ASSERT_EQ(api.KVNPDFTextCreateEx(document, &system, &text), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFPageInsertText(page, text, 50, 600), KVN_SUCCESS);
  // Copying needs more than the right glyphs on the page: their codes must also lead back to the
  // Greek and Cyrillic characters.
  EXPECT_THAT(pdflib::CopiedText(Save()),
              testing::AllOf(HasSubstr("Schraube M8 × 20 – größte"), HasSubstr("Ωμέγα и Болт")));

  system.m_pcFontName = "No Such Font";
  EXPECT_EQ(api.KVNPDFTextCreateEx(document, &system, &text), KVNPDF_CANNOT_FIND_FONT);
  data.m_eFontName = 14;
  EXPECT_EQ(api.KVNPDFTextCreate(document, &data, &text), KVNPDF_BAD_PARAMETERS);
  EXPECT_EQ(text, nullptr);
}

TEST_F(PageTest, FontsAreFoundInAllTheirForms) {
  uint8_t found;
  char* name;
  // The style may be missing, a separate word or follow a comma. Each spelling must lead to a name
  // with DejaVuSans in it, which the caller frees.
  for (const char* family : {"DejaVu Sans", "DejaVuSans", "DejaVu Sans Bold", "DejaVuSans,Bold"}) {
    ASSERT_EQ(api.KVNPDFFontCheck(family, &found, &name), KVN_SUCCESS);
    ASSERT_TRUE(found) << family;
    EXPECT_THAT(name, HasSubstr("DejaVuSans"));
    api.KVNPDFFree(name);
  }
  // An unknown font is an answer, not an error, and the name may be left out by passing null.
  EXPECT_EQ(api.KVNPDFFontCheck("No Such Font", &found, nullptr), KVN_SUCCESS);
  EXPECT_FALSE(found);
  // Embedding twice must leave one entry, and the page lists the font although no text uses it.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(api.KVNPDFDocumentEmbedFont(document, "DejaVu Sans"), KVN_SUCCESS);
  const pdflib::Document saved = Saved();
  const pdflib::Object fonts = saved.page(0).dictionary()["Resources"]["Font"];
  EXPECT_EQ(fonts.Keys().size(), 1u);
}

TEST_F(PageTest, DrawsPaths) {
  auto rectangle = Prepared<KVNPDFRectangleData>();
  // The first 0 is no coordinate; left, bottom, right and top follow. In the content, red 1.7 is
  // cut to 1 and width 3 is written as 2, just as width 1 below becomes 0.
  rectangle.m_sRect = {0, 10, 20, 110, 70};
  rectangle.m_sColor.m_dRed = 1.7;
  rectangle.m_dWidth = 3;
  rectangle.m_dDashSize = 3;
  rectangle.m_dGapSize = 2;
  EXPECT_EQ(api.KVNPDFPageDrawRectangle(page, &rectangle), KVN_SUCCESS);
  KVNPDFLineData lines[2] = {Prepared<KVNPDFLineData>(), Prepared<KVNPDFLineData>()};
  // The lines run from 0,0 to 10,0 and from 99,99 to 10,10. The expected path goes straight from
  // 10,0 to 10,10, so the start of a later segment is ignored.
  lines[0].m_dX2 = lines[1].m_dX2 = lines[1].m_dY2 = 10;
  lines[1].m_dX1 = lines[1].m_dY1 = 99;
  auto composite = Prepared<KVNPDFCompositePathData>();
  const uint32_t types[] = {kKVNPDFSegmentLine, kKVNPDFSegmentLine};
  composite.m_iNbSegments = 2;
  composite.m_peSegmentTypes = types;
  composite.m_psLines = lines;
  composite.m_dWidth = 1;
  EXPECT_EQ(api.KVNPDFPageDrawCompositePath(page, &composite), KVN_SUCCESS);
  // The line count was left unset in the call before, which passed; once given, it must cover the
  // segments.
  composite.m_uiNbLines = 1;
  EXPECT_EQ(api.KVNPDFPageDrawCompositePath(page, &composite), KVN_INVALID_DATA) << "two segments, one line";
  const std::string content = Content();
  EXPECT_THAT(content, HasSubstr("1 0 0 RG\n2 w\n2 J\n[ 3 2 ] 0 d\n10 70 m\n10 20 l\n110 20 l\n110 70 l\nh\nS"));
  EXPECT_THAT(content, HasSubstr("0 w\n2 J\n0 0 m\n10 0 l\n10 10 l\nS"));

  auto curve = Prepared<KVNPDFBezierCurveData>();
  // A chain of cubic curves takes one point and three more per curve, such as 4 or 7, so 5 do not
  // fit.
  const double points[10] = {};
  curve.m_iNbPoints = 5;
  curve.m_pdPoints = points;
  EXPECT_EQ(api.KVNPDFPageDrawBezierCurve(page, &curve), KVN_INVALID_DATA);
  rectangle.m_sColor.m_usDataSize = 0;
  EXPECT_EQ(api.KVNPDFPageDrawRectangle(page, &rectangle), KVN_INVALID_DATA_STRUCT_SIZE);
  EXPECT_EQ(api.KVNPDFPageDrawRectangle(page, nullptr), KVN_INVALID_ENTITY_NULL);
}

TEST_F(PageTest, JpegFilesGoInAsTheyAreWhenTheyAreWhole) {
  std::vector<uint8_t> pixels(4 * 64 * 64, 255);
  // Only the first of the four bytes of a pixel varies. Cut to eight bits, the squares of 0, 4, 8,
  // 12 and 16 give 0, 16, 64, 144 and 0.
  for (size_t i = 0; i < pixels.size(); i += 4) pixels[i] = static_cast<uint8_t>(i * i);
  const std::vector<uint8_t> file = kernel::Encode({64, 64, pixels}, kernel::PictureFormat::Jpg)->bytes;
  const KVNPDFRectData rectangle{sizeof rectangle, 0, 0, 64, 64};
  KVNPDFImage image;
  const auto create = [&](size_t size) {
    return api.KVNPDFImageCreateFromStream(document, reinterpret_cast<const char*>(file.data()),
                                           static_cast<int32_t>(size), kKVNPDFPictureJpeg, &image);
  };
  // Neither the first 20 bytes nor half the file will do, so a good header alone is not enough.
  for (const size_t size : {size_t{20}, file.size() / 2}) EXPECT_EQ(create(size), KVNPDF_IMAGE_UNKNOWNFORMAT);
  ASSERT_EQ(create(file.size()), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFPageInsertImage2(page, image, &rectangle), KVN_SUCCESS);
  const pdflib::Document saved = Saved();
  const pdflib::Object forms = saved.page(0).dictionary()["Resources"]["XObject"];
  // The page refers to a form, and the form's own resources hold the image. DCTDecode as first
  // filter means that the data is still JPEG, not unpacked and packed anew.
  EXPECT_TRUE(forms[forms.Keys().at(0)]["Resources"]["XObject"]["Im0"]["Filter"][0].IsName("DCTDecode"));
}

TEST_F(PageTest, PicturesBecomeImagesAndIcons) {
  KVNPDFImage image;
  ASSERT_EQ(api.KVNPDFImageCreateFromFile(document, KVN_TEST_MODELS "/checker.png", 0, &image), KVN_SUCCESS);
  const KVNPDFRectData rectangle{sizeof rectangle, 100, 200, 300, 250};
  EXPECT_EQ(api.KVNPDFPageInsertImage2(page, image, &rectangle), KVN_SUCCESS);
  char* name = nullptr;
  ASSERT_EQ(api.KVNPDFDocumentAddImageAsIcon2(document, image, nullptr, &name), KVN_SUCCESS);
  const std::string icon = name;
  EXPECT_EQ(icon.substr(0, 3), "ico");
  EXPECT_EQ(api.KVNPDFDocumentAddImageAsIcon2(nullptr, nullptr, nullptr, &name), KVN_SUCCESS);
  EXPECT_EQ(api.KVNPDFDocumentAddImageAsIcon(document, image, "Prüfung"), KVN_SUCCESS);
  std::set<std::string> names;
  EXPECT_EQ(api.KVNPDFDocumentGetEveryImageName(document, names), KVN_SUCCESS);
  // The set is sorted by bytes, so the capital P comes before the small i of the generated name.
  EXPECT_THAT(names, testing::ElementsAre("Prüfung", icon));
  EXPECT_EQ(api.KVNPDFDocumentDeleteImageName(document, icon), KVN_SUCCESS);

  KVNPDFDocument reopened;
  ASSERT_EQ(api.KVNPDFDocumentCreateFromPDFFile(Save().c_str(), &reopened), KVN_SUCCESS);
  char* pixels;
  int32_t width, height, space;
  ASSERT_EQ(api.KVNPDFDocumentGetImageIconAsStream(reopened, "Prüfung", &pixels, width, height, space), KVN_SUCCESS);
  EXPECT_GT(width * height, 0);
  EXPECT_EQ(space, 2);
  api.KVNPDFFree(pixels);
  EXPECT_EQ(api.KVNPDFDocumentGetImageIconAsStream(reopened, icon.c_str(), &pixels, width, height, space),
            KVN_INVALID_DATA);
  api.KVNPDFDocumentClose(reopened);

  EXPECT_EQ(api.KVNPDFImageCreateFromFile(document, "/no/picture.png", 0, &image), KVNPDF_CANNOT_ACCESS_FILE);
  EXPECT_EQ(api.KVNPDFImageCreateFromFile(document, KVN_TEST_MODELS "/inches.stp", 0, &image),
            KVNPDF_IMAGE_UNKNOWNFORMAT);
  EXPECT_EQ(api.KVNPDFImageCreateFromStream(document, "x", 1, kKVNPDFPicturePng, &image), KVNPDF_IMAGE_UNKNOWNFORMAT);
}

// Plots of CAD programs are often turned, and printed pages cut.
TEST_F(PageTest, PagesAreMeasuredAsReadersSeeThem) {
  struct Case {
    int turn;
    pdflib::Rectangle media, shown;
  };
  // A reader sees each sheet as 200 by 100. In the last case the crop box is 100 wide and 200
  // high, and the quarter turn swaps the two. An empty second rectangle means no CropBox.
  const Case cases[] = {{0, {0, 0, 200, 100}, {}},
                        {0, {-50, 20.5, 150, 120.5}, {}},
                        {90, {0, 0, 100, 200}, {}},
                        {180, {-20, -20, 220, 120}, {0, 0, 200, 100}},
                        {-90, {-10, -30, 170, 230}, {10, 5, 110, 205}}};
  // Holds the drawing of the first case, so the plain sheet has to stay first in the list.
  std::string upright;
  for (const auto& [turn, media, shown] : cases) {
    pdflib::Document sheet;
    pdflib::Object dictionary = sheet.AddPage(1, 1).dictionary();
    dictionary.Set("MediaBox", ArrayOf(media));
    if (shown.width() > 0) dictionary.Set("CropBox", ArrayOf(shown));
    dictionary.Set("Rotate", turn);
    const std::string path = TemporaryPath(".pdf");
    sheet.Save(path);
    KVNPDFDocument opened;
    ASSERT_EQ(api.KVNPDFDocumentCreateFromPDFFile(path.c_str(), &opened), KVN_SUCCESS);
    ASSERT_EQ(api.KVNPDFDocumentGetPage(opened, 0, &page), KVN_SUCCESS);

    KVNPDFImage image;
    ASSERT_EQ(api.KVNPDFImageCreateFromFile(opened, KVN_TEST_MODELS "/checker.png", 0, &image), KVN_SUCCESS);
    const KVNPDFRectData left{sizeof left, 10, 60, 70, 90}, middle{sizeof left, 80, 60, 140, 90};
    EXPECT_EQ(api.KVNPDFPageInsertImage2(page, image, &left), KVN_SUCCESS);
    auto button = Prepared<KVNPDFButtonData>();
    button.m_pcName = "Next";
    button.m_pcLabel = "Next";
    button.m_iFontSize = 12;
    button.m_bHasBorder = 1;
    KVNPDFField field;
    ASSERT_EQ(api.KVNPDFButtonCreate(opened, &button, &field), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDFPageInsertButton(page, field, &middle), KVN_SUCCESS);
    auto information = Prepared<KVNPDFFieldData>();
    EXPECT_EQ(api.KVNPDFFieldGetInformation(field, &information), KVN_SUCCESS);
    // The field reports the rectangle as it was given, in the reader's coordinates, however the
    // sheet is turned or shifted.
    EXPECT_EQ(information.m_sRect.m_iLeft, 80);
    EXPECT_EQ(information.m_sRect.m_iTop, 90);
    auto media_data = Prepared<KVNPDFRichMediaAnnotData>();
    media_data.m_pPosterImage = image;
    KVNPDFRichMediaAnnot video;
    ASSERT_EQ(api.KVNPDFRichMediaAnnotCreateFromFile(opened, &media_data, path.c_str(), &video), KVN_SUCCESS);
    const KVNPDFRectData right{sizeof right, 150, 20, 190, 90};
    EXPECT_EQ(api.KVNPDFPageInsertRichMediaAnnot(page, video, &right), KVN_SUCCESS);
    auto table_data = Prepared<KVNPDFTableData>();
    // 100% must mean the 200 the reader sees; on a sheet turned by 90 the media box is only 100
    // wide.
    table_data.m_pcHtmlTable = "<table width='100%'><tr><td>a table as wide as the page</td></tr></table>";
    table_data.m_pcHtmlStyle = "td { border: 1px solid black }";
    KVNPDFTable table;
    ASSERT_EQ(api.KVNPDFTableCreate(opened, &table_data, &table), KVN_SUCCESS);
    EXPECT_EQ(api.KVNPDFPageInsertTable(page, table, 10, 50), KVN_SUCCESS);

    ASSERT_EQ(api.KVNPDFDocumentSave(opened, path.c_str()), KVN_SUCCESS);
    api.KVNPDFDocumentClose(opened);
    const std::string picture = TemporaryPath(".ppm");
    // At 72 dots per inch a point is one pixel, so each sheet should give 200 by 100 pixels.
    ASSERT_EQ(api.KVNConvertPDFToImage(path.c_str(), 0, 72, kKVNPDFPicturePpm, picture.c_str(), nullptr), KVN_SUCCESS);
    const std::string pixels = *ReadFile(picture);
    if (upright.empty()) upright = pixels;
    // This has to stop the test, because the loop below uses one index for both strings.
    ASSERT_EQ(pixels.size(), upright.size());
    size_t others = 0;
    // The casts keep bytes above 127 from turning negative where char is signed. At three bytes a
    // pixel the picture has about 60,000 bytes, so fewer than about 120 may differ strongly, which
    // leaves room for uneven edges.
    for (size_t i = 0; i < pixels.size(); ++i) others += std::abs(uint8_t(pixels[i]) - uint8_t(upright[i])) > 128;
    EXPECT_LT(others, pixels.size() / 500) << "turned by " << turn;
  }
}

}  // namespace
}  // namespace kvn::test
