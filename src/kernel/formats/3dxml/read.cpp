/*
 * Turns a 3DXML file, packed or plain, into a product structure with parts and fills the model
 * from it. The documents are read first and gathered into tables by file and id, so the order of
 * definitions doesn't matter. Then the products are walked from the root, and shapes that lie in
 * files of their own are read as the walk comes to them. The products, open_ and bodies_of_ are
 * parallel lists that grow together during this walk. Bodies become parts at the end, once all of
 * them are known.
 */
#include "base/files.h"
#include "base/lower_case.h"
#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/3dxml/3dxml.h"
#include "kernel/formats/3dxml/shapes.h"
#include "kernel/formats/shared/archive.h"
#include "kernel/formats/shared/origin.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/shared/product_structure.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using Product = ProductStructure::Product;
using Use = ProductStructure::Use;

// A byte order mark and blanks may come before the first tag; just the first 256 bytes after the
// mark are looked at.
bool IsXml(std::string_view text) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  return Trimmed(text.substr(0, 256)).starts_with('<');
}

// Three axes and an origin; nothing for anything else.
std::optional<Matrix4x4> PlaceOf(std::string_view text) {
  const std::vector<double> numbers = Numbers3dxml(text);
  if (numbers.size() != 12) return {};
  Matrix4x4 place;
  // Rows of three go into rows of four: number 5 lands in m[6], and the origin, numbers 9 to 11,
  // in m[12] to m[14].
  for (size_t i = 0; i < 12; ++i) place.m[i / 3 * 4 + i % 3] = numbers[i];
  const double volume = place.Determinant();
  // A matrix whose volume is zero, infinite or not a number counts as unreadable.
  return std::isfinite(volume) && volume != 0 ? std::optional(place) : std::nullopt;
}

// Good for one file, as Read moves its result out. The neighbours must outlive it, since it keeps
// a reference to them.
class Reader {
 public:
  Reader(const Neighbours& neighbours, std::string main, bool is_package)
      : neighbours_(neighbours),
        main_(std::move(main)),
        is_package_(is_package),
        materials_(scene_, neighbours),
        shapes_(materials_) {}

  ProductStructure Read(std::string_view text) {
    ReadDocument(main_, text);
    for (size_t i = 0; i < waiting_.size(); ++i) {  // grows meanwhile
      // A copy, since Await may grow waiting_ and move its strings while ReadDocument still uses
      // this one.
      const std::string file = waiting_[i];
      if (const std::optional<std::string> document = neighbours_(file)) ReadDocument(file, *document);
    }
    structure_.roots.emplace_back().product = ProductOf(Target3dxmlOf(root_, main_));
    // AddUses appends the products it meets, so this goes on until nothing new turns up. ProductOf
    // knows each target by its key, so one that is used twice is opened once.
    for (size_t i = 0; i < open_.size(); ++i) AddUses(i);
    // The index of a body serves as the index of its part, so no body may be added after this.
    const std::vector<Ref<PartDefinition>> parts = PartsOf(scene_);
    for (size_t i = 0; i < open_.size(); ++i) {
      if (bodies_of_[i] >= parts.size() || parts[bodies_of_[i]]->items.empty()) continue;
      Product& product = structure_.products[i];
      product.part = parts[bodies_of_[i]];
      // Products with the same body share its part, which keeps the name of the first that has
      // one.
      if (product.part->name().empty()) product.part->set_name(product.name);
    }
    ReportLosses();
    return std::move(structure_);
  }

  // Comes after Read and FillModel: the cameras are gathered by the one, and hang on the first
  // root that the other makes.
  void AddView(ModelFile& model) const {
    if (!model.roots.empty()) AddCameras(scene_, *model.roots[0]);
  }

 private:
  struct Reference {
    std::string name;
    std::vector<Ref<Attribute>> attributes;
  };
  // Of a reference or a shape, within a reference.
  struct Instance {
    std::string id, name;
    Target3dxml target;
    Matrix4x4 place;
  };

  // --- documents

  void ReadDocument(const std::string& file, std::string_view text) {
    // The key comes from the attributes of the current element, so it is made before a branch
    // moves the reader on. Root and view count in the main document only; those of other documents
    // are passed over.
    for (XmlReader xml(text); xml.Next();) {
      const auto key = [&] { return Target3dxmlOf(xml.Text("id"), file).Key(); };
      if (xml.IsStart("ProductStructure") && file == main_) root_ = xml.Text("root");
      else if (xml.IsStart("Reference3D")) ReadReference(xml, references_[key()]);
      else if (xml.IsStart("Instance3D")) ReadInstance(xml, file, instances_);
      else if (xml.IsStart("InstanceRep")) ReadInstance(xml, file, shown_);
      else if (xml.IsStart("ReferenceRep")) AddShapeFile(xml, file, key());
      else if (xml.IsStart("RepFormat")) AddShapeFile(xml, file, Target3dxmlOf(xml.Text("owner"), file).Key());
      else if (xml.IsStart("Representation")) ReadInnerShape(xml, file, key());
      else if (xml.IsStart("DefaultView") && file == main_) ReadView(xml, file);
    }
  }

  static void ReadReference(XmlReader& xml, Reference& reference) {
    reference.name = xml.Text("name");
    while (xml.Next() && !xml.IsEnd("Reference3D"))
      if (const std::string title(xml.name()), text = xml.Content(); !text.empty())
        reference.attributes.push_back(Make<Attribute>(title, text));
  }

  // The instance is filed under the key of the reference that it stands in, by which AddUses finds
  // it later.
  void ReadInstance(XmlReader& xml, const std::string& file,
                    std::unordered_map<std::string, std::vector<Instance>>& instances) {
    const std::string end(xml.name());
    Instance instance{Target3dxmlOf(xml.Text("id"), file).Key(), xml.Text("name"), {}, {}};
    std::string father;
    while (xml.Next() && !xml.IsEnd(end)) {
      if (xml.IsStart("IsAggregatedBy")) father = Target3dxmlOf(xml.Content(), file).Key();
      if (xml.IsStart("IsInstanceOf")) {
        instance.target = Target3dxmlOf(xml.Content(), file);
        Await(instance.target.file);
      }
      if (xml.IsStart("RelativeMatrix")) {
        const std::optional<Matrix4x4> place = PlaceOf(xml.RawContent());
        // An unreadable place leaves the component at the default matrix and is counted for the
        // report.
        instance.place = place.value_or(Matrix4x4());
        lost_places_ += !place;
      }
    }
    instances[father].push_back(std::move(instance));
  }

  // Another document of the same package; what isn't one is loaded as a component.
  void Await(const std::string& file) {
    // The insert comes last, so that only files that qualify are marked, and each is queued once.
    if (is_package_ && file != main_ && Lower(file).ends_with(".3dxml") && known_.insert(file).second)
      waiting_.push_back(file);
  }

  void AddShapeFile(const XmlReader& xml, const std::string& file, std::string key) {
    if (const std::string target = xml.Text("associatedFile"); !target.empty())
      shape_files_.insert_or_assign(std::move(key), Target3dxmlOf(target, file));
  }

  // Such a shape is read as the reader passes it, whether or not a product shows it; InnerBody
  // finds it by the key.
  void ReadInnerShape(XmlReader& xml, const std::string& file, const std::string& key) {
    while (xml.Next() && !xml.IsEnd("Representation"))
      if (xml.IsStart("AssociatedXML")) inner_shapes_[key] = AddBody(shapes_.Read(xml, file));
  }

  uint32_t AddBody(SceneBody body) {
    scene_.bodies.push_back(std::move(body));
    return static_cast<uint32_t>(scene_.bodies.size()) - 1;
  }

  // --- how the file wants to be shown

  void ReadView(XmlReader& xml, const std::string& file) {
    auto camera = Make<Camera>();
    while (xml.Next() && !xml.IsEnd("DefaultView")) {
      if (xml.IsStart("Viewpoint") && ReadCamera(xml, *camera)) scene_.cameras.push_back(camera);
      if (xml.IsStart("DefaultViewProperty")) ReadLook(xml, file);
    }
  }

  static bool ReadCamera(XmlReader& xml, Camera& camera) {
    const double distance = xml.Number("targetDistance").value_or(1);
    camera.is_orthographic = xml.Raw("type").starts_with("Parallel");
    // Half the height for a parallel view: 200 gives 100. A missing number gives 0, which the
    // check at the end refuses.
    camera.x_fov = camera.y_fov = camera.is_orthographic ? xml.Number("visualizedHeight").value_or(0) / 2
                                                         : xml.Number("visualizedAngle").value_or(0);
    std::optional<Vec3> position, sight;
    while (xml.Next() && !xml.IsEnd("Viewpoint")) {
      const std::vector<double> numbers = Numbers3dxml(xml.RawContent());
      if (numbers.size() != 3) continue;
      const Vec3 value{numbers[0], numbers[1], numbers[2]};
      if (xml.IsStart("Position")) position = value;
      if (xml.IsStart("Sight")) sight = value;
      if (xml.IsStart("Up")) camera.up = value;
    }
    if (!position || !sight || !(camera.x_fov > 0)) return false;
    // Sight is a direction: from (0, 0, 100) along (0, 0, -1) with a distance of 100, the camera
    // looks at the origin.
    camera.location = *position, camera.look_at = *position + *sight * distance;
    return true;
  }

  void ReadLook(XmlReader& xml, const std::string& file) {
    std::string subject;  // the last of those that lead to it
    while (xml.Next() && !xml.IsEnd("DefaultViewProperty")) {
      // With the ids 3 and 7 in turn, the look goes to instance 7, in each use of the product
      // around it.
      if (xml.IsStart("id")) subject = Target3dxmlOf(xml.Content(), file).Key();
      if (xml.IsStart("GeneralAttributes")) {
        const std::string_view visible = xml.Raw("visible");
        // Other values, and a missing attribute too, leave it visible.
        looks_[subject].hidden = visible == "0" || visible == "false";
      } else if (xml.IsStart("Color")) {
        const auto part = [&](const char* name) { return static_cast<float>(xml.Number(name).value_or(0)); };
        looks_[subject].color = Color{part("red"), part("green"), part("blue")};
        looks_[subject].alpha = static_cast<float>(xml.Number("alpha").value_or(1));
      } else if (xml.IsStart("RelativePosition")) {
        // That of the whole only tells which way is up. The viewpoint doesn't count it in.
        moved_ += subject != Target3dxmlOf(root_, file).Key();
      }
    }
  }

  // --- products

  size_t ProductOf(const Target3dxml& target) {
    const std::string key = target.Key();
    const auto [known, is_new] = products_.try_emplace(key, structure_.products.size());
    if (!is_new) return known->second;
    Product& product = structure_.products.emplace_back();
    open_.push_back(key), bodies_of_.push_back(kNoIndex);
    // A target that none of the read documents defines is loaded from its file as a component. One
    // that is missing in the main document stays an empty product.
    if (const auto reference = references_.find(key); reference != references_.end())
      product.name = reference->second.name, product.attributes = reference->second.attributes;
    else if (target.file != main_) product.files = {target.file}, product.name = SplitPath(target.file).name;
    return known->second;
  }

  void AddUses(size_t product) {
    // The key is copied and the uses are gathered apart, because ProductOf and UseOf append to
    // open_ and the products and may move what these hold.
    const std::string key = open_[product];
    std::vector<Use> uses;
    for (const Instance& instance : instances_[key]) {
      Use use;
      use.product = ProductOf(instance.target);
      use.name = instance.name, use.place = instance.place;
      if (const auto look = looks_.find(instance.id); look != looks_.end()) use.look = look->second;
      uses.push_back(std::move(use));
    }
    const std::vector<Instance>& shown = shown_[key];
    // A product has room for one body. A single shape goes on the product itself; of three shapes,
    // each gets a product of its own below it.
    if (shown.size() == 1) Show(shown[0], product);
    else
      for (const Instance& shape : shown) uses.push_back(UseOf(shape));
    structure_.products[product].uses = std::move(uses);
  }

  // One of several shapes of a product.
  Use UseOf(const Instance& shape) {
    Use use;
    // The prefix keeps a shape apart from a reference with the same key. A shape that is used
    // again gets the same product, named after its first instance.
    const auto [known, is_new] = products_.try_emplace("shape " + shape.target.Key(), structure_.products.size());
    use.product = known->second;
    if (!is_new) return use;
    structure_.products.emplace_back().name = shape.name;
    open_.emplace_back(), bodies_of_.push_back(kNoIndex);
    Show(shape, use.product);
    return use;
  }

  // Finds the body through the file or inner element that the shape leads to, and reads it at
  // first use. Failures are kept too, so an unreadable file is counted once, however many products
  // show it.
  void Show(const Instance& shape, size_t product) {
    const auto file = shape_files_.find(shape.target.Key());
    if (file == shape_files_.end()) return;
    const Target3dxml& target = file->second;
    const auto [body, is_new] = bodies_.try_emplace(target.Key(), kNoIndex);
    if (is_new) body->second = target.id.empty() ? BodyIn(target.file) : InnerBody(target);
    bodies_of_[product] = body->second;
    if (body->second == kNoIndex && IsOtherFormat(target.file)) structure_.products[product].files = {target.file};
  }

  uint32_t InnerBody(const Target3dxml& target) const {
    const auto body = inner_shapes_.find(target.Key());
    return body == inner_shapes_.end() ? kNoIndex : body->second;
  }

  static bool IsOtherFormat(const std::string& file) {
    const std::string extension = Lower(SplitPath(file).extension);
    return !extension.empty() && extension != ".3drep" && extension != ".3dxml";
  }

  uint32_t BodyIn(const std::string& file) {
    if (IsOtherFormat(file)) return kNoIndex;
    const std::optional<std::string> text = neighbours_(file);
    if (!text || !IsXml(*text)) {
      ++(text ? binary_ : missing_);
      return kNoIndex;
    }
    for (XmlReader xml(*text); xml.Next();)
      if (xml.IsStart("Root")) return AddBody(shapes_.Read(xml, file));
    return kNoIndex;
  }

  // Called after the walk, when the counts are final. Unreadable shapes only give a warning as
  // long as some product has a body; if none has, reading fails. Missing files count towards that
  // as well.
  void ReportLosses() const {
    const auto report = [](size_t count, const char* what) {
      if (count > 0) Report(Severity::Warning, what + std::to_string(count));
    };
    report(binary_, "Shapes in a binary form that can't be read: ");
    report(lost_places_, "Places of components that can't be read: ");
    report(shapes_.lost_triangles(), "Triangles that name points which aren't there: ");
    report(moved_, "Components that the file shows elsewhere at first: ");
    // Nothing would be shown.
    if (binary_ + missing_ > 0 && std::ranges::all_of(bodies_of_, [](uint32_t body) { return body == kNoIndex; }))
      throw ReadFailure{};
  }

  const Neighbours& neighbours_;
  const std::string main_;
  const bool is_package_;
  // The order of these three matters: materials_ keeps a reference to scene_, and shapes_ is built
  // with materials_.
  Scene scene_;
  Materials3dxml materials_;
  Shapes3dxml shapes_;

  std::vector<std::string> waiting_;  // documents
  std::unordered_set<std::string> known_;
  std::string root_;
  std::unordered_map<std::string, Reference> references_;
  std::unordered_map<std::string, std::vector<Instance>> instances_, shown_;  // by the reference around them
  // By the key of the shape; an empty id in the target stands for the whole file.
  std::unordered_map<std::string, Target3dxml> shape_files_;
  std::unordered_map<std::string, uint32_t> inner_shapes_, bodies_;
  std::unordered_map<std::string, Look> looks_;  // by instance

  ProductStructure structure_;
  std::unordered_map<std::string, size_t> products_;
  std::vector<std::string> open_;    // what each product is called in the file
  std::vector<uint32_t> bodies_of_;  // of each product
  size_t binary_ = 0, missing_ = 0, lost_places_ = 0, moved_ = 0;
};

bool IsPacked(const Source& source) { return source.Head().starts_with("PK\3\4"); }
bool IsDocument(std::string_view name) { return Lower(std::string(name)).ends_with(".3dxml"); }

// The document that the package begins with.
std::string MainOf(const ZipReader& package, const Neighbours& neighbours) {
  // The manifest decides. Without it, or without a Root in it, the first .3dxml in the package is
  // taken; the name is empty if there is none.
  if (const std::optional<std::string> manifest = neighbours("Manifest.xml"))
    for (XmlReader xml(*manifest); xml.Next();)
      if (xml.IsStart("Root")) return xml.Content();
  const std::vector<std::string_view> paths = package.Paths();
  const auto first = std::ranges::find_if(paths, IsDocument);
  return first == paths.end() ? std::string() : std::string(*first);
}

}  // namespace

bool Is3dxml(const Source& source) {
  return IsPacked(source) ? HoldsFile(source, IsDocument) : source.Head().find("<Model_3dxml") != std::string::npos;
}

FileInformation Describe3dxml(const Source& source) {
  // Declared out here because OriginIn reads the text after the package has gone out of scope.
  std::optional<std::string> unpacked;
  if (IsPacked(source)) {
    const ZipReader package(source);
    const Neighbours neighbours = NeighboursInArchive(package);
    if (!(unpacked = neighbours(MainOf(package, neighbours)))) return {};
  }
  FileInformation information =
      OriginIn(unpacked ? *unpacked : source.Content(),
               {.around = "Header", .program = "Generator", .version = "SchemaVersion", .time = "Created"});
  information.system = information.program;
  return information;
}

void Read3dxml(const Source& source, const LoadOptions& options, ModelFile& model) {
  ProgressScope progress("Reading 3DXML file", 1);
  std::optional<const ZipReader> package;
  if (IsPacked(source)) package.emplace(source);
  const Neighbours neighbours = package ? NeighboursInArchive(*package) : NeighboursOnDisk(source, options);
  // On disk the main document bears the name of the file itself, so a reference by that name leads
  // back into it.
  const std::string main = package ? MainOf(*package, neighbours) : source.Title() + source.extension();
  const std::optional<std::string> unpacked = package ? neighbours(main) : std::nullopt;
  if (package && !unpacked) throw ReadFailure{};
  model.unit = 1, model.unit_from_cad = true;  // all such files are in millimetres
  Reader reader(neighbours, main, package.has_value());
  FillModel(reader.Read(unpacked ? *unpacked : source.Content()), source, options, model);
  reader.AddView(model);
}

}  // namespace kvn::kernel
