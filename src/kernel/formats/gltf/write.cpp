#include <cstring>

#include "base/json.h"
#include "kernel/formats/gltf/gltf.h"
#include "kernel/formats/scene/linear_color.h"
#include "kernel/formats/scene/output.h"

namespace kvn::kernel {
namespace {

class Writer {
 public:
  explicit Writer(const Scene& scene) : scene_(scene) {}

  // The buffer's file is named only where it is one of its own.
  std::string Document(std::string_view generator, const std::string& buffer_file) {
    for (const ScenePicture& picture : scene_.pictures) AddPicture(picture);
    for (const SceneMaterial& material : scene_.materials) AddMaterial(material);
    for (const SceneBody& body : scene_.bodies) AddMesh(body);
    JsonArray roots;
    for (const SceneNode& root : scene_.roots) roots.Add(AddNode(root));

    JsonObject document;
    document.Add("asset", JsonObject().Add("version", "2.0").Add("generator", generator));
    if (roots.size() > 0) {
      document.Add("scene", 0);
      document.Add("scenes", JsonArray().Add(JsonObject().Add("nodes", roots)));
    }
    document.AddUnlessEmpty("nodes", nodes_).AddUnlessEmpty("meshes", meshes_).AddUnlessEmpty("materials", materials_);
    document.AddUnlessEmpty("textures", textures_).AddUnlessEmpty("samplers", samplers_);
    document.AddUnlessEmpty("images", images_);
    document.AddUnlessEmpty("accessors", accessors_).AddUnlessEmpty("bufferViews", views_);
    if (!bytes_.empty()) {
      JsonObject buffer;
      buffer.Add("byteLength", bytes_.size());
      if (!buffer_file.empty()) buffer.Add("uri", buffer_file);
      document.Add("buffers", JsonArray().Add(buffer));
    }
    return document.Text();
  }

  const std::string& bytes() const { return bytes_; }

 private:
  // --- the buffer

  enum Target { None = 0, Vertices = 34962, Indexes = 34963 };

  template <class T>
  size_t AddView(const std::vector<T>& values, Target target) {
    JsonObject view;
    view.Add("buffer", 0).Add("byteOffset", bytes_.size()).Add("byteLength", values.size() * sizeof(T));
    if (target != None) view.Add("target", static_cast<int>(target));
    views_.Add(view);
    bytes_.append(reinterpret_cast<const char*>(values.data()), values.size() * sizeof(T));
    bytes_.resize((bytes_.size() + 3) / 4 * 4);
    return views_.size() - 1;
  }

  template <class T>
  size_t AddAccessor(const std::vector<T>& values, const char* type, size_t dimension, Target target,
                     const JsonObject& more = {}) {
    constexpr int kByte = 5121, kInteger = 5125, kFloat = 5126;
    JsonObject accessor = more;
    accessor.Add("bufferView", AddView(values, target));
    accessor.Add("componentType", std::is_same_v<T, float> ? kFloat : std::is_same_v<T, uint8_t> ? kByte : kInteger);
    accessor.Add("count", values.size() / dimension).Add("type", type);
    accessors_.Add(accessor);
    return accessors_.size() - 1;
  }

  // --- what the nodes show

  void AddPicture(const ScenePicture& picture) {
    JsonObject image;
    if (!picture.name.empty()) image.Add("name", picture.name);
    image.Add("mimeType", picture.values.format == PictureFormat::Jpg ? "image/jpeg" : "image/png");
    images_.Add(image.Add("bufferView", AddView(picture.values.bytes, None)));
  }

  void AddMaterial(const SceneMaterial& source) {
    const Color color =
        ToLinear(source.diffuse.value_or(source.picture == kNoIndex ? Color{0.8f, 0.8f, 0.8f} : Color{1, 1, 1}));
    JsonObject surface;
    surface.Add("baseColorFactor", JsonArray::Of(std::array{color.red, color.green, color.blue, source.alpha}));
    surface.Add("metallicFactor", 0).Add("roughnessFactor", std::sqrt(2 / (2 + 128 * source.shininess)));
    if (source.picture < scene_.pictures.size())
      surface.Add("baseColorTexture", JsonObject().Add("index", AddTexture(source)));
    JsonObject material;
    if (!source.name.empty()) material.Add("name", source.name);
    material.Add("pbrMetallicRoughness", surface).Add("doubleSided", true);  // CAD faces have no back
    if (source.alpha < 1) material.Add("alphaMode", "BLEND");
    if (source.emissive && *source.emissive != Color()) {
      const Color light = ToLinear(*source.emissive);
      material.Add("emissiveFactor", JsonArray::Of(std::array{light.red, light.green, light.blue}));
    }
    materials_.Add(material);
  }

  size_t AddTexture(const SceneMaterial& source) {
    constexpr int kRepeat = 10497, kClampToEdge = 33071;
    samplers_.Add(JsonObject()
                      .Add("wrapS", source.repeats_s ? kRepeat : kClampToEdge)
                      .Add("wrapT", source.repeats_t ? kRepeat : kClampToEdge));
    textures_.Add(JsonObject().Add("source", source.picture).Add("sampler", samplers_.size() - 1));
    return textures_.size() - 1;
  }

  void AddMesh(const SceneBody& body) {
    JsonArray pieces;
    for (const SceneMesh& mesh : body.meshes) pieces.Add(Piece(mesh));
    JsonObject mesh;
    if (!body.name.empty()) mesh.Add("name", body.name);
    meshes_.Add(mesh.Add("primitives", pieces));
  }

  JsonObject Piece(const SceneMesh& mesh) {
    Vec3 min = mesh.Point(0), max = min;
    for (uint32_t i = 1; i < mesh.VertexCount(); ++i) {
      const Vec3 p = mesh.Point(i);
      min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
      max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
    const auto corner = [](Vec3 v) {
      return JsonArray::Of(std::array{static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)});
    };
    JsonObject attributes;
    attributes.Add("POSITION", AddAccessor(mesh.points, "VEC3", 3, Vertices,
                                           JsonObject().Add("min", corner(min)).Add("max", corner(max))));
    if (!mesh.normals.empty()) attributes.Add("NORMAL", AddAccessor(mesh.normals, "VEC3", 3, Vertices));
    if (!mesh.texture_points.empty()) {
      std::vector<float> points = mesh.texture_points;
      for (size_t i = 1; i < points.size(); i += 2) points[i] = 1 - points[i];  // here from the top
      attributes.Add("TEXCOORD_0", AddAccessor(points, "VEC2", 2, Vertices));
    }
    if (!mesh.colors.empty()) {
      std::vector<uint8_t> colors = mesh.colors;
      for (size_t i = 0; i < colors.size(); ++i)
        if (i % 4 != 3) colors[i] = static_cast<uint8_t>(std::lround(ToLinear(colors[i] / 255.f) * 255));
      attributes.Add("COLOR_0", AddAccessor(colors, "VEC4", 4, Vertices, JsonObject().Add("normalized", true)));
    }
    constexpr int kModes[] = {0, 0, 1, 4};
    JsonObject piece;
    piece.Add("attributes", attributes).Add("mode", kModes[mesh.kind]);
    piece.Add("indices", AddAccessor(mesh.indexes, "SCALAR", 1, Indexes));
    if (mesh.material < scene_.materials.size()) piece.Add("material", mesh.material);
    return piece;
  }

  // --- nodes

  size_t AddNode(const SceneNode& source) {
    JsonArray children;
    for (const SceneNode& child : source.children) children.Add(AddNode(child));
    JsonObject node;
    if (!source.name.empty()) node.Add("name", source.name);
    if (!source.placement.IsIdentity()) node.Add("matrix", JsonArray::Of(source.placement.m));
    if (source.body < scene_.bodies.size()) node.Add("mesh", source.body);
    node.AddUnlessEmpty("children", children);
    if (const JsonObject extras = ExtrasOf(source); !extras.IsEmpty()) node.Add("extras", extras);
    nodes_.Add(node);
    return nodes_.size() - 1;
  }

  static JsonObject ExtrasOf(const SceneNode& node) {
    JsonObject extras;
    UniqueNames names;
    for (const auto& attribute : node.attributes)
      for (const AttributeValue& value : attribute->values) {
        std::string title = TextOf(attribute->title);
        if (attribute->values.size() > 1) title += '/' + TextOf(value.title);
        title = names.Add(title, {});
        if (const auto* text = std::get_if<std::string>(&value.value)) extras.Add(title, *text);
        if (const auto* number = std::get_if<int32_t>(&value.value)) extras.Add(title, *number);
        if (const auto* real = std::get_if<RealValue>(&value.value); real && std::isfinite(real->value))
          extras.Add(title, real->value);
      }
    return extras;
  }

  const Scene& scene_;
  std::string bytes_;
  JsonArray views_, accessors_, images_, samplers_, textures_, materials_, meshes_, nodes_;
};

// As references spell a file name.
std::string UriOf(std::string_view name) {
  std::string uri;
  for (const char c : name)
    if (const size_t at = std::string_view(" %#?").find(c); at == std::string_view::npos) uri += c;
    else uri += std::array{"%20", "%25", "%23", "%3F"}[at];
  return uri;
}

void WriteBinary(const std::string& document, const std::string& bytes, TextOutput& output) {
  const auto write = [&](uint32_t value) {
    output << std::string_view(reinterpret_cast<const char*>(&value), sizeof value);
  };
  const size_t text_size = (document.size() + 3) / 4 * 4;
  const size_t size = 12 + 8 + text_size + (bytes.empty() ? 0 : 8 + bytes.size());
  if (size > UINT32_MAX) throw WriteFailure{};
  output << "glTF", write(2), write(static_cast<uint32_t>(size));
  write(static_cast<uint32_t>(text_size));
  output << "JSON" << document << std::string(text_size - document.size(), ' ');
  if (bytes.empty()) return;
  write(static_cast<uint32_t>(bytes.size()));
  output << std::string_view("BIN\0", 4) << bytes;
}

}  // namespace

void WriteGltf(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  constexpr double kMetre = 1000;
  const PathParts path = SplitPath(files.path());
  const bool is_text = options.text || path.extension == ".gltf" || path.extension == ".GLTF";
  const Scene scene = SceneOf(model, options, kMetre);
  const std::string buffer_file = is_text ? path.name + ".bin" : std::string();
  Writer writer(scene);
  const std::string generator = options.application.empty() ? "KVNLIBS" : options.application;
  const std::string document = writer.Document(generator, UriOf(buffer_file));
  TextOutput output(files.main());
  if (is_text) output << document;
  else WriteBinary(document, writer.bytes(), output);
  output.Flush();
  if (!is_text || writer.bytes().empty()) return;
  OutputFile& buffer = files.Beside(buffer_file);
  if (!buffer.IsOpen() || !buffer.Write(writer.bytes())) throw WriteFailure{};
}

}  // namespace kvn::kernel
