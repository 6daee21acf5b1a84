// What designers write down of a part or assembly, and what it is made of.
#pragma once

#include "kernel/formats/creo/data.h"
#include "kernel/graphics/style.h"
#include "kernel/object/entity.h"

namespace kvn::kernel::creo {

// Old texts are in the code page of their machine.
void AddProperties(const Field& attributes, const std::string& code_page, Entity& entity);

// Of the texts that a file has of itself; without a name where the designer didn't say. The unit is in millimetres.
PhysicalMaterialValues ReadMaterial(const Field& texts, double unit);

}  // namespace kvn::kernel::creo
