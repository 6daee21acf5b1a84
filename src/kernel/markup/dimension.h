// Dimensions: what is measured, its values with their formats and tolerances, and the lines drawn for it.
//
// Members that are only numbered carry what the source system gave; they are kept as they are.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "kernel/markup/markup.h"
#include "kernel/markup/text.h"

namespace kvn::kernel {

// --- values

// How a value is written.
class DimensionValueFormat final : public Of<Object, Kind::DimensionValueFormat> {
 public:
  static constexpr uint32_t kLength = 1, kAngle = 2;  // kinds of value
  static constexpr uint32_t kMillimetres = 1, kInches = 2;

  std::string name;
  uint32_t kind_of_value = 0;
  uint32_t unit = 0;  // of a length
  std::array<uint32_t, 10> codes{};
  std::array<double, 14> values{};
  std::array<std::string, 3> texts;
};

// How a tolerance is written.
class DimensionToleranceFormat : public Of<Object, Kind::DimensionToleranceFormat> {
 public:
  std::string name;
};

class SimpleToleranceFormat final : public Of<DimensionToleranceFormat, Kind::SimpleToleranceFormat> {
 public:
  std::array<uint32_t, 12> codes{};
  std::array<double, 6> values{};
};

class CombinedToleranceFormat final : public Of<DimensionToleranceFormat, Kind::CombinedToleranceFormat> {
 public:
  uint32_t code = 0;
  Ref<DimensionToleranceFormat> first, second;
  std::array<uint32_t, 6> codes{};  // three for each format
  std::array<double, 4> values{};   // two for each format
};

class DimensionValue : public Of<Object, Kind::DimensionValue> {
 public:
  virtual DimensionValue* Clone() const { return new DimensionValue(*this); }

  double value = 0;
  std::optional<double> second_value;  // where there is another
  double upper_tolerance = 0, lower_tolerance = 0;
  std::array<std::string, 7> texts;
  Ref<DimensionValueFormat> format;
  Ref<DimensionToleranceFormat> tolerance_format;
  Owned<DimensionValue> second;

  uint32_t code = 0;
  uint16_t short_code = 0;
  bool flag = false;
  uint8_t flags = 0;
  double flag_value = 0;  // goes with the first two flags
};

// --- sizes of tolerances

class ToleranceSizeValue final : public Of<DimensionValue, Kind::ToleranceSizeValue> {
 public:
  ToleranceSizeValue* Clone() const override { return new ToleranceSizeValue(*this); }

  uint32_t size_code1 = 0, size_code2 = 0;
  Weak<Object> reference;
  double size = 0;
  std::string size_text;
};

class ToleranceSize final : public Of<Object, Kind::ToleranceSize> {
 public:
  std::vector<Ref<ToleranceSizeValue>> values;
};

// --- lines

class DimensionLineSymbol final : public Of<Object, Kind::DimensionLineSymbol> {
 public:
  std::array<uint32_t, 5> codes{};
};

class DimensionSecondPart final : public Of<Object, Kind::DimensionSecondPart> {
 public:
  uint32_t code = 0;
  std::array<double, 2> values{};
};

class DimensionForeshortened final : public Of<Object, Kind::DimensionForeshortened> {
 public:
  std::array<uint8_t, 2> flags{};
  double value = 0;
  uint32_t code = 0;
  uint16_t short_code = 0;
};

class DimensionLine final : public Of<Object, Kind::DimensionLine> {
 public:
  Ref<DimensionLineSymbol> first_symbol, second_symbol;
  Ref<DimensionSecondPart> second_part;
  Ref<DimensionForeshortened> foreshortened;
  std::array<uint32_t, 4> codes{};
  std::array<double, 4> values{};
};

class DimensionFunnel final : public Of<Object, Kind::DimensionFunnel> {
 public:
  uint16_t code = 0;
  uint8_t flag = 0;
  std::array<double, 3> values{};
};

class DimensionExtremity final : public Of<Object, Kind::DimensionExtremity> {
 public:
  bool flag = false;
  std::array<double, 2> values{};
};

// The line from the measured geometry to the dimension line.
class DimensionExtensionLine final : public Of<Object, Kind::DimensionExtensionLine> {
 public:
  Ref<DimensionFunnel> funnel;
  Ref<DimensionExtremity> first_extremity, second_extremity;
  double value = 0;
  std::array<uint32_t, 2> codes{};
};

// --- the markup

enum class DimensionType : uint32_t {
  Distance,
  DistanceOffset,
  Length,
  LengthCurvilinear,
  Angle,
  Radius,
  RadiusTangent,
  RadiusCylinder,
  RadiusEdge,
  Diameter,
  DiameterTangent,
  DiameterCylinder,
  DiameterEdge,
  DiameterCone,
  Chamfer,
  Slope
};

class DimensionMarkup final : public MarkupOf<Kind::DimensionMarkup, MarkupType::Dimension> {
 public:
  DimensionType dimension_type = DimensionType::Distance;
  double value = 0;
  Ref<DimensionValue> first_value, second_value;
  uint32_t code = 0;
  uint32_t symbol = 0, additional_symbol = 0;  // of the interface's KVNMarkupSymbol
  std::string prefix, suffix;
  Ref<DimensionLine> line;
  Ref<DimensionExtensionLine> extension_line;
  uint32_t placement_code = 0;
  Vec2 placement;
  std::array<uint32_t, 2> display_codes{};
  std::array<uint16_t, 4> display_parts{};  // two for each display code
  Ref<TextProperties> text_properties;
};

}  // namespace kvn::kernel
