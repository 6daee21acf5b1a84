// A model that holds one of everything, in every format that we write: what comes back is the same, or the host was told
// once that the format has no place for it.
#include <gmock/gmock.h>
#include <BRepPrimAPI_MakeBox.hxx>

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
#include "kernel/tessellation/triangles.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using Words = std::set<std::string>;

// --- the model

SceneMesh MeshOf(SceneMesh::Kind kind, std::vector<double> points, std::vector<uint32_t> indexes) {
  // Points are flat x, y, z triples and indexes count whole points: the tetrahedron in Frame has
  // 12 numbers for 4 points, and 12 indexes for 4 triangles.
  SceneMesh mesh;
  mesh.kind = kind, mesh.points = std::move(points), mesh.indexes = std::move(indexes);
  return mesh;
}

Ref<BrepModel> BoxOf(Color color) {
  auto box = Make<BrepModel>(FromShape(BRepPrimAPI_MakeBox(8, 8, 8).Shape()), true);
  SetColor(*box, color);
  return box;
}

// All that meshes, lines, cameras and animations need.
Ref<ModelFile> Frame() {
  Scene scene;
  scene.unit = 1;
  scene.pictures.push_back({"grain", Encode({1, 1, {10, 100, 200, 255}}, PictureFormat::Png).value()});
  scene.materials.resize(1);
  scene.materials[0].diffuse = Color{1, 1, 1}, scene.materials[0].picture = 0;
  // The single picture, the single material and this mesh refer to each other by index 0. The
  // texture points are pairs, one for each of the 4 points.
  SceneMesh wood =
      MeshOf(SceneMesh::Triangles, {0, 0, 0, 8, 0, 0, 0, 8, 0, 0, 0, 8}, {0, 2, 1, 0, 1, 3, 0, 3, 2, 1, 2, 3});
  wood.material = 0, wood.texture_points = {0, 0, 1, 0, 0, 1, 1, 1};
  const auto filler = [&] { return SceneBody{"", {wood}}; };
  scene.bodies = {filler(),
                  filler(),
                  filler(),
                  {"wood", {wood}},
                  {"axis", {MeshOf(SceneMesh::Lines, {0, 0, 0, 20, 0, 0}, {0, 1})}},
                  {"mark", {MeshOf(SceneMesh::Points, {5, 5, 5}, {0})}}};
  scene.animations = {"ride"};
  // The result refers to an element inside father.children, and a further child of the same father
  // may move it. That is why axle gets its motion and its children before the next node is added
  // to car.
  const auto add = [](SceneNode& father, const char* name, uint32_t body, Vec3 at) -> SceneNode& {
    SceneNode& node = father.children.emplace_back();
    node.name = name, node.placement = Matrix4x4(Placement{at}), node.body = body;
    return node;
  };
  SceneNode& car = scene.roots.emplace_back();
  car.name = "car";
  SceneNode& axle = add(car, "axle", kNoIndex, {0, 30, 0});
  // The first key repeats the placement of the node, so the ride starts where the axle stands and
  // ends 50 further along x.
  axle.motions = {{0, {{0, {0, 30, 0}, {}, {1, 1, 1}}, {2, {50, 30, 0}, {}, {1, 1, 1}}}, false}};
  // Both wheels name body 0, which is what makes a shared part. The axle has no body of its own
  // and only adds a level to the tree.
  add(axle, "left", 0, {}), add(axle, "right", 0, {0, 30, 0});
  // The x offsets keep the parts apart, because FindIn tells them by position: the glass box will
  // span 30 to 38, the wood 60 to 68, the hidden box 90 to 98. The order of these calls also fixes
  // the child numbers that OneOfEverything uses.
  add(car, "glass", 1, {30, 0, 0}), add(car, "secret", 2, {90, 0, 0}).is_hidden = true;
  add(car, "wood", 3, {60, 0, 0}), add(car, "axis", 4, {0, 90, 0}), add(car, "mark", 5, {0, 90, 0});
  auto camera = Make<Camera>();
  // FindIn and FindNotes look for this very name, to tell this camera from the views of the plate.
  camera->set_name("from above");
  camera->location = {30, 30, 300}, camera->look_at = {30, 30, 0};
  camera->x_fov = camera->y_fov = 0.8, camera->z_near = 1, camera->z_far = 1000;
  scene.cameras = {camera};
  scene.lights = {Make<DirectionalLight>()};
  const auto model = Make<ModelFile>();
  FillModel(std::move(scene), {}, *model);
  return model;
}

// Puts exact geometry and the data of CAD systems into the frame. The children of car are, by
// number: 0 axle, 1 glass, 2 secret, 3 wood, 4 axis, 5 mark; the plate comes after them.
Ref<ModelFile> OneOfEverything() {
  const Ref<ModelFile> model = Frame();
  ProductOccurrence& car = *model->roots.at(0);
  const Ref<BrepModel> wheel = BoxOf({1, 0, 0}), glass = BoxOf({0, 0, 1});
  // One green face on a red body. FindLooks needs both colours within one item before it counts
  // colours of faces.
  wheel->brep->SetFaceGraphics(2, {.style = StyleOf({0, 1, 0})});
  SetColor(*glass, {0, 0, 1}, 0.4f);
  SetLayer(*glass, 7);
  car.layers = {{"Windows", 7}};
  auto axes = Make<CoordinateSystem>(MakeTransformation(Matrix4x4(Placement{Vec3{1, 2, 3}})));
  axes->set_name("zero point");
  // Only the left wheel is filled; the right one shows the same box through the part that they
  // share.
  Child(Child(car, 0), 0).InheritedPart()->items = {wheel};
  Child(car, 1).InheritedPart()->items = {glass, axes};
  // The title has spaces, a dot and a slash, and must come back letter for letter to count as an
  // attribute.
  Child(car, 1).AddAttribute("Part No. 1/2", "W-7");
  Child(car, 2).InheritedPart()->items = {BoxOf({1, 0, 0})};

  // A plate with annotations on its faces, and views; one of them is about the wood, too.
  const Ref<ModelFile> plate = Load(Source::File(kModels + "pmi.stp"), Everything()).model;
  ProductOccurrence& top = *plate->roots.at(0);
  // Moves the plate far below the rest, so that none of its points pass the test for z > -1 in
  // FindIn and get taken for the glass or the wood.
  top.location.Reset(MakeTransformation(Matrix4x4(Placement{Vec3{0, 0, -500}})).Release());
  // The annotations may hang on the occurrence or on its part, so both places are tried. The cast
  // is needed because MarkupsOf gives pointers to const, and at(0) throws if the plate has no
  // markup.
  Markup& markup = *const_cast<Markup*>(
      MarkupsOf(top.annotations.empty() ? top.InheritedPart()->annotations : top.annotations).at(0));
  // The wood is a mesh, so this link is what provides "annotations of meshes".
  auto link = Make<MarkupLinkedItem>();
  EXPECT_TRUE(link->SetTarget(&FirstItem(Child(car, 3))));
  markup.linked_items.push_back(link);
  EXPECT_TRUE(car.AddChild(&top));
  return model;
}

// --- what is in a model

size_t LevelsOf(const ProductOccurrence& occurrence) {
  // A leaf counts as 1. Car, axle and wheel make 3, while a root with all its parts directly below
  // it makes 2, so ContentOf asks for more than 2.
  size_t levels = 0;
  for (const ProductOccurrence* component : occurrence.Components()) levels = std::max(levels, LevelsOf(*component));
  return levels + 1;
}

// Takes an occurrence or a part definition, as both hold annotations and views. Links without a
// target count for nothing. A view that bears the name of the camera is counted as the camera, so
// a format may bring it back in either form.
void FindNotes(const auto& holder, Words& found) {
  for (const Markup* markup : MarkupsOf(holder.annotations)) {
    found.insert("annotations");
    for (const auto& link : markup->linked_items)
      if (link->target())
        found.insert(Is<PolyBrepModel>(link->target()) ? "annotations of meshes" : "annotations of faces");
  }
  for (const auto& view : holder.views) found.insert(view->name() == "from above" ? "cameras" : "views");
}

void FindIn(const ProductOccurrence& occurrence, Words& found) {
  if (occurrence.ShownName() == "glass") found.insert("names");
  for (const auto& attribute : occurrence.InheritedAttributes())
    if (TextOf(attribute->title) == "Part No. 1/2") found.insert("attributes");
  for (const auto& scene : occurrence.scene_display_parameters)
    if (scene->camera && scene->camera->name() == "from above") found.insert("cameras");
  for (const auto& scene : occurrence.scene_display_parameters)
    if (!scene->lights.empty()) found.insert("lights");
  if (occurrence.animations && !occurrence.animations->animations.empty()) found.insert("animations");
  FindNotes(occurrence, found);
  // Notes may come back on the part instead of the occurrence; either place will do.
  if (const PartDefinition* part = occurrence.InheritedPart()) FindNotes(*part, found);
}

void FindLooks(const RepresentationItem& item, const Tessellation3D& mesh, const Appearance& look, Words& found) {
  Words colors;
  // A face without styles of its own is still asked once, with kNone, so that colours set further
  // up are seen too.
  for (uint32_t i = 0; i < mesh.faces.size(); ++i)
    for (const uint16_t own : mesh.faces[i].styles.empty() ? std::vector{Graphics::kNone} : mesh.faces[i].styles) {
      const Style style = look.BelowFace(item, i, {.style = own}).style;
      // Packs a colour into one number: red gives 4, green 2, blue 1. Rounding absorbs small
      // losses, so a red of 0.99 gives 3.96 and still counts as 4.
      if (const auto color = ColorOf(style))
        colors.insert(std::to_string(std::lround(color->red * 4 + color->green * 2 + color->blue)));
      if (style.has_transparency && style.transparency < 255) found.insert("transparency");
      if (style.has_material && Is<TextureApplication>(Tables().materials.At(style.color))) found.insert("textures");
    }
  if (!colors.empty()) found.insert("colours");
  if (colors.contains("4") && colors.contains("2")) found.insert("colours of faces");
}

void FindIn(RepresentationItem& item, const Place& place, double millimetres, Words& found) {
  if (item.name() == "glass") found.insert("names");
  if (Is<CoordinateSystem>(&item) && item.name() == "zero point") found.insert("coordinate systems");
  if (place.appearance.layer == 7) found.insert("layers");
  if (Is<PointSet>(&item)) found.insert("points");
  if (Is<CurveItem>(&item) || Is<PolyWire>(&item)) found.insert("lines");
  const auto* const mesh = As<Tessellation3D>(item.tessellation());
  if (!mesh) return;
  // Returns before looks and positions are examined, so the red of the hidden box can't stand in
  // for a lost colour elsewhere. The comma with void() lets a void function return this
  // expression.
  if (!place.appearance.IsVisible()) return found.insert("hidden parts"), void();
  FindLooks(item, *mesh, place.appearance, found);
  for (uint32_t i = 0; i < mesh->PointCount(); ++i) {
    const Vec3 point = place.placement.TransformPoint(mesh->Point(3 * i)) * millimetres;
    // Bodies and meshes are known by where they lie in millimetres, so a wrong placement or unit
    // counts as a loss. In a file in metres the glass starts at x = 0.03, which times 1000 is 30
    // and within the range; unscaled it would be missed.
    if (point.x > 25 && point.x < 45 && point.z > -1) found.insert("bodies");
    if (point.x > 55 && point.x < 75 && point.z > -1) found.insert("meshes");
  }
}

Words ContentOf(const ModelFile& model, double millimetres) {
  Words found;
  std::set<const PartDefinition*> parts;
  ForEachOccurrence(model, [&](const ProductOccurrence& occurrence, const Place&) {
    const PartDefinition* const part = occurrence.InheritedPart();
    // The insertion fails when the part was met before, which means that a second occurrence uses
    // it.
    if (part && !parts.insert(part).second) found.insert("shared parts");
    return FindIn(occurrence, found), true;
  });
  if (LevelsOf(*model.roots.at(0)) > 2) found.insert("assemblies");
  ForEachItem(model, [&](RepresentationItem& item, const Place& place) { FindIn(item, place, millimetres, found); });
  return found;
}

// X3D files aren't read, but they have the nodes of VRML.
Words ContentOfX3d(const std::string& text) {
  // Each sign is plain text that must occur somewhere in the file. Lights, layers, coordinate
  // systems, views and annotations have no sign here, so they can never count as kept and must be
  // in the lost list of X3D.
  constexpr std::pair<const char*, const char*> kSigns[] = {
      {"bodies", "DEF=\"glass\""},      {"meshes", "DEF=\"wood\""},
      {"assemblies", "DEF=\"axle\""},   {"shared parts", "<Shape USE="},
      {"names", "DEF=\"glass\""},       {"colours", "diffuseColor=\"1 0 0"},
      {"colours of faces", "=\"0 1 0"}, {"transparency", "transparency"},
      {"textures", "<ImageTexture"},    {"attributes", "\"Part No. 1/2\""},
      {"hidden parts", "<Switch"},      {"lines", "<IndexedLineSet"},
      {"points", "<PointSet"},          {"cameras", "<Viewpoint"},
      {"animations", "Interpolator"}};
  Words found;
  for (const auto& [what, sign] : kSigns)
    if (text.find(sign) != text.npos) found.insert(what);
  return found;
}

// --- the table

struct Case {
  // Rows are filled in the order of these fields, so a row that sets options has to spell out
  // unsaid and millimetres first. The lost list is exact: a format that begins to keep something
  // on it fails the test until the row is changed.
  const char* extension;
  uint32_t code;
  Words lost;
  Words unsaid = {};       // of these, what no report tells yet
  double millimetres = 0;  // of the file's unit, where it doesn't say it
  WriteOptions options = {};
};

WriteOptions StepOf(StepSchema schema) {
  WriteOptions options;
  options.step_schema = schema;
  return options;
}

Words With(Words words, const Words& more) {
  words.insert(more.begin(), more.end());
  return words;
}
// These sets must stay above kCases and in this order, since each is built when the program
// starts, from the ones before it.
const Words kNotes{"annotations", "annotations of faces", "annotations of meshes", "views"};
// What only files of CAD systems have.
const Words kOfCad = With(kNotes, {"coordinate systems", "layers"});
const Words kOfTrees{"animations", "assemblies", "attributes", "cameras", "lights", "shared parts"};

// STEP has two rows with the same extension and code; only the schema in the options differs, and
// AP214 loses the meshes and notes that AP242 keeps. An empty lost list, as for PRC, also demands
// that none of the reports looked for arrives.
const Case kCases[] = {
    {".prc", format::Prc, {}},
    {".stp", format::Step, {"animations", "lights", "textures"}, {}, 0, StepOf(StepSchema::AP242)},
    {".stp",
     format::Step,
     With(kNotes, {"animations", "cameras", "lights", "meshes", "textures"}),
     {},
     0,
     StepOf(StepSchema::AP214)},
    {".igs", format::Iges, With(kNotes, With(kOfTrees, {"coordinate systems", "meshes", "textures", "transparency"}))},
    {".jt", format::Jt, {"animations", "annotations of meshes", "cameras", "lights"}, {"annotations of meshes"}},
    {".x_t", format::Parasolid,
     With(kNotes, {"animations", "cameras", "coordinate systems", "lights", "meshes", "textures"})},
    {".sat", format::Acis, With(kOfCad, With(kOfTrees, {"hidden parts", "meshes", "textures", "transparency"}))},
    {".u3d",
     format::U3d,
     {"annotations", "annotations of faces", "annotations of meshes", "coordinate systems", "layers"}},
    {".glb", format::Gltf, With(kOfCad, {"hidden parts", "lights"})},
    {".fbx", format::Fbx, With(kOfCad, {"hidden parts", "lights"})},
    {".3mf", format::Manufacturing3d,
     With(kOfCad, {"animations", "cameras", "hidden parts", "lights", "lines", "points"})},
    {".wrl", format::Vrml, With(kOfCad, {"animations", "attributes", "lights"}), {}, 1000},
    {".x3d", format::X3d, With(kOfCad, {"animations", "lights"})},
    {".obj", format::Obj, With(kOfCad, With(kOfTrees, {"hidden parts"}))},
    {".stl",
     format::Stl,
     With(kOfCad, With(kOfTrees, {"colours", "colours of faces", "hidden parts", "lines", "names", "points", "textures",
                                  "transparency"})),
     {"names"}}};

// Lives outside the test because the report sink is a lambda without captures and can't reach
// local variables.
std::vector<std::string> told;

// How the report begins that tells of it.
std::string ReportOf(const std::string& what) {
  // Things that share one report. Losing both lines and points is told once, as " has no lines and
  // points:", and that one text answers for both. If only part of a group is lost, the kept part
  // still expects no such report, so JT lists its annotations of meshes as unsaid.
  const std::map<std::string, std::string> groups = {
      {"shared parts", "assemblies"},          {"colours of faces", "colours"},
      {"lines", "lines and points"},           {"points", "lines and points"},
      {"annotations of faces", "annotations"}, {"annotations of meshes", "annotations"}};
  if (what == "meshes") return "without exact geometry";
  const auto group = groups.find(what);
  return " has no " + (group == groups.end() ? what : group->second) + ':';
}

TEST(KeptContentTest, IsKeptOrReportedOnce) {
  const Ref<ModelFile> model = OneOfEverything();
  const Words all = ContentOf(*model, 1);
  // Guards the model itself: a thing that is absent here would never be asked of any format. The
  // number must grow with each new kind of content that the Find functions know.
  EXPECT_EQ(all.size(), 22) << testing::PrintToString(all);
  for (const auto& [extension, code, lost, unsaid, millimetres, options] : kCases) {
    const std::string path = TemporaryPath(extension);
    told.clear();
    SetReportSink([](Severity, const char*, const char* text) { told.push_back(text); });
    const WriteStatus status = Write(*model, code, path, options);
    // Taken off before the file is loaded again, so that only reports of the writing are counted,
    // and before the assertion, which may leave the test.
    SetReportSink(nullptr);
    ASSERT_EQ(status, WriteStatus::Written) << path;
    Words kept;
    if (code == format::X3d) {
      kept = ContentOfX3d(ReadFile(path).value());
    } else {
      const Ref<ModelFile> copy = Load(Source::File(path), Everything()).model;
      ASSERT_TRUE(copy) << path;
      // Millimetres from the row win over the unit of the copy; 0 means that the file states its
      // own.
      kept = ContentOf(*copy, millimetres > 0 ? millimetres : copy->unit);
    }
    Words missing;
    // Needs both ranges sorted, which std::set guarantees.
    std::ranges::set_difference(all, kept, std::inserter(missing, missing.end()));
    EXPECT_EQ(missing, lost) << path;
    for (const std::string& what : all) {
      const auto count =
          std::ranges::count_if(told, [&](const std::string& text) { return text.find(ReportOf(what)) != text.npos; });
      // The condition turns into 1 or 0, so a report that comes twice fails just like one that is
      // absent, and so does a report about something that was kept.
      EXPECT_EQ(count, lost.contains(what) && !unsaid.contains(what)) << path << ' ' << what;
    }
  }
}

}  // namespace
}  // namespace kvn::kernel
