/*
 * Works out how things look from the attributes met on the way down the graph. The constructor
 * gathers the pictures, Below lays a node's attributes over the look from above, StyleOf turns the
 * outcome into a style number, and PlaceTexture fits a mesh's texture points to it. Below takes up
 * only textures that are in pictures_, which is what lets StyleOf look them up without a check.
 */
#include "kernel/formats/jt/looks.h"

#include "base/report.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::jt {

Looks::Looks(const Graph& graph, const Neighbours& neighbours) : graph_(graph) {
  std::vector<ScenePicture> pictures;
  for (const auto& [id, texture] : graph.textures) {
    ScenePicture picture = texture.picture;
    if (!texture.file.empty()) {
      const auto file = neighbours(texture.file);
      if (!file) {
        Report(Severity::Warning, "Picture of a texture is missing: " + texture.file);
        // The texture gets no entry in pictures_, so Below passes over it and the look from above
        // stays.
        continue;
      }
      picture = PictureOf(texture.file, *file);
    }
    // Counts the pictures kept so far, since those left out take no number.
    pictures_[id] = static_cast<uint32_t>(pictures.size());
    pictures.push_back(std::move(picture));
  }
  styles_ = std::make_unique<SceneStyles>(pictures);
}

Look Looks::Below(Look look, const Node& node) const {
  for (const uint32_t id : node.attributes) {
    if (const auto found = graph_.paints.find(id); found != graph_.paints.end()) {
      const Paint& own = found->second;
      Paint& paint = look.paint;
      // A final paint from above holds against all below it except a forced one.
      if (paint.is_final && !own.is_forced) continue;
      if (own.fields & Paint::Ambient) paint.ambient = own.ambient;
      // Fields that this paint does not set keep what came from above; alpha goes with diffuse,
      // and shininess with specular.
      if (own.fields & Paint::Diffuse) paint.diffuse = own.diffuse, paint.alpha = own.alpha;
      if (own.fields & Paint::Specular) paint.specular = own.specular, paint.shininess = own.shininess;
      if (own.fields & Paint::Emission) paint.emission = own.emission;
      paint.fields |= own.fields;
      paint.is_final |= own.is_final;
    } else if (pictures_.contains(id)) {
      look.texture = id;
    }
  }
  return look;
}

uint16_t Looks::StyleOf(const Look& look) {
  const Paint& paint = look.paint;
  if (!paint.fields && !look.texture) return Graphics::kNone;
  if (look.texture)
    for (const auto& [known, style] : textured_)
      if (known == look) return style;
  SceneMaterial material;
  if (paint.fields & Paint::Ambient) material.ambient = paint.ambient;
  if (paint.fields & Paint::Diffuse) material.diffuse = paint.diffuse;
  if (paint.fields & Paint::Specular) material.specular = paint.specular;
  if (paint.fields & Paint::Emission && paint.emission != Color()) material.emissive = paint.emission;
  material.alpha = std::clamp(paint.alpha, 0.f, 1.f);
  // Brings 0 to 128 down to 0 to 1: 64 gives 0.5, and 200 is held at 1.
  material.shininess = std::clamp(paint.shininess / 128, 0.f, 1.f);
  if (look.texture) {
    const Texture& texture = graph_.textures.at(*look.texture);
    material.picture = pictures_.at(*look.texture);
    material.repeats_s = texture.repeats_s, material.repeats_t = texture.repeats_t;
  }
  const uint16_t style = styles_->Of(std::move(material));
  if (look.texture) textured_.push_back({look, style});
  return style;
}

void Looks::PlaceTexture(const Look& look, SceneMesh& mesh) const {
  if (!look.texture) return;
  const Texture& texture = graph_.textures.at(*look.texture);
  // Changes the points in place, so it must run once for a mesh. With scale 2 and offset 0.25, 0.5
  // becomes 1.25.
  for (size_t i = 0; i + 1 < mesh.texture_points.size(); i += 2) {
    float* const point = &mesh.texture_points[i];
    point[0] = static_cast<float>(point[0] * texture.scale.x + texture.offset.x);
    point[1] = static_cast<float>(point[1] * texture.scale.y + texture.offset.y);
  }
}

}  // namespace kvn::kernel::jt
