/*
 * Loads an NX file into a model with a single root. Read takes the unit first, then attributes,
 * components and bodies, and last the colours of faces and the annotations, which need the bodies
 * that were kept. Damage in one of the streams is mostly survived with a warning; ReadFailure
 * leaves Read when nothing remains to be shown, or when a part seems to be of a kind too old to
 * tell its components. Newer files are told from older ones by whether their structure stream is
 * empty.
 */
#include <algorithm>
#include <unordered_set>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/nx/annotations.h"
#include "kernel/formats/nx/colors.h"
#include "kernel/formats/nx/components.h"
#include "kernel/formats/nx/displayed.h"
#include "kernel/formats/nx/file.h"
#include "kernel/formats/nx/nx.h"
#include "kernel/formats/nx/old_components.h"
#include "kernel/formats/nx/piece_links.h"
#include "kernel/formats/nx/records.h"
#include "kernel/formats/nx/references.h"
#include "kernel/formats/nx/saved_views.h"
#include "kernel/formats/nx/shown_bodies.h"
#include "kernel/formats/nx/shown_components.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/formats/shared/xml.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using namespace nx;

// Serves for one file. It refers to the source, the options and the model, which have to outlive
// it, and keeps state between steps: the streams lost and whether hidden bodies were met.
class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source), options_(options), model_(model), file_(source.Content()) {}

  void Read() {
    // First, because components and bodies are both scaled by the unit of the model.
    ReadUnit();
    auto root = Make<ProductOccurrence>();
    root->set_name(source_.Title());
    AddAttributes(*root);
    auto part = Make<PartDefinition>();
    part->set_name(source_.Title());
    part->needs_box = true;
    bool are_components_damaged = false;
    try {
      AddComponents(*root);
    } catch (const ReadFailure&) {
      // Not thrown on yet: the file may have bodies that can be shown without the components.
      are_components_damaged = true;
    }
    const bool is_part = root->children().empty() && !are_components_damaged;
    const bool wants_bodies = options_.WantsBodies();
    std::vector<TransmittedItem> bodies;
    // After damage to the components the bodies are read even if the options don't want them,
    // since they decide whether anything is left.
    if (wants_bodies || are_components_damaged) bodies = AddBodies(*part);
    // A part whose bodies are all hidden and left out is not empty in this sense, and so not a
    // failure.
    const bool is_empty = part->items.empty() && !has_hidden_;
    const bool are_bodies_damaged = model_file_.empty() || lost_ > 0;  // else there are none: a part of sketches, say
    if (is_empty && is_part && wants_bodies && are_bodies_damaged) throw ReadFailure{};
    if (is_empty && are_components_damaged) throw ReadFailure{};
    // Nobody here knows where the components of the oldest ones stand.
    if (is_part && is_empty && wants_bodies && structure_.empty() &&
        NamesOtherParts(ReadEither("ExternalReferences"), source_.budget()))
      throw ReadFailure{ReadStatus::TooOld};
    if (are_components_damaged) Report(Severity::Warning, "What the file says of components can't be read");
    // Has to follow AddBodies: it goes by the items that the part has by now.
    AddDetails(bodies, *part);
    // An assembly without bodies, annotations or views of its own gets no part at all.
    if (!is_empty || !part->annotations.empty() || !part->views.empty()) root->part = std::move(part);
    model_.roots = {root};
  }

 private:
  // An empty or unreadable model gives no store rather than a failure; looks, face colours and
  // annotations are then done without.
  static std::optional<ObjectStore> StoreOf(const std::string& model) try {
    return model.empty() ? std::optional<ObjectStore>() : std::optional<ObjectStore>(std::in_place, model);
  } catch (const ReadFailure&) {
    return {};
  }

  void ReadUnit() try {
    if (structure_.empty()) return ReadOldUnit();
    // When this throws, neither the unit nor the flag below is touched, and the model keeps the
    // unit it came with.
    model_.unit = UnitOf(structure_);
    model_.unit_from_cad = true;
  } catch (const ReadFailure&) {
  }

  // Older models begin with a page of their own.
  void ReadOldUnit() {
    constexpr size_t kNameAt = 2, kUnitAt = 0x198;
    constexpr uint16_t kMillimetres = 1, kInches = 2;
    // The min keeps substr from throwing on a stream shorter than the name's place.
    if (!model_file_.substr(std::min(kNameAt, model_file_.size())).starts_with("UGII")) return;
    const auto unit = LittleEndian<uint16_t>(model_file_, kUnitAt);
    if (unit == kInches) model_.unit = 25.4;
    // Any other value leaves the unit as it was and says that it isn't from the file.
    model_.unit_from_cad = unit == kMillimetres || unit == kInches;
  }

  void AddComponents(ProductOccurrence& root) {
    const std::string references = ReadEither("ExternalReferences");
    FillOccurrence(structure_.empty() ? ReadOldComponents(model_file_, references, model_.unit, source_.budget())
                                      : ReadComponents(structure_, references, source_.budget()),
                   source_, options_, model_, root);
    if (root.children().empty()) return;
    // Runs later, when this reader is gone: hence the copies of the unit and of what is shown. The
    // root is only referred to; the model holds it among its roots.
    model_.when_complete = [&root, shown = ReadShownComponents(ComponentSection(model_file_), palette_),
                            unit = model_.unit] { ShowWithin(root, shown, unit); };
  }

  // Newer files keep some streams in another folder.
  std::string ReadEither(const std::string& name) const {
    // A stream that is empty counts as absent, and the older folder is asked.
    std::string stream = file_.Read("FastLoad/" + name);
    return stream.empty() ? file_.Read("UG_PART/" + name) : stream;
  }

  // Goes by the meshes of the file where there are any: each leads to a look and to the number of
  // its body. Without meshes the objects alone decide. Returns the bodies that were read, which
  // may be more than the items of the part.
  std::vector<TransmittedItem> AddBodies(PartDefinition& part) {
    const StoredBodies stored = store_ ? StoredBodies(*store_) : StoredBodies();
    const std::string meshes = ReadEither("JT");
    std::vector<SeenBody> seen;
    for (const DisplayedBody& mesh : DisplayedBodies(meshes, source_.budget().unpacked)) {
      const auto [look, number] = stored.OfMesh(mesh.number);
      seen.push_back({mesh, number, ColorAt(look.color, palette_), look.alpha, look.is_hidden, LeavesOut(look)});
    }
    std::vector<std::string> streams = TransmittedStreams(model_file_, source_.budget().unpacked);
    // Both this and the function below may read more than once. Streams that failed are erased
    // from the list, so they are neither tried nor reported again.
    const ReadBodies read = [&](const IsWantedNumber& is_wanted) { return BodiesIn(streams, is_wanted); };
    if (seen.empty()) return AddBodiesWithoutMeshes(stored, read, part);
    std::vector<TransmittedItem> bodies = ReadSeen(seen, read);
    part.items = ShownItems(bodies, std::move(seen), source_, options_, model_.unit);
    return bodies;
  }

  // The objects tell which are seen too, where they know any.
  std::vector<TransmittedItem> AddBodiesWithoutMeshes(const StoredBodies& stored, const ReadBodies& read,
                                                      PartDefinition& part) {
    // Set while the first pass runs. That pass takes bodies without a number and those the store
    // knows and doesn't leave out. If no known one turned up, or the store doesn't know all, a
    // second pass adds the numbered ones that are unknown. No number passes both conditions, so no
    // body comes twice.
    bool is_any_known = false;
    std::vector<TransmittedItem> bodies = read([&](uint32_t number) {
      is_any_known |= stored.Knows(number);
      return (number == 0 || stored.Knows(number)) && !LeavesOut(stored.LookOf(number));
    });
    if (!is_any_known || !stored.knows_all())
      std::ranges::move(read([&](uint32_t number) { return number != 0 && !stored.Knows(number); }),
                        std::back_inserter(bodies));
    for (const TransmittedItem& body : bodies) {
      // Hidden bodies only get this far when the options ask for them; they are added but not
      // shown.
      if (stored.LookOf(NumberOf(body.item->attributes())).is_hidden) SetShow(*body.item, false);
      part.items.push_back(body.item);
    }
    return bodies;
  }

  // Also notes that a hidden body was met, which Read relies on later. Removed ones and those
  // beyond the last layer return before that: layer 256 stays, 257 goes and doesn't count as
  // hidden.
  bool LeavesOut(const StoredLook& look) {
    constexpr uint32_t kLastLayer = 256;  // views that cut the model keep the pieces on layers that nobody has
    if (look.is_removed || look.layer > kLastLayer) return true;
    has_hidden_ |= look.is_hidden;
    return look.is_hidden && !options_.read_hidden;
  }

  // Of streams that can be read; the others go.
  std::vector<TransmittedItem> BodiesIn(std::vector<std::string>& streams, const IsWantedNumber& is_wanted) {
    std::vector<TransmittedItem> bodies;
    ProgressScope progress("Reading NX file", static_cast<int32_t>(streams.size()));
    const size_t lost = std::erase_if(streams, [&](const std::string& stream) {
      progress.Offer(1);
      try {
        // The scale is 1000 for millimetres and about 39.37 for inches. Bodies are appended only
        // once the whole stream was read, so a failed one leaves nothing behind.
        std::ranges::move(
            ReadTransmittedBodies(stream, 1000 / model_.unit, options_.parasolid,
                                  [&](const auto& attributes) { return is_wanted(NumberOf(attributes)); }),
            std::back_inserter(bodies));
        return false;
      } catch (const ReadFailure&) {
        // A break may arrive as a failure too; it must end the load and not count as a damaged
        // stream.
        if (IsBreakRequested()) throw;
        return true;
      }
    });
    if (lost > 0) Report(Severity::Warning, "Streams of bodies that can't be read: " + std::to_string(lost));
    // Added up, since there may be two passes over the streams.
    lost_ += lost;
    return bodies;
  }

  // Narrows the bodies to those whose items are in the part, compared by address. The pointers
  // lead into the list of the caller and are used only during this call.
  void AddDetails(const std::vector<TransmittedItem>& bodies, PartDefinition& part) const {
    std::unordered_set<const RepresentationItem*> items;
    for (const auto& item : part.items) items.insert(item.get());
    std::vector<const TransmittedItem*> shown;
    for (const TransmittedItem& body : bodies)
      if (items.contains(body.item.get())) shown.push_back(&body);
    if (store_) PaintFaces(*store_, palette_, shown);
    AddAnnotations(shown, part);
  }

  void AddAnnotations(const std::vector<const TransmittedItem*>& shown, PartDefinition& part) const {
    if (!options_.read_pmi) return;
    constexpr uint32_t kFirstKnown = 8;  // older ones have the same values in another order
    if (!store_ || store_->version() < kFirstKnown) {
      // Annotations of older files are only looked for by the names of their kinds, to warn where
      // some would be missing.
      constexpr std::string_view kKinds[] = {"PMI::FCF", "PMI::Note", "PMI::Datum", "PMI::PerpendicularDimension"};
      const auto is_there = [&](std::string_view kind) { return model_file_.find(kind) != model_file_.npos; };
      if (std::ranges::any_of(kKinds, is_there)) Report(Severity::Warning, "The annotations can't be read");
      return;
    }
    Annotations annotations = ReadAnnotations(*store_, options_.pmi, palette_);
    // Linking needs the annotations whole, so it comes before their items and views are moved into
    // the part. The two calls after that work on what the part then holds.
    LinkAnnotations(annotations, shown);
    part.annotations = std::move(annotations.items), part.views = std::move(annotations.views);
    FitOutdatedViews(part, annotations.rooms);
    LinkDatums(part.annotations);
  }

  void AddAttributes(ProductOccurrence& root) const {
    const std::string text = file_.Read("part/attrs");
    for (XmlReader xml(text); xml.Next();) {
      if (!xml.IsStart("Attribute")) continue;
      // The values in UTF-8 go first, the plain ones fill in for each that is empty. An attribute
      // that still lacks its name or its value is dropped.
      std::string name = xml.Text("utf8title"), value = xml.Text("utf8value");
      if (name.empty()) name = xml.Text("title");
      if (value.empty()) value = xml.Text("value");
      const bool is_check = name.starts_with("NX_MaterialM");  // whether one is missing, or there are several
      if (!name.empty() && !value.empty() && !is_check) root.AddAttribute(std::move(name), std::move(value));
    }
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  // The order of these members matters: each is made from those above it, from the file to the
  // streams, the store and the palette.
  const File file_;
  const std::string model_file_ = file_.Read("UG_PART/UG_PART");
  const std::string structure_ = file_.Read("FastLoad/Structure");  // empty until 2012
  const std::optional<ObjectStore> store_ = StoreOf(model_file_);
  const std::vector<Color> palette_ = ReadPalette(model_file_, store_ ? &*store_ : nullptr);
  size_t lost_ = 0;          // streams of bodies
  bool has_hidden_ = false;  // bodies
};

}  // namespace

void ReadNx(const Source& source, const LoadOptions& options, ModelFile& model) {
  Reader(source, options, model).Read();
}

}  // namespace kvn::kernel
