/*
 * Reads a Creo part or assembly into a model with one root occurrence. ReadCreo sorts files by
 * their first line and by whether they are text, and hands parts and assemblies to a Reader. Its
 * constructor unpacks the texts and the summary; Read then sets the unit, the information and the
 * attributes before it adds either components or bodies. Damaged sections, colours and materials
 * are gathered as losses and reported together at the end, while an assembly without its structure
 * fails as a whole.
 */
#include "base/report.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/annotations.h"
#include "kernel/formats/creo/components.h"
#include "kernel/formats/creo/creo.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/creo/displayed.h"
#include "kernel/formats/creo/exact_bodies.h"
#include "kernel/formats/creo/looks.h"
#include "kernel/formats/creo/neutral.h"
#include "kernel/formats/creo/properties.h"
#include "kernel/formats/creo/saved_views.h"
#include "kernel/formats/creo/shape_notes.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/units.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace creo {
namespace {

// Serves one file. It keeps references to the source, the options and the model, so these must
// outlast it.
class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source),
        options_(options),
        model_(model),
        is_assembly_(KindOf(source.Head()) == "ASSEMBLY"),
        sections_(source.Content(), source.budget().unpacked),
        texts_(Section("BasicText")),
        summary_(Section(is_assembly_ ? "NeuAsmSld" : "NeuPrtSld")) {}

  void Read() {
    // This comes first, since the components, the bodies and the density are all measured with
    // model_.unit.
    model_.unit = Unit();
    auto root = Make<ProductOccurrence>();
    root->set_name(source_.Title());
    root->EditInformation().specific = Information();
    if (options_.read_attributes) AddProperties(Summary()["attributes"], options_.creo.code_page, *root);
    if (is_assembly_) AddComponents(*root);
    else AddBodies(*root);
    losses_.ReportAs("Sections");
    model_.roots = {root};
  }

 private:
  // What is damaged is as good as missing.
  std::unique_ptr<const Data> Section(const char* name) {
    // An empty one is there from the start, so the pointer isn't null when the lambda throws
    // before it assigns. Callers can look up fields without a check.
    auto section = std::make_unique<const Data>(std::string(), sections_.allowance());
    losses_.Try([&] { section = std::make_unique<const Data>(sections_.Content(name), sections_.allowance()); }, name);
    return section;
  }

  // Its factor tells how many inches it has.
  double Unit() const {
    for (const Field unit : Texts()["unit_arr"])
      if (unit.Whole("unit_type", -1) == 0 && unit.Number("factor") > 0) {
        model_.unit_from_cad = true;
        // A part in inches has a factor of 1 and gets 25.4; one in metres has about 39.37 and gets
        // about 1000. A factor of 0 or less is passed over, as a model can't be scaled by it.
        return unit.Number("factor") * MillimetresPer(LengthUnit::Inch);
      }
    return options_.default_unit.value_or(1);
  }

  Field Texts() const { return (*texts_)["Sld_BasicText"]; }
  Field Assembly() const { return (*summary_)["Sld_NeutAssem"]["neut_assem"]; }
  Field Summary() const { return is_assembly_ ? Assembly()["assem_top"] : (*summary_)["Sld_NeutPart"]["neut_part"]; }

  std::shared_ptr<const ModellerInformation> Information() {
    ProEInformation information;
    information.part = source_.Title();
    information.is_external = source_.Head().starts_with("#UGC:2 INST_");
    for (const std::string name : {"BasicData", "BasBasData"}) {  // the latter since Creo 3
      const auto basics = Section(name.c_str());
      const std::span<const double> accuracy = (*basics)["Sld_" + name]["rel_part_eps"].Numbers();
      // A later hit replaces an earlier one, so BasBasData wins where both sections have an
      // accuracy. If neither has, the default of the information stays.
      if (!accuracy.empty()) information.accuracy = accuracy[0];
    }
    const auto family = Section("FamilyInf");
    information.has_family_table = bool((*family)["Sld_FamilyInfo"]["drv_tbl_ptr"]["instances"]);
    return std::make_shared<ModellerInformation>(std::move(information));
  }

  Looks ReadLooks() {
    Looks looks;
    // The assignment happens only once the reading has succeeded, so after a failure the looks are
    // still the empty ones.
    losses_.Try([&] { looks = creo::ReadLooks(Summary()["colors"]); }, "colors");
    return looks;
  }

  void AddComponents(ProductOccurrence& root) {
    // Section turns a damaged summary into an empty one, so this is where it shows. Without the
    // structure there would be nothing but a bare root.
    if (!Assembly()) throw ReadFailure{};
    Looks looks = ReadLooks();
    ProductStructure structure = ReadComponents(sections_, Assembly(), looks, source_, options_);
    structure.unit = model_.unit;
    FillOccurrence(std::move(structure), source_, options_, model_, root);
    if (options_.read_pmi) {
      root.annotations =
          AnnotationsFrom(ReadNotes(sections_), {}, {}, ReadElements(Summary()), options_.pmi, source_.budget().nodes);
      root.views = ReadSavedViews(sections_, root.annotations);
    }
    // This runs after this method has returned: the local looks are moved into it, but root is
    // held by reference and must still exist then. The move has to come after the last use of
    // looks.
    if (!looks.within.empty()) model_.when_complete = [&root, looks = std::move(looks)] { PaintWithin(root, looks); };
  }

  // Skeletons and new parts have planes and sketches only.
  bool IsWithoutBodies() {
    const auto section = Section("GeomDepen");
    const Field geometry = (*section)["Sld_GeomDepend"];
    // A missing field or section gives -1, so only an explicit 0 in both fields counts as having
    // no bodies.
    return geometry.Whole("frst_geom_ptr", -1) == 0 && geometry.Whole("first_quilt_ptr", -1) == 0;
  }

  // All there is of a part whose bodies are encrypted.
  PartBodies Displayed() try {
    PartBodies bodies = ReadDisplayed(sections_);
    Report(Severity::Warning, "The exact bodies are encrypted: meshes stand for them");
    return bodies;
  } catch (const Unreadable&) {
    // Nothing to display is fine for a part that has no bodies. Any other part would come out
    // empty without a word, so that fails instead.
    if (IsWithoutBodies()) return {};
    throw ReadFailure{ReadStatus::NoReader};
  }

  void AddBodies(ProductOccurrence& root) {
    auto part = Make<PartDefinition>();
    part->set_name(source_.Title());
    part->needs_box = true;
    if (options_.WantsBodies()) {
      // Notes come before the bodies because ReadBodies is given the edges that they refer to.
      // Without PMI an empty Notes takes their place, and the same calls work.
      const Notes notes = options_.read_pmi ? ReadNotes(sections_) : Notes();
      const PartBodies bodies =
          sections_.IsEncrypted("VisibGeom") ? Displayed() : ReadBodies(sections_, model_.unit, notes.Edges());
      const Looks looks = ReadLooks();
      if (bodies.faces.empty() && !looks.of.empty()) Report(Severity::Warning, "Colours of single faces are left out");
      const Elements elements = ReadElements(Summary());
      // The items go in first, since AnnotationsFrom below is given part->items.
      AddItems(bodies.all, NotesOn(bodies, looks, elements), *part);
      if (options_.read_pmi) {
        part->annotations = AnnotationsFrom(notes, bodies, part->items, elements, options_.pmi, source_.budget().nodes);
        part->views = ReadSavedViews(sections_, part->annotations);
      }
      if (looks.whole) ApplyLook(*part, *looks.whole);
    }
    if (source_.Head().starts_with("#UGC:2 PART/HARNESS")) Report(Severity::Warning, "Cables aren't read");
    // This stands outside the choice above, so the material is read even when no bodies are
    // wanted. A failure costs only the material and not the part.
    losses_.Try([&] { AddMaterial(*part); }, "material");
    root.part = std::move(part);
  }

  void AddMaterial(PartDefinition& part) const {
    const PhysicalMaterialValues material = ReadMaterial(Texts(), model_.unit);
    if (!material.name.empty() || material.density > 0) SetPhysicalMaterial(part, material);
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  const bool is_assembly_;
  const Sections sections_;
  Losses losses_;
  // Members are initialized in the order of their declaration, and Section uses sections_ and
  // losses_ while is_assembly_ picks the summary. All three must therefore stay above these two.
  const std::unique_ptr<const Data> texts_, summary_;
};

// Until 2000i files are text of another kind, the oldest without a table of contents.
bool IsText(std::string_view file) {
  // The line after the one with the program decides: it must begin with "@". If it is "@Toc ", the
  // file counts as text only when a line with "@Sld_" follows somewhere; otherwise its sections
  // can be found through that table.
  const size_t program = file.find("\n#Pro/ENGINEER");
  const size_t next = program == file.npos ? file.npos : file.find('\n', program + 1);
  if (next == file.npos || !file.substr(next).starts_with("\n@")) return false;
  return !file.substr(next).starts_with("\n@Toc ") || file.find("\n@Sld_", next) != file.npos;
}

}  // namespace
}  // namespace creo

void ReadCreo(const Source& source, const LoadOptions& options, ModelFile& model) {
  const OcctMessages messages;
  const std::string_view kind = creo::KindOf(source.Head());
  // The order matters: text files may also call themselves PART or ASSEMBLY, and have to be turned
  // away as too old before a Reader looks for their sections.
  if (kind == "NEUTRAL") creo::ReadNeutral(source, options, model);
  else if (creo::IsText(source.Content())) throw ReadFailure{ReadStatus::TooOld};
  else if (kind == "PART" || kind == "ASSEMBLY") creo::Reader(source, options, model).Read();
  else throw ReadFailure{ReadStatus::NoReader};
}

}  // namespace kvn::kernel
