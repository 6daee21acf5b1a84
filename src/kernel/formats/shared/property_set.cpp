#include "kernel/formats/shared/property_set.h"

#include <algorithm>
#include <unordered_map>

#include "base/stored_text.h"
#include "base/text.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel {
namespace {

constexpr int kUtf16 = 1200, kUtf8 = 65001;

std::string TextFrom(std::string_view bytes, int code_page) {
  if (code_page == kUtf16) return FromUtf16(bytes);
  bytes = bytes.substr(0, bytes.find('\0'));
  return code_page == kUtf8 ? std::string(bytes) : FromCodePage(bytes, code_page).value_or(ToUtf8(bytes));
}

// One set; all offsets count from its start.
class SetReader {
 public:
  explicit SetReader(std::string_view set) : set_(set) {}

  void AddTo(std::vector<FileProperty>& properties) {
    constexpr uint32_t kNames = 0, kCodePage = 1;
    const size_t count = std::min<size_t>(Number(4), set_.size() / 8);
    std::vector<std::pair<uint32_t, uint32_t>> places;  // numbers and offsets
    for (size_t i = 0; i < count; ++i) places.emplace_back(Number(8 + 8 * i), Number(12 + 8 * i));
    for (const auto& [number, at] : places)
      if (number == kCodePage) code_page_ = LittleEndian<uint16_t>(set_, size_t{at} + 4);
    if (const auto names = std::ranges::find(places, kNames, &std::pair<uint32_t, uint32_t>::first);
        names != places.end())
      ReadNames(names->second);
    for (const auto& [number, at] : places) {
      if (number == kNames || number == kCodePage) continue;
      FileProperty property{number, {}, ValueAt(at)};
      if (property.value.index() == 0) continue;
      if (const auto name = names_.find(number); name != names_.end()) property.name = name->second;
      properties.push_back(std::move(property));
    }
  }

 private:
  uint32_t Number(size_t at) const { return LittleEndian<uint32_t>(set_, at); }

  // A property may have several: then the first counts.
  void ReadNames(size_t at) {
    const uint32_t count = Number(at);
    at += 4;
    for (uint32_t i = 0; i < count && at + 8 <= set_.size(); ++i) {
      const uint32_t number = Number(at);
      const bool is_wide = code_page_ == kUtf16;
      const size_t size = size_t{Number(at + 4)} * (is_wide ? 2 : 1);
      names_.try_emplace(number, TextFrom(set_.substr(at + 8, size), code_page_));
      at += 8 + (is_wide ? (size + 3) / 4 * 4 : size);
    }
  }

  decltype(AttributeValue::value) ValueAt(size_t at) {
    enum Type : uint32_t { Short = 2, Long = 3, Real = 5, Bool = 11, Text = 30, WideText = 31, Time = 64 };
    const size_t value = at + 4;
    if (value >= set_.size()) return {};
    switch (Number(at)) {
      case Short:
        return int32_t{LittleEndian<int16_t>(set_, value)};
      case Long:
        return LittleEndian<int32_t>(set_, value);
      case Real:
        return RealValue{LittleEndian<double>(set_, value)};
      case Bool:
        return int32_t{LittleEndian<int16_t>(set_, value) != 0};
      case Text:
        return TextAt(value, Number(value), code_page_);
      case WideText:
        return TextAt(value, size_t{Number(value)} * 2, kUtf16);
      case Time:
        return TimeAt(value);
      default:
        return {};
    }
  }

  // Nothing for what is no time: durations have the same type, and count from 1601 too.
  decltype(AttributeValue::value) TimeAt(size_t at) const {
    constexpr uint64_t kTicks = 10'000'000, k1970 = 11'644'473'600;
    const uint64_t seconds = LittleEndian<uint64_t>(set_, at) / kTicks;
    if (seconds <= k1970 || seconds - k1970 > UINT32_MAX) return {};
    return TimeValue{static_cast<uint32_t>(seconds - k1970)};
  }

  // No two share their bytes, unless somebody wants to fill all memory.
  std::string TextAt(size_t at, size_t size, int code_page) {
    const std::string_view bytes = set_.substr(std::min(at + 4, set_.size()), size);
    if (bytes.size() > left_) return {};
    left_ -= bytes.size();
    return TextFrom(bytes, code_page);
  }

  const std::string_view set_;
  size_t left_ = set_.size();
  int code_page_ = 1252;
  std::unordered_map<uint32_t, std::string> names_;
};

}  // namespace

std::vector<FileProperty> ReadProperties(std::string_view stream) {
  constexpr size_t kHeader = 28, kEntry = 20, kOffset = 16;
  std::vector<FileProperty> properties;
  const uint32_t most = 2;  // no program writes more
  for (uint32_t i = 0; i < std::min(LittleEndian<uint32_t>(stream, kHeader - 4), most); ++i) {
    const auto start = LittleEndian<uint32_t>(stream, kHeader + i * kEntry + kOffset);
    if (start < stream.size()) SetReader(stream.substr(start)).AddTo(properties);
  }
  return properties;
}

void AddAttribute(FileProperty property, Entity& entity) {
  const auto* const text = std::get_if<std::string>(&property.value);
  if (property.name.empty() || (text && text->empty())) return;
  entity.AddAttribute(std::move(property.name)).values.push_back({{}, std::move(property.value)});
}

}  // namespace kvn::kernel
