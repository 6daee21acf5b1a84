/*
 * Takes pictures through Convert and Decode and compares the RGBA bytes that come out. Decode
 * brings a picture to four bytes a pixel, Convert goes to another format, and both give an empty
 * result when they cannot. The last test checks what a graphics table keeps of its pictures after
 * converting them.
 */
#include "kernel/pictures/picture.h"

#include <gmock/gmock.h>

#include "kernel/graphics/tables.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

// One transparent, one half transparent and one opaque pixel; the first has a colour although it
// cannot be seen, and PNG must keep even that.
const PictureValues kRawRgba{PictureFormat::RawRgba, {10, 20, 30, 0, 200, 100, 0, 128, 1, 2, 3, 255}, 3, 1};

TEST(Picture, PngKeepsEveryPixel) {
  const auto png = Convert(kRawRgba, PictureFormat::Png);
  ASSERT_TRUE(png);
  EXPECT_EQ(png->width, 3u);
  const auto pixels = Decode({PictureFormat::Png, png->bytes});
  ASSERT_TRUE(pixels);
  EXPECT_EQ(pixels->height, 1u);
  EXPECT_EQ(pixels->rgba, kRawRgba.bytes);
}

TEST(Picture, PngWithSixteenBitsIsAsBrightAsWithEight) {
  constexpr char kGrey[] =  // one pixel of 0x7575
      "\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\x01\0\0\0\x01\x10\0\0\0\0\x6a\xee\x47\x16\0\0\0\x0bIDAT\x78\x9c\x63\x28\x2d"
      "\x05"
      "\0\x01\x62\0\xeb\x86\xb2\xab\x25\0\0\0\0IEND\xae\x42\x60\x82";
  const auto pixels = Decode({PictureFormat::Png, {std::begin(kGrey), std::end(kGrey)}});
  ASSERT_TRUE(pixels);
  // 0x7575 is 117 * 257, so its eight-bit value is exactly 117.
  EXPECT_THAT(pixels->rgba, ElementsAre(117, 117, 117, 255));
}

TEST(Picture, FormatsWithoutTransparencyStandOnWhite) {
  const auto bmp = Convert(kRawRgba, PictureFormat::Bmp);
  ASSERT_TRUE(bmp);
  const auto pixels = Decode(*bmp);
  ASSERT_TRUE(pixels);
  const std::vector<uint8_t>& rgba = pixels->rgba;
  EXPECT_THAT(std::vector(rgba.begin(), rgba.begin() + 3), ElementsAre(255, 255, 255));
  // The white share 255 - 128 = 127 is added to the stored colour, up to 255: 200 + 127 stops at
  // 255, 100 becomes 227 and 0 becomes 127.
  EXPECT_THAT(std::vector(rgba.begin() + 4, rgba.begin() + 7), ElementsAre(255, 227, 127));
  EXPECT_THAT(std::vector(rgba.begin() + 8, rgba.begin() + 11), ElementsAre(1, 2, 3));
}

TEST(Picture, RawLayoutsAreUnderstood) {
  EXPECT_THAT(Decode({PictureFormat::RawRgb, {1, 2, 3}, 1, 1})->rgba, ElementsAre(1, 2, 3, 255));
  EXPECT_THAT(Decode({PictureFormat::RawGrey, {7}, 1, 1})->rgba, ElementsAre(7, 7, 7, 255));
  EXPECT_THAT(Decode({PictureFormat::RawGreyAlpha, {7, 9}, 1, 1})->rgba, ElementsAre(7, 7, 7, 9));
}

TEST(Picture, DamagedAndHugePicturesAreRefused) {
  EXPECT_FALSE(Decode({PictureFormat::Png, {1, 2, 3}}));
  EXPECT_FALSE(Decode({PictureFormat::Png, {}}));
  EXPECT_FALSE(Decode({PictureFormat::RawRgb, {1, 2, 3}, 2, 1})) << "bytes for one pixel only";
  EXPECT_FALSE(Decode({PictureFormat::RawRgb, {}, 0xffffffff, 0xffffffff}));
  EXPECT_FALSE(Convert(kRawRgba, PictureFormat::Gif));
  // A header that claims 65535 x 65535 pixels.
  std::vector<uint8_t> png = Convert(kRawRgba, PictureFormat::Png)->bytes;
  // Width and height start at bytes 16 and 20 with the high byte first, so these are their two low
  // bytes. Decoding would take 65535 * 65535 * 4 bytes, about 17 GB.
  for (size_t i : {18, 19, 22, 23}) png[i] = 0xff;
  EXPECT_FALSE(Decode({PictureFormat::Png, png}));
}

TEST(Picture, AfterALoadTheTableHoldsWhatEveryoneCanShow) {
  GraphicsTables tables;
  tables.AddPicture(kRawRgba);
  tables.AddPicture(*Convert(kRawRgba, PictureFormat::Bmp));
  tables.AddPicture({PictureFormat::Dds, {1, 2, 3}});
  for (uint32_t i = 0; i < 3; ++i) tables.ConvertPicture(i);
  EXPECT_EQ(tables.pictures.At(0)->values.format, PictureFormat::RawRgba);
  EXPECT_EQ(tables.pictures.At(1)->values.format, PictureFormat::Png);
  EXPECT_TRUE(Decode(tables.pictures.At(1)->values));
  // The unreadable entry loses its bytes but keeps its place in the table.
  EXPECT_TRUE(tables.pictures.At(2)->values.bytes.empty());
}

}  // namespace
}  // namespace kvn::kernel
