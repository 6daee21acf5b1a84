// What a JT file calls its pieces, beside the types in file.h.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "kernel/formats/jt/file.h"

namespace kvn::kernel::jt {

enum SegmentType : uint8_t {
  kSceneGraph = 1,
  kNotes = 3,
  kMetaData = 4,
  kShape = 6,        // that several levels of detail show
  kFirstDetail = 7,  // of the finest level; up to nine coarser ones follow
  kXtBody = 17
};

struct Guid {
  uint32_t a = 0;
  uint16_t b = 0, c = 0;
  std::array<uint8_t, 8> d{};
};

// The types of elements come from a few makers, who changed the first word from one to the next.
constexpr Guid GuidOf(Type type) {
  const auto first = static_cast<uint32_t>(type);
  if (type == Type::End) return {first, 0xffff, 0xffff, {255, 255, 255, 255, 255, 255, 255, 255}};
  if (type == Type::LateLoadedProperty)
    return {first, 0xfbbd, 0x11d1, {0xa3, 0xa7, 0x00, 0xaa, 0x00, 0xd1, 0x09, 0x54}};
  if (type == Type::XtBrep) return {first, 0x2ac9, 0x11d1, {0x9b, 0x6b, 0x00, 0x80, 0xc7, 0xbb, 0x59, 0x97}};
  if (type == Type::PointSet) return {first, 0x0010, 0x0818, {0x19, 0x98, 0x08, 0x00, 0x09, 0x83, 0x5d, 0x5a}};
  if (first >> 16 == 0xce35) return {first, 0x38fb, 0x11d1, {0xa5, 0x06, 0x00, 0x60, 0x97, 0xbd, 0xc6, 0xe1}};
  return {first, 0x2ac8, 0x11d1, {0x9b, 0x6b, 0x00, 0x80, 0xc7, 0xbb, 0x59, 0x97}};
}
// What a set of points has in its own segment differs from its node in the second word only.
constexpr Guid PointSetLodGuid() {
  Guid guid = GuidOf(Type::PointSet);
  guid.b = 0x0011;
  return guid;
}
// From version 10 on the contents of shapes are elements within the elements: meshes, and lists for all others.
inline constexpr Guid kInnerMesh = {0xf830a5ad, 0xbe4c, 0x4fbc, {0x9b, 0x5f, 0xb9, 0x26, 0x92, 0x78, 0xd2, 0xe1}},
                      kInnerLists = {0x11c12d32, 0x38f9, 0x45ba, {0x93, 0xba, 0x66, 0xf9, 0xd5, 0x38, 0xdd, 0xfb}};

// Names of properties. What users gave ends with two colons.
inline constexpr std::string_view kNameKey = "JT_PROP_NAME", kUnitsKey = "JT_PROP_MEASUREMENT_UNITS",
                                  kShapeKey = "JT_LLPROP_SHAPEIMPL", kXtBodyKey = "JT_LLPROP_XTBREP",
                                  kPiecesKey = "PART_IN_PIECES", kOwnPartKey = "PART_OF_ASSEMBLY",
                                  kBodyKindKey = "JT_PROP_ORIGINATING_BREPTYPE", kNotesKey = "JT_LLPROP_PMI",
                                  kUserKeyEnd = "::", kOwnKeyBegin = "JT_",
                                  kLayerKey = "LAYER::", kLayerFilterKey = "LAYERFILTER", kCurrentLayer = "LAYCUR=";

// Views and annotations name a component by the names of all on the way to it, with zeros between them that are written
// out: $$NGID<chain>="JT_PROP_NAME"\0pump.asm;1;4:\0bolt.part;2;17:\0\0
inline constexpr std::string_view kChainBegin = R"($$NGID<chain>="JT_PROP_NAME")", kBetweenNames = R"(\0)";

// What files call the unit of their lengths, in millimetres. Some spell it without capitals.
struct LengthUnit {
  std::string_view name;
  double millimetres;
};
inline constexpr LengthUnit kUnits[] = {{"Millimeters", 1},     {"Centimeters", 10}, {"Meters", 1000},
                                        {"Inches", 25.4},       {"Feet", 304.8},     {"Yards", 914.4},
                                        {"Micrometers", 0.001}, {"Decimeters", 100}, {"Kilometers", 1e6},
                                        {"Mils", 0.0254},       {"Miles", 1609344}};

}  // namespace kvn::kernel::jt
