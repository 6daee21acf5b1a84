// Numbers for layers that files know by name.
#pragma once

#include <charconv>
#include <map>
#include <set>
#include <string>

#include "kernel/object/entity.h"

namespace kvn::kernel {

// Layers are numbers to hosts. Names that are numbers keep them, others get the one that the file has beside, or a free
// one.
class LayerNumbers {
 public:
  uint16_t NumberOf(const std::string& name, const std::string& beside = {}) {
    const auto [entry, is_new] = numbers_.try_emplace(name, Graphics::kNone);
    if (!is_new) return entry->second;
    uint16_t number = NumberIn(name);
    if (number == Graphics::kNone) number = NumberIn(beside);
    if (number == Graphics::kNone || (used_.contains(number) && NumberIn(name) != number)) {
      while (used_.contains(next_)) ++next_;
      number = next_;
    }
    used_.insert(number);
    return entry->second = number;
  }
  std::map<std::string, uint16_t> Release() { return std::move(numbers_); }

 private:
  // None unless the text is one.
  static uint16_t NumberIn(const std::string& text) {
    uint16_t number = Graphics::kNone;
    const char* const end = text.data() + text.size();
    const auto [last, error] = std::from_chars(text.data(), end, number);
    return error == std::errc() && last == end ? number : Graphics::kNone;
  }

  std::map<std::string, uint16_t> numbers_;
  std::set<uint16_t> used_;
  uint16_t next_ = 0;
};

}  // namespace kvn::kernel
