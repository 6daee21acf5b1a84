// What a part says of its bodies and faces: colours, names, and what designers hide.
#pragma once

#include "kernel/formats/creo/elements.h"
#include "kernel/formats/creo/looks.h"
#include "kernel/formats/creo/part_bodies.h"

namespace kvn::kernel::creo {

ShapeNotes NotesOn(const PartBodies& bodies, const Looks& looks, const Elements& elements);

}  // namespace kvn::kernel::creo
