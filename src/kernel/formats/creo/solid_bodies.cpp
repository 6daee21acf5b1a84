#include "kernel/formats/creo/solid_bodies.h"

#include <BRep_Builder.hxx>

namespace kvn::kernel::creo {

SolidBodies ReadBodies(const Sections&, double) {
  SolidBodies bodies;
  BRep_Builder().MakeCompound(bodies.all);
  return bodies;
}

}  // namespace kvn::kernel::creo
