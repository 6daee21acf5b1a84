// What Inventor keeps beside the bodies: their names and colours, and meshes.
#pragma once

#include <optional>

#include "kernel/formats/acis/stored_bodies.h"
#include "kernel/formats/inventor/segments.h"
#include "kernel/formats/load_budget.h"

namespace kvn::kernel::inventor {

// Nothing where no colour is.
std::optional<Look> LookAt(const Block& block, size_t position);

// Colours lie with what was shown last: groups of faces, each with the number that its face has in the body.
void AddLooks(const Segment& shown, AcisData& data);

// Parts that were made of a mesh have it there only. The unit is that of its points, in units of the model.
void AddMeshes(const Segment& shown, double unit, Quota& corners, PartDefinition& part);

// The numbers of bodies in the ACIS data, by their objects of the design.
using BodyNumbers = std::unordered_map<uint32_t, int>;
BodyNumbers NumbersOf(const Segment& bodies);

// Names are those that the browser shows.
void AddNames(const BodyNumbers& numbers, const Segment& browser, AcisData& data);

// Designers hide what others were made of.
void AddHidden(const BodyNumbers& numbers, const Segment& shown, AcisData& data);

}  // namespace kvn::kernel::inventor
