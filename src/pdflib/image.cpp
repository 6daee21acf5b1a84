#include "pdflib/image.h"

#include <string>

#include "pdflib/error.h"

namespace kvn::pdflib {
namespace {

struct JpegHeader {
  int width = 0, height = 0, components = 0;
  bool is_inverted = false;  // CMYK as one well-known program writes it
};

JpegHeader ReadJpegHeader(std::string_view file) {
  const auto byte = [&](size_t at) { return at < file.size() ? static_cast<uint8_t>(file[at]) : 0; };
  const auto word = [&](size_t at) { return byte(at) << 8 | byte(at + 1); };
  JpegHeader header;
  size_t at = 2;
  while (word(0) == 0xFFD8 && at + 4 <= file.size()) {
    if (byte(at) != 0xFF) break;
    const int marker = byte(at + 1);
    if (marker == 0xFF) {  // fill byte
      ++at;
      continue;
    }
    if (marker == 0xEE && file.substr(at + 4, 5) == "Adobe") header.is_inverted = true;
    // Frames are C0 to CF but for three that are tables.
    if (marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC) {
      header.height = word(at + 5);
      header.width = word(at + 7);
      header.components = byte(at + 9);
      return header;
    }
    at += 2 + static_cast<size_t>(word(at + 2));
  }
  throw Error(Failure::BadPicture, "no JPEG picture");
}

const char* ColorSpace(int components) {
  return components == 1 ? "DeviceGray" : components == 3 ? "DeviceRGB" : "DeviceCMYK";
}

Object AddImage(const Document& document, int64_t width, int64_t height, const char* color_space, std::string_view data,
                bool compress) {
  return document.AddStream(data,
                            {{"Type", Name("XObject")},
                             {"Subtype", Name("Image")},
                             {"Width", width},
                             {"Height", height},
                             {"ColorSpace", Name(color_space)},
                             {"BitsPerComponent", 8}},
                            compress);
}

}  // namespace

Object AddJpeg(const Document& document, std::string_view file) {
  const JpegHeader header = ReadJpegHeader(file);
  Object image = AddImage(document, header.width, header.height, ColorSpace(header.components), file, false);
  image.Set("Filter", Array({Name("DCTDecode")}));
  if (header.components == 4 && header.is_inverted) image.Set("Decode", Array({1, 0, 1, 0, 1, 0, 1, 0}));
  return image;
}

Object AddPicture(const Document& document, uint32_t width, uint32_t height, int components, const uint8_t* pixels) {
  const bool has_alpha = components % 2 == 0;
  const int colors = has_alpha ? components - 1 : components;
  const size_t count = static_cast<size_t>(width) * height;
  if (!has_alpha) {
    const std::string_view data(reinterpret_cast<const char*>(pixels), count * static_cast<size_t>(colors));
    return AddImage(document, width, height, ColorSpace(colors), data, true);
  }
  std::string data, mask;
  data.reserve(count * static_cast<size_t>(colors));
  mask.reserve(count);
  for (size_t i = 0; i < count; ++i, pixels += components) {
    data.append(reinterpret_cast<const char*>(pixels), static_cast<size_t>(colors));
    mask += static_cast<char>(pixels[colors]);
  }
  Object image = AddImage(document, width, height, ColorSpace(colors), data, true);
  if (mask.find_first_not_of('\xFF') != std::string::npos)
    image.Set("SMask", AddImage(document, width, height, "DeviceGray", mask, true));
  return image;
}

Object MakePictureForm(const Document& document, const Object& picture) {
  const double width = picture["Width"].Number(), height = picture["Height"].Number();
  const std::string operators = "q " + NumberText(width) + " 0 0 " + NumberText(height) + " 0 0 cm /Im0 Do Q\n";
  return document.AddStream(operators, {{"Type", Name("XObject")},
                                        {"Subtype", Name("Form")},
                                        {"BBox", ArrayOf(Rectangle{0, 0, width, height})},
                                        {"Resources", Dictionary({{"XObject", Dictionary({{"Im0", picture}})}})}});
}

}  // namespace kvn::pdflib
