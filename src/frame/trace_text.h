// The text of one argument or result of a traced call.
#pragma once

#include <cstdint>
#include <string>
#include <type_traits>

#include <kvnlibs/result_codes.h>

#include "frame/reference.h"

namespace kvn {

std::string PointerText(const void* pointer);  // sixteen upper-case digits
std::string DoubleText(double value);          // six significant digits
std::string ResultCodeText(KVNResultCode code);

// A one-byte value is written as the byte itself, a bool as a digit; containers of texts have no text form.
template <class T>
std::string TraceText(const T& value) {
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

// Where a value of a call stands, and how it becomes text: the text is made in one place, not at each function.
struct TracedValue {
  const void* value = nullptr;
  std::string (*text)(const void*) = nullptr;
};

template <class T>
TracedValue Traced(const T& value) {
  // One function for all pointers.
  using Stored = std::conditional_t<std::is_pointer_v<T>, const void*, T>;
  return {AsPassed(&value), [](const void* stored) {
            return stored ? TraceText(*static_cast<const Stored*>(stored)) : std::string("0");
          }};
}
template <class C>
TracedValue TracedCharacters(C* const& text) {
  return {&text, [](const void* stored) { return TraceCharacters(*static_cast<const char* const*>(stored)); }};
}

// Hands one call to the host's trace callback, else as a line to its message callback. The result is null for functions
// without one.
void ReportApiTrace(const char* function, uint32_t count, const std::string* arguments, const std::string* result);
// The same with texts yet to be made. The call has been made: a report that runs out of memory changes nothing about
// it.
void ReportCall(const char* function, uint32_t count, const TracedValue* arguments, const TracedValue* result) noexcept;

}  // namespace kvn
