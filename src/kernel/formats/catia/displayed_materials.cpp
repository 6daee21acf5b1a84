#include "kernel/formats/catia/displayed_materials.h"

#include <algorithm>
#include <map>

#include "kernel/graphics/tables.h"

namespace kvn::kernel::catia {
namespace {

// Of the numbers, only the colour that light from a lamp brings out, how strong it is, and how much goes through.
uint16_t StyleFrom(std::string_view material) {
  enum Number { Red = 3, Green, Blue, Strength = 11, Transparency = 13, Count = 15 };
  const std::vector<float> numbers = Bytes(material).List<float>(Count);
  const auto share = [](float number) { return std::max(0.f, std::min(1.f, number)); };  // of what is no number too
  const auto part = [&](Number number) { return share(numbers[number] * numbers[Strength]); };
  return StyleOf({part(Red), part(Green), part(Blue)}, 1 - share(numbers[Transparency]));
}

}  // namespace

void ShowMaterials(const std::vector<DisplayedNode>& scene, const Features& features,
                   std::vector<DisplayedBody>& bodies) {
  std::map<uint32_t, std::string_view> materials;  // by the numbers of features
  for (const DisplayedNode& node : scene)
    if (node.kind == DisplayedNode::Material) materials.emplace(node.owner, node.content);
  for (DisplayedBody& body : bodies)
    for (const uint32_t feature : features.WayUp(body.owner)) {
      const auto material = materials.find(feature);
      if (material == materials.end()) continue;
      body.item->EditGraphics().style = StyleFrom(material->second);
      for (TessellationFace& face : As<Tessellation3D>(body.item->tessellation())->faces) face.styles.clear();
      break;
    }
}

}  // namespace kvn::kernel::catia
