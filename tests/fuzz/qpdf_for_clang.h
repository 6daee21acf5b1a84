// Clang looks at the destructor of a vector of JSON as soon as qpdf's header has one, where JSON isn't whole yet. Declared
// like this it stays where it is: in qpdf.
#pragma once

#include <vector>

class JSON;

#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wundefined-inline"
template <>
constexpr std::vector<JSON>::~vector() noexcept;
#pragma clang diagnostic pop
