// The text of one argument or result of a traced call.
#pragma once

#include <cstdint>
#include <string>
#include <type_traits>

#include <kvnlibs/result_codes.h>

namespace kvn {

std::string PointerText(const void* pointer);  // sixteen upper-case digits
std::string DoubleText(double value);          // six significant digits
std::string ResultCodeText(KVNResultCode code);

// A one-byte value is written as the byte itself, a bool as a digit; containers of texts have no text form.
template <class T> std::string TraceText(const T& value) {
  if constexpr (std::is_same_v<T, KVNResultCode>) return ResultCodeText(value);
  else if constexpr (std::is_same_v<T, bool>) return value ? "1" : "0";
  else if constexpr (std::is_same_v<T, std::string>) return PointerText(value.data());
  else if constexpr (std::is_floating_point_v<T>) return DoubleText(value);
  else if constexpr (std::is_enum_v<T>) return std::to_string(static_cast<std::underlying_type_t<T>>(value));
  else if constexpr (std::is_integral_v<T> && sizeof(T) == 1) return std::string(1, static_cast<char>(value));
  else if constexpr (std::is_integral_v<T>) return std::to_string(value);
  else if constexpr (std::is_pointer_v<T>) return PointerText(reinterpret_cast<const void*>(value));
  else if constexpr (requires { value.begin(); }) return {};
  else return PointerText(&value);  // a structure passed by value
}

// The few text parameters that are reported as their characters.
inline std::string TraceCharacters(const char* text) { return text ? text : ""; }

// Hands one call to the host's trace callback, else as a line to its message callback.
void ReportApiTrace(const char* function, uint32_t count, const std::string* arguments, const std::string* result);

}  // namespace kvn
