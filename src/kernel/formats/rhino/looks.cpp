/*
 * Turns the layers and materials of a file into numbers that entities can carry, and decides which
 * of them an entity gets. The constructor does the heavy work once: it builds the list of layers,
 * the scene materials and two lists of styles. After that, Apply and PlaceTexture look things up
 * by the attributes of an entity, through MaterialOf and ColorOf. The file is held by reference
 * and still read by these lookups, so it must outlive the object.
 */
#include "kernel/formats/rhino/looks.h"

#include <algorithm>

#include "base/files.h"
#include "base/lower_case.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::rhino {
namespace {

// What pictures are for, by their numbers in files.
constexpr std::pair<uint32_t, MapKind> kUses[] = {{1, kColors},     {2, kHeights},   {3, kOpacity},    {13, kMetalness},
                                                  {16, kRoughness}, {25, kEmission}, {26, kOcclusion}, {30, kOpacity}};

}  // namespace

Looks::Looks(const File& file, const Source& source, const LoadOptions& options)
    : file_(file), wants_materials_(options.rhino.rendered_colors) {
  for (const auto& [index, layer] : file.layers) {
    // Places are 16-bit numbers that must stay below kNone. Layers beyond that are left out, and
    // Apply then sets no layer for what lies on them.
    if (layers.size() == Graphics::kNone) break;
    const auto place = static_cast<uint16_t>(layers.size());
    places_.emplace(index, place);
    layers.push_back({layer.name, place});
  }
  // Pictures in the file go before those beside it.
  const Neighbours beside = NeighboursOnDisk(source, options);
  const Neighbours pictures = [&](std::string_view reference) -> std::optional<std::string> {
    // Folders are dropped and letters made small, as ReadPicture does for the names it returns:
    // "maps/Wood.JPG" is looked up as "wood.jpg".
    const PathParts path = SplitPath(reference);
    const auto inside = file.pictures.find(Lower(path.name + path.extension));
    return inside == file.pictures.end() ? beside(reference) : inside->second;
  };
  constexpr double kMostShine = 255;
  for (const auto& [index, source_material] : file.materials) {
    SceneMaterial material;
    material.name = source_material.name;
    material.diffuse = source_material.diffuse, material.ambient = source_material.ambient;
    material.emissive = source_material.emissive, material.specular = source_material.specular;
    material.shininess = static_cast<float>(std::clamp(source_material.shininess / kMostShine, 0., 1.));
    // Roughness replaces the stored shininess. 0.5 gives (2 / 0.25 - 2) / 128, about 0.05, and 1
    // gives 0, while 0.1 and less reach the limit of 1. The floor of 0.01 keeps a roughness of 0
    // from dividing by zero.
    if (source_material.roughness) {  // smooth surfaces have small highlights
      const double roughness = *source_material.roughness;
      material.shininess =
          static_cast<float>(std::clamp((2 / std::max(roughness * roughness, 0.01) - 2) / 128, 0., 1.));
    }
    material.alpha = static_cast<float>(std::clamp(1 - source_material.transparency, 0., 1.));
    material_places_.emplace(index, scene_.materials.size());
    scene_.materials.push_back(std::move(material));
  }
  const auto styles_of_materials = [&] {
    const SceneStyles looks(scene_.pictures);
    std::vector<uint16_t> styles;
    for (const SceneMaterial& material : scene_.materials) styles.push_back(looks.Of(material));
    return styles;
  };
  // This has to run before pictures are attached below: surfaces take these styles, meshes those
  // of the second run. Both lists follow the order of scene_.materials, so one place serves for
  // either.
  plain_ = styles_of_materials();
  for (const auto& [index, place] : material_places_)
    for (const Texture& texture : file.materials.at(index).textures) {
      const auto use = std::ranges::find(kUses, texture.use, &std::pair<uint32_t, MapKind>::first);
      if (!texture.is_on || texture.file.empty() || use == std::end(kUses)) continue;
      const uint32_t picture = scene_.PictureAt(texture.file, pictures);
      if (picture == kNoIndex) continue;
      SceneMaterial& material = scene_.materials[place];
      if (use->second != kColors) {
        material.maps.push_back({use->second, picture});
        continue;
      }
      // A material has one picture for its colours, so a later texture of that use replaces an
      // earlier one, together with its repeats and placement.
      material.picture = picture;
      material.repeats_s = texture.repeats_s, material.repeats_t = texture.repeats_t;
      material.texture_place = {texture.scale, texture.offset};
    }
  textured_ = styles_of_materials();
}

int Looks::MaterialOf(const Attributes& attributes) const {
  int material = attributes.material;
  if (attributes.material_source == FromParent) return -1;
  if (attributes.material_source != FromObject) {
    const auto layer = file_.layers.find(attributes.layer);
    material = layer == file_.layers.end() ? -1 : layer->second.material;
  }
  // Numbers that the table of materials lacks become -1 here, which is why callers can use at()
  // without a check of their own.
  return material_places_.contains(material) ? material : -1;
}

std::optional<Color> Looks::ColorOf(const Attributes& attributes) const {
  if (attributes.color_source == FromObject) return attributes.color;
  if (attributes.color_source == FromParent) return {};
  // If there is no such material, the search goes on to the colour of the layer.
  if (attributes.color_source == FromMaterial)
    if (const int material = MaterialOf(attributes); material >= 0) return file_.materials.at(material).diffuse;
  const auto layer = file_.layers.find(attributes.layer);
  return layer == file_.layers.end() ? std::nullopt : std::optional(layer->second.color);
}

bool Looks::IsHidden(const Attributes& attributes) const {
  const auto layer = file_.layers.find(attributes.layer);
  return attributes.is_hidden || (layer != file_.layers.end() && !layer->second.is_visible);
}

void Looks::Apply(const Attributes& attributes, Kind kind, GraphicEntity& entity) const {
  if (const auto place = places_.find(attributes.layer); place != places_.end()) SetLayer(entity, place->second);
  if (IsHidden(attributes)) SetShow(entity, false);
  const std::optional<Color> color = ColorOf(attributes);
  if (kind == Line) {
    if (color) SetColor(entity, *color);
    return;
  }
  // Black is the ink that lines are drawn with: surfaces on such a layer have no colour of their own.
  const bool has_color = color && *color != Color();
  // A colour wins over the material unless rendered colours were asked for. Lines have returned by
  // now, so they keep even black and get no style.
  if (has_color && !wants_materials_) return SetColor(entity, *color);
  if (const int material = MaterialOf(attributes); material >= 0) {
    const uint16_t style = (kind == Mesh ? textured_ : plain_)[material_places_.at(material)];
    if (style != Graphics::kNone) entity.EditGraphics().style = style;
  }
}

void Looks::PlaceTexture(const Attributes& attributes, SceneMesh& mesh) const {
  if (const int material = MaterialOf(attributes); material >= 0)
    kernel::PlaceTexture(scene_.materials[material_places_.at(material)], mesh);
}

}  // namespace kvn::kernel::rhino
