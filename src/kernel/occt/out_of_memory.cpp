/*
 * Tests for memory by mapping that much and giving it back at once, without touching it.
 */
#include "kernel/occt/out_of_memory.h"

#include <sys/mman.h>

namespace kvn::kernel {

void RequireMemory(size_t bytes) {
  void* const memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED) throw std::bad_alloc();
  munmap(memory, bytes);
}

}  // namespace kvn::kernel
