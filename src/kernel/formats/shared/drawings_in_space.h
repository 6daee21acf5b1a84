// Most hosts, and most formats, show what lies in space only. So readers lay there what is drawn flat.
#pragma once

#include <memory>

#include "kernel/formats/shared/area_pile.h"
#include "kernel/tessellation/mesh_parameters.h"

namespace kvn::kernel {

class DrawingBlock;
class PartDefinition;
class ProductOccurrence;
class Quota;

// For files that are nothing but a drawing. Its node, which knows its layers, gets one more below it for each of them:
// their lines and areas, few items for however many there are, and their texts. Sheets stand side by side. Those with
// views of others stay what they are: all that they show is there already. What there are no corners left for is
// left out.
void ShowDrawingsInSpace(ProductOccurrence& root, const MeshParameters& parameters, Quota& corners);

// What lies flat in a model: few items for however many blocks. Its areas join those of others on the pile, and are
// lowered there before it moves.
class FlatContent {
 public:
  FlatContent(const MeshParameters& parameters, Quota& corners, AreaPile& areas);
  FlatContent(FlatContent&&) noexcept;
  ~FlatContent();

  bool Add(const DrawingBlock& block, const Matrix4x4& placement);  // false when that isn't all
  void MoveTo(PartDefinition& part);

  class Maker;

 private:
  std::unique_ptr<Maker> maker_;
};
// Of one block alone; false when that isn't all.
bool AddInSpace(const DrawingBlock& block, const Matrix4x4& placement, const MeshParameters& parameters,
                PartDefinition& part, Quota& corners);

}  // namespace kvn::kernel
