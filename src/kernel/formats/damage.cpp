#include "kernel/formats/damage.h"

#include <Interface_EntityIterator.hxx>
#include <Interface_Graph.hxx>
#include <vector>

namespace kvn::kernel {

Damage FindDamage(const Handle(Interface_InterfaceModel)& model, const Handle(Interface_Protocol)& protocol,
                  SoundnessCheck is_sound, IndependenceCheck can_do_without) {
  Damage damage;
  std::vector<Standard_Transient*> open;
  const auto add = [&](Standard_Transient* entity) {
    if (damage.broken.insert(entity).second) open.push_back(entity);
  };
  for (Standard_Integer i = 1; i <= model->NbEntities(); ++i) {
    Standard_Transient* const entity = model->Value(i).get();
    if (model->IsErrorEntity(i) || !is_sound(*entity)) add(entity);
  }
  if (open.empty()) return damage;

  const Interface_Graph graph(model, protocol);
  while (!open.empty()) {
    Standard_Transient* const entity = open.back();
    open.pop_back();
    for (Interface_EntityIterator user = graph.Sharings(entity); user.More(); user.Next()) {
      if (can_do_without(*user.Value(), *entity)) damage.users.insert(user.Value().get());
      else add(user.Value().get());
    }
  }
  return damage;
}

}  // namespace kvn::kernel
