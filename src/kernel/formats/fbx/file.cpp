#include "kernel/formats/fbx/file.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>
#include <string>

#include "base/packing.h"
#include "base/text.h"
#include "kernel/formats/shared/bytes.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel {
namespace {

constexpr int kDeepest = 100;
constexpr std::string_view kBinaryMark = "Kaydara FBX Binary";
constexpr size_t kBinaryHead = 27;

// --- binary files: each element says where it ends, and nothing follows the last but zeros

class BinaryParser {
 public:
  BinaryParser(std::string_view file, Allowance& allowance)
      : file_(file), allowance_(allowance), is_wide_(FbxVersion(file) >= 7500) {}

  FbxElement Run() {
    FbxElement root;
    ReadBelow(kBinaryHead, file_.size(), 0, root);
    return root;
  }

 private:
  void ReadBelow(size_t at, size_t end, int depth, FbxElement& father) {
    if (depth > kDeepest) throw Unreadable{"elements within elements"};
    while (at < end) {
      Bytes rest(file_.substr(at, end - at));
      const auto number = [&] { return is_wide_ ? rest.Get<uint64_t>() : rest.Get<uint32_t>(); };
      const uint64_t element_end = number();
      number();  // of its values
      const uint64_t size = number();
      if (element_end == 0) return;
      FbxElement element;
      element.name = rest.Take(rest.Get<uint8_t>());
      element.values = rest.Take(size);
      element.allowance = &allowance_;
      const size_t below = end - rest.left();
      if (element_end > end || element_end < below) throw Unreadable{"an element ends elsewhere"};
      if (below < element_end) ReadBelow(below, element_end, depth + 1, element);
      father.below.push_back(std::move(element));
      at = element_end;
    }
  }

  const std::string_view file_;
  Allowance& allowance_;
  const bool is_wide_;
};

template <class From, class To>
std::vector<To> ArrayOf(std::string_view bytes, size_t count) {
  std::vector<To> values;
  for (const From value : Bytes(bytes).List<From>(count)) {
    if constexpr (std::is_floating_point_v<From> && std::is_integral_v<To>)
      values.push_back(std::abs(value) < 1e18 ? static_cast<To>(value) : 0);
    else values.push_back(static_cast<To>(value));
  }
  return values;
}

template <class To>
std::vector<To> BinaryArray(const FbxElement& element) {
  Bytes rest(element.values);
  if (rest.left() == 0) return {};
  const char kind = rest.Get<char>();
  if (std::string_view("dflib").find(kind) == std::string_view::npos) return {};
  const size_t count = rest.Get<uint32_t>();
  const auto is_packed = rest.Get<uint32_t>(), size = rest.Get<uint32_t>();
  std::string_view bytes = rest.Take(size);
  std::optional<std::string> unpacked;
  if (is_packed) {
    unpacked = UnpackZlib(bytes, *element.allowance);
    if (!unpacked) throw Unreadable{"a damaged array"};
    bytes = *unpacked;
  }
  return kind == 'd'   ? ArrayOf<double, To>(bytes, count)
         : kind == 'f' ? ArrayOf<float, To>(bytes, count)
         : kind == 'l' ? ArrayOf<int64_t, To>(bytes, count)
         : kind == 'i' ? ArrayOf<int32_t, To>(bytes, count)
                       : ArrayOf<uint8_t, To>(bytes, count);
}

std::vector<FbxValue> BinaryValues(std::string_view bytes) {
  Bytes rest(bytes);
  std::vector<FbxValue> values;
  while (rest.left() > 0) {
    FbxValue& value = values.emplace_back();
    const auto set = [&](auto number) {
      value.number = static_cast<double>(number);
      if constexpr (std::is_integral_v<decltype(number)>) value.integer = number;
    };
    switch (rest.Get<char>()) {
      case 'C':
        set(rest.Get<uint8_t>());
        break;
      case 'Y':
        set(rest.Get<int16_t>());
        break;
      case 'I':
        set(rest.Get<int32_t>());
        break;
      case 'L':
        set(rest.Get<int64_t>());
        break;
      case 'F':
        set(rest.Get<float>());
        break;
      case 'D':
        set(rest.Get<double>());
        break;
      case 'S':
      case 'R':
        value.text = rest.Take(rest.Get<uint32_t>());
        break;
      default:  // an array is the only value
        return values;
    }
  }
  return values;
}

// --- text files: Name: value, value { elements }

class TextParser {
 public:
  explicit TextParser(std::string_view text) : text_(text) {}

  FbxElement Run() {
    FbxElement root;
    ReadBelow(0, root);
    return root;
  }

 private:
  char Peek() {
    for (; at_ < text_.size(); ++at_) {
      if (text_[at_] == ';') at_ = std::min(text_.find('\n', at_), text_.size() - 1);
      else if (!IsSpace(text_[at_])) return text_[at_];
    }
    return 0;
  }

  static bool IsSpace(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

  void ReadBelow(int depth, FbxElement& father) {
    if (depth > kDeepest) throw Unreadable{"elements within elements"};
    for (char next = Peek(); next && next != '}'; next = Peek()) {
      const size_t colon = text_.find(':', at_);
      if (colon == std::string_view::npos) throw Unreadable{"an element expected"};
      FbxElement element;
      element.is_text = true;
      element.name = text_.substr(at_, colon - at_);
      if (element.name.find_first_of("\n{}\"") != std::string_view::npos) throw Unreadable{"an element expected"};
      at_ = colon + 1;
      ReadValues(element);
      if (at_ < text_.size() && text_[at_] == '{') {
        ++at_;
        ReadBelow(depth + 1, element);
        if (Peek() != '}') throw Unreadable{"an element expected"};
        ++at_;
      }
      father.below.push_back(std::move(element));
    }
    if (depth == 0 && Peek()) throw Unreadable{"an element expected"};
  }

  // They go on in the next line behind a comma.
  void ReadValues(FbxElement& element) {
    const size_t start = at_;
    char last = ' ';
    for (; at_ < text_.size(); ++at_) {
      const char c = text_[at_];
      if (c == '"') {
        at_ = text_.find('"', at_ + 1);
        if (at_ == std::string_view::npos) throw Unreadable{"an element expected"};
      }
      if (c == '{' || c == '}' || (c == '\n' && last != ',')) break;
      if (!IsSpace(c)) last = c;
    }
    element.values = Trimmed(text_.substr(start, at_ - start));
  }

  const std::string_view text_;
  size_t at_ = 0;
};

std::vector<FbxValue> TextValues(std::string_view rest) {
  std::vector<FbxValue> values;
  while (!rest.empty()) {
    const size_t quote = rest.find_first_not_of(" \t\r\n");
    const bool is_quoted = quote != std::string_view::npos && rest[quote] == '"';
    const size_t end = std::min(rest.find(',', is_quoted ? rest.find('"', quote + 1) : 0), rest.size());
    std::string_view text = Trimmed(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 1, rest.size()));
    FbxValue& value = values.emplace_back();
    if (is_quoted) {
      value.text = text.substr(1, text.size() - 2);
      continue;
    }
    std::from_chars(text.data(), text.data() + text.size(), value.number);
    std::from_chars(text.data(), text.data() + text.size(), value.integer);
    value.text = text;  // T, Y and such
  }
  return values;
}

template <class T>
std::vector<T> TextArray(std::string_view text) {
  std::vector<T> values;
  const char *at = text.data(), *const end = at + text.size();
  while (at < end) {
    T value{};
    const auto [next, error] = std::from_chars(at, end, value);
    if (error != std::errc::invalid_argument) values.push_back(value);
    at = std::max(next, at + 1);
  }
  return values;
}

template <class T>
std::vector<T> ArrayOf(const FbxElement& element) {
  if (!element.is_text) return BinaryArray<T>(element);
  return TextArray<T>(element.values.starts_with('*') ? element["a"].values : element.values);
}

}  // namespace

const FbxElement& FbxElement::operator[](std::string_view wanted) const {
  static const FbxElement none;
  const auto found = std::find_if(below.begin(), below.end(), [&](const FbxElement& e) { return e.name == wanted; });
  return found == below.end() ? none : *found;
}

std::vector<FbxValue> FbxElement::Values() const { return is_text ? TextValues(values) : BinaryValues(values); }

FbxValue FbxElement::Value(size_t i) const {
  const std::vector<FbxValue> all = Values();
  return i < all.size() ? all[i] : FbxValue();
}

std::vector<double> FbxElement::Numbers() const { return ArrayOf<double>(*this); }
std::vector<int64_t> FbxElement::Integers() const { return ArrayOf<int64_t>(*this); }

int64_t FbxVersion(std::string_view content) {
  if (content.starts_with(kBinaryMark)) return LittleEndian<uint32_t>(content, kBinaryHead - 4);
  constexpr std::string_view kName = "FBXVersion:";
  const size_t at = content.find(kName);
  const std::vector<int64_t> numbers =
      at == std::string_view::npos ? std::vector<int64_t>() : TextArray<int64_t>(content.substr(at + kName.size(), 12));
  return numbers.empty() ? 0 : numbers[0];
}

FbxElement ParseFbx(std::string_view content, Allowance& allowance) {
  return content.starts_with(kBinaryMark) ? BinaryParser(content, allowance).Run() : TextParser(content).Run();
}

}  // namespace kvn::kernel
