// ACIS files. Written is the text of version 4: bodies with planes, cones, spheres, tori, splines; curves and points; names
// and colours. Read are text and binary ones of all versions.
#pragma once

#include <string>

#include "kernel/formats/formats.h"

namespace kvn::kernel {

class RepresentationItem;

bool IsAcis(const Source& source);
void ReadAcis(const Source& source, const LoadOptions& options, ModelFile& model);
FileInformation DescribeAcis(const Source& source);

// One body for each place of an item; throws WriteFailure when there is none but meshes.
std::string ToAcis(const ModelFile& model, const WriteOptions& options);

// The item alone, as it lies in its part. Lengths are multiplied by the scale.
std::string ToAcis(const RepresentationItem& item, double scale);

void WriteAcis(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

constexpr FormatModule kAcisModule{.recognises = IsAcis,
                                   .read = ReadAcis,
                                   .write = WriteAcis,
                                   .written = Format::Lines | Format::Colors,
                                   .describe = DescribeAcis,
                                   .always_meshed = true};

}  // namespace kvn::kernel
