#include "kernel/formats/catia/displayed_materials.h"

#include <algorithm>
#include <array>
#include <map>

#include "kernel/graphics/tables.h"

namespace kvn::kernel::catia {
namespace {

// How the picture of a material looks from afar; white where it has none. One with four bytes for each point is what it
// mirrors.
Color PictureOf(Bytes in) try {
  constexpr uint32_t kPicture = 0xFADA0100;
  constexpr size_t kSamples = 10'007, kRgb = 3;  // a prime: they don't stand in columns
  in.Pass(3);
  if (SmallNumber(in) != kPicture) return {1, 1, 1};
  in.Pass(1);
  const size_t width = SmallNumber(in), height = SmallNumber(in), points = width * height, size = SmallNumber(in);
  if (points == 0 || points > size || size != points * kRgb) return {1, 1, 1};
  in.Pass(10);
  const std::string_view picture = in.Take(size);
  std::array<float, kRgb> sum{};
  for (size_t i = 0; i < kSamples; ++i)
    for (size_t part = 0; part < kRgb; ++part)
      sum[part] += static_cast<uint8_t>(picture[i * points / kSamples * kRgb + part]);
  const auto mean = [&](size_t part) { return sum[part] / (255 * kSamples); };
  return {mean(0), mean(1), mean(2)};
} catch (const Unreadable&) {
  return {1, 1, 1};
}

// Of the numbers, only the colour that light from a lamp brings out, how strong it is, and how much goes through.
uint16_t StyleFrom(std::string_view material) {
  enum Number { Red = 3, Green, Blue, Strength = 11, Transparency = 13, Count = 15 };
  Bytes in(material);
  const std::vector<float> numbers = in.List<float>(Count);
  const Color picture = PictureOf(in);
  const auto share = [](float number) { return std::max(0.f, std::min(1.f, number)); };  // of what is no number too
  const auto part = [&](Number number) { return share(numbers[number] * numbers[Strength]); };
  return StyleOf({part(Red) * picture.red, part(Green) * picture.green, part(Blue) * picture.blue},
                 1 - share(numbers[Transparency]));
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
