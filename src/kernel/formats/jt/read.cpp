/*
 * Recognises JT files, describes them, and turns their scene graph into a tree of product
 * occurrences. The nodes are gone through so that each comes after those it uses, and is thus
 * built from occurrences that are finished. Geometry comes from a PartReader; the node then adds
 * its name, place, colours, layers, attributes and annotations. What several places use is built
 * once and borrowed as a prototype. Smaller losses become warnings and the rest is kept, while an
 * error that nothing below catches ends as ReadFailure.
 */
#include <charconv>

#include "base/lower_case.h"
#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/jt/jt.h"
#include "kernel/formats/jt/names.h"
#include "kernel/formats/jt/node_properties.h"
#include "kernel/formats/jt/note_links.h"
#include "kernel/formats/jt/view_components.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/scene_size.h"
#include "kernel/object/distinct_attributes.h"

namespace kvn::kernel {
namespace {

using jt::Graph;
using jt::Node;

class TreeReader {
 public:
  // Members are set in the order of their declaration, which matters here: Unit needs graph_, and
  // Millimetres, which parts_ is given, needs unit_. The count of steps is cut to what 32 bits can
  // hold.
  TreeReader(jt::File& file, const Graph& graph, const Neighbours& neighbours, const LoadOptions& options)
      : file_(file),
        graph_(graph),
        options_(options),
        unit_(Unit()),
        looks_(graph, neighbours),
        parts_(file, graph, options, looks_, Millimetres()),
        progress_("Reading JT file", static_cast<int32_t>(std::min<size_t>(graph.order.size(), INT32_MAX - 1))) {}

  void Read(const std::string& title, ModelFile& model) {
    model.unit = Millimetres();
    model.unit_from_cad = unit_.has_value();
    // Each node stands behind those that it uses.
    for (const uint32_t id : graph_.order) {
      if (progress_.Step()) throw ReadFailure{};
      const Node& node = graph_.At(id);
      // Nodes without products get no entry, so at() may only be asked for those that have them.
      // Their shapes aren't lost: the part of a node above takes them in.
      if (node.has_products) occurrences_[id] = Build(node);
    }
    // The last in this order is the top. If it has a place it goes through Used, which puts
    // another occurrence around it where it has views, so that these stay in its own coordinates.
    const Ref<ProductOccurrence>& top = occurrences_.at(graph_.order.back());
    const Ref<ProductOccurrence> root = top->location ? Used(graph_.order.back()) : top;
    if (root->ShownName().empty()) root->set_name(title);
    model.roots.push_back(root);
    if (parts_.lost())
      Report(Severity::Warning, std::to_string(parts_.lost()) + " shapes are damaged, or of a kind that can't be read");
    if (lost_links_)
      Report(Severity::Warning, "Links of annotations to faces and edges that the file doesn't tell apart: " +
                                    std::to_string(lost_links_));
    if (fillings_) Report(Severity::Warning, "Annotations without their filled areas: " + std::to_string(fillings_));
  }

 private:
  // Of the whole: parts repeat it, or tell that of the system that they were modelled in.
  std::optional<double> Unit() const {
    // From the back, so that the unit nearest to the top wins over those of parts. Case doesn't
    // matter, and a name that isn't in the table is passed over for the next one.
    for (auto id = graph_.order.rbegin(); id != graph_.order.rend(); ++id)
      for (const jt::Property& property : graph_.At(*id).properties)
        if (const auto* const name = std::get_if<std::string>(&property.value); name && property.key == jt::kUnitsKey)
          for (const jt::LengthUnit& unit : jt::kUnits)
            if (Lower(unit.name) == Lower(*name)) return unit.millimetres;
    return {};
  }
  // The unit in the file comes before that in the options, and without either a unit is one
  // millimetre.
  double Millimetres() const { return unit_.value_or(options_.default_unit.value_or(1)); }

  // Tries the special layouts first: pieces of one part, then a part that stands as the first
  // component. What remains is either a wrapper around a single child or an occurrence with
  // children of its own.
  Ref<ProductOccurrence> Build(const Node& node) {
    std::vector<uint32_t> children;
    for (const uint32_t child : jt::ShownChildren(graph_, node, options_.jt))
      if (graph_.At(child).has_products) children.push_back(child);
    if (Has(node, jt::kPiecesKey))
      if (const Ref<ProductOccurrence> whole = Joined(node, children)) return whole;
    // An instance reads no part, since its child has it already.
    Ref<PartDefinition> part = node.type == jt::Type::Instance ? nullptr : parts_.Read(node);
    if (!part && !children.empty() && Has(graph_.At(children[0]), jt::kOwnPartKey)) {
      part = OwnPart(*occurrences_.at(children[0]));
      // It has become the part of this node, and would otherwise be shown a second time as a
      // child.
      children.erase(children.begin());
    }
    // An instance is its only child at a place, a node without a name what stands above it, and a group nothing at all.
    const bool is_wrapped = children.size() == 1 && !part &&
                            (node.type == jt::Type::Instance || !Has(graph_.At(children[0]), jt::kNameKey) ||
                             (!node.IsProduct() && !Has(node, jt::kNameKey)));
    Ref<ProductOccurrence> occurrence;
    if (is_wrapped) {
      // Describe writes onto what comes back. That is the child itself where nothing else uses it,
      // and a borrower otherwise, so that other places keep their own name, place and colour.
      // Whether this node moves it has to be told now, because its place is only added later.
      occurrence = Used(children[0], !PlaceOf(graph_, node).IsIdentity());
    } else {
      occurrence = Make<ProductOccurrence>();
      occurrence->part = std::move(part);
      for (const uint32_t child : children) occurrence->AddChild(Used(child).get());
    }
    Describe(node, *occurrence);
    return occurrence;
  }

  // What an assembly shows itself stands in the file as a component.
  static Ref<PartDefinition> OwnPart(const ProductOccurrence& component) {
    // The component leaves the tree, so its attributes are copied to the part, except for those
    // whose titles begin as our own keys do.
    if (component.part)
      for (const Ref<Attribute>& attribute : component.attributes())
        if (!TextOf(attribute->title).starts_with(jt::kOwnKeyBegin))
          component.part->EditAttributes().push_back(Make<Attribute>(*attribute));
    return component.part;
  }

  // A part in pieces: see part_plan.h. Null for pieces that others show too.
  Ref<ProductOccurrence> Joined(const Node& node, const std::vector<uint32_t>& pieces) {
    // The items of the pieces are moved and their numbers taken away below, which would spoil any
    // other place that uses them. One piece that is shared or has children is enough to refuse,
    // before anything is changed; Build then makes an ordinary assembly.
    const auto is_whole = [&](uint32_t id) {
      return graph_.At(id).uses == 1 && occurrences_.at(id)->children().empty();
    };
    if (pieces.empty() || !std::ranges::all_of(pieces, is_whole)) return nullptr;
    auto occurrence = Make<ProductOccurrence>();
    occurrence->part = Make<PartDefinition>();
    jt::NumberedPieces numbers;
    for (const uint32_t id : pieces) {
      const ProductOccurrence& piece = *occurrences_.at(id);
      if (!piece.part) continue;
      const Matrix4x4 place = piece.location ? piece.location->ToMatrix() : Matrix4x4();
      for (const Ref<RepresentationItem>& item : piece.part->items) {
        // The place of the piece is about to go with its occurrence, so it passes to each item.
        // The item's own comes first in the product and the outer one second, as in Describe.
        const Transformation* const own = LocationOf(*item);
        if (!place.IsIdentity())
          static_cast<void>(item->SetCoordinateSystem(
              Make<CoordinateSystem>(MakeTransformation(own ? own->ToMatrix() * place : place)).get()));
        occurrence->part->items.push_back(item);
      }
      // Appended in the same order as the items. They have to be under the new part before
      // Describe, which hands parts_ to the links of annotations.
      numbers.Append(std::move(parts_.PiecesOf(*piece.part)));
    }
    parts_.PiecesOf(*occurrence->part) = std::move(numbers);
    Describe(node, *occurrence);
    return occurrence;
  }

  // What a node stands for, or a product that borrows it where others use it too. Views are in the coordinates of the
  // node, as those of a prototype are: where it is moved, they need one.
  Ref<ProductOccurrence> Used(uint32_t id, bool is_moved_further = false) {
    // Counted at each use, not once for each node: a small graph whose nodes share one another can
    // unfold into a huge tree.
    nodes_.Take(1);
    const Ref<ProductOccurrence>& definition = occurrences_.at(id);
    const bool is_moved = definition->location || is_moved_further;
    // Used once, a definition can stand in the tree itself, unless it has views and is moved. With
    // three uses there are three borrowers of one definition, each with its own copy of place and
    // look.
    if (graph_.At(id).uses <= 1 && (definition->views.empty() || !is_moved)) return definition;
    auto use = Make<ProductOccurrence>();
    use->SetPrototype(definition.get());
    if (definition->location) use->location.Reset(definition->location->Clone());
    if (const Graphics* const look = definition->graphics()) use->EditGraphics() = *look;  // nobody borrows that
    if (definition->flags & ProductExternalReference) Refer(definition->information()->original_file, *use);
    return use;
  }

  // The content of the file is loaded afterwards, for each place.
  static void Refer(const std::string& file, ProductOccurrence& occurrence) {
    occurrence.flags |= ProductExternalReference;
    occurrence.EditInformation().original_file = file;
  }

  // What the node says of the occurrence, which may know something from the nodes below.
  void Describe(const Node& node, ProductOccurrence& occurrence) {
    // A wrapper may find the name of its child here. The outer name wins, and the inner one goes
    // to a part without a name: an instance "Bolt:1" over "Bolt" leaves "Bolt" to the part, if the
    // occurrence holds it. Where the node has no name, that from below stays.
    if (std::string name = NameOf(node); !name.empty()) {
      PartDefinition* const part = occurrence.part.get();
      if (part && part->name().empty() && occurrence.name() != name) part->set_name(occurrence.name());
      occurrence.set_name(std::move(name));
    }
    // A wrapper adds its place to that of its child, the inner one first in the product.
    const Matrix4x4 below = occurrence.location ? occurrence.location->ToMatrix() : Matrix4x4();
    if (const Matrix4x4 place = below * PlaceOf(graph_, node); !place.IsIdentity())
      occurrence.location.Reset(MakeTransformation(place).Release());
    Paint(node, occurrence);
    if (node.is_ignored) SetShow(occurrence, false);
    // A partition with nothing below it but the name of a file stands for the content of that
    // file.
    if (node.type == jt::Type::Partition && node.children.empty() && !node.file.empty()) Refer(node.file, occurrence);
    // The node's own properties come first, then those of its segments. All are gathered before
    // the layer is applied, as it can be told in either. Annotations come last, when the
    // occurrence may already have its part.
    MetaData data{node.properties, {}};
    for (const jt::Reference& reference : node.references)
      if (reference.kind == jt::Reference::MetaData || reference.kind == jt::Reference::Pmi)
        ReadMetaData(reference.segment, occurrence.name(), data);
    jt::ApplyLayer(data.properties, occurrence);
    NameLayers(data.properties, occurrence);
    AddAttributes(data.properties, occurrence);
    for (const jt::Pmi& pmi : data.notes) AddNotes(pmi, occurrence);
  }

  // Names stand in filters, "LAYERFILTER001::" with "Pipes=20". Those of several layers name none, nor does the one for
  // the layer that somebody worked on.
  static void NameLayers(const std::vector<jt::Property>& properties, ProductOccurrence& occurrence) {
    for (const jt::Property& property : properties) {
      const auto* const text = std::get_if<std::string>(&property.value);
      if (!text || !property.key.starts_with(jt::kLayerFilterKey) || text->starts_with(jt::kCurrentLayer)) continue;
      // The last sign counts, so "a=b=7" names layer 7 "a=b". "Pipes=20" has it at 5 and gives
      // "Pipes" and 20. "Pipes=20,21" stops at the comma, before the end, and names none. Without
      // a sign both places are cut to the end of the text, and there is no number to read.
      const size_t sign = std::min(text->rfind('='), text->size());
      uint16_t layer = 0;
      const char *const begin = text->data() + std::min(sign + 1, text->size()), *const end =
                                                                                     text->data() + text->size();
      if (begin < end && std::from_chars(begin, end, layer).ptr == end)
        occurrence.layers.push_back({text->substr(0, sign), layer});
    }
  }

  void Paint(const Node& node, ProductOccurrence& occurrence) {
    // From the node alone, beginning with an empty look: what it inherits is left to the tree. An
    // occurrence from a wrapped child may be painted already, and then only a final colour
    // replaces that.
    const jt::Look look = looks_.Below({}, node);
    const uint16_t style = looks_.StyleOf(look);
    if (style == Graphics::kNone) return;
    const Graphics* const known = occurrence.graphics();
    if (known && known->style != Graphics::kNone && !look.paint.is_final) return;  // the nearer one counts
    Graphics& graphics = occurrence.EditGraphics();
    graphics.style = style;
    if (look.paint.is_final) graphics.behaviour |= GraphicsBehaviourColorFatherHerit;
    if (look.paint.is_forced) graphics.behaviour |= GraphicsBehaviourColorSonHerit;
  }

  static void AddAttributes(const std::vector<jt::Property>& properties, ProductOccurrence& occurrence) {
    if (properties.empty()) return;
    DistinctAttributes attributes(occurrence.EditAttributes());
    for (const jt::Property& property : properties) {
      if (property.key == jt::kPiecesKey || property.key == jt::kOwnPartKey) continue;  // they tell where things stand
      // Viewers show the ones that end so.
      std::string title = property.key;
      // Only the title loses this ending; the property itself keeps its key.
      if (title.ends_with(jt::kUserKeyEnd)) title.resize(title.size() - jt::kUserKeyEnd.size());
      const auto attribute = Make<Attribute>(std::move(title));
      attribute->values.push_back({{}, property.value});
      attributes.Add(attribute);
    }
  }

  // What a node says of itself, in whatever segment.
  struct MetaData {
    std::vector<jt::Property> properties;
    std::vector<jt::Pmi> notes;
  };

  // The handler covers the whole body, so a damaged segment costs only what stands behind the
  // damage. What was gathered before stays in data, and the other segments are still read.
  // Elements of other types are passed over.
  void ReadMetaData(std::string_view segment, const std::string& owner, MetaData& data) try {
    const std::string content = file_.ContentOf(segment);
    jt::Bytes in = file_.BytesOf(content);
    for (jt::Element element = NextElement(in); element.type != jt::Type::End; element = NextElement(in))
      if (element.type == jt::Type::PropertyProxy)
        std::ranges::move(jt::ReadProperties(element.content), std::back_inserter(data.properties));
      else if (element.type == jt::Type::PmiManager) data.notes.push_back(jt::ReadPmi(element.content));
  } catch (const Unreadable&) {
    Report(Severity::Warning, "The properties or annotations of " + owner + " can't all be read");
  }

  void AddNotes(const jt::Pmi& pmi, ProductOccurrence& occurrence) {
    fillings_ += pmi.fillings;
    std::vector<jt::Property> properties;
    for (const auto& [key, value] : pmi.attributes) properties.push_back({pmi.WordsAt(key), pmi.WordsAt(value)});
    AddAttributes(properties, occurrence);
    jt::Notes notes = NotesOf(pmi, options_, Millimetres());
    // The views of the notes and of the file run in parallel, so one index serves both. This has
    // to come before they are moved out below.
    for (size_t i = 0; i < notes.views.size(); ++i) jt::HideComponents(pmi, pmi.views[i], occurrence, *notes.views[i]);
    // Construction geometry can only be kept in a part. Made here, it also decides where the
    // annotations go: to the part where there is one, otherwise to the occurrence.
    if (!notes.construction.empty() && !occurrence.part) occurrence.part = Make<PartDefinition>();
    jt::NoteLinks links(pmi, occurrence, parts_);
    std::vector<Ref<AnnotationEntity>> annotations = links.Connect(notes.items);
    LinkDatums(annotations);
    lost_links_ += links.lost();
    // Generic because an occurrence and a part hold annotations and views under the same names. It
    // empties both lists, so it may run only once.
    const auto add = [&](auto& holder) {
      std::ranges::move(annotations, std::back_inserter(holder.annotations));
      std::ranges::move(notes.views, std::back_inserter(holder.views));
    };
    if (!occurrence.part) return add(occurrence);
    add(*occurrence.part);
    std::ranges::move(notes.construction, std::back_inserter(occurrence.part->items));
  }

  jt::File& file_;
  const Graph& graph_;
  const LoadOptions& options_;
  const std::optional<double> unit_;  // in millimetres
  jt::Looks looks_;
  jt::PartReader parts_;
  ProgressScope progress_;
  // Its initialiser uses file_, which therefore has to be declared before it.
  Quota nodes_ = file_.budget().nodes;  // that are still to be counted at all their places
  std::unordered_map<uint32_t, Ref<ProductOccurrence>> occurrences_;  // by node
  size_t lost_links_ = 0, fillings_ = 0;                              // of annotations
};

}  // namespace

bool IsJt(const Source& source) {
  constexpr size_t kVersionText = 80;
  const std::string_view head = source.Head();
  if (!head.starts_with("Version ")) return false;
  // Some leave out what the version is of. Then the order of bytes tells: no text has such a character.
  return head.substr(0, kVersionText).find(" JT") != head.npos ||
         (head.size() > kVersionText && (head[kVersionText] == 0 || head[kVersionText] == 1));
}

// "Version 9.5 JT  DM 7.3.12.2": the last is the makers' own library, which others have too.
FileInformation DescribeJt(const Source& source) {
  constexpr std::string_view kBefore = "Version ", kName = " JT ";
  const std::string_view line = source.Head().substr(0, 80),
                         version = line.substr(std::min(kBefore.size(), line.size()));
  const size_t name = line.find(kName);
  return {.program = std::string(name == line.npos ? "" : Trimmed(line.substr(name + kName.size()))),
          .version = std::string(version.substr(0, version.find(' ')))};
}

// Unreadable belongs to this format, so it is turned into the failure that callers outside know.
// Damage in the properties or annotations of a node doesn't get this far, as ReadMetaData catches
// it. The reader keeps references to file and graph, which both outlive it here.
void ReadJt(const Source& source, const LoadOptions& options, ModelFile& model) try {
  jt::File file(source);
  const Graph graph = ReadGraph(file);
  if (graph.unreadable)
    Report(Severity::Warning, std::to_string(graph.unreadable) + " elements of the scene graph can't be read");
  TreeReader(file, graph, NeighboursOnDisk(source, options), options).Read(source.Title(), model);
} catch (const Unreadable&) {
  throw ReadFailure{};
}

}  // namespace kvn::kernel
