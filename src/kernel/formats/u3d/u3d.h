// U3D (ECMA-363): the older of the two formats that 3D PDFs carry. It holds meshes, lines and points only.
//
// Bytes in memory are read as any file is: ReadU3d(Source::Memory(".u3d", bytes), options, model).
#pragma once

#include <string>

#include "kernel/formats/formats.h"
#include "kernel/formats/write.h"

namespace kvn::kernel {

// For ReportLosses.
constexpr uint32_t kWrittenToU3d = Format::Views | Format::Animations | Format::Lines | Format::Hidden |
                                   Format::Attributes | Format::Assembly | Format::Looks | Format::Cameras |
                                   Format::Lights;

// The bytes of a complete file. Its nodes have the names that NodeNames gives (kernel/model/node_names.h). Motions that
// viewers don't play by themselves are there for those that read the file.
std::string WriteU3d(const ModelFile& model, const WriteOptions& options = {}, bool plays_motions = true);
void WriteU3d(const ModelFile& model, const WriteOptions& options, OutputFiles& files);

bool IsU3d(const Source& source);
void ReadU3d(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule kU3dModule{.recognises = IsU3d, .read = ReadU3d, .write = WriteU3d, .written = kWrittenToU3d};

}  // namespace kvn::kernel
