/*
 * Checks the global tables of colours, materials, styles, patterns, pictures and textures, whose
 * entries are addressed by index. An Insert function stores a structure and yields its index, and
 * the matching Get fills a structure from that index. The tests cover how values change on the
 * way, such as clamping and rounding to single precision, and which code answers an index that is
 * none, past the end or of another kind. Limits are taken from the sizes that Counts reads at that
 * moment, so the tests do not depend on how many entries exist already.
 */
#include <cstring>

#include "round_trip.h"

namespace kvn::test {

namespace {

// The index for none in the tables below, except for styles: there 65535 means none and this value
// is an invalid index.
constexpr uint32_t kNone = 0xffffffff;

class Tables : public HostTest {
 protected:
  // A snapshot of all table sizes. It does not follow later insertions, so it has to be taken
  // again to see them.
  static KVNGlobalData Counts() {
    KVNEntityHandle global;
    api.KVNGlobalGetPointer(&global);
    auto counts = Prepared<KVNGlobalData>();
    EXPECT_EQ(api.KVNGlobalGet(global, &counts), KVN_SUCCESS);
    return counts;
  }
  static uint32_t Color(double red, double green, double blue) {
    auto color = Prepared<KVNGraphRgbColorData>();
    color.m_dRed = red, color.m_dGreen = green, color.m_dBlue = blue;
    // Starting at none keeps the return value defined even if the insertion fails without writing
    // an index.
    uint32_t index = kNone;
    EXPECT_EQ(api.KVNGlobalInsertGraphRgbColor(&color, &index), KVN_SUCCESS);
    return index;
  }
  // Inserts a material as Prepared leaves it; the callers need its index, not its values.
  static uint32_t Material() {
    auto material = Prepared<KVNGraphMaterialData>();
    uint32_t index = kNone;
    EXPECT_EQ(api.KVNGlobalInsertGraphMaterial(&material, &index), KVN_SUCCESS);
    return index;
  }
};

TEST_F(Tables, ColorsAreClampedAndStoredOnce) {
  // Components are limited to the range 0 to 1 before they are stored, so this becomes (1, 0.25,
  // 0).
  const uint32_t index = Color(1.5, 0.25, -1);
  const uint32_t count = Counts().m_uiColorsSize;
  // Colour indexes go in steps of three, one for each component. With four colours the valid ones
  // are 0, 3, 6 and 9, and 12 is the first past the end.
  EXPECT_EQ(index % 3, 0u);
  // The same colour in its clamped form must find the existing entry: same index, and a table that
  // has not grown.
  EXPECT_EQ(Color(1, 0.25, 0), index);
  EXPECT_EQ(Counts().m_uiColorsSize, count);
  auto color = Prepared<KVNGraphRgbColorData>();
  ASSERT_EQ(api.KVNGlobalGetGraphRgbColorData(index, &color), KVN_SUCCESS);
  EXPECT_EQ(color.m_dRed, 1);
  EXPECT_EQ(color.m_dGreen, 0.25);
  EXPECT_EQ(color.m_dBlue, 0);
  // An index inside the table that does not start a colour is as wrong as one behind its end.
  EXPECT_EQ(api.KVNGlobalGetGraphRgbColorData(index + 1, &color), KVN_INVALID_COLOR_INDEX);
  EXPECT_EQ(api.KVNGlobalGetGraphRgbColorData(count * 3, &color), KVN_INVALID_COLOR_INDEX);
  // None has its own code, so a host can tell a missing colour from a broken index.
  EXPECT_EQ(api.KVNGlobalGetGraphRgbColorData(kNone, &color), KVN_DEFAULT_COLOR);
}

TEST_F(Tables, ValuesForNoneAndBadIndexesHaveTheirCodes) {
  auto style = Prepared<KVNGraphStyleData>();
  auto material = Prepared<KVNGraphMaterialData>();
  auto line = Prepared<KVNGraphLinePatternData>();
  auto picture = Prepared<KVNGraphPictureData>();
  auto dots = Prepared<KVNGraphDottingPatternData>();
  auto texture = Prepared<KVNGraphTextureDefinitionData>();
  auto application = Prepared<KVNGraphTextureApplicationData>();
  // A mark that would be overwritten if the Get for no style touched the structure.
  style.m_dWidth = 7;
  KVNEntityHandle entity;
  EXPECT_EQ(api.KVNGlobalGetGraphStyleData(65535, &style), KVN_SUCCESS);
  EXPECT_EQ(style.m_dWidth, 7) << "no style: the structure stays as it was";
  // Style indexes have their own value for none, so the one of the other tables is out of range
  // here.
  EXPECT_EQ(api.KVNGlobalGetGraphStyleData(kNone, &style), KVN_INVALID_STYLE_INDEX);
  EXPECT_EQ(api.KVNGlobalGetGraphStyleFromIndex(65535, &entity), KVN_DEFAULT_STYLE);
  EXPECT_EQ(api.KVNGlobalGetGraphMaterialFromIndex(kNone, &entity), KVN_DEFAULT_MATERIAL);
  EXPECT_EQ(api.KVNGlobalGetGraphPictureFromIndex(kNone, &entity), KVN_DEFAULT_PICTURE);

  // Nothing is inserted between this snapshot and the calls below, so each size is the first index
  // past the end of its table.
  const KVNGlobalData counts = Counts();
  EXPECT_EQ(api.KVNGlobalGetGraphStyleData(counts.m_uiStylesSize, &style), KVN_INVALID_STYLE_INDEX);
  EXPECT_EQ(api.KVNGlobalGetGraphMaterialData(counts.m_uiMaterialsSize, &material), KVN_INVALID_MATERIAL_INDEX);
  EXPECT_EQ(api.KVNGlobalGetGraphLinePatternData(counts.m_uiLinePatternsSize, &line), KVN_INVALID_LINEPATTERN_INDEX);
  EXPECT_EQ(api.KVNGlobalGetGraphPictureData(counts.m_uiPicturesSize, &picture), KVN_INVALID_PICTURE_INDEX);
  // Patterns of different kinds share the table of fill patterns, which is why its size is the
  // limit for dots.
  EXPECT_EQ(api.KVNGlobalGetGraphDottingPatternData(counts.m_uiFillPatternsSize, &dots), KVN_INVALID_PATTERN_INDEX);
  EXPECT_EQ(api.KVNGlobalGetGraphTextureDefinitionData(counts.m_uiTextureDefinitionsSize, &texture),
            KVN_INVALID_TEXTURE_DEFINITION_INDEX);
  // Texture applications are entries of the material table, so the limit comes from there while
  // the code is their own.
  EXPECT_EQ(api.KVNGlobalGetGraphTextureApplicationData(counts.m_uiMaterialsSize, &application),
            KVN_INVALID_TEXTURE_APPLICATION_INDEX);
}

TEST_F(Tables, LinePatternsComeBackInSinglePrecision) {
  double lengths[] = {0.1, 0.2};
  auto given = Prepared<KVNGraphLinePatternData>(), received = given;
  given.m_uiNumberOfLengths = 2;
  given.m_pdLengths = lengths;
  given.m_dPhase = 0.5;
  given.m_bRealLength = 1;
  uint32_t index;
  ASSERT_EQ(api.KVNGlobalInsertGraphLinePattern(&given, &index), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGlobalGetGraphLinePatternData(index, &received), KVN_SUCCESS);
  ASSERT_EQ(received.m_uiNumberOfLengths, 2u);
  // The lengths are stored as floats. 0.2 becomes about 0.200000003 and stays so when widened
  // again, hence the comparison with 0.2f instead of 0.2.
  EXPECT_EQ(received.m_pdLengths[1], static_cast<double>(0.2f));
  EXPECT_EQ(received.m_dPhase, 0.5);
  EXPECT_EQ(received.m_bRealLength, 1);
  // Reading none succeeds and empties the structure, so the array of lengths must not be used
  // after it.
  EXPECT_EQ(api.KVNGlobalGetGraphLinePatternData(kNone, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_pdLengths, nullptr);
  // The count still says 2, and a count without an array is refused.
  given.m_pdLengths = nullptr;
  EXPECT_EQ(api.KVNGlobalInsertGraphLinePattern(&given, &index), KVN_INVALID_DATA);
}

TEST_F(Tables, HatchingComesBackWithItsLines) {
  auto lines = Prepared<KVNGraphHatchingPatternLineData>();
  lines.m_sStart.m_dX = 1, lines.m_sDirection.m_dY = 2, lines.m_dOffset = 0.1, lines.m_uiStyleIndex = 4;
  KVNGraphHatchingPatternLineData both[] = {lines, lines};
  // The two lines differ in their offset alone, which shows that the array keeps its order and
  // that no line is repeated.
  both[1].m_dOffset = 3;
  auto given = Prepared<KVNGraphHatchingPatternData>(), received = given;
  given.m_uiSize = 2;
  given.m_psHatchLines = both;
  given.m_uiNextPatternIndex = kNone;
  uint32_t index;
  ASSERT_EQ(api.KVNGlobalInsertGraphHatchingPattern(&given, &index), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGlobalGetGraphHatchingPatternData(index, &received), KVN_SUCCESS);
  ASSERT_EQ(received.m_uiSize, 2u);
  // Each line of the returned array carries its own structure size, set by the library and not by
  // the host.
  EXPECT_EQ(received.m_psHatchLines[0].m_usDataSize, sizeof lines);
  EXPECT_EQ(received.m_psHatchLines[0].m_sDirection.m_dY, 2);
  // 0.1 has no exact float and comes back rounded, while the 3 of the second line is exact and
  // compares directly.
  EXPECT_EQ(received.m_psHatchLines[0].m_dOffset, static_cast<double>(0.1f));
  EXPECT_EQ(received.m_psHatchLines[1].m_dOffset, 3);
  EXPECT_EQ(received.m_psHatchLines[1].m_uiStyleIndex, 4u);
  EXPECT_EQ(received.m_uiNextPatternIndex, kNone);

  KVNEntityType type;
  ASSERT_EQ(api.KVNGlobalGetFillPatternType(index, &type), KVN_SUCCESS);
  EXPECT_EQ(type, kKVNTypeGraphHatchingPattern);
  auto dots = Prepared<KVNGraphDottingPatternData>();
  // The index is valid but the entry is of another kind, and that has a different code from an
  // index past the end.
  EXPECT_EQ(api.KVNGlobalGetGraphDottingPatternData(index, &dots), KVN_BASEWITHGRAPHICS_BAD_ENTITY_TYPE);
  EXPECT_EQ(api.KVNGlobalGetGraphHatchingPatternData(kNone, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_psHatchLines, nullptr);
}

TEST_F(Tables, ADrawingFillsAnArea) {
  auto given = Prepared<KVNGraphVPicturePatternData>(), received = given;
  auto tessellation = Prepared<KVNTessMarkupData>();
  uint32_t index;
  // The drawing is the one thing this pattern cannot do without, so it is refused while the handle
  // is still null.
  EXPECT_EQ(api.KVNGlobalInsertGraphVPicturePattern(&given, &index), KVN_INVALID_ENTITY_NULL);
  ASSERT_EQ(api.KVNTessMarkupCreate(&tessellation, &given.m_pMarkupTess), KVN_SUCCESS);
  given.m_uiNextPatternIndex = 3;
  ASSERT_EQ(api.KVNGlobalInsertGraphVPicturePattern(&given, &index), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGlobalGetGraphVPicturePatternData(index, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_pMarkupTess, given.m_pMarkupTess);
  EXPECT_EQ(received.m_uiNextPatternIndex, 3u);
}

TEST_F(Tables, PicturesKeepTheirBytesAndConvert) {
  // Two pixels of three bytes each, red and then green: 2 * 1 * 3 gives the six bytes of the
  // array.
  uint8_t pixels[] = {255, 0, 0, 0, 255, 0};
  auto raw = Prepared<KVNGraphPictureData>(), png = raw, received = raw;
  raw.m_eFormat = kKVNPictureRaw1;
  raw.m_uiSize = sizeof pixels;
  raw.m_pucBinaryData = pixels;
  raw.m_uiPixelWidth = 2, raw.m_uiPixelHeight = 1;
  png.m_eFormat = kKVNPicturePng;
  ASSERT_EQ(api.KVNGlobalConvertPictureData(&raw, &png), KVN_SUCCESS);
  // A PNG file opens with a signature of eight bytes, so anything useful is longer. The escape in
  // the next check ends before the P, which is no hexadecimal digit.
  ASSERT_GT(png.m_uiSize, 8u);
  EXPECT_EQ(std::memcmp(png.m_pucBinaryData, "\x89PNG", 4), 0);
  EXPECT_EQ(png.m_uiPixelWidth, 2u);

  uint32_t index;
  // The converted bytes are inserted as they are and must come back unchanged, in the same format
  // and length.
  ASSERT_EQ(api.KVNGlobalInsertGraphPicture(&png, &index), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGlobalGetGraphPictureData(index, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_eFormat, kKVNPicturePng);
  ASSERT_EQ(received.m_uiSize, png.m_uiSize);
  EXPECT_EQ(std::memcmp(received.m_pucBinaryData, png.m_pucBinaryData, png.m_uiSize), 0);
  EXPECT_EQ(api.KVNGlobalGetGraphPictureData(kNone, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_pucBinaryData, nullptr);
  // Converting null empties the target. It comes after the comparison above because that still
  // reads the converted bytes.
  EXPECT_EQ(api.KVNGlobalConvertPictureData(nullptr, &png), KVN_SUCCESS);
  EXPECT_EQ(png.m_pucBinaryData, nullptr);

  // The six bytes stay while the size now asks for 2 * 1000 * 3 = 6000, so the length must be
  // checked against the dimensions before anything is read.
  raw.m_uiPixelHeight = 1000;
  EXPECT_EQ(api.KVNGlobalInsertGraphPicture(&raw, &index), KVN_ERROR) << "bytes for 2 of 2000 pixels";
}

TEST_F(Tables, TexturesStandInTheMaterialTable) {
  auto transformation = Prepared<KVNGraphTextureTransformationData>();
  KVNEntityHandle placed;
  EXPECT_EQ(api.KVNGraphTextureTransformationCreate(&transformation, &placed), KVN_ERROR) << "no axes";
  // The diagonal of the 4 by 4 matrix gives unit axes and scale, which makes it the identity.
  for (int i : {0, 5, 10, 15}) transformation.m_adMatrix[i] = 1;
  transformation.m_bIs2D = 1;
  // Elements 12 to 14 hold the shift. Element 14 would move a flat texture out of its plane and is
  // refused; the 5 in element 12 moves it along x and is accepted.
  transformation.m_adMatrix[14] = 1;
  EXPECT_EQ(api.KVNGraphTextureTransformationCreate(&transformation, &placed), KVN_ERROR) << "out of the plane";
  transformation.m_adMatrix[14] = 0;
  transformation.m_adMatrix[12] = 5;
  ASSERT_EQ(api.KVNGraphTextureTransformationCreate(&transformation, &placed), KVN_SUCCESS);

  double intensities[] = {0.5, 0.75};
  auto definition = Prepared<KVNGraphTextureDefinitionData>(), received = definition;
  definition.m_uiPictureIndex = 3;
  definition.m_uiMappingAttributes = 5;
  definition.m_uiAttributeIntensitiesSize = 2;
  definition.m_pdAttributeIntensities = intensities;
  definition.m_dBlendBlue = 0.25;
  definition.m_eWrappingModeT = 2;
  definition.m_pTextureTransformation = placed;
  uint32_t definition_index;
  ASSERT_EQ(api.KVNGlobalInsertGraphTextureDefinition(&definition, &definition_index), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGlobalGetGraphTextureDefinitionData(definition_index, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_uiMappingAttributes, 5u);
  ASSERT_EQ(received.m_uiAttributeIntensitiesSize, 2u);
  EXPECT_EQ(received.m_pdAttributeIntensities[1], 0.75);
  EXPECT_EQ(received.m_dBlendBlue, 0.25);
  EXPECT_EQ(received.m_eWrappingModeT, 2u);
  auto placement = Prepared<KVNGraphTextureTransformationData>();
  ASSERT_EQ(api.KVNGraphTextureTransformationGet(received.m_pTextureTransformation, &placement), KVN_SUCCESS);
  EXPECT_EQ(placement.m_adMatrix[12], 5);
  EXPECT_EQ(api.KVNGlobalGetGraphTextureDefinitionData(kNone, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_pdAttributeIntensities, nullptr);

  const uint32_t material = Material();
  auto application = Prepared<KVNGraphTextureApplicationData>(), read = application;
  application.m_uiMaterialIndex = material;
  application.m_uiTextureDefinitionIndex = definition_index;
  application.m_bHasVector2d = 1;
  application.m_sVector2d.m_dX = 4;
  // The chain of textures may lead only to another texture application. A plain material stands in
  // the same table but does not qualify; none ends the chain.
  application.m_uiNextTextureIndex = material;
  uint32_t index;
  EXPECT_EQ(api.KVNGlobalInsertGraphTextureApplication(&application, &index), KVN_INVALID_TEXTURE_APPLICATION_INDEX);
  application.m_uiNextTextureIndex = kNone;
  ASSERT_EQ(api.KVNGlobalInsertGraphTextureApplication(&application, &index), KVN_SUCCESS);
  ASSERT_EQ(api.KVNGlobalGetGraphTextureApplicationData(index, &read), KVN_SUCCESS);
  EXPECT_EQ(read.m_uiMaterialIndex, material);
  EXPECT_EQ(read.m_sVector2d.m_dX, 4);
  EXPECT_EQ(read.m_uiNextTextureIndex, kNone);

  // Starts at a value that is neither yes nor no, so the 1 must have been written by the call.
  uint8_t is_texture = 2;
  EXPECT_EQ(api.KVNGlobalIsMaterialTexture(index, &is_texture), KVN_SUCCESS);
  EXPECT_EQ(is_texture, 1);
  void* entry;
  EXPECT_EQ(api.KVNMiscPointerFromIndexGet(index, kKVNTypeGraphTextureApplication, &entry), KVN_SUCCESS);
  // The index exists, but the type asked for does not match the entry. The call fails and also
  // clears the pointer left from the call before.
  EXPECT_EQ(api.KVNMiscPointerFromIndexGet(material, kKVNTypeGraphTextureApplication, &entry), KVN_ERROR);
  EXPECT_EQ(entry, nullptr);
}

TEST_F(Tables, EntriesAreEntitiesWithNames) {
  KVNEntityHandle material;
  // Unlike colours, equal materials are not merged: a name set on one entry must not appear on
  // another.
  EXPECT_NE(Material(), Material()) << "equal ones may get different names";
  ASSERT_EQ(api.KVNGlobalGetGraphMaterialFromIndex(Material(), &material), KVN_SUCCESS);
  KVNEntityType type;
  ASSERT_EQ(api.KVNEntityGetType(material, &type), KVN_SUCCESS);
  EXPECT_EQ(type, kKVNTypeGraphMaterial);
  EXPECT_EQ(api.KVNMiscRootBaseSetName(material, "steel"), KVN_SUCCESS);
}

}  // namespace
}  // namespace kvn::test
