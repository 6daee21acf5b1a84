#include "kernel/formats/step/properties.h"

#include <StepBasic_ConversionBasedUnit.hxx>
#include <StepBasic_DerivedUnit.hxx>
#include <StepBasic_DerivedUnitElement.hxx>
#include <StepBasic_MeasureValueMember.hxx>
#include <StepBasic_MeasureWithUnit.hxx>
#include <StepBasic_ProductDefinition.hxx>
#include <StepBasic_ProductDefinitionRelationship.hxx>
#include <StepBasic_SiUnit.hxx>
#include <StepRepr_DescriptiveRepresentationItem.hxx>
#include <StepRepr_MeasureRepresentationItem.hxx>
#include <StepRepr_ProductDefinitionShape.hxx>
#include <StepRepr_PropertyDefinitionRepresentation.hxx>
#include <StepRepr_ReprItemAndMeasureWithUnit.hxx>
#include <StepRepr_ShapeAspect.hxx>
#include <StepRepr_ValueRepresentationItem.hxx>
#include <StepShape_ShapeDefinitionRepresentation.hxx>

#include "kernel/graphics/tables.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/units.h"

namespace kvn::kernel {
namespace {

// Null for an item that isn't a measure.
Handle(StepBasic_MeasureWithUnit) MeasureOf(const Handle(StepRepr_RepresentationItem)& item) {
  if (const auto measure = Handle(StepRepr_MeasureRepresentationItem)::DownCast(item); !measure.IsNull())
    return measure->Measure();
  const auto measure = Handle(StepRepr_ReprItemAndMeasureWithUnit)::DownCast(item);
  return measure.IsNull() ? Handle(StepBasic_MeasureWithUnit)() : measure->GetMeasureWithUnit();
}

constexpr std::string_view kMaterial = "material property";

bool IsValidation(std::string_view name) { return name.ends_with("validation property"); }

// Some systems write the well-known names with underscores.
std::string NameOf(const StepRepr_PropertyDefinition& property) {
  std::string name = TextOf(property.Name());
  if (name.ends_with("_property")) std::replace(name.begin(), name.end(), '_', ' ');
  return name;
}

// The product, or the use of one, that a property describes; null for properties of other things.
const Standard_Transient* SubjectOf(const StepRepr_PropertyDefinition& property) {
  StepRepr_CharacterizedDefinition subject = property.Definition();
  // The volume of a product may be told of a part of its shape, which is all of it.
  if (const auto aspect = subject.ShapeAspect(); !aspect.IsNull() && IsValidation(NameOf(property)))
    if (const auto shape = aspect->OfShape(); !shape.IsNull()) subject = shape->Definition();
  if (const auto shape = subject.ProductDefinitionShape(); !shape.IsNull()) subject = shape->Definition();
  if (const auto product = subject.ProductDefinition(); !product.IsNull()) return product.get();
  return subject.ProductDefinitionRelationship().get();
}

std::string SiName(const StepBasic_SiUnit& unit) {
  static constexpr const char* kPrefixes[] = {"E", "P", "T", "G", "M", "k", "h", "da",
                                              "d", "c", "m", "u", "n", "p", "f", "a"};
  static constexpr const char* kNames[] = {"m", "g",  "s",    "A",  "K",  "mol", "cd", "rad", "sr", "Hz",
                                           "N", "Pa", "J",    "W",  "C",  "V",   "F",  "ohm", "S",  "Wb",
                                           "T", "H",  "degC", "lm", "lx", "Bq",  "Gy", "Sv"};
  const size_t prefix = unit.Prefix(), name = unit.Name();
  return std::string(unit.HasPrefix() && prefix < std::size(kPrefixes) ? kPrefixes[prefix] : "") +
         (name < std::size(kNames) ? kNames[name] : "");
}

std::string UnitName(const Handle(Standard_Transient)& unit) {
  if (const auto si = Handle(StepBasic_SiUnit)::DownCast(unit); !si.IsNull()) return SiName(*si);
  if (const auto other = Handle(StepBasic_ConversionBasedUnit)::DownCast(unit); !other.IsNull())
    return TextOf(other->Name());
  std::string name;
  const auto derived = Handle(StepBasic_DerivedUnit)::DownCast(unit);
  for (Standard_Integer i = 1; !derived.IsNull() && i <= derived->NbElements(); ++i) {
    const auto element = derived->ElementsValue(i);
    const auto exponent = static_cast<int>(element->Exponent());
    name += (i > 1 ? "." : "") + UnitName(element->Unit()) + (exponent == 1 ? "" : std::to_string(exponent));
  }
  return name;
}

RealValue ValueOf(const StepBasic_MeasureWithUnit& measure) {
  const std::string unit = UnitName(measure.UnitComponent().Value());
  return {measure.ValueComponent(), unit.empty() ? RealValue::kNoUnit : IndexOfMeasure(unit, {})};
}

// Values of kinds that say nothing to a host are left out.
std::optional<AttributeValue> ValueOf(const Handle(StepRepr_RepresentationItem)& item) {
  if (item.IsNull()) return {};
  const std::string title = TextOf(item->Name());
  if (const auto text = Handle(StepRepr_DescriptiveRepresentationItem)::DownCast(item); !text.IsNull())
    return AttributeValue{title, TextOf(text->Description())};
  if (const auto measure = MeasureOf(item); !measure.IsNull()) return AttributeValue{title, ValueOf(*measure)};
  const auto value = Handle(StepRepr_ValueRepresentationItem)::DownCast(item);
  if (value.IsNull() || value->ValueComponentMember().IsNull()) return {};
  return AttributeValue{title, RealValue{value->ValueComponentMember()->Real(), RealValue::kNoUnit}};
}

template <class Function>
void ForItems(const Handle(StepRepr_Representation)& values, Function&& function) {
  if (values.IsNull() || values->Items().IsNull()) return;
  for (Standard_Integer i = 1; i <= values->NbItems(); ++i) function(values->ItemsValue(i));
}

}  // namespace

StepProperties::StepProperties(const StepFile& file, const LoadOptions& options) : options_(options) {
  file.ForEach<StepRepr_PropertyDefinitionRepresentation>([&](const auto& link) {
    const auto property = link->Definition().PropertyDefinition();
    if (property.IsNull() || property->IsKind(STANDARD_TYPE(StepRepr_ProductDefinitionShape))) return;
    if (const Standard_Transient* subject = SubjectOf(*property))
      properties_[subject].push_back({NameOf(*property), TextOf(property->Description()), link->UsedRepresentation()});
  });
}

const std::vector<StepProperties::Property>& StepProperties::Of(const Standard_Transient* subject) const {
  static const std::vector<Property> none;
  const auto entry = properties_.find(subject);
  return entry == properties_.end() ? none : entry->second;
}

void StepProperties::AddAttributes(const Standard_Transient* subject, Entity& entity) const {
  if (!options_.read_attributes) return;
  for (const Property& property : Of(subject)) {
    if (property.name == kMaterial || IsValidation(property.name)) continue;
    std::vector<AttributeValue> values;
    ForItems(property.values, [&](const auto& item) {
      if (auto value = ValueOf(item)) values.push_back(std::move(*value));
    });
    // Attributes of users come in groups that have no name of their own.
    const bool is_group = property.name.empty() || property.name == "user defined attribute";
    if (is_group) {
      for (AttributeValue& value : values) {
        Attribute& attribute = entity.AddAttribute(std::exchange(value.title, {}));
        attribute.values.push_back(std::move(value));
      }
    } else if (!values.empty()) {
      entity.AddAttribute(property.name).values = std::move(values);
    }
  }
}

void StepProperties::AddMaterial(const Standard_Transient* subject, ProductOccurrence& product) const {
  PhysicalMaterialValues material;
  for (const Property& property : Of(subject)) {
    if (property.name != kMaterial) continue;
    ForItems(property.values, [&](const Handle(StepRepr_RepresentationItem)& item) {
      const auto measure = MeasureOf(item);
      if (!measure.IsNull() && property.description == "density") material.density = measure->ValueComponent();
      else if (measure.IsNull() && property.description == "material name") material.name = TextOf(item->Name());
    });
  }
  if (material == PhysicalMaterialValues()) return;
  SetPhysicalMaterial(product, material);
  if (product.part) SetPhysicalMaterial(*product.part, material);
}

}  // namespace kvn::kernel
