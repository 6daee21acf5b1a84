// Copies of bodies with other kinds of curves and surfaces. What isn't allowed becomes NURBS with the same parameters,
// so that all else about a face holds on.
#pragma once

#include <set>
#include <vector>

#include "kernel/model/items.h"

namespace kvn::kernel {

struct AdaptationOptions {
  std::set<Kind> surfaces, curves;  // allowed, beside NURBS
  double tolerance = 0;             // 0: a ten-thousandth of a unit; never much for the body
  bool unit_parameters = false;     // those of NURBS surfaces run from 0 to 1
};

// A face or edge whose geometry can't be had as NURBS, or a whole body that would be another one then: it keeps what it
// has.
struct AdaptationFault {
  Kind kind;
  std::vector<uint32_t> way;  // connex, shell and face; for an edge loop and co-edge too
};

struct AdaptedModel {
  Ref<BrepModel> model;
  std::vector<AdaptationFault> faults;
};

// Throws Interrupted when the host wants it to stop, GeometryError when there is nothing to adapt.
AdaptedModel Adapt(const BrepModel& model, const AdaptationOptions& options);

}  // namespace kvn::kernel
