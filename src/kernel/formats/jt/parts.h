// What parts show: their meshes at one level of detail, or the exact geometry that these were made of.
#pragma once

#include "kernel/formats/jt/looks.h"
#include "kernel/formats/jt/numbered_pieces.h"

namespace kvn::kernel {

class PartDefinition;

}  // namespace kvn::kernel

namespace kvn::kernel::jt {

class PartReader {
 public:
  PartReader(File& file, const Graph& graph, const LoadOptions& options, Looks& looks, double unit)
      : file_(file), graph_(graph), options_(options), looks_(looks), unit_(unit) {}

  // Of a node: what it has itself, and the shapes below it. Null where it shows nothing.
  Ref<PartDefinition> Read(const Node& node);

  // Of a part from here.
  NumberedPieces& PiecesOf(const PartDefinition& part) { return pieces_[&part]; }

  size_t lost() const { return lost_; }  // shapes that couldn't be read

 private:
  struct Shape {
    const Node* node;
    Matrix4x4 place;
    Look look;
    bool is_hidden;
    const Node* item = nullptr;    // what it is a piece of: a group, or the shape itself
    const Node* teller = nullptr;  // that, or a group around it, with its name, layer and attributes; null without
  };

  struct Exact {
    bool surfaces, curves;  // which are there
  };

  std::vector<TransmittedItem> ExactBodies(const Node& node);
  std::vector<TransmittedItem> BodiesIn(const Reference& reference);
  void Paint(const Node& node, const std::vector<TransmittedItem>& bodies, const NumberedPieces& pieces);
  void AddMeshes(const Node& node, const Exact& exact, PartDefinition& part, NumberedPieces& pieces);
  std::vector<Shape> ShapesBelow(const Node& node, const JtOptions& options) const;
  std::vector<SceneMesh> MeshesOf(const Node& node);

  File& file_;
  const Graph& graph_;
  const LoadOptions& options_;
  Looks& looks_;
  const double unit_;  // in millimetres
  std::unordered_map<const PartDefinition*, NumberedPieces> pieces_;
  size_t lost_ = 0;
};

// The children of a node that are shown: one of several levels of detail.
std::vector<uint32_t> ShownChildren(const Graph& graph, const Node& node, const JtOptions& options);
// The place that a node's own attributes give it.
Matrix4x4 PlaceOf(const Graph& graph, const Node& node);

}  // namespace kvn::kernel::jt
