// What glTF has no words for: annotations and saved views, in the "extras" of the scene.
//
//   "pmi":   [{"name": "Flatness", "id": "Flatness.12", "node": 3, "lines": 20, "triangles": 21,
//              "colors": [[0, 0.5, 0, 24, 300]], "marks": [[3, 0, 6, 12]]}]
//   "views": [{"name": "Front", "id": "Front.15", "pmi": [0], "camera": {...}, "cuts": [[0, 0, 1, 25]],
//              "background": [1, 1, 1], "nodes": [{"id": "Lid.2", "hidden": true}, {"id": "Base.3", "opacity": 0.5},
//              {"id": "Shaft.4", "motion": [...]}]}]
//
// An annotation is drawn with lines, two points each, and triangles, in the coordinates of its node; where these are
// large, the points count from a place there: "at": [500000, 0, 0]. Each of its colours says how many points of lines
// and of triangles it is for, from the first on. It marks what it is about: a node, a primitive of its mesh, or a stretch
// of the primitive's indexes. "reading" tells where its texts run, and where up is for them; a "plane" tells the same,
// but not from which side they are read.
//
// Cameras and cuts are in the coordinates of the model. A cut is the plane ax + by + cz = d, and takes away one side:
// of a single one that of the eye. Nodes are what a view shows otherwise, fathers first; a motion is a matrix that
// takes them from their usual place to that in the view.
#pragma once

#include <map>
#include <unordered_map>
#include <unordered_set>

#include "kernel/formats/gltf/accessors.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/model/node_names.h"
#include "kernel/walk/link_targets.h"
#include "kernel/walk/view_changes.h"

namespace kvn::kernel {

class GltfNotes {
 public:
  GltfNotes(const ModelFile& model, const NodeNames& names, GltfAccessors& accessors);

  // Takes note of a node: it has to be told of every one in the file. The body is null for nodes without a mesh.
  void AddNode(const SceneNode& node, const SceneBody* body, size_t number);
  // When all of them are known.
  void WriteTo(JsonObject& extras);

 private:
  struct Node {
    const ProductOccurrence* occurrence;
    const SceneBody* body;
    size_t number;
    Vec3 origin;  // where its coordinates count from
  };
  struct Drawing {
    size_t lines = kNoIndex, triangles = kNoIndex;
    JsonArray colors;
    Vec3 origin;                       // where its points count from
    std::optional<Placement> reading;  // of its texts
  };

  void AddMarkups(const std::vector<Ref<AnnotationEntity>>& annotations, const Node& node);
  const Drawing& DrawingOf(const Markup& markup);
  void AddMarks(const MarkupLinkedItem& link, const Node& node, JsonArray& marks);
  JsonObject ViewEntry(const PlacedView& placed) const;

  const ModelFile& model_;
  const NodeNames& names_;
  GltfAccessors& accessors_;
  std::vector<Node> nodes_;
  std::unordered_map<const ProductOccurrence*, size_t> places_;  // the first in the list
  std::unordered_set<const Markup*> in_views_;
  std::unordered_map<const Markup*, Drawing> drawings_;
  std::map<std::pair<const Markup*, const ProductOccurrence*>, size_t> numbers_;
  std::optional<ReferenceFinder> finder_;
  JsonArray pmi_;
};

}  // namespace kvn::kernel
