// How things look: what the attributes of the nodes on the way down make together.
#pragma once

#include "kernel/formats/jt/graph.h"

namespace kvn::kernel::jt {

struct Look {
  Paint paint;
  std::optional<uint32_t> texture;

  bool operator==(const Look&) const = default;
};

class Looks {
 public:
  Looks(const Graph& graph, const Neighbours& neighbours);

  // Of a node with these attributes below something that looks so.
  Look Below(Look look, const Node& node) const;
  // Graphics::kNone for what looks like all around it.
  uint16_t StyleOf(const Look& look);
  // Where the picture lies on a mesh.
  void PlaceTexture(const Look& look, SceneMesh& mesh) const;

 private:
  const Graph& graph_;
  std::unordered_map<uint32_t, uint32_t> pictures_;  // by texture
  std::unique_ptr<SceneStyles> styles_;
  std::vector<std::pair<Look, uint16_t>> textured_;
};

}  // namespace kvn::kernel::jt
