/*
 * Rebuilds the markups of a model in up to two passes over the same ground: first the model tree
 * through Enter and Leave, then the drawings of its parts through Visit. Both ways share one set
 * of known objects, so a markup met twice is handled once. If a unit is wished for, a first pass
 * only counts the markups that can't change theirs, and a single one makes the second pass leave
 * out the unit for the whole model.
 */
#include "kernel/formats/rebuild_markups.h"

#include <algorithm>
#include <unordered_set>

#include "base/report.h"
#include "kernel/drawing/drawing.h"
#include "kernel/graphics/scene.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/rebuild.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/walk/model_walk.h"

namespace kvn::kernel {
namespace {

class MarkupRebuilder final : public Visitor {
 public:
  MarkupRebuilder(const PmiOptions& options, double unit, bool only_asks)
      : options_(options), unit_(unit), only_asks_(only_asks) {}

  // How many can't change their unit.
  size_t unclear_count() const { return unclear_count_; }

  using Visitor::Enter;
  using Visitor::Leave;
  // A scene may have a colour for markups, which counts for all below its occurrence.
  bool Enter(ProductOccurrence& occurrence, const Where&) override {
    // Pushed even if no scene has a colour, since Leave pops one entry for each occurrence.
    colors_above_.push_back(options_.color);
    for (const auto& scene : occurrence.scene_display_parameters) {
      const auto found = std::ranges::find(scene->styles_per_type, InfoOf(Kind::Markup).id, &StylePerType::type);
      // A missing entry or a style without colour keeps the colour from above; of several scenes,
      // the last with a colour wins.
      const Style* const style = found != scene->styles_per_type.end() ? Tables().StyleAt(found->style) : nullptr;
      if (style) options_.color = ColorOf(*style).value_or(options_.color);
    }
    return true;
  }
  void Leave(ProductOccurrence&, const Where&) override {
    options_.color = colors_above_.back();
    colors_above_.pop_back();
  }
  bool Enter(Markup& markup, const Where&) override {
    // A markup below several occurrences takes the colour of the one where it is met first.
    if (known_.insert(&markup).second) See(markup);
    return false;
  }
  bool Enter(RepresentationItem&, const Where&) override { return false; }

  void Visit(const DrawingModel& drawing) {
    for (const auto& sheet : drawing.sheets) {
      Visit(sheet->own_block.get());
      for (const auto& block : sheet->blocks) Visit(block.get());
      for (const auto& view : sheet->views)  // its own block stays
        for (const auto& block : view->blocks) Visit(block.get());
    }
  }

 private:
  void See(Markup& markup) {
    if (!only_asks_) Rebuild(markup, options_, unit_);
    else if (!CanChangeUnit(markup, options_, unit_)) ++unclear_count_;
  }

  // Many blocks show the same ones.
  void Visit(const DrawingBlock* top) {
    // A list of open blocks replaces recursion. Null blocks are dropped when they are taken out,
    // and known ones too, so blocks that contain each other can't loop.
    std::vector<const DrawingBlock*> open{top};
    while (!open.empty()) {
      const DrawingBlock* const block = open.back();
      open.pop_back();
      if (!block || !known_.insert(block).second) continue;
      for (const auto& markup : block->markups)
        if (markup && known_.insert(markup.get()).second) See(*markup);
      for (const auto& inner : block->blocks) open.push_back(inner.get());
    }
  }

  PmiOptions options_;
  const double unit_;
  const bool only_asks_;
  size_t unclear_count_ = 0;
  std::vector<Color> colors_above_;
  std::unordered_set<const Object*> known_;
};

}  // namespace

void RebuildMarkups(const PmiOptions& options, ModelFile& model) {
  const bool is_wished =
      options.digits || options.unit || options.always_use_font || options.always_use_color || options.color != Color();
  if (!is_wished) return;
  // Taken by value, so each pass starts with an empty set; with the set of the first pass, the
  // second would skip every markup.
  const auto lead = [&](MarkupRebuilder rebuilder) {
    ModelWalk(rebuilder, {.annotations = true, .views = true}).Visit(model);
    for (const PartDefinition* part : model.Parts())
      for (const auto& drawing : part->drawings)
        if (drawing) rebuilder.Visit(*drawing);
    return rebuilder.unclear_count();
  };
  // Nobody could tell inches from millimetres side by side.
  PmiOptions possible = options;
  // Without a wish for a unit there is no asking pass.
  if (const size_t unclear = options.unit ? lead({options, model.unit, true}) : 0) {
    Report(Severity::Warning,
           "Annotations stay in the unit of the file, since some don't tell what their numbers are: " +
               std::to_string(unclear));
    possible.unit.reset();
  }
  lead({possible, model.unit, false});
}

}  // namespace kvn::kernel
