// The solid modeller's session: parts that live apart from all models. Hosts know parts and their topology by numbers.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/progress.h"
#include "kernel/engines/engine_object.h"
#include "kernel/model/items.h"
#include "kernel/model/place.h"

namespace kvn::kernel {

struct NewBodies;  // see model_change.h

// What of an item has a number of its own: the body, its faces, edges and vertices, then all other topology; the whole
// item where there is no body.
std::vector<Object*> PiecesOf(RepresentationItem& item);

class ModellerSession final : public EngineObject {
 public:
  using Tag = int32_t;

  static ModellerSession& Current() { return OnlyOne<ModellerSession>(); }

  // A body or mesh at a place in its model, in units of that.
  struct Source {
    RepresentationItem* item;
    Place place;
    double unit;
    std::string name;  // where the item has none
  };
  // Parts that leave the session again unless somebody releases them.
  class NewParts {
   public:
    NewParts() = default;
    NewParts(NewParts&& other) noexcept : tags_(other.Release()) {}
    ~NewParts();
    const std::vector<Tag>& tags() const { return tags_; }
    std::vector<Tag> Release() { return std::exchange(tags_, {}); }

   private:
    friend ModellerSession;
    std::vector<Tag> tags_;
  };
  // A part for each source, which stands and looks as that does.
  NewParts Add(const std::vector<Source>& sources, ProgressScope& progress, int32_t units);

  const RepresentationItem* ItemOf(Tag part) const;                             // null for none
  const std::vector<Tag>& TagsOf(Tag part) const { return PartAt(part).tags; }  // in the order of its pieces
  std::unordered_map<Tag, std::string> Names() const;                           // of all parts and their pieces

  // Mends parts by the function. They keep their numbers, and so do the pieces that live on; the others are told with
  // those that took their places. Whatever is thrown, all parts stay as they were.
  using Changes = std::map<Tag, std::vector<Tag>>;
  Changes Heal(const std::vector<Tag>& parts, ProgressScope& progress, int32_t units);

 private:
  struct Part {
    Ref<RepresentationItem> item;  // parts of the same body share its geometry, which never changes
    std::vector<Tag> tags;
  };
  static Part Renumbered(const Part& old, const NewBodies& made, Changes& changes);
  const Part& PartAt(Tag part) const;

  mutable std::mutex mutex_;  // for the map: each part belongs to one thread at a time
  std::map<Tag, Part> parts_;
  inline static std::atomic<Tag> last_ = 0;  // numbers are never used again
};

}  // namespace kvn::kernel
