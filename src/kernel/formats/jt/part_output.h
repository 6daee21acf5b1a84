// The parts of a model in a file that is being written: exact bodies, and meshes in several levels of detail.
#pragma once

#include <unordered_map>

#include "kernel/formats/jt/file_output.h"
#include "kernel/formats/jt/item_shapes.h"
#include "kernel/formats/jt/part_plan.h"
#include "kernel/model/held_annotations.h"

namespace kvn::kernel::jt {

class PartOutput {
 public:
  using Node = GraphOutput::Node;

  PartOutput(const HeldAnnotations& annotations, FileOutput& file)
      : annotations_(annotations), file_(file), materials_(scene_) {}

  // The node that shows the part, as it looks where it stands. It has this name unless it brings one of its own.
  Node Add(const PartDefinition& part, const Place& above, const std::string& name);
  // Of all parts.
  void ReportLosses() const;

 private:
  static constexpr size_t kWorthwhile = 200;  // triangles to save

  // An item as the last level of detail shows it.
  struct ShownItem {
    RepresentationItem* item;
    Matrix4x4 placement;  // in the part
    Appearance appearance;
    bool is_hidden = false, may_shrink = false;
    std::vector<uint32_t> faces = {};  // their numbers in the exact geometry; none without
    uint32_t first_face = 0;           // the number of the first, without
    std::vector<Node> shapes = {};
    Vec3 origin = {};  // where their points count from
    size_t triangles = 0;
  };

  // A node that is being made.
  struct PieceNode {
    const PartDefinition& part;
    const PartPiece& piece;
    Place place;
    uint32_t faces_before, edges_before;                // in the pieces before this one
    std::unordered_map<size_t, size_t> positions = {};  // of the items that it has
    size_t number = 0;                                  // of the next item of the part
    uint32_t faces = 0;
    std::optional<MeshParameters> mesh = {};
    std::vector<ShownItem> shown = {};
  };

  Node AddPiece(PieceNode& node);
  std::optional<Node> AddItem(RepresentationItem& item, const Place& above, PieceNode& part);
  Node AddGroup(const RepresentationItem& item, const std::vector<Node>& nodes, const GraphOutput::Look& look);
  std::optional<ShownItem> Show(RepresentationItem& item, const Place& place, PieceNode& part);
  void SetShapes(ItemShapes& shapes, size_t level, ShownItem& item);
  struct Level {
    std::vector<std::optional<ItemShapes>> items;  // nothing for those that look as before
    size_t triangles = 0;
  };
  Level MeshAnew(std::vector<ShownItem>& items, double ratio, double angle);
  void AddCoarserLevels(std::vector<ShownItem>& items, const GraphOutput::Look& look, std::vector<Node>& levels);
  const std::vector<int32_t>& AttributesOf(uint32_t material);

  GraphOutput::Look LookOf(const Matrix4x4& placement, bool is_hidden);

  const HeldAnnotations& annotations_;
  FileOutput& file_;
  Scene scene_;  // holds the materials and pictures
  SceneMaterials materials_;
  std::unordered_map<uint32_t, std::vector<int32_t>> attributes_;  // of each material
  bool has_maps_ = false;                                          // told once
  size_t untold_ = 0;                                              // bodies whose attributes stand nowhere
};

}  // namespace kvn::kernel::jt
