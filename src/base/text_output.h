#pragma once

#include <charconv>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/files.h"

namespace kvn {

struct WriteFailure {};

// Text and bytes on their way to a file. A failure throws WriteFailure, and so does the host's wish to stop.
class TextOutput {
 public:
  explicit TextOutput(OutputFile& file) : file_(file) {}

  TextOutput& operator<<(std::string_view text) {
    buffer_.append(text);
    if (buffer_.size() > kBlock) Flush();
    return *this;
  }
  TextOutput& operator<<(const char* text) { return *this << std::string_view(text); }
  TextOutput& operator<<(char c) { return *this << std::string_view(&c, 1); }
  // Numbers as the shortest text that reads back the same.
  template <class T>
  requires std::is_arithmetic_v<T> TextOutput& operator<<(T number) {
    char text[32];
    return *this << std::string_view(text, std::to_chars(text, text + sizeof text, number).ptr - text);
  }
  void Flush();

 private:
  static constexpr size_t kBlock = 1 << 20;
  OutputFile& file_;
  std::string buffer_;
};

}  // namespace kvn
