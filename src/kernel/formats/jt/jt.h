// JT: a scene graph of parts with their meshes in several levels of detail, and their exact geometry beside.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsJt(const Source& source);
FileInformation DescribeJt(const Source& source);
void ReadJt(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteJt(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

constexpr FormatModule kJtModule{.recognises = IsJt,
                                 .read = ReadJt,
                                 .write = WriteJt,
                                 .written = Format::Pmi | Format::Views | Format::Lines | Format::Hidden |
                                            Format::Files | Format::Attributes | Format::Assembly | Format::Looks |
                                            Format::Layers | Format::CoordinateSystems,
                                 .describe = DescribeJt,
                                 .is_read_in_steps = true};

}  // namespace kvn::kernel
