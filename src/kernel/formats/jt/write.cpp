// From a model to a file: the tree of its occurrences.
#include <functional>
#include <unordered_map>

#include "base/progress.h"
#include "kernel/formats/jt/jt.h"
#include "kernel/formats/jt/part_output.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/scene_size.h"
#include "kernel/walk/view_changes.h"

namespace kvn::kernel {
namespace jt {
namespace {

using Node = GraphOutput::Node;

// Walks the occurrences from the roots and builds the graph from below: AddOccurrence asks
// DefinitionOf for the content, AddContent calls AddOccurrence for the components in it, and then
// the instance of that content is made. An object is good for one Write, since names, definitions
// and graph pile up in it.
class TreeWriter {
 public:
  TreeWriter(const ModelFile& model, const WriteOptions& options)
      : model_(model),
        progress_("Writing JT file", static_cast<int32_t>(NodeCountOf(model).value_or(0))),
        annotations_(model),
        file_(model, options),
        parts_(annotations_, file_) {}

  void Write(OutputFiles& files) {
    const auto [folder, stem, extension] = SplitPath(files.path());
    std::string title = model_.name().empty() ? stem : model_.name();
    std::vector<Node> roots;
    const Definition* single = nullptr;
    if (model_.roots.size() == 1) {
      const ProductOccurrence& root = *model_.roots[0];
      title = root.ShownName();
      const Place place = Place().Below(root);
      // A single root that is neither moved nor hidden and has no notes needs no instance: its
      // definition is the whole of the file. The root's own facts, which AddOccurrence would put
      // on the instance, then go to the definition.
      if (place.placement == Matrix4x4() && place.appearance.IsVisible() && NotesOf(root, place).IsEmpty()) {
        single = &DefinitionOf(root, place);
        AddFacts(single->node, {&root});
      }
    }
    ComponentCounts counts;
    if (!single)
      for (const auto& root : model_.roots)
        if (const std::optional<Node> node = AddOccurrence(*root, Place(), counts)) roots.push_back(*node);
    GraphOutput& graph = file_.graph;
    const Node whole = single ? single->node : graph.AddAssembly(roots);
    if (!single) file_.AddUnit(whole);
    // The file has the name of what is the whole of it. Readers take another one for another level.
    graph.RemoveProperty(whole, kNameKey);
    if (roots.size() == 1) graph.RemoveProperty(roots[0], kNameKey);
    RequireShown(file_.shows_anything);
    parts_.ReportLosses();
    file_.note_losses.Tell();
    const std::string name = FileOutput::NameOf(title, !single || single->is_assembly);
    const GraphOutput::Segment segment =
        file_.segments.AddPacked(kSceneGraph, graph.Finish(stem + extension, whole, name));
    // Indexed by jt_version, whose values must keep this order: 0 for 8.1, 1 for 9.5, 2 for 10.0.
    constexpr const char* kVersions[] = {"8.1", "9.5", "10.0"};
    file_.segments.Write(files.main(), kVersions[static_cast<int>(file_.options.jt_version)], segment);
  }

 private:
  using Sources = std::vector<const ProductOccurrence*>;
  using ComponentCounts = std::unordered_map<std::string, uint32_t>;  // by their names

  // What occurrences show stands in the file once, wherever it looks the same.
  struct Definition {
    const PartDefinition* part;
    std::vector<ProductOccurrence*> components;
    std::string file;  // that has all of it, and wasn't loaded
    Sources lenders;   // whose attributes all of these occurrences have
    Place place;
    // This and is_assembly are results that AddContent fills in; Shows compares the five fields
    // before them.
    Node node;
    bool is_assembly;

    bool Shows(const Definition& other) const {
      return part == other.part && components == other.components && file == other.file && lenders == other.lenders &&
             place.IsLike(other.place);
    }
  };

  std::optional<Node> AddOccurrence(const ProductOccurrence& occurrence, const Place& above, ComponentCounts& counts) {
    if (progress_.Step()) throw WriteFailure{};
    const Place place = above.Below(occurrence);
    // A removed occurrence leaves no node, and takes no number from counts either.
    if (place.appearance.removed) return {};
    // The reference stays good while more definitions are added, as each is held by a pointer of
    // its own.
    const Definition& definition = DefinitionOf(occurrence, place);
    const Node node = file_.graph.AddInstance(definition.node, file_.Scaled(place.Within(above, occurrence)),
                                              {{}, !place.appearance.IsVisible()});
    const std::string& name = occurrence.ShownName();
    std::string& stated = names_[&occurrence];
    // The number tells apart siblings of the same name: the first gets 0, the second 1. AddContent
    // starts new counts for each definition.
    stated = FileOutput::NameOf(name, definition.is_assembly, counts[name]++);
    file_.graph.AddProperty(node, kNameKey, stated);
    AddFacts(node, {&occurrence});
    // Comes last because the targets of notes are looked up by names_: this occurrence has just
    // been named, and its components were when their definition was made.
    file_.AddNotes(node, NotesOf(occurrence, place), NoteTargets(file_.pieces, names_, occurrence));
    return node;
  }

  // All that the occurrence shows something of, itself first.
  static Sources SourcesOf(const ProductOccurrence& occurrence) {
    Sources sources;
    // Returning false accepts no source, so the search goes on through all of them.
    occurrence.FirstSource([&](const ProductOccurrence& source) {
      sources.push_back(&source);
      return false;
    });
    return sources;
  }

  // In the coordinates of the component.
  NotesToWrite NotesOf(const ProductOccurrence& occurrence, const Place& place) const {
    NotesToWrite notes{occurrence.InheritedAnnotations(), ViewsWithin(occurrence, place)};
    // Of looks at the notes as a whole, so the inherited annotations and the views have to be in
    // place before it replaces the former.
    notes.annotations = annotations_.Of(notes);
    return notes;
  }

  void AddFacts(const Node& node, const Sources& sources) {
    for (const ProductOccurrence* source : sources) {
      file_.AddLayer(node, *source);
      // Attributes go before the layer names, so that a layer filter among them keeps its key and
      // AddLayerNames moves on to another number.
      file_.AddAttributes(node, source->attributes());
      AddLayerNames(node, *source);
    }
  }

  // As filters that show one layer each. Some may be there as attributes.
  void AddLayerNames(const Node& node, const ProductOccurrence& occurrence) {
    int number = 0;
    for (const Layer& layer : occurrence.layers) {
      if (layer.name.empty()) continue;
      const std::string text = layer.name + '=' + std::to_string(layer.index);
      // Tries the next number until AddProperty takes the key. The count goes on from layer to
      // layer but begins anew for each source, so keys that an earlier source has used are passed
      // over here.
      for (bool is_told = false; !is_told;) {
        std::string digits = std::to_string(++number);
        // Fills up to three digits, so 7 becomes 007. From 1000 on nothing is added, and the
        // comparison keeps the unsigned difference from wrapping around.
        digits.insert(0, digits.size() < 3 ? 3 - digits.size() : 0, '0');
        is_told = file_.graph.AddProperty(node, std::string(kLayerFilterKey) + digits + std::string(kUserKeyEnd), text);
      }
    }
  }

  // Each component that shows a file has a copy of its tree, which only repeats what it was copied from.
  static bool SaysMore(const ProductOccurrence& source) {
    const auto layer_of = [](const ProductOccurrence& occurrence) {
      return occurrence.graphics() ? occurrence.graphics()->layer : Graphics::kNone;
    };
    const auto are_equal = [](const Ref<Attribute>& a, const Ref<Attribute>& b) { return *a == *b; };
    // A copy counts when its layer, its layer names or its attributes differ from those of its
    // prototype. A source without a prototype counts as soon as it has any of these.
    if (const ProductOccurrence* const original = source.prototype())
      return layer_of(source) != layer_of(*original) ||
             !std::ranges::equal(source.layers, original->layers, {}, &Layer::name, &Layer::name) ||
             !std::ranges::equal(source.attributes(), original->attributes(), are_equal);
    return layer_of(source) != Graphics::kNone || !source.layers.empty() || !source.attributes().empty();
  }

  const Definition& DefinitionOf(const ProductOccurrence& occurrence, const Place& place) {
    Sources sources = SourcesOf(occurrence);
    // The first source is the occurrence itself, whose facts belong on its instance. If it stayed,
    // no two occurrences would have equal lenders, and nothing would be shared.
    sources.erase(sources.begin());
    std::erase_if(sources, [](const ProductOccurrence* source) { return !SaysMore(*source); });
    Definition wanted{occurrence.InheritedPart(),
                      occurrence.Components(),
                      occurrence.MissingFile(),
                      std::move(sources),
                      place,
                      {},
                      false};
    // Layer and visibility are told at the instance, so occurrences that differ in these alone can
    // share a definition.
    wanted.place.appearance.layer = Graphics::kNone;
    wanted.place.appearance.show = true;  // a hidden one may be shown later
    const void* const first = wanted.components.empty() ? nullptr : wanted.components.front();
    // Covers just part, first component and file. Lenders and place may still differ under one
    // hash, so Shows decides among those found.
    const size_t hash = (std::hash<const void*>()(wanted.part) * 31 + std::hash<const void*>()(first)) * 31 +
                        std::hash<std::string>()(wanted.file);
    for (const Definition* known : definitions_[hash])
      if (known->Shows(wanted)) return *known;

    // This may come back here for the components and add definitions of their own, so the list for
    // the hash is looked up again afterwards.
    AddContent(wanted, occurrence);
    all_definitions_.push_back(std::make_unique<Definition>(std::move(wanted)));
    definitions_[hash].push_back(all_definitions_.back().get());
    return *all_definitions_.back();
  }

  void AddContent(Definition& definition, const ProductOccurrence& occurrence) {
    const std::string& name = occurrence.Definition().ShownName();
    std::vector<Node> below;
    if (definition.part) below.push_back(parts_.Add(*definition.part, definition.place, name));
    // Marks the part as the occurrence's own, since it stands among the nodes of the components
    // here.
    if (definition.part && !definition.components.empty())
      file_.graph.AddProperty(below.back(), kOwnPartKey, int32_t{1});
    if (!definition.file.empty()) {
      below.push_back(file_.graph.AddFile(definition.file));
      file_.graph.AddProperty(below.back(), kNameKey, FileOutput::NameOf(name, false));
      // What the file holds isn't known here, but the reference to it is enough to count as
      // something shown.
      file_.shows_anything = true;
    }
    ComponentCounts counts;
    for (const ProductOccurrence* component : definition.components)
      if (const std::optional<Node> child = AddOccurrence(*component, definition.place, counts))
        below.push_back(*child);
    // A lone part or a lone file is used as it is. Components make an assembly even if just one is
    // left, and so do a part together with a file, or nothing at all.
    definition.is_assembly = !definition.components.empty() || below.size() != 1;
    definition.node = definition.is_assembly ? file_.graph.AddAssembly(below) : below[0];
    if (definition.is_assembly) {
      file_.graph.AddProperty(definition.node, kNameKey, FileOutput::NameOf(name, true));
      file_.AddUnit(definition.node);
    }
    // These facts stand at the shared node, so instances of it needn't repeat them.
    AddFacts(definition.node, definition.lenders);
  }

  const ModelFile& model_;
  ProgressScope progress_;
  const HeldAnnotations annotations_;
  FileOutput file_;
  // Built from annotations_ and file_, so it has to be declared after them: members are
  // initialised in the order of declaration.
  PartOutput parts_;
  ComponentNames names_;
  // Owns the definitions, while definitions_ finds them by hash. The pointers keep their addresses
  // steady as the vector grows.
  std::vector<std::unique_ptr<Definition>> all_definitions_;
  std::unordered_map<size_t, std::vector<const Definition*>> definitions_;
};

}  // namespace
}  // namespace jt

void WriteJt(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  jt::TreeWriter(model, options).Write(files);
}

}  // namespace kvn::kernel
