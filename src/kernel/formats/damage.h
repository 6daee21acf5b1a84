// Open CASCADE follows every reference in a file without a look; one that leads nowhere takes the process down. So what
// is broken has to go before shapes are made.
#pragma once

#include <Interface_InterfaceModel.hxx>
#include <Interface_Protocol.hxx>
#include <unordered_set>

namespace kvn::kernel {

struct Damage {
  std::unordered_set<Standard_Transient*> broken;  // what can't be read, and what can't do without it
  std::unordered_set<Standard_Transient*> users;   // what refers to those and can do without them
};

// Answers for entities that were read without an error: whether one is sound, and whether it can do without things that
// it refers to.
using EntityCheck = bool (*)(const Standard_Transient& entity);

Damage FindDamage(const Handle(Interface_InterfaceModel)& model, const Handle(Interface_Protocol)& protocol,
                  EntityCheck is_sound, EntityCheck is_robust);

}  // namespace kvn::kernel
