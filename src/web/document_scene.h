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

// The model, with the views of the annotation beside its own; what is to be left out is a sum of
// KVNPDFExcludedViews. Throws Refused when it can't be read.
kernel::Ref<kernel::ModelFile> ModelOf(const Artwork& artwork, uint32_t marking);

}  // namespace kvn::web
