// The solid modeller's session: parts that live apart from all models. Hosts know parts, their faces, edges and
// vertices by numbers.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "kernel/engines/engine_object.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

// What of an item has a number of its own: the body, or the whole item where there is none, then faces, edges and
// vertices.
std::vector<Object*> PiecesOf(RepresentationItem& item);

class ModellerSession final : public EngineObject {
 public:
  using Tag = int32_t;

  // There is one, until the library is terminated.
  static ModellerSession& Current();

  // Takes a body that nobody else holds; its place is that of its coordinate system.
  Tag Add(const Ref<RepresentationItem>& item);
  void Remove(Tag part) { parts_.erase(part); }

  RepresentationItem* ItemOf(Tag part) const;  // null for none
  std::vector<Tag> TagsOf(Tag part) const;     // in the order of its pieces
  std::string Describe(Tag entity) const;

  // Mends parts, which keep their numbers, and tells which new pieces live on in place of old ones. The function hears
  // of each that is done; when it throws, or anything fails, all parts stay as they were.
  using Steps = std::vector<std::pair<Tag, Tag>>;
  Steps Heal(const std::vector<Tag>& parts, const std::function<void()>& is_done);

 private:
  // Its pieces are numbered one after the other.
  struct Part {
    explicit Part(const Ref<RepresentationItem>& item);

    Ref<RepresentationItem> item;
    Tag face, edge, vertex, end;  // where they begin
  };

  static Part Healed(Tag tag, const Part& old, Steps& steps);

  std::map<Tag, Part> parts_;
  inline static Tag last_ = 0;  // numbers are never used again
};

}  // namespace kvn::kernel
