/*
 * Counts the members of each family and keeps what the family used until that count falls to zero.
 * A family's number is its index in one table, where entry 0 stands for the process and is not
 * counted. Families that unite form chains of heirs, and a chain passes on used things as its
 * families end. FamilyOfCall, Join and Leave expect the caller to hold the mutex; the other
 * functions of the interface take it themselves.
 */
#include "kernel/object/families.h"

#include <memory>
#include <utility>
#include <vector>

namespace kvn::kernel::heap {
namespace {

struct Entry {
  uint32_t members = 0;  // objects, the call that makes them, and families that united with this one
  Family heir = kProcess;
  std::unique_ptr<std::unordered_set<uint64_t>> used;  // most families that hosts make use nothing
};

struct Families {
  std::vector<Entry> entries{1};
  std::vector<Family> free;

  Family Add() {
    if (free.empty()) {
      entries.emplace_back();
      free.reserve(entries.capacity());  // so that a family can always end
      return static_cast<Family>(entries.size() - 1);
    }
    const Family family = free.back();
    free.pop_back();
    return family;
  }

  Family LastHeir(Family family) const {
    while (entries[family].heir) family = entries[family].heir;
    return family;
  }
};

// Static objects may still be released after all others: so it is never destroyed.
Families& All() {
  static auto& all = *new Families;
  return all;
}

void Unite(Family a, Family b) {
  auto& entries = All().entries;
  a = All().LastHeir(a), b = All().LastHeir(b);
  if (a == b) return;
  // The smaller one gives way but keeps its own count. With 3 and 5 members, the second becomes
  // the heir and counts 6: the extra one stands for the first family, so the heir can't end before
  // it.
  if (entries[a].members < entries[b].members) std::swap(a, b);
  entries[b].heir = a;
  ++entries[a].members;
}

}  // namespace

void Call::End() {
  current.is_member = false;
  const std::lock_guard lock(mutex);
  Leave(current.family);
}

void Call::MeetAnother(Family family) {
  if (!current.is_running) return;
  const std::lock_guard lock(mutex);
  // Without members the call's family has ended or was never counted, so there is nothing to
  // unite.
  if (All().entries[current.family].members) Unite(current.family, current.last_met = family);
  else current.family = family;
}

// Which lasts until the call ends.
Family FamilyOfCall() {
  auto& current = Call::current;
  if (!current.is_running) return kProcess;
  if (current.is_member) return current.family;
  Families& all = All();
  if (!current.family || !all.entries[current.family].members) current.family = all.Add();
  ++all.entries[current.family].members;
  // As a member itself, the call keeps the family alive even if all objects it made are gone
  // before it ends.
  current.is_member = true;
  return current.family;
}

Family Join() {
  const Family family = FamilyOfCall();
  if (family) ++All().entries[family].members;
  return family;
}

void Leave(Family family) {
  Families& all = All();
  while (family && --all.entries[family].members == 0) {
    // Clears the entry before its number is given out again, or the next family would inherit an
    // old heir. The loop then takes this family's membership from the heir, which may end as well.
    Entry ended = std::exchange(all.entries[family], {});
    all.free.push_back(family);
    family = ended.heir;
    if (!family || !ended.used) continue;
    auto& used = all.entries[family].used;
    if (used) used->merge(*ended.used);
    else used = std::move(ended.used);
  }
}

bool Use(uint64_t thing) {
  const std::lock_guard lock(mutex);
  const Family family = FamilyOfCall();
  if (!family) return false;
  // Looked up only now, since FamilyOfCall can grow the table and move its entries.
  auto& used = All().entries[family].used;
  if (!used) used = std::make_unique<std::unordered_set<uint64_t>>();
  used->insert(thing);
  return true;
}

std::unordered_set<uint64_t> UsedThings() {
  const std::lock_guard lock(mutex);
  std::unordered_set<uint64_t> used;
  for (const Entry& family : All().entries)
    if (family.used) used.insert(family.used->begin(), family.used->end());
  return used;
}

bool HasFamilies() {
  const std::lock_guard lock(mutex);
  return All().entries.size() > All().free.size() + 1;
}

void GiveToProcess(const Object* object) {
  const std::lock_guard lock(mutex);
  // With the process as its family, the object's later release counts nothing down a second time.
  if (Family* const family = object ? FamilyOf(object) : nullptr) Leave(std::exchange(*family, kProcess));
}

}  // namespace kvn::kernel::heap
