/*
 * Turns picture files, raw pixels and EMF drawings into rows of RGBA bytes, and such rows back
 * into files. Decode has IsSound check the values first, then goes to PlayEmf, DecodeRaw or
 * DecodeFile; the last one picks its reader by the first bytes of the data, not by the stated
 * format. Encode goes the other way, through stb, libjpeg or the writers for PPM and TIFF, and
 * Convert joins the two. Failure is told by an empty optional or an empty vector. The functions
 * that call libjpeg are left by longjmp, so what owns memory lives in their callers.
 */
#include "kernel/pictures/picture.h"

#include <algorithm>
#include <climits>
#include <csetjmp>
#include <cstdio>  // jpeglib.h needs it
#include <cstdlib>
#include <memory>
#include <string>
#include <utility>

#include <jpeglib.h>
#include <png.h>

#include <jerror.h>  // needs jpeglib.h

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_NO_STDIO
#define STBI_NO_PNG
#define STBI_NO_JPEG
#define STBI_NO_HDR
#define STBI_NO_PIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // what it reads from memory needs no callbacks
#include <stb/stb_image.h>
#pragma GCC diagnostic pop
#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#define STBI_WRITE_NO_STDIO
#include <stb/stb_image_write.h>

#include "base/packing.h"
#include "kernel/pictures/emf/player.h"

namespace kvn::kernel {
namespace {

constexpr uint64_t kMostPixels = 1 << 28;   // 1 GB when decoded; a file may claim anything
constexpr uint64_t kMostDecoded = 1 << 27;  // of a packed file: 32 KB can hold any number of equal ones
constexpr int kJpegQuality = 90;

// Both sides are held to the limit before they are multiplied, so the product stays at or below
// 2^56 and can't wrap around. A width or height of 0 is refused too.
bool IsAcceptable(uint64_t width, uint64_t height, uint64_t most = kMostPixels) {
  return width > 0 && height > 0 && width <= most && height <= most && width * height <= most;
}

// Trusts the size without checking it: IsSound must have matched the number of bytes to width,
// height and format, or the reading runs past the end.
Pixels DecodeRaw(const PictureValues& picture) {
  const uint32_t size = BytesPerPixel(picture.format);
  // Sizes 1 and 2 are grey, 2 and 4 end in alpha. A grey pixel with alpha, 90 and 40, becomes 90,
  // 90, 90, 40; without alpha the last byte is 255.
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

// What the handlers need to know, reached from the library's pointer to its error manager by a
// cast. That works only while the manager is the first member.
struct JpegFailure {
  jpeg_error_mgr manager;  // first: the library knows only this
  std::jmp_buf back;
  bool is_at_end = false;  // of the file that is read
};

// Must run before the library gets the manager. The standard handlers are filled in first and two
// of them replaced afterwards; the standard error_exit would end the whole process.
void PrepareJpeg(JpegFailure& failure) {
  jpeg_std_error(&failure.manager);
  failure.manager.error_exit = [](j_common_ptr jpeg) {
    std::longjmp(reinterpret_cast<JpegFailure*>(jpeg->err)->back, 1);
  };
  // The library warns of a file that was cut off, and paints the rest grey.
  failure.manager.emit_message = [](j_common_ptr jpeg, int) {
    auto& reading = *reinterpret_cast<JpegFailure*>(jpeg->err);
    // At the end of the data the library puts in an end marker of its own, and the decoder then
    // runs into that marker. Only the two warnings in this order count as a failure; a marker that
    // comes too early in a file that isn't cut off is let pass.
    if (reading.manager.msg_code == JWRN_JPEG_EOF) reading.is_at_end = true;
    if (reading.manager.msg_code == JWRN_HIT_MARKER && reading.is_at_end) reading.manager.error_exit(jpeg);
  };
}

// What a decoder is asked for: the size alone comes without pixels.
enum class Wanted : uint8_t { Size, Pixels };

// The library jumps back here when it fails, so nothing in here may need a destructor.
bool ReadJpeg(const std::vector<uint8_t>& file, Wanted wanted, Pixels& pixels) {
  JpegFailure failure;
  jpeg_decompress_struct jpeg;
  PrepareJpeg(failure);
  jpeg.err = &failure.manager;
  jpeg_create_decompress(&jpeg);
  // Gives 0 when it is set up and 1 when error_exit jumps back, so this branch is the way out for
  // errors in the calls below.
  if (setjmp(failure.back) != 0) {
    jpeg_destroy_decompress(&jpeg);
    return false;
  }
  jpeg_mem_src(&jpeg, file.data(), file.size());
  jpeg_read_header(&jpeg, TRUE);
  // The library turns YCCK into CMYK but neither of them into RGB, so both are asked for as CMYK
  // and converted by hand below.
  const bool has_inks = jpeg.jpeg_color_space == JCS_CMYK || jpeg.jpeg_color_space == JCS_YCCK;
  const bool is_acceptable = IsAcceptable(jpeg.image_width, jpeg.image_height, kMostDecoded);
  // Filled in even when the size is refused; DecodeJpeg then drops it.
  pixels.width = jpeg.image_width, pixels.height = jpeg.image_height;
  if (is_acceptable && wanted == Wanted::Pixels) {
    jpeg.out_color_space = has_inks ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_start_decompress(&jpeg);
    pixels.rgba.resize(size_t{4} * pixels.width * pixels.height);
    while (jpeg.output_scanline < jpeg.output_height) {
      // Found anew for each line, as the loop over the inks moves the pointer along. The library
      // itself counts up output_scanline.
      uint8_t* row = &pixels.rgba[size_t{4} * pixels.width * jpeg.output_scanline];
      jpeg_read_scanlines(&jpeg, &row, 1);
      for (uint32_t i = 0; i < pixels.width && has_inks; ++i, row += 4) {  // stored as what is left of the light
        // Each colour is dimmed by the black channel: 200 with 128 gives 200 * 128 / 255 = 100.
        // The fourth byte has to be read for all three before it becomes alpha.
        for (int j = 0; j < 3; ++j) row[j] = static_cast<uint8_t>(row[j] * row[3] / 255);
        row[3] = 255;
      }
    }
  }
  jpeg_destroy_decompress(&jpeg);
  return is_acceptable;
}

// Owns the pixels outside of ReadJpeg, so that a jump there skips no destructor and their memory
// is freed here.
std::optional<Pixels> DecodeJpeg(const std::vector<uint8_t>& file, Wanted wanted) {
  Pixels pixels;
  return ReadJpeg(file, wanted, pixels) ? std::optional(std::move(pixels)) : std::nullopt;
}

std::optional<Pixels> DecodePng(const std::vector<uint8_t>& file, Wanted wanted) {
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  // Frees what libpng keeps behind the image at each return, also after the size alone was read.
  const std::unique_ptr<png_image, decltype(&png_image_free)> owner(&png, &png_image_free);
  if (!png_image_begin_read_from_memory(&png, file.data(), file.size()) ||
      !IsAcceptable(png.width, png.height, kMostDecoded))
    return std::nullopt;
  if (wanted == Wanted::Size) return Pixels{png.width, png.height, {}};
  // To be set after the header is read, which fills in the file's own format, and before
  // PNG_IMAGE_SIZE, which counts by it: four bytes for each pixel here.
  png.format = PNG_FORMAT_RGBA;
  png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // where the file doesn't say what its numbers mean
  Pixels pixels{png.width, png.height, std::vector<uint8_t>(PNG_IMAGE_SIZE(png))};
  if (!png_image_finish_read(&png, nullptr, pixels.rgba.data(), 0, nullptr)) return std::nullopt;
  return pixels;
}

// The other formats. Of PPM the old library reads 16 bits as 8, and beyond the end.
std::optional<Pixels> DecodeOther(const std::vector<uint8_t>& file, Wanted wanted) {
  // stb takes the length as an int.
  if (file.size() > INT_MAX) return std::nullopt;
  const int size = static_cast<int>(file.size());
  int width = 0, height = 0, components = 0;
  if (!stbi_info_from_memory(file.data(), size, &width, &height, &components) || width <= 0 || height <= 0 ||
      !IsAcceptable(width, height, kMostDecoded))
    return std::nullopt;
  if (wanted == Wanted::Size) return Pixels{static_cast<uint32_t>(width), static_cast<uint32_t>(height), {}};
  const bool is_ppm = file[0] == 'P';
  // The bytes that the samples of a PPM take up. The file must be longer than that, since its head
  // needs room as well: 2 by 2 pixels of 3 components need 12, so a file of 12 bytes is refused.
  const size_t needed = size_t{1} * width * height * components;
  if (is_ppm && (stbi_is_16_bit_from_memory(file.data(), size) || needed >= file.size())) return std::nullopt;
  // The 4 asks for RGBA whatever the file holds, while components still receives the file's own
  // number. The pixels are copied below, before the owner frees them.
  const std::unique_ptr<stbi_uc, decltype(&stbi_image_free)> rgba(
      stbi_load_from_memory(file.data(), size, &width, &height, &components, 4), &stbi_image_free);
  if (!rgba) return std::nullopt;
  return Pixels{static_cast<uint32_t>(width),
                static_cast<uint32_t>(height),
                {rgba.get(), rgba.get() + size_t{4} * width * height}};
}

// A file with a wrong format in its values is still read by the right decoder. The length is
// tested before the bytes are looked at, and an empty file never reaches DecodeOther, which reads
// its first byte.
std::optional<Pixels> DecodeFile(const std::vector<uint8_t>& file, Wanted wanted) {
  if (file.size() > 3 && file[0] == 0x89) return DecodePng(file, wanted);
  if (file.size() > 3 && file[0] == 0xFF && file[1] == 0xD8) return DecodeJpeg(file, wanted);
  return file.empty() ? std::nullopt : DecodeOther(file, wanted);
}

uint8_t OnWhite(uint8_t channel, uint8_t alpha) { return static_cast<uint8_t>(std::min(255, channel + 255 - alpha)); }
// Works on a copy, so the caller's pixels stay as they were. Alpha is left in its place, and
// writers of three channels step over it.
std::vector<uint8_t> OnWhite(std::vector<uint8_t> rgba) {
  for (auto pixel = rgba.begin(); pixel != rgba.end(); pixel += 4)
    for (int i = 0; i < 3; ++i) pixel[i] = OnWhite(pixel[i], pixel[3]);
  return rgba;
}

// The library jumps back here when it fails, so nothing in here may need a destructor. The file is to be freed.
bool WriteJpeg(const PixelRows& rows, unsigned char** file, unsigned long* size) {
  JpegFailure failure;
  jpeg_compress_struct jpeg;
  PrepareJpeg(failure);
  jpeg.err = &failure.manager;
  jpeg_create_compress(&jpeg);
  // A width or height of 0, or one larger than the library takes, also ends up here, and the
  // caller sees false.
  if (setjmp(failure.back) != 0) {
    jpeg_destroy_compress(&jpeg);
    return false;
  }
  jpeg_mem_dest(&jpeg, file, size);
  jpeg.image_width = rows.width;
  jpeg.image_height = rows.height;
  jpeg.input_components = 4;
  jpeg.in_color_space = JCS_EXT_RGBX;
  // The defaults depend on the colour space set above and bring a quality of their own, so they
  // come after the one and before the other.
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, kJpegQuality, TRUE);
  jpeg_start_compress(&jpeg, TRUE);
  while (jpeg.next_scanline < jpeg.image_height) {
    auto* row = const_cast<uint8_t*>(rows.next());  // the library only reads it
    jpeg_write_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  return true;
}

// The rows point into the copy on white, which lives until EncodeJpeg returns. Each call hands out
// the current row and moves on by one, and WriteJpeg calls once for each row.
std::vector<uint8_t> EncodeJpegOf(const Pixels& pixels) {
  const std::vector<uint8_t> rgba = OnWhite(pixels.rgba);
  const uint8_t* row = rgba.data();
  const auto next = [&] { return std::exchange(row, row + size_t{4} * pixels.width); };
  return EncodeJpeg(PixelRows{pixels.width, pixels.height, next});
}

// For 2 by 1 pixels the head has 11 bytes and the colours 6, which makes 17.
std::vector<uint8_t> EncodePpm(const Pixels& pixels) {
  const std::string head = "P6\n" + std::to_string(pixels.width) + " " + std::to_string(pixels.height) + "\n255\n";
  std::vector<uint8_t> bytes(head.begin(), head.end());
  const std::vector<uint8_t> rgba = OnWhite(pixels.rgba);
  for (size_t i = 0; i < rgba.size(); i += 4) bytes.insert(bytes.end(), &rgba[i], &rgba[i] + 3);
  return bytes;
}

// One packed strip of red, green and blue.
std::vector<uint8_t> EncodeTiff(const Pixels& pixels) {
  enum Type : uint16_t { Short = 3, Long = 4 };
  const std::vector<uint8_t> rgba = OnWhite(pixels.rgba);
  std::vector<uint8_t> rgb;
  rgb.reserve(rgba.size() / 4 * 3);
  for (size_t i = 0; i < rgba.size(); i += 4) rgb.insert(rgb.end(), &rgba[i], &rgba[i] + 3);
  if (rgb.size() > INT_MAX) return {};
  const std::string packed = PackZlib({reinterpret_cast<const char*>(rgb.data()), rgb.size()});

  // Little-endian, as the two letters say, with the directory at byte 8, right behind this head.
  std::vector<uint8_t> file{'I', 'I', 42, 0, 8, 0, 0, 0};
  const auto write = [&](uint32_t value, int bytes) {
    // Lowest byte first: 258 in two bytes becomes 2, 1.
    for (; bytes > 0; --bytes, value >>= 8) file.push_back(static_cast<uint8_t>(value));
  };
  // Places counted from the start of the file: 8 for the head, 2 for the number of entries, 9
  // times 12 for the entries and 4 for the link to a next directory give kBits = 122. Three
  // numbers of 2 bytes follow, so kStrip = 128. Whoever adds an entry must raise kEntries.
  constexpr uint32_t kEntries = 9, kBits = 8 + 2 + 12 * kEntries + 4, kStrip = kBits + 3 * 2;
  // TIFF wants the tags in rising order. A Short can be written as four bytes like a Long, because
  // in little-endian order its two bytes come first in the field.
  const struct {
    uint16_t tag;
    Type type;
    uint32_t count, value;
  } entries[kEntries] = {{256, Long, 1, pixels.width},   // columns
                         {257, Long, 1, pixels.height},  // rows
                         {258, Short, 3, kBits},         // bits of each channel: where they stand
                         {259, Short, 1, 8},             // packed as in PNG
                         {262, Short, 1, 2},             // red, green, blue
                         {273, Long, 1, kStrip},         // where the strip begins
                         {277, Short, 1, 3},             // channels
                         {278, Long, 1, pixels.height},  // rows of the strip
                         {279, Long, 1, static_cast<uint32_t>(packed.size())}};
  write(kEntries, 2);
  for (const auto& [tag, type, count, value] : entries) write(tag, 2), write(type, 2), write(count, 4), write(value, 4);
  write(0, 4);  // no other picture
  // Stands at kBits, and the strip follows at kStrip; nothing may be written in between.
  for (int i = 0; i < 3; ++i) write(8, 2);
  file.insert(file.end(), packed.begin(), packed.end());
  return file;
}

// stb hands over the file piece by piece; the first argument is the vector given along with this
// function.
void Append(void* bytes, void* data, int size) {
  const auto* begin = static_cast<const uint8_t*>(data);
  static_cast<std::vector<uint8_t>*>(bytes)->insert(static_cast<std::vector<uint8_t>*>(bytes)->end(), begin,
                                                    begin + size);
}

}  // namespace

bool IsRaw(PictureFormat format) { return BytesPerPixel(format) != 0; }

// The 0 is what makes IsRaw false, so a raw format that has no case here would be treated as a
// file.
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
  // The size is checked first, which keeps the product below it small: at most 2^28 pixels of 4
  // bytes.
  return IsAcceptable(picture.width, picture.height) &&
         picture.bytes.size() == uint64_t{picture.width} * picture.height * BytesPerPixel(picture.format);
}

uint64_t PixelCountOf(const PictureValues& picture) {
  // Raw pictures and EMF give 0, and so does a file with more pixels than kMostDecoded, because
  // the decoders refuse it before they tell its size.
  const bool is_file = IsSound(picture) && !IsRaw(picture.format) && picture.format != PictureFormat::Emf;
  const auto size = is_file ? DecodeFile(picture.bytes, Wanted::Size) : std::nullopt;
  return size ? uint64_t{size->width} * size->height : 0;
}

std::optional<Pixels> Decode(const PictureValues& picture) {
  // Has to come before DecodeRaw, which relies on it.
  if (!IsSound(picture)) return std::nullopt;
  if (picture.format == PictureFormat::Emf) return PlayEmf(picture.bytes);
  return IsRaw(picture.format) ? DecodeRaw(picture) : DecodeFile(picture.bytes, Wanted::Pixels);
}

std::vector<uint8_t> EncodeJpeg(const PixelRows& rows) {
  std::vector<uint8_t> bytes;
  unsigned char* file = nullptr;
  unsigned long size = 0;
  // Stays empty on failure, which is how Encode learns of it.
  if (WriteJpeg(rows, &file, &size)) bytes.assign(file, file + size);
  std::free(file);
  return bytes;
}

Pixels Collect(const PixelRows& rows) {
  Pixels pixels{rows.width, rows.height, {}};
  const size_t size = size_t{4} * rows.width;
  pixels.rgba.reserve(size * rows.height);
  for (uint32_t i = 0; i < rows.height; ++i) {
    // Copied before the next call, which may overwrite it. The source is called exactly once for
    // each row.
    const uint8_t* const row = rows.next();
    pixels.rgba.insert(pixels.rgba.end(), row, row + size);
  }
  return pixels;
}

// Expects four bytes for each pixel of the stated size. PNG and TGA get the pixels with their
// alpha as it is, the others are laid on white first; formats without a case give null.
std::optional<PictureValues> Encode(const Pixels& pixels, PictureFormat format) {
  const int width = static_cast<int>(pixels.width), height = static_cast<int>(pixels.height);
  PictureValues picture{format, {}, pixels.width, pixels.height};
  bool done = false;
  switch (format) {
    case PictureFormat::Png:
      done = stbi_write_png_to_func(&Append, &picture.bytes, width, height, 4, pixels.rgba.data(), 4 * width);
      break;
    case PictureFormat::Jpg:
      picture.bytes = EncodeJpegOf(pixels);
      done = !picture.bytes.empty();
      break;
    case PictureFormat::Bmp:
      done = stbi_write_bmp_to_func(&Append, &picture.bytes, width, height, 4, OnWhite(pixels.rgba).data());
      break;
    case PictureFormat::Tga:
      done = stbi_write_tga_to_func(&Append, &picture.bytes, width, height, 4, pixels.rgba.data());
      break;
    case PictureFormat::Ppm:
      picture.bytes = EncodePpm(pixels);
      done = true;
      break;
    case PictureFormat::Tif:
      picture.bytes = EncodeTiff(pixels);
      done = !picture.bytes.empty();
      break;
    default:
      break;
  }
  return done ? std::optional(std::move(picture)) : std::nullopt;
}

// Decodes and encodes even when the format stays the same, so a JPEG is packed anew.
std::optional<PictureValues> Convert(const PictureValues& picture, PictureFormat format) {
  const auto pixels = Decode(picture);
  return pixels ? Encode(*pixels, format) : std::nullopt;
}

}  // namespace kvn::kernel
