// The colours, styles, materials, patterns, pictures and textures of all models of the process.
//
// Entities refer to them by index. Equal colours, styles, materials and line patterns are stored once, and adding one
// costs a hash look-up. Indexes from files and hosts are safe: a bad one finds nothing. Several threads may add and
// read.
//
// A host may have some model open all the time. So an entry counts the families of objects that asked for it (see
// kernel/object/families.h); when the last one is gone, its place is free for others.
//
// A reader that only wants to colour something says so:
//
//   SetColor(face, {0.8f, 0.1f, 0.1f});
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string_view>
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

template <class Entry>
class Table {
 public:
  uint32_t size() const { return entries_.size(); }
  // Null for an index that names nothing.
  Entry* At(uint32_t index) const { return index < entries_.size() ? entries_[index].get() : nullptr; }
  uint32_t Add(Ref<Entry> entry);
  void Replace(uint32_t index, Ref<Entry> entry);

 private:
  friend class GraphicsTables;
  StableList<Ref<Entry>> entries_;
};

// To be called when an entry got attributes after it was added: what a table holds keeps no family alive.
void GiveToTables(const Entity& entry);

class GraphicsTables final : public Of<Object, Kind::GraphicsTables> {
 public:
  GraphicsTables();
  ~GraphicsTables() override;

  // A colour's index is the position of its red component among all components: 0, 3, 6, ...
  uint32_t AddColor(Color color);
  const Color* ColorAt(uint32_t index) const;
  uint32_t color_count() const { return colors_.size(); }

  uint16_t AddStyle(const Style& style);  // Graphics::kNone when the table is full
  const Style* StyleAt(uint32_t index) const;

  // For a texture application the material that it is put on; null when there is none.
  const Material* MaterialAt(uint32_t index) const;
  uint32_t AddMaterial(const MaterialValues& material, std::string_view name = {});
  uint16_t AddPhysicalMaterial(const PhysicalMaterialValues& material);  // Graphics::kNone when the table is full
  uint32_t AddLinePattern(const LinePatternValues& pattern);
  uint32_t AddPicture(PictureValues picture);
  uint32_t AddTextureDefinition(TextureDefinitionValues definition);
  uint32_t AddTextureApplication(TextureApplicationValues application);

  // After a load: turns pictures into PNG that are neither that nor JPEG, so that every consumer can show them. One
  // that can't be read becomes an empty picture.
  void ConvertPictures(bool keep_raw);

  // The pictures that came since this was last asked.
  std::vector<uint32_t> TakeNewPictures();

  // A host names an entry that it got from somewhere: what the call makes of it may live longer than its first user.
  void Use(const void* table, uint32_t index);
  // A host has added an entry, and keeps its index with or without a model.
  void Keep(const void* table, uint32_t index);
  void KeepColor(uint32_t index) { Keep(&colors_, index / 3); }
  bool IsFree(const void* table, uint32_t index) const;

  // Frees what only models used that are gone.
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
  size_t CountObjects() const;
  uint32_t TakePlace(const void* table, uint32_t size, const Entity* entry);
  uint32_t Used(const void* table, uint32_t index);  // by the call; the same index
  template <class Values, class Entry, class Index, class Make>
  uint32_t AddOnce(const Values& values, Table<Entry>& table, Index& known, Make&& make);
  void UseNamed(const void* table, uint32_t index, uint32_t family);
  template <class List, class... Index>
  void FreeUnused(const void* table, List& list, uint32_t step, Index&... known);

  bool reported_full_ = false;
  StableList<Color> colors_;
  struct Known;  // the indexes of what is in the tables, by its values
  std::unique_ptr<Known> known_;
  struct Users;
  std::unique_ptr<Users> users_;
  std::vector<uint32_t> new_pictures_;
};

// The tables of the process.
GraphicsTables& Tables();

template <class Entry>
uint32_t Table<Entry>::Add(Ref<Entry> entry) {
  const std::lock_guard lock(tables_mutex);
  GiveToTables(*entry);
  const uint32_t index = Tables().TakePlace(this, size(), entry.get());
  if (index == size()) entries_.Append(std::move(entry));
  else entries_[index] = std::move(entry);
  return Tables().Used(this, index);
}

template <class Entry>
void Table<Entry>::Replace(uint32_t index, Ref<Entry> entry) {
  GiveToTables(*entry);
  entries_[index] = std::move(entry);
}

}  // namespace kvn::kernel
