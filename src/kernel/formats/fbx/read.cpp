#include <array>

#include "base/angles.h"
#include "base/progress.h"
#include "kernel/formats/fbx/fbx.h"
#include "kernel/formats/fbx/geometry.h"
#include "kernel/formats/fbx/materials.h"
#include "kernel/formats/fbx/motions.h"
#include "kernel/formats/scene/motion.h"
#include "kernel/formats/scene/viewers.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel {
namespace {

class Reader {
 public:
  Reader(const Source& source, const Neighbours& neighbours)
      : budget_(source.budget()),
        nodes_(budget_.nodes),
        file_(ParseFbx(source.Content(), budget_.unpacked)),
        objects_(file_),
        materials_(objects_, neighbours, scene_),
        placements_(file_, objects_, scene_) {}

  Scene Read(const std::string& title) {
    const FbxElement& settings = file_["GlobalSettings"]["Properties70"];
    if (const auto unit = PropertyIn(settings, "UnitScaleFactor"); unit && !unit->empty() && unit->front().number > 0)
      scene_.unit = 10 * unit->front().number;  // from centimetres
    SceneNode root;
    root.placement = AxesOf(settings);
    ProgressScope progress("Reading FBX file", static_cast<int32_t>(objects_.Of(0).size()) + 1);
    for (const FbxObjects::Link& model : objects_.Of(0)) {
      if (model.object->type == "Model") AddNode(model, root.placement, 0, root);
      if (progress.Step()) throw ReadFailure{};
    }
    if (!scene_.animations.empty() && !file_["Objects"]["Deformer"].name.empty()) ReportBending();
    scene_.AddRoot(std::move(root), title);
    return std::move(scene_);
  }

 private:
  // To right: X, up: Z. The third axis follows, since they turn the usual way.
  static Matrix4x4 AxesOf(const FbxElement& settings) {
    const auto number = [&](const char* name, int otherwise) {
      const auto values = PropertyIn(settings, name);
      return values && !values->empty() ? static_cast<int>(std::clamp<int64_t>(values->front().integer, -1, 3))
                                        : otherwise;
    };
    constexpr std::array<Vec3, 3> kAxes{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    const int up = number("UpAxis", 1), right = number("CoordAxis", 0);
    if (up < 0 || up > 2 || right < 0 || right > 2 || up == right) return YUpToZUp();
    const Vec3 z = kAxes[up] * (number("UpAxisSign", 1) < 0 ? -1 : 1);
    const Vec3 x = kAxes[right] * (number("CoordAxisSign", 1) < 0 ? -1 : 1), y = Cross(z, x);
    return Matrix4x4({x.x, y.x, z.x, 0, x.y, y.y, z.y, 0, x.z, y.z, z.z, 0, 0, 0, 0, 1});
  }

  void AddNode(const FbxObjects::Link& model, const Matrix4x4& above, int depth, SceneNode& father) {
    if (IsBreakRequested() || IsTooDeep(depth)) throw ReadFailure{};
    nodes_.Take(1);
    SceneNode node;
    node.name = model.object->name;
    TakeCopy(node.name, budget_);
    node.placement = FbxPlacements::Of(*model.object);
    node.motions = placements_.MotionsOf(model);
    for (const SceneMotion& motion : node.motions) budget_.keys.Take(motion.keys.size());
    AddAttributes(*model.object, node);
    node.body = BodyOf(model);
    const Matrix4x4 place = node.placement * above;
    bool is_viewer = false;
    for (const FbxObjects::Link& part : objects_.Of(model.id)) {
      if (part.object->type == "Model" && part.property.empty()) AddNode(part, place, depth + 1, node);
      if (part.object->type != "NodeAttribute") continue;
      if (part.object->kind == "Camera") AddCamera(*part.object, node.name, place), is_viewer = true;
      if (part.object->kind == "Light") AddLight(*part.object, node.name, place), is_viewer = true;
    }
    // One that only places a camera or a light is no product.
    if (!is_viewer || node.body != kNoIndex || !node.children.empty()) father.children.push_back(std::move(node));
  }

  // What users have added is marked.
  static void AddAttributes(const FbxObject& model, SceneNode& node) {
    for (const FbxElement& property : (*model.element)["Properties70"].below) {
      const std::vector<FbxValue> values = property.Values();
      if (values.size() < 5 || values[3].text.find('U') == std::string_view::npos) continue;
      const std::string_view type = values[1].text;
      const auto add = [&](auto value) {
        node.attributes.push_back(Make<Attribute>(std::string(values[0].text)));
        node.attributes.back()->values.push_back({{}, std::move(value)});
      };
      if (type == "KString") add(std::string(values[4].text));
      else if (type == "int" || type == "Integer" || type == "bool" || type == "Bool" || type == "enum")
        add(static_cast<int32_t>(std::clamp<int64_t>(values[4].integer, INT32_MIN, INT32_MAX)));
      else if (type == "double" || type == "Number" || type == "float") add(RealValue{values[4].number});
    }
  }

  // --- bodies: the same geometries with the same materials are one

  uint32_t BodyOf(const FbxObjects::Link& model) {
    BodyKey key;
    key.placement = FbxPlacements::OfGeometry(*model.object).m;
    std::vector<const FbxObject*> geometries;
    for (const FbxObjects::Link& part : objects_.Of(model.id)) {
      if (part.object->type == "Geometry") key.geometries.push_back(part.id), geometries.push_back(part.object);
      if (part.object->type == "Material") key.materials.push_back(materials_.Of(part));
    }
    if (geometries.empty()) return kNoIndex;
    const auto [known, is_new] = bodies_.try_emplace(key, static_cast<uint32_t>(scene_.bodies.size()));
    if (!is_new) return known->second;
    SceneBody& body = scene_.bodies.emplace_back();
    SceneItem item;
    item.placement = Matrix4x4(key.placement);
    for (const FbxObject* geometry : geometries) {
      if (body.name.empty()) body.name = geometry->name;
      if (const auto name = geometry->Property(kFbxItemName); name && !name->empty()) item.name = name->front().text;
      for (SceneMesh& mesh : MeshesOf(*geometry->element)) {
        budget_.corners.Take(mesh.indexes.size());
        mesh.material = mesh.material < key.materials.size() ? key.materials[mesh.material] : kNoIndex;
        item.meshes.push_back(std::move(mesh));
      }
    }
    if (body.name.empty()) body.name = model.object->name;
    if (item.name.empty() && item.placement.IsIdentity()) {
      body.meshes = std::move(item.meshes);
    } else {
      if (item.name.empty()) item.name = body.name;
      body.items.push_back(std::move(item));
    }
    return known->second;
  }

  // --- cameras look along the X axis of their models, lights shine against the Y axis

  void AddCamera(const FbxObject& source, const std::string& name, const Matrix4x4& place) {
    Ref<Camera> camera = CameraAt(Matrix4x4({0, 0, 1, 0, 0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 0, 1}) * place, name);
    const double width = source.NumberOr("AspectWidth", 1), height = source.NumberOr("AspectHeight", 1);
    camera->aspect_ratio = width > 0 && height > 0 ? width / height : 1;
    camera->is_orthographic = source.NumberOr("CameraProjectionType", 0) == 1;
    if (camera->is_orthographic) {
      camera->x_fov = source.NumberOr("OrthoZoom", 1);
      camera->y_fov = camera->x_fov / camera->aspect_ratio;
    } else {
      camera->x_fov = source.NumberOr("FieldOfView", 40) * kDegree;
      camera->y_fov = 2 * std::atan(std::tan(camera->x_fov / 2) / camera->aspect_ratio);
    }
    camera->z_near = source.NumberOr("NearPlane", 0), camera->z_far = source.NumberOr("FarPlane", 0);
    scene_.cameras.push_back(std::move(camera));
  }

  void AddLight(const FbxObject& source, const std::string& name, const Matrix4x4& place) {
    enum Type : uint8_t { Point, Directional, Spot };
    const auto type = static_cast<int>(std::clamp(source.NumberOr("LightType", Point), 0., 9.));
    const Vec3 direction = Normalized(place.TransformVector({0, -1, 0}));
    Ref<AmbientLight> light;
    if (type == Directional) {
      auto directional = Make<DirectionalLight>();
      directional->direction = direction;
      directional->intensity = source.NumberOr("Intensity", 100) / 100;
      light = directional;
    } else if (type == Spot) {
      auto spot = Make<SpotLight>();
      spot->location = place.TransformPoint({}), spot->direction = direction;
      spot->fall_off_angle = source.NumberOr("OuterAngle", 45) * kDegree;
      light = spot;
    } else {
      auto point = Make<PointLight>();
      point->location = place.TransformPoint({});
      light = point;
    }
    light->set_name(name);
    const Vec3 color = source.VectorOr("Color", {1, 1, 1});
    light->diffuse =
        Tables().AddColor({static_cast<float>(color.x), static_cast<float>(color.y), static_cast<float>(color.z)});
    scene_.lights.push_back(std::move(light));
  }

  struct BodyKey {
    std::vector<int64_t> geometries;
    std::vector<uint32_t> materials;
    std::array<double, 16> placement;
    auto operator<=>(const BodyKey&) const = default;
  };

  LoadBudget& budget_;
  Quota nodes_;
  Scene scene_;
  const FbxElement file_;
  const FbxObjects objects_;
  FbxMaterials materials_;
  const FbxPlacements placements_;
  std::map<BodyKey, uint32_t> bodies_;
};

}  // namespace

bool IsFbx(const Source& source) {
  return source.Head().starts_with("Kaydara FBX Binary") || source.Head().starts_with("; FBX");
}

FileInformation DescribeFbx(const Source& source) {
  const FbxElement root = ParseFbx(source.Content(), source.budget().unpacked);
  const FbxElement& head = root["FBXHeaderExtension"];
  const int64_t version = FbxVersion(source.Content());
  return {.program = std::string(head["Creator"].Value().text),
          .version = version ? std::to_string(version / 1000) + '.' + std::to_string(version / 100 % 10) : "",
          .time = std::string(root["CreationTime"].Value().text)};
}

void ReadFbx(const Source& source, const LoadOptions& options, ModelFile& model) {
  // Older files connect objects by their names.
  if (FbxVersion(source.Content()) < 7000) throw ReadFailure{ReadStatus::TooOld};
  const Neighbours neighbours = NeighboursOnDisk(source, options);
  FillModel(Reader(source, neighbours).Read(source.Title()), options, model);
}

}  // namespace kvn::kernel
