// There are two ways to say what stands where. Viewers and CAD systems write instances: each refers to a structure,
// which lists the instances within it. PLM systems write a tree of occurrences, each with the revision that it shows.
#include <Standard_Failure.hxx>
#include <deque>
#include <unordered_set>

#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/plmxml/plmxml.h"
#include "kernel/formats/shared/neighbours.h"
#include "kernel/formats/shared/product_structure.h"
#include "kernel/formats/shared/xml.h"
#include "kernel/formats/shared/xml_tree.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/occt/out_of_memory.h"

namespace kvn::kernel {
namespace {

using Product = ProductStructure::Product;
using Use = ProductStructure::Use;

constexpr double kMetre = 1000;  // in the unit of the model: lengths in the file are metres, those of parts never are

std::string TextOf(pugi::xml_node element, const char* attribute) { return element.attribute(attribute).value(); }

// Occurrences and instances may be of many kinds, such as "ProductInstance".
bool IsInstance(pugi::xml_node element) { return std::string_view(element.name()).ends_with("Instance"); }
bool IsOccurrence(pugi::xml_node element) {
  const std::string_view name = element.name();
  return name.ends_with("Occurrence") && name != "AbsoluteOccurrence";
}

// Turns the elements into products and their uses. The roots come first and put their products
// into open_; Read works through that queue, and filling in the uses of one product may add others
// behind it. So deep assemblies need no deep recursion. The tree, the source and the options are
// only referred to and must outlive the reader.
class Reader {
 public:
  Reader(const XmlTree& xml, const Source& source, const LoadOptions& options)
      : xml_(xml), source_(source), options_(options) {}

  ProductStructure Read() {
    FindRoots();
    for (size_t i = 0; i < open_.size(); ++i) {  // grows meanwhile
      const Open open = open_[i];
      if (open.is_occurrence) AddOccurrences(open.element, open.place, open.product);
      else AddInstances(open.element, open.product);
    }
    // Troubles are counted on the way and told once each, since a large assembly may have
    // thousands of the same kind.
    if (lost_places_ > 0)
      Report(Severity::Warning, "Transformations that can't be read: " + std::to_string(lost_places_));
    if (missing_ > 0) Report(Severity::Warning, "References to what isn't in the file: " + std::to_string(missing_));
    if (inner_shapes_ > 0)
      Report(Severity::Warning, "Shapes within the file, which aren't read: " + std::to_string(inner_shapes_));
    // Moves the result out, so a reader can be used only once.
    return std::move(structure_);
  }

 private:
  // A product whose components wait to be read.
  struct Open {
    pugi::xml_node element;
    // A number, as products are added while this one waits.
    size_t product;
    bool is_occurrence = false;
    Matrix4x4 place = {};  // of an occurrence in the whole
  };

  // "#id5", "id5"; or "axle.plmxml#id5", which is null.
  pugi::xml_node Find(std::string_view reference) const {
    return xml_.Find(reference.substr(reference.starts_with('#')));
  }
  pugi::xml_node Target(pugi::xml_node element, const char* attribute) const {
    return Find(element.attribute(attribute).value());
  }
  template <class F>
  void ForEachTarget(pugi::xml_node element, const char* attribute, F&& f) {
    // One reference that leads nowhere is counted and passed over, so that the rest of the list is
    // still read.
    for (const std::string_view reference : WordsIn(element.attribute(attribute).value()))
      if (const pugi::xml_node target = Find(reference)) f(target);
      else ++missing_;
  }

  // --- the top

  void FindRoots() {
    // Goes from the surest sign of a root to the weakest, and on to the next only while there is
    // none: graphs, the first view, instances that nothing lists, and at last parts with files.
    // The set holds views into the text of the tree.
    std::unordered_set<std::string_view> used;
    std::vector<pugi::xml_node> instances, views;
    size_t occurrences = 0;
    for (const pugi::xml_node element : xml_.elements()) {
      if (IsInstance(element)) instances.push_back(element);
      // Counts only those that say a place or visibility of their own. The number matters when the
      // roots come from a graph.
      if (IsOccurrence(element)) occurrences += element.child("Transform") || element.attribute("visible");
      if (std::string_view(element.name()).ends_with("View") && element.attribute("rootRefs")) views.push_back(element);
      // What an occurrence refers to doesn't count as used, so such an instance may still be a
      // root. The mark is cut off to make "#id5" match the id "id5".
      for (std::string_view reference : WordsIn(element.attribute("instanceRefs").value()))
        if (!IsOccurrence(element)) used.insert(reference.substr(reference.starts_with('#')));
    }
    for (const pugi::xml_node graph : Graphs())
      for (const char* const attribute : {"rootRefs", "rootInstanceRef"})
        ForEachTarget(graph, attribute, [&](pugi::xml_node root) { AddRoot(root); });
    if (!structure_.roots.empty() && occurrences > 0)
      Report(Severity::Warning,
             "Single occurrences that other views of the product show differently, which aren't read: " +
                 std::to_string(occurrences));
    if (structure_.roots.empty() && !views.empty()) {
      if (views.size() > 1) Report(Severity::Warning, "Only the first of several views of the product is read");
      ForEachTarget(views[0], "rootRefs", [&](pugi::xml_node root) { AddRoot(root); });
    }
    if (structure_.roots.empty())
      for (const pugi::xml_node instance : instances)
        if (!used.contains(instance.attribute("id").value())) AddRoot(instance);
    if (structure_.roots.empty()) AddLonely();
  }

  std::vector<pugi::xml_node> Graphs() const {
    std::vector<pugi::xml_node> graphs;
    const pugi::xml_node root = xml_.root();
    for (const pugi::xml_node child : root.children("InstanceGraph")) graphs.push_back(child);
    for (const pugi::xml_node definition : root.children("ProductDef"))
      for (const pugi::xml_node child : definition.children("InstanceGraph")) graphs.push_back(child);
    return graphs;
  }

  void AddRoot(pugi::xml_node element) {
    // Places of occurrences are said from the top, so a root has nothing above it. One that was
    // met before isn't added again.
    if (IsOccurrence(element)) return AddOccurrence(element, {}, structure_.roots);
    Use use;
    if (IsInstance(element)) use = UseOf(element);
    else use.product = ProductOf(element);
    structure_.roots.push_back(std::move(use));
  }

  // Parts that stand in no assembly.
  void AddLonely() {
    // Looks at the first Representation only. Where there is none, the null node gives a null
    // attribute, which is false.
    for (const pugi::xml_node element : xml_.elements())
      if (element.child("Representation").attribute("location")) AddRoot(element);
  }

  // --- instances and their structures

  void AddInstances(pugi::xml_node element, size_t product) {
    // UseOf may add products, so the uses are gathered apart and stored at the end.
    std::vector<Use> uses;
    ForEachTarget(element, "instanceRefs", [&](pugi::xml_node instance) { uses.push_back(UseOf(instance)); });
    structure_.products[product].uses = std::move(uses);
  }

  Use UseOf(pugi::xml_node instance) {
    Use use;
    use.name = TextOf(instance, "name");
    // Without a place that can be read, the instance stands at the origin of what holds it.
    use.place = PlaceOf(instance).value_or(Matrix4x4());
    use.attributes = AttributesOf(instance);
    const char* const attribute = instance.attribute("partRef") ? "partRef" : "instancedRef";
    const std::string_view reference = instance.attribute(attribute).value();
    // "#id5" gives the element with that id. "axle.plmxml#id5" isn't found, and its mark at 11
    // makes it a product in the file "axle.plmxml", whatever the id. "#id9" without such an
    // element has its mark at 0: the instance itself then serves as the product, and the reference
    // counts as missing. An instance without a reference also serves as its own product, but isn't
    // counted.
    if (const pugi::xml_node part = Find(reference)) use.product = ProductOf(part);
    else if (const size_t hash = reference.find('#'); !reference.empty() && hash > 0 && hash != reference.npos)
      use.product = structure_.ProductIn(PlainPath(reference.substr(0, hash)));
    else use.product = ProductOf(instance), missing_ += !reference.empty();
    return use;
  }

  size_t ProductOf(pugi::xml_node element) {
    // An element becomes one product, however many instances show it. This also ends circles,
    // since a structure that contains itself is queued only once. The number is taken before the
    // product is there, so Described mustn't add products itself.
    const auto [known, is_new] = products_.try_emplace(element.internal_object(), structure_.products.size());
    if (!is_new) return known->second;
    structure_.products.push_back(Described(element));
    open_.push_back({element, known->second});
    return known->second;
  }

  // --- occurrences

  // Each stands in one place, which is said from the top.
  void AddOccurrence(pugi::xml_node element, const Matrix4x4& above, std::vector<Use>& uses) {
    // Without this, occurrences that refer to each other in a circle would fill the queue without
    // end.
    if (!seen_.insert(element.internal_object()).second) return;
    const Matrix4x4 place = PlaceOf(element).value_or(above);
    Use use;
    use.name = TextOf(element, "name");
    // Uses are placed relative to the product above: with that at x = 100 and this at x = 130, 30
    // remains. Equal places give an exact identity, with no rounding from the inverse.
    use.place = place == above ? Matrix4x4() : place * above.Inverse();
    use.attributes = AttributesOf(element);
    use.look.hidden = std::string_view(element.attribute("visible").value()) == "false";
    const pugi::xml_node shown = Target(element, element.attribute("partRef") ? "partRef" : "instancedRef");
    // An occurrence with nothing below it can share the product of its part. One with others below
    // gets a product of its own, even for the same part, since those may stand or look different
    // each time.
    if (!element.attribute("occurrenceRefs") && shown) {
      use.product = ProductOf(shown);
    } else {
      use.product = structure_.products.size();
      structure_.products.push_back(Described(shown ? shown : element));
      // The place goes along because the ones below say theirs from the top too.
      open_.push_back({element, use.product, true, place});
    }
    uses.push_back(std::move(use));
  }

  void AddOccurrences(pugi::xml_node element, const Matrix4x4& place, size_t product) {
    std::vector<Use> uses;
    ForEachTarget(element, "occurrenceRefs", [&](pugi::xml_node below) { AddOccurrence(below, place, uses); });
    structure_.products[product].uses = std::move(uses);
  }

  // --- what is said of a structure, a revision, an instance

  Product Described(pugi::xml_node element) {
    // Structures refer to their revision, and this to what it revises.
    std::vector<pugi::xml_node> tellers{element};
    // Each step starts from the last one found, so without a revision the element's own masterRef
    // is tried. The order runs from the nearest to the farthest.
    for (const char* const reference : {"revisionRef", "masterRef"})
      if (const pugi::xml_node teller = Target(tellers.back(), reference)) tellers.push_back(teller);
    Product product;
    for (const pugi::xml_node teller : tellers)
      if (product.name.empty()) product.name = TextOf(teller, "name");
    // The nearest that has a text wins: a productId of the master is taken only if neither the
    // structure nor the revision gives one. The break leaves just the search for this one name.
    for (const char* const known : {"productId", "catalogueId", "revision", "subType"})
      for (const pugi::xml_node teller : tellers)
        if (const std::string text = TextOf(teller, known); !text.empty()) {
          product.attributes.push_back(Make<Attribute>(std::string(known), text));
          break;
        }
    if (const char* const text = element.child_value("Description"); *text)
      product.attributes.push_back(Make<Attribute>(std::string("Description"), std::string(text)));
    for (auto& attribute : AttributesOf(element)) product.attributes.push_back(std::move(attribute));
    // The files of the nearest come first, which matters to AddFile.
    for (const pugi::xml_node teller : tellers) AddFiles(teller, product);
    return product;
  }

  static std::vector<Ref<Attribute>> AttributesOf(pugi::xml_node element) {
    std::vector<Ref<Attribute>> attributes;
    // A value counts only if it isn't empty and has a title.
    for (const pugi::xml_node data : element.children("UserData"))
      for (const pugi::xml_node value : data.children("UserValue"))
        if (std::string text = TextOf(value, "value"); !text.empty() && value.attribute("title"))
          attributes.push_back(Make<Attribute>(TextOf(value, "title"), std::move(text)));
    return attributes;
  }

  // Nothing where it says none, or one that can't be.
  std::optional<Matrix4x4> PlaceOf(pugi::xml_node element) {
    pugi::xml_node transform = element.child("Transform");
    if (!transform) transform = Target(element, "transformRef");
    // Having no transformation is no loss, so this doesn't count; a reference that leads nowhere
    // is treated the same.
    if (!transform) return {};
    const std::vector<double> numbers = NumbersIn<double>(transform.child_value());
    Matrix4x4 place;
    if (numbers.size() == 16 && numbers[15] != 0) {
      // The last number divides all: with 2 there, a shift of 3 becomes 1.5 metres, and then 1500.
      // Only the shift is a length, so the axes keep their size.
      std::ranges::transform(numbers, place.m.begin(), [&](double number) { return number / numbers[15]; });
      for (const int i : {3, 7, 11}) place.m[i] = 0;
      for (const int i : {12, 13, 14}) place.m[i] *= kMetre;
      // A determinant of 0 has no inverse, which AddOccurrence needs.
      if (std::ranges::all_of(place.m, [](double number) { return std::isfinite(number); }) && place.Determinant() != 0)
        return place;
    }
    ++lost_places_;
    return {};
  }

  // --- files

  static std::string PlainPath(std::string_view location) {
    // The longest stands first, since "file:" begins the others too and would leave their slashes
    // in the path.
    for (const std::string_view scheme : {"file:///", "file://", "file:"})
      if (location.starts_with(scheme)) {
        location.remove_prefix(scheme.size());
        break;
      }
    return WithoutEscapes(location);
  }

  void AddFile(pugi::xml_node representation, const char* attribute, Product& product) {
    const std::string file = PlainPath(representation.attribute(attribute).value());
    if (file.empty()) return;
    // A product has one place for all its files, which is that of the first.
    if (product.files.empty()) product.place_of_file = PlaceOf(representation).value_or(Matrix4x4());
    product.files.push_back(file);
  }

  // What a modeller wrote as text, or points.
  void AddInnerShapes(pugi::xml_node representation, Product& product) {
    // Adds one for a tree of features, which isn't read.
    inner_shapes_ += !!representation.child("FeatureTree");
    if (const pugi::xml_node text = representation.child("XTRep").child("XTData"))
      AddInnerFile(text.child_value(), product);
    const pugi::xml_node cloud = representation.child("PointCloud");
    if (!cloud) return;
    auto points = Make<PointSet>();
    // Points that don't have exactly three numbers are left out. A coordinate of 0.05 metres
    // becomes 50.
    for (const pugi::xml_node point : cloud.children("P"))
      if (const std::vector<double> p = NumbersIn<double>(point.child_value()); p.size() == 3)
        points->points.push_back(Vec3{p[0], p[1], p[2]} * kMetre);
    // Several clouds go into the same part.
    if (!product.part) product.part = Make<PartDefinition>();
    product.part->items.push_back(points);
  }

  // The handlers cover the whole function. The content is handed over only after it is read, so a
  // failure leaves the product as it was and counts as one shape that isn't read.
  void AddInnerFile(std::string_view text, Product& product) try {
    const Source inner = source_.Piece(product.name + ".x_t", std::string(Trimmed(text)));
    const Format* const format = FindFormat(inner);
    // A product takes one content, so a second text is only counted. This format is ruled out, as
    // a file could otherwise nest readers within readers.
    if (product.content || !format || !format->read || format->read == ReadPlmXml) throw ReadFailure{};
    auto content = Make<ModelFile>();
    format->read(inner, options_, *content);
    product.content = content;
  } catch (const ReadFailure&) {
    ++inner_shapes_;
  } catch (const Unreadable&) {
    ++inner_shapes_;
  } catch (const Standard_Failure& failure) {
    // A lack of memory isn't the fault of this one shape, so it mustn't just be counted with the
    // others.
    ThrowIfOutOfMemory(failure);
    ++inner_shapes_;
  }

  void AddFiles(pugi::xml_node element, Product& product) {
    const auto add = [&](pugi::xml_node representation) {
      AddFile(representation, "location", product);
      AddInnerShapes(representation, product);
      // The pieces of a compound are asked for files only, not for shapes within them.
      for (const pugi::xml_node piece : representation.children("CompoundRep")) AddFile(piece, "location", product);
    };
    for (const pugi::xml_node representation : element.children("Representation")) add(representation);
    ForEachTarget(element, "representationRefs", add);
    // The files are two steps away: this refers to a data set, and that to its members.
    for (const pugi::xml_node use : element.children("AssociatedDataSet"))
      ForEachTarget(Target(use, "dataSetRef"), "memberRefs", [&](pugi::xml_node file) {
        if (IsModel(TextOf(file, "locationRef"))) AddFile(file, "locationRef", product);
      });
  }

  // Documents and pictures hang there as well.
  static bool IsModel(const std::string& file) {
    // The source is empty and serves only to get the extension from the name.
    const std::string extension = Source::Memory(file, {}).extension();
    // A PDF file can carry a model, but here it is taken for a document.
    return std::ranges::any_of(
        Formats(), [&](const Format& format) { return format.code != format::Pdf && format.HasExtension(extension); });
  }

  const XmlTree& xml_;
  const Source& source_;
  const LoadOptions& options_;
  ProductStructure structure_;
  // Entries stay after they are read, because Read goes through them by index.
  std::deque<Open> open_;
  std::unordered_map<const void*, size_t> products_;  // by element
  // Occurrences that have their place already.
  std::unordered_set<const void*> seen_;
  size_t lost_places_ = 0, missing_ = 0, inner_shapes_ = 0;
};

}  // namespace

bool IsPlmXml(const Source& source) {
  const std::string_view head = source.Head();
  // The second form is for a name with a prefix, such as "<p:PLMXML ".
  return head.find("<PLMXML") != head.npos || head.find(":PLMXML ") != head.npos;
}

// Does without the tree, as all it tells stands in the first element. A time without a date is
// dropped, while a date may stand alone.
FileInformation DescribePlmXml(const Source& source) {
  XmlReader xml(source.Content());
  if (!xml.Next()) return {};
  const std::string date = xml.Text("date"), time = xml.Text("time");
  return {.program = xml.Text("author"),
          .version = xml.Text("schemaVersion"),
          .time = date.empty() || time.empty() ? date : date + 'T' + time};
}

void ReadPlmXml(const Source& source, const LoadOptions& options, ModelFile& model) {
  // The attribute named here is the one that references are looked up by.
  const XmlTree xml(source.Content(), "id");
  if (std::string_view(xml.root().name()) != "PLMXML") throw ReadFailure{};
  // PlaceOf and AddInnerShapes have turned metres into the unit of the model already, so no scale
  // is left to apply.
  model.unit = 1, model.unit_from_cad = true;
  FillModel(Reader(xml, source, options).Read(), source, options, model);
}

}  // namespace kvn::kernel
