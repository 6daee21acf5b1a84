/*
 * Builds a scene graph from the bottom up. Each Add function for a node writes its element and
 * returns a Node with its id and the sums of what is below, which the node above needs; so
 * children are added before parents, and attributes before the nodes that have them. Properties
 * gather apart from the elements, as the file wants them behind, and a table notes which node has
 * which. Finish comes last and puts all this together behind a partition with the id 1, which no
 * other element may have.
 */
#include "kernel/formats/jt/graph_output.h"

#include <algorithm>
#include <cmath>

#include "kernel/formats/shared/placement.h"

namespace kvn::kernel::jt {
namespace {

void Put(Output& out, const Color& color, float alpha = 1) {
  for (const float part : {color.red, color.green, color.blue, alpha}) out.Put(part);
}

// Least and greatest are the same, as the number is known.
void PutRange(Output& out, uint32_t count) { out.U32(count), out.U32(count); }

void PutIdentity(Output& out) {
  for (const double value : Matrix4x4().m) out.F32(value);
}

}  // namespace

void GraphOutput::Content::Add(const Content& other, const Matrix4x4& placement) {
  // An empty box has no corners that could be placed.
  if (!other.box.IsEmpty())
    for (int i = 0; i < 8; ++i) {
      // The bits of i choose the corner: 5 takes the greatest x and z and the least y. All eight
      // are needed, since a turn may make any of them the outermost.
      const Vec3 &min = other.box.min, &max = other.box.max;
      box.Extend(placement.TransformPoint({i & 1 ? max.x : min.x, i & 2 ? max.y : min.y, i & 4 ? max.z : min.z}));
    }
  const auto [x, y, z] = placement.AxisScales();
  // The product of the scales is that of volumes; its power of 2/3 is that of areas. A scale of 2
  // gives 8, and so an area 4 times as large. Where the scales differ this is an estimate.
  area += other.area * std::pow(std::abs(x * y * z), 2. / 3);
  vertices += other.vertices, triangles += other.triangles, nodes += other.nodes;
}

// NodeOf in the reader expects the same order: flags, then the attributes with their count.
void GraphOutput::PutNode(Output& out, const Look& look) const {
  constexpr uint32_t kIgnored = 1;
  out.Version(1);
  out.U32(look.is_hidden ? kIgnored : 0);
  out.I32(static_cast<int32_t>(look.attributes.size()));
  for (const int32_t id : look.attributes) out.I32(id);
}

void GraphOutput::PutGroup(Output& out, const std::vector<Node>& below, const Look& look) const {
  PutNode(out, look);
  out.Version(1);
  out.I32(static_cast<int32_t>(below.size()));
  for (const Node& node : below) out.I32(node.id);
}

void GraphOutput::PutAttribute(Output& out) const {
  constexpr uint8_t kStays = 8;
  out.Version(1);
  out.U8(kStays);
  out.U32(0);  // all of it counts
  if (major_ >= 10) out.U32(0);
}

// Adds up what is below without a placement, then counts the node itself. A caller whose content
// needs a placement, or comes from a shape, passes no nodes and adds it afterwards.
GraphOutput::Node GraphOutput::Put(Type type, ObjectKind kind, const Output& content, const std::vector<Node>& below) {
  Node node{++last_id_, {}};
  PutElement(elements_, GuidOf(type), kind, node.id, content.bytes());
  for (const Node& other : below) node.content.Add(other.content);
  ++node.content.nodes;
  return node;
}

// Attributes draw their ids from the same counter as nodes and properties, so an id is unique in
// the whole graph.
int32_t GraphOutput::Put(Type type, const Output& content) {
  PutElement(elements_, GuidOf(type), kAttributeObject, ++last_id_, content.bytes());
  return last_id_;
}

GraphOutput::Node GraphOutput::AddGroup(const std::vector<Node>& below, const Look& look) {
  Output out(major_);
  PutGroup(out, below, look);
  return Put(Type::Group, kGroupObject, out, below);
}

GraphOutput::Node GraphOutput::AddAssembly(const std::vector<Node>& below) {
  Output out(major_);
  PutGroup(out, below, {});
  out.Version(1, true);
  return Put(Type::MetaDataNode, kGroupObject, out, below);
}

GraphOutput::Node GraphOutput::AddPart(const std::vector<Node>& levels_of_detail) {
  std::vector<Node> below;
  // A part without geometry gets no node for levels of detail. Otherwise all levels are its
  // children, but only the first, which must be the finest, goes into the sums; adding them all
  // would count the same geometry several times.
  if (!levels_of_detail.empty()) {
    Output out(major_);
    PutGroup(out, levels_of_detail, {});
    out.Version(1);
    if (major_ < 10) out.I32(0), out.I32(0);
    out.Version(1);
    out.I32(0);       // which of them is shown from where is left to viewers
    out.Put(Vec3());  // and so is this
    // The finest stands for all.
    below = {Put(Type::RangeLod, kGroupObject, out, {levels_of_detail[0]})};
  }
  Output out(major_);
  PutGroup(out, below, {});
  out.Version(1, true), out.Version(1, true);
  out.I32(0);
  return Put(Type::Part, kGroupObject, out, below);
}

GraphOutput::Node GraphOutput::AddInstance(const Node& of, const Matrix4x4& placement, const Look& look) {
  if (major_ < 9) {
    // Places are single floats there. What a far one loses, an instance in between makes good.
    const auto& m = placement.m;
    const auto rounded = [](double value) { return double{static_cast<float>(value)}; };
    const Vec3 move{m[12], m[13], m[14]}, near{rounded(move.x), rounded(move.y), rounded(move.z)};
    constexpr double kNotable = 1e-4;
    // A move of 100000.3 is 100000.296875 as a float. The inner instance takes the remaining
    // 0.003125 along with turn and scale, the outer one the rounded move. Both then fit into
    // floats, so neither call splits again.
    if (Length(move - near) > kNotable) {
      Matrix4x4 rest = placement;
      rest.m[12] -= near.x, rest.m[13] -= near.y, rest.m[14] -= near.z;
      // The look goes to the outer instance alone, so that it applies once.
      return AddInstance(AddInstance(of, rest, {}), Moved(near), look);
    }
  }
  Output out(major_);
  Look placed = look;
  // The transform becomes an element of its own before the instance that names it. The identity
  // needs none.
  if (placement != Matrix4x4()) placed.attributes.push_back(AddTransform(placement));
  PutNode(out, placed);
  out.Version(1);
  out.I32(of.id);
  Node node = Put(Type::Instance, kNodeObject, out, {});
  // Added through the placement, so the box and area of the nodes above are those of the placed
  // geometry.
  node.content.Add(of.content, placement);
  return node;
}

GraphOutput::Node GraphOutput::AddShape(const Shape& shape, const ShapeSegment& segment, const Look& look) {
  Content content;
  for (const Float3& point : shape.points) content.box.Extend(Vec3{point[0], point[1], point[2]});
  for (const MeshTriangle& triangle : shape.triangles) {
    const auto at = [&](int i) {
      const Float3& point = shape.points[triangle.points[i]];
      return Vec3{point[0], point[1], point[2]};
    };
    content.area += Length(Cross(at(1) - at(0), at(2) - at(0))) / 2;
  }
  // The count comes from the segment, not from the points of the shape, so that node and segment
  // agree.
  content.vertices = segment.vertices;
  // Lines and points have no triangles; the number of their starts stands in.
  content.triangles =
      static_cast<uint32_t>(shape.kind == Shape::Triangles ? shape.triangles.size() : shape.line_starts.size());
  Output out(major_);
  PutNode(out, look);
  out.Version(1);
  if (major_ < 10) out.Put(content.box);
  out.Put(content.box);
  out.F32(content.area);
  PutRange(out, content.vertices), PutRange(out, 1), PutRange(out, content.triangles);
  out.I32(0);  // nobody knows how much memory readers take
  out.F32(0);  // nothing is lost

  const uint64_t bindings = BindingsOf(shape);
  // From here on the layout differs by version, and a field too many or too few would shift the
  // rest of the element.
  if (major_ < 9) {
    out.I32(shape.HasNormals()), out.I32(shape.has_texture), out.I32(shape.has_colors);
    out.U32(0);
  } else if (major_ == 9) {
    out.Version(2);
    out.U64(bindings);
    PutBits(out, shape);
    out.U64(bindings);
  } else {
    out.Version(1);
    out.U64(bindings);
  }
  if (shape.kind != Shape::Triangles) {
    out.Version(major_ == 9 ? 2 : 1);
    out.F32(1);  // for computing an area that these haven't got
    if (major_ == 9 || (major_ >= 10 && shape.kind == Shape::Points)) out.U64(0);
  }
  const Type type = shape.kind == Shape::Triangles ? Type::TriStripSet
                    : shape.kind == Shape::Lines   ? Type::PolylineSet
                                                   : Type::PointSet;
  Node node = Put(type, kShapeObject, out, {});
  // The content of the shape counts no nodes itself, so the node still counts as 1.
  node.content.Add(content);
  return node;
}

void GraphOutput::PutPartition(Output& out, const std::vector<Node>& below, const std::string& file,
                               const Content& content) const {
  PutGroup(out, below, {});
  // The reader skips this version under the same condition; the two must change together.
  if (major_ >= 10) out.Version(1);
  out.I32(0);
  out.Text(file);
  // An empty box has no limits worth writing, so one without extent takes its place.
  out.Put(content.box.IsEmpty() ? Box{{}, {}} : content.box);
  out.F32(content.area);
  PutRange(out, content.vertices), PutRange(out, content.nodes), PutRange(out, content.triangles);
}

GraphOutput::Node GraphOutput::AddFile(const std::string& name) {
  Output out(major_);
  // The content of the other file isn't known here, so the sums of the nodes above go without it.
  PutPartition(out, {}, name, {});
  return Put(Type::Partition, kGroupObject, out, {});
}

int32_t GraphOutput::AddMaterial(const SceneMaterial& material) {
  constexpr uint16_t kBlends = 0x10, kByAlpha = 6 << 6 | 7 << 11;
  constexpr float kShade = 0.2f;
  const Color diffuse = material.diffuse.value_or(Color{0.8f, 0.8f, 0.8f});
  // Without an ambient colour a fifth of the diffuse one is used: 0.8 gives 0.16.
  const Color shade{diffuse.red * kShade, diffuse.green * kShade, diffuse.blue * kShade};
  Output out(major_);
  PutAttribute(out);
  out.Version(major_ == 9 ? 2 : 1);
  out.U16(kByAlpha | (material.alpha < 1 ? kBlends : 0));
  // The prefix is needed, as the members named Put hide the free function. The order of the four
  // colours is the one in which PaintOf reads them.
  jt::Put(out, material.ambient.value_or(shade));
  // Alpha goes with diffuse, from where the reader takes it if kBlends is set; the other colours
  // keep 1.
  jt::Put(out, diffuse, material.alpha);
  jt::Put(out, material.specular.value_or(Color{0.3f, 0.3f, 0.3f}));
  jt::Put(out, material.emissive.value_or(Color{0, 0, 0}));
  // No shininess, or a negative one, becomes 30; others are held between 1 and 128, so 0.5 becomes
  // 1.
  out.F32(std::clamp(material.shininess > 0 ? material.shininess : 30.f, 1.f, 128.f));
  if (major_ >= 9) out.F32(0);   // doesn't mirror
  if (major_ >= 10) out.F32(1);  // nor has it bumps
  return Put(Type::Material, out);
}

int32_t GraphOutput::AddTexture(const SceneMaterial& material, const Pixels& pixels) {
  constexpr int32_t kPlane = 2, kColorAndAlpha = 2, kBytes = 3, kLinear = 2, kClamped = 1, kRepeated = 2,
                    kModulates = 2;
  const size_t row_size = size_t{4} * pixels.width;
  const auto put_rows = [&](Output& out) {  // which begin at the bottom
    // Counts down without letting the unsigned row pass below 0; a picture without rows writes
    // nothing.
    for (uint32_t row = pixels.height; row-- > 0;)
      out.Bytes({reinterpret_cast<const char*>(&pixels.rgba[row * row_size]), row_size});
  };
  const int32_t s = material.repeats_s ? kRepeated : kClamped, t = material.repeats_t ? kRepeated : kClamped;
  const auto size = static_cast<int32_t>(pixels.rgba.size());
  Output out(major_);
  PutAttribute(out);
  out.Version(1, true);
  if (major_ < 9) {
    // Version 8 has the size in front, and the reader takes one other than 0 as the sign that the
    // picture follows in this form.
    out.I32(size);
    out.I32(kColorAndAlpha), out.I32(kBytes), out.U16(kPlane);
    out.U32(pixels.width), out.U32(pixels.height);
    out.I32(0), out.I32(0);  // no smaller ones; nobody shares it
    put_rows(out);
    for (const int32_t value : {kLinear, kLinear, s, t, kModulates}) out.I32(value);
    jt::Put(out, Color{0, 0, 0});
    PutIdentity(out);
    return Put(Type::Texture, out);
  }
  out.I32(kPlane);
  for (const int32_t value : {0, kLinear, kLinear, s, t, kRepeated, kModulates, 0}) out.I32(value);
  jt::Put(out, Color{0, 0, 0}), jt::Put(out, Color{0, 0, 0});
  PutIdentity(out);
  for (int i = 0; i < 4; ++i) out.I32(0);   // texture points aren't computed
  for (int i = 0; i < 16; ++i) out.F32(0);  // from these planes
  out.I32(0);                               // the first layer
  if (major_ >= 10) out.I32(0);
  out.I32(0);
  out.U8(1);   // the picture follows
  out.I32(1);  // only one
  out.I32(kColorAndAlpha), out.I32(kBytes);
  // Dimensions, alignment of rows, width and height come first. The alignment is 1, as put_rows
  // adds nothing between rows.
  for (const uint32_t value : {uint32_t{kPlane}, 1u, pixels.width, pixels.height, 1u, 0u})
    out.U16(static_cast<uint16_t>(value));
  if (major_ >= 10) out.U32(0);
  else out.U8(0);
  out.U16(1);
  // Once for the whole and once for the only size of the picture, which the reader takes as the
  // length of the bytes that follow.
  out.I32(size), out.I32(size);
  put_rows(out);
  return Put(Type::Texture, out);
}

int32_t GraphOutput::AddTransform(const Matrix4x4& placement) {
  const Matrix4x4 identity;
  Output out(major_);
  PutAttribute(out);
  out.Version(1);
  uint16_t mask = 0;
  // Element 0 has the highest bit. A move along x alone changes element 12, so the mask is 0x0008
  // and one number follows.
  for (size_t i = 0; i < 16; ++i) mask |= static_cast<uint16_t>((placement.m[i] != identity.m[i]) << (15 - i));
  out.U16(mask);
  for (size_t i = 0; i < 16; ++i) {
    if (!(mask >> (15 - i) & 1)) continue;
    // PlaceOf tells floats from doubles by the bytes that are left, so nothing may be written
    // behind these numbers.
    if (major_ < 9) out.F32(placement.m[i]);
    else out.F64(placement.m[i]);
  }
  return Put(Type::Transform, out);
}

int32_t GraphOutput::IdOf(const Value& value) {
  // Equal values share one element. The id noted here must be the one that ++last_id_ gives at the
  // end, so nothing in between may take another.
  const auto [known, is_new] = values_.try_emplace(value, last_id_ + 1);
  if (!is_new) return known->second;
  constexpr uint32_t kStays = 0x40000000;
  Output out(major_);
  const auto* const segment = std::get_if<Segment>(&value);
  const auto* const text = std::get_if<std::string>(&value);
  const auto* const date = std::get_if<Date>(&value);
  // Dates stay at 1 even in version 10. The second version, below, is raised for texts and
  // references only, so a whole number in version 10 has 2 and then 1.
  const uint8_t version = major_ >= 10 && !date ? 2 : 1;
  out.Version(version);
  out.U32(kStays);
  out.Version(text || segment ? version : 1);
  if (text) out.Text(*text);
  if (const auto* whole = std::get_if<int32_t>(&value)) out.I32(*whole);
  if (date)
    for (const int16_t part : date->parts) out.Put(part);
  if (segment) {
    for (const uint32_t word : segment->name) out.U32(word);
    out.I32(segment->type);
    if (major_ >= 9) out.I32(0);
    if (major_ == 9) out.I32(1);
  }
  PutElement(properties_,
             GuidOf(text      ? Type::StringProperty
                    : segment ? Type::LateLoadedProperty
                    : date    ? Type::DateProperty
                              : Type::IntegerProperty),
             segment ? kLateLoadedObject : kPropertyObject, ++last_id_, out.bytes());
  return last_id_;
}

bool GraphOutput::AddProperty(const Node& node, std::string_view key, const Value& value) {
  const int32_t key_id = IdOf(std::string(key)), value_id = IdOf(value);
  // The first value of a key stays. Comparing ids is enough, since equal values have the same id:
  // the result is true for a new key or the same value again, and false if another value was
  // there.
  return properties_of_[node.id].try_emplace(key_id, value_id).first->second == value_id;
}

void GraphOutput::RemoveProperty(const Node& node, std::string_view key) {
  // Takes away the entry in the table; the elements of key and value stay, as other nodes may use
  // them.
  properties_of_[node.id].erase(IdOf(std::string(key)));
}

std::string GraphOutput::Finish(const std::string& file_name, const Node& root, const std::string& root_name) {
  const Node file{1, {}};
  // Both have to be added before properties_ and the table are written below.
  AddProperty(file, kNameKey, root_name);
  AddProperty(file, "PartitionType", std::string("Assembly"));
  Output partition(major_);
  PutPartition(partition, {root}, file_name, root.content);

  Output out(major_);
  // Must be the first element, because readers take that as the root.
  PutElement(out, GuidOf(Type::Partition), kGroupObject, file.id, partition.bytes());
  out.Bytes(elements_.bytes());
  PutEnd(out);
  out.Bytes(properties_.bytes());
  PutEnd(out);
  out.U16(1);
  out.I32(static_cast<int32_t>(properties_of_.size()));
  for (const auto& [node, properties] : properties_of_) {
    out.I32(node);
    for (const auto& [key, value] : properties) out.I32(key), out.I32(value);
    // 0 ends the pairs of a node, which works because no key has the id 0. A node whose properties
    // were all removed has just its id and this.
    out.I32(0);
  }
  return out.Take();
}

}  // namespace kvn::kernel::jt
