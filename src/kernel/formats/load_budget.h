// What one load may make of its files: the file that the host named, its components, what is packed in them.
//
// A kilobyte can ask for more than any machine has: levels that use the next one twice, zeros, pictures of one colour. So
// whatever can be used again, or is larger than what the file spells out, is taken from here. Any load has some of it,
// and more the larger its files are.
#pragma once

#include <string>
#include <unordered_set>

#include "base/allowance.h"

namespace kvn::kernel {

// So many of something. Readers that go through a tree again, piece by piece, count in a copy.
class Quota {
 public:
  void Raise(size_t most) { most_ = most; }
  // Throws ReadFailure when fewer are left.
  void Take(size_t count);
  size_t left() const { return most_ - taken_; }

 private:
  size_t most_ = 0, taken_ = 0;
};

class LoadBudget {
 public:
  LoadBudget() { Add({}, 0); }
  // Another file belongs to the load. It counts once; content in memory has no path.
  void Add(const std::string& path, size_t size);

  Allowance unpacked{0};
  Quota nodes;    // of the model, at all their places; each takes nearly a kilobyte
  Quota corners;  // of triangles, lines and areas
  Quota keys;     // of motions
  Quota pixels;   // of pictures, decoded

 private:
  std::unordered_set<std::string> known_;
  size_t size_ = 0;  // of all files
};

}  // namespace kvn::kernel
