// A list that grows at its end while others read it: elements never move.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <memory>
#include <utility>

namespace kvn {

template <class T>
class StableList {
 public:
  uint32_t size() const { return size_.load(std::memory_order_acquire); }
  T& operator[](uint32_t i) const {
    const uint32_t block = BlockOf(i);
    return blocks_[block][i - FirstOf(block)];
  }

  // One thread at a time.
  void Append(T value) {
    const uint32_t i = size(), block = BlockOf(i);
    if (!blocks_[block]) blocks_[block] = std::make_unique<T[]>(kFirstBlock << block);
    (*this)[i] = std::move(value);
    size_.store(i + 1, std::memory_order_release);
  }
  // Drops the elements from this one on, when nobody reads them.
  void Shrink(uint32_t size) {
    for (uint32_t i = size; i < this->size(); ++i) (*this)[i] = T();
    size_.store(std::min(size, this->size()), std::memory_order_release);
  }

 private:
  // Each block is as long as all before it, and 64 more.
  static constexpr uint32_t kFirstBlock = 64;
  static uint32_t BlockOf(uint32_t i) { return std::bit_width(i / kFirstBlock + 1) - 1; }
  static uint32_t FirstOf(uint32_t block) { return kFirstBlock * ((1u << block) - 1); }

  std::unique_ptr<T[]> blocks_[26];
  std::atomic<uint32_t> size_{0};
};

}  // namespace kvn
