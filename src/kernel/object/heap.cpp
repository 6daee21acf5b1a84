#include "kernel/object/heap.h"

#include <sys/mman.h>

#include <atomic>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "kernel/object/families.h"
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

// Memory comes in chunks that begin at multiples of their size; the slots of a chunk have one size. An address tells
// its chunk, and the chunk knows the generation of each slot: odd while an object lives there.
constexpr size_t kChunkBits = 18, kChunk = size_t{1} << kChunkBits;
constexpr size_t kStep = 16;
constexpr size_t kLargest = 4096;
constexpr uint64_t kAddressBits = 48;
constexpr uint16_t kLastGeneration = 0xffff;

struct Chunk {
  Chunk* before;                     // in the order in which they were made
  uint32_t slot_size, first, count;  // first: offset of slot 0
  uint32_t inverse;                  // 2^32 / slot_size, since dividing takes longer than all else in a look-up
  Family* families;                  // of the slots; apart from their generations, which are asked for far more often
  uint16_t generations[1];

  char* Slot(uint32_t i) { return reinterpret_cast<char*>(this) + first + size_t{i} * slot_size; }
};

// Which addresses belong to chunks: a flag for each place where one could be, on pages that are made when needed.
class ChunkMap {
 public:
  bool Has(uintptr_t address) const {
    if (address >> kAddressBits) return false;
    const Flag* const page = pages_[address >> kPageBits].load(std::memory_order_acquire);
    return page && page[address >> kChunkBits & (kFlags - 1)].load(std::memory_order_acquire);
  }

  void Add(const Chunk* chunk) {
    const auto address = reinterpret_cast<uintptr_t>(chunk);
    auto& page = pages_[address >> kPageBits];
    if (!page.load(std::memory_order_relaxed)) page.store(new Flag[kFlags](), std::memory_order_release);
    page.load(std::memory_order_relaxed)[address >> kChunkBits & (kFlags - 1)].store(true, std::memory_order_release);
  }

 private:
  using Flag = std::atomic<bool>;
  static constexpr size_t kFlags = size_t{1} << 15, kPageBits = kChunkBits + 15;
  std::atomic<Flag*> pages_[size_t{1} << (kAddressBits - kPageBits)];
};

struct FreeSlot {
  FreeSlot* next;
};

struct SizeClass {
  FreeSlot* free;
  Chunk* chunk;  // where fresh slots come from
  uint32_t fresh;
};

// Static objects of the library may still be released after all others, so nothing here is ever destroyed.
constinit ChunkMap chunks;
constinit std::atomic<Chunk*> last_chunk;
constinit std::atomic<size_t> live_count;
// Under the mutex.
constinit SizeClass classes[kLargest / kStep + 1]{};
constinit char *reserved, *reserved_end;

struct Place {
  Chunk* chunk;
  uint32_t slot;
  uint16_t& generation() const { return chunk->generations[slot]; }
  Family& family() const { return chunk->families[slot]; }
};

// False for any address that is not the start of a slot.
bool Locate(uintptr_t address, Place& place) {
  if (!chunks.Has(address)) return false;
  place.chunk = reinterpret_cast<Chunk*>(address & ~(kChunk - 1));
  const auto inside = static_cast<uint32_t>(address & (kChunk - 1));
  if (inside < place.chunk->first) return false;
  place.slot = static_cast<uint32_t>(uint64_t{inside - place.chunk->first} * place.chunk->inverse >> 32);
  return place.slot < place.chunk->count && place.slot * place.chunk->slot_size == inside - place.chunk->first;
}

// Takes addresses for many chunks at a time; for fewer, down to one, where they are limited, as by ulimit -v.
void Reserve() {
  for (size_t count = 64; count > 0; count /= 2) {
    void* const memory =
        mmap(nullptr, (count + 1) * kChunk, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED) continue;
    reserved = reinterpret_cast<char*>((reinterpret_cast<uintptr_t>(memory) + kChunk - 1) & ~(kChunk - 1));
    reserved_end = reserved + count * kChunk;
    return;
  }
  throw std::bad_alloc();
}

Chunk* NewChunk(size_t slot_size) {
  if (reserved == reserved_end) Reserve();
  auto* chunk = reinterpret_cast<Chunk*>(reserved);
  const auto aligned = [](size_t size) { return (size + kStep - 1) & ~(kStep - 1); };
  const size_t header = offsetof(Chunk, generations);
  const size_t count = (kChunk - header - 2 * kStep) / (slot_size + sizeof(uint16_t) + sizeof(Family));
  const size_t families = aligned(header + count * sizeof(uint16_t));
  chunk->slot_size = static_cast<uint32_t>(slot_size);
  chunk->inverse = static_cast<uint32_t>((uint64_t{1} << 32) / slot_size + 1);
  chunk->count = static_cast<uint32_t>(count);
  chunk->first = static_cast<uint32_t>(aligned(families + count * sizeof(Family)));
  chunk->families = reinterpret_cast<Family*>(reserved + families);
  chunk->before = last_chunk.load(std::memory_order_relaxed);
  chunks.Add(chunk);
  reserved += kChunk;
  last_chunk.store(chunk, std::memory_order_release);
  ASAN_POISON_MEMORY_REGION(chunk->Slot(0), count * slot_size);
#if defined(__SANITIZE_ADDRESS__)
  __lsan_register_root_region(chunk, kChunk);
#endif
  return chunk;
}

}  // namespace

Family* FamilyOf(const Object* object) {
  Place place;
  return Locate(reinterpret_cast<uintptr_t>(object), place) ? &place.family() : nullptr;
}

void* Allocate(size_t bytes) {
  if (bytes > kLargest) throw std::bad_alloc();
  const size_t slot_size = (bytes + kStep - 1) & ~(kStep - 1);
  std::lock_guard lock(mutex);
  SizeClass& size_class = classes[slot_size / kStep];
  if (!size_class.free && (!size_class.chunk || size_class.fresh == size_class.chunk->count)) {
    size_class.chunk = NewChunk(slot_size);
    size_class.fresh = 0;
  }
  const Family family = Join();  // nothing fails from here on
  void* slot = size_class.free;
  if (!slot) slot = size_class.chunk->Slot(size_class.fresh++);
  ASAN_UNPOISON_MEMORY_REGION(slot, slot_size);
  if (slot == size_class.free) size_class.free = size_class.free->next;
  Place place;
  Locate(reinterpret_cast<uintptr_t>(slot), place);
  ++place.generation();
  place.family() = family;
  live_count.fetch_add(1, std::memory_order_relaxed);
  return slot;
}

void Release(void* object) {
  std::lock_guard lock(mutex);
  Place place;
  if (!Locate(reinterpret_cast<uintptr_t>(object), place)) return;
  live_count.fetch_sub(1, std::memory_order_relaxed);
  Leave(place.family());
  const size_t slot_size = place.chunk->slot_size;
  // A slot whose generations are used up stays empty: an old handle must never fit again.
  if (place.generation() == kLastGeneration) {
    place.generation() = 0;
  } else {
    ++place.generation();
    auto* free = static_cast<FreeSlot*>(object);
    free->next = classes[slot_size / kStep].free;
    classes[slot_size / kStep].free = free;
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
  if (!object || !Locate(address, place)) return 0;
  return Handle{place.generation()} << kAddressBits | address;
}

Member FindMember(Handle handle) {
  Place place;
  const uintptr_t address = handle & ((Handle{1} << kAddressBits) - 1);
  const auto generation = static_cast<uint16_t>(handle >> kAddressBits);
  if (!(generation & 1) || !Locate(address, place) || place.generation() != generation) return {};
  return {reinterpret_cast<Object*>(address), place.family()};
}

Object* Find(Handle handle) { return FindMember(handle).object; }

size_t LiveCount() { return live_count.load(std::memory_order_relaxed); }

void DeleteFreeStanding() {
  std::vector<Handle> free_standing;
  for (Chunk* chunk = last_chunk.load(std::memory_order_acquire); chunk; chunk = chunk->before)
    for (uint32_t i = 0; i < chunk->count; ++i) {
      if (!(chunk->generations[i] & 1)) continue;
      const auto* object = reinterpret_cast<const Object*>(chunk->Slot(i));
      if (object->IsFreeStanding()) free_standing.push_back(HandleOf(object));
    }
  for (Handle handle : free_standing)
    if (Object* const object = Find(handle)) Delete(object);
}

}  // namespace kvn::kernel::heap
