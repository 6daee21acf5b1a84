/*
 * Reads the datasets into tables first and makes shapes only afterwards, since elements, nodes and
 * groups refer to each other by label and may come in any order. Solids are reduced to the faces
 * that no other solid shares, and shells lying on such faces lend them their colour and group. The
 * shapes end up as meshes, one for each group, kind and colour, gathered in a single body. Damaged
 * datasets and missing nodes are counted and reported, while a file that yields no shape at all
 * ends in ReadFailure.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/formats/ideas/dataset.h"
#include "kernel/formats/ideas/elements.h"
#include "kernel/formats/ideas/ideas.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/shared/polygon.h"

namespace kvn::kernel {
namespace {

struct Element {
  uint32_t label, kind, color;
  // Its stretch of element_nodes_.
  size_t first_node, node_count;
};

// The bodies of a group: those of each colour apart.
struct Group {
  std::string name;
  std::map<std::pair<SceneMesh::Kind, uint32_t>, SceneMesh> meshes;
};

class Reader {
 public:
  // Can be called once for each Reader, as the scene is moved out at the end.
  Scene Read(std::string_view text, const std::string& title) {
    ProgressScope progress("Reading universal file", 100);
    const size_t size = text.size();
    while (std::optional<IdeasDataset> dataset = IdeasDataset::Next(text)) {
      // Outside of the try below, so that this failure ends the reading instead of counting as a
      // damaged dataset. The size isn't 0 here, since a dataset came out of the text.
      if (progress.SetPosition(static_cast<int32_t>(90 * (size - text.size()) / size))) throw ReadFailure{};
      try {
        ReadDataset(*dataset);
      } catch (const ReadFailure&) {
        // What was read before the damage stays in the tables.
        ++damaged_;
      }
    }
    // Must come after all datasets and before any shape: GroupOf and the traced lines take the
    // last group as the one for everything else, and references to groups would break if the
    // vector grew later.
    groups_.emplace_back();  // of what is in none
    AddElements();
    for (const auto& [color, nodes] : lines_) AddLine(nodes, color, groups_.back());
    if (IsEmpty()) AddNodes();
    ReportLosses();

    SceneNode root;
    root.name = title;
    root.body = 0;
    SceneBody& body = scene_.bodies.emplace_back();
    body.name = title;
    for (Group& group : groups_) {
      SceneItem item;
      item.name = group.name;
      // MeshOf makes a mesh before it is known whether anything goes into it, so some may be
      // empty.
      for (auto& [key, mesh] : group.meshes)
        if (!mesh.indexes.empty()) item.meshes.push_back(std::move(mesh));
      if (!item.meshes.empty()) body.items.push_back(std::move(item));
    }
    if (body.items.empty()) throw ReadFailure{};
    scene_.roots.push_back(std::move(root));
    return std::move(scene_);
  }

 private:
  // --- datasets

  void ReadDataset(IdeasDataset& dataset) {
    switch (dataset.number) {
      case 151:  // who wrote the file, and when
      case 18:   // coordinate systems
      case 2420:
        return;
      case 164:
        return ReadUnits(dataset);
      case 15:
      case 781:
      case 2411:
        return ReadNodes(dataset);
      case 780:
      case 2412:
        return ReadElements(dataset);
      case 82:
        return ReadLine(dataset);
      case 2417:
      case 2429:
      case 2430:
      case 2432:
        // Members are two numbers here, kind and label, and four in the datasets below, where the
        // last two are passed over.
        return ReadGroups(dataset, 2);
      case 2435:
      case 2452:
      case 2467:
      case 2477:
        return ReadGroups(dataset, 4);
      default:
        ++others_[dataset.number];
    }
  }

  // A factor tells how many units a metre has.
  void ReadUnits(IdeasDataset& dataset) {
    dataset.SkipRestOfLine();
    // The scene's unit is in millimetres: 1000 per metre gives 1, and 39.37 per metre, for inches,
    // about 25.4. Zero, negative or infinite factors leave the unit as it was.
    if (const double per_metre = dataset.Real(); per_metre > 0 && std::isfinite(per_metre))
      scene_.unit = 1000 / per_metre;
  }

  void ReadNodes(IdeasDataset& dataset) {
    // Dropping the rest of the line also drops its line break. Otherwise More() would still be
    // true after the last node, and the next Whole() would throw.
    for (; dataset.More(); dataset.SkipRestOfLine()) {
      const uint32_t label = dataset.Whole(), system = dataset.Whole();
      for (int i = 0; i < 2; ++i) dataset.Whole();
      // Only counted for the report; the coordinates are taken as they stand.
      turned_ += system > 1 && dataset.number != 2411;
      const double x = dataset.Real(), y = dataset.Real(), z = dataset.Real();
      // A node that isn't finite is left out, so that shapes which name it count as lost. Of two
      // nodes with the same label the later one stays.
      if (std::isfinite(x + y + z)) nodes_[label] = {x, y, z};
    }
  }

  void ReadElements(IdeasDataset& dataset) {
    for (; dataset.More(); dataset.SkipRestOfLine()) {
      Element element{};
      element.label = dataset.Whole(), element.kind = dataset.Whole();
      for (int i = 0; i < (dataset.number == 780 ? 4 : 2); ++i) dataset.Whole();
      element.color = dataset.Whole(), element.node_count = dataset.Whole();
      element.first_node = element_nodes_.size();
      // The first call ends the line with the node count, the second passes over the line about
      // the direction. Without such a line, Whole() finds its way to the nodes by itself.
      if (HasOrientation(element.kind)) dataset.SkipRestOfLine(), dataset.SkipRestOfLine();
      // A count that is too large ends in ReadFailure when the dataset runs out.
      for (size_t i = 0; i < element.node_count; ++i) element_nodes_.push_back(dataset.Whole());
      // Added only once its nodes are complete. Those of an element that broke off stay in
      // element_nodes_, but no element refers to them.
      elements_.push_back(element);
    }
  }

  // A pen that goes from node to node; 0 lifts it.
  void ReadLine(IdeasDataset& dataset) {
    dataset.Whole();
    const uint32_t count = dataset.Whole(), color = dataset.Whole();
    // The rest of this line and the whole of the next, after which the nodes begin.
    dataset.SkipRestOfLine(), dataset.SkipRestOfLine();
    std::vector<uint32_t> nodes;
    for (uint32_t i = 0; i < count; ++i) nodes.push_back(dataset.Whole());
    lines_.emplace_back(color, std::move(nodes));
  }

  // Each member has so many numbers; the first says what it is.
  void ReadGroups(IdeasDataset& dataset, int member_size) {
    constexpr uint32_t kElement = 8;
    for (; dataset.More(); dataset.SkipRestOfLine()) {
      for (int i = 0; i < 7; ++i) dataset.Whole();
      const uint32_t count = dataset.Whole();
      dataset.SkipRestOfLine();
      // An index and not a reference, since groups_ still grows.
      const auto group = static_cast<uint32_t>(groups_.size());
      groups_.emplace_back().name = ToUtf8(dataset.Line());
      for (uint32_t i = 0; i < count; ++i) {
        const uint32_t kind = dataset.Whole(), label = dataset.Whole();
        for (int rest = 2; rest < member_size; ++rest) dataset.Whole();
        // An element in several groups belongs to the first that names it.
        if (kind == kElement) group_of_.try_emplace(label, group);
      }
      if (count == 0) return;
    }
  }

  // --- shapes

  void AddElements() {
    // Has to come first: both the shells and the solids below depend on skin_ and covers_.
    FindSkin();
    for (const Element& element : elements_) {
      const std::vector<uint32_t> all = NodesOf(element);
      Group& group = GroupOf(element);
      const ElementForm& form = FormOfElement(element.kind, element.node_count);
      switch (form.shape) {
        case ElementShape::None:
          ++shapeless_;
          break;
        case ElementShape::Point:
          if (nodes_.contains(all.at(0))) AddVertex(all[0], MeshOf(group, SceneMesh::Points, element.color));
          break;
        case ElementShape::Line:
          AddLine(all, element.color, group);
          break;
        case ElementShape::Shell:
          // A covered shell is left to AddSkin, which draws that face in the shell's colour and
          // group. Drawing it here too would give the same face twice.
          if (!covers_.contains(KeyOf(all))) AddFace(all, element.color, group);
          break;
        case ElementShape::Solid:
          AddSkin(form, all, element.color, group);
          break;
      }
    }
  }

  std::vector<uint32_t> NodesOf(const Element& element) const {
    const auto first = element_nodes_.begin() + static_cast<std::ptrdiff_t>(element.first_node);
    return {first, first + static_cast<std::ptrdiff_t>(element.node_count)};
  }
  Group& GroupOf(const Element& element) {
    const auto found = group_of_.find(element.label);
    return found == group_of_.end() ? groups_.back() : groups_[found->second];
  }

  // A face by its smallest nodes, which no two faces of a mesh have in common.
  using FaceKey = std::array<uint32_t, 3>;
  // Needs at least three nodes, which FormOfElement ensures for shells and solids. Sorting makes
  // the key independent of where a face starts and which way it runs: 7, 3, 9, 4 and 4, 9, 3, 7
  // both give 3, 4, 7.
  static FaceKey KeyOf(std::vector<uint32_t> face) {
    std::partial_sort(face.begin(), face.begin() + 3, face.end());
    return {face[0], face[1], face[2]};
  }
  static std::vector<uint32_t> FaceOf(const std::vector<uint8_t>& places, const std::vector<uint32_t>& nodes) {
    std::vector<uint32_t> face;
    // Places are within the nodes because the form was chosen by their count.
    for (const uint8_t place : places) face.push_back(nodes[place]);
    return face;
  }

  // Faces that two solids have in common are inside. Shells on the others don't stand for themselves: they tell to
  // which group a piece of the skin belongs.
  void FindSkin() {
    std::vector<FaceKey> faces;
    for (const Element& element : elements_) {
      const ElementForm& form = FormOfElement(element.kind, element.node_count);
      if (form.shape != ElementShape::Solid) continue;
      const std::vector<uint32_t> nodes = NodesOf(element);
      for (const auto& places : form.faces) faces.push_back(KeyOf(FaceOf(places, nodes)));
    }
    // Brings equal keys together, so that a run of one is a face with a single owner. Two bricks
    // side by side give 12 keys, two of them equal, which leaves 10 for the skin. Since the keys
    // are taken in order, skin_ is sorted too, as the binary searches need.
    std::sort(faces.begin(), faces.end());
    for (size_t i = 0, next; i < faces.size(); i = next) {
      for (next = i + 1; next < faces.size() && faces[next] == faces[i];) ++next;
      if (next == i + 1) skin_.push_back(faces[i]);
    }
    for (const Element& element : elements_) {
      if (skin_.empty() || FormOfElement(element.kind, element.node_count).shape != ElementShape::Shell) continue;
      // Where several shells lie on one face, the first gives colour and group. The pointers lead
      // into elements_, which must not change from here on.
      if (const FaceKey key = KeyOf(NodesOf(element)); std::binary_search(skin_.begin(), skin_.end(), key))
        covers_.try_emplace(key, &element);
    }
  }

  void AddSkin(const ElementForm& form, const std::vector<uint32_t>& nodes, uint32_t color, Group& group) {
    // The mean of the nodes, which AddFace uses to tell the inside from the outside.
    Vec3 center;
    for (const uint32_t node : nodes)
      if (const auto known = nodes_.find(node); known != nodes_.end())
        center += known->second * (1 / static_cast<double>(nodes.size()));
    for (const std::vector<uint8_t>& places : form.faces) {
      const std::vector<uint32_t> face = FaceOf(places, nodes);
      const FaceKey key = KeyOf(face);
      // The face is shared with another solid and can't be seen.
      if (!std::binary_search(skin_.begin(), skin_.end(), key)) continue;
      const auto cover = covers_.find(key);
      if (cover == covers_.end()) AddFace(face, color, group, &center);
      else AddFace(face, cover->second->color, GroupOf(*cover->second), &center);
    }
  }

  // The face looks away from the inside.
  void AddFace(std::vector<uint32_t> face, uint32_t color, Group& group, const Vec3* inside = nullptr) {
    std::vector<Vec3> points;
    for (const uint32_t node : face) {
      const auto known = nodes_.find(node);
      if (known == nodes_.end()) {
        // One missing node drops the whole face.
        ++lost_;
        return;
      }
      points.push_back(known->second);
    }
    if (inside) {
      // Summed over a fan of triangles from the first point. A single cross product wouldn't do:
      // on a face with bent edges the first three nodes can lie in one line, which gives 0.
      Vec3 normal;
      for (size_t i = 0; i + 2 < points.size(); ++i)
        normal += Cross(points[i + 1] - points[0], points[i + 2] - points[0]);
      // Both are turned together, because the corners from Triangulate are used as places in face.
      // Shells come without an inside and keep their order.
      if (Dot(normal, points[0] - *inside) < 0) std::ranges::reverse(points), std::ranges::reverse(face);
    }
    std::vector<uint32_t> corners;
    Triangulate(points, corners);
    SceneMesh& mesh = MeshOf(group, SceneMesh::Triangles, color);
    for (const uint32_t corner : corners) AddVertex(face[corner], mesh);
  }

  // Each pair of neighbours becomes a segment with two vertices of its own. The nodes 4, 7, 0, 9,
  // 12 give 4 to 7 and 9 to 12.
  void AddLine(const std::vector<uint32_t>& nodes, uint32_t color, Group& group) {
    SceneMesh& mesh = MeshOf(group, SceneMesh::Lines, color);
    for (size_t i = 0; i + 1 < nodes.size(); ++i) {
      if (nodes[i] == 0 || nodes[i + 1] == 0) continue;
      if (nodes_.contains(nodes[i]) && nodes_.contains(nodes[i + 1]))
        AddVertex(nodes[i], mesh), AddVertex(nodes[i + 1], mesh);
      else ++lost_;
    }
  }

  bool IsEmpty() const {
    return std::ranges::all_of(groups_, [](const Group& group) {
      return std::ranges::all_of(group.meshes, [](const auto& mesh) { return mesh.second.indexes.empty(); });
    });
  }

  // Measured points that nothing connects.
  void AddNodes() {
    // Without nodes nothing is added, and Read then throws.
    if (nodes_.empty()) return;
    SceneMesh& mesh = MeshOf(groups_.back(), SceneMesh::Points, kNoIndex);
    for (const auto& [label, point] : nodes_) AddVertex(label, mesh);
  }

  SceneMesh& MeshOf(Group& group, SceneMesh::Kind kind, uint32_t color) {
    SceneMesh& mesh = group.meshes[{kind, color}];
    mesh.kind = kind, mesh.is_flat = false;
    // Asked for only while there is none. Colours beyond the table have no material and keep
    // kNoIndex.
    if (mesh.material == kNoIndex) mesh.material = MaterialOf(color);
    return mesh;
  }

  // The node must be known, which callers check first: the [] below would otherwise add it at a
  // default place, and in AddNodes even while nodes_ is being walked through.
  void AddVertex(uint32_t node, SceneMesh& mesh) {
    const Vec3 point = nodes_[node];
    // Before the points are added, the number of vertices is the index of the new one.
    mesh.indexes.push_back(static_cast<uint32_t>(mesh.VertexCount()));
    mesh.points.insert(mesh.points.end(), {point.x, point.y, point.z});
  }

  uint32_t MaterialOf(uint32_t color) {
    static constexpr Color kColors[] = {
        {0, 0, 0}, {0, 0, 1},   {.4f, .5f, .8f}, {.6f, .8f, 1}, {0, 1, 1}, {.4f, .4f, .1f}, {0, .4f, 0},   {0, 1, 0},
        {1, 1, 0}, {1, .8f, 0}, {1, .5f, 0},     {1, 0, 0},     {1, 0, 1}, {1, .5f, 1},     {1, .7f, .8f}, {1, 1, 1}};
    if (color >= std::size(kColors)) return kNoIndex;
    // The size is taken before the material is added, so it is the index that the new one gets in
    // the next line.
    const auto [known, is_new] = materials_.try_emplace(color, static_cast<uint32_t>(scene_.materials.size()));
    if (is_new) scene_.materials.emplace_back().diffuse = kColors[color];
    return known->second;
  }

  void ReportLosses() const {
    const auto report = [](size_t count, const char* what) {
      if (count > 0) Report(Severity::Warning, what + std::to_string(count));
    };
    report(turned_, "Nodes in coordinate systems of their own, taken as those of the others: ");
    report(damaged_, "Datasets that can't be read to their end: ");
    report(lost_, "Elements and lines that name nodes which aren't there: ");
    report(shapeless_, "Elements without a shape of their own, such as springs and joints: ");
    std::string others;
    for (const auto& [number, count] : others_)
      others +=
          (others.empty() ? "" : ", ") + std::to_string(number) + (count > 1 ? " x " + std::to_string(count) : "");
    if (!others.empty()) Report(Severity::Message, "Datasets without a place in a model: " + others);
  }

  Scene scene_;
  std::unordered_map<uint32_t, Vec3> nodes_;
  std::vector<Element> elements_;
  // Labels of the nodes of all elements, one element after the other.
  std::vector<uint32_t> element_nodes_;
  std::vector<std::pair<uint32_t, std::vector<uint32_t>>> lines_;  // with their colours
  std::vector<Group> groups_;
  // From the label of an element to an index in groups_.
  std::unordered_map<uint32_t, uint32_t> group_of_;  // by element
  // Keys of the faces that a single solid has, sorted.
  std::vector<FaceKey> skin_;
  std::map<FaceKey, const Element*> covers_;
  std::map<uint32_t, uint32_t> materials_;  // by colour
  std::map<int, size_t> others_;
  size_t turned_ = 0, damaged_ = 0, lost_ = 0, shapeless_ = 0;
};

}  // namespace

bool IsIdeas(const Source& source) {
  std::string_view head = source.Head();
  const size_t end = head.find('\n');
  if (end == head.npos || end > 100 || Trimmed(head.substr(0, end)) != "-1") return false;
  // The slice starts with the line break itself, which trimming takes away. A digit has to follow,
  // as the number of the first dataset.
  head = Trimmed(head.substr(end, 100));
  return !head.empty() && head[0] >= '0' && head[0] <= '9';
}

// A dataset with the programs that made the model and the file, and with the times of both.
FileInformation DescribeIdeas(const Source& source) {
  constexpr int kHeader = 151;
  constexpr size_t kTime = 20;
  std::string_view rest = source.Head();
  for (auto dataset = IdeasDataset::Next(rest); dataset; dataset = IdeasDataset::Next(rest)) {
    if (dataset->number != kHeader) continue;
    std::string lines[7];
    // Line() gives an empty text when the lines run out, so a short dataset leaves the last
    // entries empty and doesn't throw.
    for (std::string& line : lines) line = ToUtf8(Trimmed(dataset->Line()));
    return {.system = lines[2], .program = lines[5], .time = std::string(Trimmed(lines[6].substr(0, kTime)))};
  }
  return {};
}

void ReadIdeas(const Source& source, const LoadOptions& options, ModelFile& model) {
  FillModel(Reader().Read(source.Content(), source.Title()), options, model);
}

}  // namespace kvn::kernel
