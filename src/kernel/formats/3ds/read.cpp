#include <cstring>
#include <map>
#include <numbers>

#include "base/progress.h"
#include "base/text.h"
#include "kernel/formats/3ds/3ds.h"
#include "kernel/formats/scene/neighbours.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel {
namespace {

enum ChunkKind : uint16_t {
  kColorOfFloats = 0x0010,
  kColorOfBytes = 0x0011,
  kWholePercent = 0x0030,
  kRealPercent = 0x0031,
  kEditor = 0x3D3D,
  kNamed = 0x4000,
  kMesh = 0x4100,
  kPoints = 0x4110,
  kFaces = 0x4120,
  kFacesOfMaterial = 0x4130,
  kTexturePoints = 0x4140,
  kLight = 0x4600,
  kSpot = 0x4610,
  kView = 0x4700,
  kMaterialName = 0xA000,
  kAmbient = 0xA010,
  kDiffuse = 0xA020,
  kSpecular = 0xA030,
  kShininess = 0xA040,
  kTransparency = 0xA050,
  kTexture = 0xA200,
  kTextureFile = 0xA300,
  kMaterial = 0xAFFF,
  kMotion = 0xB000,
  kMotionOfObject = 0xB002,
  kNodeName = 0xB010,
  kNodeId = 0xB030
};

// What is left of a chunk. Reading beyond its end throws ReadFailure.
class Chunk {
 public:
  explicit Chunk(std::string_view rest) : rest_(rest) {}

  template <class T>
  T Value() {
    T value;
    if (rest_.size() < sizeof value) throw ReadFailure{};
    std::memcpy(&value, rest_.data(), sizeof value);
    rest_.remove_prefix(sizeof value);
    return value;
  }
  Vec3 Vector() {
    const double x = Value<float>(), y = Value<float>(), z = Value<float>();
    return {x, y, z};
  }
  std::string Text() {
    const size_t end = rest_.find('\0');
    if (end == std::string_view::npos) throw ReadFailure{};
    std::string text = ToUtf8(rest_.substr(0, end));
    rest_.remove_prefix(end + 1);
    return text;
  }
  // A number of values, and the values.
  template <class T>
  std::vector<T> List(size_t each) {
    std::vector<T> values(Value<uint16_t>() * each);
    if (rest_.size() < values.size() * sizeof(T)) throw ReadFailure{};
    std::memcpy(values.data(), rest_.data(), values.size() * sizeof(T));
    rest_.remove_prefix(values.size() * sizeof(T));
    return values;
  }

  // Calls f(kind, chunk) for each chunk in the rest.
  template <class F>
  void ForEach(F&& f) {
    while (rest_.size() >= 6) {
      const auto kind = Value<uint16_t>();
      const auto size = Value<uint32_t>();
      if (size < 6 || size - 6 > rest_.size()) throw ReadFailure{};
      f(kind, Chunk(rest_.substr(0, size - 6)));
      rest_.remove_prefix(size - 6);
    }
  }

 private:
  std::string_view rest_;
};

std::optional<Color> ColorOf(Chunk chunk) {
  std::optional<Color> color;
  chunk.ForEach([&](uint16_t kind, Chunk value) {
    if (color) return;  // a second one is the same, corrected for old screens
    float parts[3];
    for (float& part : parts) {
      if (kind == kColorOfFloats) part = value.Value<float>();
      else if (kind == kColorOfBytes) part = value.Value<uint8_t>() / 255.f;
      else return;
    }
    color = Color{parts[0], parts[1], parts[2]};
  });
  return color;
}

float PartOf(Chunk chunk) {
  float part = 0;
  chunk.ForEach([&](uint16_t kind, Chunk value) {
    if (kind == kWholePercent) part = value.Value<int16_t>() / 100.f;
    if (kind == kRealPercent) part = value.Value<float>();
  });
  return part;
}

class Reader {
 public:
  explicit Reader(const Neighbours& neighbours) : neighbours_(neighbours) {}

  Scene Read(std::string_view file, const std::string& title) {
    Chunk main(file);
    main.ForEach([&](uint16_t, Chunk chunk) {
      chunk.ForEach([&](uint16_t kind, Chunk part) {
        if (kind == kEditor) ReadEditor(part);
        if (kind == kMotion) ReadMotion(part);
      });
    });
    SceneNode root;
    for (uint32_t i = 0; i < objects_.size(); ++i)
      if (objects_[i].father == kNoIndex) root.children.push_back(NodeOf(i, 0));
    scene_.AddRoot(std::move(root), title);
    return std::move(scene_);
  }

 private:
  void ReadEditor(Chunk editor) {
    editor.ForEach([&](uint16_t kind, Chunk part) {
      if (IsBreakRequested()) throw ReadFailure{};
      if (kind == kMaterial) ReadMaterial(part);
      if (kind != kNamed) return;
      const std::string name = part.Text();
      part.ForEach([&](uint16_t object, Chunk content) {
        if (object == kMesh) ReadMesh(name, content);
        if (object == kLight) ReadLight(name, content);
        if (object == kView) ReadCamera(name, content);
      });
    });
  }

  void ReadMaterial(Chunk chunk) {
    SceneMaterial material;
    chunk.ForEach([&](uint16_t kind, Chunk part) {
      if (kind == kMaterialName) material.name = part.Text();
      if (kind == kAmbient) material.ambient = ColorOf(part);
      if (kind == kDiffuse) material.diffuse = ColorOf(part);
      if (kind == kSpecular) material.specular = ColorOf(part);
      if (kind == kShininess) material.shininess = PartOf(part);
      if (kind == kTransparency) material.alpha = 1 - PartOf(part);
      if (kind != kTexture) return;
      part.ForEach([&](uint16_t texture, Chunk value) {
        if (texture != kTextureFile) return;
        const std::string name = value.Text();
        const auto file = neighbours_(name);
        if (!file) return;
        material.picture = static_cast<uint32_t>(scene_.pictures.size());
        scene_.pictures.push_back(PictureOf(name, *file));
      });
    });
    materials_[material.name] = static_cast<uint32_t>(scene_.materials.size());
    scene_.materials.push_back(std::move(material));
  }

  void ReadMesh(const std::string& name, Chunk chunk) {
    std::vector<float> points, texture_points;
    std::vector<uint16_t> corners;      // three and a word of flags for each face
    std::vector<uint32_t> material_of;  // each face
    chunk.ForEach([&](uint16_t kind, Chunk part) {
      if (kind == kPoints) points = part.List<float>(3);
      if (kind == kTexturePoints) texture_points = part.List<float>(2);
      if (kind != kFaces) return;
      corners = part.List<uint16_t>(4);
      material_of.assign(corners.size() / 4, kNoIndex);
      part.ForEach([&](uint16_t detail, Chunk value) {
        if (detail != kFacesOfMaterial) return;
        const auto material = materials_.find(value.Text());
        for (const uint16_t face : value.List<uint16_t>(1))
          if (face < material_of.size() && material != materials_.end()) material_of[face] = material->second;
      });
    });
    std::map<uint32_t, SceneMesh> meshes;
    for (size_t face = 0; face < material_of.size(); ++face) {
      SceneMesh& mesh = meshes[material_of[face]];
      mesh.indexes.insert(mesh.indexes.end(), &corners[4 * face], &corners[4 * face] + 3);
    }
    SceneBody body;
    body.name = name;
    for (auto& [material, mesh] : meshes) {
      mesh.material = material;
      mesh.points = points;
      if (texture_points.size() / 2 == points.size() / 3) mesh.texture_points = texture_points;
      body.meshes.push_back(std::move(mesh));
    }
    by_name_.try_emplace(name, static_cast<uint32_t>(objects_.size()));
    objects_.emplace_back();  // in the order of the bodies
    scene_.bodies.push_back(std::move(body));
  }

  void ReadLight(const std::string& name, Chunk chunk) {
    const Vec3 location = chunk.Vector();
    Ref<AmbientLight> light;
    std::optional<Color> color;
    chunk.ForEach([&](uint16_t kind, Chunk part) {
      if (kind == kColorOfFloats) {
        const Vec3 c = part.Vector();
        color = Color{static_cast<float>(c.x), static_cast<float>(c.y), static_cast<float>(c.z)};
      } else if (kind == kSpot) {
        auto spot = Make<SpotLight>();
        spot->location = location;
        spot->direction = Normalized(part.Vector() - location);
        part.Value<float>();  // the angle of the bright spot, in degrees like the next
        spot->fall_off_angle = part.Value<float>() * std::numbers::pi / 360;
        light = spot;
      }
    });
    if (!light) {
      auto point = Make<PointLight>();
      point->location = location;
      light = point;
    }
    light->set_name(name);
    light->diffuse = Tables().AddColor(color.value_or(Color{1, 1, 1}));
    scene_.lights.push_back(std::move(light));
  }

  void ReadCamera(const std::string& name, Chunk chunk) {
    auto camera = Make<Camera>();
    camera->set_name(name);
    camera->location = chunk.Vector();
    camera->look_at = chunk.Vector();
    camera->up = {0, 0, 1};
    chunk.Value<float>();                      // roll
    const double lens = chunk.Value<float>();  // in millimetres, for a film 36 mm wide
    camera->x_fov = camera->y_fov = 2 * std::atan(18 / std::max(lens, 1.));
    scene_.cameras.push_back(std::move(camera));
  }

  // Only this part tells which object belongs to which. Fathers come first.
  void ReadMotion(Chunk motion) {
    std::map<int, uint32_t> by_id;
    int next_id = 0;  // of nodes that don't say theirs
    motion.ForEach([&](uint16_t kind, Chunk part) {
      if (kind != kMotionOfObject) return;
      int id = next_id++, father = -1;
      auto object = by_name_.end();
      part.ForEach([&](uint16_t detail, Chunk value) {
        if (detail == kNodeId) id = value.Value<int16_t>();
        if (detail != kNodeName) return;
        object = by_name_.find(value.Text());
        value.Value<uint32_t>();  // flags
        father = value.Value<int16_t>();
      });
      if (object == by_name_.end()) return;  // a group without a shape, a camera or a light
      by_id[id] = object->second;
      if (const auto above = by_id.find(father); above != by_id.end()) Attach(object->second, above->second);
    });
  }

  void Attach(uint32_t object, uint32_t father) {
    if (objects_[object].father != kNoIndex) return;
    int depth = 0;
    for (uint32_t above = father; above != kNoIndex; above = objects_[above].father)
      if (above == object || ++depth > kMaxSceneDepth) return;
    objects_[object].father = father;
    objects_[father].children.push_back(object);
  }

  SceneNode NodeOf(uint32_t object, int depth) const {
    if (depth > kMaxSceneDepth) throw ReadFailure{};
    SceneNode node;
    node.name = scene_.bodies[object].name;
    node.body = object;
    for (const uint32_t child : objects_[object].children) node.children.push_back(NodeOf(child, depth + 1));
    return node;
  }

  struct Object {
    uint32_t father = kNoIndex;
    std::vector<uint32_t> children;
  };

  const Neighbours& neighbours_;
  Scene scene_;
  std::map<std::string, uint32_t> materials_;
  std::vector<Object> objects_;
  std::map<std::string, uint32_t> by_name_;
};

}  // namespace

bool Is3ds(const Source& source) {
  const std::string_view head = source.Head();
  return head.starts_with("MM") || head.starts_with("\x3D\xC2");
}

void Read3ds(const Source& source, const LoadOptions& options, ModelFile& model) {
  const Neighbours neighbours = NeighboursOnDisk(source, options);
  FillModel(Reader(neighbours).Read(source.Content(), source.Title()), options, model);
}

}  // namespace kvn::kernel
