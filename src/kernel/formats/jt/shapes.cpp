/*
 * Turns the bytes of one shape element into scene meshes of triangles, lines or points. ReadShape
 * looks at the type of the element and the major version of the file and picks a reader: strips
 * for version 8, otherwise polygons rebuilt from their topology or lists of primitives. The
 * readers end the same way: they feed pairs of point and attribute to a MeshBuilder, which gives
 * equal pairs one index and checks points against the values read. Bytes are consumed strictly in
 * file order, so fields without a use here still have to be passed over.
 */
#include "kernel/formats/jt/shapes.h"

#include <map>
#include <unordered_map>

#include "kernel/formats/jt/topology.h"
#include "kernel/formats/jt/vertices.h"

namespace kvn::kernel::jt {
namespace {

// Collects the vertices that the elements of a mesh use.
class MeshBuilder {
 public:
  MeshBuilder(const VertexValues& values, SceneMesh::Kind kind) : values_(values) { mesh_.kind = kind; }

  // Attribute: the place of what belongs to the vertex beside its point.
  void Add(uint32_t point, uint32_t attribute) {
    // Point and attribute share one 64-bit key, with the point in the upper half. A pair seen
    // before keeps its index, and a new one gets the number of vertices known before it, which is
    // the place where its values go.
    const auto [known, is_new] =
        vertices_.try_emplace(uint64_t{point} << 32 | attribute, static_cast<uint32_t>(vertices_.size()));
    if (is_new) {
      if (size_t{point} * 3 + 3 > values_.points.size()) throw Unreadable{};
      const auto add = [](const std::vector<float>& from, size_t dimension, uint32_t at, auto&& put) {
        // An attribute past the end of a list adds nothing and doesn't throw, so a file without
        // normals or colors leaves those lists empty. Finish tells from the sizes whether some
        // vertices were left out.
        if ((size_t{at} + 1) * dimension > from.size()) return;
        for (size_t i = 0; i < dimension; ++i) put(from[at * dimension + i]);
      };
      add(values_.points, 3, point, [&](float value) { mesh_.points.push_back(value); });
      add(values_.normals, 3, attribute, [&](float value) { mesh_.normals.push_back(value); });
      add(values_.texture_points, 2, attribute, [&](float value) { mesh_.texture_points.push_back(value); });
      add(values_.colors, 4, attribute, [&](float value) {
        mesh_.colors.push_back(static_cast<uint8_t>(std::lround(255 * std::clamp(value, 0.f, 1.f))));
      });
    }
    mesh_.indexes.push_back(known->second);
  }

  // Hands the mesh out by moving it, so a builder is spent after one call.
  SceneMesh Finish() {
    // Where some vertices have a value and others don't, none can be told whose it is.
    const size_t count = mesh_.VertexCount();
    if (mesh_.normals.size() != 3 * count) mesh_.normals.clear();
    if (mesh_.texture_points.size() != 2 * count) mesh_.texture_points.clear();
    if (mesh_.colors.size() != 4 * count) mesh_.colors.clear();
    return std::move(mesh_);
  }

 private:
  // Held by reference, so the values must outlive the builder.
  const VertexValues& values_;
  SceneMesh mesh_;
  std::unordered_map<uint64_t, uint32_t> vertices_;
};

// --- version 8

std::vector<SceneMesh> MeshesOf8(Bytes& in, Type type) {
  in.U16();    // the version
  in.Take(8);  // what vertices have, and bits: both follow again
  in.U16();    // the version of the kind
  const Strips strips = ReadStrips(in);
  const SceneMesh::Kind kind = type == Type::PolylineSetLod ? SceneMesh::Lines
                               : type == Type::PointSetLod  ? SceneMesh::Points
                                                            : SceneMesh::Triangles;
  MeshBuilder mesh(strips.values, kind);
  const auto add = [&](int32_t vertex) {
    if (vertex < 0 || static_cast<size_t>(vertex) >= strips.vertices.size()) throw Unreadable{};
    // A negative number becomes a huge one here, and the range check in MeshBuilder::Add then
    // throws. One number serves as both point and attribute in this version.
    const auto place = static_cast<uint32_t>(strips.vertices[static_cast<size_t>(vertex)]);
    mesh.Add(place, place);
  };
  for (size_t i = 0; i + 1 < strips.starts.size(); ++i) {
    const int32_t begin = strips.starts[i], end = strips.starts[i + 1];
    if (begin < 0 || end > static_cast<int64_t>(strips.vertices.size())) throw Unreadable{};
    // The kind doubles as the count of corners in a primitive. A strip of vertices 0 to 4 gives
    // triangles 0 1 2, 1 3 2 and 2 3 4, the odd one turned so that its sides run the same way
    // round as the others. The same run as a polygon gives the fan 0 1 2, 0 2 3 and 0 3 4.
    for (int32_t at = begin; at + static_cast<int32_t>(kind) <= end; ++at) {
      if (kind == SceneMesh::Triangles) {
        const bool is_turned = type == Type::TriStripSetLod && (at - begin) % 2 != 0;
        add(type == Type::TriStripSetLod ? at : begin);
        add(is_turned ? at + 2 : at + 1);
        add(is_turned ? at + 1 : at + 2);
      } else {
        for (int32_t corner = 0; corner < static_cast<int32_t>(kind); ++corner) add(at + corner);
      }
    }
  }
  return {mesh.Finish()};
}

// --- since version 9

std::vector<SceneMesh> MeshesOfPolygons(Bytes& in) {
  const Polygons polygons = ReadPolygons(in);
  const uint64_t bindings = in.U64();
  in.Take(4);  // bits of the values
  // A zero ends the reading before the values, and the shape then has no meshes.
  if (in.I32() == 0) return {};
  in.U32();  // how many have more than a point
  const VertexValues values = ReadVertexValues(in, bindings);
  std::map<int32_t, MeshBuilder> faces;
  for (const Polygons::Polygon& polygon : polygons.polygons) {
    // The map is ordered, so meshes come out by rising group. Polygons without a group have -1,
    // come first and carry 4294967295 as their face.
    MeshBuilder& face = faces.try_emplace(polygon.group, values, SceneMesh::Triangles).first->second;
    const Polygons::Corner* const corners = &polygons.corners[polygon.first_corner];
    // Cuts the polygon into a fan around its first corner: five corners give 0 1 2, 0 2 3 and 0 3
    // 4. One or two corners give nothing.
    for (uint32_t i = 2; i < polygon.size; ++i)
      for (const uint32_t corner : {0u, i - 1, i}) face.Add(corners[corner].point, corners[corner].attribute);
  }
  std::vector<SceneMesh> meshes;
  for (auto& [group, face] : faces) {
    meshes.push_back(face.Finish());
    meshes.back().faces = {{static_cast<uint32_t>(group), 0}};
  }
  return meshes;
}

// Lines and points: lists of primitives, of their vertices, and of how many vertices share each point.
std::vector<SceneMesh> MeshesOfLists(Bytes& in, SceneMesh::Kind kind) {
  const bool is_10 = in.layout().major >= 10;
  const bool has_groups = is_10 || kind == SceneMesh::Lines;
  const Expected expected = is_10 ? Expected::Last : Expected::Nothing;
  in.Take(has_groups ? 12 : 8);  // how many groups, primitives and vertices
  if (has_groups) ReadIntegers(in, expected);
  const Integers starts = ReadIntegers(in, expected), vertices = ReadIntegers(in, expected);
  in.U32();  // a sum to check by
  const uint64_t bindings = in.U64();
  in.Take(4);  // bits of the values
  if (in.I32() == 0) return {};
  if (!is_10) in.U32();  // how many points
  const Integers shared = ReadIntegers(in);
  in.U32();
  const VertexValues values = ReadVertexValues(in, bindings);
  std::vector<uint32_t> point_of;
  // Spreads the counts over the vertices: 2, 1, 3 becomes 0 0 1 2 2 2, so vertex 4 lies at point 2
  // and keeps 4 as its attribute. If the list is empty, vertices are taken as points themselves.
  for (size_t i = 0; i < shared.size(); ++i) {
    if (shared[i] < 0) throw Unreadable{};
    in.Allow(4 * static_cast<size_t>(shared[i]));
    point_of.insert(point_of.end(), static_cast<size_t>(shared[i]), static_cast<uint32_t>(i));
  }
  MeshBuilder mesh(values, kind);
  for (size_t i = 0; i + 1 < starts.size(); ++i) {
    if (starts[i] < 0 || starts[i + 1] > static_cast<int64_t>(vertices.size())) throw Unreadable{};
    for (int32_t at = starts[i]; at + static_cast<int32_t>(kind) <= starts[i + 1]; ++at)
      for (int32_t end = 0; end < static_cast<int32_t>(kind); ++end) {
        const auto vertex = static_cast<uint32_t>(vertices[static_cast<size_t>(at + end)]);
        // A negative vertex is huge as an unsigned number and fails here, or in Add if point_of is
        // empty.
        if (!point_of.empty() && vertex >= point_of.size()) throw Unreadable{};
        mesh.Add(point_of.empty() ? vertex : point_of[vertex], vertex);
      }
  }
  return {mesh.Finish()};
}

// Passes over the headers that the kinds have in common and leaves the rest to the reader for the
// type. Strips and polygons share one reader, as both are stored as topology.
std::vector<SceneMesh> MeshesSince9(Bytes& in, Type type) {
  in.Version(), in.Version();
  in.U64();                                              // what vertices have; it follows again
  if (in.layout().major >= 10) in.Take(4 + 16 + 1 + 4);  // an element within the element
  in.Version();
  in.U32();
  in.Version();
  if (type == Type::PolylineSetLod) return MeshesOfLists(in, SceneMesh::Lines);
  if (type == Type::PointSetLod) return MeshesOfLists(in, SceneMesh::Points);
  return MeshesOfPolygons(in);
}

}  // namespace

std::vector<SceneMesh> ReadShape(File& file, std::string_view segment) {
  const std::string content = file.ContentOf(segment);
  Bytes in = file.BytesOf(content);
  Element element = NextElement(in);
  switch (element.type) {
    case Type::TriStripSetLod:
    case Type::PolylineSetLod:
    case Type::PointSetLod:
    case Type::PolygonSetLod:
      return file.layout().major == 8 ? MeshesOf8(element.content, element.type)
                                      : MeshesSince9(element.content, element.type);
    // A shape without content is a valid answer, whereas a type that isn't listed throws.
    case Type::NullShapeLod:
      return {};
    default:
      throw Unreadable{};
  }
}

}  // namespace kvn::kernel::jt
