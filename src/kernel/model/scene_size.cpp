#include "kernel/model/scene_size.h"

#include <pthread.h>

#include <unordered_set>

#include "kernel/markup/view.h"
#include "kernel/model/model_file.h"
#include "kernel/model/occurrence_copy.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

size_t MostLevelsHere() {
  constexpr size_t kPerLevel = 4096, kOthers = 100'000;
  static thread_local const char* const end = [] {
    pthread_attr_t thread;
    void* lowest = nullptr;
    size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &thread) != 0) return static_cast<char*>(nullptr);
    pthread_attr_getstack(&thread, &lowest, &size);
    pthread_attr_destroy(&thread);
    return static_cast<char*>(lowest);
  }();
  const size_t left = static_cast<const char*>(__builtin_frame_address(0)) - end;
  return std::min(kMostLevels, (left - std::min(left, kOthers)) / kPerLevel);
}

std::optional<size_t> NodeCountOf(const ModelFile& model, size_t most, size_t most_levels) {
  struct Node {
    const ProductOccurrence* occurrence;
    size_t level;
  };
  std::vector<Node> open;
  for (const auto& root : model.roots) open.push_back({root.get(), 1});
  size_t count = 0;
  while (!open.empty()) {
    const Node node = open.back();
    open.pop_back();
    if (++count > most || node.level > most_levels) return {};
    for (const ProductOccurrence* component : node.occurrence->Components())
      open.push_back({component, node.level + 1});
  }
  return count;
}

namespace {

// Markups and views that an occurrence borrows from a prototype become its own, until that is undone.
void OwnMarkups(ProductOccurrence& occurrence, std::vector<std::function<void()>>& undo) {
  const auto has_any = [](const ProductOccurrence& o) { return !o.annotations.empty() || !o.views.empty(); };
  ProductOccurrence* source = &occurrence;
  while (!has_any(*source) && source->prototype()) source = source->prototype();
  if (source == &occurrence || !has_any(*source)) return;
  undo.push_back([&occurrence] { occurrence.annotations.clear(), occurrence.views.clear(); });
  const Ref<ProductOccurrence> copy = AnotherUseOf(*source);
  occurrence.annotations = copy->annotations, occurrence.views = copy->views;
}

// What takes a change back is added to the list, if there is one.
bool Separate(ModelFile& model, size_t most, std::vector<std::function<void()>>* undo) {
  if (!NodeCountOf(model, most)) return false;
  std::vector<ProductOccurrence*> open;
  std::unordered_set<const ProductOccurrence*> used;  // what takes the place of occurrences
  for (const auto& root : model.roots) open.push_back(root.get());
  while (!open.empty()) {
    ProductOccurrence& occurrence = *open.back();
    open.pop_back();
    if (occurrence.children().empty()) {
      const auto borrowed = occurrence.InheritedChildren();
      if (undo && !borrowed.empty()) undo->push_back([&occurrence] { occurrence.SetChildren({}); });
      for (const auto& child : borrowed) occurrence.AddChild(AnotherUseOf(*child).get());
    }
    if (undo) OwnMarkups(occurrence, *undo);
    if (ProductOccurrence* external = occurrence.InheritedExternalData(); external && !used.insert(external).second) {
      if (undo)
        undo->push_back([&occurrence, own = Ref<ProductOccurrence>(occurrence.external_data())] {
          occurrence.SetExternalData(own.get());
        });
      occurrence.SetExternalData(AnotherUseOf(*external).get());
    }
    for (ProductOccurrence* component : occurrence.Components()) open.push_back(component);
  }
  return true;
}

}  // namespace

bool SeparateNodes(ModelFile& model, size_t most) { return Separate(model, most, nullptr); }

SeparatedNodes::SeparatedNodes(ModelFile& model) : is_within_limits_(Separate(model, kMostNodes, &undo_)) {}

SeparatedNodes::~SeparatedNodes() {
  // From the inside: what lies below goes with what is above.
  for (auto undo = undo_.rbegin(); undo != undo_.rend(); ++undo) (*undo)();
}

}  // namespace kvn::kernel
