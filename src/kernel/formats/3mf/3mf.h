// 3MF: XML in a zip archive. Core, materials and production extensions are read; written are core and materials.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool Is3mf(const Source& source);
FileInformation Describe3mf(const Source& source);
void Read3mf(const Source& source, const LoadOptions& options, ModelFile& model);
void Write3mf(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

constexpr FormatModule k3mfModule{.recognises = Is3mf,
                                  .read = Read3mf,
                                  .write = Write3mf,
                                  .written = Format::Attributes | Format::Assembly | Format::Looks,
                                  .describe = Describe3mf};

}  // namespace kvn::kernel
