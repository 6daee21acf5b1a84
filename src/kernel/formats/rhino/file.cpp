#include "kernel/formats/rhino/file.h"

#include <Standard_Failure.hxx>
#include <algorithm>
#include <cmath>
#include <set>

#include "base/files.h"
#include "base/lower_case.h"
#include "base/text.h"
#include "kernel/formats/rhino/views.h"
#include "kernel/occt/out_of_memory.h"
#include "kernel/pictures/bitmap_head.h"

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
  kDefinitions = 0x10000021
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

// Releases of the library that changed something without saying so.
constexpr uint32_t kNewAttributes = 200712190, kNewLayerParents = 200505110, kNewMaterials = 2348833910,
                   kNewDefinitions = 2348834153;

int FormatOf(std::string_view content) {
  const std::string_view digits = Trimmed(content.substr(24, 8));
  int format = 0;
  for (const char digit : digits) format = digit >= '0' && digit <= '9' ? 10 * format + digit - '0' : -1000;
  return format;
}

// What many entries of tables begin with, in one of two forms.
struct EntryHead {
  Id id;
  int index = -1;
  std::string name;
};
EntryHead ReadHead(Chunk& data) {
  EntryHead head;
  Version version;
  Chunk chunk = data.Next(version);
  if (chunk.type == kHead) {
    constexpr uint8_t kGiven = 1;
    const auto is_given = [&] { return chunk.Get<uint8_t>() == kGiven; };
    if (is_given()) chunk.Pass(12);
    if (is_given()) head.id = chunk.Identifier();
    if (is_given()) chunk.Pass(4);
    if (is_given()) head.index = chunk.Whole();
    if (is_given()) head.name = chunk.Text();
  } else {
    const int given = chunk.Whole();
    if (given & 1) head.id = chunk.Identifier();
    if (given & 2) chunk.Identifier();
    if (given & 4) head.index = chunk.Whole();
    if (given & 8) head.name = chunk.Text();
  }
  return head;
}

// The path and, where the writer knew it, the shorter one from the file itself.
std::string ReadFileReference(Chunk& data) {
  Version version;
  Chunk reference = data.Next(version);
  const std::string whole = reference.Text(), relative = reference.Text();
  return whole.empty() ? relative : whole;
}

// --- looks

Texture ReadTexture(Chunk& from) {
  Record record = ReadRecord(from);
  Version version;
  Chunk data = record.data.Next(version);
  Texture texture;
  data.Pass(16 + 4);
  texture.file = data.Text();
  texture.is_on = data.Flag();
  texture.use = data.Get<uint32_t>();
  data.Pass(3 * 4);
  texture.repeats_s = data.Whole() == 0, texture.repeats_t = data.Whole() == 0;
  data.Pass(4);
  const auto matrix = data.List<double>(16);
  texture.scale = {matrix[0], matrix[5]}, texture.offset = {matrix[3], matrix[7]};
  return texture;
}

void ReadColors(Chunk& data, FileMaterial& material) {
  material.ambient = data.PlainColor(), material.diffuse = data.PlainColor();
  material.emissive = data.PlainColor(), material.specular = data.PlainColor();
}

void ReadOldestMaterial(Chunk& data, std::pair<int, FileMaterial>& entry) {
  FileMaterial& material = entry.second;
  ReadColors(data, material);
  material.shininess = data.Number(), material.transparency = data.Number();
  data.Pass(4 + 4 + 4 + 16);
  for (const uint32_t use : {1u, 2u, 86u}) {
    Texture texture;
    texture.file = data.Text(), texture.use = use;
    data.Pass(use == 2 ? 16 : 8);
    if (!texture.file.empty()) material.textures.push_back(texture);
  }
  entry.first = data.Whole();
  data.Pass(16);
  data.Text();
  material.name = data.Text();
}

std::pair<int, FileMaterial> ReadMaterial(Record& record) {
  std::pair<int, FileMaterial> entry;
  auto& [index, material] = entry;
  const Release& release = record.data.release();
  const bool is_new = release.format >= 60 && release.library >= kNewMaterials;
  Version version;
  if (!is_new) {
    version = record.data.ReadVersion();
    if (version.major == 1) {
      ReadOldestMaterial(record.data, entry);
      return entry;
    }
  }
  Chunk data = record.data.Next(version);
  if (is_new) {
    EntryHead head = ReadHead(data);
    index = head.index, material.name = std::move(head.name);
  } else {
    data.Pass(16);
    index = data.Whole(), material.name = data.Text();
  }
  data.Pass(16);
  ReadColors(data, material);
  data.Pass(2 * 4 + 2 * sizeof(double));
  material.shininess = data.Number(), material.transparency = data.Number();
  Chunk textures = data.Next(version);
  for (size_t count = textures.Count(8); count > 0; --count) material.textures.push_back(ReadTexture(textures));

  // What physically based ones are made of.
  const Note* const physical = record.Find("5694E1AC-40E6-44F4-9CA9-3B6D0E8C4440"_id);
  if (!physical) return entry;
  Chunk list = physical->data, values = list.Next(version);
  const auto color = values.List<float>(4);
  if (!(color[0] >= 0)) return entry;
  material.diffuse = Color{color[0], color[1], color[2]};
  values.Pass(4 + 4 * sizeof(float) + 5 * sizeof(double));
  material.roughness = values.Number();
  values.Pass(7 * sizeof(double));
  material.transparency = 1 - values.Number();
  values.Pass(sizeof(double));
  const auto emission = values.List<float>(4);
  material.emissive = Color{emission[0], emission[1], emission[2]};
  return entry;
}

std::pair<int, FileLayer> ReadLayer(Chunk& data) {
  constexpr int kHidden = 1;
  std::pair<int, FileLayer> entry;
  auto& [index, layer] = entry;
  const Version version = data.ReadVersion();
  layer.is_visible = data.Whole() != kHidden;
  index = data.Whole();
  data.Pass(4);
  layer.material = data.Whole();
  data.Pass(4);
  layer.color = data.PlainColor().value_or(Color());
  data.Pass(2 * 2 + 2 * sizeof(double));
  layer.name = data.Text();
  if (version.minor >= 1) layer.is_visible &= data.Flag();
  if (version.minor >= 2) data.Pass(4);
  if (version.minor >= 3) data.Pass(4 + sizeof(double));
  if (version.minor >= 4) data.Pass(1);
  if (version.minor >= 5) layer.id = data.Identifier();
  if (version.minor >= 6 && data.release().library > kNewLayerParents) layer.parent = data.Identifier();
  return entry;
}

// Names with those of all parents; what hides a layer hides those in it.
void NameLayers(std::map<int, FileLayer>& layers) {
  std::map<Id, const FileLayer*> known;
  const std::map<int, FileLayer> all = layers;
  for (const auto& [index, layer] : all) known.try_emplace(layer.id, &layer);
  for (auto& [index, layer] : layers) {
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

// Pictures within the file. Bitmaps come without the head that files have.
std::pair<std::string, std::string> ReadPicture(Record& record) {
  Chunk& data = record.data;
  std::string name, content;
  if (record.kind == "772E6FC1-B17B-4fc4-8F54-5FDA511D76D2"_id) {
    data.ReadVersion();
    name = data.Text();
    data.Pass(4);
    if (data.Whole() == 1) content = data.Unpacked();
    else content = data.Take(data.Count(1));
  } else if (record.kind == "203AFC17-BCC9-44fb-A07B-7F5C31BD5ED9"_id) {
    data.ReadVersion();
    name = data.Text();
    std::string head(data.Take(40));
    const uint32_t size = 40;
    std::memcpy(head.data(), &size, sizeof size);
    std::string colors = data.Unpacked(), pixels;
    uint32_t picture_size;
    std::memcpy(&picture_size, head.data() + 20, sizeof picture_size);
    if (colors.size() < picture_size) pixels = data.Unpacked();
    const size_t all = head.size() + colors.size() + pixels.size();
    content = HeadOfBitmap(all, all - picture_size) + head + colors + pixels;
  }
  const PathParts path = SplitPath(name);
  return {Lower(path.name + path.extension), std::move(content)};
}

// --- what is shown

// Newer ones list what differs from the usual, each with its number.
Attributes ReadNewAttributes(Chunk& data) {
  Attributes attributes;
  data.ReadVersion();
  attributes.id = data.Identifier();
  attributes.layer = data.Whole();
  Version version;
  while (data.left() > 0) {
    switch (data.Get<uint8_t>()) {
      case 1:
        attributes.name = data.Text();
        break;
      case 2:  // an address
        data.Text();
        break;
      case 3:   // kind of line
      case 10:  // density of lines
        data.Pass(4);
        break;
      case 4:
        attributes.material = data.Whole();
        break;
      case 5:  // what renderers know of it
        data.Next(version);
        break;
      case 6:
        attributes.color = data.PlainColor().value_or(Color());
        break;
      case 7:  // colour on paper
        data.Pass(4);
        break;
      case 8:  // width there
        data.Pass(sizeof(double));
        break;
      case 11:
        attributes.is_hidden |= !data.Flag();
        break;
      case 12: {
        constexpr int kStates = 15, kHidden = 1, kInDefinition = 3;
        const int state = data.Get<uint8_t>() & kStates;
        attributes.is_hidden |= state == kHidden;
        attributes.is_in_definition = state == kInDefinition;
        break;
      }
      case 13:
        attributes.color_source = data.Get<uint8_t>();
        break;
      case 16:
        attributes.material_source = data.Get<uint8_t>();
        break;
      case 9:   // arrows at its ends
      case 14:  // where the others have their values from
      case 15:
      case 17:
        data.Pass(1);
        break;
      case 18:
        attributes.groups = data.List<int>();
        break;
      case 19:
        attributes.is_on_paper = data.Flag();
        break;
      case 20:  // whose paper
        data.Pass(16);
        break;
      default:  // nothing behind it matters
        return attributes;
    }
  }
  return attributes;
}

void AddObject(Chunk& record, File& file) {
  record.PassChunk();  // its kind, also told by its class
  Object object{{}, ReadRecord(record)};
  while (record.HasChunk()) {
    Chunk part = record.Next();
    if (part.type == kObjectAttributes) {
      auto texts = std::move(object.attributes.texts);
      object.attributes = ReadAttributes(part);
      object.attributes.texts = std::move(texts);
    } else if (part.type == kObjectAttributeNotes) {
      object.attributes.texts = UserTextsOf(ReadNotes(part));
    }
  }
  for (auto& text : UserTextsOf(object.record.notes)) object.attributes.texts.push_back(std::move(text));
  file.objects.push_back(std::move(object));
}

Definition ReadOldDefinition(Chunk& data) {
  constexpr int kLinked = 3;
  Definition definition;
  data.ReadVersion();
  definition.id = data.Identifier();
  for (size_t count = data.Count(16); count > 0; --count) definition.members.push_back(data.Identifier());
  definition.name = data.Text(), definition.description = data.Text();
  data.Text(), data.Text();
  data.Pass(6 * sizeof(double));
  const int kind = data.Whole();
  std::string file = data.Text();
  if (kind == kLinked) definition.file = std::move(file);
  return definition;
}

Definition ReadDefinition(Chunk& from) {
  const Release& release = from.release();
  if (release.format < 60 || release.library <= kNewDefinitions) return ReadOldDefinition(from);
  constexpr int kLinked = 3;
  Definition definition;
  Version version;
  Chunk data = from.Next(version);
  EntryHead head = ReadHead(data);
  definition.id = head.id, definition.name = std::move(head.name);
  const int kind = data.Whole();
  data.Next(version);  // its unit
  definition.description = data.Text();
  data.Text(), data.Text();
  data.Pass(6 * sizeof(double));
  if (data.Flag())
    for (size_t count = data.Count(16); count > 0; --count) definition.members.push_back(data.Identifier());
  if (data.Flag()) {
    Chunk link = data.Next(version);
    std::string file = ReadFileReference(link);
    if (kind == kLinked) definition.file = std::move(file);
  }
  return definition;
}

TextStyle ReadTextStyle(Record& record) {
  TextStyle style;
  Version version;
  if (record.kind == "67AA51A5-791D-4BEC-8AED-D23B462B6F87"_id) {
    Chunk data = record.data.Next(version);
    const EntryHead head = ReadHead(data);
    style.id = head.id, style.index = head.index;
    data.Pass(2 * sizeof(double));
    style.arrow = data.Number();
    data.Pass(3 * sizeof(double));
    style.height = data.Number();
    data.Pass(6 * 4 + sizeof(double) + 1 + sizeof(double) + 2 * 4);
    for (int i = 0; i < 4; ++i) data.Text();  // before and behind values
    data.Pass(sizeof(double) + 2 + 16 + 4);
    if (data.Flag()) data.List<uint8_t>();
    data.Pass(2 * 4 + 4 * sizeof(double) + 1 + 2 * 4);
    if (const double scale = data.Number(); scale > 0) style.scale = scale;
  } else {
    Chunk& data = record.data;
    version = data.ReadVersion();
    style.index = data.Whole();
    data.Text();
    data.Pass(2 * sizeof(double));
    style.arrow = data.Number();
    data.Pass(2 * sizeof(double) + 8 * 4);
    if (version.minor >= 1) style.height = data.Number();
  }
  return style;
}

void ReadViews(Chunk& list, File& file) {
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
    if (view.viewport.left() == 0) continue;
    if (Ref<View> made = ViewOf(view)) file.views.push_back(std::move(made));
  }
}

void ReadSetting(Chunk& setting, File& file) {
  if (setting.type == kNamedViews) return ReadViews(setting, file);
  if (setting.type != kUnits) return;
  const int version = setting.Whole(), unit = setting.Whole();
  file.tolerance = setting.Number();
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
    Chunk all = record;
    all.PassChunk(), all.PassChunk();
    file.texts = UserTextsOf(ReadNotes(all));
  }
}

void ReadEntry(uint32_t table, Chunk& entry, File& file) {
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
    file.losses.Try([&] { ReadEntry(table.type, record, file); });
  }
}

}  // namespace

Attributes ReadAttributes(Chunk& data) {
  if (data.release().format >= 5 && data.release().library >= kNewAttributes) return ReadNewAttributes(data);
  constexpr int kStates = 15, kHidden = 1, kInDefinition = 3;
  Attributes attributes;
  const Version version = data.ReadVersion();
  attributes.id = data.Identifier();
  attributes.layer = data.Whole(), attributes.material = data.Whole();
  attributes.color = data.PlainColor().value_or(Color());
  data.Pass(2 * 2 + 2 * sizeof(double) + 4);
  const int state = data.Get<uint8_t>() & kStates;
  attributes.is_hidden = state == kHidden, attributes.is_in_definition = state == kInDefinition;
  attributes.color_source = data.Get<uint8_t>();
  data.Pass(1);
  attributes.material_source = data.Get<uint8_t>();
  attributes.name = data.Text();
  data.Text();
  if (version.minor >= 1) attributes.groups = data.List<int>();
  if (version.minor >= 2) attributes.is_hidden |= !data.Flag();
  if (version.minor >= 3) data.Pass(32 * data.Count(32));
  if (version.minor >= 4) data.Pass(4 + 1 + 4 + 1 + sizeof(double));
  if (version.minor >= 5) data.Pass(4);
  if (version.minor >= 6) attributes.is_on_paper = data.Flag();
  return attributes;
}

double UnitOf(int code, double metres) {
  static constexpr double kUnits[] = {0,    1e-3,  1,       10,    1000,      1e6,      25.4e-6, 25.4e-3,
                                      25.4, 304.8, 1609344, 0,     1e-7,      1e-6,     100,     1e4,
                                      1e5,  1e9,   1e12,    914.4, 25.4 / 72, 25.4 / 6, 1852000, 1.495978707e14};
  constexpr int kOwn = 11;
  if (code == kOwn) return std::isfinite(metres) && metres > 0 ? 1000 * metres : 0;
  return code >= 0 && static_cast<size_t>(code) < std::size(kUnits) ? kUnits[code] : 0;
}

File::File(std::string_view content) : release{FormatOf(content), 0, Allowance(content.size())} {
  if (release.format < 1) throw ReadFailure{};
  Chunk rest(release, content.substr(std::min(kHeadSize, content.size())));
  losses.Try([&] {
    rest.PassChunk();  // a comment
    if (release.format == 1) ReadOldFile(rest, *this);
    while (release.format > 1 && rest.HasChunk()) {
      const Chunk table = rest.Next();
      if (table.type == kEndOfFile) break;
      ReadTable(table, *this);
    }
  });
  if (losses.count() && objects.empty()) throw ReadFailure{};
  NameLayers(layers);
}

}  // namespace kvn::kernel::rhino
