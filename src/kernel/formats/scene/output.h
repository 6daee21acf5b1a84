// What the writers of mesh formats have in common.
#pragma once

#include <cmath>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "base/text_output.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/formats/write.h"

namespace kvn::kernel {

// Names that no other has, without the characters that a format refuses in them.
class UniqueNames {
 public:
  explicit UniqueNames(std::string_view refused = {}) : refused_(refused) {}
  std::string Add(std::string_view wanted, std::string_view otherwise);

 private:
  const std::string refused_;
  std::unordered_set<std::string> taken_;
  std::unordered_map<std::string, uint32_t> last_;  // number that a name got at its end
};

// Calls the function with each value of the attributes of a node, under a title that no other has: with a text, an
// int32_t, or a double for numbers and times.
template <class F>
void ForEachValue(const SceneNode& node, UniqueNames& titles, F&& function) {
  for (const auto& attribute : node.attributes)
    for (const AttributeValue& value : attribute->values) {
      std::string title = TextOf(attribute->title);
      if (const std::string part = TextOf(value.title); !part.empty()) title += '/' + part;
      title = titles.Add(title, {});
      if (const auto* text = std::get_if<std::string>(&value.value)) function(title, *text);
      if (const auto* whole = std::get_if<int32_t>(&value.value)) function(title, *whole);
      if (const auto* time = std::get_if<TimeValue>(&value.value)) function(title, static_cast<double>(time->seconds));
      if (const auto* real = std::get_if<RealValue>(&value.value); real && std::isfinite(real->value))
        function(title, real->value);
    }
}

// Every node with a body, and how it is placed in the scene.
using SceneBodyVisitor = std::function<void(const SceneNode& node, const SceneBody& body, const Matrix4x4& placement)>;
void ForEachBody(const Scene& scene, const SceneBodyVisitor& function);

// A transformation as most formats want it: scaled along the axes, then turned, then moved.
struct Trs {
  Vec3 translation;
  Vec3 x, y, z;  // images of the axes by the rotation
  Vec3 scale;
};
Trs Decompose(const Matrix4x4& placement);
// Makes two nodes of each that is placed in another way, so that Decompose tells all.
void SplitShears(std::vector<SceneNode>& nodes);

// For formats without items: where several of a body have faces, each of these gets a body and a node of its own, below
// the nodes that show the body. So does what is hidden; a hidden node has no others below it then.
void ShowItemsApart(Scene& scene);

// Moves the points of far bodies to the origin and their nodes there instead: single floats are fine enough then.
void PlaceFarBodies(Scene& scene);

// Turns the scene for formats whose Y axis points up.
void TurnYUp(Scene& scene);

// The material of what has none, in formats that want one.
SceneMaterial DefaultMaterial();

// "png" or "jpg".
std::string_view ExtensionOf(const ScenePicture& picture);
// Writes the pictures beside the main file; their names.
std::vector<std::string> WritePictures(const Scene& scene, OutputFiles& files);

}  // namespace kvn::kernel
