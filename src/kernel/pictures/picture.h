// Raster pictures: encoded files or plain pixels, and the way from one to the other.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "kernel/graphics/style.h"

namespace kvn::kernel {

enum class PictureFormat : uint32_t {
  Unknown = 0,
  Bmp = 1,
  Png = 2,
  Jpg = 3,
  RawRgb = 4,  // one byte for each component, rows from the top, no padding
  RawRgba = 5,
  RawGrey = 6,
  RawGreyAlpha = 7,
  Emf = 8,
  Gif = 10,
  Tif = 11,
  Pcx = 12,
  Tga = 13,
  Ppm = 14,
  Psd = 18,
  Dds = 20
};

struct PictureValues {
  PictureFormat format = PictureFormat::Unknown;
  std::vector<uint8_t> bytes;
  uint32_t width = 0, height = 0;  // may be 0 for encoded pictures
};
class Picture final : public TableEntry<Kind::Picture, PictureValues> {
  using TableEntry::TableEntry;
};

// Bytes of a pixel of a raw picture, 0 for encoded ones.
uint32_t BytesPerPixel(PictureFormat format);
bool IsRaw(PictureFormat format);

// Whether a raw picture has as many bytes as its size asks for; encoded pictures are only known once decoded.
bool IsSound(const PictureValues& picture);

struct Pixels {
  uint32_t width = 0, height = 0;
  std::vector<uint8_t> rgba;  // rows from the top
};

// A picture that is made row by row while it is used, since a large one takes longer to store than to draw.
struct PixelRows {
  uint32_t width = 0, height = 0;
  std::function<const uint8_t*()> next;  // from the top; red, green, blue, alpha; good until the next call
};
Pixels Collect(const PixelRows& rows);

// How many pixels an encoded picture has when it is decoded; 0 where its head doesn't tell.
uint64_t PixelCountOf(const PictureValues& picture);
// Null when the picture is damaged, too large, or of a format that can't be read.
std::optional<Pixels> Decode(const PictureValues& picture);
// A JPEG file; alpha isn't looked at. Empty when it can't be made.
std::vector<uint8_t> EncodeJpeg(const PixelRows& rows);
// To PNG, JPEG, BMP, TIFF, TGA or PPM. Where there is no transparency, the picture is laid on white.
std::optional<PictureValues> Encode(const Pixels& pixels, PictureFormat format);
std::optional<PictureValues> Convert(const PictureValues& picture, PictureFormat format);

}  // namespace kvn::kernel
