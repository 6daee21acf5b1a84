// The global tables of colours, line patterns, styles and materials.
#include <kvnlibs/graphics.h>

#include "kernel/model/units.h"
#include "model/graphics_data.h"
#include "model/table_functions.h"

namespace kvn {

// This is the array that CopyArray fills in KVNGlobalGetGraphLinePatternData.
template <>
inline constexpr std::tuple kAllocated<KVNGraphLinePatternData>{&KVNGraphLinePatternData::m_pdLengths};

namespace {

// Styles have a none value of their own; the other tables here use kernel::kNoIndex. Passing the
// wrong one would make a missing style look like a bad index.
constexpr uint32_t kNoStyle = kernel::Graphics::kNone;

// The entry as an entity; the none value has a code of its own.
template <class Entry>
KVNResultCode GetFromIndex(const kernel::Table<Entry>& table, uint32_t index, KVNEntityHandle* entity, uint32_t none,
                           KVNResultCode when_none, KVNResultCode when_bad) noexcept {
  // The none value is sorted out before the table is searched, so the host can tell "no entry was
  // chosen" from "no such entry". On failure the host's handle is not written.
  return Enter([&] {
    Require(entity, KVN_INVALID_ENTITY_NULL);
    Require(index != none, when_none);
    // Held until the handle has been taken, so that the entry found cannot be displaced between
    // the two steps by another holder of the mutex.
    const std::lock_guard lock(kernel::tables_mutex);
    const Entry* entry = table.At(index);
    Require(entry, when_bad);
    *entity = HandleOf(entry);
  });
}

// Finds the entry of a given type at an index. It takes no lock itself, so the caller must hold
// tables_mutex. A type without a table gives null, just like an index without an entry.
const kernel::Object* FindEntry(uint32_t index, KVNEntityType type) {
  const kernel::GraphicsTables& tables = Tables();
  switch (type) {
    case kKVNTypeGraphStyle:
      return tables.styles.At(index);
    case kKVNTypeGraphMaterial:
      return tables.materials.At(index);
    case kKVNTypeGraphPicture:
      return tables.pictures.At(index);
    case kKVNTypeGraphTextureApplication:
      // Texture applications share the materials table with plain materials, so the entry is
      // narrowed to the type that was asked for.
      return kernel::As<kernel::TextureApplication>(tables.materials.At(index));
    case kKVNTypeGraphTextureDefinition:
      return tables.texture_definitions.At(index);
    case kKVNTypeGraphLinePattern:
      return tables.line_patterns.At(index);
    // All five kinds of fill pattern live in one table and share one run of indexes.
    case kKVNTypeGraphFillPattern:
    case kKVNTypeGraphDottingPattern:
    case kKVNTypeGraphHatchingPattern:
    case kKVNTypeGraphSolidPattern:
    case kKVNTypeGraphVPicturePattern:
      return tables.fill_patterns.At(index);
    default:
      return nullptr;
  }
}

}  // namespace
}  // namespace kvn

using namespace kvn;

// The handle stands for the tables as a whole and is what KVNGlobalGet accepts.
KVNResultCode KVNGlobalGetPointer(KVNEntityHandle* global) {
  return Enter([&] {
    Require(global, KVN_INVALID_ENTITY_NULL);
    *global = HandleOf(&Tables());
  });
}

KVNResultCode KVNGlobalFlush() {
  return Enter([] { Tables().Flush(); });
}

KVNResultCode KVNGlobalGet(KVNEntityHandle global, KVNGlobalData* data) {
  return Get<kernel::GraphicsTables>(global, data, [](const kernel::GraphicsTables& tables, KVNGlobalData& data) {
    // The counts come from the tables, apart from the units, which are counted from
    // kernel::Measures(). Colours have their own counter, as they are not reached through a table
    // member like the others.
    data.m_uiColorsSize = tables.color_count();
    data.m_uiPicturesSize = tables.pictures.size();
    data.m_uiTextureDefinitionsSize = tables.texture_definitions.size();
    data.m_uiMaterialsSize = tables.materials.size();
    data.m_uiLinePatternsSize = tables.line_patterns.size();
    data.m_uiStylesSize = tables.styles.size();
    data.m_uiFillPatternsSize = tables.fill_patterns.size();
    data.m_uiUnitsSize = static_cast<uint32_t>(kernel::Measures().size());
  });
}

KVNResultCode KVNMiscPointerFromIndexGet(uint32_t index, KVNEntityType type, void** entity) {
  return Enter([&] {
    Require(entity, KVN_INVALID_ENTITY_NULL);
    // Covers the lookup in FindEntry, which relies on its caller for this.
    const std::lock_guard lock(kernel::tables_mutex);
    *entity = HandleOf(FindEntry(index, type));
    // The check follows the assignment, so after a failure the host's pointer is null and not some
    // older value. GetFromIndex differs here: it leaves the handle alone.
    Require(*entity, KVN_ERROR);
  });
}

KVNResultCode KVNGlobalGetGraphRgbColorData(uint32_t index, KVNGraphRgbColorData* data) {
  return Enter([&] {
    CheckData(data);
    // No colour chosen has its own code, so the host can tell it from an index outside the table.
    Require(index != kernel::kNoIndex, KVN_DEFAULT_COLOR);
    const std::lock_guard lock(kernel::tables_mutex);
    // The pointer leads into the table, so the lock must last until the three components have been
    // copied out.
    const kernel::Color* color = Tables().ColorAt(index);
    Require(color, KVN_INVALID_COLOR_INDEX);
    *data = {sizeof *data, color->red, color->green, color->blue};
  });
}

KVNResultCode KVNGlobalInsertGraphRgbColor(const KVNGraphRgbColorData* data, uint32_t* index) {
  return Enter([&] {
    CheckData(data);
    Require(index, KVN_INVALID_ENTITY_NULL);
    *index = Tables().AddColor(
        {static_cast<float>(data->m_dRed), static_cast<float>(data->m_dGreen), static_cast<float>(data->m_dBlue)});
    // Must follow AddColor, which supplies the index that is to be kept.
    Tables().KeepColor(*index);
  });
}

KVNResultCode KVNGlobalGetGraphLinePatternData(uint32_t index, KVNGraphLinePatternData* data) {
  // The arguments run in the order of the work: the none value, the lookup, the code for a bad
  // index, and the step that fills the structure from the entry. The style and material getters
  // below follow the same pattern.
  return GetEntry(
      index, data, kernel::kNoIndex, [](uint32_t index) { return Tables().line_patterns.At(index); },
      KVN_INVALID_LINEPATTERN_INDEX,
      [](const kernel::LinePattern& pattern, KVNGraphLinePatternData& data) {
        CopyArray(pattern.values.lengths, data.m_pdLengths, data.m_uiNumberOfLengths);
        data.m_dPhase = pattern.values.phase;
        data.m_bRealLength = pattern.values.real_length;
      });
}

KVNResultCode KVNGlobalInsertGraphLinePattern(const KVNGraphLinePatternData* data, uint32_t* index) {
  return InsertEntry(data, index, Tables().line_patterns, [](const KVNGraphLinePatternData& data) {
    // Any nonzero flag means real length. The phase and the lengths are narrowed to float, so a
    // host that reads the pattern back may see slightly different doubles.
    kernel::LinePatternValues pattern{{}, static_cast<float>(data.m_dPhase), data.m_bRealLength != 0};
    for (double length : ArrayOf(data.m_pdLengths, data.m_uiNumberOfLengths))
      pattern.lengths.push_back(static_cast<float>(length));
    return Tables().AddLinePattern(pattern);
  });
}

KVNResultCode KVNGlobalGetGraphStyleData(uint32_t index, KVNGraphStyleData* data) {
  return GetEntry(
      index, data, kNoStyle, [](uint32_t index) { return Tables().StyleAt(index); }, KVN_INVALID_STYLE_INDEX,
      [](const kernel::Style& style, KVNGraphStyleData& data) { data = ToHost(style); });
}

KVNResultCode KVNGlobalInsertGraphStyle(const KVNGraphStyleData* data, uint32_t* index) {
  return InsertEntry(data, index, Tables().styles, [](const KVNGraphStyleData& data) {
    // FromHost drops what a style cannot hold, such as a mode above 3, so the style read back may
    // differ from the one inserted.
    const uint16_t added = Tables().AddStyle(FromHost(data));
    // Without this test the none value would reach the host as if it were a valid index.
    Require(added != kNoStyle, KVN_ERROR);  // the table is full
    return added;
  });
}

KVNResultCode KVNGlobalGetGraphStyleFromIndex(uint32_t index, KVNEntityHandle* style) {
  return GetFromIndex(Tables().styles, index, style, kNoStyle, KVN_DEFAULT_STYLE, KVN_INVALID_STYLE_INDEX);
}

KVNResultCode KVNGlobalGetGraphMaterialData(uint32_t index, KVNGraphMaterialData* data) {
  return GetEntry(
      index, data, kernel::kNoIndex, [](uint32_t index) { return Tables().MaterialAt(index); },
      KVN_INVALID_MATERIAL_INDEX,
      [](const kernel::Material& material, KVNGraphMaterialData& data) {
        // The stored values go through Complete before they are converted, and the host gets that
        // result and not the raw entry.
        data = ToHost(Tables().Complete(material.values));
      });
}

KVNResultCode KVNGlobalInsertGraphMaterial(const KVNGraphMaterialData* data, uint32_t* index) {
  // An entry of its own: equal ones may get different names.
  return InsertEntry(data, index, Tables().materials, [](const KVNGraphMaterialData& data) {
    return Tables().materials.Add(kernel::Make<kernel::Material>(FromHost(data)));
  });
}

KVNResultCode KVNGlobalGetGraphMaterialFromIndex(uint32_t index, KVNEntityHandle* material) {
  return GetFromIndex(Tables().materials, index, material, kernel::kNoIndex, KVN_DEFAULT_MATERIAL,
                      KVN_INVALID_MATERIAL_INDEX);
}

// Tells texture applications from plain materials, which share one table and one run of indexes.
// The host can use it before it asks KVNMiscPointerFromIndexGet for a texture application.
KVNResultCode KVNGlobalIsMaterialTexture(uint32_t index, uint8_t* is_texture) {
  return Enter([&] {
    Require(is_texture, KVN_INVALID_ENTITY_NULL);
    const std::lock_guard lock(kernel::tables_mutex);
    const kernel::Entity* entry = Tables().materials.At(index);
    // An index without an entry is an error and not a "no", so the host's flag is then left
    // unwritten. There is no separate code for kNoIndex here.
    Require(entry, KVN_ERROR);
    *is_texture = kernel::Is<kernel::TextureApplication>(entry);
  });
}

KVNResultCode KVNGlobalGetGraphPictureFromIndex(uint32_t index, KVNEntityHandle* picture) {
  return GetFromIndex(Tables().pictures, index, picture, kernel::kNoIndex, KVN_DEFAULT_PICTURE,
                      KVN_INVALID_PICTURE_INDEX);
}
