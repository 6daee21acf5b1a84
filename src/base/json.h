// JSON text, put together from the inside out:
//
//   JsonObject node;
//   node.Add("name", "Wheel").Add("mesh", 3);
//   nodes.Add(node);
#pragma once

#include <charconv>
#include <cmath>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace kvn {

inline std::string JsonText(std::string_view text) {
  std::string result = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') {
      result += '\\', result += c;
    } else if (static_cast<uint8_t>(c) < 0x20) {
      constexpr char kDigits[] = "0123456789abcdef";
      result.append("\\u00") += kDigits[c >> 4];
      result += kDigits[c & 15];
    } else {
      result += c;
    }
  }
  return result += '"';
}

template <class T>
requires std::is_arithmetic_v<T> std::string JsonText(T number) {
  if constexpr (std::is_same_v<T, bool>) {
    return number ? "true" : "false";
  } else if (std::is_floating_point_v<T> && !std::isfinite(static_cast<double>(number))) {
    return "null";  // JSON knows no other word for it
  } else {
    char text[32];
    return {text, std::to_chars(text, text + sizeof text, number).ptr};
  }
}

class JsonArray {
 public:
  template <class T>
  JsonArray& Add(const T& value) {
    if (size_++ > 0) text_ += ',';
    if constexpr (requires { value.Text(); }) text_ += value.Text();
    else text_ += JsonText(value);
    return *this;
  }
  template <class List>
  static JsonArray Of(const List& values) {
    JsonArray array;
    for (const auto& value : values) array.Add(value);
    return array;
  }
  size_t size() const { return size_; }
  std::string Text() const { return '[' + text_ + ']'; }

 private:
  std::string text_;
  size_t size_ = 0;
};

class JsonObject {
 public:
  template <class T>
  JsonObject& Add(std::string_view name, const T& value) {
    if (!text_.empty()) text_ += ',';
    text_ += JsonText(name) + ':';
    if constexpr (requires { value.Text(); }) text_ += value.Text();
    else text_ += JsonText(value);
    return *this;
  }
  // The format forbids empty lists.
  JsonObject& AddUnlessEmpty(std::string_view name, const JsonArray& array) {
    return array.size() > 0 ? Add(name, array) : *this;
  }
  bool IsEmpty() const { return text_.empty(); }
  std::string Text() const { return '{' + text_ + '}'; }

 private:
  std::string text_;
};

}  // namespace kvn
