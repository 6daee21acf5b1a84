#include "kernel/graphics/tables.h"

#include <cmath>
#include <functional>
#include <tuple>
#include <unordered_map>

#include "base/report.h"
#include "kernel/model/units.h"

namespace kvn::kernel {
namespace {

float Clamped(float component) { return component > 0 ? std::min(component, 1.0f) : 0; }

// Applies a change to the style that an entity has, or to an empty one.
template <class Change>
void ChangeStyle(GraphicEntity& entity, Change&& change) {
  const Graphics* graphics = entity.graphics();
  const Style* own = graphics ? Tables().StyleAt(graphics->style) : nullptr;
  Style style = own ? *own : Style{};
  change(style);
  const uint16_t index = Tables().AddStyle(style);
  if (index != Graphics::kNone) entity.EditGraphics().style = index;
}

// Adds to a table whose indexes have 16 bits.
template <class Values, class Entry, class Known>
uint16_t AddShort(const Values& values, Table<Entry>& table, Known& known) {
  const std::lock_guard lock(tables_mutex);
  if (const auto found = known.find(values); found != known.end()) return static_cast<uint16_t>(found->second);
  if (table.size() == Graphics::kNone) return Graphics::kNone;
  const uint32_t index = table.Add(Make<Entry>(values));
  known.emplace(values, index);
  return static_cast<uint16_t>(index);
}

Style Colored(Style style, Color color, float alpha) {
  style.has_material = false;
  style.color = Tables().AddColor(color);
  style.has_transparency = alpha < 1;
  style.transparency = static_cast<uint8_t>(std::lround(Clamped(alpha) * 255));
  return style;
}

struct NamedMaterial {
  MaterialValues values;
  std::string name;
  bool operator==(const NamedMaterial&) const = default;
};

auto Fields(const TextureDefinitionValues& t) {
  return std::tie(t.picture, t.dimension, t.mapping_type, t.mapping_operator, t.operator_transformation,
                  t.mapping_attributes, t.attribute_intensities, t.attribute_components, t.function, t.blend,
                  t.applying_mode, t.wrapping_s, t.wrapping_t, t.transformation);
}
auto Fields(const TextureApplicationValues& t) {
  return std::tie(t.material, t.definition, t.uv_coordinates, t.vector, t.next);
}
struct Equal {
  template <class Values>
  bool operator()(const Values& a, const Values& b) const {
    if constexpr (requires { Fields(a); }) return Fields(a) == Fields(b);
    else return a == b;
  }
};

struct Hash : HashValues {
  using HashValues::operator();
  size_t operator()(const NamedMaterial& material) const {
    return (*this)(material.values) ^ std::hash<std::string>()(material.name);
  }
  size_t operator()(const TextureDefinitionValues& texture) const {
    return std::hash<uint64_t>()(uint64_t{texture.picture} << 32 | texture.mapping_attributes);
  }
  size_t operator()(const TextureApplicationValues& texture) const {
    return std::hash<uint64_t>()(uint64_t{texture.material} << 32 | texture.definition);
  }
};

template <class Values>
using Indexes = std::unordered_map<Values, uint32_t, Hash, Equal>;

}  // namespace

struct GraphicsTables::Known {
  Indexes<Color> colors;
  Indexes<Style> styles;
  Indexes<NamedMaterial> materials;
  Indexes<PhysicalMaterialValues> physical_materials;
  Indexes<LinePatternValues> line_patterns;
  Indexes<TextureDefinitionValues> texture_definitions;
  Indexes<TextureApplicationValues> texture_applications;
};

void SetColor(GraphicEntity& entity, Color color) {
  ChangeStyle(entity, [&](Style& style) {
    style.has_material = false;
    style.color = Tables().AddColor(color);
  });
}

void SetColor(GraphicEntity& entity, Color color, float alpha) {
  ChangeStyle(entity, [&](Style& style) { style = Colored(style, color, alpha); });
}

void SetTransparency(GraphicEntity& entity, uint8_t transparency) {
  ChangeStyle(entity, [&](Style& style) {
    style.has_transparency = true;
    style.transparency = transparency;
  });
}

void SetMaterial(GraphicEntity& entity, uint32_t material) {
  ChangeStyle(entity, [&](Style& style) {
    style.has_material = true;
    style.color = material;
  });
}

void SetPhysicalMaterial(GraphicEntity& entity, const PhysicalMaterialValues& material) {
  entity.EditGraphics().physical_material = Tables().AddPhysicalMaterial(material);
}

void SetLineWidth(GraphicEntity& entity, float width) {
  ChangeStyle(entity, [&](Style& style) { style.width = width; });
}

void SetLayer(GraphicEntity& entity, uint16_t layer) { entity.EditGraphics().layer = layer; }

void SetShow(GraphicEntity& entity, bool show) {
  uint16_t& behaviour = entity.EditGraphics().behaviour;
  behaviour = static_cast<uint16_t>(show ? behaviour | GraphicsBehaviourShow : behaviour & ~GraphicsBehaviourShow);
}

uint16_t StyleOf(Color color, float alpha) { return Tables().AddStyle(Colored({}, color, alpha)); }

std::optional<Color> ColorOf(const Style& style) {
  const GraphicsTables& tables = Tables();
  const Material* material = style.has_material ? tables.MaterialAt(style.color) : nullptr;
  if (style.has_material && !material) return std::nullopt;
  const Color* color = tables.ColorAt(material ? material->values.diffuse : style.color);
  // Lines and lamps of some programs are black, but shine.
  if (material && (!color || *color == Color()))
    if (const Color* const light = tables.ColorAt(material->values.emissive)) color = light;
  return color ? std::optional(*color) : std::nullopt;
}

GraphicsTables::GraphicsTables() : known_(std::make_unique<Known>()) {}
GraphicsTables::~GraphicsTables() = default;

uint32_t GraphicsTables::AddColor(Color color) {
  color = {Clamped(color.red), Clamped(color.green), Clamped(color.blue)};
  const std::lock_guard lock(tables_mutex);
  const auto [known, is_new] = known_->colors.try_emplace(color, color_count() * 3);
  if (is_new) colors_.Append(color);
  return known->second;
}

const Color* GraphicsTables::ColorAt(uint32_t index) const {
  return index % 3 == 0 && index / 3 < colors_.size() ? &colors_[index / 3] : nullptr;
}

uint16_t GraphicsTables::AddStyle(const Style& style) {
  const uint16_t index = AddShort(style, styles, known_->styles);
  if (index == Graphics::kNone && !std::exchange(reported_full_, true))
    Report(Severity::Warning, "More than 65535 different styles: further ones are left out");
  return index;
}

uint16_t GraphicsTables::AddPhysicalMaterial(const PhysicalMaterialValues& material) {
  return AddShort(material, physical_materials, known_->physical_materials);
}

const Style* GraphicsTables::StyleAt(uint32_t index) const {
  const LineStyle* style = styles.At(index);
  return style ? &style->values : nullptr;
}

uint32_t GraphicsTables::AddMaterial(const MaterialValues& material, std::string_view name) {
  const std::lock_guard lock(tables_mutex);
  const auto [known, is_new] = known_->materials.try_emplace({material, std::string(name)}, materials.size());
  if (is_new) {
    auto entry = Make<Material>(material);
    if (!name.empty()) entry->set_name(std::string(name));
    materials.Add(std::move(entry));
  }
  return known->second;
}

const Material* GraphicsTables::MaterialAt(uint32_t index) const {
  const Entity* entry = materials.At(index);
  // An application can only stand on what was there before it, so that no chain is endless.
  while (const auto* texture = As<TextureApplication>(entry)) {
    if (texture->values.material >= index) return nullptr;
    index = texture->values.material;
    entry = materials.At(index);
  }
  return As<Material>(entry);
}

uint32_t GraphicsTables::AddLinePattern(const LinePatternValues& pattern) {
  const std::lock_guard lock(tables_mutex);
  const auto [known, is_new] = known_->line_patterns.try_emplace(pattern, line_patterns.size());
  if (is_new) line_patterns.Add(Make<LinePattern>(pattern));
  return known->second;
}

uint32_t GraphicsTables::AddPicture(PictureValues picture) { return pictures.Add(Make<Picture>(std::move(picture))); }

uint32_t GraphicsTables::AddTextureDefinition(TextureDefinitionValues definition) {
  const std::lock_guard lock(tables_mutex);
  const auto [known, is_new] = known_->texture_definitions.try_emplace(definition, texture_definitions.size());
  if (is_new) texture_definitions.Add(Make<TextureDefinition>(std::move(definition)));
  return known->second;
}

uint32_t GraphicsTables::AddTextureApplication(TextureApplicationValues application) {
  const std::lock_guard lock(tables_mutex);
  const auto [known, is_new] = known_->texture_applications.try_emplace(application, materials.size());
  if (is_new) materials.Add(Make<TextureApplication>(std::move(application)));
  return known->second;
}

void GraphicsTables::ConvertPictures(bool keep_raw) {
  reported_full_ = false;  // each load that loses styles says so
  for (uint32_t i = 0; i < pictures.size(); ++i) {
    const Picture& picture = *pictures.At(i);
    const PictureFormat format = picture.values.format;
    if (format == PictureFormat::Png || format == PictureFormat::Jpg || (keep_raw && IsRaw(format))) continue;
    auto png = Convert(picture.values, PictureFormat::Png);
    auto replacement = Make<Picture>(png ? std::move(*png) : PictureValues{PictureFormat::RawRgb, {}});
    if (!picture.name().empty()) replacement->set_name(picture.name());
    pictures.Replace(i, std::move(replacement));
  }
}

// The tables of the process and their entries. What hangs on an entry besides is left out: then the tables stay as they
// are.
size_t GraphicsTables::CountObjects() const {
  size_t count = 1 + Measures().size() + styles.size() + materials.size() + physical_materials.size() +
                 line_patterns.size() + pictures.size() + texture_definitions.size() + fill_patterns.size();
  for (uint32_t i = 0; i < texture_definitions.size(); ++i)
    count += texture_definitions.At(i)->values.transformation ? 1 : 0;
  return count;
}

void GraphicsTables::KeepMaterial(uint32_t index) {
  while (materials.At(index)) {
    Keep(&materials, index);
    const auto* const texture = As<TextureApplication>(materials.At(index));
    const auto* const definition = texture ? texture_definitions.At(texture->values.definition) : nullptr;
    if (!definition) return;
    Keep(&texture_definitions, texture->values.definition);
    if (pictures.At(definition->values.picture)) Keep(&pictures, definition->values.picture);
    if (texture->values.next >= index) return;
    index = texture->values.next;
  }
}

void GraphicsTables::Flush() {
  const std::lock_guard lock(tables_mutex);
  if (heap::LiveCount() > CountObjects()) return;
  has_host_entries = false;
  kept_.clear();
  FlushModels();
}

void GraphicsTables::FlushModels() {
  const std::lock_guard lock(tables_mutex);
  if (heap::LiveCount() > CountObjects()) return;
  reported_full_ = false;
  if (!has_host_entries) colors_.Shrink(0), known_->colors.clear();
  const auto shrink = [&](auto& table, auto&... known) {
    table.Shrink(kept_[&table]);
    (std::erase_if(known, [&](const auto& entry) { return entry.second >= table.size(); }), ...);
  };
  shrink(styles, known_->styles);
  shrink(materials, known_->materials, known_->texture_applications);
  shrink(physical_materials, known_->physical_materials);
  shrink(line_patterns, known_->line_patterns);
  shrink(pictures);
  shrink(texture_definitions, known_->texture_definitions);
  shrink(fill_patterns);
}

GraphicsTables& Tables() {
  static const auto& tables = *new Ref<GraphicsTables>(new GraphicsTables);  // outlives every static object
  return *tables;
}

}  // namespace kvn::kernel
