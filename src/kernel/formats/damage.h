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

// Whether an entity is sound that was read without an error.
using SoundnessCheck = bool (*)(const Standard_Transient& entity);
// Whether an entity can do without a broken one that it refers to.
using IndependenceCheck = bool (*)(const Standard_Transient& user, const Standard_Transient& broken);

Damage FindDamage(const Handle(Interface_InterfaceModel)& model, const Handle(Interface_Protocol)& protocol,
                  SoundnessCheck is_sound, IndependenceCheck can_do_without);

}  // namespace kvn::kernel
