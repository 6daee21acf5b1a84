#include "kernel/formats/inventor/components.h"

#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "base/lower_case.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/inventor/fields.h"
#include "kernel/formats/inventor/notes.h"
#include "kernel/formats/shared/little_endian.h"

namespace kvn::kernel::inventor {
namespace {

using std::string_view_literals::operator""sv;

struct Component {
  uint32_t number = 0;  // the system's own for this use
  std::string name, file;
};

uint32_t Whole(std::string_view bytes, size_t at) { return LittleEndian<uint32_t>(bytes, at); }

// Each version has more fields than the one before. So what is needed is looked for by its form.
class ReferenceReader {
 public:
  ReferenceReader(std::string_view stream, Allowance& allowance) : stream_(stream), allowance_(allowance) {}

  std::vector<Component> Read() {
    std::vector<Component> components;
    size_t at = PassFiles();
    while (at < stream_.size() && !IsUse(at)) ++at;
    const uint32_t count = at >= 4 && at < stream_.size() ? Whole(stream_, at - 4) : 0;
    // From the name of a use to its properties it is as far as with the first.
    size_t properties = FindProperties(at);
    const size_t gap = properties - BehindName(at);
    while (properties < stream_.size() && components.size() < count) {
      components.push_back(ComponentAt(at));
      if (!allowance_.Take(components.back().file.size())) throw ReadFailure{ReadStatus::TooBig};
      std::optional<size_t> next;
      while (!next && properties < stream_.size()) {
        properties = FindProperties(properties + 1);
        next = UseBefore(properties, gap, at + 1);
      }
      if (!next) break;
      at = *next;
    }
    // The bead of a weldment is listed too, without a file: the assembly itself has its body.
    const size_t known = components.size() + (stream_.find("_\0W\0e\0l\0d\0b\0e\0a\0d\0"sv) != stream_.npos);
    is_whole_ = known >= count;
    return components;
  }

  bool is_whole() const { return is_whole_; }  // else some components are missing

 private:
  static constexpr size_t kUseSize = 24;

  // Goes behind the list of files that the document refers to.
  size_t PassFiles() {
    constexpr uint32_t kMost = 100'000;
    size_t left = 10 * stream_.size();  // bytes of paths: in damaged files, lists begin everywhere
    for (size_t at = 0; at < stream_.size(); ++at) {
      const uint32_t count = Whole(stream_, at);
      if (count == 0 || count > kMost) continue;
      Fields fields(stream_, at + 4);
      fields.Letters();
      fields.Number();
      files_.clear();
      while (files_.size() < count && AddFile(fields, left)) {
      }
      // What stands before the list may look like the beginning of a shorter one.
      if (const size_t end = fields.position(); files_.size() == count && !AddFile(fields, left)) return end;
    }
    files_.clear();
    return stream_.size();
  }

  bool AddFile(Fields& fields, size_t& left) {
    constexpr size_t kPiece = 6, kIds = 36, kVersion = 8, kExtension = 8;
    constexpr uint32_t kMember = 0x20;
    const std::string_view path = fields.Letters();
    if (path.size() <= kExtension || path[path.size() - kExtension] != '.' || path.size() > left) return false;
    left -= path.size();
    fields.Number();
    fields.Letters();  // the library that it belongs to
    fields.Pass(2);
    fields.Letters();
    fields.Pass(kPiece * size_t{fields.Number()});
    fields.Pass(kIds);
    const uint32_t number = fields.Number();
    fields.Pass(kVersion);
    if (fields.Number() & kMember) {  // of a family: its name there, and the file of the family
      fields.Letters();
      fields.Number();
    }
    return fields.AreThere() && files_.emplace(number, FromUtf16(path)).second;
  }

  // A zero, its file, its own number, another one, how many times that file was there by then, and its name.
  bool IsUse(size_t at) const {
    return Whole(stream_, at) == 0 && files_.contains(Whole(stream_, at + 4)) && Whole(stream_, at + 8) > 0 &&
           Whole(stream_, at + 16) > 0 && BehindName(at) <= stream_.size();
  }
  size_t BehindName(size_t use) const { return use + kUseSize + 2 * size_t{Whole(stream_, use + kUseSize - 4)}; }

  // Their count stands there twice; then the first, whose kind stands before and behind the count of its values.
  size_t FindProperties(size_t at) const {
    constexpr uint32_t kMost = 64;
    const auto byte = [&](size_t i) { return static_cast<unsigned char>(stream_[i]); };
    for (; at + 15 <= stream_.size(); ++at) {
      const uint32_t count = Whole(stream_, at);
      if (count > 0 && count <= kMost && Whole(stream_, at + 4) == count && byte(at + 8) <= 1 &&
          Whole(stream_, at + 10) == 1 && byte(at + 9) == byte(at + 14))
        return at;
    }
    return stream_.size();
  }

  std::optional<size_t> UseBefore(size_t properties, size_t gap, size_t least) const {
    constexpr size_t kLongest = 256;
    for (size_t length = 0; length < kLongest; ++length) {
      const size_t before = gap + 2 * length + kUseSize;
      if (properties < least + before) return {};
      const size_t at = properties - before;
      if (Whole(stream_, at + kUseSize - 4) == length && IsUse(at)) return at;
    }
    return {};
  }

  // It has the name of its file unless somebody gave it another.
  Component ComponentAt(size_t use) const {
    Component component;
    component.file = files_.at(Whole(stream_, use + 4));
    component.number = Whole(stream_, use + 8);
    component.name = Fields(stream_, use + kUseSize - 4).Text();
    if (!component.name.empty()) return component;
    const size_t folder = component.file.find_last_of("\\/") + 1;
    component.name = component.file.substr(folder, component.file.rfind('.') - folder) + ":" +
                     std::to_string(Whole(stream_, use + 16));
    return component;
  }

  const std::string_view stream_;
  Allowance& allowance_;
  std::unordered_map<uint32_t, std::string> files_;  // by number
  bool is_whole_ = true;
};

// Row by row. What is 1, 0 or -1 has two bits instead of a number.
Matrix4x4 MatrixAt(std::string_view bytes, size_t& at) {
  const uint32_t bits = Whole(bytes, at);
  at += 4;
  Matrix4x4 matrix;
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 4; ++column) {
      const int i = 4 * row + column;
      const bool is_one = bits >> i & 1, is_zero = bits >> (16 + i) & 1;
      double& value = matrix.m[4 * column + row];
      if (is_one || is_zero) value = !is_zero ? 1 : is_one ? -1 : 0;
      else value = LittleEndian<double>(bytes, at), at += 8;
      if (!std::isfinite(value)) value = 0;
    }
  return matrix;
}

// By the numbers of the components; those that aren't loaded have none.
std::map<uint32_t, Matrix4x4> PlacesIn(const Segment& shown) {
  constexpr uint32_t kShown = 0xCA7163A2, kShownToo = 0xB9D0D007;  // what tells them apart isn't known
  constexpr size_t kMatrix = 15;
  std::map<uint32_t, Matrix4x4> places;
  for (const Block& block : shown.blocks()) {
    if (block.kind != kShown && block.kind != kShownToo) continue;
    size_t at = kMatrix;
    const Matrix4x4 place = MatrixAt(block.data, at);
    places.emplace(Whole(block.data, at + 2), place);
  }
  return places;
}

// What may be given to whatever has a colour. Views refer to a style by its number, older ones by its name.
class Styles {
 public:
  explicit Styles(const Segment& segment) {
    constexpr uint32_t kStyle = 0x6759D86F;
    for (const Block& block : segment.blocks())
      if (block.kind == kStyle) Add(block);
  }

  const Look* At(uint32_t number) const { return Find(by_number_, number); }
  const Look* Named(const std::string& name) const { return Find(by_name_, name); }

 private:
  template <class Map, class Key>
  static const Look* Find(const Map& looks, const Key& key) {
    const auto look = looks.find(key);
    return look == looks.end() ? nullptr : &look->second;
  }

  void Add(const Block& block) {
    for (const size_t begin : {25, 27}) {  // newer ones have one more number before the name
      Fields fields(block.data, begin);
      const std::string name = fields.Text();
      fields.Text();
      fields.Pass(2);
      if (!fields.Text().ends_with('\n')) continue;
      if (const std::optional<Look> look = LookBehind(block, fields)) {
        by_number_.emplace(block.Number(), *look);
        by_name_.emplace(name, *look);
      }
      return;
    }
  }

  // Behind a colour for the light around; since 2013 three texts and an id stand before both.
  static std::optional<Look> LookBehind(const Block& block, Fields& fields) {
    constexpr size_t kColor = 16, kId = 20;
    constexpr float kLeastAlpha = 1.f / 255;  // as colours, texts would be nearly zero
    if (const auto light = LookAt(block, fields.position()); !light || light->alpha < kLeastAlpha) {
      for (int i = 0; i < 3; ++i) fields.Text();
      fields.Pass(kId);
    }
    return LookAt(block, fields.position() + kColor);
  }

  std::unordered_map<uint32_t, Look> by_number_;
  std::unordered_map<std::string, Look> by_name_;
};

// The view that was active last tells the changes.
class ViewReader {
 public:
  ViewReader(const Segment& views, const Styles& styles) : views_(views), styles_(styles) {}

  Changes Read() {
    constexpr uint32_t kViews = 0x328FC2EA, kView = 0x9DC2A241;
    std::string active;
    for (const Block& block : views_.blocks()) {
      if (block.kind != kViews) continue;
      Fields fields(block.data, kHeader);
      fields.List();
      active = fields.Text();
    }
    for (const Block& view : views_.blocks()) {
      Fields fields(view.data, kHeader);
      if (view.kind == kView && fields.Text() == active) AddListed(view, fields, 0);
    }
    return std::move(changes_);
  }

 private:
  enum Change : uint32_t { Visibility = 0x71C22321, Style = 0x9B043321, ViewWithin = 0xD4DDE1F5 };
  static constexpr size_t kHeader = 6;

  // What views of assemblies further down say comes first.
  void AddListed(const Block& block, Fields fields, int depth) {
    constexpr int kDeepest = 50;
    if (depth > kDeepest || !listed_.insert(&block).second) return;
    const size_t count = fields.List().size();
    for (const bool is_within : {true, false})
      for (size_t at = fields.position() - 4 * count; at < fields.position(); at += 4)
        if (const Block* const change = views_.At(block, at); change && (change->kind == ViewWithin) == is_within)
          Add(*change, depth);
  }

  void Add(const Block& change, int depth) {
    constexpr uint32_t kList = 0x30000002;
    if (change.kind != Visibility && change.kind != Style && change.kind != ViewWithin) return;
    // Newer files have the component itself here, others refer to it.
    Fields fields(change.data, kHeader);
    std::vector<uint32_t> component;
    if (Whole(change.data, kHeader) == kList) {
      component = fields.List();
    } else {
      const Block* const use = views_.At(change, kHeader);
      if (!use) return;
      component = Fields(use->data, kHeader).List();
      fields.Pass(4);
    }
    if (change.kind == ViewWithin) {
      fields.Text();
      return AddListed(change, fields, depth + 1);
    }
    Look& look = changes_[component];
    const size_t value = fields.position();
    if (change.kind == Visibility) look.hidden = LittleEndian<uint8_t>(change.data, value) == 0;
    else if (const Look* const style = StyleAt(change, value)) look.color = style->color, look.alpha = style->alpha;
  }

  const Look* StyleAt(const Block& change, size_t position) const {
    constexpr size_t kNumbers = 8;
    if (change.data.size() > position + kNumbers) return styles_.Named(Fields(change.data, position).Text());
    return styles_.At(views_.NumberAt(change, position));
  }

  const Segment& views_;
  const Styles& styles_;
  std::unordered_set<const Block*> listed_;  // in damaged files, lists may name each other
  Changes changes_;
};

}  // namespace

std::shared_ptr<const ModellerInformation> InformationOf(FileKind kind, uint32_t number) {
  InventorInformation information;
  information.file_type = static_cast<uint32_t>(kind);
  information.node = number;
  return std::make_shared<ModellerInformation>(std::move(information));
}

std::unordered_map<uint32_t, std::vector<uint32_t>> OwnersOfBodies(const CompoundFile& file, Allowance& allowance) {
  constexpr uint32_t kBody = 0x1F4A6D7D;
  constexpr size_t kComponent = 14, kObject = 18, kPath = 6;
  std::unordered_map<uint32_t, std::vector<uint32_t>> owners;
  const std::unique_ptr<Segment> references = FindSegment(file, "AmRxSegment", allowance);
  if (!references) return owners;
  for (const Block& block : references->blocks()) {
    const Block* const component = block.kind == kBody ? references->At(block, kComponent) : nullptr;
    if (!component) continue;
    std::vector<uint32_t> path = Fields(component->data, kPath).List();
    if (!path.empty()) owners.emplace(LittleEndian<uint32_t>(block.data, kObject), std::move(path));
  }
  return owners;
}

std::optional<Assembly> ReadAssembly(const CompoundFile& file, Allowance& allowance) {
  const std::unique_ptr<Segment> shown = FindSegment(file, "AmGraphicsSegment", allowance);
  if (!shown) return {};
  Assembly assembly;
  const std::unique_ptr<Segment> views = FindSegment(file, "DesignViewSegment", allowance),
                                 styles = FindSegment(file, "AmAppSegment", allowance);
  if (views && styles) assembly.changes = ViewReader(*views, Styles(*styles)).Read();
  const std::map<uint32_t, Matrix4x4> places = PlacesIn(*shown);
  ProductStructure& components = assembly.components;
  components.unit = kStoredUnit;
  const std::string document = file.Read("UFRxDoc").value_or("");
  ReferenceReader reader(document, allowance);
  std::unordered_set<uint32_t> known;
  for (const Component& component : reader.Read()) {
    known.insert(component.number);
    ProductStructure::Use& use = components.roots.emplace_back();
    use.product = components.ProductIn(component.file);
    use.name = component.name;
    use.specific =
        InformationOf(Lower(component.file).ends_with(".iam") ? FileKind::Assembly : FileKind::Part, component.number);
    if (const auto change = assembly.changes.find({component.number}); change != assembly.changes.end())
      use.look = change->second;
    const auto place = places.find(component.number);
    use.is_suppressed = place == places.end();
    if (!use.is_suppressed) use.place = place->second;
  }
  // Hosts have to hear of what is placed, though nothing tells which file it has.
  for (const auto& [number, place] : places) {
    if (reader.is_whole() || components.roots.empty() || known.contains(number)) continue;
    ProductStructure::Use& use = components.roots.emplace_back();
    use.product = components.ProductIn("Component " + std::to_string(number));
    use.specific = InformationOf(FileKind::Part, number);
    use.place = place;
  }
  if (components.roots.empty() && !places.empty()) throw ReadFailure{};  // an empty one places nothing
  return assembly;
}

}  // namespace kvn::kernel::inventor
