// A model that holds one of everything, in every format that we write: what comes back, and what the host is told.
#include <assimp/postprocess.h>
#include <assimp/scene.h>
#include <assimp/Importer.hpp>

#include <map>
#include <set>

#include "base/files.h"
#include "base/report.h"
#include "kernel/animation/animation.h"
#include "kernel/formats/models.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/write.h"
#include "kernel/graphics/scene.h"
#include "kernel/markup/view.h"
#include "kernel/model/format_codes.h"
#include "kernel/model/place.h"

namespace kvn::kernel {
namespace {

// What is looked for, and by which words a report tells that it is lost.
const std::map<std::string, std::string> kTold = {
    {"bodies", "bodies"},
    {"meshes", "without exact geometry"},
    {"tree", "tree"},
    {"shared parts", "tree"},
    {"names", "names"},
    {"colours", "colours"},
    {"colours of faces", "colours"},
    {"transparency", "transparency"},
    {"textures", "textures"},
    {"layers", "layers"},
    {"attributes", "attributes"},
    {"hidden parts", "hidden parts"},
    {"lines", "lines and points"},
    {"points", "lines and points"},
    {"coordinate systems", "coordinate systems"},
    {"cameras", "cameras"},
    {"animations", "animations"},
    {"annotations", "annotations"},
    {"links of annotations", "annotations"},
    {"views", "views"},
};

SceneMesh MeshOf(SceneMesh::Kind kind, std::vector<double> points, std::vector<uint32_t> indexes) {
  SceneMesh mesh;
  mesh.kind = kind, mesh.points = std::move(points), mesh.indexes = std::move(indexes);
  return mesh;
}

SceneMesh Pyramid(double x, uint32_t material) {
  SceneMesh mesh = MeshOf(SceneMesh::Triangles, {x, 0, 0, x + 8, 0, 0, x, 8, 0, x, 0, 8},
                          {0, 2, 1, 0, 1, 3, 0, 3, 2, 1, 2, 3});
  mesh.material = material;
  return mesh;
}

Ref<ModelFile> OneOfEverything() {
  Scene scene;
  scene.unit = 1;
  const PictureValues picture = Encode({1, 1, {10, 100, 200, 255}}, PictureFormat::Png).value();
  scene.pictures.push_back({"grain", picture});
  scene.materials.resize(4);
  scene.materials[0].diffuse = Color{1, 0, 0};
  scene.materials[1].diffuse = Color{0, 1, 0};
  scene.materials[2].diffuse = Color{0, 0, 1}, scene.materials[2].alpha = 0.4f;
  scene.materials[3].diffuse = Color{1, 1, 1}, scene.materials[3].picture = 0;
  SceneMesh textured = Pyramid(0, 3);
  textured.texture_points = {0, 0, 1, 0, 0, 1, 1, 1};
  const SceneMesh line = MeshOf(SceneMesh::Lines, {0, 0, 0, 20, 0, 0}, {0, 1});
  const SceneMesh point = MeshOf(SceneMesh::Points, {5, 5, 5}, {0});
  scene.bodies = {{"wheel", {Pyramid(0, 0), Pyramid(10, 1)}}, {"glass", {Pyramid(0, 2)}},
                  {"wood", {textured}},                           {"secret", {Pyramid(0, 0)}},
                  {"axis", {line}},                              {"mark", {point}}};
  scene.animations = {"ride"};
  SceneNode root;
  root.name = "car";
  const auto add = [&](const char* name, uint32_t body, Vec3 at) -> SceneNode& {
    SceneNode& node = root.children.emplace_back();
    node.name = name, node.placement = Matrix4x4(Placement{at}), node.body = body;
    return node;
  };
  add("wheel left", 0, {0, 30, 0});
  add("wheel right", 0, {0, 60, 0}).motions = {{0, {{0, {0, 60, 0}, {}, {1, 1, 1}}, {2, {50, 0, 0}, {}, {1, 1, 1}}}, false}};
  add("glass", 1, {30, 0, 0}), add("wood", 2, {60, 0, 0}), add("secret", 3, {90, 0, 0}).is_hidden = true;
  add("axis", 4, {0, 90, 0}), add("mark", 5, {0, 90, 0});
  root.children[3].attributes = {Make<Attribute>("Part No. 1/2", "W-7")};
  scene.roots = {std::move(root)};
  auto camera = Make<Camera>();
  camera->set_name("from above");
  camera->location = {30, 30, 300}, camera->look_at = {30, 30, 0};
  camera->x_fov = camera->y_fov = 0.8, camera->z_near = 1, camera->z_far = 1000;
  scene.cameras = {camera};
  const auto model = Make<ModelFile>();
  FillModel(std::move(scene), {}, *model);

  // An exact body with annotations on its faces, and views.
  const Ref<ModelFile> block = Load(Source::File(kModels + "pmi.stp"), Everything()).model;
  ProductOccurrence& top = *model->roots[0];
  EXPECT_TRUE(top.AddChild(block->roots[0].get()));
  RepresentationItem& wood = FirstItem(Child(top, 3));
  SetLayer(wood, 7);
  top.layers = {{"Furniture", 7}};
  auto axes = Make<CoordinateSystem>(MakeTransformation(Matrix4x4(Placement{Vec3{1, 2, 3}})));
  axes->set_name("zero point");
  Child(top, 3).InheritedPart()->items.push_back(axes);
  return model;
}

bool IsTextured(const Style& style) {
  return style.has_material && Is<TextureApplication>(Tables().materials.At(style.color));
}

std::set<std::string> ContentOf(const ModelFile& model) {
  std::set<std::string> found;
  std::set<const PartDefinition*> parts;
  ForEachOccurrence(model, [&](const ProductOccurrence& occurrence, const Place&) {
    if (occurrence.Components().size() > 5) found.insert("tree");
    if (PartDefinition* part = occurrence.InheritedPart())
      if (!parts.insert(part).second) found.insert("shared parts");
    for (const auto& attribute : occurrence.InheritedAttributes())
      if (TextOf(attribute->title) == "Part No. 1/2") found.insert("attributes");
    if (occurrence.ShownName() == "glass") found.insert("names");
    for (const auto& scene : occurrence.scene_display_parameters)
      if (scene->camera && scene->camera->name() == "from above") found.insert("cameras");
    if (occurrence.animations && !occurrence.animations->animations.empty()) found.insert("animations");
    const auto add_notes = [&](const auto& holder) {
      for (const Markup* markup : MarkupsOf(holder.annotations)) {
        found.insert("annotations");
        if (!markup->linked_items.empty()) found.insert("links of annotations");
      }
      if (!holder.views.empty()) found.insert("views");
    };
    add_notes(occurrence);
    if (const PartDefinition* part = occurrence.InheritedPart()) add_notes(*part);
    return true;
  });
  ForEachItem(model, [&](RepresentationItem& item, const Place& place) {
    if (item.name() == "glass") found.insert("names");
    if (Is<CoordinateSystem>(&item)) found.insert("coordinate systems");
    for (const auto& attribute : item.attributes())
      if (TextOf(attribute->title) == "Part No. 1/2") found.insert("attributes");
    if (place.appearance.layer == 7) found.insert("layers");
    if (Is<PointSet>(&item)) found.insert("points");
    if (Is<CurveItem>(&item) || Is<PolyWire>(&item)) found.insert("lines");
    const auto* const mesh = As<Tessellation3D>(item.tessellation());
    if (!mesh) return;
    if (!place.appearance.IsVisible()) {
      found.insert("hidden parts");
      return;
    }
    found.insert(Is<PolyBrepModel>(&item) ? "meshes" : "bodies");
    std::set<std::string> colors;
    for (uint32_t i = 0; i < mesh->faces.size(); ++i) {
      const auto& styles = mesh->faces[i].styles;
      for (const uint16_t own : styles.empty() ? std::vector{Graphics::kNone} : styles) {
        const Style style = place.appearance.BelowFace(item, i, {.style = own}).style;
        if (const auto color = ColorOf(style)) {
          std::string text;
          for (const float part : {color->red, color->green, color->blue}) text += std::to_string(std::lround(part));
          colors.insert(text);
        }
        if (style.has_transparency && style.transparency < 255) found.insert("transparency");
        if (IsTextured(style)) found.insert("textures");
      }
    }
    if (colors.contains("100")) found.insert("colours");
    if (colors.size() > 1) found.insert("colours of faces");
  });
  return found;
}

std::vector<std::string> told;

TEST(KeptContentTest, Probe) {
  const Ref<ModelFile> model = OneOfEverything();
  std::set<std::string> all = ContentOf(*model);
  for (const auto& [what, word] : kTold)
    if (!all.contains(what)) printf("MODEL LACKS %s\n", what.c_str());
  const std::pair<const char*, uint32_t> formats[] = {
      {".prc", format::Prc}, {".stp", format::Step}, {".igs", format::Iges}, {".jt", format::Jt},
      {".x_t", format::Parasolid}, {".sat", format::Acis}, {".u3d", format::U3d}, {".glb", format::Gltf},
      {".fbx", format::Fbx}, {".3mf", format::Manufacturing3d}, {".wrl", format::Vrml}, {".x3d", format::X3d},
      {".obj", format::Obj}, {".stl", format::Stl}};
  for (const auto& [extension, code] : formats) {
    const std::string path = std::string("/tmp/w/all") + extension;
    told.clear();
    SetReportSink([](Severity, const char*, const char* text) { told.push_back(text); });
    const bool ok = Write(*model, code, path) == WriteStatus::Written;
    SetReportSink(nullptr);
    printf("== %s %d\n   lost:", extension, ok);
    const Ref<ModelFile> copy = Load(Source::File(path), Everything()).model;
    if (copy) {
      const auto kept = ContentOf(*copy);
      for (const auto& what : all) if (!kept.contains(what)) printf(" %s,", what.c_str());
      for (const auto& what : kept) if (!all.contains(what)) printf(" GAINED %s,", what.c_str());
    } else printf(" can't be loaded");
    printf("\n");
    for (const auto& text : told) printf("   (%s)\n", text.c_str());
  }
}

}  // namespace
}  // namespace kvn::kernel
