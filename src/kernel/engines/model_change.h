// Puts new bodies into a model in place of old ones. Links of markups and views follow to the new faces, edges and
// vertices. Everything is computed first: an operation that throws leaves the model as it was.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/progress.h"
#include "kernel/model/items.h"

namespace kvn::kernel {

class History;  // see topology/history.h
class ModelFile;

// What an operation makes of some bodies.
struct NewBodies {
  struct Item {
    Ref<BrepModel> model;
    size_t place;  // number of the old item that it stands for
  };
  std::vector<Item> items;     // in the order of their places
  std::vector<bool> replaced;  // which old items are over; the others stay as they are
  std::vector<std::shared_ptr<const History>> histories;
};

// For a body whose geometry alone was changed.
std::shared_ptr<const History> HistoryOfCopy(BrepData& body, BrepData& copy);

using BodyFunction = std::function<NewBodies(const std::vector<BrepModel*>& bodies, ProgressScope& phase)>;

// Calls the function for the bodies that each part and each set holds directly; only for those that are shown, if so
// wished. Sets that change are replaced too. Throws Interrupted when the host wants it to stop.
void ReplaceBodies(ModelFile& model, bool only_shown, const BodyFunction& function, ProgressScope& progress);

}  // namespace kvn::kernel
