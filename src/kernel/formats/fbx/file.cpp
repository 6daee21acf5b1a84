#include "kernel/formats/fbx/file.h"

#include <zlib.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string>

#include "base/text.h"
#include "kernel/formats/formats.h"

namespace kvn::kernel {
namespace {

constexpr int kDeepest = 100;
constexpr std::string_view kBinaryMark = "Kaydara FBX Binary";
constexpr size_t kBinaryHead = 27;

template <class T>
T Take(std::string_view& bytes) {
  T value;
  if (bytes.size() < sizeof value) throw ReadFailure{};
  std::memcpy(&value, bytes.data(), sizeof value);
  bytes.remove_prefix(sizeof value);
  return value;
}

std::string_view Take(std::string_view& bytes, size_t size) {
  if (bytes.size() < size) throw ReadFailure{};
  const std::string_view taken = bytes.substr(0, size);
  bytes.remove_prefix(size);
  return taken;
}

// --- binary files: each element says where it ends, and nothing follows the last but zeros

class BinaryParser {
 public:
  explicit BinaryParser(std::string_view file) : file_(file), is_wide_(FbxVersion(file) >= 7500) {}

  FbxElement Run() {
    FbxElement root;
    ReadBelow(kBinaryHead, file_.size(), 0, root);
    return root;
  }

 private:
  void ReadBelow(size_t at, size_t end, int depth, FbxElement& father) {
    if (depth > kDeepest) throw ReadFailure{};
    while (at < end) {
      std::string_view rest = file_.substr(at, end - at);
      const auto number = [&] { return is_wide_ ? Take<uint64_t>(rest) : Take<uint32_t>(rest); };
      const uint64_t element_end = number();
      number();  // of its values
      const uint64_t size = number();
      if (element_end == 0) return;
      FbxElement element;
      element.name = Take(rest, Take<uint8_t>(rest));
      element.values = Take(rest, size);
      const auto below = static_cast<size_t>(rest.data() - file_.data());
      if (element_end > end || element_end < below) throw ReadFailure{};
      if (below < element_end) ReadBelow(below, element_end, depth + 1, element);
      father.below.push_back(std::move(element));
      at = element_end;
    }
  }

  const std::string_view file_;
  const bool is_wide_;
};

// Unpacked arrays may be a thousand times as large; those of real files are not.
template <class From, class To>
std::vector<To> ArrayOf(std::string_view bytes, size_t count) {
  std::vector<To> values;
  if (bytes.size() / sizeof(From) < count) throw ReadFailure{};
  values.reserve(count);
  for (size_t i = 0; i < count; ++i) {
    const From value = Take<From>(bytes);
    if constexpr (std::is_floating_point_v<From> && std::is_integral_v<To>)
      values.push_back(std::abs(value) < 1e18 ? static_cast<To>(value) : 0);
    else values.push_back(static_cast<To>(value));
  }
  return values;
}

template <class To>
std::vector<To> BinaryArray(std::string_view values) {
  if (values.empty()) return {};
  const char kind = Take<char>(values);
  const size_t each = kind == 'd' || kind == 'l' ? 8 : kind == 'f' || kind == 'i' ? 4 : kind == 'b' ? 1 : 0;
  if (each == 0) return {};
  const size_t count = Take<uint32_t>(values);
  const auto is_packed = Take<uint32_t>(values), size = Take<uint32_t>(values);
  std::string_view bytes = Take(values, size);
  std::string unpacked;
  if (is_packed) {
    if (count * each > (size_t{32} << 20) + 100 * bytes.size()) throw ReadFailure{};
    unpacked.resize(count * each);
    uLongf unpacked_size = unpacked.size();
    if (uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &unpacked_size,
                   reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()) != Z_OK)
      throw ReadFailure{};
    bytes = std::string_view(unpacked).substr(0, unpacked_size);
  }
  return kind == 'd'   ? ArrayOf<double, To>(bytes, count)
         : kind == 'f' ? ArrayOf<float, To>(bytes, count)
         : kind == 'l' ? ArrayOf<int64_t, To>(bytes, count)
         : kind == 'i' ? ArrayOf<int32_t, To>(bytes, count)
                       : ArrayOf<uint8_t, To>(bytes, count);
}

std::vector<FbxValue> BinaryValues(std::string_view rest) {
  std::vector<FbxValue> values;
  while (!rest.empty()) {
    FbxValue& value = values.emplace_back();
    const auto set = [&](auto number) {
      value.number = static_cast<double>(number);
      if constexpr (std::is_integral_v<decltype(number)>) value.integer = number;
    };
    switch (Take<char>(rest)) {
      case 'C':
        set(Take<uint8_t>(rest));
        break;
      case 'Y':
        set(Take<int16_t>(rest));
        break;
      case 'I':
        set(Take<int32_t>(rest));
        break;
      case 'L':
        set(Take<int64_t>(rest));
        break;
      case 'F':
        set(Take<float>(rest));
        break;
      case 'D':
        set(Take<double>(rest));
        break;
      case 'S':
      case 'R':
        value.text = Take(rest, Take<uint32_t>(rest));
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
    if (depth > kDeepest) throw ReadFailure{};
    for (char next = Peek(); next && next != '}'; next = Peek()) {
      const size_t colon = text_.find(':', at_);
      if (colon == std::string_view::npos) throw ReadFailure{};
      FbxElement element;
      element.is_text = true;
      element.name = text_.substr(at_, colon - at_);
      if (element.name.find_first_of("\n{}\"") != std::string_view::npos) throw ReadFailure{};
      at_ = colon + 1;
      ReadValues(element);
      if (at_ < text_.size() && text_[at_] == '{') {
        ++at_;
        ReadBelow(depth + 1, element);
        if (Peek() != '}') throw ReadFailure{};
        ++at_;
      }
      father.below.push_back(std::move(element));
    }
    if (depth == 0 && Peek()) throw ReadFailure{};
  }

  // They go on in the next line behind a comma.
  void ReadValues(FbxElement& element) {
    const size_t start = at_;
    char last = ' ';
    for (; at_ < text_.size(); ++at_) {
      const char c = text_[at_];
      if (c == '"') {
        at_ = text_.find('"', at_ + 1);
        if (at_ == std::string_view::npos) throw ReadFailure{};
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
  if (!element.is_text) return BinaryArray<T>(element.values);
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
  if (content.starts_with(kBinaryMark)) {
    std::string_view version = content.substr(std::min(content.size(), kBinaryHead - 4));
    return Take<uint32_t>(version);
  }
  constexpr std::string_view kName = "FBXVersion:";
  const size_t at = content.find(kName);
  const std::vector<int64_t> numbers =
      at == std::string_view::npos ? std::vector<int64_t>() : TextArray<int64_t>(content.substr(at + kName.size(), 12));
  return numbers.empty() ? 0 : numbers[0];
}

FbxElement ParseFbx(std::string_view content) {
  return content.starts_with(kBinaryMark) ? BinaryParser(content).Run() : TextParser(content).Run();
}

}  // namespace kvn::kernel
