#include "kernel/graphics/tables.h"

#include <cmath>
#include <functional>
#include <set>
#include <tuple>
#include <unordered_map>
#include <unordered_set>

#include "base/report.h"
#include "kernel/model/units.h"
#include "kernel/object/families.h"
#include "kernel/tessellation/tessellation.h"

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

// Who uses which places: models that may live side by side, and hosts.
struct GraphicsTables::Users {
  struct Place {
    uint32_t users = 0;
    heap::Family last = kNobody;  // that asked for it
  };
  struct Places {
    std::vector<Place> all;
    std::set<uint32_t> free;
    bool has_new_free = false;
    bool IsFree(uint32_t index) const { return index >= all.size() || !all[index].users; }
  };
  static constexpr heap::Family kNobody = ~0u;

  // False when it is known.
  bool Add(const void* table, uint32_t index, heap::Family family) {
    auto& all = places[table].all;
    if (index >= all.size()) all.resize(index + 1);
    if (all[index].last == family) return false;
    all[index].last = family;
    if (!used[family].emplace(table, index).second) return false;
    return ++all[index].users;
  }

  std::unordered_map<const void*, Places> places;  // of each table
  struct HashPlace {
    size_t operator()(const std::pair<const void*, uint32_t>& place) const {
      return std::hash<const void*>()(place.first) + place.second;
    }
  };
  std::unordered_map<heap::Family, std::unordered_set<std::pair<const void*, uint32_t>, HashPlace>> used;
};

GraphicsTables::GraphicsTables() : known_(std::make_unique<Known>()), users_(std::make_unique<Users>()) {}
GraphicsTables::~GraphicsTables() = default;

uint32_t GraphicsTables::AddColor(Color color) {
  color = {Clamped(color.red), Clamped(color.green), Clamped(color.blue)};
  const std::lock_guard lock(tables_mutex);
  if (const auto known = known_->colors.find(color); known != known_->colors.end())
    return 3 * Used(&colors_, known->second / 3);
  const uint32_t place = TakePlace(&colors_, color_count(), nullptr);
  if (place == color_count()) colors_.Append(color);
  else colors_[place] = color;
  known_->colors.emplace(color, 3 * place);
  return 3 * Used(&colors_, place);
}

const Color* GraphicsTables::ColorAt(uint32_t index) const {
  return index % 3 == 0 && index / 3 < colors_.size() ? &colors_[index / 3] : nullptr;
}

template <class Values, class Entry, class Index, class Make>
uint32_t GraphicsTables::AddOnce(const Values& values, Table<Entry>& table, Index& known, Make&& make) {
  const std::lock_guard lock(tables_mutex);
  if (const auto found = known.find(values); found != known.end()) return Used(&table, found->second);
  if constexpr (std::is_same_v<Entry, LineStyle> || std::is_same_v<Entry, PhysicalMaterial>)  // indexes have 16 bits
    if (table.size() == Graphics::kNone && users_->places[&table].free.empty()) return Graphics::kNone;
  const uint32_t index = table.Add(make());
  known.emplace(values, index);
  return index;
}

uint16_t GraphicsTables::AddStyle(const Style& style) {
  const auto index =
      static_cast<uint16_t>(AddOnce(style, styles, known_->styles, [&] { return Make<LineStyle>(style); }));
  if (index == Graphics::kNone && !std::exchange(reported_full_, true))
    Report(Severity::Warning, "More than 65535 different styles: further ones are left out");
  return index;
}

uint16_t GraphicsTables::AddPhysicalMaterial(const PhysicalMaterialValues& material) {
  const auto make = [&] { return Make<PhysicalMaterial>(material); };
  return static_cast<uint16_t>(AddOnce(material, physical_materials, known_->physical_materials, make));
}

const Style* GraphicsTables::StyleAt(uint32_t index) const {
  const LineStyle* style = styles.At(index);
  return style ? &style->values : nullptr;
}

uint32_t GraphicsTables::AddMaterial(const MaterialValues& material, std::string_view name) {
  return AddOnce(NamedMaterial{material, std::string(name)}, materials, known_->materials, [&] {
    auto entry = Make<Material>(material);
    if (!name.empty()) entry->set_name(std::string(name));
    return entry;
  });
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
  return AddOnce(pattern, line_patterns, known_->line_patterns, [&] { return Make<LinePattern>(pattern); });
}

uint32_t GraphicsTables::AddPicture(PictureValues picture) { return pictures.Add(Make<Picture>(std::move(picture))); }

uint32_t GraphicsTables::AddTextureDefinition(TextureDefinitionValues definition) {
  const auto make = [&] { return Make<TextureDefinition>(definition); };
  return AddOnce(definition, texture_definitions, known_->texture_definitions, make);
}

uint32_t GraphicsTables::AddTextureApplication(TextureApplicationValues application) {
  const auto make = [&] { return Make<TextureApplication>(application); };
  return AddOnce(application, materials, known_->texture_applications, make);
}

void GraphicsTables::ConvertPictures(bool keep_raw) {
  const std::lock_guard lock(tables_mutex);  // other threads may free some
  reported_full_ = false;                    // each load that loses styles says so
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

void GiveToTables(const Entity& entry) {
  heap::GiveToProcess(&entry);
  for (const auto& attribute : entry.attributes()) heap::GiveToProcess(attribute.get());
  if (const auto* const texture = As<TextureDefinition>(&entry)) {
    heap::GiveToProcess(texture->values.transformation.get());
    heap::GiveToProcess(texture->values.operator_transformation.get());
  }
  if (const auto* const pattern = As<VPicturePattern>(&entry)) heap::GiveToProcess(pattern->tessellation.get());
}

// --- who uses what

uint32_t GraphicsTables::TakePlace(const void* table, uint32_t size, const Entity* entry) {
  uint32_t first = 0;  // a texture application stands behind what it is put on
  if (const auto* const texture = As<TextureApplication>(entry))
    for (const uint32_t below : {texture->values.material, texture->values.next})
      if (below != kNoIndex) first = std::max(first, below + 1);
  auto& places = users_->places[table].free;
  const auto free = places.lower_bound(first);
  const uint32_t place = free == places.end() ? size : *free;
  if (place < size) places.erase(free);
  if (table == &pictures) new_pictures_.push_back(place);
  return place;
}

uint32_t GraphicsTables::Used(const void* table, uint32_t index) {
  const heap::Family family = heap::FamilyOfCall();
  if (users_->Add(table, index, family)) UseNamed(table, index, family);
  return index;
}

void GraphicsTables::Use(const void* table, uint32_t index) {
  const std::lock_guard lock(tables_mutex);
  if (!IsFree(table, index)) Used(table, index);
}

void GraphicsTables::Keep(const void* table, uint32_t index) {
  const std::lock_guard lock(tables_mutex);
  if (!IsFree(table, index) && users_->Add(table, index, heap::kProcess)) UseNamed(table, index, heap::kProcess);
}

bool GraphicsTables::IsFree(const void* table, uint32_t index) const { return users_->places[table].IsFree(index); }

// What an entry names is used by whoever uses the entry.
void GraphicsTables::UseNamed(const void* table, uint32_t index, heap::Family family) {
  const auto use = [&](const void* other, uint32_t named) {
    if (!IsFree(other, named) && users_->Add(other, named, family)) UseNamed(other, named, family);
  };
  const auto use_color = [&](uint32_t color) {
    if (color != kNoIndex) use(&colors_, color / 3);
  };
  const auto use_paint = [&](bool is_material, uint32_t paint) {
    if (is_material) use(&materials, paint);
    else use_color(paint);
  };
  if (table == &styles) {
    const Style& style = styles.At(index)->values;
    use_paint(style.has_material, style.color);
    use(style.has_fill_pattern ? static_cast<const void*>(&fill_patterns) : &line_patterns, style.pattern);
  } else if (table == &materials) {
    if (const auto* const material = As<Material>(materials.At(index))) {
      const MaterialValues& values = material->values;
      for (const uint32_t color : {values.ambient, values.diffuse, values.emissive, values.specular}) use_color(color);
    } else if (const auto* const texture = As<TextureApplication>(materials.At(index))) {
      use(&materials, texture->values.material);
      use(&materials, texture->values.next);
      use(&texture_definitions, texture->values.definition);
    }
  } else if (table == &texture_definitions) {
    use(&pictures, texture_definitions.At(index)->values.picture);
  } else if (table == &fill_patterns) {
    const FillPattern* const pattern = fill_patterns.At(index);
    use(&fill_patterns, pattern->next);
    if (const auto* const dots = As<DottingPattern>(pattern)) use_color(dots->color);
    if (const auto* const solid = As<SolidPattern>(pattern)) use_paint(solid->has_material, solid->color);
    if (const auto* const hatching = As<HatchingPattern>(pattern))
      for (const HatchLines& lines : hatching->lines) use(&styles, lines.style);
  }
}

// Step: between the indexes of two neighbours.
template <class List, class... Index>
void GraphicsTables::FreeUnused(const void* table, List& list, [[maybe_unused]] uint32_t step, Index&... known) {
  Users::Places& places = users_->places[table];
  if (!std::exchange(places.has_new_free, false)) return;
  (std::erase_if(known, [&](const auto& entry) { return places.IsFree(entry.second / step); }), ...);
  uint32_t size = list.size();
  while (size > 0 && places.IsFree(size - 1)) places.free.erase(--size);
  list.Shrink(size);
  places.all.resize(std::min<size_t>(places.all.size(), size));
}

void GraphicsTables::FreeUnused() {
  const std::lock_guard lock(tables_mutex);
  for (const auto& [family, heir] : heap::TakeEndedFamilies()) {
    const auto used = users_->used.extract(family);
    if (!used) continue;
    for (const auto& [table, index] : used.mapped()) {
      Users::Places& places = users_->places[table];
      Users::Place& place = places.all[index];
      const bool is_inherited = heir != heap::kProcess && users_->used[heir].emplace(table, index).second;
      if (place.last == family) place.last = Users::kNobody;
      if (is_inherited || --place.users > 0) continue;
      places.free.insert(index);
      places.has_new_free = true;
      // What is large goes at once. The rest stays until the place is needed: somebody may list the whole table.
      if (table == &pictures) pictures.Replace(index, Make<Picture>(PictureValues{PictureFormat::RawRgb, {}}));
      if (table == &fill_patterns) fill_patterns.Replace(index, Make<SolidPattern>());
    }
  }
  FreeUnused(&colors_, colors_, 3, known_->colors);
  const auto free = [&](auto& table, auto&... known) { FreeUnused(&table, table.entries_, 1, known...); };
  free(styles, known_->styles);
  free(materials, known_->materials, known_->texture_applications);
  free(physical_materials, known_->physical_materials);
  free(line_patterns, known_->line_patterns);
  free(pictures);
  free(texture_definitions, known_->texture_definitions);
  free(fill_patterns);
}

std::vector<uint32_t> GraphicsTables::TakeNewPictures() {
  const std::lock_guard lock(tables_mutex);
  return std::exchange(new_pictures_, {});
}

void GraphicsTables::Flush() {
  const std::lock_guard lock(tables_mutex);
  FreeUnused();
  if (heap::LiveCount() > CountObjects()) return;
  reported_full_ = false;
  *known_ = {};
  *users_ = {};
  new_pictures_.clear();
  colors_.Shrink(0);
  const auto empty = [](auto&... tables) { (tables.entries_.Shrink(0), ...); };
  empty(styles, materials, physical_materials, line_patterns, pictures, texture_definitions, fill_patterns);
}

GraphicsTables& Tables() {
  static const auto& tables = *new Ref<GraphicsTables>(new GraphicsTables);  // outlives every static object
  return *tables;
}

}  // namespace kvn::kernel
