#include "kernel/formats/step/step_file.h"

#include <STEPConstruct_UnitContext.hxx>
#include <StepData_GlobalFactors.hxx>
#include <StepGeom_GeomRepContextAndGlobUnitAssCtxAndGlobUncertaintyAssCtx.hxx>
#include <StepGeom_GeometricRepresentationContextAndGlobalUnitAssignedContext.hxx>
#include <StepSelect_WorkLibrary.hxx>
#include <StepShape_ShapeRepresentation.hxx>
#include <TransferBRep.hxx>
#include <XSControl_TransferReader.hxx>
#include <array>
#include <cstring>

#include "base/text.h"
#include "kernel/formats/archive.h"
#include "kernel/formats/step/parser.h"
#include "kernel/formats/step/repair.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

std::string Unpacked(std::string_view content) {
  const auto file = content.starts_with("PK")
                        ? Unzip(content, [](std::string_view name) { return !name.ends_with('/'); })
                        : Gunzip(content);
  if (!file) throw ReadFailure{};
  return *file;
}

// "CP932", "windows-1252", "932": the number tells.
int CodePageOf(const std::string& name) {
  const size_t digits = name.find_last_not_of("0123456789") + 1;
  return digits < name.size() ? std::atoi(name.c_str() + digits) : 0;
}

bool HasAnnotations(std::string_view content) {
  return std::ranges::any_of(std::array{"SHAPE_ASPECT(", "DRAUGHTING_MODEL", "ANNOTATION_"}, [&](const char* sign) {
    return memmem(content.data(), content.size(), sign, std::strlen(sign)) != nullptr;
  });
}

Handle(StepData_StepModel) Parse(std::string_view text, const Handle(StepData_Protocol)& protocol,
                                 ProgressScope& progress) {
  constexpr int32_t kProgressUnits = 40;
  if (const auto model = ParseStep(std::string(text), protocol, progress, kProgressUnits); !model.IsNull())
    return model;
  const std::string sound = WithOwnNumbers(text);
  ContentStream stream(sound, progress, kProgressUnits);
  Handle(Interface_InterfaceModel) model;
  const int result = StepSelect_WorkLibrary().ReadStream("model.stp", stream, model, protocol);
  return result == 0 ? Handle(StepData_StepModel)::DownCast(model) : nullptr;
}

}  // namespace

StepFile::StepFile(const Source& source, const LoadOptions& options, ProgressScope& progress)
    : unit_before_(StepData_GlobalFactors::Intance().CascadeUnit()) {
  std::string own;
  std::string_view content = source.Content();
  if (content.starts_with("PK") || content.starts_with("\x1F\x8B")) content = own = Unpacked(content);
  if (!options.step.code_page.empty())
    if (auto text = FromCodePage(content, CodePageOf(options.step.code_page))) own = std::move(*text), content = own;
  content = HarmlessText(content, own);
  if ((options.read_pmi && HasAnnotations(content)) || options.step.read_validation_properties)
    text_ = std::make_unique<StepText>(std::string(content));
  model_ = Parse(content, Handle(StepData_Protocol)::DownCast(session()->Protocol()), progress);
  if (IsBreakRequested() || model_.IsNull() || model_->NbEntities() == 0) throw ReadFailure{};
  RemoveDamage(model_, session()->Protocol());  // before the session checks the model: that would break down over it
  session()->SetModel(model_);
  session()->InitTransferReader(4);
  SortEntities();
  FindUnit(options);
}

void StepFile::SortEntities() {
  std::unordered_map<const Standard_Type*, std::vector<Standard_Transient*>> by_type;
  for (Standard_Integer i = 1; i <= model_->NbEntities(); ++i) {
    Standard_Transient* const entity = model_->Value(i).get();
    by_type[entity->DynamicType().get()].push_back(entity);
  }
  for (auto& [type, entities] : by_type) entities_.emplace(type, std::move(entities));
}

StepFile::~StepFile() { StepData_GlobalFactors::Intance().SetCascadeUnit(unit_before_); }

void StepFile::FindUnit(const LoadOptions& options) {
  reader_.SetSystemLengthUnit(1);
  STEPConstruct_UnitContext units;
  const auto look = [&](const Handle(StepRepr_GlobalUnitAssignedContext)& context) {
    if (names_unit_ || context.IsNull() || units.ComputeFactors(context) != 0 || !units.LengthDone()) return;
    unit_ = units.LengthFactor();
    names_unit_ = true;
  };
  ForEach<StepGeom_GeomRepContextAndGlobUnitAssCtxAndGlobUncertaintyAssCtx>(
      [&](const auto& context) { look(context->GlobalUnitAssignedContext()); });
  ForEach<StepGeom_GeometricRepresentationContextAndGlobalUnitAssignedContext>(
      [&](const auto& context) { look(context->GlobalUnitAssignedContext()); });
  if (!names_unit_) unit_ = options.default_unit.value_or(1);
  if (options.unit) unit_ = *options.unit;
  reader_.SetSystemLengthUnit(unit_);
}

void StepFile::MakeShapes(ProgressScope& progress) {
  const Handle(OcctProgress) indicator = new OcctProgress(progress, 50);
  reader_.TransferRoots(indicator->Start());
  if (IsBreakRequested()) throw ReadFailure{};
  results_ = reader_.WS()->TransferReader()->TransientProcess();
}

Handle(Standard_Transient) StepFile::EntityOf(int64_t number) const {
  if (by_number_.empty())
    for (const auto& [type, entities] : entities_)
      for (Standard_Transient* const entity : entities) by_number_.emplace(model_->IdentLabel(entity), entity);
  const auto found = by_number_.find(number);
  return found == by_number_.end() ? nullptr : found->second;
}

TopoDS_Shape StepFile::BareShapes() {
  reader_.ClearShapes();
  ForEach<StepShape_ShapeRepresentation>([&](const auto& shape) { reader_.TransferEntity(shape); });
  return reader_.OneShape();
}

TopoDS_Shape StepFile::ShapeOf(const Handle(Standard_Transient)& entity) const {
  if (entity.IsNull()) return {};
  const Handle(Transfer_Binder) result = results_->Find(entity);
  return result.IsNull() ? TopoDS_Shape() : TransferBRep::ShapeResult(result);
}

std::string TextOf(const Handle(TCollection_HAsciiString)& text) {
  if (text.IsNull()) return {};
  return std::string(Trimmed(ToUtf8({text->ToCString(), static_cast<size_t>(text->Length())})));
}

}  // namespace kvn::kernel
