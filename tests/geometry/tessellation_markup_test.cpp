/*
 * Draws markup through calls that take no handle and act on the drawing that the library keeps
 * open between KVNTessMkpInitialize and KVNTessMkpTerminate, then reads back the codes and points
 * it became. Such a drawing is a list of blocks: a header word with the kind and the number of
 * codes, a word for how many doubles the block uses, then the codes. The second test leaves out
 * the drawing calls and gives lists directly, to see which are refused.
 */
#include <string>
#include <vector>

#include "host.h"

namespace kvn::test {
namespace {

std::vector<uint32_t> CodesOf(const KVNTessMarkupData& data) {
  return {data.m_puiCodes, data.m_puiCodes + data.m_uiCodesSize};
}
constexpr uint32_t Header(uint32_t kind, uint32_t codes) {
  return kKVNMarkupCodeIsKind | kind << kKVNMarkupCodeKindShift | codes;
}

class TessellationMarkupTest : public HostTest {};

TEST_F(TessellationMarkupTest, DrawingsAreDrawn) {
  EXPECT_EQ(api.KVNTessMkpSetLabel("early"), KVN_TESSBASE_BAD_INIT);
  ASSERT_EQ(api.KVNTessMkpInitialize(), KVN_SUCCESS);
  // The byte b1 is a plus-minus sign in Latin-1 but not valid UTF-8 by itself; the label comes
  // back in UTF-8, as c2 b1.
  EXPECT_EQ(api.KVNTessMkpSetLabel("12 \xb1 0.1"), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessMkpSetColor(255, 0, 0), KVN_SUCCESS);
  for (int line = 0; line < 2; ++line) {
    api.KVNTessMkpBeginPolyLine();
    for (int x = 0; x < 3; ++x) EXPECT_EQ(api.KVNTessMkpAddPolyLinePoint(x, line, 0), KVN_SUCCESS);
    api.KVNTessMkpEndPolyLine();
  }
  const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 6, 7, 1};
  EXPECT_EQ(api.KVNTessMkpBeginMatrixMode(matrix), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessMkpAddTriangle(0, 0, 0, 1, 0, 0, 0, 1, 0), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessMkpEndMatrixMode(), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessMkpSetFont("no such family", 0, 12, 0), KVN_MARKUP_CANNOT_CREATE_FONTKEY);
  EXPECT_EQ(api.KVNTessMkpSetFont("DejaVu Sans", 0, 12, 2), KVN_SUCCESS);
  // A null text still makes a block and takes a place in the list of texts, as an empty one.
  EXPECT_EQ(api.KVNTessMkpSetText(nullptr, 4, 2), KVN_SUCCESS);
  KVNEntityHandle markup = nullptr;
  ASSERT_EQ(api.KVNTessMkpTerminate(&markup), KVN_SUCCESS);
  EXPECT_EQ(api.KVNTessMkpTerminate(&markup), KVN_TESSBASE_BAD_INIT);

  auto data = Prepared<KVNTessMarkupData>();
  ASSERT_EQ(api.KVNTessMarkupGet(markup, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcLabel, "12 \xc2\xb1 0.1");
  ASSERT_EQ(data.m_uiTextsSize, 1u);
  EXPECT_STREQ(data.m_ppcTexts[0], "");
  const auto codes = CodesOf(data);
  ASSERT_EQ(codes.size(), 20u);
  EXPECT_EQ(codes[2] % 3, 0u);
  const uint32_t font = codes[15];
  // The colour's place and the two font codes are chosen by the library, so the list takes them
  // from the result. The words 0, 9 are a polyline of 3 points, and the matrix block counts the 2
  // words of the triangles within it.
  EXPECT_EQ(codes, (std::vector<uint32_t>{Header(kKVNMarkupCodeColor, 1),
                                          0,
                                          codes[2],  //
                                          0,
                                          9,
                                          0,
                                          9,  //
                                          kKVNMarkupCodeIsMatrix | 2,
                                          16,  //
                                          Header(kKVNMarkupCodeTriangles, 0),
                                          9,  //
                                          kKVNMarkupCodeIsMatrix,
                                          0,  //
                                          Header(kKVNMarkupCodeFont, 2),
                                          0,
                                          font,
                                          codes[16],  //
                                          Header(kKVNMarkupCodeText, 1),
                                          2,
                                          0}));
  EXPECT_EQ(codes[16] & 0xff, 2u) << "bold";
  auto points = Prepared<KVNTessBaseData>();
  api.KVNTessBaseGet(markup, &points);
  // Two polylines of 3 points, the matrix, one triangle, and two numbers for the text.
  EXPECT_EQ(points.m_uiCoordSize, 18u + 16 + 9 + 2);
  api.KVNTessBaseGet(nullptr, &points);

  KVNEntityHandle copy;
  ASSERT_EQ(api.KVNTessMarkupCreate(&data, &copy), KVN_SUCCESS);
  auto again = Prepared<KVNTessMarkupData>();
  api.KVNTessMarkupGet(copy, &again);
  EXPECT_EQ(CodesOf(again), codes);
  api.KVNTessMarkupGet(nullptr, &again);
  api.KVNTessMarkupGet(nullptr, &data);
}

TEST_F(TessellationMarkupTest, WrongDrawingsAreRefused) {
  struct Case {
    std::vector<uint32_t> codes;
    int32_t code;
  };
  // One text is given, so text 0 is found and text 1 is not. A font needs two codes and a known
  // key; the colour claims 9 codes where one follows.
  const Case cases[] = {
      {{Header(kKVNMarkupCodeFont, 2), 0, 999, 0}, KVN_TESSMARKUP_HAS_INVALID_FONTKEY},
      {{Header(kKVNMarkupCodeFont, 1), 0, 0}, KVN_TESSMARKUP_HAS_INVALID_FONTKEY},
      {{Header(kKVNMarkupCodeText, 1), 2, 1}, KVN_TESSMARKUP_HAS_INVALID_TEXT_INDEX},
      {{Header(kKVNMarkupCodeText, 1), 2, 0}, KVN_SUCCESS},
      {{Header(kKVNMarkupCodeColor, 9), 0, 0}, KVN_INVALID_DATA},
      // A block's count is that of the codes within it.
      {{Header(kKVNMarkupCodeFrame, 900), 3, Header(kKVNMarkupCodeText, 1), 2, 1},
       KVN_TESSMARKUP_HAS_INVALID_TEXT_INDEX},
      {{kKVNMarkupCodeIsMatrix | 900, 16, 0, 6, kKVNMarkupCodeIsMatrix, 0}, KVN_SUCCESS},
  };
  char text[] = "text", *texts[] = {text};
  for (const Case& row : cases) {
    // The data takes a pointer to codes that are not const, so each row is copied out of the
    // constant table.
    auto codes = row.codes;
    auto data = Prepared<KVNTessMarkupData>();
    data.m_uiCodesSize = static_cast<uint32_t>(codes.size()), data.m_puiCodes = codes.data();
    data.m_uiTextsSize = 1, data.m_ppcTexts = texts;
    KVNEntityHandle markup;
    EXPECT_EQ(api.KVNTessMarkupCreate(&data, &markup), row.code) << "case " << &row - cases;
  }
}

}  // namespace
}  // namespace kvn::test
