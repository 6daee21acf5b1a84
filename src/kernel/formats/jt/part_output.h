// The parts of a model in a file that is being written: exact bodies, and meshes in several levels of detail.
#pragma once

#include <unordered_map>

#include "kernel/formats/jt/file_output.h"
#include "kernel/formats/jt/item_shapes.h"
#include "kernel/model/held_annotations.h"
#include "kernel/model/place.h"

namespace kvn::kernel::jt {

class PartOutput {
 public:
  using Node = GraphOutput::Node;

  PartOutput(const HeldAnnotations& annotations, FileOutput& file)
      : annotations_(annotations), file_(file), materials_(scene_) {}

  // The node that shows the part, as it looks where it stands; two where only some of its surfaces are exact.
  std::vector<Node> Add(const PartDefinition& part, const Place& above);

 private:
  // What stands in one node of a part.
  enum class Content : uint8_t { All, NoOtherSurfaces, OtherSurfaces };  // others than exact ones
  using FaceNumbers = std::vector<uint32_t>;                             // of a body in the exact geometry

  // An item as the last level of detail shows it.
  struct ShownItem {
    RepresentationItem* item;
    Matrix4x4 placement;  // in the part
    Appearance appearance;
    bool may_shrink = false;
    const FaceNumbers* faces = nullptr;  // null without exact geometry
    std::vector<Node> shapes = {};
    Vec3 origin = {};  // where their points count from
    size_t triangles = 0;
  };

  // A node that is being made.
  struct PartNode {
    Place place;
    Content content = Content::All;
    const std::vector<FaceNumbers>* bodies = nullptr;  // that are exact
    std::optional<MeshParameters> mesh = {};
    std::vector<ShownItem> shown = {};
    size_t body_count = 0;
  };

  Node AddNode(const PartDefinition& part, PartNode node);
  std::optional<Node> AddItem(RepresentationItem& item, const Place& above, PartNode& part);
  Node AddGroup(const RepresentationItem& item, const std::vector<Node>& nodes, const GraphOutput::Look& look);
  std::optional<ShownItem> Show(RepresentationItem& item, const Place& place, PartNode& part);
  void SetShapes(ItemShapes& shapes, size_t level, ShownItem& item);
  void AddCoarserLevels(std::vector<ShownItem>& items, std::vector<Node>& levels);
  const std::vector<int32_t>& AttributesOf(uint32_t material);

  GraphOutput::Look LookOf(const Matrix4x4& placement, bool is_hidden);

  const HeldAnnotations& annotations_;
  FileOutput& file_;
  Scene scene_;  // holds the materials and pictures
  SceneMaterials materials_;
  std::unordered_map<uint32_t, std::vector<int32_t>> attributes_;  // of each material
  bool has_maps_ = false;                                          // told once
};

}  // namespace kvn::kernel::jt
