/*
 * Reads an older body in one pass over its node: points, normals, faces, then edges, each from
 * where the one before ended. The triangles go through the base class, which builds the mesh. On
 * the way geometry_ and edges_ are written in the layout of newer files, with the geometry of
 * faces before that of edges, and both leave with the body. A step that passes too many or too few
 * bytes would shift all that follows.
 */
#include "kernel/formats/catia/displayed_older.h"

#include <algorithm>
#include <cmath>

#include "kernel/formats/catia/displayed_mesh.h"

namespace kvn::kernel::catia {
namespace {

// Copies the number as it lies in memory, so the bytes are little-endian only on a machine that
// is.
void Append(std::string& text, uint32_t number) { text.append(reinterpret_cast<const char*>(&number), sizeof number); }

// Faces and edges have their exact geometry with them. It is put together as newer files have it, in a stream beside
// the scene.
class OlderMeshReader : MeshReader {
 public:
  OlderMeshReader(std::string_view bytes, LoadBudget& budget) : MeshReader(bytes, budget) {}

  DisplayedBody Read(const DisplayedNode& node) {
    const uint32_t point_count = SmallNumber(in_) / 3;
    const size_t face_count = CheckedCount(SmallNumber(in_), in_.left() / kSmallestFace);
    in_.Pass(14);  // how exact the mesh is
    budget_.corners.Take(point_count);
    // Four points share a byte, and a last one that is partly filled counts too: 5 points take 2
    // bytes.
    const std::string_view kept = in_.Take((size_t{point_count} + 3) / 4);
    AddPackedPoints(point_count, kept, Bytes(in_.Take(in_.Count(4) * 4)));
    const size_t texture_size = in_.Get<uint8_t>();
    in_.Pass(4 * texture_size * point_count);
    normal_count_ = SmallNumber(in_) / 3;
    ReadNormals();
    std::vector<uint16_t> styles;
    for (size_t i = 0; i < face_count; ++i) styles.push_back(ReadFace());
    auto item = MakeItem(styles);
    ReadEdges();
    return {node.owner, node.body, std::move(item), std::move(points_), std::move(edges_), std::move(geometry_)};
  }

 private:
  static constexpr size_t kSmallestFace = 60;
  static constexpr float kOne = 32767;

  void ReadNormals() {
    budget_.corners.Take(normal_count_);
    Bytes values(in_.Take(size_t{4} * normal_count_));
    const std::string_view signs = in_.Take((size_t{normal_count_} + 7) / 8);
    for (uint32_t i = 0; i < normal_count_; ++i) {
      const float x = values.Get<int16_t>() / kOne, y = values.Get<int16_t>() / kOne;
      // Only x and y are stored, and z follows from a length of one: 0.6 and 0 give 0.8. Rounding
      // may push the rest below zero, where the root would be no number and AddNormal would throw.
      const float z = std::sqrt(std::max(1 - x * x - y * y, 0.f));
      AddNormal({x, y, signs[i / 8] >> i % 8 & 1 ? -z : z});
    }
  }

  uint16_t ReadFace() {
    constexpr uint8_t kHasNormal = 4, kPlane = 3;
    constexpr size_t kBoundsAndSense = 41;
    in_.Pass(1);
    ReadGeometry();
    geometry_ += in_.Take(kBoundsAndSense);
    const bool is_plane = in_.Get<uint8_t>() == kPlane;
    const size_t triangles = SmallNumber(in_), strips = SmallNumber(in_), fans = SmallNumber(in_);
    in_.Pass(1);
    if (in_.Get<uint8_t>() & kHasNormal) in_.Pass(6);  // which is less exact than the triangles
    // A placeholder: BeginFace needs the place of the normal, but the triangles that give its
    // direction are still to be read. Nothing else adds normals until it is replaced, so it stays
    // the last.
    if (is_plane) AddNormal({});
    BeginFace(is_plane);
    ReadTriangles(triangles);
    ReadStrips(ReadSizes(strips));
    ReadFans(ReadSizes(fans));
    if (is_plane) std::ranges::copy(Normal(), mesh_->normals.end() - 3);
    in_.Pass(1);
    return ReadStyle();
  }

  // Of the last face, from all its triangles.
  std::array<float, 3> Normal() const {
    Vec3 sum{};
    ForEachTriangle(*mesh_, mesh_->faces.back(), [&](const Triangle& triangle) {
      const auto& [a, b, c] = triangle.corners;
      const Vec3 start = mesh_->Point(a.point);
      // The length of each cross product is twice the area of its triangle, so large triangles
      // weigh more and slivers hardly turn the sum.
      sum += Cross(mesh_->Point(b.point) - start, mesh_->Point(c.point) - start);
    });
    const Vec3 normal = Normalized(sum);
    return {static_cast<float>(normal.x), static_cast<float>(normal.y), static_cast<float>(normal.z)};
  }

  std::vector<uint32_t> ReadSizes(size_t count) {
    std::vector<uint32_t> sizes(CheckedCount(static_cast<double>(count), in_.left()));
    for (uint32_t& size : sizes) size = WideNumber(in_, points_.size());
    return sizes;
  }

  // The number by which the modeller knows it, and a simple surface or curve.
  void ReadGeometry() {
    constexpr uint16_t kNone = 0xFFFF;
    geometry_ += in_.Take(4);
    const auto size = in_.Get<uint16_t>();
    const std::string_view simple = in_.Take(size == kNone ? 0 : size);
    // Low byte first: 300 becomes 2C 01. Where the file has no simple geometry, a size of 0 is
    // written.
    geometry_ += static_cast<char>(simple.size());
    geometry_ += static_cast<char>(simple.size() >> 8);
    geometry_ += simple;
  }

  // Those of one face, sharp ones, and smooth ones.
  void ReadEdges() {
    constexpr int kLists = 3;
    constexpr char kEdge = 0x52;
    in_.Pass(12);
    for (int list = 0; list < kLists; ++list) {
      const uint32_t count = SmallNumber(in_);
      edges_ += "\1\1\xFF";
      Append(edges_, count);
      for (uint32_t i = 0; i < count; ++i) {
        if (in_.Get<char>() != kEdge) throw Unreadable{"edges of an unknown kind"};
        geometry_ += kEdge;
        ReadGeometry();
        const uint32_t points = SmallNumber(in_);
        edges_ += "\3\xFF";
        Append(edges_, points);
        edges_ += in_.Take(1 + size_t{12} * points);
      }
      edges_.append(8, '\0');  // their look
    }
    // Added as a char, because a literal with only a zero byte would count as empty and add
    // nothing.
    edges_ += '\0';
  }

  std::string edges_, geometry_ = std::string(10, '\0');
};

}  // namespace

DisplayedBody ReadOlderBody(const DisplayedNode& node, LoadBudget& budget) {
  return OlderMeshReader(node.content, budget).Read(node);
}

}  // namespace kvn::kernel::catia
