// From the blocks of a file to a model.
#include <charconv>
#include <cmath>
#include <numbers>

#include "base/progress.h"
#include "kernel/formats/scene/motion.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/shared/copied_text.h"
#include "kernel/formats/u3d/document.h"
#include "kernel/formats/u3d/mesh_builder.h"
#include "kernel/formats/u3d/product_data.h"
#include "kernel/formats/u3d/u3d.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"

using std::string_view_literals::operator""sv;

namespace kvn::kernel {
namespace u3d {
namespace {

const std::string* FindMetadata(const Node& node, std::string_view key) {
  const auto found = node.metadata.find(std::string(key));
  return found == node.metadata.end() ? nullptr : &found->second;
}

// What a node of one of our own files stands for.
Stands KindOf(const Node& node) {
  // The value starts with a character for the kind and one more, then comes the name. At least two
  // are needed, since NameOf cuts them off.
  const std::string* const entity = FindMetadata(node, kEntityKey);
  return entity && entity->size() >= 2 ? static_cast<Stands>(entity->front()) : Stands::None;
}
std::string NameOf(const Node& node) {
  if (KindOf(node) == Stands::None) return node.name;
  const std::string name = FindMetadata(node, kEntityKey)->substr(2);
  // An empty name falls back on that of the node up to its last dot: "Bolt.12" gives "Bolt".
  return name.empty() ? node.name.substr(0, node.name.rfind('.')) : name;  // nodes have the names that are shown
}

std::vector<Ref<Attribute>> AttributesOf(const Node& node) {
  const std::string* const data = FindMetadata(node, kProductDataKey);
  return data ? u3d::AttributesOf(*data) : std::vector<Ref<Attribute>>();
}

// Shaders as materials, textures as pictures, each once.
class Materials {
 public:
  Materials(const Document& document, Scene& scene) : document_(document), scene_(scene) {}

  struct Look {
    uint32_t material = kNoIndex, layer = 0;
  };
  Look Of(const std::string& shader_name) {
    const auto shader = document_.shaders.find(shader_name);
    if (shader == document_.shaders.end()) return {};
    // The index is the place the material is about to get, so nothing may be added to the list
    // between this line and the next.
    const auto [known, is_new] = known_.try_emplace(shader_name, static_cast<uint32_t>(scene_.materials.size()));
    if (is_new) scene_.materials.push_back(MaterialOf(shader->second));
    return {known->second, shader->second.layer};
  }

 private:
  SceneMaterial MaterialOf(const ShaderValues& shader) {
    SceneMaterial result;
    if (const auto found = document_.materials.find(shader.material); found != document_.materials.end()) {
      const MaterialFacts& facts = found->second;
      const auto color = [&](MaterialAttributes bit, const Color& value) {
        return facts.attributes & bit ? std::optional(value) : std::nullopt;
      };
      result.ambient = color(kAmbient, facts.ambient), result.diffuse = color(kDiffuse, facts.diffuse);
      result.specular = color(kSpecular, facts.specular), result.emissive = color(kEmissive, facts.emissive);
      if (facts.attributes & kReflectivity) result.shininess = facts.reflectivity;
      if (facts.attributes & kOpacity) result.alpha = std::clamp(facts.opacity, 0.f, 1.f);
      const bool is_plain_color = !(facts.attributes & ~(kDiffuse | kOpacity));
      if (!is_plain_color) result.name = shader.material;
    }
    result.picture = PictureAt(shader.texture);
    result.repeats_s = shader.repeats_s, result.repeats_t = shader.repeats_t;
    return result;
  }

  uint32_t PictureAt(const std::string& texture) {
    const auto found = document_.textures.find(texture);
    if (found == document_.textures.end()) return kNoIndex;
    // A texture without a usable picture is remembered as kNoIndex, so it is not tried again.
    const auto [known, is_new] = pictures_.try_emplace(texture, kNoIndex);
    // Where channels are spread over several pictures, the first one has the colours.
    if (is_new && !found->second.empty() && !found->second[0].file.empty()) {
      known->second = static_cast<uint32_t>(scene_.pictures.size());
      scene_.pictures.push_back(PictureOf(texture, found->second[0].file));
    }
    return known->second;
  }

  const Document& document_;
  Scene& scene_;
  std::unordered_map<std::string, uint32_t> known_, pictures_;
};

class SceneBuilder {
 public:
  SceneBuilder(Document& document, LoadBudget& budget)
      : document_(document), materials_(document, scene_), budget_(budget), nodes_(budget.nodes) {}

  // Works once only, since the scene is moved out at the end. First come the names, then the
  // children under their parents, as a parent may stand behind its child in the file, and last the
  // walk from the top. Children whose parent is unknown are put at the top, under the empty name.
  // The keys are views of names in the document, which must not change meanwhile.
  Scene Build(const std::string& title) {
    scene_.unit = document_.unit;
    for (const Node& node : document_.nodes) by_name_.emplace(node.name, &node);
    for (const Node& node : document_.nodes) {
      for (const Node::Parent& parent : node.parents)
        children_[by_name_.contains(parent.name) ? std::string_view(parent.name) : ""].push_back(
            {&node, &parent.placement});
      // from_chars leaves the 0 in place when the text is no number, so only a positive number
      // replaces the unit of the document.
      if (const std::string* unit = FindMetadata(node, kUnitKey))
        if (double value = 0; std::from_chars(unit->data(), unit->data() + unit->size(), value).ptr && value > 0)
          scene_.unit = value;
    }
    if (document_.bends_shapes) ReportBending();
    SceneNode world;
    world.name = title;
    for (const Child& child : children_[""]) Add(child, Matrix4x4(), world);
    // A single top node becomes the root itself, unless a part gave the world a body, which would
    // be lost.
    if (world.children.size() == 1 && world.body == kNoIndex) scene_.roots = std::move(world.children);
    else scene_.roots.push_back(std::move(world));
    return std::move(scene_);
  }
  // Cameras that belong to no view.
  const std::unordered_set<const Camera*>& standing() const { return standing_; }

 private:
  struct Child {
    const Node* node;
    const Matrix4x4* placement;
  };
  // A node below one that stands for a part.
  struct Piece {
    Child child;
    // 0 right below the part. Pieces lie in the order of the walk, each before what is below it,
    // and ItemsOf needs this to rebuild the tree.
    int depth;
  };

  // Nodes with different looks make a geometry again. No sound file asks for more than this.

  // Calls the function for each node below, unless the node is above itself.
  template <class F>
  void ForEachChild(const Node& node, F&& function) {
    const auto children = children_.find(node.name);
    // The empty name is the key of the top nodes, which would be walked again. Where several nodes
    // share a name, the first one has the children.
    if (node.name.empty() || children == children_.end() || by_name_[node.name] != &node) return;
    // A node met again below itself is still passed on once, but its children aren't, which ends
    // the loop.
    if (std::find(path_.begin(), path_.end(), &node) != path_.end()) return;
    if (path_.size() > kMaxSceneDepth) throw ReadFailure{};
    path_.push_back(&node);
    for (const Child& child : children->second) {
      // Charged for each visit, not for each node: a node can have several parents, so 30 levels
      // with two placements each make about a billion visits.
      nodes_.Take(1);
      function(child);
    }
    path_.pop_back();
  }

  void Add(const Child& child, const Matrix4x4& above, SceneNode& father) {
    const Node& node = *child.node;
    // Own placement first, then those above. Cameras and lights need the whole chain, as they
    // leave the tree; scene nodes keep their placement relative to the father.
    const Matrix4x4 place = *child.placement * above;
    if (KindOf(node) == Stands::Nothing) return;
    // The part gives its father a body and makes no node itself. The father has room for one; a
    // further part there goes on as an ordinary node.
    if (KindOf(node) == Stands::Part && father.body == kNoIndex) {
      // A place hides what else stands there, such as the furniture of a room.
      const bool is_alone = children_[path_.empty() ? std::string_view() : path_.back()->name].size() == 1;
      father.body = BodyOfPart(node, is_alone, father.is_hidden);
      return;
    }
    if (node.type == kViewNode) AddCamera(node, place);
    if (node.type == kLightNode) AddLight(node, place);
    SceneNode result;
    result.name = NameOf(node);
    TakeCopy(result.name, budget_);
    result.placement = *child.placement;
    result.attributes = AttributesOf(node);
    if (node.type == kModelNode) {
      result.is_hidden = node.is_hidden;
      result.body = BodyOfModel(node);
    }
    result.motions = MotionsOf(node, *child.placement);
    ForEachChild(node, [&](const Child& below) { Add(below, place, result); });
    const bool is_in_tree = node.type == kGroupNode || node.type == kModelNode;
    // Views, lights and other nodes stay only as holders of children that are in the tree.
    if (is_in_tree || !result.children.empty()) father.children.push_back(std::move(result));
  }

  // --- motions

  // Those of our own files tell which animation they belong to; all others play together, and those of one node one
  // after the other.
  std::vector<SceneMotion> MotionsOf(const Node& node, const Matrix4x4& placement) {
    std::vector<SceneMotion> motions;
    const auto all = document_.motions_of.find(node.name);
    if (all == document_.motions_of.end()) return motions;
    double end = 0;
    for (const PlayedMotion& played : all->second) {
      const auto found = document_.motions.find(played.motion);
      if (found == document_.motions.end() || found->second.keys.empty()) continue;
      const MotionValues& values = found->second;
      const bool is_own = !values.animation.empty();
      budget_.keys.Take(values.keys.size());
      SceneMotion& motion = motions.emplace_back();
      motion.animation = AnimationAt(is_own ? values.animation : std::string());
      motion.repeats = played.repeats;
      // Motions of foreign files queue up: when the one before ends at 4, an offset of 1 and a
      // speed of 2 put a key at 6 to 4 + 1 + 6 / 2 = 8. Our own start at their offset alone.
      const double start = played.offset + (is_own ? 0 : end);
      for (const MotionKey& key : values.keys)
        motion.keys.push_back(KeyOf(key.ToMatrix() * placement, start + key.time / played.speed));
      end = motion.keys.back().time;
      // It has no end, so nothing after it would get its turn.
      if (!is_own && played.repeats) break;
    }
    return motions;
  }

  // The whole note is the key, and the name is what follows its first space: "1 Open" and "2 Open"
  // are two animations named "Open". Without a space, npos + 1 wraps to 0 and the whole note is
  // the name.
  uint32_t AnimationAt(const std::string& note) {
    const auto [known, is_new] = animations_.try_emplace(note, static_cast<uint32_t>(scene_.animations.size()));
    if (is_new) scene_.animations.push_back(note.empty() ? "Animation" : note.substr(note.find(' ') + 1));
    return known->second;
  }

  // --- bodies: nodes that show the same share one

  uint32_t BodyOfModel(const Node& node) {
    // The key has what the meshes are made from, the resource and the shaders, so only the first
    // node with it builds them.
    std::string key;
    AddToKey(node, key);
    const auto [known, is_new] = bodies_.try_emplace(std::move(key), static_cast<uint32_t>(scene_.bodies.size()));
    if (is_new) scene_.bodies.push_back({node.resource, MeshesOf(node)});
    return known->second;
  }

  // Gathers the nodes below the part in one list and describes them in a key; places with the same
  // key share the body. Whatever goes into the body must be in the key too, or differing parts
  // would be taken for one. Placements are compared byte by byte, so even a tiny difference makes
  // a second body.
  uint32_t BodyOfPart(const Node& part, bool may_hide_place, bool& is_hidden) {
    std::vector<Piece> pieces;
    Collect(part, 0, pieces);
    // What is hidden as a whole is hidden at its place, and still the same part.
    const auto is_model = [](const Piece& piece) { return piece.child.node->type == kModelNode; };
    // Without any_of a part with no geometry would count as hidden, since all_of is true for none.
    is_hidden = may_hide_place && std::any_of(pieces.begin(), pieces.end(), is_model) &&
                std::all_of(pieces.begin(), pieces.end(),
                            [&](const Piece& piece) { return !is_model(piece) || piece.child.node->is_hidden; });
    std::string key = NameOf(part) + '\0';
    if (const std::string* data = FindMetadata(part, kProductDataKey)) key += *data;
    for (const Piece& piece : pieces) {
      const Node& node = *piece.child.node;
      // When the whole place is hidden, its nodes are written as shown, so that a hidden and a
      // visible place get the same key and body.
      key += '\0' + std::to_string(piece.depth) + (node.is_hidden && !is_hidden ? 'h' : 's') + NameOf(node) + '\0';
      key.append(reinterpret_cast<const char*>(piece.child.placement), sizeof(Matrix4x4));
      if (const std::string* data = FindMetadata(node, kProductDataKey)) key += *data;
      AddToKey(node, key);
    }
    const auto [known, is_new] = bodies_.try_emplace(std::move(key), static_cast<uint32_t>(scene_.bodies.size()));
    if (is_new) {
      size_t next = 0;
      SceneBody body{NameOf(part), {}, ItemsOf(pieces, next, !is_hidden), AttributesOf(part)};
      scene_.bodies.push_back(std::move(body));
    }
    return known->second;
  }

  void AddToKey(const Node& node, std::string& key) const {
    key += '\0' + node.resource + '\0';
    for (const std::string& shader : ShadersOf(node)) key += shader + '\0';
  }

  // A look hangs on the node, or on the geometry for all nodes that show it.
  const std::vector<std::string>& ShadersOf(const Node& node) const {
    // The node's own list comes before that of its resource and replaces it as a whole. The
    // reference points into the document or at this empty list, so it outlives the call.
    static const std::vector<std::string> kNone;
    for (const std::string* name : {&node.name, &node.resource})
      if (const auto shaders = document_.shaders_of.find(*name); shaders != document_.shaders_of.end())
        return shaders->second;
    return kNone;
  }

  void Collect(const Node& node, int depth, std::vector<Piece>& pieces) {
    ForEachChild(node, [&](const Child& child) {
      pieces.push_back({child, depth});
      Collect(*child.node, depth + 1, pieces);
    });
  }

  // Takes the pieces at the depth of the first one and hands deeper ones to itself, stopping at a
  // shallower one. Depths 0 1 1 0 give two items, the first with two below it. All the calls share
  // next, so each goes on where the one before stopped.
  std::vector<SceneItem> ItemsOf(const std::vector<Piece>& pieces, size_t& next, bool may_hide) {
    std::vector<SceneItem> items;
    for (const int depth = next < pieces.size() ? pieces[next].depth : 0;
         next < pieces.size() && pieces[next].depth == depth;) {
      const Child& child = pieces[next++].child;
      SceneItem& item = items.emplace_back();
      item.name = NameOf(*child.node);
      item.placement = *child.placement;
      item.is_hidden = child.node->is_hidden && may_hide;
      item.attributes = AttributesOf(*child.node);
      if (child.node->type == kModelNode) item.meshes = MeshesOf(*child.node);
      if (next < pieces.size() && pieces[next].depth > depth) item.items = ItemsOf(pieces, next, may_hide);
    }
    return items;
  }

  std::vector<SceneMesh> MeshesOf(const Node& node) {
    if (IsBreakRequested()) throw ReadFailure{};
    std::vector<SceneMesh> meshes;
    const Resource* const resource = document_.FindResource(node.resource);
    if (!resource) return meshes;
    // Taken before the building, three for each face, since a resource is built again for another
    // look.
    budget_.corners.Take(3 * resource->shading_of.size());
    const std::vector<std::string>& shaders = ShadersOf(node);
    MeshBuilder builder(*resource);
    for (uint32_t shading = 0; shading < builder.ShadingCount(); ++shading) {
      if (!builder.IsUsed(shading)) continue;
      const Materials::Look look = shading < shaders.size() ? materials_.Of(shaders[shading]) : Materials::Look();
      meshes.push_back(builder.Build(shading, look.layer));
      meshes.back().material = look.material;
    }
    return meshes;
  }

  // --- views and lights look along their negative z

  void AddCamera(const Node& node, const Matrix4x4& place) {
    auto camera = Make<Camera>();
    camera->set_name(NameOf(node));
    camera->is_orthographic = node.is_orthographic;
    camera->location = place.TransformPoint({});
    // One unit ahead. MakeViews relies on this length of 1 when it works out the real distance.
    camera->look_at = camera->location + Normalized(place.TransformVector({0, 0, -1}));
    camera->up = Normalized(place.TransformVector({0, 1, 0}));
    // An angle of 90 degrees becomes about 1.571, while for orthographic views half the projection
    // is taken: 10 gives 5.
    camera->y_fov = node.is_orthographic ? node.projection / 2 : node.projection * std::numbers::pi / 180;
    camera->x_fov = camera->y_fov;
    camera->z_near = node.near_clip, camera->z_far = node.far_clip;
    if (KindOf(node) == Stands::Camera) standing_.insert(camera.get());
    scene_.cameras.push_back(std::move(camera));
  }

  void AddLight(const Node& node, const Matrix4x4& place) {
    const auto found = document_.lights.find(node.resource);
    if (found == document_.lights.end() || !found->second.is_enabled) return;
    const LightValues& values = found->second;
    const Vec3 location = place.TransformPoint({}), direction = Normalized(place.TransformVector({0, 0, -1}));
    const auto attenuate = [&](auto& light) {
      light.location = location;
      light.constant_attenuation = values.attenuation[0];
      light.linear_attenuation = values.attenuation[1], light.quadratic_attenuation = values.attenuation[2];
    };
    Ref<AmbientLight> light;
    if (values.type == kDirectionalLight) {
      auto directional = Make<DirectionalLight>();
      directional->direction = direction, directional->intensity = values.intensity;
      light = directional;
    } else if (values.type == kPointLight) {
      auto point = Make<PointLight>();
      attenuate(*point);
      light = point;
    } else if (values.type == kSpotLight) {
      auto spot = Make<SpotLight>();
      attenuate(*spot);
      spot->direction = direction, spot->fall_off_angle = values.spot_angle * std::numbers::pi / 180;
      light = spot;
    } else {
      light = Make<AmbientLight>();
    }
    light->set_name(NameOf(node));
    (values.type == kAmbientLight ? light->ambient : light->diffuse) = Tables().AddColor(values.color);
    scene_.lights.push_back(std::move(light));
  }

  Document& document_;
  std::unordered_set<const Camera*> standing_;
  Scene scene_;
  Materials materials_;
  std::unordered_map<std::string_view, const Node*> by_name_;
  std::unordered_map<std::string_view, std::vector<Child>> children_;
  std::unordered_map<std::string, uint32_t> bodies_;
  // The nodes from the top down to the one whose children are being visited; its last entry is the
  // father that Add asks about.
  std::vector<const Node*> path_;
  std::unordered_map<std::string, uint32_t> animations_;
  LoadBudget& budget_;
  Quota nodes_;
};

Box BoxOf(const ModelFile& model) {
  Box box;
  ForEachItem(model, [&](RepresentationItem& item, const Place& place) {
    box.Extend(place.placement.TransformBox(kernel::BoxOf(item)));
  });
  return box;
}

// Cameras become saved views, unless they are known to stand in the model by themselves. The file doesn't say how far away the thing is that they look at: the middle of the
// model.
void MakeViews(ProductOccurrence& root, const ModelFile& model, const std::unordered_set<const Camera*>& standing) {
  std::optional<Box> box;
  // The list is emptied first, because the loop puts the displays that stay back into it.
  for (const auto& display : std::exchange(root.scene_display_parameters, {})) {
    Camera* const camera = display->camera.get();
    if (!camera) {
      root.scene_display_parameters.push_back(display);
      continue;
    }
    if (!box) box = BoxOf(model);
    const Vec3 direction = camera->look_at - camera->location;
    // The direction has length 1, so this is how far along the view the middle lies: from (0, 0,
    // 10) looking down z, a middle at (3, 0, 0) gives 10, and look_at moves to (0, 0, 0). A middle
    // behind the camera leaves look_at one unit ahead.
    const double distance = box->IsEmpty() ? 0 : Dot((box->min + box->max) * 0.5 - camera->location, direction);
    if (distance > 0) camera->look_at = camera->location + direction * distance;
    display->is_absolute = true;
    if (standing.contains(camera)) {
      root.scene_display_parameters.push_back(display);
      continue;
    }
    auto view = Make<View>();
    view->set_name(display->name());
    view->scene_display_parameters.Reset(display->Clone());
    view->has_visibility = view->has_colors = view->has_section = view->has_placements = false;
    root.views.push_back(std::move(view));
  }
}

}  // namespace
}  // namespace u3d

// The sv literal keeps the zero byte, at which a plain C string would end.
bool IsU3d(const Source& source) { return source.Head().starts_with("U3D\0"sv); }

// The model must be filled before MakeViews, which needs its root, the boxes of its items and the
// set of standing cameras that Build has gathered. The document has to outlive the builder, which
// holds pointers into it. Unreadable is turned into a ReadFailure here; a ReadFailure from inside
// passes through with its own status.
void ReadU3d(const Source& source, const LoadOptions& options, ModelFile& model) try {
  u3d::Document document(source.Content());
  if (document.nodes.empty()) throw ReadFailure{ReadStatus::NoModel};
  u3d::SceneBuilder builder(document, source.budget());
  FillModel(builder.Build(source.Title()), options, model);
  u3d::MakeViews(*model.roots.front(), model, builder.standing());
} catch (const Unreadable&) {
  throw ReadFailure{};
}

}  // namespace kvn::kernel
