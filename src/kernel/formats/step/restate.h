// Open CASCADE knows few of the ways in which files write their annotations, and drops what it doesn't know.
#pragma once

#include <string>
#include <string_view>

namespace kvn::kernel {

// The name of a set of lines each of which is a filled triangle: how sets of triangles are stated anew.
inline constexpr std::string_view kTriangleSet = "triangles";

// What the name of a set ends with that is moved as a whole, before the number of the placement.
inline constexpr std::string_view kPlacedBy = " placed by #";

// States annotations by entities that Open CASCADE knows. Answers the content itself when it has no annotations, else
// what is put into the buffer.
std::string_view WithKnownAnnotations(std::string_view content, std::string& buffer);

}  // namespace kvn::kernel
