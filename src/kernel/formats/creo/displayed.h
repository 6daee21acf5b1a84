// The triangles that the system draws a part with, for parts whose exact bodies nobody can read.
#pragma once

#include <TopoDS_Shell.hxx>

#include "kernel/formats/creo/sections.h"

namespace kvn::kernel::creo {

// Faces without surfaces. Throws Unreadable where the file has none: not every release stores them.
TopoDS_Shell ReadDisplayed(const Sections& sections);

}  // namespace kvn::kernel::creo
