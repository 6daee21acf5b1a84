// The interface tables: each folder lists the functions it implements, and the four variants of a function follow from
// its type alone.
//
//   std::span<const InterfaceRow> GeometryFunctions() {
//     static const InterfaceRow rows[] = {KVN_INTERFACE(KVNCrvLineGet), KVN_INTERFACE(KVNCrvLineCreate)};
//     return rows;
//   }
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "frame/interface_lock.h"
#include "trace/trace_text.h"

namespace kvn {

struct InterfaceRow {
  std::string_view name;
  void* variants[4];  // plain, serialised, traced, traced and serialised
};

template <size_t N>
struct Literal {
  char text[N];
  constexpr Literal(const char (&t)[N]) { std::copy_n(t, N, text); }
};

// Characters: bit i set when parameter i, counted from 0, is a text that the trace shows as its characters.
template <Literal Name, uint32_t Characters, auto Function>
struct Call;

template <Literal Name, uint32_t Characters, class Result, class... Args, Result (*Function)(Args...)>
struct Call<Name, Characters, Function> {
  // A busy library answers at once, except for the few functions that have no result code to say so with.
  static Result Serialised(Args... args) {
    if constexpr (std::is_same_v<Result, KVNResultCode>) {
      const InterfaceLock lock(InterfaceLock::GiveUp);
      return lock ? Function(args...) : KVN_LOCKED_LIBRARY;
    } else {
      const InterfaceLock lock(InterfaceLock::Wait);
      return Function(args...);
    }
  }

  template <Result (*Callee)(Args...)>
  static Result Traced(Args... args) {
    if constexpr (std::is_void_v<Result>) {
      Callee(args...);
      Report(nullptr, args...);
    } else {
      const Result result = Callee(args...);
      Report(&result, args...);
      return result;
    }
  }

 private:
  template <size_t I, class T>
  static TracedValue Value(const T& value) {
    if constexpr ((Characters >> I & 1) != 0) return TracedCharacters(value);
    else return kvn::Traced(value);
  }

  static void Report(const Result* result, const std::remove_reference_t<Args>&... args) noexcept {
    [&]<size_t... I>(std::index_sequence<I...>) {
      const TracedValue values[] = {Value<I>(args)..., {}};
      if constexpr (std::is_void_v<Result>) {
        ReportCall(Name.text, sizeof...(Args), values, nullptr);
      } else {
        const TracedValue result_value = kvn::Traced(*result);
        ReportCall(Name.text, sizeof...(Args), values, &result_value);
      }
    }
    (std::index_sequence_for<Args...>());
  }
};

template <Literal Name, uint32_t Characters, auto Function>
InterfaceRow MakeRow() {
  using C = Call<Name, Characters, Function>;
  return {Name.text,
          {reinterpret_cast<void*>(Function), reinterpret_cast<void*>(&C::Serialised),
           reinterpret_cast<void*>(&C::template Traced<Function>),
           reinterpret_cast<void*>(&C::template Traced<&C::Serialised>)}};
}

// A function that is plain in every mode.
template <auto Function>
InterfaceRow MakePlainRow(std::string_view name) {
  void* const function = reinterpret_cast<void*>(Function);
  return {name, {function, function, function, function}};
}

#define KVN_INTERFACE(function) ::kvn::MakeRow<#function, 0, &function>()
#define KVN_INTERFACE_ALIAS(name, function) ::kvn::MakeRow<#name, 0, &function>()
#define KVN_INTERFACE_WITH_TEXT(function, characters) ::kvn::MakeRow<#function, characters, &function>()
#define KVN_INTERFACE_PLAIN(function) ::kvn::MakePlainRow<&function>(#function)

std::span<const InterfaceRow> FrameFunctions();
std::span<const InterfaceRow> IoFunctions();
std::span<const InterfaceRow> ModelFunctions();
std::span<const InterfaceRow> GeometryFunctions();
std::span<const InterfaceRow> ToolsFunctions();
std::span<const InterfaceRow> DumpFunctions();
std::span<const InterfaceRow> PdfFunctions();
std::span<const InterfaceRow> WebFunctions();

// The tables of all folders.
inline auto AllFunctions() {
  return std::array{FrameFunctions(), IoFunctions(),   ModelFunctions(), GeometryFunctions(),
                    ToolsFunctions(), DumpFunctions(), PdfFunctions(),   WebFunctions()};
}

}  // namespace kvn
