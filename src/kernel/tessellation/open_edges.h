// Tells whether triangles close a volume, without keeping them.
#pragma once

#include <cstdint>

namespace kvn::kernel {

class OpenEdges {
 public:
  // The points are told by their indexes, so those that coincide have to be merged.
  void AddTriangle(uint32_t a, uint32_t b, uint32_t c) { AddEdge(a, b), AddEdge(b, c), AddEdge(c, a); }

  // Whether each edge ran once in either direction.
  bool AreNone() const { return sum_ == 0; }

 private:
  // The two directions of an edge cancel each other out.
  void AddEdge(uint32_t from, uint32_t to) { sum_ += Mixed(from, to) - Mixed(to, from); }

  static uint64_t Mixed(uint64_t a, uint64_t b) {
    uint64_t hash = (a << 32 | b) * 0x9E3779B97F4A7C15;
    hash = (hash ^ hash >> 32) * 0xD6E8FEB86659FD93;
    return hash ^ hash >> 32;
  }

  uint64_t sum_ = 0;
};

}  // namespace kvn::kernel
