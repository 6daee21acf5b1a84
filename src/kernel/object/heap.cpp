#include "kernel/object/heap.h"

#include <sys/mman.h>

#include <atomic>
#include <mutex>
#include <new>
#include <vector>

#include "kernel/object/object.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#define ASAN_UNPOISON_MEMORY_REGION(address, size) ((void)(address), (void)(size))
#endif

namespace kvn::kernel::heap {
namespace {

// One range of addresses, cut into chunks; the slots of a chunk have one size. An address tells its chunk, and the
// chunk knows the generation of each slot: odd while an object lives there.
constexpr size_t kRange = size_t{1} << 38;
constexpr size_t kChunk = size_t{1} << 18;
constexpr size_t kStep = 16;
constexpr size_t kLargest = 4096;
constexpr uint64_t kAddressBits = 48;
constexpr uint16_t kLastGeneration = 0xffff;

struct Chunk {
  uint32_t slot_size, first, count;  // first: offset of slot 0
  uint16_t generations[1];

  char* Slot(uint32_t i) { return reinterpret_cast<char*>(this) + first + size_t{i} * slot_size; }
};

struct FreeSlot {
  FreeSlot* next;
};

struct SizeClass {
  FreeSlot* free = nullptr;
  Chunk* chunk = nullptr;  // where fresh slots come from
  uint32_t fresh = 0;
};

struct Range {
  char* base;
  size_t size = kRange;
  std::atomic<size_t> used{0};
  std::atomic<size_t> live{0};
  std::mutex mutex;
  SizeClass classes[kLargest / kStep + 1];

  Range() {
    void* memory = Reserve(size);
    if (memory == MAP_FAILED) {
      // Addresses are limited, as by ulimit -v: take half of what can be had, and leave the rest to everything else.
      do size /= 2;
      while (size > kChunk && (memory = Reserve(size)) == MAP_FAILED);
      if (memory == MAP_FAILED) throw std::bad_alloc();
      size /= 2;
      munmap(static_cast<char*>(memory) + size + kChunk, size);
    }
    base = reinterpret_cast<char*>((reinterpret_cast<uintptr_t>(memory) + kChunk - 1) & ~(kChunk - 1));
  }

  static void* Reserve(size_t bytes) {
    return mmap(nullptr, bytes + kChunk, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  }
};

// Never destroyed: static objects of the library may still be released after it would be.
Range& TheRange() {
  static Range& range = *new Range;
  return range;
}

struct Place {
  Chunk* chunk = nullptr;
  uint32_t slot = 0;
  uint16_t& Generation() const { return chunk->generations[slot]; }
};

// False for any address that is not the start of a slot.
bool Locate(const Range& range, uintptr_t address, Place& place) {
  const size_t offset = address - reinterpret_cast<uintptr_t>(range.base);
  if (offset >= range.used.load(std::memory_order_acquire)) return false;
  place.chunk = reinterpret_cast<Chunk*>(range.base + (offset & ~(kChunk - 1)));
  const auto inside = static_cast<uint32_t>(offset & (kChunk - 1));
  if (inside < place.chunk->first) return false;
  place.slot = (inside - place.chunk->first) / place.chunk->slot_size;
  return place.slot < place.chunk->count && place.slot * place.chunk->slot_size == inside - place.chunk->first;
}

Chunk* NewChunk(Range& range, size_t slot_size) {
  const size_t used = range.used.load(std::memory_order_relaxed);
  if (used + kChunk > range.size) throw std::bad_alloc();
  auto* chunk = reinterpret_cast<Chunk*>(range.base + used);
  const size_t header = offsetof(Chunk, generations);
  const size_t count = (kChunk - header - kStep) / (slot_size + sizeof(uint16_t));
  chunk->slot_size = static_cast<uint32_t>(slot_size);
  chunk->count = static_cast<uint32_t>(count);
  chunk->first = static_cast<uint32_t>((header + count * sizeof(uint16_t) + kStep - 1) & ~(kStep - 1));
  ASAN_POISON_MEMORY_REGION(chunk->Slot(0), count * slot_size);
#if defined(__SANITIZE_ADDRESS__)
  __lsan_register_root_region(chunk, kChunk);
#endif
  range.used.store(used + kChunk, std::memory_order_release);
  return chunk;
}

}  // namespace

void* Allocate(size_t bytes) {
  if (bytes > kLargest) throw std::bad_alloc();
  const size_t slot_size = (bytes + kStep - 1) & ~(kStep - 1);
  Range& range = TheRange();
  std::lock_guard lock(range.mutex);
  SizeClass& size_class = range.classes[slot_size / kStep];
  void* slot;
  if (size_class.free) {
    slot = size_class.free;
    ASAN_UNPOISON_MEMORY_REGION(slot, slot_size);
    size_class.free = size_class.free->next;
  } else {
    if (!size_class.chunk || size_class.fresh == size_class.chunk->count) {
      size_class.chunk = NewChunk(range, slot_size);
      size_class.fresh = 0;
    }
    slot = size_class.chunk->Slot(size_class.fresh++);
    ASAN_UNPOISON_MEMORY_REGION(slot, slot_size);
  }
  Place place;
  Locate(range, reinterpret_cast<uintptr_t>(slot), place);
  ++place.Generation();
  range.live.fetch_add(1, std::memory_order_relaxed);
  return slot;
}

void Release(void* object) {
  Range& range = TheRange();
  std::lock_guard lock(range.mutex);
  Place place;
  if (!Locate(range, reinterpret_cast<uintptr_t>(object), place)) return;
  range.live.fetch_sub(1, std::memory_order_relaxed);
  const size_t slot_size = place.chunk->slot_size;
  // A slot whose generations are used up stays empty: an old handle must never fit again.
  if (place.Generation() == kLastGeneration) {
    place.Generation() = 0;
  } else {
    ++place.Generation();
    auto* free = static_cast<FreeSlot*>(object);
    free->next = range.classes[slot_size / kStep].free;
    range.classes[slot_size / kStep].free = free;
  }
  ASAN_POISON_MEMORY_REGION(object, slot_size);
}

void Delete(Object* object) {
  constexpr int kDeepest = 200;
  thread_local int depth = 0;
  thread_local std::vector<Object*>* waiting = nullptr;  // for the outermost call
  if (depth >= kDeepest) return waiting->push_back(object);
  std::vector<Object*> own;
  if (depth++ == 0) waiting = &own;
  delete object;
  while (!own.empty()) {
    Object* const next = own.back();
    own.pop_back();
    delete next;
  }
  --depth;
}

Handle HandleOf(const Object* object) {
  Place place;
  const auto address = reinterpret_cast<uintptr_t>(object);
  if (!object || !Locate(TheRange(), address, place)) return 0;
  return Handle{place.Generation()} << kAddressBits | address;
}

Object* Find(Handle handle) {
  Place place;
  const uintptr_t address = handle & ((Handle{1} << kAddressBits) - 1);
  const auto generation = static_cast<uint16_t>(handle >> kAddressBits);
  if (!(generation & 1) || !Locate(TheRange(), address, place) || place.Generation() != generation) return nullptr;
  return reinterpret_cast<Object*>(address);
}

size_t LiveCount() { return TheRange().live.load(std::memory_order_relaxed); }

void DeleteFreeStanding() {
  Range& range = TheRange();
  std::vector<Handle> free_standing;
  for (size_t offset = 0; offset < range.used; offset += kChunk) {
    auto* chunk = reinterpret_cast<Chunk*>(range.base + offset);
    for (uint32_t i = 0; i < chunk->count; ++i) {
      if (!(chunk->generations[i] & 1)) continue;
      const auto* object = reinterpret_cast<const Object*>(chunk->Slot(i));
      if (object->IsFreeStanding()) free_standing.push_back(HandleOf(object));
    }
  }
  for (Handle handle : free_standing)
    if (Object* const object = Find(handle)) Delete(object);
}

}  // namespace kvn::kernel::heap
