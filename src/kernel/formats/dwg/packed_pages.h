// The two ways in which pages of a drawing file are packed. Both give as many bytes as were asked for, or throw Unreadable.
#pragma once

#include <string>
#include <string_view>

namespace kvn::kernel::dwg {

std::string Unpacked(std::string_view packed, size_t size);
std::string UnpackedOf2007(std::string_view packed, size_t size);

}  // namespace kvn::kernel::dwg
