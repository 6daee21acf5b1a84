// Pictures of a document, for pages, buttons and posters.
#pragma once

#include <kvnlibs/pdf_page.h>

#include <string>
#include <string_view>

#include "pdf/document.h"

namespace kvn::pdf {

class Image final : public Of<Part, Kind::PdfImage> {
 public:
  Image(pdflib::Object picture, int width, int height) : picture(std::move(picture)), width(width), height(height) {}

  void DrawOn(const Page& page, const pdflib::Rectangle& rectangle);
  // The picture as icons, buttons and posters want it.
  pdflib::Object Form() const;

  const pdflib::Object picture;
  const int width, height;  // on a page, 0 when the host gave none
  pdflib::Object placed;    // what a layer is set on: the form that shows the picture where it was drawn last
};

// Throws a Refused with the fitting code for bytes that are no picture. The format is a KVNPDFPictureFormat.
Image& AddImage(Document& document, std::string_view bytes, uint32_t format, int width = 0, int height = 0);

// Makes a picture known to the document's scripts.
void AddIcon(const Document& document, const std::string& name, const pdflib::Object& form);
// What scripts put on buttons that have nothing to show.
void AddBlankIcon(const Document& document);

}  // namespace kvn::pdf
