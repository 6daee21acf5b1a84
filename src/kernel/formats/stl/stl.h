// STL: triangles and nothing else, as text or bytes.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsStl(const Source& source);
void ReadStl(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteStl(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

constexpr FormatModule kStlModule{.recognises = IsStl, .read = ReadStl, .write = WriteStl};

}  // namespace kvn::kernel
