/*
 * Reads the triangulated shapes of a 3DXML document into scene bodies. Read walks the
 * representations; ReadShape gathers points, faces, edges and surfaces of one of them, and AddTo
 * makes the meshes when all of it is known. Each face becomes a mesh with just the points it uses,
 * and edges join the first triangle mesh of their body. Of several levels of detail the finest
 * faces are kept. A method that reads an element starts at its opening tag and leaves the reader
 * at its end.
 */
#include "kernel/formats/3dxml/shapes.h"

#include <charconv>

#include "base/progress.h"

namespace kvn::kernel {
namespace {

// "0 1 2 3,4 5 6": lists between commas.
template <class F>
void ForEachList(std::string_view text, F&& f) {
  // Empty lists are handed on as well, as for empty text or two commas in a row, so f has to cope
  // with them.
  std::vector<uint32_t> list;
  while (!text.empty()) {
    const char first = text.front();
    uint32_t index = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), index);
    if (error == std::errc()) {
      list.push_back(index);
      text.remove_prefix(static_cast<size_t>(end - text.data()));
      continue;
    }
    if (first == ',') f(list), list.clear();
    text.remove_prefix(1);
  }
  f(list);
}

void AddTriangles(std::string_view triangles, std::string_view strips, std::string_view fans,
                  std::vector<uint32_t>& corners) {
  ForEachList(triangles, [&](const std::vector<uint32_t>& list) {
    // One or two indexes left over are dropped: of seven, six are used.
    corners.insert(corners.end(), list.begin(), list.end() - static_cast<std::ptrdiff_t>(list.size() % 3));
  });
  ForEachList(strips, [&](const std::vector<uint32_t>& list) {
    // Every other triangle swaps its first two corners so that all face the same way: 0 1 2 3
    // gives (0, 1, 2) and (2, 1, 3).
    for (size_t i = 0; i + 2 < list.size(); ++i)
      corners.insert(corners.end(), {list[i + i % 2], list[i + 1 - i % 2], list[i + 2]});
  });
  ForEachList(fans, [&](const std::vector<uint32_t>& list) {
    // The first corner is common to all: 0 1 2 3 gives (0, 1, 2) and (0, 2, 3).
    for (size_t i = 1; i + 1 < list.size(); ++i) corners.insert(corners.end(), {list[0], list[i], list[i + 1]});
  });
}

Color ColorOf(const XmlReader& xml) {
  const auto part = [&](const char* name) { return static_cast<float>(xml.Number(name).value_or(0)); };
  return {part("red"), part("green"), part("blue")};
}

bool IsBag(const XmlReader& xml) { return xml.Raw("type") == "BagRepType"; }

// Edges belong to the faces of their body, where it has any: they are drawn with the first.
void AttachEdges(std::vector<SceneMesh>& meshes) {
  const auto face = std::ranges::find(meshes, SceneMesh::Triangles, &SceneMesh::kind);
  if (face == meshes.end()) return;
  for (const SceneMesh& lines : meshes) {
    if (lines.kind != SceneMesh::Lines) continue;
    const auto first = static_cast<uint32_t>(face->VertexCount());
    face->points.insert(face->points.end(), lines.points.begin(), lines.points.end());
    for (const uint32_t vertex : lines.indexes) face->sharp_borders.push_back(first + vertex);
  }
  // Normals and texture points go by vertex, so they are filled up with zeros for the added
  // points.
  if (!face->normals.empty()) face->normals.resize(face->points.size());
  if (!face->texture_points.empty()) face->texture_points.resize(2 * face->VertexCount());
  std::erase_if(meshes, [](const SceneMesh& mesh) { return mesh.kind == SceneMesh::Lines; });
}

// Only whole points count: of seven numbers, six. With four points in the mesh already, a line of
// three adds the segments 4 5 and 5 6; a single point adds none.
void AddLine(const std::vector<double>& points, SceneMesh& mesh, std::vector<uint32_t>& indexes) {
  const auto first = static_cast<uint32_t>(mesh.VertexCount());
  const size_t count = points.size() / 3;
  mesh.points.insert(mesh.points.end(), points.begin(), points.begin() + static_cast<std::ptrdiff_t>(3 * count));
  for (uint32_t i = 0; i + 1 < count; ++i) indexes.insert(indexes.end(), {first + i, first + i + 1});
}

}  // namespace

SceneBody Shapes3dxml::Read(XmlReader& xml, const std::string& file) {
  const std::string end(xml.name());
  // The element can be a shape itself; then ReadShape takes all of it and the loop below doesn't
  // run.
  const bool is_shape = xml.Raw("type") == "PolygonalRepType";
  // Bags may stand within bags: one is open for each level.
  std::vector<SceneItem> open(1), bodies;
  // Bags come out flat, inner ones before those around them, and those without meshes are dropped.
  const auto close = [&] {
    AttachEdges(open.back().meshes);
    if (!open.back().meshes.empty()) bodies.push_back(std::move(open.back()));
    open.pop_back();
  };
  if (is_shape) ReadShape(xml, file, end, open[0]);
  int depth = 0;  // of elements that have the name of the first
  while (!is_shape && xml.Next()) {
    if (xml.IsStart("Rep") && !IsBag(xml)) {
      if (IsBreakRequested()) throw ReadFailure{};
      ReadShape(xml, file, "Rep", open.back());
    } else if (xml.IsStart("Rep")) {
      if (IsTooDeep(static_cast<int>(open.size()))) throw ReadFailure{};
      open.emplace_back();
      open.back().name = xml.Text("name");
    } else if (xml.IsEnd("Rep") && open.size() > 1) {
      close();
    }
    // Elements of the same name inside raise the depth, so only the end that belongs to the first
    // one stops the loop.
    if (xml.IsStart(end)) ++depth;
    else if (xml.IsEnd(end) && depth-- == 0) break;
  }
  while (!open.empty()) close();
  SceneBody body;
  if (bodies.size() == 1) body.meshes = std::move(bodies[0].meshes);
  else body.items = std::move(bodies);
  return body;
}

void Shapes3dxml::ReadShape(XmlReader& xml, const std::string& file, std::string_view end, SceneItem& body) {
  Shape shape;
  // 0 stands for faces outside a PolygonalLOD; the floor of 1e-9 keeps a level from passing for
  // them.
  double accuracy = 0;
  while (xml.Next() && !xml.IsEnd(end)) {
    if (xml.IsStart("PolygonalLOD")) accuracy = std::max(xml.Number("accuracy").value_or(1), 1e-9);
    else if (xml.IsEnd("PolygonalLOD")) accuracy = 0;
    else if (xml.IsStart("Faces")) ReadFaces(xml, file, accuracy, shape);
    else if (xml.IsStart("Edges") && accuracy > 0) xml.Skip();
    else if (xml.IsStart("Edges")) ReadEdges(xml, shape);
    else if (xml.IsStart("SurfaceAttributes")) ReadSurface(xml, file, shape.surface);
    else if (xml.IsStart("Positions")) shape.points = Numbers3dxml(xml.RawContent());
    else if (xml.IsStart("Normals")) shape.normals = Numbers3dxml(xml.RawContent());
    else if (xml.IsStart("TextureCoordinates") && shape.texture_points.empty())
      shape.texture_dimension = xml.Raw("dimension") == "1D" ? 1 : 2,
      shape.texture_points = Numbers3dxml(xml.RawContent());
    else if (xml.IsStart(end)) xml.Skip();
  }
  // Done last, since the points may come after the faces that use them.
  AddTo(body, std::move(shape));
}

void Shapes3dxml::ReadFaces(XmlReader& xml, const std::string& file, double accuracy, Shape& shape) {
  // Coarser faces than those at hand are skipped, finer ones replace them and equal ones are
  // added: of levels with 0.2 and 0.05 the second stays, until faces outside a level replace it.
  if (!shape.faces.empty() && accuracy > shape.accuracy) return xml.Skip();
  if (accuracy < shape.accuracy) shape.faces.clear();
  shape.accuracy = accuracy;
  const size_t first = shape.faces.size();
  Surface of_all;
  while (xml.Next() && !xml.IsEnd("Faces")) {
    if (xml.IsStart("SurfaceAttributes")) ReadSurface(xml, file, of_all);
    if (!xml.IsStart("Face")) continue;
    Face& face = shape.faces.emplace_back();
    AddTriangles(xml.Raw("triangles"), xml.Raw("strips"), xml.Raw("fans"), face.triangles);
    while (xml.Next() && !xml.IsEnd("Face"))
      if (xml.IsStart("SurfaceAttributes")) ReadSurface(xml, file, face.surface);
  }
  // Comes after the loop, as the common look may follow the faces. A face with a colour or
  // material of its own keeps it, and faces of earlier elements aren't touched.
  for (size_t i = first; i < shape.faces.size(); ++i)
    if (Surface& own = shape.faces[i].surface; !own.color && own.material == kNoIndex) own = of_all;
}

void Shapes3dxml::ReadSurface(XmlReader& xml, const std::string& file, Surface& surface) {
  while (xml.Next() && !xml.IsEnd("SurfaceAttributes")) {
    if (xml.IsStart("Color"))
      surface.color = ColorOf(xml), surface.alpha = static_cast<float>(xml.Number("alpha").value_or(1));
    if (xml.IsStart("MaterialId")) surface.material = materials_.Of(Target3dxmlOf(xml.Text("id"), file));
  }
}

void Shapes3dxml::ReadEdges(XmlReader& xml, Shape& shape) {
  std::optional<Color> color;
  const size_t first = shape.lines.size();
  while (xml.Next() && !xml.IsEnd("Edges")) {
    if (xml.IsStart("Color")) color = ColorOf(xml);
    else if (xml.IsStart("Polyline")) shape.lines.push_back({Numbers3dxml(xml.Raw("vertices")), {}});
  }
  // One colour goes to all lines of the element, wherever it stands among them.
  for (size_t i = first; i < shape.lines.size(); ++i) shape.lines[i].color = color;
}

void Shapes3dxml::AddTo(SceneItem& body, Shape shape) {
  // The entries and the counter are reset together, so no mark from the shape before can match.
  places_.assign(shape.points.size() / 3, {});
  run_ = 0;
  for (const Face& face : shape.faces)
    if (SceneMesh mesh = MeshOf(face, shape); !mesh.indexes.empty()) body.meshes.push_back(std::move(mesh));
  if (shape.lines.empty()) return;
  SceneMesh lines;
  lines.kind = SceneMesh::Lines;
  // The lines of a shape share one mesh, and so the colour of the first.
  if (shape.lines[0].color) lines.material = materials_.Of(*shape.lines[0].color, 1);
  for (const Line& line : shape.lines) AddLine(line.points, lines, lines.indexes);
  if (!lines.indexes.empty()) body.meshes.push_back(std::move(lines));
}

SceneMesh Shapes3dxml::MeshOf(const Face& face, const Shape& shape) {
  SceneMesh mesh;
  mesh.material = MaterialOf(face, shape);
  const size_t count = places_.size(), dimension = shape.texture_dimension;
  // Normals that don't match the points one to one are left out altogether.
  const bool has_normals = shape.normals.size() == shape.points.size();
  const bool has_texture = materials_.HasPicture(mesh.material) && shape.texture_points.size() == dimension * count;
  ++run_;
  for (size_t i = 0; i + 3 <= face.triangles.size(); i += 3) {
    const uint32_t* const corners = &face.triangles[i];
    if (std::max({corners[0], corners[1], corners[2]}) >= count) {
      ++lost_;
      continue;
    }
    for (int j = 0; j < 3; ++j) {
      const size_t vertex = corners[j];
      auto& [run, index] = places_[vertex];
      // A point is copied when this face first meets it: the corners 5 9 2 and 2 9 7 give the
      // indexes 0 1 2 and 2 1 3. Raising run_ makes all earlier marks stale, without clearing
      // places_ for each face.
      if (run != run_) {
        run = run_, index = static_cast<uint32_t>(mesh.VertexCount());
        mesh.points.insert(mesh.points.end(), &shape.points[3 * vertex], &shape.points[3 * vertex] + 3);
        for (size_t k = 0; k < 3 && has_normals; ++k)
          mesh.normals.push_back(static_cast<float>(shape.normals[3 * vertex + k]));
        for (size_t k = 0; k < 2 && has_texture; ++k)
          mesh.texture_points.push_back(k < dimension ? static_cast<float>(shape.texture_points[dimension * vertex + k])
                                                      : 0.5f);
      }
      mesh.indexes.push_back(index);
    }
  }
  return mesh;
}

// A colour is what the face shows, unless its material has a picture.
uint32_t Shapes3dxml::MaterialOf(const Face& face, const Shape& shape) {
  // A picture comes first, even that of the whole shape before a face's own colour, but it needs
  // texture points. After that the face goes before the shape, and in each of them the colour
  // before the material.
  for (const Surface* surface : {&face.surface, &shape.surface})
    if (materials_.HasPicture(surface->material) && !shape.texture_points.empty()) return surface->material;
  for (const Surface* surface : {&face.surface, &shape.surface}) {
    if (surface->color) return materials_.Of(*surface->color, surface->alpha);
    if (surface->material != kNoIndex) return surface->material;
  }
  return kNoIndex;
}

}  // namespace kvn::kernel
