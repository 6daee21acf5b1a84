/*
 * Reads the main segment in the order in which it is stored: elements of the graph up to an End,
 * atoms of properties up to a second End, then the table that ties atoms to nodes by id. Arrange
 * then walks from the root, which is the first element, to count uses and to put nodes behind
 * those below them. A single unreadable element is counted and left out, while a missing root, a
 * node within itself or a graph without products ends the reading.
 */
#include "kernel/formats/jt/graph.h"

#include <chrono>

#include "kernel/formats/shared/copied_text.h"

namespace kvn::kernel::jt {
namespace {

TimeValue ReadTime(Bytes& in) {
  std::array<int, 6> parts;
  for (int& part : parts) part = in.U16();
  const auto [year, month, day, hour, minute, second] = parts;
  // Some count the months from 0 on.
  const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(std::max(month, 1)),
                                         std::chrono::day(day)};
  // A day that the month hasn't got becomes its last one: 30 February 2020 turns into the 29th.
  const auto days = std::chrono::sys_days(date.ok() ? date : date.year() / date.month() / std::chrono::last);
  const auto seconds = std::chrono::seconds(days.time_since_epoch()).count() + 3600 * hour + 60 * minute + second;
  // The seconds are unsigned with 32 bits, so times before 1970 become 0 and those too late become
  // the largest number.
  return {static_cast<uint32_t>(std::clamp<int64_t>(seconds, 0, UINT32_MAX))};
}

// AddElement and NodeOf both rely on this list. A shape type that is missing here gets no node,
// and the links to it are dropped.
bool IsShape(Type type) {
  switch (type) {
    case Type::BaseShape:
    case Type::VertexShape:
    case Type::TriStripSet:
    case Type::PolylineSet:
    case Type::PointSet:
    case Type::PolygonSet:
    case Type::NullShape:
    case Type::PrimitiveSet:
    case Type::WireHarness:
      return true;
    default:
      return false;
  }
}

// Good for one Read, which moves the graph out at its end.
class GraphReader {
 public:
  explicit GraphReader(File& file) : file_(file), is_8_(file.layout().major == 8) {}

  Graph Read() {
    // The elements are views into this string, so it has to live until the table is read.
    const std::string content = file_.ContentOf(file_.main_segment());
    Bytes in = file_.BytesOf(content);
    std::optional<uint32_t> root;  // the first node is the partition that the file is
    for (Element element = NextElement(in); element.type != Type::End; element = NextElement(in)) {
      if (is_8_) element.id = element.content.U32();
      // Set before the element is read: if the first one is unreadable, the check below throws,
      // instead of a later node passing for the root.
      if (!root) root = element.id;
      Guarded([&] { AddElement(element); });
    }
    for (Element element = NextElement(in); element.type != Type::End; element = NextElement(in)) {
      if (is_8_) element.id = element.content.U32();
      Guarded([&] { AddAtom(element); });
    }
    // A break in the table costs the properties behind it; those already tied to nodes stay.
    Guarded([&] { ReadTable(in); });
    if (!root || !graph_.nodes.contains(*root)) throw Unreadable{};
    Arrange(*root);
    // Arrange has to come first, as it computes has_products from the bottom up.
    if (!graph_.At(*root).has_products) throw Unreadable{};
    return std::move(graph_);
  }

 private:
  // What the function stored before it threw is kept, so the functions called through this should
  // store a result only once it is complete, or leave something that is usable half done.
  template <class Function>
  void Guarded(const Function& function) try {
    function();
  } catch (const Unreadable&) {
    ++graph_.unreadable;
  }

  // Version 8 has versions only of some things.
  void Version(Bytes& in) const {
    if (!is_8_) in.Version();
  }

  void AddElement(Element& element) {
    Bytes& in = element.content;
    switch (element.type) {
      case Type::Material:
        graph_.paints[element.id] = PaintOf(in);
        break;
      case Type::Transform:
        // An ignored transform or texture gets no entry, so whoever looks up its id must expect to
        // find none. An ignored material does get one, with no fields set.
        if (BeginAttribute(in).is_ignored) break;
        Version(in);
        graph_.places[element.id] = PlaceOf(in);
        break;
      case Type::Texture:
        if (BeginAttribute(in).is_ignored) break;
        if (auto texture = TextureOf(in)) graph_.textures[element.id] = std::move(*texture);
        break;
      case Type::BaseNode:
      case Type::Group:
      case Type::Partition:
      case Type::Instance:
      case Type::Part:
      case Type::MetaDataNode:
      case Type::Lod:
      case Type::RangeLod:
      case Type::Switch:
        // The right side is evaluated before the entry is made, so a node that throws leaves none
        // behind, and Arrange drops the links to it.
        graph_.nodes[element.id] = NodeOf(in, element.type);
        break;
      default:
        if (IsShape(element.type)) graph_.nodes[element.id] = NodeOf(in, element.type);
        break;  // others, such as lights and shaders, say how a viewer may show the scene
    }
  }

  // Walks depth first with a path of its own rather than by recursion, so a deep graph can't
  // exhaust the stack. A node is finished when all its children are, which gives the order.
  void Arrange(uint32_t root) {
    struct Step {
      uint32_t id;
      size_t next;
    };
    enum State : uint8_t { Open = 1, Done = 2 };
    std::unordered_map<uint32_t, State> states;
    std::vector<Step> path{{root, 0}};
    while (!path.empty()) {
      // These refer into the path and are invalid after push_back, which is why the loop continues
      // right behind it.
      auto& [id, next] = path.back();
      Node& node = graph_.nodes.at(id);
      if (next == 0) {
        states[id] = Open;
        // Happens once for each node, before its first child is visited, so the at() calls below
        // can't fail. Each dropped link counts as unreadable.
        graph_.unreadable +=
            std::erase_if(node.children, [&](uint32_t child) { return !graph_.nodes.contains(child); });
      }
      if (next < node.children.size()) {
        const uint32_t child = node.children[next++];
        // Counts links, not visits: a part used by three instances has 3 uses but is walked
        // through once. The root keeps 0 unless something links to it, which is an error.
        ++graph_.nodes.at(child).uses;
        const auto known = states.find(child);
        if (known == states.end()) path.push_back({child, 0});
        else if (known->second == Open) throw Unreadable{};  // within itself
        continue;
      }
      // All children are done by now, so their flags are final and one pass is enough.
      node.has_shapes = node.IsShape(), node.has_products = node.IsProduct();
      for (const uint32_t child : node.children) {
        node.has_shapes |= graph_.At(child).has_shapes;
        node.has_products |= graph_.At(child).has_products;
      }
      states[id] = Done;
      graph_.order.push_back(id);
      path.pop_back();
    }
  }

  // --- nodes

  Node NodeOf(Bytes& in, Type type) const {
    // The fields have to be read in the order in which they are stored, as each starts where the
    // one before ended. What follows the last one needed may stay unread, since the element has
    // been cut off from the rest.
    Node node;
    node.type = type;
    Version(in);
    node.is_ignored = in.U32() & 1;
    node.attributes = in.List<uint32_t>();
    // These have no children to read; what else a shape says here isn't used.
    if (type == Type::BaseNode || node.IsShape()) return node;
    Version(in);
    if (type == Type::Instance) {
      // An instance has exactly one child, stored without a count.
      node.children = {in.U32()};
      return node;
    }
    node.children = in.List<uint32_t>();
    if (type == Type::Switch) {
      // Read in version 8 too, unlike those that go through Version(in).
      in.Version();
      node.chosen = in.I32();
    } else if (type == Type::Partition) {
      if (in.layout().major >= 10) in.Version();
      in.U32();
      node.file = in.Text();
    }
    return node;
  }

  // --- attributes

  struct Flags {
    bool is_final, is_forced, is_ignored;
    uint32_t inhibited;  // what it doesn't say
  };
  Flags BeginAttribute(Bytes& in) const {
    Version(in);
    const uint8_t state = in.U8();
    // Braces evaluate from left to right, and the word is read behind the state byte. From version
    // 10 on one more word follows, which replaces the first flag.
    Flags flags{(state & 1) != 0, (state & 2) != 0, (state & 4) != 0, in.U32()};
    if (in.layout().major >= 10) flags.is_final = in.U32() != 0;
    return flags;
  }

  Paint PaintOf(Bytes& in) const {
    const Flags flags = BeginAttribute(in);
    Version(in);
    const uint16_t data = in.U16();
    Paint paint;
    paint.is_final = flags.is_final, paint.is_forced = flags.is_forced;
    float alpha = 1;
    // A grey may be a single number in version 8.
    const auto color = [&](uint16_t grey) {
      const float red = in.F32();
      // With data 3 in version 8, ambient is a single number, while diffuse, asked for with 0,
      // still has four. Reading the wrong count would shift all that follows.
      if (is_8_ && data & 1 && data & grey) return Color{red, red, red};
      const float green = in.F32(), blue = in.F32();
      alpha = in.F32();
      return Color{red, green, blue};
    };
    constexpr uint16_t kTransparent = 0x10;
    paint.ambient = color(2), paint.diffuse = color(0);
    // The alpha is now that of diffuse, the last colour read. It must be taken before specular and
    // emission overwrite it.
    if (data & kTransparent) paint.alpha = alpha;
    paint.specular = color(8), paint.emission = color(4);
    paint.shininess = in.F32();
    // Version 9 has a bit more for what the diffuse colour was before.
    const uint32_t missing =
        in.layout().major == 9 ? (flags.inhibited & 3) | (flags.inhibited >> 1 & ~3u) : flags.inhibited;
    // Fields are the bits that aren't inhibited. In version 9 an inhibited 8 is shifted to 4, so
    // specular is missing and fields become 0xb; in the others 8 stays and means emission.
    if (!flags.is_ignored) paint.fields = static_cast<uint8_t>(~missing & 0xf);
    return paint;
  }

  static Matrix4x4 PlaceOf(Bytes& in) {
    // The highest bit stands for element 0, so a plain move has the mask 0x000e. Elements without
    // a bit keep their value from the identity.
    const uint16_t stored = in.U16();
    const auto count = static_cast<size_t>(std::popcount(stored));
    // The width is told by the bytes that are left, not by the version: three elements need 24
    // bytes as doubles, and with only 12 left they are floats.
    const bool is_double = in.left() >= 8 * count;
    Matrix4x4 place;
    for (size_t i = 0; i < 16; ++i)
      if (stored & 0x8000 >> i) place.m[i] = is_double ? in.F64() : in.F32();
    // Checked before the place is stored, so no infinite or undefined number gets into the graph.
    for (const double value : place.m)
      if (!std::isfinite(value)) throw Unreadable{};
    return place;
  }

  // --- textures

  static PictureFormat FormatOf(uint32_t pixels) {
    constexpr PictureFormat kFormats[] = {PictureFormat::Unknown, PictureFormat::RawRgb, PictureFormat::RawRgba,
                                          PictureFormat::RawGrey, PictureFormat::RawGreyAlpha};
    return pixels < std::size(kFormats) ? kFormats[pixels] : PictureFormat::Unknown;
  }

  // The rows of a picture, which begin at the lower left here.
  static PictureValues PictureOf(std::string_view bytes, PictureFormat format, uint32_t width, uint32_t height,
                                 uint32_t alignment) {
    const size_t row = size_t{width} * BytesPerPixel(format);
    // Rounds a row up to the alignment: 9 bytes with alignment 4 take 12. The alignment must not
    // be 0.
    const size_t stored = (row + alignment - 1) / alignment * alignment;
    // Dividing avoids a product of height and row size that might overflow. It also guarantees
    // that each row taken below lies within the bytes.
    if (row == 0 || height == 0 || bytes.size() / stored < height) throw Unreadable{};
    PictureValues picture{format, {}, width, height};
    // Goes from the last stored row to the first, so the result begins at the top.
    for (size_t i = height; i-- > 0;) {
      const std::string_view from = bytes.substr(i * stored, row);
      picture.bytes.insert(picture.bytes.end(), from.begin(), from.end());
    }
    return picture;
  }

  static void ReadPlace(Bytes& in, Texture& texture) {
    std::array<float, 16> matrix;
    for (float& value : matrix) value = in.F32();
    // Just the scale and the move of the matrix are kept; a turned texture loses its turn.
    texture.scale = {matrix[0], matrix[5]}, texture.offset = {matrix[12], matrix[13]};
  }

  static bool Repeats(Bytes& in) {
    constexpr int32_t kRepeat = 2, kMirror = 3;
    const int32_t mode = in.I32();
    // Mirrored repetition is taken as plain repetition.
    return mode == kRepeat || mode == kMirror;
  }

  // Nothing for what shows no picture of its own on the surface, such as its bumps.
  std::optional<Texture> TextureOf(Bytes& in) const {
    const int major = in.layout().major;
    const uint32_t version = in.Version();
    std::optional<Texture> texture;
    if (is_8_) {
      // In version 8 a size other than 0 means that the picture follows in the old form; otherwise
      // a newer block follows if the version is above 1.
      if (const size_t size = in.Count(1)) return PlainTextureOf(in, size);
      return version > 1 ? NextTexture(in, 2) : std::nullopt;
    }
    // Each version adds a block of its own, and leaves those before empty where they can't say it.
    for (uint32_t block = 1; block <= (major == 9 ? std::min(version, 3u) : 1); ++block)
      if (auto next = NextTexture(in, block)) texture = std::move(next);
    // Of several blocks in version 9, the last that gives a texture has won.
    return texture;
  }

  static Texture PlainTextureOf(Bytes& in, size_t size) {
    Texture texture;
    const PictureFormat format = FormatOf(in.U32());
    in.Take(4 + 2);  // the type of numbers, and two dimensions
    const uint32_t width = in.U32(), height = in.U32();
    in.Take(2 * 4);
    texture.picture.values = PictureOf(in.Take(size), format, width, height, 1);
    in.Take(2 * 4);  // filters
    texture.repeats_s = Repeats(in), texture.repeats_t = Repeats(in);
    in.Take(4 + 4 * 4);
    ReadPlace(in, texture);
    return texture;
  }

  std::optional<Texture> NextTexture(Bytes& in, uint32_t block) const {
    // Reads a block to its end even when the texture turns out to be of no use, because in version
    // 9 the next block begins right behind it.
    const int major = in.layout().major;
    Texture texture;
    const int32_t type = in.I32();
    in.Take(3 * 4);  // a border, and filters
    texture.repeats_s = Repeats(in), texture.repeats_t = Repeats(in);
    in.Take(3 * 4 + 8 * 4);
    ReadPlace(in, texture);
    in.Take(4 * 4 + 16 * 4);  // how viewers may make texture points
    const int32_t channel = in.I32();
    if (major >= 10) in.I32();
    in.U32();
    const bool is_inside = is_8_ ? in.U32() != 0 : in.U8() != 0;
    const size_t count = in.Count(4);
    for (size_t i = 0; i < count; ++i) {
      if (is_inside) texture.picture.values = NextPicture(in);
      else texture.file = in.Text();
    }
    if (major == 9 && block == 3) in.I32();
    constexpr int32_t kPlane = 2;
    // Accepts a plane picture with exactly one image on channel 0 or below; others have been read
    // but are dropped.
    if (type != kPlane || channel > 0 || count != 1) return {};
    return texture;
  }

  PictureValues NextPicture(Bytes& in) const {
    const PictureFormat format = FormatOf(in.U32());
    in.Take(4 + 2);  // the type of numbers, and two dimensions
    // At least 1, since PictureOf divides by it.
    const uint32_t alignment = std::clamp<uint32_t>(in.U16(), 1, 8), width = in.U16(), height = in.U16();
    in.Take(2 * 2);
    in.Take(in.layout().major == 9 ? 1 : 4);  // whether others share it
    const uint32_t sizes = in.U16();          // each half as large as the one before
    in.U32();
    PictureValues picture;
    // Every size is read, to get to what follows, but only the first and largest is kept.
    for (uint32_t i = 0; i < sizes; ++i) {
      const std::string_view bytes = in.Take(in.Count(1));
      if (i == 0) picture = PictureOf(bytes, format, width, height, alignment);
    }
    return picture;
  }

  // --- properties: the values stand in a list, and a table says which are keys, which values, and whose

  struct Atom {
    decltype(AttributeValue::value) value;
    std::optional<Reference> reference;
  };

  void AddAtom(Element& element) {
    Bytes& in = element.content;
    Version(in);
    in.U32();  // for the writer
    Version(in);
    // Entered before the value is read, so an atom of a type not listed below is still known to
    // the table, with a value that nobody has set.
    Atom& atom = atoms_[element.id];
    switch (element.type) {
      case Type::StringProperty:
        atom.value = in.Text();
        break;
      case Type::IntegerProperty:
        atom.value = in.I32();
        break;
      case Type::FloatProperty:
        atom.value = RealValue{in.F32()};
        break;
      case Type::DateProperty:
        atom.value = ReadTime(in);
        break;
      case Type::LateLoadedProperty: {
        std::string segment(in.Take(16));
        // The name of the segment is stored before its kind, so it is taken in a statement of its
        // own.
        atom.reference = {in.U32(), std::move(segment)};
        break;
      }
      default:
        break;
    }
  }

  void ReadTable(Bytes& in) {
    in.U16();  // a version
    // The smallest entry is 8 bytes: the id of a node, and the 0 that ends its keys.
    for (size_t i = in.Count(8); i > 0; --i) {
      const auto node = graph_.nodes.find(in.U32());
      while (const uint32_t key = in.U32()) {
        // The id of the value is read before anything is skipped; otherwise it would be taken for
        // the next key. For the same reason the pairs of an unknown node are read as well.
        const auto title = atoms_.find(key), atom = atoms_.find(in.U32());
        if (node == graph_.nodes.end() || title == atoms_.end() || atom == atoms_.end()) continue;
        const auto* const name = std::get_if<std::string>(&title->second.value);
        // A reference is kept even if its key is no text, and never becomes a property.
        if (atom->second.reference) node->second.references.push_back(*atom->second.reference);
        if (!name || atom->second.reference) continue;
        // Many nodes may use the same atom, and each gets a copy of its texts, so each copy is put
        // to the budget of the file.
        TakeCopy(*name, file_.budget());
        if (const auto* const text = std::get_if<std::string>(&atom->second.value)) TakeCopy(*text, file_.budget());
        node->second.properties.push_back({*name, atom->second.value});
      }
    }
  }

  File& file_;
  const bool is_8_;
  Graph graph_;
  std::unordered_map<uint32_t, Atom> atoms_;
};

}  // namespace

bool Node::IsProduct() const {
  return type == Type::Partition || type == Type::Instance || type == Type::Part || type == Type::MetaDataNode;
}

bool Node::IsShape() const { return jt::IsShape(type); }

Graph ReadGraph(File& file) { return GraphReader(file).Read(); }

// The list has no count: an empty key ends it. A key of kind None stays in the list without a
// value, but an unknown kind has to throw, as nothing tells where the next key begins.
std::vector<Property> ReadProperties(Bytes& in) {
  if (in.layout().major > 8) in.Version();
  std::vector<Property> properties;
  enum Kind : uint8_t { None, Text, Integer, Float, Date };
  while (true) {
    Property property{in.Text(), {}};
    if (property.key.empty()) return properties;
    const uint8_t kind = in.U8();
    if (kind == Text) property.value = in.Text();
    else if (kind == Integer) property.value = in.I32();
    else if (kind == Float) property.value = RealValue{in.F32()};
    else if (kind == Date) property.value = ReadTime(in);
    else if (kind != None) throw Unreadable{};
    properties.push_back(std::move(property));
  }
}

}  // namespace kvn::kernel::jt
