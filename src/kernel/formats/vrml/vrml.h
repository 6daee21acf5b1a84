// VRML 1.0, VRML 97 and its successor X3D, which says the same in XML.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool IsVrml(const Source& source);
void ReadVrml(const Source& source, const LoadOptions& options, ModelFile& model);
void WriteVrml(const ModelFile& model, const WriteOptions& options, OutputFiles& files);
void WriteX3d(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

constexpr FormatModule kVrmlModule{
    .recognises = IsVrml,
    .read = ReadVrml,
    .write = WriteVrml,
    .written = Format::Lines | Format::Hidden | Format::Assembly | Format::Looks | Format::Cameras};
constexpr FormatModule kX3dModule{.write = WriteX3d,
                                  .written = Format::Lines | Format::Hidden | Format::Attributes | Format::Assembly |
                                             Format::Looks | Format::Cameras};

}  // namespace kvn::kernel
