// The solid modeller's session: parts that live apart from all models. Hosts know parts, their faces, edges and
// vertices by numbers.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/progress.h"
#include "kernel/engines/engine_object.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

class Place;

// What of an item has a number of its own: the body, or the whole item where there is none, then faces, edges and
// vertices.
std::vector<Object*> PiecesOf(RepresentationItem& item);

class ModellerSession final : public EngineObject {
 public:
  using Tag = int32_t;

  // There is one, until the library is terminated.
  static ModellerSession& Current();

  // Makes a part of a body or mesh. It stands and looks as the item does at that place, its lengths multiplied by the
  // scale; it has this name unless the item has one.
  Tag Add(const RepresentationItem& item, const Place& place, double scale, const std::string& name);
  void Remove(Tag part) { parts_.erase(part); }

  const RepresentationItem* ItemOf(Tag part) const;                                // null for none
  const std::vector<Tag>& TagsOf(Tag part) const { return parts_.at(part).tags; }  // in the order of its pieces
  std::unordered_map<Tag, std::string> Names() const;                              // of all parts and their pieces

  // Mends parts. They keep their numbers, and so do the pieces that live on; the others are told with those that took
  // their places. Whatever is thrown, all parts stay as they were.
  using Changes = std::map<Tag, std::vector<Tag>>;
  Changes Heal(const std::vector<Tag>& parts, ProgressScope& progress);  // on a unit for each

 private:
  struct Part {
    Ref<RepresentationItem> item;
    std::vector<Tag> tags;
  };
  Part Healed(const Part& old, Changes& changes, ProgressScope& progress);

  std::map<Tag, Part> parts_;
  inline static Tag last_ = 0;  // numbers are never used again
};

}  // namespace kvn::kernel
