#include <StepShape_AngularLocation.hxx>
#include <StepShape_AngularSize.hxx>
#include <StepShape_DimensionalCharacteristicRepresentation.hxx>
#include <StepShape_DimensionalLocation.hxx>
#include <StepShape_DimensionalSize.hxx>
#include <StepShape_HArray1OfShapeDimensionRepresentationItem.hxx>
#include <StepShape_LimitsAndFits.hxx>
#include <StepShape_PlusMinusTolerance.hxx>
#include <StepShape_ShapeDimensionRepresentation.hxx>
#include <StepShape_ToleranceValue.hxx>

#include "kernel/formats/step/measures.h"
#include "kernel/formats/step/shape_aspects.h"
#include "kernel/formats/step/stated_markups.h"
#include "kernel/markup/dimension.h"

namespace kvn::kernel {
namespace {

// What the name of a size or distance tells, the first that it contains.
struct NamedType {
  std::string_view name;
  DimensionType type;
  uint32_t symbol;  // of the interface's KVNMarkupSymbol
};
constexpr NamedType kNamedTypes[] = {
    {"spherical diameter", DimensionType::Diameter, 40},
    {"diameter", DimensionType::Diameter, 27},
    {"spherical radius", DimensionType::Radius, 42},
    {"controlled radius", DimensionType::Radius, 43},
    {"radius", DimensionType::Radius, 41},
    {"curve", DimensionType::LengthCurvilinear, 0},
    {"square", DimensionType::Length, 38},
};

class DimensionReader {
 public:
  explicit DimensionReader(const StepFile& file) : file_(file) {
    file.ForEach<StepShape_DimensionalCharacteristicRepresentation>(
        [&](const auto& link) { values_[link->Dimension().Value().get()] = link->Representation(); });
    file.ForEach<StepShape_PlusMinusTolerance>([&](const auto& tolerance) {
      tolerances_[tolerance->TolerancedDimension().Value().get()] = tolerance->Range().Value();
    });
  }

  void Read(const StatedMarkupSink& sink) const {
    file_.ForEach<StepShape_DimensionalSize>([&](const Handle(StepShape_DimensionalSize)& size) {
      const bool is_angle = size->IsKind(STANDARD_TYPE(StepShape_AngularSize));
      const auto otherwise = is_angle ? DimensionType::Angle : DimensionType::Length;
      sink({{size.get()},
            DimensionOf(size.get(), size->Name(), otherwise),
            {size->AppliesTo()},
            StepShapeAspects::SubjectOf(size->AppliesTo())});
    });
    file_.ForEach<StepShape_DimensionalLocation>([&](const Handle(StepShape_DimensionalLocation)& location) {
      const bool is_angle = location->IsKind(STANDARD_TYPE(StepShape_AngularLocation));
      const auto otherwise = is_angle ? DimensionType::Angle : DimensionType::Distance;
      sink({{location.get()},
            DimensionOf(location.get(), location->Name(), otherwise),
            {location->RelatingShapeAspect(), location->RelatedShapeAspect()},
            StepShapeAspects::SubjectOf(location->RelatingShapeAspect())});
    });
  }

 private:
  using Entity = const Standard_Transient*;

  Ref<DimensionMarkup> DimensionOf(Entity entity, const Handle(TCollection_HAsciiString)& name,
                                   DimensionType type) const {
    auto dimension = Make<DimensionMarkup>();
    dimension->set_name(TextOf(name));
    dimension->dimension_type = type;
    if (type != DimensionType::Angle) SetType(*dimension);
    dimension->first_value = Make<DimensionValue>();
    if (type == DimensionType::Angle) {
      dimension->first_value->format = Make<DimensionValueFormat>();
      dimension->first_value->format->kind_of_value = kAngle;
    }
    ReadValues(entity, *dimension->first_value);
    ReadTolerance(entity, *dimension);
    dimension->value = dimension->first_value->value;
    return dimension;
  }

  static void SetType(DimensionMarkup& dimension) {
    for (const NamedType& named : kNamedTypes) {
      if (dimension.name().find(named.name) == std::string::npos) continue;
      dimension.dimension_type = named.type;
      dimension.symbol = named.symbol;
      return;
    }
  }

  // A dimension has its nominal value, its limits, or all of them.
  void ReadValues(Entity entity, DimensionValue& value) const {
    std::optional<double> nominal, lower, upper;
    for (const Handle(StepRepr_RepresentationItem)& item : ItemsOf(entity)) {
      const auto measure = MeasureOf(item);
      if (measure.IsNull()) continue;
      const std::string name = TextOf(item->Name());
      (name == "lower limit" ? lower : name == "upper limit" ? upper : nominal) = ModelValueOf(measure);
    }
    if (!nominal && lower && upper) nominal = (*lower + *upper) / 2;
    value.value = nominal.value_or(upper.value_or(lower.value_or(0)));
    if (upper) value.upper_tolerance = *upper - value.value;
    if (lower) value.lower_tolerance = *lower - value.value;
  }

  std::vector<Handle(StepRepr_RepresentationItem)> ItemsOf(Entity dimension) const {
    std::vector<Handle(StepRepr_RepresentationItem)> items;
    const auto found = values_.find(dimension);
    if (found == values_.end() || found->second.IsNull()) return items;
    const StepShape_ShapeDimensionRepresentation& values = *found->second;
    for (Standard_Integer i = 1; !values.Items().IsNull() && i <= values.NbItems(); ++i)
      items.push_back(values.ItemsValue(i));
    if (const auto more = values.ItemsAP242(); !more.IsNull())
      for (const auto& item : more->Array1())
        items.push_back(Handle(StepRepr_RepresentationItem)::DownCast(item.Value()));
    return items;
  }

  void ReadTolerance(Entity entity, DimensionMarkup& dimension) const {
    const auto found = tolerances_.find(entity);
    if (found == tolerances_.end()) return;
    if (const auto range = Handle(StepShape_ToleranceValue)::DownCast(found->second); !range.IsNull()) {
      dimension.first_value->lower_tolerance = ModelValueOf(MeasureOfBound(range->LowerBound()));
      dimension.first_value->upper_tolerance = ModelValueOf(MeasureOfBound(range->UpperBound()));
    } else if (const auto fit = Handle(StepShape_LimitsAndFits)::DownCast(found->second); !fit.IsNull()) {
      dimension.suffix = TextOf(fit->FormVariance()) + TextOf(fit->Grade());  // as in "H7"
    }
  }

  static Handle(StepBasic_MeasureWithUnit) MeasureOfBound(const Handle(Standard_Transient)& bound) {
    const auto measure = Handle(StepBasic_MeasureWithUnit)::DownCast(bound);
    return measure.IsNull() ? MeasureOf(Handle(StepRepr_RepresentationItem)::DownCast(bound)) : measure;
  }

  static constexpr uint32_t kAngle = 2;  // any kind but a length

  const StepFile& file_;
  std::unordered_map<Entity, Handle(StepShape_ShapeDimensionRepresentation)> values_;
  std::unordered_map<Entity, Handle(Standard_Transient)> tolerances_;
};

}  // namespace

void ReadDimensions(const StepFile& file, const StatedMarkupSink& sink) { DimensionReader(file).Read(sink); }

}  // namespace kvn::kernel
