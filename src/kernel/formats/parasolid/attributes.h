// What a transmit file says of its bodies, faces and assemblies beside their shape.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kernel/formats/parasolid/transmission.h"
#include "kernel/formats/shared/shape_items.h"

namespace kvn::kernel {

struct TransmittedNotes {
  std::string name;
  Look look;
  std::string layer, layer_number;  // its name; most files have one of both
  std::optional<double> density;    // in kg/m3
  std::vector<Ref<Attribute>> attributes;

  TransmittedNotes(const Transmission& file, const Node& entity);
};

}  // namespace kvn::kernel
