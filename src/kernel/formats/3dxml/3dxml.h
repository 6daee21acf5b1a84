// 3DXML: the structure of an assembly with the meshes of its parts, packed into one file.
//
// Newer files may hold shapes in a binary form that nothing public describes; these are reported.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool Is3dxml(const Source& source);
FileInformation Describe3dxml(const Source& source);
void Read3dxml(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule k3dxmlModule{.recognises = Is3dxml, .read = Read3dxml, .describe = Describe3dxml};

}  // namespace kvn::kernel
