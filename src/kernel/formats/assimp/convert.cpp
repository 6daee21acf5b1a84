#include "kernel/formats/assimp/convert.h"

#include <assimp/scene.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <set>

#include "base/text.h"
#include "kernel/formats/scene/motion.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel {
namespace {

std::string TextOf(const aiString& text) { return ToUtf8({text.data, text.length}); }

Vec3 VectorOf(const aiVector3D& v) { return {v.x, v.y, v.z}; }

Matrix4x4 MatrixOf(const aiMatrix4x4& matrix) {
  Matrix4x4 result;
  for (unsigned row = 0; row < 3; ++row)
    for (unsigned column = 0; column < 4; ++column) result.m[4 * column + row] = matrix[row][column];
  return result;
}

// What the file said: 0.0254, not 0.0253999996.
double Exact(float value) {
  char text[32];
  const auto end = std::to_chars(text, text + sizeof text, value).ptr;
  double exact = value;
  std::from_chars(text, end, exact);
  return exact;
}

uint8_t ByteOf(float part) { return static_cast<uint8_t>(std::lround(std::clamp(part, 0.f, 1.f) * 255)); }

// --- metadata

void AddValue(const std::string& title, const aiMetadataEntry& entry, std::vector<Ref<Attribute>>& attributes) {
  const auto add = [&](auto value) {
    attributes.push_back(Make<Attribute>(title));
    attributes.back()->values.push_back({{}, std::move(value)});
  };
  const auto value = [&]<class T>(T) { return *static_cast<const T*>(entry.mData); };
  switch (entry.mType) {
    case AI_BOOL:
      return add(int32_t{value(bool())});
    case AI_INT32:
      return add(value(int32_t()));
    case AI_UINT64:
      return add(std::to_string(value(uint64_t())));
    case AI_FLOAT:
      return add(RealValue{Exact(value(float()))});
    case AI_DOUBLE:
      return add(RealValue{value(double())});
    case AI_AISTRING:
      return add(TextOf(*static_cast<const aiString*>(entry.mData)));
    default:
      return;
  }
}

std::vector<Ref<Attribute>> AttributesOf(const aiMetadata* metadata) {
  // What the FBX importer notes of nodes that nobody described.
  static constexpr std::string_view kOwn[] = {"IsNull", "InheritType", "DefaultAttributeIndex", "UserProperties"};
  std::vector<Ref<Attribute>> attributes;
  for (unsigned i = 0; metadata && i < metadata->mNumProperties; ++i) {
    const std::string title = TextOf(metadata->mKeys[i]);
    if (std::find(std::begin(kOwn), std::end(kOwn), title) == std::end(kOwn))
      AddValue(title, metadata->mValues[i], attributes);
  }
  return attributes;
}

// --- meshes

void AddVertices(const aiMesh& mesh, SceneMesh& result) {
  static_assert(sizeof(aiVector3D) == 3 * sizeof(float));
  const size_t count = mesh.mNumVertices;
  const auto flat = [&](const aiVector3D* vectors) {
    return vectors ? std::vector<float>(&vectors->x, &vectors->x + 3 * count) : std::vector<float>();
  };
  result.points = flat(mesh.mVertices);
  result.normals = flat(mesh.mNormals);
  if (const aiVector3D* const points = mesh.mTextureCoords[0])
    for (size_t i = 0; i < count; ++i)
      result.texture_points.insert(result.texture_points.end(), {points[i].x, points[i].y});
  if (const aiColor4D* const colors = mesh.mColors[0])
    for (size_t i = 0; i < count; ++i)
      for (const float part : {colors[i].r, colors[i].g, colors[i].b, colors[i].a})
        result.colors.push_back(ByteOf(part));
}

// One mesh for each kind of element that there is.
void AddMeshes(const aiMesh& mesh, uint32_t material, SceneBody& body) {
  for (const auto kind : {SceneMesh::Triangles, SceneMesh::Lines, SceneMesh::Points}) {
    SceneMesh result;
    for (unsigned i = 0; i < mesh.mNumFaces; ++i) {
      const aiFace& face = mesh.mFaces[i];
      if (face.mNumIndices == static_cast<unsigned>(kind))
        result.indexes.insert(result.indexes.end(), face.mIndices, face.mIndices + face.mNumIndices);
    }
    if (result.indexes.empty()) continue;
    result.kind = kind;
    result.material = material;
    AddVertices(mesh, result);
    body.meshes.push_back(std::move(result));
  }
}

// --- materials

PictureValues RawPicture(const aiTexture& texture) {
  const size_t count = size_t{texture.mWidth} * texture.mHeight;
  PictureValues picture{PictureFormat::RawRgba, {}, texture.mWidth, texture.mHeight};
  picture.bytes.reserve(4 * count);
  for (size_t i = 0; i < count; ++i) {
    const aiTexel& pixel = texture.pcData[i];
    picture.bytes.insert(picture.bytes.end(), {pixel.r, pixel.g, pixel.b, pixel.a});
  }
  return picture;
}

class Converter {
 public:
  Converter(const aiScene& source, const AssimpFormat& format, const Neighbours& neighbours)
      : source_(source), format_(format), neighbours_(neighbours) {
    for (unsigned i = 0; i < source.mNumCameras; ++i) viewers_.insert(TextOf(source.mCameras[i]->mName));
    for (unsigned i = 0; i < source.mNumLights; ++i) viewers_.insert(TextOf(source.mLights[i]->mName));
  }

  Scene Run(const std::string& title) {
    for (unsigned i = 0; i < source_.mNumMaterials; ++i) scene_.materials.push_back(MaterialOf(*source_.mMaterials[i]));
    for (unsigned i = 0; i < source_.mNumAnimations; ++i) AddAnimation(*source_.mAnimations[i]);
    SceneNode root = NodeOf(*source_.mRootNode, Matrix4x4(), 0);
    AddCameras();
    AddLights();
    SetUnit(root);
    // Assimp made the root itself; it is placed to turn the file's axes to those of assimp.
    root.placement = {};
    root.motions.clear();
    root.name = title;
    root.attributes.clear();
    scene_.AddRoot(std::move(root), title);
    return std::move(scene_);
  }

 private:
  void SetUnit(const SceneNode& root) {
    float centimetres = 0;
    if (format_.root_scales_to_metres) scene_.unit = 1000 * Exact(static_cast<float>(root.placement.m[0]));
    else if (source_.mMetaData && source_.mMetaData->Get("UnitScaleFactor", centimetres) && centimetres > 0)
      scene_.unit = 10 * Exact(centimetres);
  }

  // --- animations

  void AddAnimation(const aiAnimation& animation) {
    const auto index = static_cast<uint32_t>(scene_.animations.size());
    scene_.animations.push_back(TextOf(animation.mName));
    const double second = animation.mTicksPerSecond > 0 ? animation.mTicksPerSecond : 25;
    for (unsigned i = 0; i < animation.mNumChannels; ++i) {
      const aiNodeAnim& channel = *animation.mChannels[i];
      const auto vectors = [&](const aiVectorKey* keys, unsigned count, SceneTrack<Vec3>& track) {
        for (unsigned j = 0; j < count; ++j) track.keys.emplace_back(keys[j].mTime / second, VectorOf(keys[j].mValue));
      };
      SceneTracks tracks;
      vectors(channel.mPositionKeys, channel.mNumPositionKeys, tracks.position);
      vectors(channel.mScalingKeys, channel.mNumScalingKeys, tracks.scale);
      for (unsigned j = 0; j < channel.mNumRotationKeys; ++j) {
        const auto& [w, x, y, z] = channel.mRotationKeys[j].mValue;
        tracks.rotation.keys.emplace_back(channel.mRotationKeys[j].mTime / second, Quaternion{w, x, y, z});
      }
      motions_[TextOf(channel.mNodeName)].push_back({index, KeysOf(std::move(tracks), {})});
    }
  }

  // --- nodes

  SceneNode NodeOf(const aiNode& node, const Matrix4x4& above, int depth) {
    if (depth > kMaxSceneDepth) throw ReadFailure{};
    SceneNode result;
    result.name = TextOf(node.mName);
    result.placement = MatrixOf(node.mTransformation);
    result.attributes = AttributesOf(node.mMetaData);
    const Matrix4x4 placement = depth == 0 ? Matrix4x4() : result.placement * above;
    places_.emplace(result.name, placement);
    if (const auto motions = motions_.extract(result.name)) result.motions = std::move(motions.mapped());
    if (node.mNumMeshes > 0) result.body = BodyOf(node);
    for (unsigned i = 0; i < node.mNumChildren; ++i) {
      SceneNode child = NodeOf(*node.mChildren[i], placement, depth + 1);
      const bool is_empty = child.body == kNoIndex && child.children.empty();
      if (!is_empty || !viewers_.contains(child.name)) result.children.push_back(std::move(child));
    }
    return result;
  }

  uint32_t BodyOf(const aiNode& node) {
    const std::vector<unsigned> meshes(node.mMeshes, node.mMeshes + node.mNumMeshes);
    const auto [known, is_new] = bodies_.try_emplace(meshes, static_cast<uint32_t>(scene_.bodies.size()));
    if (is_new) {
      SceneBody& body = scene_.bodies.emplace_back();
      body.name = BodyName(*source_.mMeshes[meshes[0]], node);
      for (const unsigned mesh : meshes) AddMeshes(*source_.mMeshes[mesh], MaterialFor(*source_.mMeshes[mesh]), body);
    }
    return known->second;
  }

  std::string BodyName(const aiMesh& mesh, const aiNode& node) const {
    std::string name = TextOf(mesh.mName);
    const bool is_number = name.find_first_not_of("0123456789") == std::string::npos;
    return is_number ? TextOf(node.mName) : name;
  }

  // --- materials

  // Assimp invents a material where the file names none. The colours of the vertices come before that.
  uint32_t MaterialFor(const aiMesh& mesh) const {
    const unsigned index = mesh.mMaterialIndex;
    const bool is_invented =
        index < source_.mNumMaterials && source_.mMaterials[index]->GetName() == aiString(AI_DEFAULT_MATERIAL_NAME);
    return is_invented && mesh.mColors[0] ? kNoIndex : index;
  }

  SceneMaterial MaterialOf(const aiMaterial& material) {
    SceneMaterial result;
    aiString name;
    if (material.Get(AI_MATKEY_NAME, name) == AI_SUCCESS && name != aiString(AI_DEFAULT_MATERIAL_NAME))
      result.name = TextOf(name);
    const auto color = [&](const char* key, unsigned type, unsigned index) -> std::optional<Color> {
      aiColor4D c;
      if (material.Get(key, type, index, c) != AI_SUCCESS) return {};
      return Color{c.r, c.g, c.b};
    };
    result.diffuse = color(AI_MATKEY_COLOR_DIFFUSE);
    result.ambient = color(AI_MATKEY_COLOR_AMBIENT);
    result.specular = color(AI_MATKEY_COLOR_SPECULAR);
    result.emissive = color(AI_MATKEY_COLOR_EMISSIVE);
    material.Get(AI_MATKEY_OPACITY, result.alpha);
    if (float exponent = 0; material.Get(AI_MATKEY_SHININESS, exponent) == AI_SUCCESS)
      result.shininess = std::clamp(exponent / 128, 0.f, 1.f);
    AddTexture(material, result);
    return result;
  }

  void AddTexture(const aiMaterial& material, SceneMaterial& result) {
    for (const aiTextureType type : {aiTextureType_DIFFUSE, aiTextureType_BASE_COLOR}) {
      aiString path;
      aiTextureMapMode modes[3] = {aiTextureMapMode_Wrap, aiTextureMapMode_Wrap, aiTextureMapMode_Wrap};
      if (material.GetTexture(type, 0, &path, nullptr, nullptr, nullptr, nullptr, modes) != AI_SUCCESS) continue;
      result.picture = PictureAt(path);
      const auto repeats = [](aiTextureMapMode mode) {
        return mode == aiTextureMapMode_Wrap || mode == aiTextureMapMode_Mirror;
      };
      result.repeats_s = repeats(modes[0]), result.repeats_t = repeats(modes[1]);
      return;
    }
  }

  uint32_t PictureAt(const aiString& path) {
    const auto [known, is_new] = pictures_.try_emplace(path.C_Str(), kNoIndex);
    if (!is_new) return known->second;
    if (const aiTexture* const texture = source_.GetEmbeddedTexture(path.C_Str())) {
      const std::string_view file(reinterpret_cast<const char*>(texture->pcData), texture->mWidth);
      scene_.pictures.push_back(texture->mHeight == 0 ? PictureOf(TextOf(texture->mFilename), file)
                                                      : ScenePicture{{}, RawPicture(*texture)});
    } else if (const auto file = neighbours_({path.data, path.length})) {
      scene_.pictures.push_back(PictureOf({path.data, path.length}, *file));
    } else {
      return kNoIndex;
    }
    return known->second = static_cast<uint32_t>(scene_.pictures.size() - 1);
  }

  // --- cameras and lights stand in the coordinates of the nodes that have their names

  Matrix4x4 PlaceOf(const aiString& name) const {
    const auto place = places_.find(TextOf(name));
    return place == places_.end() ? Matrix4x4() : place->second;
  }

  void AddCameras() {
    for (unsigned i = 0; i < source_.mNumCameras; ++i) {
      const aiCamera& from = *source_.mCameras[i];
      const Matrix4x4 place = PlaceOf(from.mName);
      auto camera = Make<Camera>();
      camera->set_name(TextOf(from.mName));
      camera->location = place.TransformPoint(VectorOf(from.mPosition));
      camera->look_at = camera->location + Normalized(place.TransformVector(VectorOf(from.mLookAt)));
      camera->up = Normalized(place.TransformVector(VectorOf(from.mUp)));
      camera->aspect_ratio = from.mAspect > 0 ? from.mAspect : 1;
      camera->is_orthographic = from.mOrthographicWidth > 0;
      if (camera->is_orthographic) {
        camera->x_fov = from.mOrthographicWidth;
        camera->y_fov = camera->x_fov / camera->aspect_ratio;
      } else {
        camera->x_fov = from.mHorizontalFOV;
        camera->y_fov = 2 * std::atan(std::tan(camera->x_fov / 2) / camera->aspect_ratio);
      }
      camera->z_near = from.mClipPlaneNear, camera->z_far = from.mClipPlaneFar;
      scene_.cameras.push_back(std::move(camera));
    }
  }

  void AddLights() {
    for (unsigned i = 0; i < source_.mNumLights; ++i) {
      const aiLight& from = *source_.mLights[i];
      Ref<AmbientLight> light = LightOf(from, PlaceOf(from.mName));
      if (!light) continue;
      light->set_name(TextOf(from.mName));
      light->ambient = ColorOf(from.mColorAmbient);
      light->diffuse = ColorOf(from.mColorDiffuse);
      light->specular = ColorOf(from.mColorSpecular);
      scene_.lights.push_back(std::move(light));
    }
  }

  static Ref<AmbientLight> LightOf(const aiLight& from, const Matrix4x4& place) {
    const Vec3 location = place.TransformPoint(VectorOf(from.mPosition));
    const Vec3 direction = Normalized(place.TransformVector(VectorOf(from.mDirection)));
    const auto attenuate = [&](auto& light) {
      light.location = location;
      light.constant_attenuation = from.mAttenuationConstant;
      light.linear_attenuation = from.mAttenuationLinear;
      light.quadratic_attenuation = from.mAttenuationQuadratic;
    };
    switch (from.mType) {
      case aiLightSource_AMBIENT:
        return Make<AmbientLight>();
      case aiLightSource_DIRECTIONAL: {
        auto light = Make<DirectionalLight>();
        light->direction = direction;
        light->intensity = Brightness(from.mColorDiffuse);
        return light;
      }
      case aiLightSource_POINT: {
        auto light = Make<PointLight>();
        attenuate(*light);
        return light;
      }
      case aiLightSource_SPOT: {
        auto light = Make<SpotLight>();
        attenuate(*light);
        light->direction = direction;
        light->fall_off_angle = from.mAngleOuterCone;
        return light;
      }
      default:
        return {};
    }
  }

  // Light may be brighter than any colour.
  static float Brightness(const aiColor3D& light) { return std::max({light.r, light.g, light.b, 1.f}); }
  static uint32_t ColorOf(const aiColor3D& light) {
    const float brightness = Brightness(light);
    return Tables().AddColor({light.r / brightness, light.g / brightness, light.b / brightness});
  }

  const aiScene& source_;
  const AssimpFormat& format_;
  const Neighbours& neighbours_;
  Scene scene_;
  std::map<std::vector<unsigned>, uint32_t> bodies_;
  std::map<std::string, uint32_t> pictures_;
  std::map<std::string, Matrix4x4> places_;
  std::map<std::string, std::vector<SceneMotion>> motions_;  // by the name of the node, until it is there
  std::set<std::string> viewers_;                            // nodes that only place a camera or light are no products
};

}  // namespace

Scene Convert(const aiScene& scene, const AssimpFormat& format, const std::string& title,
              const Neighbours& neighbours) {
  return Converter(scene, format, neighbours).Run(title);
}

}  // namespace kvn::kernel
