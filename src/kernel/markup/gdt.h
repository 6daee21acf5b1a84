// Geometric dimensioning and tolerancing: datums, and the tolerances that frames state in rows.
//
// Codes without a name here come from the source system; they are kept as they are.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "kernel/markup/markup.h"
#include "kernel/markup/text.h"

namespace kvn::kernel {

// --- the value of a tolerance

using NumberOrText = std::variant<double, std::string>;

class FrameValue final : public Of<Object, Kind::FrameValue> {
 public:
  NumberOrText value;
};

// The tolerance holds within a length, or within an area of two lengths.
class TolerancePerUnit final : public Of<Object, Kind::TolerancePerUnit> {
 public:
  double first_length = -1;
  std::optional<double> second_length;
  Ref<FrameValue> refinement_zone;
};

class ProjectedZone final : public Of<Object, Kind::ProjectedZone> {
 public:
  NumberOrText length;
  std::optional<double> position;
};

enum class ZoneShape : uint32_t { None, Diameter, Radius, Spherical };

// Of a tolerance, or of a datum that it refers to.
enum class ToleranceModifier : uint32_t {
  None,
  MaximumMaterial,
  LeastMaterial,
  ProjectedZone,
  FreeState,
  RegardlessOfSize,
  TangentPlane,
  Statistical = 8
};

class ToleranceValue final : public Of<Object, Kind::ToleranceValue> {
 public:
  NumberOrText value;
  ZoneShape zone_shape = ZoneShape::None;
  ToleranceModifier modifier = ToleranceModifier::None;
  bool is_free_state = false, is_statistical = false;
  Ref<TolerancePerUnit> per_unit;
  Ref<ProjectedZone> projected_zone;
  Ref<FrameValue> profile_tolerance, maximum_bonus;
  Ref<ToleranceValue> additional;
};

// --- rows

enum class GeometricCharacteristic : uint32_t {
  None,
  Straightness,
  Flatness,
  Circularity,
  Cylindricity,
  LineProfile,
  SurfaceProfile,
  Angularity,
  Perpendicularity,
  Parallelism,
  Position,
  Concentricity,
  Symmetry,
  CircularRunout,
  TotalRunout
};

// Refers to a datum by its label; several in a chain make a common one.
class RowDatum final : public Of<Object, Kind::RowDatum> {
 public:
  std::string label;
  ToleranceModifier modifier = ToleranceModifier::None;
  Ref<RowDatum> next;
  Ref<MarkupLinkedItem> linked_item;
};

class DrawingRow;

class FrameRow : public Of<Object, Kind::FrameRow> {
 public:
  // The row that states this one as data: itself, another, or none.
  virtual const DrawingRow* Semantic() const = 0;

  GeometricCharacteristic characteristic = GeometricCharacteristic::None;
};

class DrawingRow final : public Of<FrameRow, Kind::DrawingRow> {
 public:
  const DrawingRow* Semantic() const override { return this; }

  std::string text;
  Ref<ToleranceValue> value;
  Ref<RowDatum> primary, secondary, tertiary;
};

// A row as it was drawn, without a meaning of its own.
class DraftingRow final : public Of<FrameRow, Kind::DraftingRow> {
 public:
  const DrawingRow* Semantic() const override { return semantic.get(); }

  std::vector<std::string> texts;
  std::vector<Ref<Object>> entries;
  Ref<DrawingRow> semantic;
};

// --- frames

class Tolerance : public Of<Object, Kind::Tolerance> {};

class FeatureControlFrame final : public Of<Tolerance, Kind::FeatureControlFrame> {
 public:
  std::vector<Ref<FrameRow>> rows;
  Ref<FeatureControlFrame> semantic;  // states the same as data
  std::vector<Ref<Object>> entries;
};

// The rows that a frame states as data.
std::vector<const DrawingRow*> RowsOf(const Tolerance& tolerance);

class FrameIndicator final : public Of<Object, Kind::FrameIndicator> {
 public:
  std::array<uint32_t, 2> codes{};
  double value = 0;
  std::string text;
  std::vector<Ref<Object>> entries;
};

class DraftingIndicator final : public Of<Object, Kind::DraftingIndicator> {
 public:
  uint32_t code = 0;
  std::vector<std::string> texts;
};

// --- markups

// Names a feature or a target as a datum.
class DatumMarkup final : public MarkupOf<Kind::DatumMarkup, MarkupType::Datum> {
 public:
  void MakeTarget(bool with_diameter);
  bool is_target() const { return subtype() == kTarget; }
  bool has_diameter() const { return has_diameter_; }  // the upper text of a target is one

  std::string upper_text, lower_text;
  bool is_individual = false;
  std::array<std::string, 4> more_texts;
  Ref<TextProperties> text_properties;

 private:
  static constexpr uint32_t kTarget = 2;
  bool has_diameter_ = false;
};

class GdtMarkup final : public MarkupOf<Kind::GdtMarkup, MarkupType::Gdt> {
 public:
  std::vector<const DrawingRow*> Rows() const;  // of all its frames
  // The links of the datums that its tolerances refer to.
  std::vector<MarkupLinkedItem*> DatumLinks() const;

  std::array<std::string, 4> texts;
  std::vector<Ref<Tolerance>> tolerances;
  Ref<TextProperties> text_properties;
};

}  // namespace kvn::kernel
