// What Inventor keeps in its files: packed segments, each of them a list of blocks that refer to each other.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/shared/compound_file.h"

namespace kvn::kernel::inventor {

struct Block {
  uint32_t kind = 0;  // how its class id begins
  std::string_view data;

  uint32_t Number() const;  // by which other segments know it
  // Before 2011, each class that a block consists of ended with the place of its end.
  bool HasPlaces() const;
};

class Segment {
 public:
  Segment(const std::string& description, std::string content);  // both unpacked
  Segment(const Segment&) = delete;

  // Of a damaged segment those that can be found.
  const std::vector<Block>& blocks() const { return blocks_; }
  // The block that is referred to there; null for none.
  const Block* At(const Block& from, size_t position) const;
  // The number of the block of another segment that is referred to there; 0 for none.
  uint32_t NumberAt(const Block& from, size_t position) const;

 private:
  const std::string content_;
  std::vector<Block> blocks_;
  std::vector<uint32_t> others_;  // numbers of blocks of other segments
};

// Null when there is none of that name.
std::unique_ptr<Segment> FindSegment(const CompoundFile& file, std::string_view name, Allowance& allowance);

}  // namespace kvn::kernel::inventor
