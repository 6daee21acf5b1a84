#include <algorithm>
#include <cmath>
#include <set>
#include <span>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/formats/jt/jt.h"
#include "kernel/formats/nx/annotations.h"
#include "kernel/formats/nx/colors.h"
#include "kernel/formats/nx/components.h"
#include "kernel/formats/nx/displayed.h"
#include "kernel/formats/nx/file.h"
#include "kernel/formats/nx/nx.h"
#include "kernel/formats/nx/old_components.h"
#include "kernel/formats/nx/records.h"
#include "kernel/formats/nx/shown_components.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/xml.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {
namespace {

using namespace nx;

// How little two bodies look like each other: 0 for the same. Meshes lie within round bodies.
double DifferenceOfEnds(const DisplayedBody& a, const DisplayedBody& b) {
  const double size = std::max(a.box.Diagonal(), 1e-6);
  return std::max(Distance(a.box.min, b.box.min), Distance(a.box.max, b.box.max)) / size;
}
double Difference(const DisplayedBody& a, const DisplayedBody& b) {
  return std::max(DifferenceOfEnds(a, b), std::abs(a.area - b.area) / std::max({a.area, b.area, 1e-12}));
}

class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source), options_(options), model_(model), file_(source.Content()) {}

  void Read() {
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
      are_components_damaged = true;
    }
    const bool is_part = root->children().empty() && !are_components_damaged;
    const bool wants_bodies = options_.WantsBodies();
    if (wants_bodies || !is_part) part->items = Shown(AllItems());
    const bool are_bodies_damaged = model_file_.empty() || lost_ > 0;  // else there are none: a part of sketches, say
    if (part->items.empty() && is_part && wants_bodies && are_bodies_damaged) throw ReadFailure{};
    if (part->items.empty() && are_components_damaged) throw ReadFailure{};
    // Nobody here knows where the components of the oldest ones stand.
    if (is_part && part->items.empty() && wants_bodies && structure_.empty() &&
        NamesOtherParts(ReadEither("ExternalReferences"), source_.budget()))
      throw ReadFailure{ReadStatus::TooOld};
    if (are_components_damaged) Report(Severity::Warning, "What the file says of components can't be read");
    if (store_) AddAnnotations(*store_, options_, model_.unit, *part);
    if (!part->items.empty() || !part->annotations.empty()) root->part = std::move(part);
    model_.roots = {root};
  }

 private:
  using Items = std::vector<Ref<RepresentationItem>>;
  using Colors = std::vector<std::optional<Color>>;

  static std::optional<ObjectStore> StoreOf(const std::string& model) try {
    if (model.empty()) return {};
    constexpr uint32_t kFirstKnown = 8;  // older ones have the same values in another order
    ObjectStore store(model);
    if (store.version() < kFirstKnown) throw ReadFailure{};
    return store;
  } catch (const ReadFailure&) {
    constexpr std::string_view kKinds[] = {"PMI::FCF", "PMI::Note", "PMI::Datum", "PMI::PerpendicularDimension"};
    if (std::ranges::any_of(kKinds, [&](std::string_view kind) { return model.find(kind) != model.npos; }))
      Report(Severity::Warning, "The annotations can't be read");
    return {};
  }

  void ReadUnit() try {
    if (structure_.empty()) return ReadOldUnit();
    model_.unit = UnitOf(structure_);
    model_.unit_from_cad = true;
  } catch (const ReadFailure&) {
  }

  // Older models begin with a page of their own.
  void ReadOldUnit() {
    constexpr size_t kNameAt = 2, kUnitAt = 0x198;
    constexpr uint16_t kMillimetres = 1, kInches = 2;
    if (!model_file_.substr(std::min(kNameAt, model_file_.size())).starts_with("UGII")) return;
    const auto unit = LittleEndian<uint16_t>(model_file_, kUnitAt);
    if (unit == kInches) model_.unit = 25.4;
    model_.unit_from_cad = unit == kMillimetres || unit == kInches;
  }

  void AddComponents(ProductOccurrence& root) {
    const std::string references = ReadEither("ExternalReferences");
    FillOccurrence(structure_.empty() ? ReadOldComponents(model_file_, references, model_.unit, source_.budget())
                                      : ReadComponents(structure_, references, source_.budget()),
                   source_, options_, model_, root);
    if (root.children().empty()) return;
    model_.when_complete = [&root, shown = ReadShownComponents(ComponentSection(model_file_), ReadPalette(model_file_)),
                            unit = model_.unit] { ShowWithin(root, shown, unit); };
  }

  // Newer files keep some streams in another folder.
  std::string ReadEither(const std::string& name) const {
    std::string stream = file_.Read("FastLoad/" + name);
    return stream.empty() ? file_.Read("UG_PART/" + name) : stream;
  }

  Items AllItems() {
    Items items;
    const std::vector<std::string> streams = TransmittedStreams(model_file_, source_.budget().unpacked);
    ProgressScope progress("Reading NX file", static_cast<int32_t>(streams.size()));
    for (const std::string& stream : streams) {
      progress.Offer(1);
      try {
        for (TransmittedItem& item : ReadTransmittedBodies(stream, 1000 / model_.unit, options_.parasolid))
          items.push_back(std::move(item.item));
      } catch (const ReadFailure&) {
        if (IsBreakRequested()) throw;
        ++lost_;
      }
    }
    if (lost_ > 0) Report(Severity::Warning, "Streams of bodies that can't be read: " + std::to_string(lost_));
    return items;
  }

  // What was shown has a mesh. Other bodies were steps on the way, and some of those shown exist as meshes only.
  Items Shown(Items items) const {
    const std::string meshes = ReadEither("JT"), objects = file_.Read("FastLoad/RMFastLoad");
    std::vector<DisplayedBody> displayed = DisplayedBodies(meshes, source_.budget().unpacked);
    if (displayed.empty()) return items;
    const std::set<uint32_t> never_seen = NeverSeen();
    std::erase_if(displayed, [&](const DisplayedBody& body) { return never_seen.contains(body.number); });
    if (displayed.empty()) return {};
    const BodyColors table(model_file_, objects);
    Colors colors;
    for (const DisplayedBody& body : displayed) colors.push_back(table.Of(body.number));
    const bool are_all_shown = displayed.size() == items.size();
    if (are_all_shown && std::ranges::count(colors, colors.front()) == std::ssize(colors)) {
      Paint(items, colors.front());
      return items;
    }
    const std::vector<size_t> matches = Match(displayed, items);
    for (size_t i = 0; i < displayed.size(); ++i)
      if (matches[i] < items.size()) Paint({&items[matches[i]], 1}, colors[i]);
    return are_all_shown ? items : Replace(items, displayed, colors, matches);
  }

  // Views that cut the model keep the pieces on layers that nobody has. By the numbers of their meshes.
  std::set<uint32_t> NeverSeen() const {
    constexpr uint32_t kLastLayer = 256;
    std::set<uint32_t> bodies;
    for (size_t i = 0; store_ && i < store_->objects().size(); ++i) {
      const StoredObject& object = store_->objects()[i];
      if (object.kind != "Facet::JT::Body") continue;
      try {
        StoredInput in(*store_, i);
        if (!ReadRecord(in).is_whole) continue;
        if (in.HasField("m_checksum")) in.Text();
        if (ReadLook(in).layer > kLastLayer) bodies.insert(object.number);
      } catch (const ReadFailure&) {  // it is shown
      }
    }
    return bodies;
  }

  // The item that each body shows; their number where there is none.
  std::vector<size_t> Match(const std::vector<DisplayedBody>& displayed, const Items& items) const {
    std::vector<std::optional<DisplayedBody>> measures;
    for (const auto& item : items) measures.push_back(MeasuresOf(*item));
    std::vector<size_t> found(displayed.size(), items.size());
    // Where the areas differ, the body isn't quite as it should be, but still the one that is shown.
    for (const auto difference : {Difference, DifferenceOfEnds})
      for (size_t k = 0; k < displayed.size(); ++k) {
        if (found[k] < items.size()) continue;
        double least = 0.1;
        for (size_t i = 0; i < items.size(); ++i)
          if (const double now = measures[i] ? difference(displayed[k], *measures[i]) : 1; now < least)
            least = now, found[k] = i;
        if (found[k] < items.size()) measures[found[k]].reset();  // it shows no other
      }
    return found;
  }

  static void Paint(std::span<const Ref<RepresentationItem>> items, const std::optional<Color>& color) {
    for (const auto& item : items)
      if (color) SetColor(*item, *color);
  }

  // Meshes for the bodies that match no item, then the items that match one.
  Items Replace(const Items& items, const std::vector<DisplayedBody>& displayed, const Colors& colors,
                const std::vector<size_t>& matches) const {
    Items shown;
    size_t lost = 0;
    for (size_t i = 0; i < displayed.size(); ++i) {
      if (matches[i] < items.size()) continue;
      const Items meshes = MeshesOf(displayed[i]);
      Paint(meshes, colors[i]);
      shown.insert(shown.end(), meshes.begin(), meshes.end());
      lost += meshes.empty();
    }
    if (lost > 0)
      Report(Severity::Warning,
             "Bodies that the file has as meshes only, which can't be read: " + std::to_string(lost));
    for (size_t i = 0; i < items.size(); ++i)
      if (std::ranges::find(matches, i) != matches.end()) shown.push_back(items[i]);
    return shown;
  }

  Items MeshesOf(const DisplayedBody& body) const try {
    Items items;
    ModelFile model;
    const double metre = 1000 / model_.unit;
    ReadJt(source_.Piece("body.jt", std::string(body.file)), options_, model);
    ForEachItem(model, [&](RepresentationItem& item, const Place&) {
      auto* const mesh = As<Tessellation3D>(item.tessellation());
      if (!mesh) return;
      for (float& value : mesh->coordinates) value *= static_cast<float>(metre);
      mesh->origin = mesh->origin * metre;
      items.push_back(&item);
    });
    return items;
  } catch (const ReadFailure&) {
    return {};
  }

  std::optional<DisplayedBody> MeasuresOf(RepresentationItem& item) const {
    constexpr double kRough = 0;  // others differ by more
    const auto* const body = As<BrepModel>(&item);
    const auto box = body && body->brep ? body->brep->BoundingBox() : std::nullopt;
    if (!box) return {};
    const double metre = model_.unit / 1000;
    DisplayedBody measures{{box->min * metre, box->max * metre}};
    try {
      measures.area = PropertiesOf(*body->brep, {}, kRough).surface.mass * metre * metre;
    } catch (const GeometryError&) {
      // Its ends tell it too.
    }
    return measures;
  }

  void AddAttributes(ProductOccurrence& root) const {
    const std::string text = file_.Read("part/attrs");
    for (XmlReader xml(text); xml.Next();) {
      if (!xml.IsStart("Attribute")) continue;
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
  const File file_;
  const std::string model_file_ = file_.Read("UG_PART/UG_PART");
  const std::string structure_ = file_.Read("FastLoad/Structure");  // empty until 2012
  const std::optional<ObjectStore> store_ = StoreOf(model_file_);
  size_t lost_ = 0;  // streams of bodies
};

}  // namespace

void ReadNx(const Source& source, const LoadOptions& options, ModelFile& model) {
  Reader(source, options, model).Read();
}

}  // namespace kvn::kernel
