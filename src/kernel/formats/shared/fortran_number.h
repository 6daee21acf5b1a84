// Numbers as Fortran writes them: "+1.5D+03".
#pragma once

#include <charconv>
#include <cmath>

namespace kvn::kernel {

// Answers what std::from_chars does.
inline std::from_chars_result FromFortran(const char* begin, const char* end, double& number) {
  if (begin < end && *begin == '+') ++begin;
  std::from_chars_result result = std::from_chars(begin, end, number);
  if (result.ec != std::errc() || result.ptr == end || (*result.ptr != 'D' && *result.ptr != 'd')) return result;
  const char* const sign = result.ptr + 1;
  int exponent = 0;
  result = std::from_chars(sign < end && *sign == '+' ? sign + 1 : sign, end, exponent);
  number *= std::pow(10., exponent);
  return result;
}

}  // namespace kvn::kernel
