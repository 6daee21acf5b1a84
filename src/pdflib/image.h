// Pictures in a document. Each is stored once and can be placed as often as wanted.
#pragma once

#include <cstdint>
#include <string_view>

#include "pdflib/document.h"
#include "pdflib/object.h"

namespace kvn::pdflib {

// The file's bytes as they are.
Object AddJpeg(const Document& document, std::string_view file);

// Rows from the top without padding; 1 to 4 bytes a pixel: grey, grey and alpha, RGB, RGBA. Alpha becomes a soft mask
// where it isn't opaque.
Object AddPicture(const Document& document, uint32_t width, uint32_t height, int components, const uint8_t* pixels);

// A form as large in points as the picture in pixels, with the picture as its resource "Im0": what icons are.
Object MakePictureForm(const Document& document, const Object& picture);

}  // namespace kvn::pdflib
