// Symbols that NX parts draw in annotations and within texts: lines around words.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "kernel/formats/nx/object_store.h"

namespace kvn::kernel::nx {

struct StoredSymbol {
  std::vector<size_t> lines, notes;  // the latter are its words
};

class Symbols {
 public:
  explicit Symbols(const ObjectStore& store);

  // The symbol around a note, or of an annotation that is one; null where there is none.
  const StoredSymbol* Around(size_t note) const { return Find(around_, note); }
  const StoredSymbol* Of(size_t annotation) const { return Find(of_, annotation); }
  const StoredSymbol* Numbered(uint32_t number) const { return Find(numbered_, number); }  // as texts name them
  // Whether the note is a piece of an annotation, which shows it.
  bool IsWithinAnother(size_t note) const { return within_.contains(note); }
  // What leaders and subjects belong to: the group that the note is the first one of, or the annotation itself.
  size_t OwnerOf(size_t annotation) const;

 private:
  using Places = std::unordered_map<size_t, size_t>;

  void ReadSymbol(size_t object);
  void ReadOwner(size_t annotation);
  void AddGroup(size_t group);
  const StoredSymbol* Find(const Places& places, size_t object) const;

  const ObjectStore& store_;
  std::unordered_map<size_t, StoredSymbol> symbols_;  // by object
  Places around_, of_, numbered_, groups_;
  std::unordered_set<size_t> within_;
};

// The points of a line or arc; none of other objects. Throws ReadFailure.
std::vector<Vec3> ReadLine(const ObjectStore& store, size_t line);
// Along a piece of a circle.
std::vector<Vec3> ArcOn(const Placement& plane, Vec2 middle, double radius, double start, double end);

}  // namespace kvn::kernel::nx
