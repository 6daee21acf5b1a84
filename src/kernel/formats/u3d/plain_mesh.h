// The mesh of widespread 3D PDF tools, an extension of the format: plain bytes, its arrays packed each in the way that
// suits it. Only read.
#pragma once

#include "kernel/formats/u3d/resource.h"

namespace kvn::kernel::u3d {

// Files announce the extension by this name, with the type that its blocks have.
inline constexpr std::string_view kPlainMeshName = "RHAdobeMeshResource";

Resource ReadPlainMesh(BlockReader& in);  // behind the name; throws Unreadable

// One of its arrays of integers.
std::vector<uint32_t> ReadPackedIntegers(BlockReader& in, uint64_t count);

}  // namespace kvn::kernel::u3d
