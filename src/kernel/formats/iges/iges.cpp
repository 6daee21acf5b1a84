#include "kernel/formats/iges/iges.h"

#include <IGESCAFControl.hxx>
#include <IGESControl_Reader.hxx>
#include <IGESData_IGESModel.hxx>
#include <IGESData_LevelListEntity.hxx>
#include <IGESData_UndefinedEntity.hxx>
#include <IGESGraph_Color.hxx>
#include <IGESSelect_WorkLibrary.hxx>
#include <IGESSolid_ManifoldSolid.hxx>
#include <IGESSolid_Shell.hxx>
#include <Quantity_Color.hxx>
#include <TransferBRep.hxx>
#include <Transfer_TransientProcess.hxx>
#include <XSControl_TransferReader.hxx>
#include <XSControl_WorkSession.hxx>

#include "base/files.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/damage.h"
#include "kernel/formats/iges/text_check.h"
#include "kernel/formats/shape_items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

// A file in memory goes through the disk: Open CASCADE reads this format from there only.
class FileOnDisk {
 public:
  explicit FileOnDisk(const Source& source) : path_(source.path()), is_temporary_(path_.empty()) {
    if (!is_temporary_) return;
    path_ = TemporaryPath(".igs");
    if (!WriteFile(path_, source.Content())) throw ReadFailure{};
  }
  ~FileOnDisk() {
    std::error_code ignored;
    if (is_temporary_) std::filesystem::remove(path_, ignored);
  }
  const std::string& path() const { return path_; }

 private:
  std::string path_;
  bool is_temporary_;
};

std::optional<Color> ColorOf(const IGESData_IGESEntity& entity) {
  if (const auto color = Handle(IGESGraph_Color)::DownCast(entity.Color()); !color.IsNull()) {
    Standard_Real red, green, blue;  // percents
    color->RGBIntensity(red, green, blue);
    return Color{static_cast<float>(red / 100), static_cast<float>(green / 100), static_cast<float>(blue / 100)};
  }
  if (entity.RankColor() <= 0) return {};
  const Quantity_Color color = IGESCAFControl::DecodeColor(entity.RankColor());
  Standard_Real red, green, blue;
  color.Values(red, green, blue, Quantity_TOC_sRGB);
  return Color{static_cast<float>(red), static_cast<float>(green), static_cast<float>(blue)};
}

uint16_t LevelOf(const IGESData_IGESEntity& entity) {
  const Handle(IGESData_LevelListEntity) list = entity.LevelList();
  const Standard_Integer level = list.IsNull() ? entity.Level() : list->NbLevelNumbers() > 0 ? list->LevelNumber(1) : 0;
  return level > 0 && level < Graphics::kNone ? static_cast<uint16_t>(level) : Graphics::kNone;
}

std::string TextOf(const Handle(TCollection_HAsciiString)& text) {
  return text.IsNull() ? std::string() : ToUtf8(Trimmed(text->ToCString()));
}

// Its name property, else its label; asked for the name, Open CASCADE makes "label(0)" of the latter.
std::string NameOf(const IGESData_IGESEntity& entity) {
  const std::string label = entity.HasShortLabel() ? TextOf(entity.ShortLabel()) : "";
  const std::string name = entity.HasName() ? TextOf(entity.NameValue()) : "";
  return name.empty() || (!label.empty() && name.starts_with(label + "(")) ? label : name;
}

ShapeNotes ReadNotes(const IGESControl_Reader& reader) {
  ShapeNotes notes;
  const Handle(IGESData_IGESModel) model = reader.IGESModel();
  const Handle(Transfer_TransientProcess) results = reader.WS()->TransferReader()->TransientProcess();
  for (Standard_Integer i = 1; i <= model->NbEntities(); ++i) {
    const Handle(IGESData_IGESEntity) entity = model->Entity(i);
    const Handle(Transfer_Binder) result = results->Find(entity);
    const TopoDS_Shape shape = result.IsNull() ? TopoDS_Shape() : TransferBRep::ShapeResult(result);
    if (shape.IsNull()) continue;
    Look look;
    look.color = ColorOf(*entity);
    look.layer = LevelOf(*entity);
    look.hidden = entity->BlankStatus() == 1;
    if (!look.IsPlain()) {
      notes.looks[ShapeNotes::KeyOf(shape)] = look;
      notes.has_face_looks |= shape.ShapeType() == TopAbs_FACE;
    }
    if (std::string name = NameOf(*entity); !name.empty()) notes.names[ShapeNotes::KeyOf(shape)] = std::move(name);
  }
  return notes;
}

void RemoveDamage(const Handle(Interface_InterfaceModel)& model, const Handle(Interface_Protocol)& protocol) {
  const auto is_sound = [](const Standard_Transient& entity) {
    const auto* solid = dynamic_cast<const IGESSolid_ManifoldSolid*>(&entity);
    return !solid || !solid->Shell().IsNull();
  };
  const auto can_do_without = [](const Standard_Transient&, const Standard_Transient&) { return false; };
  const Damage damage = FindDamage(model, protocol, is_sound, can_do_without);
  for (Standard_Transient* entity : damage.broken)
    model->ReplaceEntity(model->Number(entity), new IGESData_UndefinedEntity);
  if (!damage.broken.empty())
    Report(Severity::Warning, std::to_string(damage.broken.size()) + " damaged entities of the file are left out");
}

}  // namespace

// Lines of 80 columns; column 73 names the section, and the first is the start section.
bool IsIges(const Source& source) {
  const std::string_view head = source.Head();
  return head.size() > 80 && head[72] == 'S' && head.substr(73, 7).find_first_not_of(" 0") == 6 && head[79] == '1';
}

void ReadIges(const Source& source, const LoadOptions& options, ModelFile& model) {
  if (!IsSoundIges(source.Content())) throw ReadFailure{};
  const OcctMessages messages;
  ProgressScope progress("Reading IGES file", 100);
  const FileOnDisk file(source);
  IGESControl_Reader reader;
  const Handle(XSControl_WorkSession) session = reader.WS();
  Handle(Interface_InterfaceModel) entities;
  const int result = IGESSelect_WorkLibrary().ReadFile(file.path().c_str(), entities, session->Protocol());
  if (result != 0 || entities.IsNull() || entities->NbEntities() == 0 || progress.Step(40)) throw ReadFailure{};
  RemoveDamage(entities, session->Protocol());
  session->SetModel(entities);
  session->InitTransferReader(4);

  IGESData_GlobalSection& header = reader.IGESModel()->ChangeGlobalSection();
  model.unit_from_cad = header.UnitValue() > 0;
  model.unit = options.unit.value_or(model.unit_from_cad ? header.UnitValue() : options.default_unit.value_or(1));
  header.SetCascadeUnit(model.unit);
  const Handle(OcctProgress) indicator = new OcctProgress(progress, 50);
  reader.TransferRoots(indicator->Start());
  if (IsBreakRequested()) throw ReadFailure{};

  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  root->part = Make<PartDefinition>();
  root->part->set_name(root->name());
  AddItems(reader.OneShape(), ReadNotes(reader), *root->part);
  if (root->part->items.empty()) throw ReadFailure{};
  model.roots.push_back(root);
}

}  // namespace kvn::kernel
