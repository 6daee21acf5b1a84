// The triangles that the system draws a part with, for parts whose exact bodies nobody can read.
#pragma once

#include "kernel/formats/creo/part_bodies.h"
#include "kernel/formats/creo/sections.h"

namespace kvn::kernel::creo {

// Faces without surfaces. Throws Unreadable where the file has none: not every release stores them.
PartBodies ReadDisplayed(const Sections& sections);

}  // namespace kvn::kernel::creo
