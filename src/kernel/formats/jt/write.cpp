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

namespace kvn::kernel {
namespace jt {
namespace {

using Node = GraphOutput::Node;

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
      if (place.placement == Matrix4x4() && place.appearance.IsVisible()) {
        single = &DefinitionOf(root, place);
        AddFacts(single->node, root);
      }
    }
    if (!single)
      for (const auto& root : model_.roots)
        if (const std::optional<Node> node = AddOccurrence(*root, Place())) roots.push_back(*node);
    GraphOutput& graph = file_.graph;
    const Node whole = single ? single->node : graph.AddAssembly(roots);
    if (!single) file_.AddUnit(whole);
    // The file has the name of what is the whole of it. Readers take another one for another level.
    graph.RemoveProperty(whole, kNameKey);
    if (roots.size() == 1) graph.RemoveProperty(roots[0], kNameKey);
    RequireShown(file_.shows_anything);
    const std::string name = FileOutput::NameOf(title, !single || single->is_assembly);
    const GraphOutput::Segment segment =
        file_.segments.AddPacked(kSceneGraph, graph.Finish(stem + extension, whole, name));
    constexpr const char* kVersions[] = {"8.1", "9.5", "10.0"};
    file_.segments.Write(files.main(), kVersions[static_cast<int>(file_.options.jt_version)], segment);
  }

 private:
  // What occurrences show stands in the file once, wherever it looks the same.
  struct Definition {
    const PartDefinition* part;
    std::vector<ProductOccurrence*> components;
    Place place;
    Node node;
    bool is_assembly;
  };

  std::optional<Node> AddOccurrence(const ProductOccurrence& occurrence, const Place& above) {
    if (progress_.Step()) throw WriteFailure{};
    const Place place = above.Below(occurrence);
    if (place.appearance.removed) return {};
    const Definition& definition = DefinitionOf(occurrence, place);
    const Node node = file_.graph.AddInstance(definition.node, file_.Scaled(place.Within(above, occurrence)),
                                              {{}, !place.appearance.IsVisible()});
    file_.graph.AddProperty(node, kNameKey, FileOutput::NameOf(occurrence.ShownName(), definition.is_assembly));
    AddFacts(node, occurrence);
    return node;
  }

  void AddFacts(const Node& node, const ProductOccurrence& occurrence) {
    std::vector<Ref<AnnotationEntity>> annotations;
    std::vector<Ref<View>> views;
    occurrence.FirstSource([&](const ProductOccurrence& source) {
      std::ranges::move(annotations_.Of(source), std::back_inserter(annotations));
      std::ranges::copy(source.views, std::back_inserter(views));
      return false;
    });
    file_.AddNotes(node, annotations, views);
    file_.AddAttributes(node, occurrence.InheritedAttributes());
    file_.AddLayer(node, occurrence);
    AddLayerNames(node, occurrence);
  }

  // As filters that show one layer each.
  void AddLayerNames(const Node& node, const ProductOccurrence& occurrence) {
    int number = 0;
    for (const Layer& layer : occurrence.layers) {
      if (layer.name.empty()) continue;
      std::string digits = std::to_string(++number);
      digits.insert(0, digits.size() < 3 ? 3 - digits.size() : 0, '0');
      file_.graph.AddProperty(node, std::string(kLayerFilterKey) + digits + std::string(kUserKeyEnd),
                              layer.name + '=' + std::to_string(layer.index));
    }
  }

  const Definition& DefinitionOf(const ProductOccurrence& occurrence, Place place) {
    place.appearance.layer = Graphics::kNone;
    place.appearance.show = true;  // a hidden one may be shown later
    const PartDefinition* const part = occurrence.InheritedPart();
    std::vector<ProductOccurrence*> components = occurrence.Components();
    const void* const first = components.empty() ? nullptr : components.front();
    const size_t hash = std::hash<const void*>()(part) * 31 + std::hash<const void*>()(first);
    for (const Definition* known : definitions_[hash])
      if (known->part == part && known->components == components && known->place.IsLike(place)) return *known;

    std::vector<Node> below;
    if (part) below = parts_.Add(*part, place);
    const bool is_assembly = !components.empty() || below.size() != 1;
    for (const ProductOccurrence* component : components)
      if (const std::optional<Node> child = AddOccurrence(*component, place)) below.push_back(*child);
    const Node node = is_assembly ? file_.graph.AddAssembly(below) : below[0];
    if (is_assembly) {
      file_.graph.AddProperty(node, kNameKey, FileOutput::NameOf(occurrence.Definition().ShownName(), true));
      file_.AddUnit(node);
    }
    all_definitions_.push_back(
        std::make_unique<Definition>(Definition{part, std::move(components), std::move(place), node, is_assembly}));
    definitions_[hash].push_back(all_definitions_.back().get());
    return *all_definitions_.back();
  }

  const ModelFile& model_;
  ProgressScope progress_;
  const HeldAnnotations annotations_;
  FileOutput file_;
  PartOutput parts_;
  std::vector<std::unique_ptr<Definition>> all_definitions_;
  std::unordered_map<size_t, std::vector<const Definition*>> definitions_;
};

}  // namespace
}  // namespace jt

void WriteJt(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  jt::TreeWriter(model, options).Write(files);
}

}  // namespace kvn::kernel
