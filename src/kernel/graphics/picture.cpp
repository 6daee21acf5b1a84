#include "kernel/graphics/picture.h"

#include <algorithm>
#include <climits>
#include <memory>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_NO_STDIO
#include <stb/stb_image.h>
#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#define STBI_WRITE_NO_STDIO
#include <stb/stb_image_write.h>

namespace kvn::kernel {
namespace {

constexpr uint64_t kMostPixels = 1 << 28;  // 1 GB when decoded; a file may claim anything
constexpr int kJpegQuality = 90;

bool IsAcceptable(uint64_t width, uint64_t height) {
  return width > 0 && height > 0 && width <= kMostPixels && height <= kMostPixels && width * height <= kMostPixels;
}

Pixels DecodeRaw(const PictureValues& picture) {
  const uint32_t size = BytesPerPixel(picture.format);
  const bool is_grey = size < 3;
  const bool has_alpha = size % 2 == 0;
  Pixels pixels{picture.width, picture.height, std::vector<uint8_t>(size_t{picture.width} * picture.height * 4)};
  const uint8_t* from = picture.bytes.data();
  for (auto to = pixels.rgba.begin(); to != pixels.rgba.end(); to += 4, from += size) {
    to[0] = from[0];
    to[1] = from[is_grey ? 0 : 1];
    to[2] = from[is_grey ? 0 : 2];
    to[3] = has_alpha ? from[size - 1] : 255;
  }
  return pixels;
}

std::optional<Pixels> DecodeFile(const std::vector<uint8_t>& file) {
  if (file.size() > INT_MAX) return std::nullopt;
  const int size = static_cast<int>(file.size());
  int width = 0, height = 0, components = 0;
  if (!stbi_info_from_memory(file.data(), size, &width, &height, &components) || !IsAcceptable(width, height))
    return std::nullopt;
  const std::unique_ptr<stbi_uc, decltype(&stbi_image_free)> rgba(
      stbi_load_from_memory(file.data(), size, &width, &height, &components, 4), &stbi_image_free);
  if (!rgba) return std::nullopt;
  return Pixels{static_cast<uint32_t>(width),
                static_cast<uint32_t>(height),
                {rgba.get(), rgba.get() + size_t{4} * width * height}};
}

std::vector<uint8_t> OnWhite(std::vector<uint8_t> rgba) {
  for (auto pixel = rgba.begin(); pixel != rgba.end(); pixel += 4)
    for (int i = 0; i < 3; ++i) pixel[i] = static_cast<uint8_t>(std::min(255, pixel[i] + 255 - pixel[3]));
  return rgba;
}

void Append(void* bytes, void* data, int size) {
  const auto* begin = static_cast<const uint8_t*>(data);
  static_cast<std::vector<uint8_t>*>(bytes)->insert(static_cast<std::vector<uint8_t>*>(bytes)->end(), begin,
                                                    begin + size);
}

}  // namespace

bool IsRaw(PictureFormat format) { return BytesPerPixel(format) != 0; }

uint32_t BytesPerPixel(PictureFormat format) {
  switch (format) {
    case PictureFormat::RawGrey:
      return 1;
    case PictureFormat::RawGreyAlpha:
      return 2;
    case PictureFormat::RawRgb:
      return 3;
    case PictureFormat::RawRgba:
      return 4;
    default:
      return 0;
  }
}

bool IsSound(const PictureValues& picture) {
  if (!IsRaw(picture.format)) return picture.format != PictureFormat::Unknown;
  return IsAcceptable(picture.width, picture.height) &&
         picture.bytes.size() == uint64_t{picture.width} * picture.height * BytesPerPixel(picture.format);
}

std::optional<Pixels> Decode(const PictureValues& picture) {
  if (!IsSound(picture)) return std::nullopt;
  return IsRaw(picture.format) ? DecodeRaw(picture) : DecodeFile(picture.bytes);
}

std::optional<PictureValues> Encode(const Pixels& pixels, PictureFormat format) {
  const int width = static_cast<int>(pixels.width), height = static_cast<int>(pixels.height);
  PictureValues picture{format, {}, pixels.width, pixels.height};
  bool done = false;
  switch (format) {
    case PictureFormat::Png:
      done = stbi_write_png_to_func(&Append, &picture.bytes, width, height, 4, pixels.rgba.data(), 4 * width);
      break;
    case PictureFormat::Jpg:
      done =
          stbi_write_jpg_to_func(&Append, &picture.bytes, width, height, 4, OnWhite(pixels.rgba).data(), kJpegQuality);
      break;
    case PictureFormat::Bmp:
      done = stbi_write_bmp_to_func(&Append, &picture.bytes, width, height, 4, OnWhite(pixels.rgba).data());
      break;
    default:
      break;
  }
  return done ? std::optional(std::move(picture)) : std::nullopt;
}

std::optional<PictureValues> Convert(const PictureValues& picture, PictureFormat format) {
  const auto pixels = Decode(picture);
  return pixels ? Encode(*pixels, format) : std::nullopt;
}

}  // namespace kvn::kernel
