#include <StepDimTol_AngularityTolerance.hxx>
#include <StepDimTol_CircularRunoutTolerance.hxx>
#include <StepDimTol_CoaxialityTolerance.hxx>
#include <StepDimTol_ConcentricityTolerance.hxx>
#include <StepDimTol_CylindricityTolerance.hxx>
#include <StepDimTol_Datum.hxx>
#include <StepDimTol_DatumOrCommonDatum.hxx>
#include <StepDimTol_DatumReference.hxx>
#include <StepDimTol_DatumReferenceCompartment.hxx>
#include <StepDimTol_DatumReferenceElement.hxx>
#include <StepDimTol_DatumReferenceModifier.hxx>
#include <StepDimTol_DatumSystem.hxx>
#include <StepDimTol_DatumSystemOrReference.hxx>
#include <StepDimTol_DatumTarget.hxx>
#include <StepDimTol_FlatnessTolerance.hxx>
#include <StepDimTol_GeoTolAndGeoTolWthDatRef.hxx>
#include <StepDimTol_GeoTolAndGeoTolWthDatRefAndGeoTolWthMod.hxx>
#include <StepDimTol_GeoTolAndGeoTolWthDatRefAndModGeoTolAndPosTol.hxx>
#include <StepDimTol_GeoTolAndGeoTolWthMod.hxx>
#include <StepDimTol_GeometricToleranceTarget.hxx>
#include <StepDimTol_GeometricToleranceWithDefinedAreaUnit.hxx>
#include <StepDimTol_GeometricToleranceWithMaximumTolerance.hxx>
#include <StepDimTol_HArray1OfDatumReference.hxx>
#include <StepDimTol_HArray1OfDatumReferenceElement.hxx>
#include <StepDimTol_HArray1OfDatumSystemOrReference.hxx>
#include <StepDimTol_LineProfileTolerance.hxx>
#include <StepDimTol_ModifiedGeometricTolerance.hxx>
#include <StepDimTol_ParallelismTolerance.hxx>
#include <StepDimTol_PerpendicularityTolerance.hxx>
#include <StepDimTol_PositionTolerance.hxx>
#include <StepDimTol_ProjectedZoneDefinition.hxx>
#include <StepDimTol_RoundnessTolerance.hxx>
#include <StepDimTol_SimpleDatumReferenceModifierMember.hxx>
#include <StepDimTol_StraightnessTolerance.hxx>
#include <StepDimTol_SurfaceProfileTolerance.hxx>
#include <StepDimTol_SymmetryTolerance.hxx>
#include <StepDimTol_ToleranceZone.hxx>
#include <StepDimTol_ToleranceZoneForm.hxx>
#include <StepDimTol_TotalRunoutTolerance.hxx>
#include <StepDimTol_UnequallyDisposedGeometricTolerance.hxx>
#include <StepRepr_ShapeAspectRelationship.hxx>
#include <StepShape_DimensionalLocation.hxx>
#include <StepShape_DimensionalSize.hxx>

#include "kernel/formats/step/measures.h"
#include "kernel/formats/step/shape_aspects.h"
#include "kernel/formats/step/stated_markups.h"
#include "kernel/markup/gdt.h"

namespace kvn::kernel {
namespace {

// An entity is of its own type, or tells it by a code when it is several things at once.
struct CharacteristicType {
  const Handle(Standard_Type)& (*type)();
  StepDimTol_GeometricToleranceType code;
  GeometricCharacteristic characteristic;
};
template <class T>
constexpr auto kTypeOf = &opencascade::type_instance<T>::get;

constexpr CharacteristicType kCharacteristics[] = {
    {kTypeOf<StepDimTol_StraightnessTolerance>, StepDimTol_GTTStraightnessTolerance,
     GeometricCharacteristic::Straightness},
    {kTypeOf<StepDimTol_FlatnessTolerance>, StepDimTol_GTTFlatnessTolerance, GeometricCharacteristic::Flatness},
    {kTypeOf<StepDimTol_RoundnessTolerance>, StepDimTol_GTTRoundnessTolerance, GeometricCharacteristic::Circularity},
    {kTypeOf<StepDimTol_CylindricityTolerance>, StepDimTol_GTTCylindricityTolerance,
     GeometricCharacteristic::Cylindricity},
    {kTypeOf<StepDimTol_LineProfileTolerance>, StepDimTol_GTTLineProfileTolerance,
     GeometricCharacteristic::LineProfile},
    {kTypeOf<StepDimTol_SurfaceProfileTolerance>, StepDimTol_GTTSurfaceProfileTolerance,
     GeometricCharacteristic::SurfaceProfile},
    {kTypeOf<StepDimTol_AngularityTolerance>, StepDimTol_GTTAngularityTolerance, GeometricCharacteristic::Angularity},
    {kTypeOf<StepDimTol_PerpendicularityTolerance>, StepDimTol_GTTPerpendicularityTolerance,
     GeometricCharacteristic::Perpendicularity},
    {kTypeOf<StepDimTol_ParallelismTolerance>, StepDimTol_GTTParallelismTolerance,
     GeometricCharacteristic::Parallelism},
    {kTypeOf<StepDimTol_PositionTolerance>, StepDimTol_GTTPositionTolerance, GeometricCharacteristic::Position},
    {kTypeOf<StepDimTol_ConcentricityTolerance>, StepDimTol_GTTConcentricityTolerance,
     GeometricCharacteristic::Concentricity},
    {kTypeOf<StepDimTol_CoaxialityTolerance>, StepDimTol_GTTCoaxialityTolerance,
     GeometricCharacteristic::Concentricity},
    {kTypeOf<StepDimTol_SymmetryTolerance>, StepDimTol_GTTSymmetryTolerance, GeometricCharacteristic::Symmetry},
    {kTypeOf<StepDimTol_CircularRunoutTolerance>, StepDimTol_GTTCircularRunoutTolerance,
     GeometricCharacteristic::CircularRunout},
    {kTypeOf<StepDimTol_TotalRunoutTolerance>, StepDimTol_GTTTotalRunoutTolerance,
     GeometricCharacteristic::TotalRunout},
};

// A tolerance that is several things at once, taken apart. Open CASCADE has a class for each combination.
struct ToleranceParts {
  GeometricCharacteristic characteristic = GeometricCharacteristic::None;
  Handle(StepDimTol_GeometricToleranceWithDatumReference) datums;
  Handle(StepDimTol_GeometricToleranceWithModifiers) modifiers;
  Handle(StepDimTol_ModifiedGeometricTolerance) modifier;  // in older protocols

  explicit ToleranceParts(const Handle(StepDimTol_GeometricTolerance)& tolerance) {
    for (const CharacteristicType& known : kCharacteristics)
      if (tolerance->IsKind(known.type())) characteristic = known.characteristic;
    datums = Handle(StepDimTol_GeometricToleranceWithDatumReference)::DownCast(tolerance);
    modifiers = Handle(StepDimTol_GeometricToleranceWithModifiers)::DownCast(tolerance);
    modifier = Handle(StepDimTol_ModifiedGeometricTolerance)::DownCast(tolerance);
    Read<StepDimTol_GeoTolAndGeoTolWthDatRef>(tolerance);
    Read<StepDimTol_GeoTolAndGeoTolWthMod>(tolerance);
    Read<StepDimTol_GeoTolAndGeoTolWthDatRefAndGeoTolWthMod>(tolerance);
    Read<StepDimTol_GeoTolAndGeoTolWthDatRefAndModGeoTolAndPosTol>(tolerance);
  }

 private:
  template <class T>
  void Read(const Handle(StepDimTol_GeometricTolerance)& tolerance) {
    const auto several = opencascade::handle<T>::DownCast(tolerance);
    if (several.IsNull()) return;
    if constexpr (requires { several->GetToleranceType(); }) {
      for (const CharacteristicType& known : kCharacteristics)
        if (several->GetToleranceType() == known.code) characteristic = known.characteristic;
    } else {
      characteristic = GeometricCharacteristic::Position;
    }
    if constexpr (requires { several->GetGeometricToleranceWithDatumReference(); })
      datums = several->GetGeometricToleranceWithDatumReference();
    if constexpr (requires { several->GetGeometricToleranceWithModifiers(); })
      modifiers = several->GetGeometricToleranceWithModifiers();
    if constexpr (requires { several->GetModifiedGeometricTolerance(); })
      modifier = several->GetModifiedGeometricTolerance();
  }
};

class ToleranceReader {
 public:
  ToleranceReader(const StepFile& file, const StatedMarkupSink& sink) : file_(file), sink_(sink) {}

  void Read() {
    ReadDatums();
    ReadZones();
    file_.ForEach<StepDimTol_GeometricTolerance>([&](const auto& tolerance) { ReadTolerance(tolerance); });
  }

 private:
  using Transient = const Standard_Transient*;
  using Aspect = Handle(StepRepr_ShapeAspect);

  void ReadDatums() {
    std::unordered_map<Transient, std::vector<Aspect>> sources;  // of datums: features and targets
    file_.ForEach<StepRepr_ShapeAspectRelationship>([&](const Handle(StepRepr_ShapeAspectRelationship)& relation) {
      sources[relation->RelatedShapeAspect().get()].push_back(relation->RelatingShapeAspect());
    });
    file_.ForEach<StepDimTol_Datum>([&](const Handle(StepDimTol_Datum)& datum) {
      auto markup = Make<DatumMarkup>();
      markup->upper_text = TextOf(datum->Identification());
      markup->set_name(markup->upper_text);
      datums_.emplace(datum.get(), markup);
      std::vector<Transient> entities{datum.get()};
      std::vector<Aspect> targets;
      for (const Aspect& source : sources[datum.get()])
        if (source->IsKind(STANDARD_TYPE(StepDimTol_DatumTarget))) targets.push_back(source);
        else entities.push_back(source.get());
      sink_({entities, markup, {Aspect(datum)}, StepShapeAspects::SubjectOf(datum)});
      for (const Aspect& target : targets) ReadTarget(Handle(StepDimTol_DatumTarget)::DownCast(target), *markup);
    });
  }

  void ReadTarget(const Handle(StepDimTol_DatumTarget)& target, DatumMarkup& datum) {
    auto markup = Make<DatumMarkup>();
    markup->MakeTarget(false);
    markup->lower_text = datum.upper_text + TextOf(target->TargetId());
    markup->set_name(markup->lower_text);
    markup->linked_items.push_back(LinkTo(datum, LinkDatumOwner));
    sink_({{target.get()}, markup, {Aspect(target)}, StepShapeAspects::SubjectOf(target)});
  }

  static Ref<MarkupLinkedItem> LinkTo(DatumMarkup& datum, LinkTag tag) {
    auto link = Make<MarkupLinkedItem>();
    link->tags = tag;
    return link->SetTarget(&datum) ? link : nullptr;
  }

  void ReadZones() {
    const auto for_tolerances = [](const Handle(StepDimTol_ToleranceZone)& zone, const auto& function) {
      if (zone.IsNull() || zone->DefiningTolerance().IsNull()) return;
      for (Standard_Integer i = 1; i <= zone->NbDefiningTolerances(); ++i)
        function(zone->DefiningToleranceValue(i).Value().get());
    };
    file_.ForEach<StepDimTol_ToleranceZone>([&](const auto& zone) {
      const std::string form = zone->Form().IsNull() ? "" : TextOf(zone->Form()->Name());
      const bool is_round = form.starts_with("cylindrical or circular") || form.starts_with("within a c");
      const bool is_ball = form.starts_with("spherical") || form.starts_with("within a sphere");
      for_tolerances(zone, [&](Transient tolerance) {
        if (is_round || is_ball) zone_shapes_[tolerance] = is_ball ? ZoneShape::Spherical : ZoneShape::Diameter;
      });
    });
    file_.ForEach<StepDimTol_ProjectedZoneDefinition>([&](const auto& definition) {
      for_tolerances(definition->Zone(), [&](Transient tolerance) {
        projections_[tolerance] = ModelValueOf(definition->ProjectionLength());
      });
    });
  }

  void ReadTolerance(const Handle(StepDimTol_GeometricTolerance)& tolerance) {
    const ToleranceParts parts(tolerance);
    auto row = Make<DrawingRow>();
    row->characteristic = parts.characteristic;
    row->value = ValueOf(tolerance, parts);
    if (!parts.datums.IsNull()) ReadDatumsOf(*parts.datums, *row);
    auto frame = Make<FeatureControlFrame>();
    frame->rows.push_back(row);
    auto markup = Make<GdtMarkup>();
    markup->set_name(TextOf(tolerance->Name()));
    markup->tolerances.push_back(frame);
    for (MarkupLinkedItem* link : markup->DatumLinks()) markup->linked_items.emplace_back(link);

    const StepDimTol_GeometricToleranceTarget target = tolerance->TolerancedShapeAspect();
    std::vector<Aspect> about;
    if (const auto aspect = target.ShapeAspect(); !aspect.IsNull()) about = {aspect};
    else if (const auto size = target.DimensionalSize(); !size.IsNull()) about = {size->AppliesTo()};
    else if (const auto location = target.DimensionalLocation(); !location.IsNull())
      about = {location->RelatingShapeAspect(), location->RelatedShapeAspect()};
    sink_({{tolerance.get()},
           markup,
           about,
           about.empty() ? StepShapeAspects::SubjectOf(target.ProductDefinitionShape())
                         : StepShapeAspects::SubjectOf(about[0])});
  }

  Ref<ToleranceValue> ValueOf(const Handle(StepDimTol_GeometricTolerance)& tolerance,
                              const ToleranceParts& parts) const {
    auto value = Make<ToleranceValue>();
    value->value = ModelValueOf(tolerance->Magnitude());
    if (const auto shape = zone_shapes_.find(tolerance.get()); shape != zone_shapes_.end())
      value->zone_shape = shape->second;
    if (const auto length = projections_.find(tolerance.get()); length != projections_.end()) {
      value->modifier = ToleranceModifier::ProjectedZone;
      value->projected_zone = Make<ProjectedZone>();
      value->projected_zone->length = length->second;
    }
    ReadModifiers(parts, *value);
    if (const auto per_unit = Handle(StepDimTol_GeometricToleranceWithDefinedUnit)::DownCast(tolerance);
        !per_unit.IsNull()) {
      value->per_unit = Make<TolerancePerUnit>();
      value->per_unit->first_length = ModelValueOf(per_unit->UnitSize());
      const auto area = Handle(StepDimTol_GeometricToleranceWithDefinedAreaUnit)::DownCast(tolerance);
      if (!area.IsNull() && area->HasSecondUnitSize())
        value->per_unit->second_length = ModelValueOf(area->SecondUnitSize());
    }
    if (const auto bonus = Handle(StepDimTol_GeometricToleranceWithMaximumTolerance)::DownCast(parts.modifiers);
        !bonus.IsNull())
      value->maximum_bonus = Number(ModelValueOf(bonus->MaximumUpperTolerance()));
    if (const auto unequal = Handle(StepDimTol_UnequallyDisposedGeometricTolerance)::DownCast(tolerance);
        !unequal.IsNull())
      value->profile_tolerance = Number(ModelValueOf(unequal->Displacement()));
    return value;
  }

  static Ref<FrameValue> Number(double number) {
    auto value = Make<FrameValue>();
    value->value = number;
    return value;
  }

  static void ReadModifiers(const ToleranceParts& parts, ToleranceValue& value) {
    if (!parts.modifier.IsNull()) {
      const StepDimTol_LimitCondition condition = parts.modifier->Modifier();
      value.modifier = condition == StepDimTol_MaximumMaterialCondition ? ToleranceModifier::MaximumMaterial
                       : condition == StepDimTol_LeastMaterialCondition ? ToleranceModifier::LeastMaterial
                                                                        : ToleranceModifier::RegardlessOfSize;
    }
    if (parts.modifiers.IsNull() || parts.modifiers->Modifiers().IsNull()) return;
    for (Standard_Integer i = 1; i <= parts.modifiers->NbModifiers(); ++i) {
      const StepDimTol_GeometricToleranceModifier modifier = parts.modifiers->ModifierValue(i);
      if (modifier == StepDimTol_GTMMaximumMaterialRequirement) value.modifier = ToleranceModifier::MaximumMaterial;
      if (modifier == StepDimTol_GTMLeastMaterialRequirement) value.modifier = ToleranceModifier::LeastMaterial;
      if (modifier == StepDimTol_GTMTangentPlane) value.modifier = ToleranceModifier::TangentPlane;
      value.is_free_state |= modifier == StepDimTol_GTMFreeState;
      value.is_statistical |= modifier == StepDimTol_GTMStatisticalTolerance;
    }
  }

  // --- the datums that a tolerance refers to

  void ReadDatumsOf(const StepDimTol_GeometricToleranceWithDatumReference& tolerance, DrawingRow& row) const {
    Ref<RowDatum>* const places[] = {&row.primary, &row.secondary, &row.tertiary};
    const auto set = [&](Standard_Integer place, Ref<RowDatum> datum) {
      if (place >= 1 && place <= 3) *places[place - 1] = std::move(datum);
    };
    const auto read = [&](const Handle(Standard_Transient)& reference) {
      if (const auto single = Handle(StepDimTol_DatumReference)::DownCast(reference); !single.IsNull())
        set(single->Precedence(), RowDatumOf(single->ReferencedDatum()));
      const auto system = Handle(StepDimTol_DatumSystem)::DownCast(reference);
      for (Standard_Integer i = 1; !system.IsNull() && i <= system->NbConstituents(); ++i)
        set(i, RowDatumOf(*system->ConstituentsValue(i)));
    };
    if (const auto old = tolerance.DatumSystem(); !old.IsNull())
      for (const auto& reference : old->Array1()) read(reference);
    if (const auto references = tolerance.DatumSystemAP242(); !references.IsNull())
      for (const auto& reference : references->Array1()) read(reference.Value());
  }

  Ref<RowDatum> RowDatumOf(const Handle(StepDimTol_Datum)& datum) const {
    const auto known = datums_.find(datum.get());
    if (known == datums_.end()) return nullptr;
    auto row_datum = Make<RowDatum>();
    row_datum->label = known->second->upper_text;
    row_datum->linked_item = LinkTo(*known->second, LinkDatumReference);
    return row_datum;
  }

  // One datum, or the chain of a common one.
  Ref<RowDatum> RowDatumOf(StepDimTol_GeneralDatumReference& reference) const {
    StepDimTol_DatumOrCommonDatum base = reference.Base();
    Ref<RowDatum> first;
    if (const auto datum = base.Datum(); !datum.IsNull()) {
      first = RowDatumOf(datum);
    } else if (const auto elements = base.CommonDatumList(); !elements.IsNull()) {
      for (Standard_Integer i = elements->Upper(); i >= elements->Lower(); --i) {
        const auto element = elements->Value(i)->Base().Datum();  // a common datum holds no others
        Ref<RowDatum> datum = element.IsNull() ? nullptr : RowDatumOf(element);
        if (!datum) continue;
        datum->modifier = ModifierOf(*elements->Value(i));
        datum->next = first;
        first = datum;
      }
    }
    if (const ToleranceModifier modifier = ModifierOf(reference); first && modifier != ToleranceModifier::None)
      first->modifier = modifier;
    return first;
  }

  static ToleranceModifier ModifierOf(StepDimTol_GeneralDatumReference& reference) {
    if (!reference.HasModifiers() || reference.Modifiers().IsNull()) return ToleranceModifier::None;
    for (Standard_Integer i = 1; i <= reference.NbModifiers(); ++i) {
      const auto simple = reference.ModifiersValue(i).SimpleDatumReferenceModifierMember();
      if (simple.IsNull()) continue;
      if (simple->Value() == StepDimTol_SDRMMaximumMaterialRequirement) return ToleranceModifier::MaximumMaterial;
      if (simple->Value() == StepDimTol_SDRMLeastMaterialRequirement) return ToleranceModifier::LeastMaterial;
      if (simple->Value() == StepDimTol_SDRMFreeState) return ToleranceModifier::FreeState;
    }
    return ToleranceModifier::None;
  }

  const StepFile& file_;
  const StatedMarkupSink& sink_;
  std::unordered_map<Transient, Ref<DatumMarkup>> datums_;
  std::unordered_map<Transient, ZoneShape> zone_shapes_;  // by tolerance, as below
  std::unordered_map<Transient, double> projections_;     // lengths of projected zones
};

}  // namespace

void ReadTolerances(const StepFile& file, const StatedMarkupSink& sink) { ToleranceReader(file, sink).Read(); }

}  // namespace kvn::kernel
