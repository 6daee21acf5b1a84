// Names whose capitals don't count, with the accented, Greek and Cyrillic letters that lower_case.h leaves alone.
#pragma once

#include <string>
#include <string_view>

namespace kvn {

std::string LowerLetters(std::string_view text);

}  // namespace kvn
