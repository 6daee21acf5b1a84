// The 3D data of an artwork: a PRC or U3D file as a stream of the document.
#pragma once

#include "kernel/formats/prc/prc.h"
#include "kernel/model/model_file.h"
#include "pdf/document.h"

namespace kvn::pdf {

class Stream3D final : public Of<Part, Kind::PdfStream3D> {
 public:
  Stream3D(pdflib::Object stream, kernel::ModelFile* model, bool is_prc)
      : stream(std::move(stream)), model(model), is_prc(is_prc) {}

  const pdflib::Object stream;
  const kernel::Weak<kernel::ModelFile> model;  // that it was written from; null for a file
  const bool is_prc;
  kernel::PrcWriteOptions options;  // that it was written with
  bool has_artwork = false;
};

// The model as 3D data have it. Throws Refused when it can't be read.
kernel::Ref<kernel::ModelFile> ReadModel(const pdflib::Object& stream);

Stream3D& AddPrcStream(Document& document, kernel::ModelFile& model, const kernel::PrcWriteOptions& options);
// For one artwork: it completes the stream with its own views and scripts, so the next one gets a copy.
Stream3D& TakeStream(Document& document, Stream3D& stream);

}  // namespace kvn::pdf
