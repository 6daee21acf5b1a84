#include <kvnlibs/repair.h>

#include <deque>
#include <unordered_map>
#include <unordered_set>

#include "kernel/engines/engine_object.h"
#include "kernel/topology/topology.h"
#include "tools/bodies.h"

namespace kvn {
namespace {

// Topology links downward only; this knows the way up.
class Owners final : public kernel::EngineObject {
 public:
  explicit Owners(kernel::BrepData* body) : body(body) {
    std::unordered_set<const kernel::Shell*> seen;
    for (const auto& connex : body->connexes()) {
      for (const auto& shell : connex->shells) {
        Add(shell.get(), connex.get());
        if (!seen.insert(shell.get()).second) continue;
        for (const auto& face : shell->faces()) Add(face.get(), shell.get());
      }
    }
    for (const kernel::Face* face : body->Faces()) {
      for (const auto& loop : face->loops()) {
        Add(loop.get(), face);
        for (const auto& coedge : loop->coedges()) {
          Add(coedge.get(), loop.get());
          Add(coedge->edge(), coedge.get());
        }
      }
    }
    for (const kernel::Edge* edge : body->Edges()) {
      Add(edge->start(), edge);
      if (edge->end() != edge->start()) Add(edge->end(), edge);
    }
  }

  KVNTopoItemOwner* Of(const kernel::Object& item) const {
    const auto found = ends_.find(&item);
    return found == ends_.end() ? nullptr : found->second.first;
  }

  const kernel::Ref<kernel::BrepData> body;

 private:
  void Add(const kernel::Object* item, const kernel::Object* owner) {
    if (!item) return;
    KVNTopoItemOwner* const node = &nodes_.emplace_back(KVNTopoItemOwner{HandleOf(owner), nullptr});
    const auto [ends, is_first] = ends_.try_emplace(item, node, node);
    if (!is_first) ends->second.second = ends->second.second->m_pNext = node;
  }

  std::deque<KVNTopoItemOwner> nodes_;  // which stay where they are
  std::unordered_map<const kernel::Object*, std::pair<KVNTopoItemOwner*, KVNTopoItemOwner*>> ends_;  // of the lists
};

Owners* OwnersOf(KVNTopoItemOwnersManager* manager) {
  return dynamic_cast<Owners*>(Find<kernel::Object>(reinterpret_cast<KVNEntityHandle>(manager)));
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNTopoItemOwnersManagerGet(KVNEntityHandle brep_model, KVNTopoItemOwnersManager** manager) {
  return Enter([&] {
    Require(manager, KVN_ERROR);
    Owners* const old = OwnersOf(*manager);
    if (!brep_model) {
      Require(*manager, KVN_INVALID_ENTITY_NULL);
      delete old;
      *manager = nullptr;
      return;
    }
    const auto& model = Need<kernel::BrepModel>(brep_model);
    if (old && old->body == model.brep) return;
    delete old;
    *manager = nullptr;
    Require(model.brep.get(), KVN_ERROR);
    auto owners = kernel::Make<Owners>(model.brep.get());
    *manager = reinterpret_cast<KVNTopoItemOwnersManager*>(HandleOf(owners.Release()));
  });
}

KVNResultCode KVNTopoItemOwnersGet(KVNTopoItemOwnersManager* manager, KVNEntityHandle item, KVNTopoItemOwner** owner) {
  return Enter([&] {
    Require(manager && item, KVN_INVALID_ENTITY_NULL);
    Require(owner, KVN_ERROR);
    const Owners* const owners = OwnersOf(manager);
    Require(owners, KVN_INVALID_ENTITY_TYPE);
    KVNTopoItemOwner* const first = owners->Of(Need<kernel::Object>(item));
    Require(first, KVN_ERROR);
    *owner = first;
  });
}
