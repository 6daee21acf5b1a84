/*
 * Builds small metafiles in memory, plays them and looks at the resulting pixels. The builder
 * chains records behind a fixed header, and ColorsAt reduces a picture to one letter per sampled
 * place, so an expected string reads like a tiny image. Unless a test sets up a mapping, drawing
 * units run from 0 to 100 and equal hundredths of the picture. The last test plays damaged files,
 * which must still give a result as long as their header is intact.
 */
#include "kernel/pictures/emf/player.h"

#include <gmock/gmock.h>

#include <cstring>
#include <random>

namespace kvn::kernel {
namespace {

using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

// A file of drawing commands, 100 x 100 pixels on a device of 10 pixels a millimetre.
class Emf {
 public:
  // The picture's size is in hundredths of a millimetre: 1000 is 10 mm, which 1000 device pixels
  // on 100 mm turn into 100 pixels. The 20 values and the record head take 88 bytes, a size the
  // last test relies on.
  Emf() {
    const std::vector<int32_t> header{0, 0, 99,         99, 0, 0, 1000, 1000, 0x464D4520, 0x10000,
                                      0, 0, 0x00100000, 0,  0, 0, 1000, 1000, 100,        100};
    Add(1, header);
  }
  template <class T>
  Emf& Add(uint32_t kind, const std::vector<T>& values) {
    const std::vector<uint32_t> head{kind, static_cast<uint32_t>(8 + values.size() * sizeof(T))};
    Append(head);
    Append(values);
    return *this;
  }
  Emf& Add(uint32_t kind) { return Add(kind, std::vector<int32_t>()); }
  // A brush of this colour and no pen.
  Emf& Use(int32_t color) {
    return Add(39, std::vector{1, 0, color, 0}).Add(37, std::vector{1}).Add(37, std::vector{int32_t(0x80000008)});
  }
  Emf& Box(int32_t left, int32_t top, int32_t right, int32_t bottom) {
    return Add(3, std::vector{0, 0, 0, 0, 4, left, top, right, top, right, bottom, left, bottom});
  }
  const Bytes& bytes() const { return bytes_; }

 private:
  template <class T>
  void Append(const std::vector<T>& values) {
    const auto* const begin = reinterpret_cast<const uint8_t*>(values.data());
    bytes_.insert(bytes_.end(), begin, begin + values.size() * sizeof(T));
  }
  Bytes bytes_;
};

constexpr int32_t kRed = 0x0000FF, kGreen = 0x00FF00, kBlue = 0xFF0000;

// Letters for the colours at places given in hundredths of the picture's size.
std::string ColorsAt(const Emf& emf, const std::vector<std::pair<double, double>>& places) {
  const auto pixels = Decode({PictureFormat::Emf, emf.bytes(), 0, 0});
  if (!pixels) return "none";
  std::string colors;
  for (const auto& [x, y] : places) {
    // 40 of 100 on 118 pixels is 47.2, so column 47. Places must stay below 100, which would be
    // one past the last pixel.
    const size_t column = static_cast<size_t>(x / 100 * pixels->width),
                 row = static_cast<size_t>(y / 100 * pixels->height);
    const uint8_t* const pixel = &pixels->rgba[4 * (row * pixels->width + column)];
    const uint32_t color = pixel[0] | pixel[1] << 8 | pixel[2] << 16;
    // Opacity is tested first, so colour letters appear only for opaque pixels. A '~' is a partly
    // transparent pixel, such as a smoothed edge, so places should keep clear of outlines.
    colors += pixel[3] == 0       ? '.'
              : pixel[3] != 255   ? '~'
              : color == kRed     ? 'r'
              : color == kGreen   ? 'g'
              : color == kBlue    ? 'b'
              : color == 0        ? 'k'
              : color == 0xFFFFFF ? 'w'
                                  : '?';
  }
  return colors;
}

TEST(Emf, IsDrawnAsFinelyAsPrint) {
  // The box covers only half the picture, so the size must come from the header: 10 / 25.4 * 300 =
  // 118.1.
  const auto pixels = PlayEmf(Emf().Use(kRed).Box(0, 0, 50, 100).bytes());
  ASSERT_TRUE(pixels);
  EXPECT_EQ(pixels->width, 118u) << "10 mm at 300 dots an inch";
  EXPECT_EQ(pixels->height, 118u);
}

// In the second picture y runs upwards and 1000 units span the height, so the box from 0 to 200
// fills the rows from 80 to 100. In the last one Use writes both brushes to slot 1: the restored
// state must bring back the red brush although its slot now holds the green one, and undo the
// shift by 50.
TEST(Emf, ShapesStandWhereTheMappingPutsThem) {
  const auto transform = [](float a, float b, float c, float d, float x, float y) {
    return std::vector{a, b, c, d, x, y};
  };
  EXPECT_EQ(ColorsAt(Emf().Use(kRed).Box(20, 20, 60, 60), {{10, 10}, {40, 40}, {59, 21}, {61, 40}}), ".rr.");
  // A window of 1000 units upwards.
  EXPECT_EQ(ColorsAt(Emf()
                         .Add(17, std::vector{8})
                         .Add(9, std::vector{1000, -1000})
                         .Add(10, std::vector{0, 1000})
                         .Add(11, std::vector{100, 100})
                         .Use(kGreen)
                         .Box(0, 0, 500, 200),
                     {{25, 90}, {25, 70}, {75, 90}}),
            "g..");
  // A quarter turn: x becomes 100 - y and y becomes x, so the box ends up at x 80 to 100 and y 0
  // to 50.
  EXPECT_EQ(ColorsAt(Emf().Add(35, transform(0, 1, -1, 0, 100, 0)).Use(kBlue).Box(0, 0, 50, 20), {{90, 25}, {25, 10}}),
            "b.");
  // Saved states come back, the colour with them.
  EXPECT_EQ(ColorsAt(Emf()
                         .Use(kRed)
                         .Add(33)
                         .Add(35, transform(1, 0, 0, 1, 50, 0))
                         .Use(kGreen)
                         .Add(34, std::vector{-1})
                         .Box(0, 0, 40, 40),
                     {{20, 20}, {70, 20}}),
            "r.");
}

TEST(Emf, PathsHaveHolesAndClip) {
  const auto path = [] {
    Emf emf;
    // Between records 59 and 60 the boxes only build a path. Both run round the same way, so the
    // inner one is a hole only if crossings are counted by turns; counting windings would fill it.
    emf.Use(kRed).Add(59).Box(10, 10, 90, 90).Box(30, 30, 70, 70).Add(60);
    return emf;
  };
  EXPECT_EQ(ColorsAt(path().Add(62, std::vector{0, 0, 0, 0}), {{20, 20}, {50, 50}}), "r.") << "filled by turns";
  // Clips to the ring and then fills the upper half, which leaves only the second place: the
  // others are outside, in the hole and below the new box.
  EXPECT_EQ(ColorsAt(path().Add(67, std::vector{5}).Box(0, 0, 100, 50), {{5, 20}, {20, 20}, {50, 40}, {20, 60}}),
            ".r..");
  // Narrows the clip to 20..60 and then takes 20..40 out of it, so 30 stays empty and 50 is drawn.
  EXPECT_EQ(ColorsAt(Emf()
                         .Use(kBlue)
                         .Add(30, std::vector{20, 20, 60, 60})
                         .Add(29, std::vector{20, 20, 40, 40})
                         .Box(0, 0, 100, 100),
                     {{10, 10}, {30, 30}, {50, 50}, {70, 70}}),
            "..b.");
}

TEST(Emf, LinesHaveWidthAndDashes) {
  const auto with_pen = [](int32_t style, int32_t width) {
    Emf emf;
    emf.Add(38, std::vector{1, style, width, 0, 0}).Add(37, std::vector{1});
    return emf.Add(27, std::vector{0, 50}).Add(54, std::vector{100, 50});
  };
  EXPECT_EQ(ColorsAt(with_pen(0, 10), {{50, 44}, {50, 47}, {50, 53}, {50, 57}}), ".kk.");
  // Dashes cover 0 to 30 and 40 to 70, so 35 falls in the gap.
  EXPECT_EQ(ColorsAt(with_pen(1, 10), {{10, 50}, {35, 50}, {50, 50}}), "k.k") << "three widths long, one apart";
  EXPECT_EQ(ColorsAt(with_pen(5, 10), {{50, 50}}), ".");

  std::vector<int32_t> far{0, 0, 0, 0, 2000};
  // 1999 strokes of 200 million units each, about 400 billion in all, of which only 0 to 100 can
  // be seen.
  for (int i = 0; i < 2000; ++i) far.insert(far.end(), {i % 2 ? 100'000'000 : -100'000'000, 50});
  EXPECT_EQ(ColorsAt(with_pen(2, 0).Add(4, far), {{50, 50}}), "k") << "billions of dashes would take all memory";
}

// 2 x 2 pixels, red and green above blue and white; stored from the last row.
const std::vector<int32_t> kDib{40, 2, 2, 1 | 24 << 16, 0, 0, 0, 0, 0, 0, int32_t(0xFF0000FF), 0xFFFF, 0xFF0000, 0xFF};

TEST(Emf, PicturesAreStretchedAndCut) {
  // 80, 40, 120 and 16 say where the bitmap's header and pixels lie and how long they are, counted
  // from the record's start: 8 bytes of head and 18 values make 80. A row of two pixels takes 6
  // bytes, padded to 8.
  const auto stretched = [](int32_t x, int32_t y, int32_t width, int32_t height, int32_t operation = 0x00CC0020) {
    std::vector<int32_t> record{0, 0, 0, 0, 0, 0, x, y, width, height, 80, 40, 120, 16, 0, operation, 100, 100};
    record.insert(record.end(), kDib.begin(), kDib.end());
    return Emf().Add(81, record);
  };
  const std::vector<std::pair<double, double>> quarters{{25, 25}, {75, 25}, {25, 75}, {75, 75}};
  EXPECT_EQ(ColorsAt(stretched(0, 0, 2, 2), quarters), "rgbw");
  EXPECT_EQ(ColorsAt(stretched(0, 1, 2, 1), quarters), "rgrg") << "rows count from the last";
  EXPECT_EQ(ColorsAt(stretched(0, 0, 2, 2, 0x008800C6), quarters), "rgb.") << "as a mask, white changes nothing";
}

TEST(Emf, PatternsOfTwoColoursAreDrawnInThatOfTexts) {
  // The fixed part ends at 8 + 24 = 32 bytes and the bitmap's header takes 40, so the bits begin
  // at 72, in 8 rows of 4 bytes.
  std::vector<int32_t> brush{1, 0, 32, 40, 72, 32, 40, 8, 8, 1 | 1 << 16, 0, 0, 0, 0, 0, 0};  // without colours
  for (int row = 0; row < 8; ++row) brush.push_back(0xF);                                     // dark on the left
  const Emf emf =
      Emf().Use(kGreen).Add(24, std::vector{kRed}).Add(93, brush).Add(37, std::vector{1}).Box(0, 0, 100, 100);
  // The pattern repeats after 8 pixels: 0 to 4 in the text colour, 4 to 8 white, then red again
  // from 8.
  EXPECT_EQ(ColorsAt(emf, {{2, 50}, {6, 50}, {10, 50}}), "rwr");
}

TEST(Emf, TextsStandWhereTheyAreAligned) {
  // The box around what is drawn, in hundredths of the picture's size.
  const auto box_of = [](int32_t align, int32_t tenths_of_degrees) {
    std::vector<int32_t> font{1, -40, 0, tenths_of_degrees, 0, 400, 0, 0}, text(23);
    font.resize(font.size() + 16);
    text[7] = text[8] = 50;      // the place
    text[9] = 2, text[10] = 76;  // two characters behind the record's fixed part
    text[17] = 'H' | 'H' << 16;
    const auto pixels =
        PlayEmf(Emf().Add(82, font).Add(37, std::vector{1}).Add(22, std::vector{align}).Add(84, text).bytes());
    // Starts inside out, so the first pixel found sets all four sides. The result has a digit each
    // for left, top, right and bottom, 1 where that side is at or beyond the place.
    int box[4] = {100, 100, 0, 0};
    for (int i = 0; i < static_cast<int>(pixels->width * pixels->height); ++i) {
      if (pixels->rgba[4 * static_cast<size_t>(i) + 3] < 128) continue;
      const int at[] = {i % static_cast<int>(pixels->width) * 100 / static_cast<int>(pixels->width),
                        i / static_cast<int>(pixels->width) * 100 / static_cast<int>(pixels->height)};
      for (int axis = 0; axis < 2; ++axis)
        box[axis] = std::min(box[axis], at[axis]), box[axis + 2] = std::max(box[axis + 2], at[axis]);
    }
    return std::to_string(box[0] >= 50) + std::to_string(box[1] >= 50) + std::to_string(box[2] >= 50) +
           std::to_string(box[3] >= 50);
  };
  constexpr int32_t kTop = 0, kRight = 2, kCenter = 6, kBaseline = 24;
  EXPECT_EQ(box_of(kTop, 0), "1111") << "right of the place and below it";
  EXPECT_EQ(box_of(kBaseline, 0), "1010") << "above it";
  EXPECT_EQ(box_of(kBaseline | kRight, 0), "0000");
  EXPECT_EQ(box_of(kBaseline | kCenter, 0), "0010");
  EXPECT_EQ(box_of(kBaseline, 900), "0000") << "upwards, so that the letters lie left of the place";
}

TEST(Emf, DamageIsBorne) {
  EXPECT_FALSE(PlayEmf({}));
  EXPECT_FALSE(PlayEmf(Bytes(200)));
  const std::vector none{0, 0, 0, 0};
  EXPECT_TRUE(PlayEmf(Emf().Add(59).Add(54, std::vector{9, 9}).Add(62, none).Add(61).bytes()))
      << "a figure is closed after its path was used";
  std::vector<int32_t> picture{0, 0, 0, 0, 0, 0, 0, 0, 2, 2, 80, 40, 120, 16, 0, 0x00CC0020, 100, 100};
  picture.insert(picture.end(), kDib.begin(), kDib.end());
  const Bytes whole = Emf()
                          .Use(kRed)
                          .Add(59)
                          .Box(10, 10, 90, 90)
                          .Add(60)
                          .Add(67, std::vector{1})
                          .Add(8, std::vector{0, 0, 0, 0, 2, 4, 2, 2, 0, 0, 9, 9, 5, 0, 7, 7})
                          .Add(45, std::vector{0, 0, 50, 50, 50, 0, 0, 50})
                          .Add(81, picture)
                          .bytes();
  // The fixed seed makes a failure repeatable. Changes and cuts spare the first 88 bytes, because
  // without a usable header there would be no result, as the checks at the top show.
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    Bytes file = whole;
    for (int change = 0; change < 4; ++change)
      file[88 + random() % (file.size() - 88)] = static_cast<uint8_t>(random());
    file.resize(88 + random() % (file.size() - 88));
    EXPECT_TRUE(PlayEmf(file));
  }
}

}  // namespace
}  // namespace kvn::kernel
