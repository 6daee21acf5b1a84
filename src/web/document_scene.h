// The 3D annotations of a PDF document, and the models that they show.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/model/model_file.h"
#include "pdflib/annotation3d.h"

namespace kvn::web {

// A 3D annotation with data. Its number, counted over all pages, names it wherever the document goes.
struct Artwork {
  int page;
  pdflib::Rectangle place;  // on its sheet
  pdflib::Object annotation, stream;
};
std::vector<Artwork> ArtworksOf(const pdflib::Document& document);

// Throws Refused when it can't be read.
kernel::Ref<kernel::ModelFile> StoredModelOf(const Artwork& artwork);
// The views of the annotation, beside those of the model; what is to be left out is a sum of KVNPDFExcludedViews.
void AddViews(const Artwork& artwork, uint32_t marking, kernel::ModelFile& model);

}  // namespace kvn::web
