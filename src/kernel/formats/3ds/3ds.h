// 3DS: chunks within chunks. Meshes stand where they belong in the scene, so a node needs no placement.
#pragma once

#include "kernel/formats/formats.h"

namespace kvn::kernel {

bool Is3ds(const Source& source);
bool MayBe3ds(const Source& source);
void Read3ds(const Source& source, const LoadOptions& options, ModelFile& model);

constexpr FormatModule k3dsModule{.recognises = Is3ds, .resembles = MayBe3ds, .read = Read3ds};

}  // namespace kvn::kernel
