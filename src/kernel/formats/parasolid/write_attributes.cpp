#include "kernel/formats/parasolid/write_attributes.h"

#include <algorithm>

#include "base/text.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::parasolid {
namespace {

enum FieldType { kInteger = 1, kReal = 2, kString = 3, kUnicode = 10 };

}  // namespace

// These have their names and numbers from the modeller, which knows them by both.
const WrittenAttributes::Definition& WrittenAttributes::DefinitionOf(Kind kind) {
  // Assembly, instance, body, shell, face, loop, edge, vertex, group, surface, curve, point, region, fin.
  constexpr std::string_view kParts = "TTTFFFFFFFFFFF", kFaces = "FFFFTFTFFFFFFF", kAll = "TTTTTTTTTTTTTF";
  static const Definition definitions[kKinds] = {
      {"SDL/TYSA_COLOUR_2", 8040, kParts, {kReal}, true},
      {"SDL/TYSA_COLOUR", 8001, kFaces, {kReal}, true},
      {"SDL/TYSA_TRANSLUCENCY_2", 8041, kParts, {kReal}, true},
      {"SDL/TYSA_TRANSLUCENCY", 8015, "FFFFTFFFFFFFFF", {kReal}, true},
      {"SDL/TYSA_NAME", 8017, kAll, {kString}, false},
      {"SDL/TYSA_UNAME", 8038, kAll, {kUnicode}, false},
      {"SDL/TYSA_LAYER", 8042, kParts, {kUnicode, kUnicode, kUnicode, kInteger}, true},
      {"SDL/TYSA_INVISIBLE", 8043, kParts, {}, true},
  };
  return definitions[kind];
}

void WrittenAttributes::Add(uint32_t owner, Kind kind, const std::vector<double>& fields) {
  const Definition& definition = DefinitionOf(kind);
  uint32_t& known = definitions_[kind];
  if (!known) {
    known = nodes_.Add(
        NodeType::AttributeDefinition,
        {{"identifier", nodes_.AddText(NodeType::AttributeName, definition.name)}, {"type_id", definition.type}},
        definition.fields.size());
    constexpr int kSplit = 4, kMerge = 5, kPropagate = 3, kKeepIfEqual = 5;
    if (definition.is_inherited) {
      nodes_.Set(known, "actions", kSplit, kPropagate);
      nodes_.Set(known, "actions", kMerge, kKeepIfEqual);
    }
    for (size_t i = 0; i < definition.owners.size(); ++i)
      nodes_.Set(known, "legal_owners", i, definition.owners[i] == 'T');
    for (size_t i = 0; i < definition.fields.size(); ++i) nodes_.Set(known, "fields", i, definition.fields[i]);
  }
  const auto next = static_cast<uint32_t>(nodes_.Get(owner, "attributes_features"));
  const uint32_t attribute = nodes_.Add(NodeType::Attribute, {{"definition", known}, {"owner", owner}, {"next", next}},
                                        definition.fields.size());
  for (size_t i = 0; i < fields.size(); ++i) nodes_.Set(attribute, "fields", i, fields[i]);
  if (next) nodes_.Set(next, {"previous", attribute});
  nodes_.Set(owner, {"attributes_features", attribute});
  of_part_[kind].push_back(attribute);
}

uint32_t WrittenAttributes::AddUnicode(const std::string& text) {
  const std::u16string wide = Utf8ToUtf16(text).value_or(u"");
  return nodes_.AddArray(NodeType::UnicodeCharacters, std::vector<double>(wide.begin(), wide.end()));
}

void WrittenAttributes::AddName(uint32_t owner, const std::string& name) {
  if (name.empty()) return;
  const bool is_ascii = std::ranges::all_of(name, [](char c) { return c >= ' ' && c < 0x7f; });
  if (is_ascii) Add(owner, AsciiName, {static_cast<double>(nodes_.AddText(NodeType::Characters, name))});
  else Add(owner, Name, {static_cast<double>(AddUnicode(name))});
}

void WrittenAttributes::AddColors(uint32_t owner, const Appearance& look, Kind color, Kind translucency) {
  if (const std::optional<kernel::Color> shown = ColorOf(look.style))
    Add(owner, color, {double(nodes_.AddArray(NodeType::Reals, {shown->red, shown->green, shown->blue}))});
  if (look.style.has_transparency && look.style.transparency < 255)
    Add(owner, translucency, {double(nodes_.AddArray(NodeType::Reals, {1 - look.style.transparency / 255.}))});
}

void WrittenAttributes::AddLook(uint32_t owner, const Appearance& look) {
  AddColors(owner, look, Color, Translucency);
  if (!look.IsVisible()) Add(owner, Invisible, {});
  if (look.layer == Graphics::kNone) return;
  const auto layer = std::ranges::find(layers_, look.layer, &Layer::index);
  const std::string number = std::to_string(look.layer);
  const std::string& name = layer == layers_.end() ? number : layer->name;
  Add(owner, OnLayer,
      {double(AddUnicode(number)), double(AddUnicode(name)), 0, double(nodes_.AddArray(NodeType::Integers, {0}))});
}

void WrittenAttributes::AddFaceLook(uint32_t face, const Appearance& look) {
  AddColors(face, look, FaceColor, FaceTranslucency);
}

void WrittenAttributes::Finish(uint32_t part) {
  constexpr size_t kMostInBlock = 20;
  std::vector<uint32_t> heads;
  for (std::vector<uint32_t>& attributes : of_part_) {
    if (attributes.empty()) continue;
    heads.push_back(attributes.front());
    for (size_t i = 1; i < attributes.size(); ++i) {
      nodes_.Set(attributes[i - 1], {"next_of_type", attributes[i]});
      nodes_.Set(attributes[i], {"previous_of_type", attributes[i - 1]});
    }
    attributes.clear();
  }
  if (heads.empty()) return;
  static_assert(kKinds <= kMostInBlock);
  const uint32_t block = nodes_.Add(NodeType::PointerBlock, {{"n_entries", heads.size()}}, kMostInBlock);
  for (size_t i = 0; i < heads.size(); ++i) nodes_.Set(block, "entries", i, heads[i]);
  const uint32_t list = nodes_.Add(NodeType::List, {{"owner", part},
                                                    {"list_type", 4},
                                                    {"list_length", heads.size()},
                                                    {"block_length", kMostInBlock},
                                                    {"list_block", block},
                                                    {"finger_block", block},
                                                    {"finger_index", 1},
                                                    {"notransmit", true}});
  nodes_.Set(part, {"attribute_chains", list});
}

}  // namespace kvn::kernel::parasolid
