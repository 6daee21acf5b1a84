// STEP files (ISO 10303-21) of the application protocols for mechanical design: 203, 214, 242.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsStep(const Source& source);                   // packed ones too
bool IsIfc(const Source& source);                    // the same syntax with other contents
FileInformation DescribeStep(const Source& source);  // and IFC files
void ReadStep(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteStep(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

uint32_t RuledOutInStep(const WriteOptions& options);

constexpr FormatModule kStepModule{.recognises = IsStep,
                                   .read = ReadStep,
                                   .write = WriteStep,
                                   .written = Format::Pmi | Format::Views | Format::Lines | Format::Hidden |
                                              Format::Files | Format::Attributes | Format::Assembly | Format::Colors |
                                              Format::Transparency | Format::Layers | Format::CoordinateSystems |
                                              Format::Cameras,
                                   .ruled_out = RuledOutInStep,
                                   .describe = DescribeStep};

}  // namespace kvn::kernel
