// The colours, styles, materials, patterns, pictures and textures of all models of the process.
//
// Entities refer to them by index. Equal colours, styles, materials and line patterns are stored once, and adding one
// costs a hash look-up. Indexes from files and hosts are safe: a bad one finds nothing. Several threads may add, and read
// what their models use; to read the rest takes tables_mutex.
//
// Entries keep their places while any model is open, since hosts keep indexes. But some model may always be open: so a
// table with very many entries frees the places of those that no model uses any more (see kernel/object/families.h), and
// pictures are emptied with the last model that uses them.
//
// A reader that only wants to colour something says so:
//
//   SetColor(face, {0.8f, 0.1f, 0.1f});
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/stable_list.h"
#include "kernel/graphics/pattern.h"
#include "kernel/graphics/style.h"
#include "kernel/graphics/texture.h"
#include "kernel/pictures/picture.h"

namespace kvn::kernel {

// --- what readers and writers need most

// Change one thing of an entity's own graphics and leave the others.
void SetColor(GraphicEntity& entity, Color color);
void SetColor(GraphicEntity& entity, Color color, float alpha);     // 1 is opaque, and leaves no transparency behind
void SetTransparency(GraphicEntity& entity, uint8_t transparency);  // 255 is opaque
void SetMaterial(GraphicEntity& entity, uint32_t material);         // or a texture application
void SetPhysicalMaterial(GraphicEntity& entity, const PhysicalMaterialValues& material);
void SetLineWidth(GraphicEntity& entity, float width);
void SetLayer(GraphicEntity& entity, uint16_t layer);
void SetShow(GraphicEntity& entity, bool show);

// The style of a plain colour, for what has a style index and is no entity (faces of a tessellation).
uint16_t StyleOf(Color color, float alpha = 1);

// The colour a style shows: that of its material when it has one. None when it leaves the colour open.
std::optional<Color> ColorOf(const Style& style);

// --- the tables

// Whoever adds to a table, or looks for what it has, holds this.
inline std::recursive_mutex tables_mutex;

// A list in which places can become free.
template <class T>
class Places {
 public:
  uint32_t size() const { return list_.size(); }
  T* At(uint32_t index) const { return index < size() ? &list_[index] : nullptr; }
  bool IsFull(uint32_t limit) const { return free_.empty() && size() >= limit; }

  // Not before the given place.
  uint32_t Add(T value, uint32_t first = 0) {
    const auto free = free_.lower_bound(first);
    if (free == free_.end()) return list_.Append(std::move(value)), size() - 1;
    const uint32_t place = *free;
    free_.erase(free);
    return list_[place] = std::move(value), place;
  }

  // Where nothing new stands at the place yet, it isn't free any more.
  void Take(uint32_t index) { free_.erase(index); }

  template <class IsUnused>
  void Free(const IsUnused& is_unused) {
    free_.clear();
    uint32_t size = this->size();
    while (size > 0 && is_unused(size - 1)) --size;
    list_.Shrink(size);
    for (uint32_t i = 0; i < size; ++i)
      if (is_unused(i)) free_.insert(free_.end(), i);
  }

 private:
  StableList<T> list_;
  std::set<uint32_t> free_;  // whose values stay until the place is needed
};

template <class Entry>
class Table {
 public:
  uint32_t size() const { return entries_.size(); }
  // Null for an index that names nothing.
  Entry* At(uint32_t index) const {
    const Ref<Entry>* const entry = entries_.At(index);
    return entry ? entry->get() : nullptr;
  }
  uint32_t Add(Ref<Entry> entry);
  void Replace(uint32_t index, Ref<Entry> entry);
  // For an index that a host got from somewhere: what the call makes of it may live longer than its first user.
  void Use(uint32_t index);

 private:
  friend class GraphicsTables;
  static uint64_t ThingAt(uint32_t index) { return static_cast<uint64_t>(Entry::kKind) << 32 | index; }
  Places<Ref<Entry>> entries_;
};

class GraphicsTables final : public Of<Object, Kind::GraphicsTables> {
 public:
  GraphicsTables();
  ~GraphicsTables() override;

  // A colour's index is the position of its red component among all components: 0, 3, 6, ...
  uint32_t AddColor(Color color);
  const Color* ColorAt(uint32_t index) const;
  uint32_t color_count() const { return colors_.size(); }

  // Details are the name and attributes that an entry has in its file. Several models may show the entry: it keeps those
  // that it has, and other ones get an entry of their own.
  uint16_t AddStyle(const Style& style, const Entity* details = nullptr);  // Graphics::kNone when the table is full
  const Style* StyleAt(uint32_t index) const;

  // For a texture application the material that it is put on; null when there is none.
  const Material* MaterialAt(uint32_t index) const;
  uint32_t AddMaterial(const MaterialValues& material, std::string_view name = {}, const Entity* details = nullptr);
  // A material as hosts read it: light that its file says nothing of is none, and has a colour like all others.
  MaterialValues Complete(MaterialValues material);
  uint16_t AddPhysicalMaterial(const PhysicalMaterialValues& material);  // Graphics::kNone when the table is full
  uint32_t AddLinePattern(const LinePatternValues& pattern, const Entity* details = nullptr);
  uint32_t AddPicture(PictureValues picture);
  uint32_t AddTextureDefinition(TextureDefinitionValues definition);
  uint32_t AddTextureApplication(TextureApplicationValues application);

  // The same index for equal pictures of the same name.
  uint32_t AddSharedPicture(PictureValues picture, std::string_view name = {});
  // Every consumer shows PNG, JPEG and plain pixels: others become PNG, or empty where they can't be read.
  void ConvertPicture(uint32_t index);
  // The pictures that the thread added since it last asked.
  static std::vector<uint32_t> TakeNewPictures();

  // A host has added an entry, and keeps its index with or without a model.
  template <class Entry>
  void Keep(const Table<Entry>& table, uint32_t index) {
    Keep(table.ThingAt(index));
  }
  void KeepColor(uint32_t index) { Keep(ColorThing(index)); }

  // After a model is closed.
  void FreeUnused();
  // Empties the tables when nothing is left that could refer to them, and does nothing otherwise.
  void Flush();

  Table<LineStyle> styles;
  Table<Entity> materials;                     // Material or TextureApplication
  Table<PhysicalMaterial> physical_materials;  // named by Graphics::physical_material
  Table<LinePattern> line_patterns;
  Table<Picture> pictures;
  Table<TextureDefinition> texture_definitions;
  Table<FillPattern> fill_patterns;

 private:
  template <class Entry>
  friend class Table;
  // What is used is an entry of a table: its kind and its index.
  static uint64_t ColorThing(uint32_t index) { return static_cast<uint64_t>(kKind) << 32 | index / 3; }
  void Use(uint64_t thing);
  void Keep(uint64_t thing);
  std::unordered_set<uint64_t> UsedThings() const;
  size_t CountObjects() const;
  template <class Values, class Entry, class Index, class Make>
  uint32_t AddOnce(const Values& values, const Entity* details, Table<Entry>& table, Index& known, Make&& make,
                   uint32_t limit = kNoIndex);

  Places<Color> colors_;
  struct Known;  // the indexes of what is in the tables, by its values
  std::unique_ptr<Known> known_;
  std::unordered_set<uint64_t> kept_;  // by hosts, or made outside of their calls
};

// The tables of the process.
GraphicsTables& Tables();

}  // namespace kvn::kernel
