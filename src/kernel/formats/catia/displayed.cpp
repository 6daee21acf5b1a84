#include "kernel/formats/catia/displayed.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "kernel/formats/catia/scene.h"
#include "kernel/formats/scene/merged.h"
#include "kernel/graphics/tables.h"
#include "kernel/tessellation/open_edges.h"
#include "kernel/tessellation/triangles.h"

namespace kvn::kernel::catia {
namespace {

class MeshReader {
 public:
  MeshReader(std::string_view bytes, LoadBudget& budget) : in_(bytes), budget_(budget) {}

  DisplayedBody Read(uint32_t owner) {
    const uint32_t point_count = SmallNumber(in_);
    normal_count_ = SmallNumber(in_);
    in_.Pass(3);
    const bool are_points_packed = in_.Get<uint8_t>() == 0;
    budget_.corners.Take(size_t{point_count} + normal_count_);
    if (are_points_packed) ReadPackedPoints(point_count);
    else points_ = PointsOf(in_.List<float>(size_t{3} * point_count));
    if (normal_count_ > 0) ReadNormals();
    in_.Pass(8);  // how exact the mesh is
    const size_t face_count = CheckedCount(SmallNumber(in_), in_.left() / kSmallestFace);
    mesh_->has_faces = true;
    mesh_->faces.resize(face_count);
    for (TessellationFace& face : mesh_->faces) ReadFace(face);
    if (mesh_->triangulated_indexes.empty()) throw Unreadable{"no triangles"};
    auto item = Make<PolyBrepModel>();
    ReadStyles(*item);
    item->closed = open_edges_.AreNone();
    item->SetTessellation(mesh_.get());
    return {owner, std::move(item), std::move(points_), in_.rest()};
  }

 private:
  using Float3 = std::array<float, 3>;
  static constexpr size_t kSmallestFace = 12;

  // Points follow each other in their order along x, y and z: each tells only what differs from the one before.
  void ReadPackedPoints(uint32_t count) {
    enum Kept : uint8_t { None, All, XY, X };
    const std::string_view kept = in_.Take((size_t{count} + 3) / 4);
    Bytes values(in_.Take(CheckedCount(SmallNumber(in_), in_.left() / 4) * 4));
    Merged merged(mesh_->coordinates, 3, values.left() / 4);
    Float3 point{};
    points_.reserve(count);
    for (uint32_t i = 0; i < count; ++i) {
      const auto how = static_cast<Kept>(kept[i / 4] >> i % 4 * 2 & 3);
      for (int axis = how == None ? 0 : how == X ? 1 : how == XY ? 2 : 3; axis < 3; ++axis)
        point[axis] = values.Get<float>();
      points_.push_back(merged.Add(point.data()));
    }
  }

  std::vector<uint32_t> PointsOf(const std::vector<float>& coordinates) {
    return Merged(mesh_->coordinates, 3, coordinates.size() / 3).AddAll(coordinates, coordinates.size() / 3);
  }

  // A normal tells its two smaller components, or is an axis; a code has the third one's place and sign.
  void ReadNormals() {
    constexpr float kOne = 32767;
    constexpr int kAxes = 6;
    Bytes values(in_.Take(CheckedCount(SmallNumber(in_), in_.left() / 2) * 2));
    const std::string_view codes = in_.Take((size_t{normal_count_} + 1) / 2);
    mesh_->normals.reserve(size_t{3} * normal_count_);
    for (uint32_t i = 0; i < normal_count_; ++i) {
      const int code = codes[i / 2] >> i % 2 * 4 & 15, axis = code % kAxes / 2;
      Float3 normal{};
      float rest = 1;
      for (int other = 0; other < 3 && code < kAxes; ++other) {
        if (other == axis) continue;
        normal[other] = values.Get<int16_t>() / kOne;
        rest -= normal[other] * normal[other];
      }
      normal[axis] = std::sqrt(std::max(rest, 0.f)) * (code % 2 ? -1.f : 1.f);
      mesh_->normals.insert(mesh_->normals.end(), normal.begin(), normal.end());
    }
  }

  // Triangles, strips and fans. A plane face has one normal.
  void ReadFace(TessellationFace& face) {
    enum Part : uint8_t { Triangles = 1, Strips = 2, Fans = 4, Plane = 8, Mesh = 0x40 };
    in_.Pass(1);
    const auto parts = in_.Get<uint8_t>();
    if ((parts & 0xF0) != Mesh) throw Unreadable{"an unknown kind of face"};
    const size_t triangles = parts & Triangles ? SmallNumber(in_) : 0, strips = parts & Strips ? SmallNumber(in_) : 0,
                 fans = parts & Fans ? SmallNumber(in_) : 0;
    const uint32_t corner_count = SmallNumber(in_);
    const bool is_plane = parts & Plane;
    const auto normal = static_cast<uint32_t>(mesh_->normals.size());
    for (int i = 0; i < 3 && is_plane; ++i) {
      mesh_->normals.push_back(in_.Get<float>());
      if (!std::isfinite(mesh_->normals.back())) throw Unreadable{"a normal that is no number"};
    }
    const std::vector<uint32_t> sizes = ReadSizes(strips + fans, corner_count - 3 * triangles);
    kind_ = FindTriangleKind(is_plane ? 0x0020 : 0x0002);
    normal_ = is_plane ? normal : kNoIndex;
    face.triangle_kinds = kind_->bit;
    face.triangulated_start = static_cast<uint32_t>(mesh_->triangulated_indexes.size());
    uint32_t count = 0;
    for (size_t i = 0; i < triangles; ++i) {
      const uint32_t a = Corner(), b = Corner(), c = Corner();
      count += Add(a, b, c);
    }
    for (size_t i = 0; i < sizes.size(); ++i) {
      if (sizes[i] == 0) continue;
      uint32_t first = Corner(), second = sizes[i] > 1 ? Corner() : 0;
      for (uint32_t k = 2; k < sizes[i]; ++k) {
        const uint32_t third = Corner();
        const bool is_strip = i < strips, is_turned = is_strip && k % 2;
        count += is_turned ? Add(second, first, third) : Add(first, second, third);
        if (is_strip) first = second;
        second = third;
      }
    }
    face.triangulated_sizes = {count};
  }

  // Of strips and fans. In files of release 16 they are stored as corners are.
  std::vector<uint32_t> ReadSizes(size_t count, uint64_t corner_count) {
    std::vector<uint32_t> sizes(CheckedCount(static_cast<double>(count), in_.left()));
    const auto fit = [&] { return std::accumulate(sizes.begin(), sizes.end(), uint64_t{}) == corner_count; };
    const Bytes start = in_;
    for (uint32_t& size : sizes) size = SmallNumber(in_);
    if (fit()) return sizes;
    in_ = start;
    for (uint32_t& size : sizes) size = WideNumber(in_, points_.size());
    if (!fit()) throw Unreadable{"strips that don't fit their face"};
    return sizes;
  }

  uint32_t Corner() { return PointNumber(in_, points_.size()); }

  uint32_t Add(uint32_t a, uint32_t b, uint32_t c) {
    const uint32_t points[] = {points_[a], points_[b], points_[c]}, corners[] = {a, b, c};
    for (int i = 0; i < 3; ++i)
      if (points[i] == kNoIndex || points[i] == points[(i + 1) % 3]) return 0;
    budget_.corners.Take(3);
    kernel::Corner placed[3];
    for (int i = 0; i < 3; ++i) {
      const uint32_t own = corners[i] < normal_count_ ? 3 * corners[i] : kNoIndex;
      placed[i] = {points[i], normal_ == kNoIndex ? own : normal_, kNoIndex, 0};
    }
    AppendTriangle(mesh_->triangulated_indexes, *kind_, placed);
    open_edges_.AddTriangle(points[0], points[1], points[2]);
    return 1;
  }

  // What all faces have in common is the look of the body.
  void ReadStyles(PolyBrepModel& item) {
    std::vector<uint16_t> styles(mesh_->faces.size());
    for (uint16_t& style : styles) style = ReadStyle();
    if (std::ranges::count(styles, styles[0]) == std::ssize(styles)) {
      if (styles[0] != Graphics::kNone) item.EditGraphics().style = styles[0];
      return;
    }
    for (size_t i = 0; i < styles.size(); ++i)
      if (styles[i] != Graphics::kNone) mesh_->faces[i].styles = {styles[i]};
  }

  uint16_t ReadStyle() {
    constexpr uint32_t kHasColor = 0x02000000;
    const bool has_color = in_.Get<uint32_t>() & kHasColor;
    const std::string_view parts = in_.Take(4);  // from alpha to red
    if (!has_color) return Graphics::kNone;
    const auto at = [&](int i) { return static_cast<float>(static_cast<uint8_t>(parts[i])) / 255; };
    return StyleOf({at(3), at(2), at(1)}, at(0));
  }

  Bytes in_;
  LoadBudget& budget_;
  Ref<Tessellation3D> mesh_ = Make<Tessellation3D>();
  uint32_t normal_count_ = 0;
  std::vector<uint32_t> points_;  // as the mesh has them, where each stands once
  OpenEdges open_edges_;
  const TriangleKind* kind_ = nullptr;  // of the face
  uint32_t normal_ = kNoIndex;          // of all of it
};

}  // namespace

std::vector<DisplayedBody> ReadDisplayedBodies(std::string_view scene, LoadBudget& budget, Losses& losses) {
  std::vector<DisplayedBody> bodies;
  for (const DrawnNode& node : NodesOf(scene))
    if (node.kind == DrawnNode::Body)
      losses.Try([&] { bodies.push_back(MeshReader(node.content, budget).Read(node.owner)); });
  return bodies;
}

}  // namespace kvn::kernel::catia
