// What a part says of its bodies and faces: colours, names, and what designers hide.
#pragma once

#include "kernel/formats/creo/elements.h"
#include "kernel/formats/creo/exact_bodies.h"
#include "kernel/formats/creo/looks.h"

namespace kvn::kernel::creo {

ShapeNotes NotesOn(const ExactBodies& bodies, const Looks& looks, const Elements& elements);

}  // namespace kvn::kernel::creo
