#include "kernel/formats/rebuild_markups.h"

#include <unordered_set>

#include "kernel/drawing/drawing.h"
#include "kernel/markup/rebuild.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/walk/model_walk.h"

namespace kvn::kernel {
namespace {

class MarkupRebuilder final : public Visitor {
 public:
  MarkupRebuilder(const PmiOptions& options, double unit) : options_(options), unit_(unit) {}

  using Visitor::Enter;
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

  const PmiOptions& options_;
  const double unit_;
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
