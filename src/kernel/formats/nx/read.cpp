#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <algorithm>
#include <cmath>

#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/nx/colors.h"
#include "kernel/formats/nx/components.h"
#include "kernel/formats/nx/displayed.h"
#include "kernel/formats/nx/file.h"
#include "kernel/formats/nx/nx.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/formats/shared/xml.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/shape.h"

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
    const bool wants_bodies = options_.read_solids || options_.read_surfaces || options_.read_wireframes;
    if (wants_bodies || !is_part) part->items = Shown(AllItems());
    if (part->items.empty() && is_part && wants_bodies) throw ReadFailure{ReadStatus::NoModel};
    if (part->items.empty() && are_components_damaged) throw ReadFailure{};
    if (are_components_damaged) Report(Severity::Warning, "What the file says of components can't be read");
    if (!part->items.empty()) root->part = std::move(part);
    model_.roots = {root};
  }

 private:
  void ReadUnit() try {
    if (structure_.empty()) return;
    model_.unit = UnitOf(structure_);
    model_.unit_from_cad = true;
  } catch (const ReadFailure&) {
  }

  void AddComponents(ProductOccurrence& root) const {
    if (structure_.empty()) return;
    std::string references = file_.Read("FastLoad/ExternalReferences");
    if (references.empty()) references = file_.Read("UG_PART/ExternalReferences");
    for (const Component& component : ReadComponents(structure_, references)) {
      auto node = Make<ProductOccurrence>();
      node->set_name(component.name);
      Matrix4x4 place = component.place;
      for (const int i : {12, 13, 14}) place.m[i] /= model_.unit;
      if (!place.IsIdentity()) node->location.Reset(MakeTransformation(place).Release());
      ProductInformation& information = node->EditInformation();
      information.original_file = component.file;
      UnigraphicsInformation specific;
      specific.name = component.name;
      specific.instance_file = component.file;
      information.specific = std::make_shared<ModellerInformation>(std::move(specific));
      node->flags |= ProductExternalReference;
      root.AddChild(node.get());
    }
  }

  std::vector<Ref<RepresentationItem>> AllItems() const {
    std::vector<Ref<RepresentationItem>> items;
    const std::vector<std::string> streams = TransmittedStreams(model_file_);
    ProgressScope progress("Reading NX file", static_cast<int32_t>(streams.size()));
    for (const std::string& stream : streams) {
      progress.Offer(1);
      for (TransmittedItem& item : ReadTransmittedBodies(stream, 1000 / model_.unit))
        items.push_back(std::move(item.item));
    }
    return items;
  }

  // Those that have a mesh, in their colours.
  std::vector<Ref<RepresentationItem>> Shown(std::vector<Ref<RepresentationItem>> items) const {
    std::string meshes = file_.Read("FastLoad/JT");
    if (meshes.empty()) meshes = file_.Read("UG_PART/JT");
    const std::vector<DisplayedBody> displayed = DisplayedBodies(meshes);
    if (displayed.empty()) return items;
    const std::string objects = file_.Read("FastLoad/RMFastLoad");
    const BodyColors colors(model_file_, objects);
    const auto color_of = [&](const DisplayedBody& body) { return colors.Of(body.number); };
    const bool are_all_shown = displayed.size() == items.size();
    const auto first_color = color_of(displayed.front());
    if (are_all_shown && std::ranges::count(displayed, first_color, color_of) == std::ssize(displayed)) {
      for (const auto& item : items)
        if (first_color) SetColor(*item, *first_color);
      return items;
    }
    const std::vector<size_t> found = Matching(displayed, items);
    std::vector<bool> is_shown(items.size(), are_all_shown);
    std::vector<Ref<RepresentationItem>> shown;
    size_t lost = 0;
    for (size_t i = 0; i < displayed.size(); ++i) {
      const bool is_exact = found[i] < items.size();
      if (!is_exact && are_all_shown) continue;
      const auto shapes = is_exact ? std::vector{items[found[i]]} : MeshesOf(displayed[i]);
      if (const auto color = color_of(displayed[i]))
        for (const auto& shape : shapes) SetColor(*shape, *color);
      if (is_exact) is_shown[found[i]] = true;
      else shown.insert(shown.end(), shapes.begin(), shapes.end());
      lost += shapes.empty();
    }
    if (lost)
      Report(Severity::Warning,
             "Bodies that the file has as meshes only, which can't be read: " + std::to_string(lost));
    for (size_t i = 0; i < items.size(); ++i)
      if (is_shown[i]) shown.push_back(std::move(items[i]));
    return shown;
  }

  std::vector<Ref<RepresentationItem>> MeshesOf(const DisplayedBody& body) const try {
    std::vector<Ref<RepresentationItem>> items;
    const auto jt = std::ranges::find(Formats(), format::Jt, &Format::code);
    if (!jt->read) return items;
    ModelFile model;
    jt->read(Source::Memory("body.jt", std::string(body.file)), options_, model);
    ForEachItem(model, [&](RepresentationItem& item, const Place&) {
      auto* const mesh = As<Tessellation3D>(item.tessellation());
      if (!mesh) return;
      for (float& value : mesh->coordinates) value *= static_cast<float>(1000 / model_.unit);
      items.push_back(&item);
    });
    return items;
  } catch (const ReadFailure&) {
    return {};
  }

  // The item that each body shows; their number where there is none.
  std::vector<size_t> Matching(const std::vector<DisplayedBody>& displayed,
                               const std::vector<Ref<RepresentationItem>>& items) const {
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

  std::optional<DisplayedBody> MeasuresOf(RepresentationItem& item) const {
    const auto* const body = As<BrepModel>(&item);
    if (!body || !body->brep) return {};
    const TopoDS_Shape shape = ShapeOf(*body->brep);
    GProp_GProps area;
    BRepGProp::SurfaceProperties(shape, area);
    const auto box = body->brep->BoundingBox();
    if (!box) return {};
    const double metre = model_.unit / 1000;
    return DisplayedBody{{box->min * metre, box->max * metre}, area.Mass() * metre * metre};
  }

  void AddAttributes(ProductOccurrence& root) const {
    const std::string text = file_.Read("part/attrs");
    for (XmlReader xml(text); xml.Next();) {
      if (!xml.IsStart("Attribute")) continue;
      std::string name = xml.Text("utf8title"), value = xml.Text("utf8value");
      if (name.empty()) name = xml.Text("title");
      if (value.empty()) value = xml.Text("value");
      if (!name.empty() && !value.empty() && !name.starts_with("NX_Material"))
        root.AddAttribute(std::move(name), std::move(value));
    }
  }

  const Source& source_;
  const LoadOptions& options_;
  ModelFile& model_;
  const File file_;
  const std::string model_file_ = file_.Read("UG_PART/UG_PART");
  const std::string structure_ = file_.Read("FastLoad/Structure");  // empty until 2012
};

}  // namespace

bool IsUnigraphics(const Source& source) {
  return source.Head().starts_with("SPLMSSTR") || (source.extension() == ".prt" && CompoundFile::IsOne(source.Head()));
}

void ReadUnigraphics(const Source& source, const LoadOptions& options, ModelFile& model) {
  Reader(source, options, model).Read();
}

std::optional<std::string> UnigraphicsPicture(const Source& source) {
  std::string picture = File(source.Content()).Read("images/preview");
  if (picture.empty()) return {};
  return picture;
}

}  // namespace kvn::kernel
