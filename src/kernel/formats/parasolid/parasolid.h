// Parasolid's transmit files: parts, assemblies and partitions, as text and binary. Other formats hold the same streams
// within their files: see streams.h.
#pragma once

#include <string>

#include "kernel/formats/formats.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

bool IsParasolid(const Source& source);
FileInformation DescribeParasolid(const Source& source);
void ReadParasolid(const Source& source, const LoadOptions& options, ModelFile& model);

// Binary for the extensions that say so, else text.
void WriteParasolid(const ModelFile& model, const WriteOptions& options, OutputFiles& files);
// The same as text in memory. Throws WriteFailure.
std::string ToParasolid(const ModelFile& model, const WriteOptions& options);
// An item whose unit has so many millimetres, as the file wants it that it is for.
std::string ToParasolid(const RepresentationItem& item, double unit, const std::string& path = {});

constexpr FormatModule kParasolidModule{.recognises = IsParasolid,
                                        .read = ReadParasolid,
                                        .write = WriteParasolid,
                                        .written = Format::Lines | Format::Hidden | Format::Attributes |
                                                   Format::Assembly | Format::Colors | Format::Transparency |
                                                   Format::Layers,
                                        .describe = DescribeParasolid};

}  // namespace kvn::kernel
