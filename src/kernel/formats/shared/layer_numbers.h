// Numbers for layers that files know by name.
#pragma once

#include <charconv>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "kernel/object/entity.h"

namespace kvn::kernel {

// Layers are numbers to hosts. Names that are numbers keep them, the others get free ones, or those that a file states.
class LayerNumbers {
 public:
  uint16_t NumberOf(const std::string& name, std::optional<uint16_t> stated = {}) {
    const auto [entry, is_new] = numbers_.try_emplace(name, Graphics::kNone);
    if (!is_new) return entry->second;
    uint16_t number = Graphics::kNone;
    const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), number);
    if (stated && !used_.contains(*stated)) {
      number = *stated;
    } else if (error != std::errc() || *end || number == Graphics::kNone) {
      while (used_.contains(next_)) ++next_;
      number = next_;
    }
    used_.insert(number);
    return entry->second = number;
  }
  std::map<std::string, uint16_t> Release() { return std::move(numbers_); }

 private:
  std::map<std::string, uint16_t> numbers_;
  std::set<uint16_t> used_;
  uint16_t next_ = 0;
};

}  // namespace kvn::kernel
