#include <algorithm>
#include <unordered_map>

#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/parasolid/bodies.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

constexpr uint16_t kAssembly = 10, kInstance = 11, kBody = 12, kWorld = 101;
constexpr double kMetre = 1000;

void ReportEnd(const Transmission& file) {
  if (!file.IsWhole()) Report(Severity::Warning, "The file ends too early, or makes no sense from some place on");
}

// Parts and assemblies have an occurrence each. Those that stand for their instances have it as their prototype.
class Reader {
 public:
  Reader(const Transmission& file, const LoadOptions& options)
      : file_(file), options_(options), bodies_(file, kMetre) {}

  void Read(const std::string& title, ProgressScope& progress, ModelFile& model) {
    const std::vector<Node> bodies = bodies_.All(), assemblies = file_.AllOf(kAssembly);
    ProgressScope reading(progress, 90, std::max(static_cast<int32_t>(bodies.size()), 1));
    for (const Node& body : bodies) {
      Describe(*(parts_[body.index()] = Make<ProductOccurrence>()), body);
      AddBody(body);
      if (reading.Step()) throw ReadFailure{};
    }
    for (const Node& assembly : assemblies) Describe(*(parts_[assembly.index()] = Make<ProductOccurrence>()), assembly);
    for (const Node& assembly : assemblies) AddInstances(assembly);
    if (parts_.empty()) throw ReadFailure{};
    bodies_.ReportLosses();
    if (options_.read_construction) ReportConstruction();
    AddRoot(title, model);
  }

 private:
  void Describe(ProductOccurrence& occurrence, const Node& entity) {
    const TransmittedNotes notes(file_, entity);
    if (!notes.name.empty()) occurrence.set_name(notes.name);
    if (entity.type() == kBody) return;  // the rest is said of what it shows
    if (entity.type() == kInstance) ImposeLook(occurrence, notes.look);
    else ApplyLook(occurrence, notes.look);
    if (!notes.layer.empty()) SetLayer(occurrence, bodies_.Layers().NumberOf(notes.layer, notes.layer_number));
    for (const Ref<Attribute>& attribute : notes.attributes) occurrence.EditAttributes().push_back(attribute);
  }

  // Curves, surfaces and points that belong to no face or edge.
  void ReportConstruction() const {
    const bool any = std::ranges::any_of(parts_, [&](const auto& part) {
      const Node entity = file_.At(part.first);
      return entity.To("surface") || entity.To("curve") || entity.To("point");
    });
    if (any) Report(Severity::Warning, "Construction geometry is left out");
  }

  void AddBody(const Node& body) {
    ProductOccurrence& occurrence = *parts_[body.index()];
    occurrence.part = Make<PartDefinition>();
    occurrence.part->set_name(occurrence.name());
    for (TransmittedItem& item : bodies_.ItemsOf(body)) occurrence.part->items.push_back(std::move(item.item));
  }

  void AddInstances(const Node& assembly) {
    for (const Node& instance : file_.Chain(assembly.To("sub_instance"), "next_in_part")) {
      const auto part = parts_.find(instance.To("part").index());
      if (part == parts_.end()) {
        Report(Severity::Warning, "An instance of a part that isn't there is left out");
        continue;
      }
      auto occurrence = Make<ProductOccurrence>();
      Describe(*occurrence, instance);
      if (const Node transform = instance.To("transform"))
        occurrence->location.Reset(MakeTransformation(MatrixOf(transform)).Release());
      if (!occurrence->SetPrototype(part->second.get()) || !parts_[assembly.index()]->AddChild(occurrence.get()))
        Report(Severity::Warning, "An assembly that holds itself is left out there");
      used_.insert(part->first);
    }
  }

  static Matrix4x4 MatrixOf(const Node& transform) {
    const Node rest = transform.To("precision");
    const auto number = [&](FieldName field, size_t i) {
      const double more = rest.Number(field, i);
      return transform.Number(field, i) + (std::isfinite(more) ? more : 0);
    };
    double scale = transform.Number("scale");
    if (!(scale > 0)) scale = 1;
    const gp_XYZ shift = transform.Triple("translation_vector"), more = rest.Triple("translation_vector");
    Matrix4x4 matrix;
    for (int row = 0; row < 3; ++row) {
      for (int column = 0; column < 3; ++column)
        matrix.m[4 * column + row] = number("rotation_matrix", 3 * row + column) * scale;
      const double way = shift.Coord(row + 1) + (std::isfinite(more.X()) ? more.Coord(row + 1) : 0);
      matrix.m[12 + row] = way * scale * kMetre;
    }
    return matrix;
  }

  // What no assembly uses is what the file is about.
  void AddRoot(const std::string& title, ModelFile& model) {
    std::vector<ProductOccurrence*> tops;
    bool are_parts = true;
    for (const std::vector<Node>& entities : {file_.AllOf(kAssembly), bodies_.All()})
      for (const Node& part : entities)
        if (!used_.contains(part.index())) {
          tops.push_back(parts_[part.index()].get());
          are_parts &= part.type() == kBody;
        }
    Ref<ProductOccurrence> root;
    if (tops.size() == 1 && !are_parts) {
      root = tops[0];
    } else {
      root = Make<ProductOccurrence>();
      if (are_parts) root->part = Make<PartDefinition>();
      for (ProductOccurrence* const top : tops) {
        if (!are_parts) root->AddChild(top);
        else
          for (Ref<RepresentationItem>& item : top->part->items) root->part->items.push_back(std::move(item));
      }
    }
    if (root->name().empty()) root->set_name(title);
    if (root->part) root->part->set_name(root->name());
    for (const auto& [name, index] : bodies_.Layers().Release()) root->layers.push_back({name, index});
    model.roots.push_back(root);
  }

  const Transmission& file_;
  const LoadOptions& options_;
  TransmittedBodies bodies_;
  std::unordered_map<uint32_t, Ref<ProductOccurrence>> parts_;  // assemblies too
  std::unordered_set<uint32_t> used_;
};

}  // namespace

bool IsParasolid(const Source& source) {
  return source.Head().starts_with("**ABCDEFGHIJKLMNOPQRSTUVWXYZ") ||
         source.Head().substr(0, 64).find(": TRANSMIT FILE") != std::string_view::npos;
}

// Lines such as "APPL=unigraphics;" before the text of the file; streams within others have none.
FileInformation DescribeParasolid(const Source& source) {
  const std::string_view head = source.Head();
  const auto value_of = [&](std::string_view key) -> std::string {
    const size_t at = head.find(key);
    if (at == head.npos) return {};
    const std::string_view value = head.substr(at + key.size(), head.find(';', at) - at - key.size());
    return value == "unknown" ? std::string() : ToUtf8(value);
  };
  const std::string program = value_of("\nAPPL=");
  return {program, program, value_of("\nSCH="), value_of("\nDATE=")};
}

void ReadParasolid(const Source& source, const LoadOptions& options, ModelFile& model) {
  const OcctMessages messages;
  ProgressScope progress("Reading Parasolid file", 100);
  const Transmission file(source.Content());
  ReportEnd(file);
  if (progress.Step(10)) throw ReadFailure{};
  model.unit = 1, model.unit_from_cad = true;
  Reader(file, options).Read(source.Title(), progress, model);
}

std::vector<TransmittedItem> ReadTransmittedBodies(std::string_view stream, double metre) {
  const OcctMessages messages;
  const Transmission file(stream);
  ReportEnd(file);
  TransmittedBodies bodies(file, metre);
  std::vector<TransmittedItem> items;
  const std::vector<Node> nodes = bodies.All();
  ProgressScope progress("Reading bodies", static_cast<int32_t>(nodes.size()));
  for (const Node& body : nodes) {
    std::ranges::move(bodies.ItemsOf(body), std::back_inserter(items));
    if (progress.Step()) throw ReadFailure{};
  }
  bodies.ReportLosses();
  return items;
}

}  // namespace kvn::kernel
