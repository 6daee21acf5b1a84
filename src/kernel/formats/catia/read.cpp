/*
 * Fills a model with one root, either as an assembly or as a part. ReadProduct is asked first;
 * where it returns false, AddBodies makes a part from the displayed scene and the features. The
 * scene gives the bodies, and ExactBodies replaces them by exact ones where it can. Losses are
 * gathered on the way and reported once, and a file from which nothing came ends in a ReadFailure
 * that tells why.
 */
#include <algorithm>
#include <iterator>

#include "base/report.h"
#include "kernel/formats/catia/annotations.h"
#include "kernel/formats/catia/catia.h"
#include "kernel/formats/catia/displayed_materials.h"
#include "kernel/formats/catia/exact_bodies.h"
#include "kernel/formats/catia/features.h"
#include "kernel/formats/catia/file.h"
#include "kernel/formats/catia/products.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using namespace catia;

class Reader {
 public:
  Reader(const Source& source, const LoadOptions& options, ModelFile& model)
      : source_(source), options_(options), model_(model), file_(source.Content()) {}

  void Read() {
    model_.unit = 1;
    model_.unit_from_cad = true;
    auto root = Make<ProductOccurrence>();
    root->set_name(source_.Title());
    // The model owns the root before anything is read, since ReadProduct leaves a function behind
    // that refers to it.
    model_.roots = {root};
    if (!ReadProduct(file_, source_, options_, model_, *root)) AddBodies(*root);
    else if (options_.read_pmi) root->annotations = ReadAnnotations(file_, {}, {}, options_.pmi);
  }

 private:
  void AddBodies(ProductOccurrence& root) const {
    auto part = Make<PartDefinition>();
    part->set_name(source_.Title());
    part->needs_box = true;
    const Features features(file_);
    std::ranges::move(features.Parameters(), std::back_inserter(root.EditAttributes()));
    if (options_.WantsBodies()) part->items = ItemsOf(features);
    // After the items, because the annotations are given them.
    if (options_.read_pmi) part->annotations = ReadAnnotations(file_, features.objects(), part->items, options_.pmi);
    if (PhysicalMaterialValues material{MaterialOf(file_)}; !material.name.empty())
      SetPhysicalMaterial(*part, material);
    root.part = std::move(part);
  }

  using Items = std::vector<Ref<RepresentationItem>>;

  Items ItemsOf(const Features& features) const {
    // Kept to the end of the method: the nodes are views into its tree, and the exact bodies get
    // its geometry.
    const Scene scene = Displayed();
    const std::vector<DisplayedNode> nodes = NodesOf(scene.tree);
    ExactBodies exact(file_, scene.geometry);
    Losses losses;
    Items items = BodiesIn(nodes, features, exact, losses);
    const std::vector<Features::HiddenBody> hidden = features.HiddenBodies();
    if (options_.read_hidden) AddHidden(hidden, exact, items);
    std::ranges::move(ReadDisplayedLines(nodes, source_.budget(), losses), std::back_inserter(items));
    losses.ReportAs("Bodies");
    exact.ReportLosses();
    // The order of these checks decides what is reported: lost bodies come first, then a drawing,
    // then a file that displays nothing. A part with an empty tree but with hidden bodies that
    // were read passes them all.
    if (items.empty() && losses.count() > 0) throw ReadFailure{};
    const bool is_drawing = file_.FindContainer("CATDrwCont") && !file_.FindContainer("CATPrtCont");
    if (is_drawing) throw ReadFailure{ReadStatus::NoReader};
    if (items.empty() && scene.tree.empty()) throw ReadFailure{ReadStatus::NoModel};
    if (items.empty() && !hidden.empty() && !options_.read_hidden)
      Report(Severity::Warning, "Nothing but hidden bodies: " + std::to_string(hidden.size()));
    return items;
  }

  struct Scene {
    std::string tree, geometry;  // the latter of its bodies, in newer files
  };

  // It is a file within the part's, or the whole of a CGR file; in release 11 the container is the tree alone.
  Scene Displayed() const {
    // Three cases: a container that is a file itself, the whole source if the container is missing
    // or empty, and content that is no file and so is taken as the tree, without geometry.
    std::string displayed = file_.ReadContainer("CATCGRCont").value_or("");
    if (displayed.empty()) displayed = source_.Content();
    if (!File::IsOne(displayed)) return {std::move(displayed), ""};
    const File scene(displayed);
    return {scene.Read("SceneGraph/MainDataStream").value_or(""), scene.Read("SceneGraph/SurfacicReps").value_or("")};
  }

  Items BodiesIn(const std::vector<DisplayedNode>& scene, const Features& features, ExactBodies& exact,
                 Losses& losses) const {
    std::vector<DisplayedBody> bodies = ReadDisplayedBodies(scene, source_.budget(), losses);
    ShowMaterials(scene, features, bodies);
    Items items;
    for (const DisplayedBody& body : bodies) {
      Ref<RepresentationItem> item = body.item;
      // The displayed body stays where geometry isn't wanted, where it has no edges, or where no
      // exact one results. The name is set afterwards, so either gets it.
      if (options_.geometry && !body.edges.empty())
        if (const Ref<BrepModel> whole = exact.BodyOf(body)) item = whole;
      item->set_name(features.BodyNameOf(body.owner));
      items.push_back(std::move(item));
    }
    return items;
  }

  // Hidden bodies have no displayed form to fall back on, so one without an exact shape is left
  // out.
  static void AddHidden(const std::vector<Features::HiddenBody>& hidden, ExactBodies& exact, Items& items) {
    for (const Features::HiddenBody& body : hidden)
      if (const Ref<BrepModel> item = exact.BodyOf(body)) {
        item->set_name(body.name);
        ApplyLook(*item, body.look);
        items.push_back(item);
      }
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  const File file_;
};

}  // namespace

void ReadCatia(const Source& source, const LoadOptions& options, ModelFile& model) {
  Reader(source, options, model).Read();
}

}  // namespace kvn::kernel
