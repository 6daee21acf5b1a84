/*
 * Reads transmit files into a model, and bare bodies from streams that other formats hold. Reader
 * first makes an occurrence for each body and assembly, keyed by node index in parts_, then fills
 * the assemblies from their instances. What gets used on the way is noted in used_, and AddRoot
 * builds the root from the rest. DataKeeper attaches parsed data to bodies before their items move
 * on to a part.
 */
#include <algorithm>
#include <span>
#include <unordered_map>

#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/parasolid/bodies.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/model/model_file.h"
#include "kernel/model/parsed_data.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

using namespace parasolid;

// Lengths in the file are in metres; this makes them millimetres.
constexpr double kMetre = 1000;

// Only warns, as what came before the break may still be of use. The callers throw later if
// nothing was left.
void ReportEnd(const Transmission& file) {
  if (!file.IsWhole()) Report(Severity::Warning, "The file ends too early, or makes no sense from some place on");
}

// Gives bodies what the modeller can read again.
class DataKeeper {
 public:
  // The metre says how many units of the caller make one, so 1000 gives a unit of 1 millimetre,
  // and 100 one of 10.
  DataKeeper(const Transmission& file, std::string_view content, double metre, const ParasolidOptions& options)
      : is_wanted_(options.keep_data),
        is_of_one_(file.IsWhole() && file.AllOf(NodeType::Body) == std::vector{file.Root()}),
        content_(content),
        unit_(1000 / metre) {}

  void Keep(std::span<const TransmittedItem> items) {
    if (!is_wanted_) return;
    // The try is the body of the loop: a WriteFailure costs one item its data and the next is
    // still tried.
    for (const TransmittedItem& item : items) try {
        if (const auto* const model = As<BrepModel>(item.item.get()))
          model->brep->parsed_data = {
              // The stream itself can stand for the body only if it is whole, has that body as its
              // root and sole body, and gave a single item. Otherwise the item is written anew, in
              // the unit of the caller.
              kTransmitData, 0, is_of_one_ && items.size() == 1 ? std::string(content_) : ToParasolid(*model, unit_)};
      } catch (const WriteFailure&) {
        ++lost_;
      }
  }

  void ReportLosses() const {
    if (lost_ > 0) Report(Severity::Warning, "Bodies without parsed data: " + std::to_string(lost_));
  }

 private:
  const bool is_wanted_, is_of_one_;  // partitions have a body below others
  const std::string_view content_;
  const double unit_;
  size_t lost_ = 0;
};

// Parts and assemblies have an occurrence each. Those that stand for their instances have it as their prototype.
class Reader {
 public:
  Reader(const Transmission& file, std::string_view content, const LoadOptions& options)
      : file_(file), options_(options), bodies_(file, kMetre), data_(file, content, kMetre, options.parasolid) {}

  void Read(const std::string& title, ProgressScope& progress, ModelFile& model) {
    const std::vector<Node> bodies = bodies_.All(), assemblies = file_.AllOf(NodeType::Assembly);
    // A file may have assemblies but no bodies; the scope still gets one step.
    ProgressScope reading(progress, 90, std::max(static_cast<int32_t>(bodies.size()), 1));
    for (const Node& body : bodies) {
      // Describe has to come before AddBody, which copies the occurrence's name to the part.
      Describe(*(parts_[body.index()] = Make<ProductOccurrence>()), body);
      AddBody(body);
      if (reading.Step()) throw ReadFailure{};
    }
    // The occurrences of the assemblies must exist before the first is filled, since one may hold
    // another that comes later in the list.
    for (const Node& assembly : assemblies) Describe(*(parts_[assembly.index()] = Make<ProductOccurrence>()), assembly);
    for (const Node& assembly : assemblies) {
      // A named assembly whose bodies are used nowhere else becomes one part again; others keep
      // their instances as children.
      if (named_parts_.contains(assembly.index()) && HasBodiesOfItsOwn(assembly)) AddBodiesIn(assembly);
      else AddInstances(assembly);
      AddConstruction(assembly, *parts_[assembly.index()]);
    }
    bodies_.ReportLosses();
    data_.ReportLosses();
    const auto is_empty = [](const auto& part) { return !part.second->part || part.second->part->items.empty(); };
    const bool has_lost = bodies_.HasLost() || !file_.IsWhole();
    // Losses alone don't fail the file while some part still has items, and a whole file may have
    // empty parts. Having no part at all fails either way.
    if (parts_.empty() || (has_lost && std::ranges::all_of(parts_, is_empty))) throw ReadFailure{};
    AddRoot(title, model);
  }

 private:
  // Called for bodies, assemblies and instances alike. The name of a part goes before that of the
  // node, and an entity with a part name or body name is entered in named_parts_, on which Read
  // and AddRoot rely.
  void Describe(ProductOccurrence& occurrence, const Node& entity) {
    const TransmittedNotes notes(file_, entity);
    if (const std::string& name = notes.part.value_or(notes.name); !name.empty()) occurrence.set_name(name);
    if (notes.part || !notes.body_name.empty()) named_parts_.insert(entity.index());
    if (entity.type() == NodeType::Body) return;  // the rest is said of what it shows
    if (entity.type() == NodeType::Instance) ImposeLook(occurrence, notes.look);
    else ApplyLook(occurrence, notes.look);
    if (!notes.layer.empty()) SetLayer(occurrence, bodies_.Layers().NumberOf(notes.layer, notes.layer_number));
    for (const Ref<Attribute>& attribute : notes.attributes) occurrence.EditAttributes().push_back(attribute);
  }

  void AddBody(const Node& body) {
    ProductOccurrence& occurrence = *parts_[body.index()];
    occurrence.part = Make<PartDefinition>();
    occurrence.part->set_name(occurrence.name());
    std::vector<TransmittedItem> items = bodies_.ItemsOf(body);
    // Must run while the items still own their models, so before the loop below moves them out.
    data_.Keep(items);
    for (TransmittedItem& item : items) occurrence.part->items.push_back(std::move(item.item));
    AddConstruction(body, occurrence);
  }

  // An assembly has no part of its own until construction geometry calls for one.
  void AddConstruction(const Node& part, ProductOccurrence& occurrence) {
    const Ref<ItemSet> construction = options_.read_construction ? bodies_.ConstructionIn(part) : nullptr;
    if (!construction) return;
    if (!occurrence.part) occurrence.part = Make<PartDefinition>();
    occurrence.part->items.push_back(construction);
  }

  // Other programs may have changed what we wrote.
  bool HasBodiesOfItsOwn(const Node& assembly) const {
    // A body with a neighbour in its chain of instances is used more than once, and its items
    // can't be moved into one part. An assembly without instances passes too and becomes an empty
    // part.
    return std::ranges::all_of(file_.Chain(assembly.To("sub_instance"), "next_in_part"), [](const Node& instance) {
      return instance.To("part").type() == NodeType::Body && !instance.To("next_of_part") &&
             !instance.To("prev_of_part");
    });
  }

  // We write parts of several bodies as assemblies, where they are used.
  void AddBodiesIn(const Node& assembly) {
    ProductOccurrence& occurrence = *parts_[assembly.index()];
    occurrence.part = Make<PartDefinition>();
    occurrence.part->set_name(occurrence.name());
    for (const Node& instance : file_.Chain(assembly.To("sub_instance"), "next_in_part")) {
      const auto body = parts_.find(instance.To("part").index());
      if (body == parts_.end() || !body->second->part) continue;
      const Node transform = instance.To("transform");
      // A body without transform stays where it is and gets no coordinate system.
      const auto place = transform ? Make<CoordinateSystem>(MakeTransformation(MatrixOf(transform))) : nullptr;
      for (const Ref<RepresentationItem>& item : body->second->part->items)
        if (place) static_cast<void>(item->SetCoordinateSystem(place.get()));
      std::ranges::move(body->second->part->items, std::back_inserter(occurrence.part->items));
      // Moving leaves as many spent references behind, and this part must not seem to have items.
      body->second->part->items.clear();
      // Keeps AddRoot from showing the body a second time at the top.
      used_.insert(body->first);
    }
  }

  // Each instance gets an occurrence with its own name, look and location, while the part's
  // occurrence is shared as the prototype. An instance whose part isn't in parts_ is reported and
  // skipped, and the others are still added.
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

  // The file has the rotation row by row and the matrix is filled column by column: row 0, column
  // 1 goes from number 1 to m[4]. The shift lands in m[12] to m[14], so 0.5 metres at a scale of 2
  // become 1000.
  static Matrix4x4 MatrixOf(const Node& transform) {
    const Node rest = transform.To("precision");
    const auto number = [&](FieldName field, size_t i) {
      // The second node holds small amounts to add to the rotation and shift; what isn't finite
      // there adds nothing.
      const double more = rest.Number(field, i);
      return transform.Number(field, i) + (std::isfinite(more) ? more : 0);
    };
    double scale = transform.Number("scale");
    // Catches NaN along with zero and negative scales.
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
    // A lone assembly becomes the root itself. If only bodies are left, their items are pooled in
    // one part: two bodies with 1 and 3 items give a root with 4. Otherwise a new root takes the
    // tops as children.
    std::vector<ProductOccurrence*> tops;
    bool are_parts = true, is_named = false;
    for (const std::vector<Node>& entities : {file_.AllOf(NodeType::Assembly), bodies_.All()})
      for (const Node& part : entities)
        if (!used_.contains(part.index())) {
          tops.push_back(parts_[part.index()].get());
          are_parts &= part.type() == NodeType::Body;
          is_named |= named_parts_.contains(part.index());
        }
    Ref<ProductOccurrence> root;
    if (tops.size() == 1 && !are_parts) {
      root = tops[0];
    } else {
      root = Make<ProductOccurrence>();
      if (are_parts) root->part = Make<PartDefinition>();
      // A name is noted only along with a top, so tops[0] exists here.
      if (are_parts && is_named) root->set_name(tops[0]->name());
      for (ProductOccurrence* const top : tops) {
        if (!are_parts) root->AddChild(top);
        else
          for (Ref<RepresentationItem>& item : top->part->items) root->part->items.push_back(std::move(item));
      }
    }
    if (root->name().empty()) root->set_name(title);
    if (root->part) root->part->set_name(root->name());
    // Has to come after the last Describe, which takes layer numbers from the same table.
    for (const auto& [name, index] : bodies_.Layers().Release()) root->layers.push_back({name, index});
    model.roots.push_back(root);
  }

  const Transmission& file_;
  const LoadOptions& options_;
  TransmittedBodies bodies_;
  DataKeeper data_;
  std::unordered_map<uint32_t, Ref<ProductOccurrence>> parts_;  // assemblies too
  std::unordered_set<uint32_t> used_, named_parts_;             // the latter have a name that their bodies don't have
};

}  // namespace

// The phrase counts only within the first 64 characters, so a file that merely mentions it further
// on isn't taken for one of these.
bool IsParasolid(const Source& source) {
  return source.Head().starts_with("**ABCDEFGHIJKLMNOPQRSTUVWXYZ") ||
         source.Head().substr(0, 64).find(": TRANSMIT FILE") != std::string_view::npos;
}

// Lines such as "APPL=unigraphics;" before the text of the file; streams within others have none.
FileInformation DescribeParasolid(const Source& source) {
  const std::string_view head = source.Head();
  // Keys begin with a line break, so they match only at the start of a line. From
  // "APPL=unigraphics;" comes "unigraphics"; without a semicolon the value runs to the end of the
  // head. A missing key and "unknown" both give an empty string.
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
  // Reader holds references to the file and options and a view of the content, so these must
  // outlive it.
  Reader(file, source.Content(), options).Read(source.Title(), progress, model);
}

// Gives the bodies as a flat list in the unit of the caller, without looking at assemblies or the
// places of instances. A stream that has no bodies and lost none gives an empty list; ReadFailure
// is thrown if bodies were lost and nothing is left.
std::vector<TransmittedItem> ReadTransmittedBodies(std::string_view stream, double metre,
                                                   const ParasolidOptions& options, const IsWantedBody& is_wanted) {
  const OcctMessages messages;
  const Transmission file(stream);
  ReportEnd(file);
  TransmittedBodies bodies(file, metre);
  std::vector<TransmittedItem> items;
  const std::vector<Node> nodes = bodies.All();
  DataKeeper data(file, stream, metre, options);
  ProgressScope progress("Reading bodies", static_cast<int32_t>(nodes.size()));
  for (const Node& body : nodes) {
    std::vector<TransmittedItem> of_body = bodies.ItemsOf(body, is_wanted);
    // Before the move, as in Reader::AddBody, because the data is attached through the items.
    data.Keep(of_body);
    std::ranges::move(of_body, std::back_inserter(items));
    if (progress.Step()) throw ReadFailure{};
  }
  bodies.ReportLosses();
  data.ReportLosses();
  if (items.empty() && bodies.HasLost()) throw ReadFailure{};
  return items;
}

}  // namespace kvn::kernel
