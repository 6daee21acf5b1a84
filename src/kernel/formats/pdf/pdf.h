// PDF files as carriers of 3D data. Streams are found by their keywords, not by the file's table of objects: it works
// on damaged files too, and needs no PDF library.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kernel/formats/formats.h"

namespace kvn::kernel {

struct Pdf3DStream {
  bool is_prc = false;  // else U3D
  std::string data;     // unpacked
};

// The 3D streams in the order of the file; nothing when a stream has no proper dictionary, can't be unpacked, or is
// encrypted.
std::optional<std::vector<Pdf3DStream>> Find3DStreams(const Source& pdf);

bool IsPdf(const Source& source);
// Reads a file that holds exactly one 3D stream.
void ReadPdf(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kPdfModule{.recognises = IsPdf, .read = ReadPdf};

}  // namespace kvn::kernel
