#include "kernel/formats/ifc/types.h"

#include <algorithm>

#include "base/lower_case.h"

namespace kvn::kernel {
namespace {

struct Row {
  std::string_view name;
  Kind kind;
};

constexpr Row kRows[] = {
    {"Project", Kind::BimProject},
    {"Building", Kind::BimBuilding},
    {"BuildingStorey", Kind::BimBuildingStorey},
    {"Space", Kind::BimSpace},
    {"Site", Kind::BimSite},
    {"BuildingElementProxy", Kind::BimBuildingElement},
    {"Beam", Kind::BimMember},
    {"BeamStandardCase", Kind::BimMember},
    {"Chimney", Kind::BimChimney},
    {"Column", Kind::BimColumn},
    {"ColumnStandardCase", Kind::BimColumn},
    {"Covering", Kind::BimCovering},
    {"CurtainWall", Kind::BimCurtainWall},
    {"Door", Kind::BimDoor},
    {"DoorStandardCase", Kind::BimDoor},
    {"Footing", Kind::BimFooting},
    {"Member", Kind::BimMember},
    {"MemberStandardCase", Kind::BimMember},
    {"Pile", Kind::BimPile},
    {"Plate", Kind::BimPlate},
    {"PlateStandardCase", Kind::BimPlate},
    {"Railing", Kind::BimRailing},
    {"Ramp", Kind::BimRamp},
    {"RampFlight", Kind::BimRampFlight},
    {"Roof", Kind::BimRoof},
    {"ShadingDevice", Kind::BimShadingDevice},
    {"Slab", Kind::BimSlab},
    {"SlabStandardCase", Kind::BimSlab},
    {"SlabElementedCase", Kind::BimSlab},
    {"Stair", Kind::BimStair},
    {"StairFlight", Kind::BimStairFlight},
    {"Wall", Kind::BimWall},
    {"WallStandardCase", Kind::BimWall},
    {"WallElementedCase", Kind::BimWall},
    {"Window", Kind::BimWindow},
    {"WindowStandardCase", Kind::BimWindow},
    {"OpeningElement", Kind::BimOpeningElement},
    {"OpeningStandardCase", Kind::BimOpeningStandardCase},
    {"VoidingFeature", Kind::BimVoidingFeature},
    {"ProjectionElement", Kind::BimFeatureElementAddition},
    {"ElementAssembly", Kind::BimElement},
    {"FurnishingElement", Kind::BimElement},
    {"Furniture", Kind::BimElement},
    {"DistributionElement", Kind::BimElement},
    {"FlowTerminal", Kind::BimElement},
    {"FlowSegment", Kind::BimElement},
    {"FlowFitting", Kind::BimElement},
    {"FlowController", Kind::BimElement},
    {"TransportElement", Kind::BimElement},
    {"RelAggregates", Kind::BimRelAggregates},
    {"RelContainedInSpatialStructure", Kind::BimRelContainedInSpatialStructure},
    {"RelFillsElement", Kind::BimRelFillsElement},
    {"RelVoidsElement", Kind::BimRelVoidsElement},
    {"RelSpaceBoundary", Kind::BimRelSpaceBoundary},
    {"RelSpaceBoundary1stLevel", Kind::BimRelSpaceBoundary},
    {"RelSpaceBoundary2ndLevel", Kind::BimRelSpaceBoundary},
    {"RelConnectsPathElements", Kind::BimRelConnectsPathElements},
};

}  // namespace

IfcType IfcTypeOf(std::string_view type) {
  const std::string_view name = type.substr(type.starts_with("IFC") ? 3 : 0);
  for (const Row& row : kRows)
    if (std::equal(row.name.begin(), row.name.end(), name.begin(), name.end(),
                   [](char a, char b) { return Lower(a) == Lower(b); }))
      return {"Ifc" + std::string(row.name), row.kind};
  return {"Ifc" + std::string(name.substr(0, 1)) + (name.empty() ? "" : Lower(name.substr(1))), Kind::BimProduct};
}

}  // namespace kvn::kernel
