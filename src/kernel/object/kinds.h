// The kinds of objects that a host can hold a handle to, and how they descend from each other.
#pragma once

#include <cstdint>

namespace kvn::kernel {

enum class Kind : uint16_t {
#define KVN_KIND(depth, name, public_type, id) name,
#include "kernel/object/kinds.inc"
#undef KVN_KIND
  Count
};

struct KindInfo {
  uint8_t depth;
  int32_t public_type;  // entity type code of the interface, 0 for none
  uint32_t id;          // class number that interface structures and stored files know, 0 for none
  const char* name;
  Kind last;  // the last of its descendants, itself when it has none
};

const KindInfo& InfoOf(Kind kind);

namespace detail {
constexpr uint8_t kDepths[] = {
#define KVN_KIND(depth, name, public_type, id) depth,
#include "kernel/object/kinds.inc"
#undef KVN_KIND
};
}  // namespace detail

// A kind's descendants stand right behind it in the list, so that a kind test is two comparisons.
constexpr Kind LastOf(Kind kind) {
  auto last = static_cast<uint16_t>(kind);
  while (last + 1 < static_cast<uint16_t>(Kind::Count) &&
         detail::kDepths[last + 1] > detail::kDepths[static_cast<uint16_t>(kind)])
    ++last;
  return static_cast<Kind>(last);
}

}  // namespace kvn::kernel
