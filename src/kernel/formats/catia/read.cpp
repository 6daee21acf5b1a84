#include <algorithm>
#include <iterator>

#include "base/report.h"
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
    model_.roots = {root};
    if (!ReadProduct(file_, source_, options_, model_, *root)) AddBodies(*root);
  }

 private:
  void AddBodies(ProductOccurrence& root) const {
    auto part = Make<PartDefinition>();
    part->set_name(source_.Title());
    part->needs_box = true;
    const Features features(file_);
    std::ranges::move(features.Parameters(), std::back_inserter(root.EditAttributes()));
    if (options_.WantsBodies()) part->items = Items(features);
    if (PhysicalMaterialValues material{MaterialOf(file_)}; !material.name.empty())
      SetPhysicalMaterial(*part, material);
    root.part = std::move(part);
  }

  std::vector<Ref<RepresentationItem>> Items(const Features& features) const {
    const std::string displayed = Displayed();
    std::optional<File> scene;
    if (File::IsOne(displayed)) scene.emplace(displayed);
    const std::string tree = scene ? scene->Read("SceneGraph/MainDataStream").value_or("") : displayed;
    ExactBodies exact(file_, scene ? scene->Read("SceneGraph/SurfacicReps").value_or("") : "");
    Losses losses;
    std::vector<DisplayedBody> bodies = ReadDisplayedBodies(tree, source_.budget(), losses);
    ShowMaterials(tree, features, bodies);
    std::vector<Ref<RepresentationItem>> items;
    for (const DisplayedBody& body : bodies) {
      Ref<RepresentationItem> item = body.item;
      if (options_.geometry)
        if (const Ref<BrepModel> whole = exact.BodyOf(body)) item = whole;
      item->set_name(features.BodyNameOf(body.owner));
      items.push_back(std::move(item));
    }
    const std::vector<Features::HiddenBody> hidden = features.HiddenBodies();
    for (const Features::HiddenBody& body : options_.read_hidden ? hidden : std::vector<Features::HiddenBody>())
      if (const Ref<BrepModel> item = exact.BodyOf(body)) {
        item->set_name(body.name);
        SetColor(*item, body.color, body.alpha);
        SetShow(*item, false);
        items.push_back(item);
      }
    for (auto& lines : ReadDisplayedLines(tree, source_.budget(), losses)) items.push_back(std::move(lines));
    losses.ReportAs("Bodies");
    exact.ReportLosses();
    if (items.empty() && losses.count() > 0) throw ReadFailure{};
    if (items.empty() && tree.empty()) throw ReadFailure{ReadStatus::NoModel};
    if (items.empty() && !hidden.empty() && !options_.read_hidden)
      Report(Severity::Warning, "Nothing but hidden bodies: " + std::to_string(hidden.size()));
    return items;
  }

  // What is displayed of a part is a file within its file; in release 11 it is the scene alone.
  std::string Displayed() const {
    auto displayed = file_.ReadContainer("CATCGRCont");
    return displayed && !displayed->empty() ? std::move(*displayed) : std::string(source_.Content());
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
