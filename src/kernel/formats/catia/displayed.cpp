/*
 * Builds the meshes of displayed bodies from the nodes of a scene. ReadDisplayedBodies chooses a
 * way of reading by the kind of node and makes a new reader for each newer one. A reader goes
 * through its bytes once, each step starting where the last one stopped, so even skipped parts
 * have to be passed in their order. In a body, points and normals come first, then faces that
 * refer to them, then styles; what is left is handed on as the edges.
 */
#include "kernel/formats/catia/displayed.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "kernel/formats/catia/displayed_mesh.h"
#include "kernel/formats/catia/displayed_older.h"

namespace kvn::kernel::catia {
namespace {

class NewerMeshReader : MeshReader {
 public:
  NewerMeshReader(std::string_view bytes, LoadBudget& budget) : MeshReader(bytes, budget) {}

  DisplayedBody Read(const DisplayedNode& node) {
    ReadPoints();
    in_.Pass(4);  // how exact the mesh is
    PassCoarserMeshes();
    in_.Pass(3);
    // The bytes left limit the count: with 120 of them there can't be more than 10 faces.
    const size_t face_count = CheckedCount(SmallNumber(in_), in_.left() / kSmallestFace);
    for (size_t i = 0; i < face_count; ++i) ReadFace();
    // Styles stand together behind the last face, one for each face in the same order.
    std::vector<uint16_t> styles(face_count);
    for (uint16_t& style : styles) style = ReadStyle();
    auto item = MakeItem(styles);
    return {node.owner, node.body, std::move(item), std::move(points_), std::string(in_.rest()), ""};
  }

  // One that was imported. Its triangles stand before the points.
  DisplayedBody ReadMesh(const DisplayedNode& node) {
    constexpr size_t kSpheres = 46;
    constexpr uint8_t kTriangles = 0x41;
    in_.Pass(kSpheres);
    if (in_.Get<uint8_t>() != kTriangles) throw Unreadable{"an unknown kind of mesh"};
    const uint32_t triangle_count = SmallNumber(in_);
    std::vector<uint32_t> corners(CheckedCount(SmallNumber(in_), in_.left()));
    if (corners.size() != size_t{3} * triangle_count) throw Unreadable{"triangles without corners"};
    for (uint32_t& corner : corners) corner = SmallNumber(in_);
    in_.Pass(1);
    ReadPoints();
    // Can only be checked now, since the corners were read before the number of points was known.
    if (std::ranges::any_of(corners, [&](uint32_t corner) { return corner >= points_.size(); }))
      throw Unreadable{"a point that isn't there"};
    // The whole mesh becomes a single face, with one style.
    BeginFace(false);
    for (size_t i = 0; i < corners.size(); i += 3) Add(corners[i], corners[i + 1], corners[i + 2]);
    in_.Pass(1);
    return {node.owner, node.body, MakeItem({ReadStyle()}), {}, "", ""};
  }

 private:
  static constexpr size_t kSmallestFace = 12, kDirections = 6;  // those of the texture

  struct FaceHead {
    size_t triangles, strips;
    uint32_t corners;
    std::vector<float> normal;    // of a plane
    std::vector<uint32_t> sizes;  // of strips, then of fans
  };

  void ReadPoints() {
    const uint32_t point_count = SmallNumber(in_);
    normal_count_ = SmallNumber(in_);
    const bool has_texture = in_.Get<uint8_t>() != 0;
    in_.Pass(2);
    // Reads the number of values for each point and passes them all: 2 values for 100 points are
    // 800 bytes.
    if (has_texture) in_.Pass(sizeof(float) * in_.Get<uint8_t>() * point_count);
    const bool are_points_packed = in_.Get<uint8_t>() == 0;
    // Taken from the budget before any point is stored, so that a huge count is met early.
    budget_.corners.Take(size_t{point_count} + normal_count_);
    if (are_points_packed) ReadPackedPoints(point_count);
    else AddPoints(in_.List<float>(size_t{3} * point_count));
    if (normal_count_ > 0) ReadNormals();
    // These follow the normals, so they can't be passed together with the other values of the
    // texture.
    if (has_texture) in_.Pass(sizeof(float) * kDirections * point_count);
  }

  void ReadPackedPoints(uint32_t count) {
    // One byte serves four points, rounded up: 5 points take 2 bytes. Behind them stands a count
    // of units of four bytes, then the units.
    const std::string_view kept = in_.Take((size_t{count} + 3) / 4);
    AddPackedPoints(count, kept, Bytes(in_.Take(CheckedCount(SmallNumber(in_), in_.left() / 4) * 4)));
  }

  // A normal tells its two smaller components, or is an axis; a code has the third one's place and sign.
  void ReadNormals() {
    constexpr float kOne = 32767;
    constexpr int kAxes = 6;
    Bytes values(in_.Take(CheckedCount(SmallNumber(in_), in_.left() / 2) * 2));
    const std::string_view codes = in_.Take((size_t{normal_count_} + 1) / 2);
    mesh_->normals.reserve(size_t{3} * normal_count_);
    for (uint32_t i = 0; i < normal_count_; ++i) {
      // Each byte has two codes, the lower half first. Code 3 means axis 1 (y), negative as it is
      // odd. With stored values 0 and 19660 for x and z, z is about 0.6 and y is -sqrt(1 - 0.36) =
      // -0.8. Codes from 6 on store no values: 9 is simply (0, -1, 0).
      const int code = codes[i / 2] >> i % 2 * 4 & 15, axis = code % kAxes / 2;
      std::array<float, 3> normal{};
      float rest = 1;
      for (int other = 0; other < 3 && code < kAxes; ++other) {
        if (other == axis) continue;
        normal[other] = values.Get<int16_t>() / kOne;
        rest -= normal[other] * normal[other];
      }
      // Rounding can bring the rest slightly below 0, where the root would be NaN.
      normal[axis] = std::sqrt(std::max(rest, 0.f)) * (code % 2 ? -1.f : 1.f);
      AddNormal(normal);
    }
  }

  // What is displayed from afar: each is a face of its own, with the distance and a look.
  void PassCoarserMeshes() {
    for (uint32_t left = SmallNumber(in_); left > 0; --left) {
      // The corners have to be read one by one just to get past them.
      for (uint32_t corners = ReadFaceHead().corners; corners > 0; --corners) PointNumber(in_, points_.size());
      in_.Pass(12);
    }
  }

  // Triangles, strips and fans. A plane face has one normal.
  FaceHead ReadFaceHead() {
    enum Part : uint8_t { Triangles = 1, Strips = 2, Fans = 4, Plane = 8, Mesh = 0x40 };
    in_.Pass(1);
    const auto parts = in_.Get<uint8_t>();
    if ((parts & 0xF0) != Mesh) throw Unreadable{"an unknown kind of face"};
    FaceHead head{};
    head.triangles = parts & Triangles ? SmallNumber(in_) : 0;
    head.strips = parts & Strips ? SmallNumber(in_) : 0;
    const size_t fans = parts & Fans ? SmallNumber(in_) : 0;
    head.corners = SmallNumber(in_);
    if (parts & Plane) head.normal = in_.List<float>(3);
    // Strips and fans share the corners that triangles leave: 20 corners with 4 triangles leave 8.
    // If the triangles need more than there are, the difference wraps to a huge number that no
    // sizes add up to, and ReadSizes throws.
    head.sizes = ReadSizes(head.strips + fans, head.corners - 3 * head.triangles);
    return head;
  }

  void ReadFace() {
    const FaceHead head = ReadFaceHead();
    const bool is_plane = !head.normal.empty();
    if (is_plane) AddNormal({head.normal[0], head.normal[1], head.normal[2]});
    BeginFace(is_plane);
    ReadTriangles(head.triangles);
    // The sizes of strips come first in the list, those of fans after them, and the corners follow
    // in that order too.
    ReadStrips(std::span(head.sizes).first(head.strips));
    ReadFans(std::span(head.sizes).subspan(head.strips));
  }

  // Of strips and fans. In files of release 16 they are stored as corners are.
  std::vector<uint32_t> ReadSizes(size_t count, uint64_t corner_count) {
    std::vector<uint32_t> sizes(CheckedCount(static_cast<double>(count), in_.left()));
    const auto fit = [&] { return std::accumulate(sizes.begin(), sizes.end(), uint64_t{}) == corner_count; };
    // A copy of the position, to come back to. Sizes are first read as small numbers, and if their
    // sum isn't the number of corners, read again from here as wide ones. Without strips and fans
    // both sums are 0, and nothing is read.
    const Bytes start = in_;
    for (uint32_t& size : sizes) size = SmallNumber(in_);
    if (fit()) return sizes;
    in_ = start;
    for (uint32_t& size : sizes) size = WideNumber(in_, points_.size());
    if (!fit()) throw Unreadable{"strips that don't fit their face"};
    return sizes;
  }
};

}  // namespace

std::vector<DisplayedBody> ReadDisplayedBodies(const std::vector<DisplayedNode>& scene, LoadBudget& budget,
                                               Losses& losses) {
  std::vector<DisplayedBody> bodies;
  // Bodies keep the order of the scene, and nodes of other kinds are passed over. A body is added
  // only once it has been read completely, so a failure leaves no half of one behind.
  for (const DisplayedNode& node : scene) {
    if (node.kind == DisplayedNode::Body)
      losses.Try([&] { bodies.push_back(NewerMeshReader(node.content, budget).Read(node)); });
    else if (node.kind == DisplayedNode::Mesh)
      losses.Try([&] { bodies.push_back(NewerMeshReader(node.content, budget).ReadMesh(node)); });
    else if (node.kind == DisplayedNode::OlderBody) losses.Try([&] { bodies.push_back(ReadOlderBody(node, budget)); });
  }
  return bodies;
}

}  // namespace kvn::kernel::catia
