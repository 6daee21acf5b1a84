#include "kernel/graphics/tables.h"

#include <cmath>
#include <functional>
#include <tuple>
#include <unordered_map>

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
auto Fields(const PictureValues& p) { return std::tie(p.format, p.width, p.height, p.bytes); }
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

// Whether an entry has a name and attributes, where others are to be known of it.
bool SaysAll(const Entity& entry, const Entity* details) {
  const auto is_same = [](const auto& a, const auto& b) { return *a == *b; };
  return !details || !details->HasDetails() ||
         (entry.name() == details->name() && std::ranges::equal(entry.attributes(), details->attributes(), is_same));
}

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
  std::unordered_map<size_t, uint32_t> pictures;  // shared ones, by the hash of their bytes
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
  const auto known = known_->colors.find(color);
  const uint32_t place = known != known_->colors.end() ? known->second : colors_.Add(color);
  if (known == known_->colors.end()) known_->colors.emplace(color, place);
  Use(ColorThing(3 * place));
  return 3 * place;
}

const Color* GraphicsTables::ColorAt(uint32_t index) const { return index % 3 == 0 ? colors_.At(index / 3) : nullptr; }

template <class Values, class Entry, class Index, class Make>
uint32_t GraphicsTables::AddOnce(const Values& values, const Entity* details, Table<Entry>& table, Index& known,
                                 Make&& make, uint32_t limit) {
  const std::lock_guard lock(tables_mutex);
  const bool is_full = table.entries_.IsFull(limit);
  const auto found = known.find(values);
  if (found != known.end() && (is_full || SaysAll(*table.At(found->second), details)))
    return Use(table.ThingAt(found->second)), found->second;
  if (is_full) return kNoIndex;
  auto entry = make();
  if (details) entry->CopyDetails(*details);
  const uint32_t index = table.Add(std::move(entry));
  known.insert_or_assign(values, index);
  return index;
}

namespace {

// For tables whose indexes have 16 bits: Graphics::kNone when they are full.
uint16_t Short(uint32_t index, const char* what) {
  thread_local uint64_t last_call = ~uint64_t{0};
  if (index == kNoIndex && std::exchange(last_call, heap::Call::Number()) != heap::Call::Number())
    Report(Severity::Warning, std::string("More than 65535 different ") + what + ": further ones are left out");
  return static_cast<uint16_t>(index);
}

}  // namespace

uint16_t GraphicsTables::AddStyle(const Style& style, const Entity* details) {
  const auto make = [&] { return Make<LineStyle>(style); };
  return Short(AddOnce(style, details, styles, known_->styles, make, Graphics::kNone), "styles");
}

uint16_t GraphicsTables::AddPhysicalMaterial(const PhysicalMaterialValues& material) {
  const auto make = [&] { return Make<PhysicalMaterial>(material); };
  return Short(AddOnce(material, nullptr, physical_materials, known_->physical_materials, make, Graphics::kNone),
               "physical materials");
}

const Style* GraphicsTables::StyleAt(uint32_t index) const {
  const LineStyle* style = styles.At(index);
  return style ? &style->values : nullptr;
}

uint32_t GraphicsTables::AddMaterial(const MaterialValues& material, std::string_view name, const Entity* details) {
  Complete(material);  // whoever lists the colours finds all of them
  return AddOnce(NamedMaterial{material, std::string(name)}, details, materials, known_->materials, [&] {
    auto entry = Make<Material>(material);
    if (!name.empty()) entry->set_name(std::string(name));
    return entry;
  });
}

MaterialValues GraphicsTables::Complete(MaterialValues material) {
  for (uint32_t* const color : {&material.ambient, &material.emissive, &material.specular})
    if (*color == kNoIndex) *color = AddColor({});
  return material;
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

uint32_t GraphicsTables::AddLinePattern(const LinePatternValues& pattern, const Entity* details) {
  return AddOnce(pattern, details, line_patterns, known_->line_patterns, [&] { return Make<LinePattern>(pattern); });
}

uint32_t GraphicsTables::AddPicture(PictureValues picture) { return pictures.Add(Make<Picture>(std::move(picture))); }

uint32_t GraphicsTables::AddTextureDefinition(TextureDefinitionValues definition) {
  const auto make = [&] { return Make<TextureDefinition>(definition); };
  return AddOnce(definition, nullptr, texture_definitions, known_->texture_definitions, make);
}

uint32_t GraphicsTables::AddTextureApplication(TextureApplicationValues application) {
  const auto make = [&] { return Make<TextureApplication>(application); };
  return AddOnce(application, nullptr, materials, known_->texture_applications, make);
}

uint32_t GraphicsTables::AddSharedPicture(PictureValues picture, std::string_view name) {
  const std::lock_guard lock(tables_mutex);
  const size_t hash =
      std::hash<std::string_view>()({reinterpret_cast<const char*>(picture.bytes.data()), picture.bytes.size()});
  if (const auto known = known_->pictures.find(hash); known != known_->pictures.end()) {
    const Picture& other = *pictures.At(known->second);
    if (Fields(other.values) == Fields(picture) && other.name() == name && other.attributes().empty())
      return Use(pictures.ThingAt(known->second)), known->second;
  }
  const uint32_t index = AddPicture(std::move(picture));
  known_->pictures.insert_or_assign(hash, index);
  if (!name.empty()) pictures.At(index)->set_name(std::string(name));
  return index;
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

// --- the entries of a table

namespace {

thread_local std::vector<uint32_t> new_pictures;

// What a table holds keeps no family alive.
void GiveToTables(const Entity& entry) {
  heap::GiveToProcess(&entry);
  for (const auto& attribute : entry.attributes()) heap::GiveToProcess(attribute.get());
  if (const auto* const texture = As<TextureDefinition>(&entry)) {
    heap::GiveToProcess(texture->values.transformation.get());
    heap::GiveToProcess(texture->values.operator_transformation.get());
  }
  if (const auto* const pattern = As<VPicturePattern>(&entry)) heap::GiveToProcess(pattern->tessellation.get());
}

// A texture application stands behind what it is put on.
uint32_t FirstPlaceFor(const Entity& entry) {
  uint32_t first = 0;
  if (const auto* const texture = As<TextureApplication>(&entry))
    for (const uint32_t below : {texture->values.material, texture->values.next})
      if (below != kNoIndex) first = std::max(first, below + 1);
  return first;
}

}  // namespace

template <class Entry>
uint32_t Table<Entry>::Add(Ref<Entry> entry) {
  const std::lock_guard lock(tables_mutex);
  GiveToTables(*entry);
  const uint32_t first = FirstPlaceFor(*entry);
  const uint32_t index = entries_.Add(std::move(entry), first);
  if constexpr (std::is_same_v<Entry, Picture>) new_pictures.push_back(index);
  Tables().Use(ThingAt(index));
  return index;
}

template <class Entry>
void Table<Entry>::Replace(uint32_t index, Ref<Entry> entry) {
  const std::lock_guard lock(tables_mutex);
  GiveToTables(*entry);
  *entries_.At(index) = std::move(entry);
}

template <class Entry>
void Table<Entry>::Use(uint32_t index) {
  const std::lock_guard lock(tables_mutex);
  entries_.Take(index);
  Tables().Use(ThingAt(index));
}

template class Table<LineStyle>;
template class Table<Entity>;
template class Table<PhysicalMaterial>;
template class Table<LinePattern>;
template class Table<Picture>;
template class Table<TextureDefinition>;
template class Table<FillPattern>;

void GraphicsTables::ConvertPicture(uint32_t index) {
  const Picture& picture = *pictures.At(index);
  const PictureFormat format = picture.values.format;
  if (format == PictureFormat::Png || format == PictureFormat::Jpg || IsRaw(format)) return;
  auto png = Convert(picture.values, PictureFormat::Png);
  auto replacement = Make<Picture>(png ? std::move(*png) : PictureValues{PictureFormat::RawRgb, {}});
  if (!picture.name().empty()) replacement->set_name(picture.name());
  pictures.Replace(index, std::move(replacement));
}

std::vector<uint32_t> GraphicsTables::TakeNewPictures() { return std::exchange(new_pictures, {}); }

// --- what is still used

void GraphicsTables::Use(uint64_t thing) {
  if (!heap::Use(thing)) Keep(thing);
}

void GraphicsTables::Keep(uint64_t thing) {
  const std::lock_guard lock(tables_mutex);
  kept_.insert(thing);
}

// With all that these name.
std::unordered_set<uint64_t> GraphicsTables::UsedThings() const {
  std::unordered_set<uint64_t> used = heap::UsedThings();
  used.insert(kept_.begin(), kept_.end());
  std::vector<uint64_t> waiting(used.begin(), used.end());
  const auto use = [&](uint64_t thing) {
    if (used.insert(thing).second) waiting.push_back(thing);
  };
  const auto use_paint = [&](bool is_material, uint32_t paint) {
    use(is_material ? materials.ThingAt(paint) : ColorThing(paint));
  };
  while (!waiting.empty()) {
    const auto kind = static_cast<Kind>(waiting.back() >> 32);
    const auto index = static_cast<uint32_t>(waiting.back());
    waiting.pop_back();
    if (const Style* const style = kind == Kind::LineStyle ? StyleAt(index) : nullptr) {
      use_paint(style->has_material, style->color);
      use(style->has_fill_pattern ? fill_patterns.ThingAt(style->pattern) : line_patterns.ThingAt(style->pattern));
    } else if (kind == Kind::Entity) {
      if (const auto* const material = As<Material>(materials.At(index))) {
        const MaterialValues& values = material->values;
        for (const uint32_t color : {values.ambient, values.diffuse, values.emissive, values.specular})
          use(ColorThing(color));
      } else if (const auto* const texture = As<TextureApplication>(materials.At(index))) {
        use(materials.ThingAt(texture->values.material));
        use(materials.ThingAt(texture->values.next));
        use(texture_definitions.ThingAt(texture->values.definition));
      }
    } else if (kind == Kind::TextureDefinition) {
      if (const auto* const texture = texture_definitions.At(index)) use(pictures.ThingAt(texture->values.picture));
    } else if (const FillPattern* const pattern = kind == Kind::FillPattern ? fill_patterns.At(index) : nullptr) {
      use(fill_patterns.ThingAt(pattern->next));
      if (const auto* const dots = As<DottingPattern>(pattern)) use(ColorThing(dots->color));
      if (const auto* const solid = As<SolidPattern>(pattern)) use_paint(solid->has_material, solid->color);
      if (const auto* const hatching = As<HatchingPattern>(pattern))
        for (const HatchLines& lines : hatching->lines) use(styles.ThingAt(lines.style));
    }
  }
  return used;
}

void GraphicsTables::FreeUnused() {
  constexpr uint32_t kMany = 32768;
  const std::lock_guard lock(tables_mutex);
  const bool is_any_left = heap::HasFamilies();
  const std::unordered_set<uint64_t> used = UsedThings();
  const auto free = [&](auto& places, const auto& thing_at, auto&... known) {
    const auto is_unused = [&](uint32_t index) { return !used.contains(thing_at(index)); };
    (std::erase_if(known, [&](const auto& entry) { return is_unused(entry.second); }), ...);
    places.Free(is_unused);
  };
  const auto free_table = [&]<class Entry>(Table<Entry>& table, auto&... known) {
    if (!is_any_left || table.size() >= kMany) free(table.entries_, Table<Entry>::ThingAt, known...);
  };
  free_table(styles, known_->styles);
  free_table(materials, known_->materials, known_->texture_applications);
  free_table(physical_materials, known_->physical_materials);
  free_table(line_patterns, known_->line_patterns);
  free_table(pictures, known_->pictures);
  free_table(texture_definitions, known_->texture_definitions);
  free_table(fill_patterns);
  // Colours are small, and many things name them.
  const auto color_at = [](uint32_t place) { return ColorThing(3 * place); };
  if (!is_any_left) free(colors_, color_at, known_->colors);
  // Pictures are large.
  for (uint32_t i = 0; i < pictures.size(); ++i)
    if (!pictures.At(i)->values.bytes.empty() && !used.contains(pictures.ThingAt(i)))
      pictures.Replace(i, Make<Picture>(PictureValues{PictureFormat::RawRgb, {}}));
}

void GraphicsTables::Flush() {
  const std::lock_guard lock(tables_mutex);
  FreeUnused();
  if (heap::LiveCount() > CountObjects()) return;
  *known_ = {};
  kept_.clear();
  const auto empty = [](auto&... places) { (places.Free([](uint32_t) { return true; }), ...); };
  empty(colors_, styles.entries_, materials.entries_, physical_materials.entries_, line_patterns.entries_,
        pictures.entries_, texture_definitions.entries_, fill_patterns.entries_);
}

GraphicsTables& Tables() {
  static const auto& tables = *[] {
    auto* const made = new Ref<GraphicsTables>(new GraphicsTables);  // outlives every static object
    heap::GiveToProcess(made->get());
    return made;
  }();
  return *tables;
}

}  // namespace kvn::kernel
