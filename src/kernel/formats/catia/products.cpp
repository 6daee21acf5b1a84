/*
 * Builds the product structure of a document from its numbered objects. ReadProduct makes a
 * Reader, which first describes the root and then, unless the document is a part, gathers the
 * components. Those with a file become uses of that file, and what this assembly says of things
 * inside them becomes a list of changes. Those without a file become products of their own, queued
 * until their components have been read too. The changes are applied once the model is complete.
 * One set of used numbers runs through all of this, so that no object is taken twice.
 */
#include "kernel/formats/catia/products.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "base/files.h"
#include "base/lower_case.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/catia/catia.h"
#include "kernel/formats/catia/component_changes.h"
#include "kernel/formats/catia/documents.h"
#include "kernel/formats/catia/looks.h"
#include "kernel/formats/catia/objects.h"
#include "kernel/formats/catia/parameters.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/shared/product_structure.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel::catia {
namespace {

constexpr std::string_view kPart = "CATPrtCont";

// What designers write of a product, as they know it.
constexpr std::pair<std::string_view, const char*> kWritten[] = {
    {"_PartNumber", "Part Number"},    {"_Revision", "Revision"}, {"_Definition", "Definition"},
    {"_Nomenclature", "Nomenclature"}, {"_Source", "Source"},     {"_DescriptionRef", "Description"}};

// Objects have their texts in common.
std::string CopyOf(std::string_view text, LoadBudget& budget) {
  std::string copy = ToUtf8(text);
  TakeCopy(copy, budget);
  return copy;
}

// Nothing where the assembly leaves that to the component's own.
std::optional<bool> IsShown(const Object& component) {
  // The hidden bit counts only beside the first one: 9 is hidden, 1 is shown, and 8 says nothing.
  enum Values : uint8_t { IsSaid = 1, IsHidden = 8 };
  const uint8_t values = ByteAt(component.LookOf("VPGlobal"), 1);
  return values & IsSaid ? std::optional(!(values & IsHidden)) : std::nullopt;
}

// It ends with what of it goes before the component's own.
Look LookOf(const Object& component) {
  Look look;
  const std::string_view stored = component.LookOf("VPAsm");
  // The last byte is handed over separately. Without the check for emptiness, its position would
  // wrap around to a huge number.
  if (!stored.empty()) ReadLook(stored, look, ByteAt(stored, stored.size() - 1));
  return look;
}

// The axes, then the origin.
Matrix4x4 PlaceFrom(const std::vector<double>& n) {
  // Twelve finite numbers or nothing: an infinite one would spread to whatever is placed below
  // this component.
  const bool is_place = n.size() == 12 && std::ranges::all_of(n, [](double value) { return std::isfinite(value); });
  if (!is_place) throw Unreadable{"a place of unknown form"};
  return MatrixOf({n[0], n[1], n[2]}, {n[3], n[4], n[5]}, {n[6], n[7], n[8]}, {n[9], n[10], n[11]});
}

// Call Describe first: it throws when the product's own object is missing, and ReadComponents uses
// that object without a check. TakeChanges has something to give only after ReadComponents. Both
// hand over their results by moving them, so a Reader serves for one document and one pass.
class Reader {
 public:
  Reader(const File& file, const Source& source, std::string container)
      : source_(source),
        container_(std::move(container)),
        objects_(ReadObjects(container_)),
        documents_(ReadDocuments(file)) {}

  // Throws ReadFailure where the product itself can't be told.
  void Describe(const File& file, ProductOccurrence& root) {
    Catia5Information information;
    information.from_part = file.FindContainer(kPart) != nullptr;
    information.has_cgm = file.FindContainer("CGMGeom") != nullptr;
    // Not null here, since ReadProduct makes a Reader only after it has read this container.
    information.class_id = file.FindContainer(kProduct)->identifier;
    information.version = DescribeCatia(source_).version;
    if (!documents_.empty()) information.root_file = documents_.front().path;
    const Object* const product = Find(objects_, kItself);
    if (product) information.part_number = ToUtf8(product->TextOf("_PartNumber"));
    root.EditInformation().specific = std::make_shared<ModellerInformation>(std::move(information));
    // Thrown only now, so that the root keeps what the containers and the list of documents told.
    // For a part that matters, as ReadProduct goes on after this failure.
    if (!product) throw ReadFailure{};
    root.EditAttributes() = AttributesOf(*product);
    ImposeLook(root, LookOf(*product));
  }

  ProductStructure ReadComponents() {
    structure_.unit = 1;
    structure_.roots = UsesIn(*Find(objects_, kItself));
    // Counted by index, because UsesIn can lengthen the list through ProductWithoutFile. For the
    // same reason the entry is copied in the loop and not referred to.
    for (size_t i = 0; i < without_file_.size(); ++i) {  // more are found on the way
      const auto [number, object] = without_file_[i];
      // Held in a variable first: reading the uses may add products, and a reference into their
      // list taken before that could be left dangling.
      std::vector<Use> uses = UsesIn(*object);
      structure_.products[number].uses = std::move(uses);
    }
    // An assembly without components is fine when nothing was lost. It fails only if there were
    // some and not one could be read.
    if (structure_.roots.empty() && losses_.count() > 0) throw ReadFailure{};
    losses_.ReportAs("Components");
    ReportOtherShapes();
    return std::move(structure_);
  }
  std::vector<ComponentChange> TakeChanges() { return std::move(changes_); }

 private:
  using Use = ProductStructure::Use;

  std::vector<Ref<Attribute>> AttributesOf(const Object& product) {
    std::vector<Ref<Attribute>> attributes;
    for (const auto& [property, name] : kWritten)
      if (const std::string_view text = product.TextOf(property); !text.empty())
        attributes.push_back(Make<Attribute>(name, CopyOf(text, source_.budget())));
    // Parameters come after the written properties. They share the used numbers with the
    // components, so an object reached as a parameter can't become a component later.
    std::ranges::move(ParametersOf(product, objects_, used_), std::back_inserter(attributes));
    return attributes;
  }

  // Each component is tried by itself, so that one of unknown form counts as a loss and the others
  // stay. A number that was used before is refused here as a loss too, while AddChangesWithin
  // passes over it silently.
  std::vector<Use> UsesIn(const Object& assembly) {
    std::vector<Use> uses;
    for (const uint32_t number : assembly.ObjectsOf("_Component"))
      losses_.Try([&] {
        const Object* const component = Find(objects_, number);
        if (!component) throw Unreadable{"an object of unknown form"};
        if (!used_.insert(number).second) throw Unreadable{"a component that is there already"};
        uses.push_back(UseOf(*component));
      });
    return uses;
  }

  Use UseOf(const Object& component) {
    Use use;
    use.name = CopyOf(component.TextOf("_InstanceName"), source_.budget());
    if (use.name.empty()) use.name = CopyOf(component.name, source_.budget());
    use.place = OwnPlaceOf(component).value_or(Matrix4x4());
    use.look = LookOf(component);
    // It may be shown nevertheless, by an assembly that uses this one.
    if (IsShown(component) == false) changes_.push_back({component.number, component.number, 0, false});
    const Property* const state = component.Find("_ComponentActivationState");
    // Suppressed only if the property holds exactly one number and that is 0. A missing property
    // or a longer list leaves the component active.
    use.is_suppressed = state && state->numbers == std::vector<double>{0};
    if (const std::string_view text = component.TextOf("_DescriptionInst"); !text.empty())
      use.attributes.push_back(Make<Attribute>("Instance Description", CopyOf(text, source_.budget())));

    const Document* const document = DocumentOf(component);
    Catia5Information information;
    information.product_identifier = static_cast<int32_t>(component.number);
    information.part_number = CopyOf(component.name, source_.budget());
    if (document) {
      information.root_file = document->path;
      TakeCopy(document->path, source_.budget());
      // Remembered for ReportOtherShapes, which then doesn't warn of shape files that are
      // components themselves.
      components_.insert(document->number);
      information.root_modification_time = static_cast<int32_t>(component.time);
      information.class_id = document->identifier;
      information.from_part = Lower(document->path).ends_with(".catpart");
      // Only for components with a file: what this assembly lists below them concerns objects of
      // that file. Below a component without one, the same list is its real content and is read by
      // UsesIn.
      use.is_flexible = AddChangesWithin(component);
    }
    use.specific = std::make_shared<ModellerInformation>(std::move(information));
    use.product = document ? structure_.ProductIn(document->path) : ProductWithoutFile(component);
    return use;
  }

  // A component may show shapes that are no product: nobody has seen yet where it says so.
  void ReportOtherShapes() const {
    constexpr std::string_view kShapes[] = {".cgr",  ".model", ".igs", ".iges", ".stp",
                                            ".step", ".stl",   ".wrl", ".3dmap"};
    for (const Document& document : documents_) {
      const std::string path = Lower(document.path);
      const bool is_shape = std::ranges::any_of(kShapes, [&](std::string_view end) { return path.ends_with(end); });
      if (!is_shape || components_.contains(document.number)) continue;
      Report(Severity::Warning, "Shapes beside the components may be missing: " + document.path);
      // One warning is enough, so the first such document speaks for the others.
      return;
    }
  }

  // Only what was moved has one.
  std::optional<Matrix4x4> OwnPlaceOf(const Object& component) const {
    // The first shapes with a filled position decide. Missing objects and empty positions are
    // passed over, but a position with a wrong count of numbers throws, and the component is lost.
    for (const uint32_t number : component.ObjectsOf("_BagRepsList")) {
      const Object* const shapes = Find(objects_, number);
      const Property* const place = shapes ? shapes->Find("_Position") : nullptr;
      if (place && !place->numbers.empty()) return PlaceFrom(place->numbers);
    }
    return {};
  }

  // Null where it has no file. A standard part is no use of anything: its kind comes from its file.
  const Document* DocumentOf(const Object& component) const {
    // A component with a prototype names its file directly, one without by its catalog. Zero means
    // no file; a number that isn't in the list throws, so that the component isn't mistaken for
    // one without a file.
    const uint32_t number = component.prototype ? component.document : component.catalog;
    if (number == 0) return nullptr;
    const auto document = std::ranges::find(documents_, number, &Document::number);
    if (document == documents_.end()) throw Unreadable{"a component of a file that isn't named"};
    const std::string path = Lower(document->path);
    const bool is_of_catia = path.ends_with(".feat") || path.ends_with(".catfct");
    return is_of_catia ? nullptr : &*document;
  }

  // Uses of one prototype share a product. If three products exist and two components have
  // prototype 7 and no document, the first creates product 3 and queues it, and the second gets 3
  // back. In other cases the component stands for itself.
  size_t ProductWithoutFile(const Object& component) {
    const bool is_use = component.prototype && !component.document;
    const Object* const itself = is_use ? Find(objects_, component.prototype) : &component;
    if (!itself) throw Unreadable{"a use of an object of unknown form"};
    // The size is taken before the product is added, which makes it the index of the new one.
    const auto [known, is_new] = own_products_.try_emplace(itself->number, structure_.products.size());
    if (!is_new) return known->second;
    ProductStructure::Product& product = structure_.products.emplace_back();
    product.is_assembly = true;
    product.name = CopyOf(itself->name, source_.budget());
    product.attributes = AttributesOf(*itself);
    without_file_.emplace_back(known->second, itself);
    return known->second;
  }

  // True when something has been moved there.
  bool AddChangesWithin(const Object& component) {
    // Goes down through all levels below the component. Each change carries the number of the
    // object and that of the outermost component, whose file it concerns.
    bool has_moved = false;
    for (std::vector<const Object*> open{&component}; !open.empty();) {
      const Object& above = *open.back();
      open.pop_back();
      for (const uint32_t number : above.ObjectsOf("_Component")) {
        const Object* const below = Find(objects_, number);
        if (!below || !used_.insert(number).second) continue;
        losses_.Try([&] {
          const std::optional<Matrix4x4> place = OwnPlaceOf(*below);
          changes_.push_back({number, component.number, below->prototype, IsShown(*below), LookOf(*below), place});
          has_moved |= place.has_value();
          // A place that can't be read throws before this, so neither that change nor anything
          // below it is kept.
          open.push_back(below);
        });
      }
    }
    return has_moved;
  }

  const Source& source_;
  // Must stay before the objects, which are read from it: members are initialised in the order of
  // their declaration.
  const std::string container_;
  // Never changed after construction, because the queue of products without a file keeps pointers
  // into it.
  const std::vector<Object> objects_;
  const std::vector<Document> documents_;
  ProductStructure structure_;
  std::unordered_map<uint32_t, size_t> own_products_;           // by the numbers of their objects
  std::vector<std::pair<size_t, const Object*>> without_file_;  // of these, whose components are still to be read
  std::vector<ComponentChange> changes_;
  std::unordered_set<uint32_t> components_;  // documents that are
  std::unordered_set<uint32_t> used_;        // each component and parameter is in one place
  Losses losses_;
};

}  // namespace

bool ReadProduct(const File& file, const Source& source, const LoadOptions& options, ModelFile& model,
                 ProductOccurrence& root) {
  auto container = file.ReadContainer(kProduct);
  if (!container) return false;
  const bool is_part = file.FindContainer(kPart) != nullptr;
  try {
    Reader reader(file, source, std::move(*container));
    reader.Describe(file, root);
    if (is_part) return false;
    FillOccurrence(reader.ReadComponents(), source, options, model, root);
    // Changes reach into components that come from other files, so they wait for the whole model.
    // The reader is gone by then, hence they are moved into the function. The root is held by
    // reference and has to live until the call.
    model.when_complete = [&root, changes = reader.TakeChanges()] { ApplyChanges(changes, root); };
  } catch (const ReadFailure&) {
    // A part still has its shape without these texts, so the failure becomes a warning. For an
    // assembly nothing would be left, and the caller gets it.
    if (!is_part) throw;
    Report(Severity::Warning, "What designers wrote of the part can't be read");
  }
  return !is_part;
}

}  // namespace kvn::kernel::catia
