#include <numbers>

#include "kernel/formats/scene/merged.h"
#include "kernel/formats/scene/output.h"
#include "kernel/formats/scene/viewers.h"
#include "kernel/formats/vrml/syntax.h"
#include "kernel/formats/vrml/vrml.h"

namespace kvn::kernel {
namespace {

constexpr double kMetre = 1000;  // what both languages count in

std::array<double, 3> NumbersOf(Vec3 v) { return {v.x, v.y, v.z}; }

// An axis, and the angle about it.
std::array<double, 4> RotationOf(const Trs& trs) {
  // The quaternion from its largest part, which the others are then divided by.
  const double squares[] = {1 + trs.x.x + trs.y.y + trs.z.z, 1 + trs.x.x - trs.y.y - trs.z.z,
                            1 - trs.x.x + trs.y.y - trs.z.z, 1 - trs.x.x - trs.y.y + trs.z.z};
  const Vec3 turn{trs.y.z - trs.z.y, trs.z.x - trs.x.z, trs.x.y - trs.y.x};
  const double xy = trs.x.y + trs.y.x, xz = trs.x.z + trs.z.x, yz = trs.y.z + trs.z.y;
  double w = squares[0];
  Vec3 axis = turn;
  switch (std::max_element(std::begin(squares), std::end(squares)) - squares) {
    case 1:
      w = turn.x, axis = {squares[1], xy, xz};
      break;
    case 2:
      w = turn.y, axis = {xy, squares[2], yz};
      break;
    case 3:
      w = turn.z, axis = {xz, yz, squares[3]};
      break;
  }
  const double sine = Length(axis);
  if (sine < 1e-12 * std::abs(w)) return {0, 0, 1, 0};
  axis = axis * (1 / sine);
  return {axis.x, axis.y, axis.z, 2 * std::atan2(sine, w)};
}

// A word of the language, or one that begins like a number, is no name.
std::string Name(std::string_view wanted) {
  static constexpr std::string_view kWords[] = {"DEF",     "EXTERNPROTO", "FALSE",        "IS",   "NULL",
                                                "PROTO",   "ROUTE",       "TO",           "TRUE", "USE",
                                                "eventIn", "eventOut",    "exposedField", "field"};
  const bool is_taken = std::find(std::begin(kWords), std::end(kWords), wanted) != std::end(kWords);
  const bool is_number = !wanted.empty() && wanted[0] >= '0' && wanted[0] <= '9';
  return (is_taken || is_number ? "_" : "") + std::string(wanted);
}

class Writer {
 public:
  Writer(const Scene& scene, std::vector<std::string> pictures, NodeOutput& output)
      : scene_(scene), pictures_(std::move(pictures)), output_(output), shapes_(scene.bodies.size()) {}

  void Write(const SceneNode& node) {
    if (node.is_hidden) output_.Begin("children", "Switch");  // it chooses nothing
    output_.Begin(node.is_hidden ? "choice" : "children", "Transform", names_.Add(Name(node.name), "Node"));
    WritePlacement(node.placement);
    WriteAttributes(node);
    if (node.body < scene_.bodies.size()) WriteBody(node.body);
    for (const SceneNode& child : node.children) Write(child);
    output_.End();
    if (node.is_hidden) output_.End();
  }

  // Cameras stand where they look from, turned from the negative Z axis.
  void Write(const Camera& camera) {
    output_.Begin("children", "Viewpoint", names_.Add(Name(camera.name()), "View"));
    output_.Numbers("position", NumbersOf(camera.location));
    output_.Numbers("orientation", RotationOf(Decompose(PlaceOf(camera))));
    output_.Numbers("fieldOfView", std::array{AngleOf(camera)});
    if (!camera.name().empty()) output_.Text("description", camera.name());
    output_.End();
  }

 private:
  void WritePlacement(const Matrix4x4& placement) {
    if (placement.IsIdentity()) return;
    const Trs trs = Decompose(placement);
    if (trs.translation != Vec3()) output_.Numbers("translation", NumbersOf(trs.translation));
    if (const auto rotation = RotationOf(trs); rotation[3] != 0) output_.Numbers("rotation", rotation);
    if (trs.scale != Vec3{1, 1, 1}) output_.Numbers("scale", NumbersOf(trs.scale));
  }

  void WriteAttributes(const SceneNode& node) {
    if (!output_.HasMetadata() || node.attributes.empty()) return;
    output_.Begin("metadata", "MetadataSet");
    UniqueNames titles;
    ForEachValue(node, titles, [&]<class T>(const std::string& title, const T& value) {
      constexpr bool is_text = std::is_same_v<T, std::string>, is_whole = std::is_same_v<T, int32_t>;
      output_.Begin("value", is_text ? "MetadataString" : is_whole ? "MetadataInteger" : "MetadataDouble");
      output_.Text("name", title);
      if constexpr (is_text) output_.Texts("value", {value, ""});  // see the pictures: they need two as well
      else output_.Numbers("value", std::array{value});
      output_.End();
    });
    output_.End();
  }

  // The first node that shows a body defines its shapes, the others use them.
  void WriteBody(uint32_t number) {
    const SceneBody& body = scene_.bodies[number];
    std::vector<std::string>& names = shapes_[number];
    if (!names.empty()) {
      for (const std::string& name : names) output_.Use("children", "Shape", name);
      return;
    }
    for (const SceneMesh& mesh : body.meshes) {
      names.push_back(names_.Add(Name(body.name), "Shape"));
      output_.Begin("children", "Shape", names.back());
      WriteAppearance(mesh);
      if (mesh.kind == SceneMesh::Points) WritePoints(mesh);
      else WriteElements(mesh);
      output_.End();
    }
  }

  void WriteAppearance(const SceneMesh& mesh) {
    output_.Begin("appearance", "Appearance");
    output_.Begin("material", "Material");
    const SceneMaterial material =
        mesh.material < scene_.materials.size() ? scene_.materials[mesh.material] : SceneMaterial();
    const auto color = [&](const char* field, const std::optional<Color>& c) {
      if (c) output_.Numbers(field, std::array{c->red, c->green, c->blue});
    };
    color("diffuseColor", material.diffuse);
    color("specularColor", material.specular);
    // Lines and points take no light: they show what they emit.
    color("emissiveColor", mesh.kind == SceneMesh::Triangles ? material.emissive : material.diffuse);
    if (material.shininess > 0) output_.Numbers("shininess", std::array{material.shininess});
    if (material.alpha < 1) output_.Numbers("transparency", std::array{1 - material.alpha});
    output_.End();
    if (material.picture < pictures_.size()) {
      output_.Begin("texture", "ImageTexture");
      // Twice, as a second place to look: a common reader of X3D refuses files with lists of one text.
      output_.Texts("url", {pictures_[material.picture], pictures_[material.picture]});
      if (!material.repeats_s) output_.Flag("repeatS", false);
      if (!material.repeats_t) output_.Flag("repeatT", false);
      output_.End();
    }
    output_.End();
  }

  void WritePoints(const SceneMesh& mesh) {
    output_.Begin("geometry", "PointSet");
    WriteValues("coord", "Coordinate", "point", {mesh.points.begin(), mesh.points.end()});
    output_.End();
  }

  void WriteElements(const SceneMesh& mesh) {
    const bool has_faces = mesh.kind == SceneMesh::Triangles;
    const size_t count = mesh.VertexCount();
    std::vector<float> points, normals, texture_points;
    const bool has_colors = !mesh.colors.empty();
    std::vector<uint32_t> of_points;
    if (has_colors) {  // which stand at the points: common readers take no others
      points.assign(mesh.points.begin(), mesh.points.end());
      for (uint32_t i = 0; i < count; ++i) of_points.push_back(3 * i);
    } else {
      of_points = Merged(points, 3, count / 2).AddAll(mesh.points, count);
    }
    const auto of_normals = Merged(normals, 3, count / 2).AddAll(mesh.normals, count);
    const auto of_texture_points = Merged(texture_points, 2, count / 2).AddAll(mesh.texture_points, count);
    const auto corners = [&](const std::vector<uint32_t>& of_vertices) {
      std::vector<uint32_t> indexes;
      indexes.reserve(mesh.indexes.size());
      for (const uint32_t vertex : mesh.indexes) indexes.push_back(of_vertices[vertex]);
      return indexes;
    };
    output_.Begin("geometry", has_faces ? "IndexedFaceSet" : "IndexedLineSet");
    if (has_faces) output_.Flag("solid", false);
    output_.Groups("coordIndex", corners(of_points), mesh.kind, 3);
    if (!of_normals.empty()) output_.Groups("normalIndex", corners(of_normals), mesh.kind, 3);
    if (!of_texture_points.empty()) output_.Groups("texCoordIndex", corners(of_texture_points), mesh.kind, 2);
    WriteValues("coord", "Coordinate", "point", points);
    if (!of_normals.empty()) WriteValues("normal", "Normal", "vector", normals);
    if (!of_texture_points.empty()) WriteValues("texCoord", "TextureCoordinate", "point", texture_points);
    if (has_colors) {
      std::vector<float> colors;
      for (size_t i = 0; i < mesh.colors.size(); ++i)
        if (i % 4 != 3) colors.push_back(mesh.colors[i] / 255.f);
      WriteValues("color", "Color", "color", colors);
    }
    output_.End();
  }

  void WriteValues(const char* role, const char* type, const char* field, const std::vector<float>& values) {
    output_.Begin(role, type);
    output_.Numbers(field, values);
    output_.End();
  }

  const Scene& scene_;
  const std::vector<std::string> pictures_;
  NodeOutput& output_;
  UniqueNames names_{" \"'#,.[]\\{}()|+-/:;<>&\x7f"};
  std::vector<std::vector<std::string>> shapes_;  // names of those that stand in the file
};

void Write(const ModelFile& model, const WriteOptions& options, OutputFiles& files, bool is_xml) {
  Scene scene = SceneOf(model, options, options.unit.value_or(kMetre), {.items = true, .hidden = true});
  ShowItemsApart(scene);
  PlaceFarBodies(scene);
  TurnYUp(scene);
  SplitShears(scene.roots);
  NodeOutput output(files.main(), is_xml);
  output.BeginFile();
  Writer writer(scene, WritePictures(scene, files), output);
  for (const auto& camera : scene.cameras) writer.Write(*camera);
  for (const SceneNode& root : scene.roots) writer.Write(root);
  output.EndFile();
}

}  // namespace

void WriteVrml(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  Write(model, options, files, false);
}
void WriteX3d(const ModelFile& model, const WriteOptions& options, OutputFiles& files) {
  Write(model, options, files, true);
}

}  // namespace kvn::kernel
