/*
 * Turns each drawable element of a mesh into a SceneMesh of lines or triangles. For each element
 * SetInputs finds the lists of points, normals, texture points and colours and the number of
 * indexes per corner. AddElements then splits the element into corners, triangulating polygons,
 * and hands them to AddVertex, which copies the values out. Vertices are not shared between
 * corners. The inputs, the stride and the current result are members that are set anew for each
 * element, while the sources once read are kept for the next ones.
 */
#include "kernel/formats/collada/geometry.h"

#include <algorithm>
#include <list>

#include "base/report.h"
#include "kernel/formats/shared/polygon.h"

namespace kvn::kernel {
namespace {

class GeometryReader {
 public:
  GeometryReader(const ColladaDocument& document, pugi::xml_node mesh) : document_(document), mesh_(mesh) {}

  std::vector<SceneMesh> Read(const ColladaMaterials& materials) {
    std::vector<SceneMesh> meshes;
    for (const pugi::xml_node element : mesh_.children()) {
      const std::string_view kind = element.name();
      const bool has_lines = kind == "lines" || kind == "linestrips";
      const bool has_faces =
          kind == "triangles" || kind == "polylist" || kind == "polygons" || kind == "trifans" || kind == "tristrips";
      if (!has_lines && !has_faces) continue;
      // Points into the list only until the next element is added, and is set again then.
      result_ = &meshes.emplace_back();
      result_->kind = has_lines ? SceneMesh::Lines : SceneMesh::Triangles;
      result_->material = materials(element.attribute("material").value());
      SetInputs(element);
      if (points_.values) AddElements(kind, element);
    }
    return meshes;
  }

 private:
  struct Input {
    const ColladaValues* values = nullptr;
    size_t offset = 0;  // among the indexes of a corner

    const double* At(const uint32_t* corner) const { return values ? values->At(corner[offset]) : nullptr; }
  };

  // Points have a list of their own, whose index other values may share.
  void SetInputs(pugi::xml_node element) {
    points_ = normals_ = texture_points_ = colors_ = {};
    stride_ = 1;
    for (const pugi::xml_node input : element.children("input")) {
      // The limit keeps the stride at 101 or less, whatever the file says.
      const size_t offset = std::min<size_t>(IndexOr(input.attribute("offset"), 0), 100);
      // Inputs that aren't used count as well: offsets 0, 1 and 2 make three indexes per corner
      // even if the last has an unknown meaning.
      stride_ = std::max(stride_, offset + 1);
      const pugi::xml_node target = document_.Target(input, "source");
      // VERTEX leads to an element with inputs of its own, and all of these take the offset of the
      // outer one.
      if (std::string_view(input.attribute("semantic").value()) != "VERTEX") SetInput(input, target, offset);
      else
        for (const pugi::xml_node inner : target.children("input"))
          SetInput(inner, document_.Target(inner, "source"), offset);
    }
  }

  void SetInput(pugi::xml_node input, pugi::xml_node source, size_t offset) {
    const std::string_view meaning = input.attribute("semantic").value();
    Input* const to = meaning == "POSITION"   ? &points_
                      : meaning == "NORMAL"   ? &normals_
                      : meaning == "TEXCOORD" ? &texture_points_
                      : meaning == "COLOR"    ? &colors_
                                              : nullptr;
    if (!to || to->values) return;  // the first set counts
    // A source that several elements use is read once. The list doesn't move its entries as it
    // grows, so the inputs' pointers into it stay valid.
    auto known = std::find_if(read_.begin(), read_.end(), [&](const auto& entry) { return entry.first == source; });
    if (known == read_.end()) known = read_.emplace(read_.end(), source, ColladaValues(source));
    // Shorter groups are refused, since AddVertex reads two values of a texture point and three of
    // the others without asking again.
    if (known->second.dimension() >= (to == &texture_points_ ? 2 : 3)) *to = {&known->second, offset};
  }

  void AddElements(std::string_view kind, pugi::xml_node element) {
    if (kind == "polylist") return AddPolylist(element);
    for (const pugi::xml_node list : element.children("p")) {
      const std::vector<uint32_t> corners = NumbersIn<uint32_t>(list.text().get());
      // An incomplete corner at the end is dropped by the division.
      const size_t count = corners.size() / stride_;
      const auto add = [&](std::initializer_list<size_t> numbers) {
        for (const size_t number : numbers) AddVertex(&corners[number * stride_]);
      };
      if (kind == "polygons") AddPolygon(corners.data(), count);
      for (size_t i = 0; i + 3 <= count && kind == "triangles"; i += 3) add({i, i + 1, i + 2});
      for (size_t i = 0; i + 2 <= count && kind == "lines"; i += 2) add({i, i + 1});
      for (size_t i = 0; i + 2 <= count && kind == "linestrips"; ++i) add({i, i + 1});
      for (size_t i = 1; i + 2 <= count && kind == "trifans"; ++i) add({0, i, i + 1});
      // Every second triangle of a strip is turned to keep its side: the first takes corners 0, 1,
      // 2 and the next 1, 3, 2.
      for (size_t i = 0; i + 3 <= count && kind == "tristrips"; ++i) add({i, i + 1 + i % 2, i + 2 - i % 2});
    }
    for (const pugi::xml_node polygon : element.children("ph")) AddPolygonWithHoles(polygon);
  }

  void AddPolylist(pugi::xml_node element) {
    const std::vector<uint32_t> corners = NumbersIn<uint32_t>(element.child("p").text().get());
    size_t at = 0;
    for (const uint32_t size : NumbersIn<uint32_t>(element.child("vcount").text().get())) {
      // Subtracting can't wrap, as no more corners are ever passed than there are. Once a polygon
      // asks for too many, where the later ones begin is unknown, so they are left out too.
      if (size > corners.size() / stride_ - at) return;
      AddPolygon(corners.data() + at * stride_, size);
      at += size;
    }
  }

  Vec3 PointAt(const uint32_t* corner) const {
    const double* const point = points_.At(corner);
    // A missing point stands at the origin while a polygon is triangulated; AddVertex marks its
    // corner as unusable later.
    return point ? Vec3{point[0], point[1], point[2]} : Vec3();
  }

  void AddPolygon(const uint32_t* corners, size_t count) {
    polygon_.clear(), triangles_.clear();
    for (size_t i = 0; i < count; ++i) polygon_.push_back(PointAt(corners + i * stride_));
    Triangulate(polygon_, triangles_);
    for (const uint32_t corner : triangles_) AddVertex(corners + corner * stride_);
  }

  // Corners of all outlines lie in one row, in the order of the outlines, and the triangles number
  // them through. With a border of four corners and a hole of three, number 5 is the second corner
  // of the hole.
  void AddPolygonWithHoles(pugi::xml_node element) {
    std::vector<std::vector<Vec3>> outlines;
    std::vector<uint32_t> corners;
    for (const pugi::xml_node list : element.children()) {
      const std::vector<uint32_t> own = NumbersIn<uint32_t>(list.text().get());
      outlines.emplace_back();
      for (size_t i = 0; i + stride_ <= own.size(); i += stride_) {
        outlines.back().push_back(PointAt(&own[i]));
        corners.insert(corners.end(), &own[i], &own[i] + stride_);
      }
    }
    triangles_.clear();
    if (outlines.empty()) return;
    if (!Triangulate(outlines, triangles_)) {
      Report(Severity::Warning, "Holes that cross the border of their polygon are left out");
      // The border comes first in the row of corners, so its numbers are right without the holes
      // too.
      Triangulate(outlines[0], triangles_);
    }
    for (const uint32_t corner : triangles_) AddVertex(&corners[corner * stride_]);
  }

  template <class Number>
  static void Append(std::vector<Number>& to, const double* values, size_t dimension) {
    // Missing values become zeros, which keeps normals and texture points in step with the points.
    for (size_t i = 0; i < dimension; ++i) to.push_back(values ? static_cast<Number>(values[i]) : 0);
  }

  // Every corner becomes a vertex; one whose point is missing makes its triangle unusable.
  void AddVertex(const uint32_t* corner) {
    const double* const point = points_.At(corner);
    // Taken before the point is added, so the count is the number of the new vertex.
    result_->indexes.push_back(point ? static_cast<uint32_t>(result_->VertexCount()) : kNoIndex);
    if (!point) return;
    Append(result_->points, point, 3);
    if (normals_.values) Append(result_->normals, normals_.At(corner), 3);
    if (texture_points_.values) Append(result_->texture_points, texture_points_.At(corner), 2);
    if (!colors_.values) return;
    const double* const color = colors_.At(corner);
    const size_t dimension = colors_.values->dimension();
    // Missing parts count as 1: a colour of three parts gets 255 for the fourth, and a corner
    // without a colour becomes white. A part of 0.5 gives 128.
    for (size_t i = 0; i < 4; ++i) {
      const double part = color && i < dimension ? color[i] : 1;
      result_->colors.push_back(static_cast<uint8_t>(std::lround(std::clamp(part, 0., 1.) * 255)));
    }
  }

  const ColladaDocument& document_;
  const pugi::xml_node mesh_;
  std::list<std::pair<pugi::xml_node, ColladaValues>> read_;  // inputs point into it
  SceneMesh* result_ = nullptr;
  Input points_, normals_, texture_points_, colors_;
  size_t stride_ = 1;  // indexes of each corner
  std::vector<Vec3> polygon_;
  std::vector<uint32_t> triangles_;
};

}  // namespace

std::vector<SceneMesh> MeshesOf(const ColladaDocument& document, pugi::xml_node geometry,
                                const ColladaMaterials& materials) {
  // With neither kind of mesh the node is null and has no children, so the result is empty.
  pugi::xml_node mesh = geometry.child("mesh");
  if (!mesh) mesh = geometry.child("convex_mesh");
  return GeometryReader(document, mesh).Read(materials);
}

}  // namespace kvn::kernel
