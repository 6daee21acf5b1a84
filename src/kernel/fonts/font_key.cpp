#include "kernel/fonts/font_key.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace kvn::kernel::fonts {
namespace {

// A handful of fonts per process: looking through them costs nothing.
template <class T>
class Numbers {
 public:
  uint32_t NumberOf(const T& value) {
    const auto found = std::find(values_.begin(), values_.end(), value);
    if (found == values_.end()) return values_.push_back(value), static_cast<uint32_t>(values_.size() - 1);
    return static_cast<uint32_t>(found - values_.begin());
  }
  const T* At(uint32_t number) const { return number < values_.size() ? &values_[number] : nullptr; }

 private:
  std::vector<T> values_;
};

std::mutex mutex;
Numbers<std::pair<std::string, uint32_t>> families;  // with their character set
Numbers<uint16_t> sizes;

}  // namespace

FontKey KeyOf(const Font& font) {
  const std::scoped_lock lock(mutex);
  return {families.NumberOf({font.family, font.character_set}), 0, sizes.NumberOf(font.size), font.attributes};
}

std::optional<Font> FontOf(const FontKey& key) {
  const std::scoped_lock lock(mutex);
  const auto* const family = families.At(key.family);
  const uint16_t* const size = sizes.At(key.size);
  if (!family || !size || key.style != 0) return std::nullopt;
  return Font{family->first, family->second, *size, key.attributes};
}

}  // namespace kvn::kernel::fonts
