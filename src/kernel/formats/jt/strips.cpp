/*
 * Joins triangles into strips greedily. The constructor pairs the sides that two triangles share,
 * and Run then starts at the unused triangles with the fewest neighbours, tries a strip from each
 * of their three sides and keeps the longest. A side is named by the corner it begins at, so side
 * / 3 is its triangle. Run moves the result out, so a Stripper serves once.
 */
#include "kernel/formats/jt/strips.h"

#include <algorithm>
#include <array>

#include "kernel/object/object.h"

namespace kvn::kernel::jt {
namespace {

class Stripper {
 public:
  explicit Stripper(std::span<const uint32_t> corners)
      : corners_(corners), other_side_(corners.size(), kNoIndex), is_used_(corners.size() / 3) {
    struct Side {
      uint32_t low, high, corner;
      auto operator<=>(const Side&) const = default;
    };
    std::vector<Side> sides;
    sides.reserve(corners.size());
    for (uint32_t i = 0; i < corners.size(); ++i) {
      // With the lower index first, the same side of two triangles sorts together though they run
      // along it in opposite directions.
      const auto [low, high] = std::minmax({corners[i], corners[Next(i)]});
      sides.push_back({low, high, i});
    }
    std::ranges::sort(sides);
    for (size_t i = 1; i < sides.size(); ++i) {
      const uint32_t a = sides[i - 1].corner, b = sides[i].corner;
      if (sides[i - 1].low != sides[i].low || sides[i - 1].high != sides[i].high) continue;
      // Equal first corners mean that both run the same way, so their orientations clash and they
      // aren't joined. A side gets one partner at most, even where three or more triangles meet.
      if (corners[a] != corners[b] && other_side_[a] == kNoIndex) other_side_[a] = b, other_side_[b] = a;
    }
  }

  TriangleStrips Run() {
    // Triangles with few neighbours are hard to reach later.
    std::array<std::vector<uint32_t>, 4> by_neighbours;
    for (uint32_t i = 0; i < is_used_.size(); ++i) by_neighbours[NeighboursOf(i)].push_back(i);
    for (const std::vector<uint32_t>& triangles : by_neighbours)
      for (const uint32_t triangle : triangles)
        if (!is_used_[triangle]) AddLongest(triangle);
    // Closes the last strip. Without triangles this leaves a single 0.
    result_.starts.push_back(static_cast<int32_t>(result_.corners.size()));
    return std::move(result_);
  }

 private:
  static uint32_t Next(uint32_t i) { return i % 3 == 2 ? i - 2 : i + 1; }

  uint32_t NeighboursOf(uint32_t triangle) const {
    uint32_t count = 0;
    for (uint32_t i = 3 * triangle; i < 3 * triangle + 3; ++i) count += other_side_[i] != kNoIndex;
    return count;
  }

  void AddLongest(uint32_t triangle) {
    std::vector<uint32_t> best;
    for (uint32_t i = 0; i < 3; ++i) {
      std::vector<uint32_t> strip = From(3 * triangle + i);
      if (strip.size() > best.size()) best = std::move(strip);
    }
    result_.starts.push_back(static_cast<int32_t>(result_.corners.size()));
    for (const uint32_t side : best) is_used_[side / 3] = true;
    // Two corners open the strip and each triangle adds the one opposite its entry side, so n
    // triangles take n + 2 corners. Triangles 0 1 2 and 2 1 3 become 0 1 2 3.
    result_.corners.push_back(corners_[best[0]]);
    result_.corners.push_back(corners_[Next(best[0])]);
    for (const uint32_t side : best) result_.corners.push_back(corners_[Next(Next(side))]);
  }

  // The sides over which the strip enters its triangles. It leaves each over the one or the other of the two others, in
  // turn.
  std::vector<uint32_t> From(uint32_t side) {
    std::vector<uint32_t> strip{side};
    // A fresh number for each try makes old marks void without clearing them. Marks start at 0 and
    // the first try uses 1.
    ++mark_;
    marks_.resize(is_used_.size());
    marks_[side / 3] = mark_;
    for (bool turns = false;; turns = !turns) {
      const uint32_t next = other_side_[turns ? Next(Next(side)) : Next(side)];
      if (next == kNoIndex || is_used_[next / 3] || marks_[next / 3] == mark_) return strip;
      marks_[next / 3] = mark_;
      strip.push_back(next);
      side = next;
    }
  }

  const std::span<const uint32_t> corners_;
  std::vector<uint32_t> other_side_;
  std::vector<bool> is_used_;
  std::vector<uint32_t> marks_;
  uint32_t mark_ = 0;
  TriangleStrips result_;
};

}  // namespace

TriangleStrips StripsOf(std::span<const uint32_t> corners) { return Stripper(corners).Run(); }

}  // namespace kvn::kernel::jt
