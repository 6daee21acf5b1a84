// What of a part stands in which of its pieces.
//
// Readers take the exact geometry of a part for all of its surfaces, and for all of its lines. So meshes beside exact
// bodies are a piece of their own; and so are bodies that lie too far out for the modeller, at a place near them.
#pragma once

#include "kernel/formats/parasolid/streams.h"
#include "kernel/model/place.h"

namespace kvn::kernel::jt {

struct PartPiece {
  std::vector<size_t> items = {};         // by their numbers in the order of ForEachItem
  std::optional<BodyStream> stream = {};  // exact geometry of the first of them
  size_t body_count = 0;                  // that it has
  Vec3 origin = {};                       // where the piece stands in the part
};

// At least one. The unit is that of the part, in millimetres; without bodies all stands in one piece.
std::vector<PartPiece> PiecesOf(const PartDefinition& part, const Place& place, double unit, bool has_bodies);

}  // namespace kvn::kernel::jt
