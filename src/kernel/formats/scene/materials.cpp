#include "kernel/formats/scene/materials.h"

#include "kernel/graphics/tables.h"

namespace kvn::kernel {

uint32_t SceneMaterials::Of(const Style& style) {
  Style key;
  key.color = style.color, key.has_material = style.has_material;
  key.has_transparency = style.has_transparency, key.transparency = style.transparency;
  if (key == Style()) return kNoIndex;
  const auto [known, is_new] = known_.try_emplace(key, static_cast<uint32_t>(scene_.materials.size()));
  if (is_new) scene_.materials.push_back(MaterialOf(key));
  return known->second;
}

SceneMaterial SceneMaterials::MaterialOf(const Style& style) {
  SceneMaterial result;
  result.diffuse = ColorOf(style);
  if (const Material* material = style.has_material ? Tables().MaterialAt(style.color) : nullptr) {
    const auto color = [](uint32_t index) {
      const Color* const found = Tables().ColorAt(index);
      return found ? std::optional(*found) : std::nullopt;
    };
    result.name = material->name();
    result.ambient = color(material->values.ambient), result.specular = color(material->values.specular);
    result.emissive = color(material->values.emissive);
    result.shininess = material->values.shininess;
    result.alpha = material->values.diffuse_alpha;
    AddTexture(style.color, result);
  }
  if (style.has_transparency) result.alpha = style.transparency / 255.f;
  return result;
}

void SceneMaterials::AddTexture(uint32_t index, SceneMaterial& result) {
  constexpr uint32_t kRepeat = 1, kMirroredRepeat = 5;
  const auto* application = As<TextureApplication>(Tables().materials.At(index));
  const auto* texture = application ? Tables().texture_definitions.At(application->values.definition) : nullptr;
  const Picture* const picture = texture ? Tables().pictures.At(texture->values.picture) : nullptr;
  if (!picture) return;
  const auto repeats = [](uint32_t mode) { return mode == kRepeat || mode == kMirroredRepeat || mode == 0; };
  result.repeats_s = repeats(texture->values.wrapping_s), result.repeats_t = repeats(texture->values.wrapping_t);
  const auto [known, is_new] = pictures_.try_emplace(picture, static_cast<uint32_t>(scene_.pictures.size()));
  result.picture = known->second;
  if (!is_new) return;
  const PictureFormat format = picture->values.format;
  const bool is_common = format == PictureFormat::Png || format == PictureFormat::Jpg;
  auto values = is_common ? std::optional(picture->values) : Convert(picture->values, PictureFormat::Png);
  if (values) scene_.pictures.push_back({picture->name(), std::move(*values)});
  else result.picture = known->second = kNoIndex;
}

}  // namespace kvn::kernel
