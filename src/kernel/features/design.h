// Design histories as readers put them together. Whatever the system, hosts find the same:
//
//   tree ── container ── features, in their order
//   feature ─┬ definition ── what it is, in the words of data/feature-vocabulary.tsv
//            ├ data ── its dimensions
//            └ container ── the features within it
#pragma once

#include <string>

#include "kernel/features/feature.h"

namespace kvn::kernel {

// What designers make, where one of the words is sure to mean it.
enum class DesignType : uint16_t {
  Other = 0,
  Sketch = 1,
  Plane = 2,
  Point = 3,
  CoordinateSystem = 4,
  Curve = 6,
  ImportedSolid = 8,
  Extrusion = 9,
  Revolution = 10,
  Surface = 11,
  Helix = 18,
  Hole = 20,
  Chamfer = 21,
  Fillet = 23,
  Sweep = 26,
  Group = 28,
  Mirror = 29,
  Pattern = 30,
  Shell = 34,
  Split = 36,
  Rib = 38,
  Draft = 39,
  BooleanOperation = 43,
  Scale = 49,
  Thread = 52,
  Thickness = 55,
  RemoveFace = 56
};
enum class DimensionType : uint16_t { Value = 1, Diameter = 5, Angle = 6, Radius = 12 };

// The text is what the source system calls the type.
Ref<Feature> MakeFeature(DesignType type, const std::string& name, const std::string& type_text);
void MarkAsCut(Feature& feature);  // it takes material away
void Suppress(Feature& feature);   // it is listed, but does nothing
// Lengths are in the unit of the model, angles in degrees.
void AddDimension(Feature& feature, DimensionType type, const std::string& name, double value);
// To a tree, or to a feature that it is a part of.
void AddFeature(std::vector<Ref<FeatureParameter>>& holder, Ref<Feature> feature);

}  // namespace kvn::kernel
