/*
 * Reads a whole file into the tables of File. The constructor walks the tables up to the end mark,
 * ReadTable goes through the records of one, and ReadEntry picks the reader by the kind of table.
 * Each record is tried on its own, so that one that fails is counted as a loss while the others
 * are kept. Names of layers are completed last, since a layer may stand before its parent.
 */
#include "kernel/formats/rhino/file.h"

#include <cmath>
#include <set>

#include "kernel/formats/formats.h"
#include "kernel/formats/rhino/hatches.h"
#include "kernel/formats/rhino/table_entries.h"
#include "kernel/formats/rhino/views.h"

namespace kvn::kernel::rhino {
namespace {

constexpr size_t kHeadSize = 32;

enum Table : uint32_t {
  kMaterials = 0x10000010,
  kLayers = 0x10000011,
  kLights = 0x10000012,
  kObjects = 0x10000013,
  kProperties = 0x10000014,
  kSettings = 0x10000015,
  kPictures = 0x10000016,
  kUserTable = 0x10000017,
  kGroups = 0x10000018,
  kTextStyles = 0x10000020,
  kDefinitions = 0x10000021,
  kHatchPatterns = 0x10000022
};

enum Part : uint32_t {
  kLibrary = 0xa0000026,
  kUnits = 0x20008031,
  kNamedViews = 0x20008036,
  kViewName = 0x20008a3b,
  kViewport = 0x2000823b,
  kViewTarget = 0x2000883b,
  kObjectAttributes = 0x02008072,
  kObjectAttributeNotes = 0x02000073
};

// Names with those of all parents; what hides a layer hides those in it.
void NameLayers(std::map<int, FileLayer>& layers) {
  std::map<Id, const FileLayer*> known;
  // Parents are looked up in this copy, whose names stay short. With the changed ones, prefixes
  // could come twice: for C in B in A, the steps are "B::C" and then "A::B::C".
  const std::map<int, FileLayer> all = layers;
  // Where two layers share an id, the one with the lower index counts as the parent.
  for (const auto& [index, layer] : all) known.try_emplace(layer.id, &layer);
  for (auto& [index, layer] : layers) {
    // Holds the empty id and the layer's own from the start. The walk ends at a layer without a
    // parent, and also where parents form a circle, since a repeated id isn't inserted.
    std::set<Id> passed{Id(), layer.id};
    for (Id id = layer.parent; passed.insert(id).second;) {
      const auto parent = known.find(id);
      if (parent == known.end()) break;
      layer.name = parent->second->name + "::" + layer.name;
      layer.is_visible &= parent->second->is_visible;
      id = parent->second->parent;
    }
  }
}

void AddObject(Chunk& record, File& file) {
  record.PassChunk();  // its kind, also told by its class
  Object object{{}, ReadRecord(record)};
  while (record.HasChunk()) {
    Chunk part = record.Next();
    if (part.type == kObjectAttributes) {
      // ReadAttributes replaces the whole structure. Texts are held aside, so that notes that came
      // before the attributes survive.
      auto texts = std::move(object.attributes.texts);
      object.attributes = ReadAttributes(part);
      object.attributes.texts = std::move(texts);
    } else if (part.type == kObjectAttributeNotes) {
      object.attributes.texts = UserTextsOf(ReadNotes(part));
    }
  }
  // Texts attached to the record itself come behind those of the attributes. They are added after
  // the loop, because notes found there replace the list.
  for (auto& text : UserTextsOf(object.record.notes)) object.attributes.texts.push_back(std::move(text));
  file.objects.push_back(std::move(object));
}

void ReadViews(Chunk& list, File& file) {
  // Ends with the stored count or with the data, whichever comes first, so a wrong count does no
  // harm to the walk.
  for (int count = list.Whole(); count > 0 && list.HasChunk(); --count) {
    Chunk record = list.Next();
    NamedView view{{}, Chunk(file.release, {}), {}};
    while (record.HasChunk()) {
      Chunk part = record.Next();
      if (part.type == kEndOfTable) break;
      if (part.type == kViewName) view.name = part.Text();
      else if (part.type == kViewport) view.viewport = part;
      else if (part.type == kViewTarget) view.target = part.Point();
    }
    // The viewport starts as an empty chunk; if it still has nothing left to read, the record had
    // none, and the view is skipped.
    if (view.viewport.left() == 0) continue;
    if (Ref<View> made = ViewOf(view)) file.views.push_back(std::move(made));
  }
}

// In millimetres.
double UnitOf(int code, double metres) {
  // Indexed by the code of the unit: 8 gives 25.4, an inch. A 0 stands for no known unit.
  static constexpr double kUnits[] = {0,    1e-3,  1,       10,    1000,      1e6,      25.4e-6, 25.4e-3,
                                      25.4, 304.8, 1609344, 0,     1e-7,      1e-6,     100,     1e4,
                                      1e5,  1e9,   1e12,    914.4, 25.4 / 72, 25.4 / 6, 1852000, 1.495978707e14};
  constexpr int kOwn = 11;
  // Own units bring their size in metres, so 0.5 becomes 500 millimetres. Sizes that are zero,
  // negative or not finite count as no unit.
  if (code == kOwn) return std::isfinite(metres) && metres > 0 ? 1000 * metres : 0;
  return code >= 0 && static_cast<size_t>(code) < std::size(kUnits) ? kUnits[code] : 0;
}

void ReadSetting(Chunk& setting, File& file) {
  if (setting.type == kNamedViews) return ReadViews(setting, file);
  if (setting.type != kUnits) return;
  const int version = setting.Whole(), unit = setting.Whole();
  file.tolerance = setting.Number();
  // Remains for versions below 102, which don't store it; an own unit then counts as 1000
  // millimetres.
  double metres = 1;
  if (version >= 102) {
    setting.Pass(2 * sizeof(double) + 2 * 4);
    metres = setting.Number();
  }
  file.unit = UnitOf(unit, metres);
}

void ReadUserTable(Chunk& table, File& file) {
  if (table.Next().Identifier() != "06F3218E-F5EC-4f6c-B74C-14583F0ED7BC"_id) return;
  while (table.HasChunk()) {
    Chunk record = table.Next();
    if (record.type != kRecord) continue;
    // Works on a copy, in which two chunks are passed to reach the notes. A later record replaces
    // the texts of an earlier one.
    Chunk all = record;
    all.PassChunk(), all.PassChunk();
    file.texts = UserTextsOf(ReadNotes(all));
  }
}

void ReadEntry(uint32_t table, Chunk& entry, File& file) {
  // Tables handled here read their entries in their own way or not at all. The rest share the
  // ReadRecord below and are told apart by the second switch.
  switch (table) {
    case kProperties:
      return;
    case kSettings:
      return ReadSetting(entry, file);
    case kObjects:
      return AddObject(entry, file);
    case kLights: {
      Record record = ReadRecord(entry);
      if (Ref<AmbientLight> light = LightOf(record)) file.lights.push_back(std::move(light));
      return;
    }
    default:
      break;
  }
  Record record = ReadRecord(entry);
  switch (table) {
    case kMaterials:
      // For a number that occurs twice, insert keeps the first entry; groups, which are assigned,
      // keep the last.
      file.materials.insert(ReadMaterial(record));
      break;
    case kLayers:
      file.layers.insert(ReadLayer(record.data));
      break;
    case kPictures:
      file.pictures.insert(ReadPicture(record));
      break;
    case kGroups: {
      record.data.ReadVersion();
      const int index = record.data.Whole();
      file.groups[index] = record.data.Text();
      break;
    }
    case kTextStyles:
      file.text_styles.push_back(ReadTextStyle(record));
      break;
    case kHatchPatterns:
      file.hatch_patterns.insert(ReadHatchPattern(record.data));
      break;
    case kDefinitions:
      file.definitions.push_back(ReadDefinition(record.data));
      break;
  }
}

void ReadTable(Chunk table, File& file) {
  if (table.type == kUserTable) return ReadUserTable(table, file);
  while (table.HasChunk()) {
    Chunk record = table.Next();
    if (record.type == kEndOfTable) return;
    if (record.type == kLibrary) file.release.library = static_cast<uint32_t>(record.value);
    // Next has already moved the table past this record, so after a failure the loop goes on with
    // the following one.
    file.losses.Try([&] { ReadEntry(table.type, record, file); });
  }
}

}  // namespace

File::File(const Source& source) : release{FormatOf(source.Head()), 0, source.budget().unpacked} {
  if (release.format < 1) throw ReadFailure{};
  if (release.format == 1) throw ReadFailure{ReadStatus::TooOld};  // it has no tables
  const std::string_view content = source.Content();
  Chunk rest(release, content.substr(std::min(kHeadSize, content.size())));
  losses.Try([&] {
    rest.PassChunk();  // a comment
    while (rest.HasChunk()) {
      const Chunk table = rest.Next();
      if (table.type == kEndOfFile) break;
      ReadTable(table, *this);
    }
  });
  // Losses alone don't make a file unreadable: it fails if there are some and no object was read.
  // An empty file without losses is accepted.
  if (losses.count() && objects.empty()) throw ReadFailure{};
  NameLayers(layers);
}

}  // namespace kvn::kernel::rhino
