// Who walks through a model with a ModelWalk. A visitor overrides what it cares about:
//
//   class FaceCounter final : public Visitor {
//    public:
//     using Visitor::Enter;
//     bool Enter(ProductOccurrence&, const Where& where) override { return where.place.appearance.IsVisible();
//     } bool Enter(Face&, const Where&) override { return ++count, false; } int count = 0;
//   };
#pragma once

#include <vector>

#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

struct Where {
  // Of the entity, down to representation items and markups; what is inside these has the place of the whole. How a
  // face looks: where.place.appearance.Below(face).
  const Place& place;
  ProductOccurrence* occurrence;  // that the entity stands in; null for roots
};

class Visitor {
 public:
  virtual ~Visitor() = default;

  // False: there is nothing to see inside, and Leave isn't called. An exception ends the whole walk.
#define KVN_VISIT(Class)                                    \
  virtual bool Enter(Class&, const Where&) { return true; } \
  virtual void Leave(Class&, const Where&) {}
#include "kernel/walk/visit_kinds.inc"
#undef KVN_VISIT
};

// Several visitors on one walk. They enter in the order in which they were added and leave in reverse. One that doesn't
// want to see the inside of an entity hears nothing until that is over.
class VisitorContainer final : public Visitor {
 public:
  void Add(Visitor& visitor) { members_.push_back({&visitor}); }

#define KVN_VISIT(Class)                                                                     \
  bool Enter(Class& entity, const Where& where) override { return EnterAll(entity, where); } \
  void Leave(Class& entity, const Where& where) override { LeaveAll(entity, where); }
#include "kernel/walk/visit_kinds.inc"
#undef KVN_VISIT

 private:
  struct Member {
    Visitor* visitor;
    uint32_t outside_since = 0;  // the depth of the entity that it didn't want to enter
  };

  template <class T>
  bool EnterAll(T& entity, const Where& where) {
    ++depth_;
    bool is_inside = false;
    for (Member& member : members_) {
      if (member.outside_since) continue;
      if (member.visitor->Enter(entity, where)) is_inside = true;
      else member.outside_since = depth_;
    }
    if (!is_inside) LeaveAll(entity, where);
    return is_inside;
  }
  template <class T>
  void LeaveAll(T& entity, const Where& where) {
    for (size_t i = members_.size(); i-- > 0;) {
      Member& member = members_[i];
      if (!member.outside_since) member.visitor->Leave(entity, where);
      else if (member.outside_since == depth_) member.outside_since = 0;
    }
    --depth_;
  }

  std::vector<Member> members_;
  uint32_t depth_ = 0;
};

}  // namespace kvn::kernel
