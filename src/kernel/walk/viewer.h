// A visitor that sees what a drawing of the model shows: nothing hidden or removed, and each markup of a part or
// occurrence once. To be led by a walk for drawing.
#pragma once

#include <unordered_set>

#include "kernel/walk/model_walk.h"

namespace kvn::kernel {

class Viewer : public Visitor {
 public:
  struct Options {
    bool items = false, markups = false;
    bool on_screen = true;  // also markups that stand on the screen, not in the model
  };

  explicit Viewer(Options options) : options_(options) {}

  // Instances of a part are drawn each for itself.
  WalkOptions Walk() const {
    WalkOptions walk;
    walk.annotations = options_.markups;
    walk.every_instance = walk.for_drawing = true;
    return walk;
  }

  using Visitor::Enter;
  using Visitor::Leave;

  bool Enter(ProductOccurrence& occurrence, const Where& where) override {
    seen_markups_.clear();
    return !occurrence.occurrence_flag && where.place.appearance.IsVisible();
  }
  void Leave(PartDefinition&, const Where&) override { seen_markups_.clear(); }
  void Leave(ProductOccurrence&, const Where&) override { seen_markups_.clear(); }
  bool Enter(PartDefinition&, const Where& where) override { return where.place.appearance.IsVisible(); }
  bool Enter(RepresentationItem&, const Where& where) override {
    return options_.items && where.place.appearance.IsVisible();
  }
  bool Enter(Markup& markup, const Where& where) override {
    return where.place.appearance.IsVisible() && (options_.on_screen || !markup.ScreenPosition()) &&
           seen_markups_.insert(&markup).second;
  }

 private:
  Options options_;
  std::unordered_set<const Markup*> seen_markups_;
};

}  // namespace kvn::kernel
