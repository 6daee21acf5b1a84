// Writes models in every format and lets other programs read them: to run by hand when a writer has changed.
//
//   ninja -C build strangers && build/bin/strangers MODEL...
//
// Each line tells what another reader finds, and behind "!" what differs from the model. With "far" before the models
// they are moved into a national grid first. assimp and Open CASCADE are there. Others read too where they are
// installed: three.js and the glTF validator (npm install three@0.160 gltf-validator jsdom, in any folder that
// STRANGERS_MODULES names), and ezdxf (Debian's python3-ezdxf). Nothing free is known that reads Parasolid files.
// assimp refuses X3D files with attributes of more than one word, though they are as they should be.
// By hand one can ask more: JCadLib (JT up to 9.5), the sample library of U3D, Blender, VTK, PrusaSlicer (3MF), and the
// ACIS reader of InventorLoader in FreeCAD.
// The files stay in the folder that STRANGERS_FILES names.
#include <assimp/postprocess.h>
#include <assimp/scene.h>
#include <BRepBndLib.hxx>
#include <Bnd_Box.hxx>
#include <IGESCAFControl_Reader.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <STEPCAFControl_Reader.hxx>
#include <Standard_Failure.hxx>
#include <TDocStd_Document.hxx>
#include <XCAFApp_Application.hxx>
#include <XCAFDoc_ColorTool.hxx>
#include <XCAFDoc_DocumentTool.hxx>
#include <XCAFDoc_ShapeTool.hxx>
#include <XCAFPrs_DocumentExplorer.hxx>
#include <assimp/Importer.hpp>

#include <cstdio>
#include <filesystem>
#include <iostream>
#include <numeric>
#include <set>
#include <sstream>

#include "base/files.h"
#include "base/report.h"
#include "kernel/animation/animation.h"
#include "kernel/formats/load.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/write.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/transformation.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel {
namespace {

// What all readers can tell. Lengths are in millimetres, with Z up.
struct Seen {
  Box box;
  size_t parts = 0, pictures = 0, animations = 0;
  std::set<std::string> colors;
  std::string refused;  // why
};

Seen Refused(std::string why) {
  Seen seen;
  seen.refused = std::move(why);
  return seen;
}

std::string Hex(double red, double green, double blue) {
  char text[8];
  const auto byte = [](double part) { return static_cast<int>(std::lround(std::clamp(part, 0., 1.) * 255)); };
  std::snprintf(text, sizeof text, "%02X%02X%02X", byte(red), byte(green), byte(blue));
  return text;
}

// What a format may hold: its file is compared with that much of the model.
enum Content : uint8_t { Triangles = 1, Lines = 2, Exact = 4, Points = 8 };

class OurView {
 public:
  OurView(const ModelFile& model, int content) : unit_(model.unit), content_(content) {
    ForEachItem(model, [&](RepresentationItem& item, const Place& place) {
      if (!place.appearance.IsVisible() || Is<PlaneItem>(&item)) return;
      if (const auto* points = As<PointSet>(&item); points && content & Points)
        for (const Vec3& point : points->points) Extend(place, point);
      if (content & Exact && (Is<PolyBrepModel>(&item) || Is<PolyWire>(&item))) return;
      if (const auto* mesh = As<Tessellation3D>(item.tessellation())) Add(item, *mesh, place);
      const auto* const wire = As<TessellationWire>(item.tessellation());
      if (wire && content & Lines)
        for (uint32_t i = 0; i < wire->PointCount(); ++i) Extend(place, wire->Point(3 * i));
    });
    for (const ProductOccurrence* occurrence : model.Occurrences())
      if (occurrence->animations) seen.animations += occurrence->animations->animations.size();
    seen.pictures = SceneOf(model, {}, model.unit, {.notes = true}).pictures.size();
  }
  Seen seen;

 private:
  void Add(const RepresentationItem& item, const Tessellation3D& mesh, const Place& place) {
    ++seen.parts;
    for (uint32_t i = 0; i < mesh.faces.size(); ++i) {
      const TessellationFace& face = mesh.faces[i];
      const uint16_t own = face.styles.empty() ? Graphics::kNone : face.styles[0];
      const Appearance look = place.appearance.BelowFace(item, i, GraphicsOf(face, own));
      if (!look.IsVisible()) continue;
      if (const auto color = ColorOf(look.style)) seen.colors.insert(Hex(color->red, color->green, color->blue));
      ForEachTriangle(mesh, face, [&](const Triangle& triangle) {
        for (const Corner& corner : triangle.corners) Extend(place, mesh.Point(corner.point));
      });
    }
  }
  void Extend(const Place& place, Vec3 point) { seen.box.Extend(place.placement.TransformPoint(point) * unit_); }

  const double unit_;
  const int content_;
};

// --- assimp

class SceneReader {
 public:
  SceneReader(const aiScene& scene, double unit, bool has_y_up) : scene_(scene), unit_(unit) {
    aiMatrix4x4 z_up;
    if (has_y_up) z_up = aiMatrix4x4(1, 0, 0, 0, 0, 0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1);
    Read(*scene.mRootNode, z_up);
    seen.pictures = pictures_.size(), seen.animations = scene.mNumAnimations;
  }
  Seen seen;

 private:
  void Read(const aiNode& node, const aiMatrix4x4& above) {
    const aiMatrix4x4 place = above * node.mTransformation;
    bool has_triangles = false;
    for (unsigned i = 0; i < node.mNumMeshes; ++i) {
      const aiMesh& mesh = *scene_.mMeshes[node.mMeshes[i]];
      if (mesh.mPrimitiveTypes & aiPrimitiveType_POINT) continue;
      has_triangles |= mesh.mPrimitiveTypes != aiPrimitiveType_LINE;
      for (unsigned j = 0; j < mesh.mNumVertices; ++j) {
        const aiVector3D p = place * mesh.mVertices[j];
        seen.box.Extend(Vec3{p.x, p.y, p.z} * unit_);
      }
      const aiMaterial& material = *scene_.mMaterials[mesh.mMaterialIndex];
      aiColor4D color;
      if (material.Get(AI_MATKEY_COLOR_DIFFUSE, color) == aiReturn_SUCCESS)
        seen.colors.insert(Hex(color.r, color.g, color.b));
      aiString picture;
      if (material.GetTexture(aiTextureType_DIFFUSE, 0, &picture) == aiReturn_SUCCESS)
        pictures_.insert(picture.C_Str());
    }
    seen.parts += has_triangles;
    for (unsigned i = 0; i < node.mNumChildren; ++i) Read(*node.mChildren[i], place);
  }

  const aiScene& scene_;
  const double unit_;
  std::set<std::string> pictures_;
};

Seen SeenByAssimp(const std::string& path, double unit, bool has_y_up) {
  Assimp::Importer importer;
  const aiScene* const scene = importer.ReadFile(path, aiProcess_Triangulate | aiProcess_SortByPType);
  if (!scene) return Refused(importer.GetErrorString());
  return SceneReader(*scene, unit, has_y_up).seen;
}

// --- Open CASCADE

Seen SeenByOcct(const std::string& path, bool is_iges) try {
  Message::DefaultMessenger()->ChangePrinters().Clear();
  Handle(TDocStd_Document) document;
  XCAFApp_Application::GetApplication()->NewDocument("MDTV-XCAF", document);
  const auto read = [&](auto reader) {
    reader.SetColorMode(true), reader.SetNameMode(true);
    return reader.ReadFile(path.c_str()) == IFSelect_RetDone && reader.Transfer(document);
  };
  if (!(is_iges ? read(IGESCAFControl_Reader()) : read(STEPCAFControl_Reader()))) return Refused("not read");
  Seen seen;
  const Handle(XCAFDoc_ColorTool) colors = XCAFDoc_DocumentTool::ColorTool(document->Main());
  TDF_LabelSequence labels;
  colors->GetColors(labels);
  for (const TDF_Label& label : labels) {
    Quantity_Color color;
    double red, green, blue;
    colors->GetColor(label, color);
    color.Values(red, green, blue, Quantity_TOC_sRGB);
    seen.colors.insert(Hex(red, green, blue));
  }
  Bnd_Box box;
  for (XCAFPrs_DocumentExplorer leaf(document, XCAFPrs_DocumentExplorerFlags_OnlyLeafNodes); leaf.More(); leaf.Next()) {
    const TopoDS_Shape shape = XCAFDoc_ShapeTool::GetShape(leaf.Current().RefLabel);
    if (shape.IsNull()) continue;
    BRepBndLib::AddOptimal(shape.Located(leaf.Current().Location), box, true, false);
    ++seen.parts;
  }
  if (!box.IsVoid())
    box.Get(seen.box.min.x, seen.box.min.y, seen.box.min.z, seen.box.max.x, seen.box.max.y, seen.box.max.z);
  return seen;
} catch (const Standard_Failure& failure) {
  return Refused(failure.GetMessageString());
}

// --- three.js and the glTF validator, where they are

std::string Output(const std::string& command) {
  std::string text;
  if (FILE* const pipe = popen(command.c_str(), "r")) {
    char part[4096];
    while (const size_t size = std::fread(part, 1, sizeof part, pipe)) text.append(part, size);
    pclose(pipe);
  }
  return text;
}

// The scripts print numbers and words in the order of the members. Nothing where what they need isn't installed.
std::optional<Seen> SeenByScript(const std::string& command, const std::string& path, double unit, bool has_y_up) {
  std::istringstream text(Output(command + " '" + path + "' 2>/dev/null"));
  Seen seen;
  std::string status;
  text >> status;
  if (status == "missing") return {};
  if (status != "read") {
    std::getline(text, seen.refused);
    if (seen.refused.empty()) seen.refused = "no answer";
    return seen;
  }
  Vec3 &a = seen.box.min, &b = seen.box.max;
  text >> a.x >> a.y >> a.z >> b.x >> b.y >> b.z >> seen.parts >> seen.pictures >> seen.animations;
  for (std::string color; text >> color;) seen.colors.insert(color);
  if (has_y_up) seen.box = {{a.x, -b.z, a.y}, {b.x, -a.z, b.y}};
  a = a * unit, b = b * unit;
  return seen;
}

const std::string kScripts = std::string(KVN_TESTS) + "/strangers/";

std::optional<Seen> SeenByThree(const std::string& path, double unit, bool has_y_up) {
  const char* const modules = std::getenv("STRANGERS_MODULES");
  if (!modules) return {};
  return SeenByScript("node '" + kScripts + "three.mjs' '" + modules + "'", path, unit, has_y_up);
}

std::optional<Seen> SeenByEzdxf(const std::string& path, double unit) {
  return SeenByScript("/usr/bin/python3 '" + kScripts + "acis.py'", path, unit, false);
}

// --- comparing

// Some readers round down.
bool AreAlike(const std::string& color, const std::string& other) {
  for (size_t i = 0; i < 6; i += 2)
    if (std::abs(std::stoi(color.substr(i, 2), nullptr, 16) - std::stoi(other.substr(i, 2), nullptr, 16)) > 1)
      return false;
  return true;
}

struct Row {
  const char* extension;
  uint32_t format;
  double unit;  // in millimetres; 0 for that of the model
  int content;
  bool has_y_up, has_colors, has_pictures, has_animations;
  enum Reader { Assimp, Three, Both, Step, Iges, Acis } reader;
  StepSchema schema = StepSchema::AP214;
};

std::string Differences(const Seen& model, const Seen& other, const Row& row) {
  if (!other.refused.empty()) return " ! refused: " + other.refused;
  std::string text;
  const double size = model.box.Diagonal();
  if (other.box.IsEmpty()) return " ! empty";
  // Curved faces reach a little farther than their meshes, and many readers count in single floats.
  const double room = 0.01 * size + 2e-6 * Length(model.box.min);
  Box box = other.box;
  if (row.reader == Row::Acis) box.Extend(model.box);  // it knows plane faces only
  if (Distance(box.min, model.box.min) + Distance(box.max, model.box.max) > room) text += " box";
  if (row.has_colors) {
    size_t missing = 0;
    for (const std::string& color : model.colors)
      missing += std::ranges::none_of(other.colors, [&](const std::string& seen) { return AreAlike(color, seen); });
    if (missing > 0)
      text += " colours (" + std::to_string(missing) + " of " + std::to_string(model.colors.size()) + ")";
  }
  if (row.has_pictures && model.pictures > 0 && other.pictures == 0) text += " pictures";
  if (row.has_animations && other.animations != model.animations) text += " animations";
  return text.empty() ? text : " !" + text;
}

void Print(const std::string& what, const Seen& seen, const std::string& differences) {
  std::printf("  %-16s", what.c_str());
  if (seen.refused.empty()) {
    const Vec3 size = seen.box.IsEmpty() ? Vec3() : seen.box.max - seen.box.min;
    std::printf("%.6g x %.6g x %.6g, %zu parts, %zu colours, %zu pictures, %zu animations", size.x, size.y, size.z,
                seen.parts, seen.colors.size(), seen.pictures, seen.animations);
  }
  std::printf("%s\n", differences.c_str());
  std::fflush(stdout);
}

constexpr int kExact = Triangles | Lines | Points | Exact;
constexpr Row kRows[] = {
    {".stp", format::Step, 1, kExact, false, true, false, false, Row::Step},
    // Open CASCADE passes meshes by before its release 7.7.
    {"_242.stp", format::Step, 1, kExact, false, true, false, false, Row::Step, StepSchema::AP242},
    {".igs", format::Iges, 1, kExact, false, true, false, false, Row::Iges},
    {".sat", format::Acis, 0, Triangles | Exact, false, false, false, false, Row::Acis},
    {".glb", format::Gltf, 1000, Triangles | Lines, true, false, true, true, Row::Both},  // its colours are light
    {".fbx", format::Fbx, 0, Triangles | Lines | Points, true, true, true, true, Row::Assimp},
    {".fbx", format::Fbx, 0, Triangles, true, true, true, true, Row::Three},  // passes lines by
    {".obj", format::Obj, 0, Triangles | Lines, false, true, true, false, Row::Assimp},
    {".stl", format::Stl, 0, Triangles, false, false, false, false, Row::Both},
    {".3mf", format::Manufacturing3d, 0, Triangles, false, false, false, false, Row::Both},
    {".x3d", format::X3d, 1000, Triangles | Lines, true, true, true, false, Row::Assimp},
    {".wrl", format::Vrml, 1000, Triangles | Lines, true, true, true, false, Row::Three}};

void ShowReports() {
  SetReportSink([](Severity, const char*, const char* text) { std::printf("    (%s)\n", text); });
}

// Half a million metres east, five million north.
void MoveFar(const ModelFile& model) {
  const Vec3 far = Vec3{5e8, 5.4e9, 3e5} * (1 / model.unit);
  for (const auto& root : model.roots) {
    const Matrix4x4 place = root->location ? root->location->ToMatrix() : Matrix4x4();
    root->location.Reset(MakeTransformation(place * Matrix4x4(Placement{far})).Release());
  }
}

int Try(const std::string& path, const std::string& folder, bool is_far) {
  std::printf("%s\n", path.c_str());
  LoadOptions options;
  const LoadedModel loaded = Load(Source::File(path), options);
  if (!loaded.model) return std::printf("  ! can't be loaded\n"), 1;
  if (is_far) MoveFar(*loaded.model);
  Print("model", OurView(*loaded.model, Triangles | Lines).seen, "");
  int faults = 0;
  for (const Row& row : kRows) {
    const Seen model = OurView(*loaded.model, row.content).seen;
    const std::string file = folder + '/' + SplitPath(path).name + row.extension;
    WriteOptions options;
    options.step_schema = row.schema;
    if (Write(*loaded.model, row.format, file, options) != WriteStatus::Written) {
      const bool is_right = model.box.IsEmpty();
      std::printf("  %-16s%s\n", row.extension + 1, is_right ? "refused, as there is nothing to see" : "! not written");
      faults += !is_right;
      continue;
    }
    const double unit = row.unit > 0 ? row.unit : loaded.model->unit;
    const auto judge = [&](const char* reader, const Seen& seen) {
      const std::string differences = Differences(model, seen, row);
      Print(std::string(row.extension + 1) + ", " + reader, seen, differences);
      faults += !differences.empty();
    };
    if (row.reader == Row::Step || row.reader == Row::Iges) judge("OCCT", SeenByOcct(file, row.reader == Row::Iges));
    if (row.reader == Row::Acis)
      if (const auto seen = SeenByEzdxf(file, unit)) judge("ezdxf", *seen);
    if (row.reader == Row::Assimp || row.reader == Row::Both) judge("assimp", SeenByAssimp(file, unit, row.has_y_up));
    if (row.reader == Row::Three || row.reader == Row::Both)
      if (const auto seen = SeenByThree(file, unit, row.has_y_up)) judge("three", *seen);
  }
  return faults;
}

}  // namespace
}  // namespace kvn::kernel

int main(int count, char** arguments) {
  const char* const wanted = std::getenv("STRANGERS_FILES");
  const std::string folder = wanted ? wanted : std::filesystem::temp_directory_path() / "strangers";
  std::filesystem::create_directories(folder);
  kvn::kernel::ShowReports();
  int faults = 0;
  const bool is_far = count > 1 && std::string_view(arguments[1]) == "far";
  for (int i = 1 + is_far; i < count; ++i) faults += kvn::kernel::Try(arguments[i], folder, is_far);
  std::printf("%d faults\n", faults);
  return faults > 0;
}
