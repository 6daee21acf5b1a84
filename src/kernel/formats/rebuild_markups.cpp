#include "kernel/formats/rebuild_markups.h"

#include <algorithm>
#include <unordered_set>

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
  MarkupRebuilder(const PmiOptions& options, double unit) : options_(options), unit_(unit) {}

  using Visitor::Enter;
  using Visitor::Leave;
  // A scene may have a colour for markups, which counts for all below its occurrence.
  bool Enter(ProductOccurrence& occurrence, const Where&) override {
    colors_above_.push_back(options_.color);
    for (const auto& scene : occurrence.scene_display_parameters) {
      const auto found = std::ranges::find(scene->styles_per_type, InfoOf(Kind::Markup).id, &StylePerType::type);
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
    if (known_.insert(&markup).second) Rebuild(markup, options_, unit_);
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
  // Many blocks show the same ones.
  void Visit(const DrawingBlock* top) {
    std::vector<const DrawingBlock*> open{top};
    while (!open.empty()) {
      const DrawingBlock* const block = open.back();
      open.pop_back();
      if (!block || !known_.insert(block).second) continue;
      for (const auto& markup : block->markups)
        if (markup && known_.insert(markup.get()).second) Rebuild(*markup, options_, unit_);
      for (const auto& inner : block->blocks) open.push_back(inner.get());
    }
  }

  PmiOptions options_;
  const double unit_;
  std::vector<Color> colors_above_;
  std::unordered_set<const Object*> known_;
};

}  // namespace

void RebuildMarkups(const PmiOptions& options, ModelFile& model) {
  const bool is_wished =
      options.digits || options.unit || options.always_use_font || options.always_use_color || options.color != Color();
  if (!is_wished) return;
  MarkupRebuilder rebuilder(options, model.unit);
  ModelWalk(rebuilder, {.annotations = true, .views = true}).Visit(model);
  for (const PartDefinition* part : model.Parts())
    for (const auto& drawing : part->drawings)
      if (drawing) rebuilder.Visit(*drawing);
}

}  // namespace kvn::kernel
