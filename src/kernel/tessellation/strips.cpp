#include "kernel/tessellation/strips.h"

#include <algorithm>

#include "kernel/object/object.h"

namespace kvn::kernel {
namespace {

// A side of a triangle goes by the number of the corner that it starts from.
class Stripper {
 public:
  explicit Stripper(std::span<const uint32_t> corners)
      : corners_(corners), across_(corners.size(), kNoIndex), tries_(corners.size() / 3) {
    FindNeighbours();
  }

  TriangleStrips Run() {
    result_.corners.reserve(corners_.size() / 2);
    for (uint32_t triangle = 0; triangle < tries_.size(); ++triangle)
      if (tries_[triangle] != kUsed) AddLongest(triangle);
    result_.starts.push_back(static_cast<uint32_t>(result_.corners.size()));
    return std::move(result_);
  }

 private:
  static constexpr uint32_t kUsed = kNoIndex;
  static uint32_t Next(uint32_t i) { return i % 3 == 2 ? i - 2 : i + 1; }

  // Sides are put together by their lower corner, and then by the other one.
  void FindNeighbours() {
    struct Side {
      uint32_t other, side;
    };
    const auto lower = [&](uint32_t i) { return std::min(corners_[i], corners_[Next(i)]); };
    const uint32_t highest = corners_.empty() ? 0 : *std::ranges::max_element(corners_);
    std::vector<uint32_t> ends(size_t{highest} + 2);
    for (uint32_t i = 0; i < corners_.size(); ++i) ++ends[lower(i) + 1];
    for (size_t i = 1; i < ends.size(); ++i) ends[i] += ends[i - 1];
    std::vector<Side> sides(corners_.size());
    for (uint32_t i = 0; i < corners_.size(); ++i)
      sides[ends[lower(i)]++] = {std::max(corners_[i], corners_[Next(i)]), i};
    size_t begin = 0;
    for (const uint32_t end : ends) {
      std::sort(sides.begin() + begin, sides.begin() + end,
                [](const Side& a, const Side& b) { return a.other != b.other ? a.other < b.other : a.side < b.side; });
      for (size_t i = begin + 1; i < end; ++i) {
        const uint32_t a = sides[i - 1].side, b = sides[i].side;
        const bool meet = sides[i - 1].other == sides[i].other && corners_[a] != corners_[b];
        if (meet && across_[a] == kNoIndex) across_[a] = b, across_[b] = a;
      }
      begin = end;
    }
  }

  void AddLongest(uint32_t triangle) {
    for (uint32_t i = 0; i < 3; ++i) {
      Follow(3 * triangle + i);
      if (i == 0 || strip_.size() > best_.size()) std::swap(strip_, best_);
    }
    result_.starts.push_back(static_cast<uint32_t>(result_.corners.size()));
    result_.corners.push_back(corners_[best_[0]]);
    result_.corners.push_back(corners_[Next(best_[0])]);
    for (const uint32_t side : best_) {
      tries_[side / 3] = kUsed;
      result_.corners.push_back(corners_[Next(Next(side))]);
    }
  }

  // Finds the sides over which a strip enters its triangles. It leaves them over the one and the other of the two
  // others in turn.
  void Follow(uint32_t side) {
    ++try_;
    strip_.clear();
    for (bool turns = false; side != kNoIndex && tries_[side / 3] != kUsed && tries_[side / 3] != try_;
         turns = !turns) {
      tries_[side / 3] = try_;
      strip_.push_back(side);
      side = across_[turns ? Next(Next(side)) : Next(side)];
    }
  }

  const std::span<const uint32_t> corners_;
  std::vector<uint32_t> across_;  // the side of the neighbour
  std::vector<uint32_t> tries_;   // the last one that met the triangle
  uint32_t try_ = 0;
  std::vector<uint32_t> strip_, best_;
  TriangleStrips result_;
};

}  // namespace

TriangleStrips StripsOf(std::span<const uint32_t> corners) { return Stripper(corners).Run(); }

}  // namespace kvn::kernel
