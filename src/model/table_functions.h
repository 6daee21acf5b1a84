// The two shapes of function that the global graphics tables have: one reads the entry at an index, the other adds one.
#pragma once

#include "frame/convert.h"
#include "kernel/graphics/tables.h"

namespace kvn {

using kernel::Tables;

// The index that stands for none releases what an earlier call allocated and leaves the rest of the structure as it is.
// Find is called with the index and returns the entry, or null; fill with (const Entry&, D&).
template <class D, class Find, class Fill>
KVNResultCode GetEntry(uint32_t index, D* data, uint32_t none, Find&& find, KVNResultCode when_bad,
                       Fill&& fill) noexcept {
  return Enter([&] {
    CheckData(data);
    if (index == none) {
      Release(*data);
      return;
    }
    const std::lock_guard lock(kernel::tables_mutex);  // hosts may list what other threads' models leave
    const auto* entry = find(index);
    Require(entry, when_bad);
    D result = Prepared<D>();
    const KVNResultCode code = CodeOfRunning([&] { fill(*entry, result); });
    if (code != KVN_SUCCESS) Release(result);
    Require(code == KVN_SUCCESS, code);
    *data = result;
  });
}

// Add is called with (const D&) and returns the index.
template <class D, class Entry, class Add>
KVNResultCode InsertEntry(const D* data, uint32_t* index, kernel::Table<Entry>& table, Add&& add) noexcept {
  return Enter([&] {
    CheckData(data);
    Require(index, KVN_INVALID_ENTITY_NULL);
    const std::lock_guard lock(kernel::tables_mutex);
    *index = add(*data);
    kernel::Tables().Keep(table, *index);
  });
}

}  // namespace kvn
