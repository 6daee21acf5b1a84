#include "kernel/formats/fbx/geometry.h"

#include <algorithm>
#include <map>

#include "kernel/bodies/unreadable.h"
#include "kernel/formats/shared/polygon.h"

namespace kvn::kernel {
namespace {

struct Corner {
  size_t number, face;  // among the corners of all faces
  uint32_t point;
};

// Values that each corner has, each point, each face, or all together; some lists have each value once.
class Layer {
 public:
  Layer(const FbxElement& layer, const char* values, const char* indexes, size_t dimension) : dimension_(dimension) {
    const std::string_view mapping = layer["MappingInformationType"].Value().text;
    by_ = mapping == "ByPolygonVertex"                      ? Corners
          : mapping == "ByPolygon"                          ? Faces
          : mapping == "ByVertice" || mapping == "ByVertex" ? Points
                                                            : All;
    values_ = layer[values].Numbers();
    if (layer["ReferenceInformationType"].Value().text != "Direct") indexes_ = layer[indexes].Integers();
  }

  bool IsEmpty() const { return values_.size() < dimension_; }
  // Null where there is none.
  const double* At(const Corner& corner) const {
    size_t at = by_ == Corners ? corner.number : by_ == Points ? corner.point : by_ == Faces ? corner.face : 0;
    if (!indexes_.empty()) {
      if (at >= indexes_.size() || indexes_[at] < 0) return nullptr;
      at = static_cast<size_t>(indexes_[at]);
    }
    return at < values_.size() / dimension_ ? &values_[at * dimension_] : nullptr;
  }

 private:
  enum By : uint8_t { All, Corners, Faces, Points } by_;
  const size_t dimension_;
  std::vector<double> values_;
  std::vector<int64_t> indexes_;
};

class GeometryReader {
 public:
  explicit GeometryReader(const FbxElement& geometry)
      : points_(geometry["Vertices"].Numbers()),
        normals_(geometry["LayerElementNormal"], "Normals", "NormalsIndex", 3),
        texture_points_(geometry["LayerElementUV"], "UV", "UVIndex", 2),
        colors_(geometry["LayerElementColor"], "Colors", "ColorIndex", 4),
        materials_(geometry["LayerElementMaterial"], "Materials", "", 1) {}

  // The last corner of each face is stored as its complement.
  std::vector<SceneMesh> Read(const std::vector<int64_t>& indexes) {
    std::vector<Corner> face;
    size_t count = 0;
    for (size_t i = 0; i < indexes.size(); ++i) {
      const int64_t index = indexes[i] < 0 ? ~indexes[i] : indexes[i];
      const bool is_point = index < static_cast<int64_t>(points_.size() / 3);
      face.push_back({i, count, is_point ? static_cast<uint32_t>(index) : kNoIndex});
      if (indexes[i] >= 0) continue;
      if (std::ranges::find(face, kNoIndex, &Corner::point) == face.end()) AddFace(face);
      face.clear(), ++count;
    }
    return std::move(meshes_);
  }

 private:
  void AddFace(const std::vector<Corner>& face) {
    const double* const material = materials_.IsEmpty() ? nullptr : materials_.At(face[0]);
    if (face.size() < 3) {
      SceneMesh& mesh = MeshFor(material, face.size() == 1 ? SceneMesh::Points : SceneMesh::Lines);
      for (const Corner& corner : face) AddVertex(corner, mesh);
      return;
    }
    polygon_.clear(), triangles_.clear();
    for (const Corner& corner : face) {
      const double* const point = &points_[3 * size_t{corner.point}];
      polygon_.push_back({point[0], point[1], point[2]});
    }
    Triangulate(polygon_, triangles_);
    SceneMesh& mesh = MeshFor(material, SceneMesh::Triangles);
    for (const uint32_t corner : triangles_) AddVertex(face[corner], mesh);
  }

  SceneMesh& MeshFor(const double* material, SceneMesh::Kind kind) {
    const uint32_t number = !material                                  ? 0
                            : *material >= 0 && *material < UINT32_MAX ? static_cast<uint32_t>(*material)
                                                                       : kNoIndex;
    const auto [known, is_new] = places_.try_emplace({number, kind}, meshes_.size());
    if (is_new) meshes_.emplace_back().kind = kind, meshes_.back().material = number;
    return meshes_[known->second];
  }

  static void Append(const Layer& layer, const Corner& corner, size_t dimension, std::vector<float>& to) {
    if (layer.IsEmpty()) return;
    const double* const values = layer.At(corner);
    for (size_t i = 0; i < dimension; ++i) to.push_back(values ? static_cast<float>(values[i]) : 0);
  }

  void AddVertex(const Corner& corner, SceneMesh& mesh) const {
    mesh.indexes.push_back(static_cast<uint32_t>(mesh.VertexCount()));
    for (size_t i = 0; i < 3; ++i) mesh.points.push_back(points_[3 * size_t{corner.point} + i]);
    Append(normals_, corner, 3, mesh.normals);
    Append(texture_points_, corner, 2, mesh.texture_points);
    if (colors_.IsEmpty()) return;
    const double* const color = colors_.At(corner);
    for (size_t i = 0; i < 4; ++i)
      mesh.colors.push_back(color ? static_cast<uint8_t>(std::lround(std::clamp(color[i], 0., 1.) * 255)) : 255);
  }

  const std::vector<double> points_;
  const Layer normals_, texture_points_, colors_, materials_;
  std::vector<SceneMesh> meshes_;
  std::map<std::pair<uint32_t, SceneMesh::Kind>, size_t> places_;
  std::vector<Vec3> polygon_;
  std::vector<uint32_t> triangles_;
};

// Polylines: the last point of each is stored as its complement. One without length is a point.
std::vector<SceneMesh> LinesOf(const FbxElement& geometry) {
  SceneMesh lines, points;
  lines.kind = SceneMesh::Lines, points.kind = SceneMesh::Points;
  lines.points = points.points = geometry["Points"].Numbers();
  const auto count = static_cast<int64_t>(lines.VertexCount());
  int64_t last = -1;
  for (const int64_t index : geometry["PointsIndex"].Integers()) {
    const int64_t point = index < 0 ? ~index : index;
    if (point >= count) throw Unreadable{"line without point"};
    const auto to = static_cast<uint32_t>(point);
    if (last == point) points.indexes.push_back(to);
    else if (last >= 0) lines.indexes.insert(lines.indexes.end(), {static_cast<uint32_t>(last), to});
    last = index < 0 ? -1 : point;
  }
  lines.material = points.material = 0;
  std::vector<SceneMesh> meshes;
  for (SceneMesh* mesh : {&lines, &points})
    if (!mesh->indexes.empty()) meshes.push_back(std::move(*mesh));
  return meshes;
}

}  // namespace

std::vector<SceneMesh> MeshesOf(const FbxElement& geometry) {
  if (geometry["Vertices"].name.empty()) return LinesOf(geometry);
  return GeometryReader(geometry).Read(geometry["PolygonVertexIndex"].Integers());
}

}  // namespace kvn::kernel
