/*
 * Turns the bytes of single records into pens, brushes, fonts, texts and pixels that are ready for
 * drawing. The readers take values from fixed offsets, and since a Record gives 0 beyond its end,
 * a short record yields plain values instead of an error. Patterns and pictures go through
 * ReadDib, which completes the loose parts to a file and has it decoded; characters go through
 * ReadCharacters. Nothing is remembered between calls, and tiles are held by shared pointers.
 */
#include "kernel/pictures/emf/tools.h"

#include <cmath>
#include <iterator>
#include <numbers>

#include "base/stored_text.h"
#include "base/text.h"
#include "kernel/fonts/symbol_font.h"
#include "kernel/pictures/bitmap_head.h"

namespace kvn::kernel::emf {

namespace {

// Lines across a transparent tile.
std::shared_ptr<const Pixels> Hatch(uint32_t style, Rgb color) {
  // In the order of the numbers that brush records use. A number beyond them falls through to the
  // diagonal cross.
  enum { kHorizontal, kVertical, kFalling, kRising, kCross, kDiagonalCross };
  constexpr int kSide = 8;
  auto tile = std::make_shared<Pixels>(Pixels{kSide, kSide, std::vector<uint8_t>(4 * kSide * kSide)});
  for (int y = 0; y < kSide; ++y)
    for (int x = 0; x < kSide; ++x) {
      const bool rising = x + y == kSide - 1, falling = x == y;
      const bool is_set = style == kHorizontal ? y == 3
                          : style == kVertical ? x == 3
                          : style == kFalling  ? falling
                          : style == kRising   ? rising
                          : style == kCross    ? x == 3 || y == 3
                                               : falling || rising;
      // Skipped pixels keep alpha 0, so what lies below the tile shows between the lines.
      if (!is_set) continue;
      uint8_t* const pixel = &tile->rgba[static_cast<size_t>(4 * (y * kSide + x))];
      std::copy(color.begin(), color.end(), pixel);
      pixel[3] = 255;
    }
  return tile;
}

// Lengths alternate between drawn and left out, beginning with drawn. Unknown styles become solid,
// and so at first does the style with its own lengths, which ReadExtendedPen then appends.
std::vector<double> DashesOf(uint32_t style) {
  switch (style) {
    case 1:
      return {3, 1};
    case 2:
      return {1, 1};
    case 3:
      return {3, 1, 1, 1};
    case 4:
      return {3, 1, 1, 1, 1, 1};
    default:
      return {};
  }
}

std::string ReadCharacters(const Record& record, size_t offset, uint32_t count, bool is_wide) {
  const size_t size = is_wide ? 2 : 1;
  std::string bytes(size * record.Count(count, offset, size), 0);
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = record.At<char>(offset + i);
  // Bytes that can't be converted give an empty text, not a failure.
  return is_wide ? FromUtf16(bytes) : FromCodePage(bytes, 1252).value_or("");
}

}  // namespace

// Red is in the lowest byte: 0x00FF8000 becomes {0, 128, 255}. The highest byte is ignored.
Rgb ColorOf(uint32_t value) {
  return {static_cast<uint8_t>(value), static_cast<uint8_t>(value >> 8), static_cast<uint8_t>(value >> 16)};
}

// A file header before it makes the picture a common file.
std::shared_ptr<const Pixels> ReadDib(std::span<const uint8_t> header, std::span<const uint8_t> rows, bool has_alpha) {
  constexpr uint32_t kLongHeader = 40, kJpeg = 4, kPng = 5;
  const Record record(header);
  // The short header of 12 bytes has no such field, and its sizes are 16 bits wide at other
  // offsets.
  const uint32_t compression = header.size() < kLongHeader ? 0 : record.U32(16);
  std::vector<uint8_t> file;
  PictureFormat format = compression == kJpeg ? PictureFormat::Jpg : PictureFormat::Png;
  if (compression != kJpeg && compression != kPng) {
    // Computed as double, so that false sizes can't overflow. The height may be negative for rows
    // from the top down, hence the absolute value. 100 by 100 pixels of 24 bits need at least
    // 30000 bytes of rows; padding isn't counted.
    const double bits = header.size() < kLongHeader
                            ? double(record.At<uint16_t>(4)) * record.At<uint16_t>(6) * record.At<uint16_t>(10)
                            : std::abs(double(record.I32(4)) * record.I32(8) * record.At<uint16_t>(14));
    if (header.size() < 12 || bits > 8.0 * rows.size()) return nullptr;
    format = PictureFormat::Bmp;
    const bool has_no_colors = header.size() == kLongHeader && record.At<uint16_t>(14) == 1;  // black and white
    // The 8 bytes are the two colours appended below. Both places must agree, or the rows would be
    // looked for at the wrong offset.
    const size_t rows_at = header.size() + (has_no_colors ? 8 : 0);
    const std::string head = HeadOfBitmap(rows_at + rows.size(), rows_at);
    file.assign(head.begin(), head.end());
    file.insert(file.end(), header.begin(), header.end());
    if (has_no_colors) file.insert(file.end(), {0, 0, 0, 0, 255, 255, 255, 0});
  }
  file.insert(file.end(), rows.begin(), rows.end());
  auto pixels = Decode({format, std::move(file), 0, 0});
  if (!pixels) return nullptr;
  // Without alpha each pixel is made opaque first, which also keeps the division below from
  // running. With it, a channel of 64 at alpha 128 becomes 64 * 255 / 128 = 127. A channel greater
  // than its alpha is capped at 255, and alpha 0 is never divided by.
  for (size_t i = 0; i < pixels->rgba.size(); i += 4) {
    uint8_t* const pixel = &pixels->rgba[i];
    if (!has_alpha) pixel[3] = 255;
    // Colours of transparent pictures come multiplied by their alpha.
    for (int channel = 0; channel < 3 && pixel[3] > 0 && pixel[3] < 255; ++channel)
      pixel[channel] = static_cast<uint8_t>(std::min(pixel[channel] * 255 / pixel[3], 255));
  }
  return std::make_shared<const Pixels>(std::move(*pixels));
}

// The number must come with kStockTools already taken off; otherwise each one would end as the
// white brush.
Tool StockTool(uint32_t number) {
  constexpr uint8_t kGreys[] = {255, 192, 128, 64, 0};
  constexpr uint32_t kNoBrush = 5, kWhitePen = 6, kNoPen = 8, kFirstFont = 10, kLastFont = 17, kPen = 19;
  if (number < std::size(kGreys)) return Brush{true, {{kGreys[number], kGreys[number], kGreys[number]}, nullptr}};
  if (number == kNoBrush) return Brush{false, {}};
  if (number >= kFirstFont && number <= kLastFont) return TextFont();
  // Must follow the test for fonts, whose numbers are above kNoPen too. What gets past it is 6, 7,
  // 8 or 19, all pens, black unless changed below.
  if (number > kNoPen && number != kPen) return Brush();
  Pen pen;
  pen.is_visible = number != kNoPen;
  if (number == kWhitePen) pen.color = {255, 255, 255};
  return pen;
}

Pen ReadPen(const Record& record) {
  const uint32_t style = record.U32(12);
  return {.is_visible = style != 5,
          .color = ColorOf(record.U32(24)),
          .width = double(record.I32(16)),
          .dashes = DashesOf(style)};
}

Pen ReadExtendedPen(const Record& record) {
  constexpr uint32_t kInvisible = 5, kOwnDashes = 7, kGeometric = 0x10000, kNoBrush = 1;
  constexpr Stroke::Cap kCaps[] = {Stroke::kRound, Stroke::kSquare, Stroke::kFlat, Stroke::kFlat};
  constexpr Stroke::Join kJoins[] = {Stroke::kRoundJoin, Stroke::kBevel, Stroke::kMiter, Stroke::kMiter};
  // The style packs several choices: 0x11101 is geometric, with kind 1 (dashes), cap 1 (square)
  // and join 1 (bevel). Caps and joins are two bits each, so tables of four entries cover whatever
  // a file holds.
  const uint32_t style = record.U32(28), kind = style & 0xf;
  Pen pen{.is_visible = kind != kInvisible && record.U32(36) != kNoBrush,
          .color = ColorOf(record.U32(40)),
          .width = style & kGeometric ? double(record.U32(32)) : 0,
          .cap = kCaps[style >> 8 & 3],
          .join = kJoins[style >> 12 & 3],
          .dashes = DashesOf(kind)};
  // Own lengths are in units, but Pen counts in widths: 12 at width 4 is stored as 3. The least
  // divisor of 1 serves pens of width 0.
  if (kind == kOwnDashes)
    for (size_t i = 0; i < record.Count(record.U32(48), 52, 4); ++i)
      pen.dashes.push_back(record.U32(52 + 4 * i) / std::max(pen.width, 1.0));
  return pen;
}

Brush ReadBrush(const Record& record) {
  constexpr uint32_t kNone = 1, kHatched = 2;
  const uint32_t style = record.U32(12);
  const Rgb color = ColorOf(record.U32(16));
  return {style != kNone, {color, style == kHatched ? Hatch(record.U32(20), color) : nullptr}};
}

// A pattern that can't be read gives an invisible brush, not a plain one.
Brush ReadPatternBrush(const Record& record, const Rgb* dark) {
  auto tile = ReadDib(record.Part(record.U32(16), record.U32(20)), record.Part(record.U32(24), record.U32(28)), false);
  if (tile && dark) {
    auto colored = std::make_shared<Pixels>(*tile);
    // One channel is enough to tell dark from light in a pattern of two greys. The change is made
    // on a copy because the tile is const.
    for (auto pixel = colored->rgba.begin(); pixel != colored->rgba.end(); pixel += 4)
      if (pixel[1] < 128) std::ranges::copy(*dark, pixel);
    tile = colored;
  }
  return {tile != nullptr, {{}, tile}};
}

TextFont ReadFont(const Record& record) {
  constexpr double kLineHeight = 1.15;  // of most fonts
  constexpr int32_t kBold = 600;
  const int32_t height = record.I32(12);
  TextFont font;
  font.font.family = ReadCharacters(record, 40, 32, true);
  if (record.I32(28) >= kBold) font.font.attributes |= fonts::Bold;
  if (record.At<uint8_t>(32)) font.font.attributes |= fonts::Italic;
  if (record.At<uint8_t>(33)) font.font.attributes |= fonts::Underlined;
  if (record.At<uint8_t>(34)) font.font.attributes |= fonts::StruckOut;
  // A negative height is the size of the letters, a positive one that of the whole line: -20 gives
  // 20, and 23 gives 23 / 1.15 = 20. Height 0 keeps the default.
  if (height != 0) font.size = height < 0 ? -double(height) : height / kLineHeight;
  // The file counts tenths of a degree, so 900 is a quarter turn.
  font.angle = record.I32(20) * std::numbers::pi / 1800;
  return font;
}

Text ReadText(uint32_t kind, const Record& record, const fonts::Font& font) {
  constexpr uint32_t kGlyphNumbers = 0x10, kNoBox = 0x100, kBytes = 0x200, kPairs = 0x2000;
  const auto characters = [&](size_t offset, uint32_t count, bool is_wide) {
    const std::string text = ReadCharacters(record, offset, count, is_wide);
    return font.family == "Symbol" ? fonts::FromSymbolFont(text) : text;
  };
  if (kind == kSmallText) {
    const uint32_t options = record.U32(20);
    if (options & kGlyphNumbers) return {};
    // The box takes 16 bytes before the characters when it is there.
    const size_t offset = options & kNoBox ? 36 : 52;
    return {record.Point(8), characters(offset, record.U32(16), !(options & kBytes))};
  }
  const uint32_t count = record.U32(44), options = record.U32(52);
  if (options & kGlyphNumbers) return {};  // they mean something in that one font only
  Text text{record.Point(36), characters(record.U32(48), count, kind == kTextW)};
  // Offset 0 means that no widths are given. Pairs hold a step across and one down; only the first
  // is added up.
  const size_t widths = record.U32(72), step = options & kPairs ? 8 : 4;
  if (widths)
    for (size_t i = 0; i < record.Count(count, widths, step); ++i) text.width += record.I32(widths + i * step);
  return text;
}

}  // namespace kvn::kernel::emf
