#include "kernel/formats/gltf/json_value.h"

#include <charconv>

#include "base/text.h"
#include "kernel/formats/formats.h"

namespace kvn::kernel {
namespace {

constexpr int kDeepest = 200;

class Parser {
 public:
  explicit Parser(std::string_view text) : text_(text) {}

  JsonValue Run() {
    JsonValue value = Value(0);
    if (Peek()) throw ReadFailure{};
    return value;
  }

 private:
  // The next character that counts; 0 at the end.
  char Peek() {
    at_ = std::min(text_.find_first_not_of(" \t\r\n", at_), text_.size());
    return at_ < text_.size() ? text_[at_] : '\0';
  }
  bool Take(char c) {
    if (Peek() != c) return false;
    ++at_;
    return true;
  }
  void Expect(std::string_view word) {
    if (text_.substr(at_, word.size()) != word) throw ReadFailure{};
    at_ += word.size();
  }

  JsonValue Value(int depth) {
    if (depth > kDeepest) throw ReadFailure{};
    switch (Peek()) {
      case '{':
        return {Members(depth)};
      case '[':
        return {Elements(depth)};
      case '"':
        return {Text()};
      case 't':
        Expect("true");
        return {true};
      case 'f':
        Expect("false");
        return {false};
      case 'n':
        Expect("null");
        return {};
      default:
        return {Number()};
    }
  }

  JsonValue::Object Members(int depth) {
    JsonValue::Object members;
    ++at_;
    for (bool first = true; !Take('}'); first = false) {
      if ((!first && !Take(',')) || Peek() != '"') throw ReadFailure{};
      std::string name = Text();
      if (!Take(':')) throw ReadFailure{};
      members.insert_or_assign(std::move(name), Value(depth + 1));
    }
    return members;
  }

  JsonValue::Array Elements(int depth) {
    JsonValue::Array elements;
    ++at_;
    for (bool first = true; !Take(']'); first = false) {
      if (!first && !Take(',')) throw ReadFailure{};
      elements.push_back(Value(depth + 1));
    }
    return elements;
  }

  double Number() {
    double number = 0;
    const auto [end, error] = std::from_chars(text_.data() + at_, text_.data() + text_.size(), number);
    if (error == std::errc::invalid_argument) throw ReadFailure{};
    at_ = end - text_.data();
    return number;
  }

  std::string Text() {
    std::string text;
    for (++at_;; ++at_) {
      if (at_ >= text_.size()) throw ReadFailure{};
      const char c = text_[at_];
      if (c == '"') break;
      if (c == '\\') AppendEscape(text);
      else text += c;
    }
    ++at_;
    return ToUtf8(text);
  }

  void AppendEscape(std::string& text) {
    if (++at_ >= text_.size()) throw ReadFailure{};
    static constexpr std::string_view kLetters = "bfnrt", kMeanings = "\b\f\n\r\t";
    if (const size_t letter = kLetters.find(text_[at_]); letter != std::string_view::npos) {
      text += kMeanings[letter];
    } else if (text_[at_] != 'u') {
      text += text_[at_];
    } else {
      // Characters beyond 0xFFFF come as two units.
      std::u16string units;
      do {
        uint16_t unit = 0;
        if (at_ + 5 > text_.size()) throw ReadFailure{};
        std::from_chars(text_.data() + at_ + 1, text_.data() + at_ + 5, unit, 16);
        units += static_cast<char16_t>(unit);
        at_ += 4;
      } while (units.size() == 1 && units[0] >= 0xD800 && units[0] < 0xDC00 && text_.substr(at_ + 1, 2) == "\\u" &&
               (at_ += 2));
      text += Utf16ToUtf8(units).value_or("?");
    }
  }

  const std::string_view text_;
  size_t at_ = 0;
};

const JsonValue kNull;

// Something empty for values of another type.
template <class T>
const T& As(const JsonValue& value) {
  static const T kNone{};
  const T* const found = std::get_if<T>(&value.value);
  return found ? *found : kNone;
}

}  // namespace

const JsonValue::Array& JsonValue::items() const { return As<Array>(*this); }
const JsonValue::Object& JsonValue::members() const { return As<Object>(*this); }
const std::string& JsonValue::Text() const { return As<std::string>(*this); }
bool JsonValue::Bool() const { return As<bool>(*this); }

const JsonValue& JsonValue::operator[](std::string_view name) const {
  const auto member = members().find(name);
  return member == members().end() ? kNull : member->second;
}

const JsonValue& JsonValue::operator[](size_t i) const { return i < items().size() ? items()[i] : kNull; }

double JsonValue::NumberOr(double otherwise) const {
  const double* const number = std::get_if<double>(&value);
  return number ? *number : otherwise;
}

uint32_t JsonValue::Index() const {
  const double number = NumberOr(-1);
  return number >= 0 && number < kNoIndex ? static_cast<uint32_t>(number) : kNoIndex;
}

JsonValue ParseJson(std::string_view text) { return Parser(text).Run(); }

}  // namespace kvn::kernel
