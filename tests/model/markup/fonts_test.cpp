/*
 * Checks font keys, the measuring and tessellating of texts, and the reading of rich text. The
 * font tests get a key from `KeyOf` and pass its address to the calls under test, so they depend
 * on the host finding that family. `FieldsOf` runs the rich text reader through its whole life:
 * init, one field at a time until a call does not succeed, then delete. It flattens each field
 * into one string, so a whole text can be compared as a list.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <sstream>

#include "host.h"

namespace kvn::test {
namespace {

class Fonts : public HostTest {
 protected:
  static KVNFontKeyData KeyOf(uint32_t size) {
    auto data = Prepared<KVNFontData>();
    // The array ends with this function while the key lives on, so the key has to work without it.
    char family[] = "DejaVu Sans";
    data.m_pcFamilyName = family;
    data.m_uiSize = size;
    data.m_eCharset = static_cast<uint32_t>(-1);
    data.m_cAttributes = 2;
    auto key = Prepared<KVNFontKeyData>();
    EXPECT_EQ(api.KVNGlobalFontKeyCreate(&data, &key), KVN_SUCCESS);
    return key;
  }
};

TEST_F(Fonts, KeysTellTheirFont) {
  const KVNFontKeyData key = KeyOf(12);
  auto data = Prepared<KVNFontData>();
  ASSERT_EQ(api.KVNGlobalFontKeyGet(&key, &data), KVN_SUCCESS);
  EXPECT_STREQ(data.m_pcFamilyName, "DejaVu Sans");
  // The attributes value 2 set in `KeyOf` has to lead to a bold font file.
  EXPECT_THAT(data.m_pcFontFilePath, testing::HasSubstr("Bold"));
  EXPECT_EQ(data.m_uiSize, 12u);
  EXPECT_EQ(data.m_eCharset, static_cast<uint32_t>(-1));
  // A null key resets the structure, which is then filled again for the unknown family.
  EXPECT_EQ(api.KVNGlobalFontKeyGet(nullptr, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pcFontFilePath, nullptr);

  char family[] = "No Such Family";
  data.m_pcFamilyName = family;
  auto refused = Prepared<KVNFontKeyData>();
  EXPECT_EQ(api.KVNGlobalFontKeyCreate(&data, &refused), KVN_MARKUP_CANNOT_CREATE_FONTKEY);
  // Spoils the key by hand: a negative family index must be refused by reading and by measuring
  // alike.
  refused.m_iFontFamilyIndex = -1;
  double width = 0, height = 0;
  EXPECT_EQ(api.KVNGlobalFontKeyGet(&refused, &data), KVN_MARKUP_INVALID_FONTKEY);
  EXPECT_EQ(api.KVNGlobalFontTextBoxGet(&refused, "a", &width, &height), KVN_MARKUP_INVALID_FONTKEY);
}

TEST_F(Fonts, TextsHaveTheSizeOfTheirFont) {
  const KVNFontKeyData small = KeyOf(2), large = KeyOf(200);
  double width = 0, height = 0, large_width = 0, large_height = 0, inverse = 0, scale = 0;
  ASSERT_EQ(api.KVNGlobalFontTextBoxGet(&small, "Wide", &width, &height), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGlobalFontTextBoxGet(&large, "Wide", &large_width, &large_height), KVN_SUCCESS);
  // About 0.73 per unit of size, here at size 2. Size 200 must give exactly 100 times as much,
  // within rounding, so measures scale linearly.
  EXPECT_NEAR(height, 1.46, 0.05);
  EXPECT_NEAR(large_width, 100 * width, 1e-9 * large_width);
  EXPECT_NEAR(large_height, 100 * height, 1e-9 * large_height);
  // Overwrites large_width, which from here on holds the width at size 2. The scale is the font
  // size, 2, and the inverse is 1 / 2 = 0.5.
  ASSERT_EQ(api.KVNGlobalFontTextBoxAndScaleGet(&small, "Wide", &large_width, &inverse, &scale), KVN_SUCCESS);
  EXPECT_EQ(large_width, width);
  EXPECT_EQ(inverse, 0.5);
  EXPECT_EQ(scale, 2);
}

TEST_F(Fonts, TextsBecomeTriangles) {
  const KVNFontKeyData key = KeyOf(10);
  KVNEntityHandle tessellation = nullptr;
  double tolerance = 0;
  // A ring: as high as wide, with nothing in its middle.
  ASSERT_EQ(api.KVNGlobalFontTextTessellationGet(&key, "\u25CB", &tessellation, &tolerance), KVN_SUCCESS);
  EXPECT_GT(tolerance, 0);
  auto data = Prepared<KVNTessBaseData>();
  ASSERT_EQ(api.KVNTessBaseGet(tessellation, &data), KVN_SUCCESS);
  // Three coordinates make a point, so this asks for more than 60 points, enough for a round
  // outline.
  ASSERT_GT(data.m_uiCoordSize, 9u * 20);
  // The limits start inside out, so the first point replaces all four.
  double left = 1e9, right = -1e9, bottom = 1e9, top = -1e9;
  for (uint32_t i = 0; i < data.m_uiCoordSize; i += 3) {
    left = std::min(left, data.m_pdCoords[i]), right = std::max(right, data.m_pdCoords[i]);
    bottom = std::min(bottom, data.m_pdCoords[i + 1]), top = std::max(top, data.m_pdCoords[i + 1]);
  }
  EXPECT_NEAR(right - left, top - bottom, 0.1);
  // Distances are taken from the middle of the bounding box. The outer radius is 0.5 of the width,
  // and a filled disc with a point near its middle would fall below 0.35.
  for (uint32_t i = 0; i < data.m_uiCoordSize; i += 3)
    EXPECT_GT(std::hypot(data.m_pdCoords[i] - (left + right) / 2, data.m_pdCoords[i + 1] - (bottom + top) / 2),
              0.35 * (right - left));
  api.KVNTessBaseGet(nullptr, &data);

  // A null key succeeds and sets the earlier tessellation handle to null.
  EXPECT_EQ(api.KVNGlobalFontTextTessellationGet(nullptr, "", &tessellation, &tolerance), KVN_SUCCESS);
  EXPECT_EQ(tessellation, nullptr);
}

// Fields as "text|font|size|attributes|symbol".
std::vector<std::string> FieldsOf(const char* rtf) {
  std::vector<std::string> fields;
  KVNEntityHandle reader = nullptr;
  // A reader that could not be made gives an empty list, and there is nothing to delete.
  if (api.KVNMkpRTFInit(rtf, &reader) != KVN_SUCCESS) return fields;
  auto data = Prepared<KVNMkpRTFFieldData>();
  while (api.KVNMkpRTFGetField(reader, &data) == KVN_SUCCESS) {
    std::ostringstream field;
    // The text goes into the stream before the reset below clears the structure. The flag is
    // widened to int because a byte would print as a character.
    field << data.m_pcText << '|' << data.m_pcFontName << '|' << data.m_fFormatValue << '|' << int{data.m_ucFormatFlag}
          << '|' << data.m_uiSymbolClass;
    fields.push_back(field.str());
    api.KVNMkpRTFGetField(nullptr, &data);
  }
  EXPECT_EQ(api.KVNMkpRTFDelete(reader), KVN_SUCCESS);
  // The handle is spent after the first delete, so a second one is refused by type.
  EXPECT_EQ(api.KVNMkpRTFDelete(reader), KVN_INVALID_ENTITY_TYPE);
  return fields;
}

TEST_F(Fonts, RichTextsAreReadFieldByField) {
  using testing::ElementsAre;
  // A change of format starts a new field. Sizes are in half points, so fs24 reads 12. The byte e9
  // is é in code page 1252, while cf becomes П under charset 204. The character 8960 gets a field
  // of its own with symbol 28, and the "?" after it is a fallback to be skipped.
  EXPECT_THAT(
      FieldsOf("{\\rtf1\\ansi\\ansicpg1252\\deff0{\\fonttbl{\\f0\\fnil\\fcharset0 Arial;}{\\f1 Some GDT;}"
               "{\\f2\\fcharset204 Serif;}}{\\*\\generator none;}\\pard\\b\\fs24 Bold \\'e9\\b0  plain\\f1 ab\\u8960?cd"
               "\\f2\\fs20\\'cf\\par}"),
      ElementsAre("Bold é|Arial|12|2|0", " plain|Arial|12|0|0", "ab|Some GDT|12|0|0", "⌀|Some GDT|12|0|28",
                  "cd|Some GDT|12|0|0", "П|Serif|10|0|0"));
  EXPECT_THAT(FieldsOf("no format"), ElementsAre("no format||0|0|0"));
  // Closing the group restores the format from before it, so 4 applies to "b" alone. The line
  // break becomes a newline at the start of the next text.
  EXPECT_THAT(FieldsOf("{\\rtf1 a{\\i b}\\line c"), ElementsAre("a||0|0|0", "b||0|4|0", "\nc||0|0|0"));
  // A header without text, or an escape cut off at the end of the input, must finish without any
  // field.
  for (const char* nothing : {"", "{\\rtf1 }", "{\\rtf1\\", "{\\rtf1\\'"})
    EXPECT_THAT(FieldsOf(nothing), ElementsAre());
}

}  // namespace
}  // namespace kvn::test
