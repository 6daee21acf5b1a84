// IGES files: bodies, surfaces and curves with their colours, levels and names.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsIges(const Source& source);
FileInformation DescribeIges(const Source& source);
void ReadIges(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteIges(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

constexpr FormatModule kIgesModule{.recognises = IsIges,
                                   .read = ReadIges,
                                   .write = WriteIges,
                                   .written = Format::Lines | Format::Hidden | Format::Colors | Format::Layers,
                                   .describe = DescribeIges};

}  // namespace kvn::kernel
