/*
 * Turns a Solid Edge file into a model with one root occurrence. Read names the root and gives it
 * the file's properties; an ".asm" file then gets its components below the root, and any other
 * file gets a part with the bodies of its Parasolid stream. Bodies are painted from the file's
 * styles as they are read. An absent main stream ends reading with a failure, while hidden
 * components or dimensions that can't be read are only reported.
 */
#include "base/report.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/shared/compound_file.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/property_set.h"
#include "kernel/formats/solid_edge/components.h"
#include "kernel/formats/solid_edge/shown_components.h"
#include "kernel/formats/solid_edge/solid_edge.h"
#include "kernel/formats/solid_edge/styles.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using namespace solid_edge;
using std::string_view_literals::operator""sv;

// Lives only during the call of ReadSolidEdge and keeps references to its arguments, so nothing
// that runs later may hold on to it.
class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source), options_(options), model_(model), file_(source.Content()) {}

  void Read() {
    auto root = Make<ProductOccurrence>();
    root->set_name(source_.Title());
    AddProperties(*root);
    if (source_.extension() == ".asm") AddComponents(*root);
    else AddBodies(*root);
    model_.roots = {root};
  }

 private:
  // Tells a whole file that simply has no model from one that is damaged or cut short.
  ReadFailure NothingToShow() const { return {file_.IsWhole() ? ReadStatus::NoModel : ReadStatus::CannotRead}; }

  void AddBodies(ProductOccurrence& root) {
    std::optional<std::string> stream;
    // The first stream that exists wins; the second name is tried only without the first.
    for (const char* name : {"PARASOLID/STREAM0.P_B", "PARASOLID/STREAM0.X_B"})
      if (!stream) stream = file_.Read(name);
    if (!stream) throw NothingToShow();
    auto part = Make<PartDefinition>();
    part->set_name(source_.Title());
    part->needs_box = true;
    if (options_.WantsBodies()) {
      // Styles are read only when bodies are wanted, and what they unpack counts against the
      // budget of the source.
      const Styles styles(file_, source_.budget().unpacked);
      // The scale depends on the unit of the model: with a unit of 1 it is 1000. Paint has to come
      // before the move, which takes the body out of the item.
      for (TransmittedItem& item : ReadTransmittedBodies(*stream, 1000 / model_.unit, options_.parasolid)) {
        Paint(item, styles);
        part->items.push_back(std::move(item.item));
      }
    }
    ReportAnnotations();
    if (PhysicalMaterialValues material{Material()}; !material.name.empty()) SetPhysicalMaterial(*part, material);
    root.part = std::move(part);
  }

  // Bodies may have a colour instead.
  static void Paint(const TransmittedItem& item, const Styles& styles) {
    // Only boundary models are painted; other items stay as they are.
    const auto* const body = As<BrepModel>(item.item.get());
    if (!body) return;
    // Faces come first and apart from the body: they get their colours even if the body has its
    // own and the method returns below. A mark whose style isn't found leaves its face alone.
    for (const auto& [face, style] : item.marks) {
      const std::optional<Look> look = styles.Find(style);
      if (!look) continue;
      Graphics graphics;
      graphics.style = StyleOf(*look->color, look->Opacity());
      body->brep->SetFaceGraphics(face, graphics);
    }
    if (body->graphics() && body->graphics()->style != Graphics::kNone) return;
    // The fallback for a body whose style number is 0. A style of 7 is looked up as 7, even if
    // that finds nothing.
    const uint32_t common = body->solid ? styles.of_solids : styles.of_surfaces;
    if (const auto look = styles.Find(item.style ? item.style : common)) ApplyLook(*item.item, *look);
  }

  void AddComponents(ProductOccurrence& root) {
    const auto attachments = file_.Read("Attachments");
    if (!attachments) throw NothingToShow();
    // The occurrences have to stand below the root before anything can be hidden among them.
    FillOccurrence(ReadComponents(*attachments), source_, options_, model_, root);
    const auto stream = file_.Read("IOT/Default");
    if (!stream || stream->empty()) return;
    // Hiding waits until the model is complete. The callback holds the root by reference, which
    // model_.roots keeps alive, and owns its list of shown components. It must not capture this,
    // as the reader is gone by then.
    if (auto shown = ReadShownComponents(*stream))
      model_.when_complete = [&root, shown = std::move(*shown)] { ShowWithin(root, shown); };
    else Report(Severity::Warning, "Which components are hidden can't be read: all are shown");
  }

  // Those of the part itself; its drawings are other files.
  void ReportAnnotations() const {
    const std::string dimensions = file_.Read("PMIAnnotDimSubStorage/PMIDesignDimStream").value_or("");
    // The count stands in the first four bytes. Nothing is reported when the options leave out
    // annotations.
    if (const auto count = LittleEndian<uint32_t>(dimensions, 0); options_.read_pmi && count > 0)
      Report(Severity::Message, "Dimensions that can't be read: " + std::to_string(count));
  }

  void AddProperties(ProductOccurrence& root) const {
    if (options_.read_attributes)
      for (const char* stream : {"\5DocumentSummaryInformation", "\5Rfunnyd1AvtdbfkuIaamtae3Ie"})
        for (FileProperty& property : ReadProperties(file_.Read(stream).value_or("")))
          AddAttribute(std::move(property), root);
  }

  // The name of the material that the whole part is made of.
  std::string Material() const {
    // The first property of this name that holds text wins; one with another type of value is
    // passed over. An empty result makes AddBodies set no material.
    for (const FileProperty& property : ReadProperties(file_.Read("\5K4teagxwOttdbfkuIaamtae3Ie").value_or("")))
      if (property.name == "Material" && std::holds_alternative<std::string>(property.value))
        return std::get<std::string>(property.value);
    return {};
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  // Opened once in the constructor and shared by all methods, which read their streams from it by
  // name.
  const CompoundFile file_;
};

}  // namespace

void ReadSolidEdge(const Source& source, const LoadOptions& options, ModelFile& model) {
  Reader(source, options, model).Read();
}

}  // namespace kvn::kernel
