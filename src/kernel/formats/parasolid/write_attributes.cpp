/*
 * Writes names, colours, translucency, layers, density and free attributes as attribute nodes that
 * hang on the nodes of their owners. The public adding methods end in Add, which fetches the
 * definition node of the kind, puts the attribute at the head of its owner's list and remembers it
 * by kind in of_part_. Finish links what was remembered into one chain per kind and hangs the
 * heads of these chains on the part. Definition nodes outlive Finish, so later parts share them.
 */
#include "kernel/formats/parasolid/write_attributes.h"

#include <algorithm>

#include "base/text.h"
#include "kernel/formats/parasolid/attributes.h"
#include "kernel/formats/shared/origin.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::parasolid {
namespace {

// These numbers go unchanged into the "fields" of definition nodes, so they can't be renumbered.
enum FieldType { kInteger = 1, kReal = 2, kString = 3, kUnicode = 10 };

}  // namespace

// Those of the modeller have names and numbers that it knows them by.
const WrittenAttributes::Definition& WrittenAttributes::DefinitionOf(Kind kind) {
  // Assembly, instance, body, shell, face, loop, edge, vertex, group, surface, curve, point, region, fin.
  constexpr std::string_view kParts = "TTTFFFFFFFFFFF", kFaces = "FFFFTFTFFFFFFF", kAll = "TTTTTTTTTTTTTF";
  constexpr int kOfHosts = 9000;  // what all have that the modeller doesn't know
  // Kind is the index into this table, so the rows must stand in the order of the enum and a new
  // kind needs its row at the same place. In the strings of owners, the letter at place i answers
  // for the i-th type listed above: "TTTFF..." allows assemblies, instances and bodies.
  static const Definition definitions[kKinds] = {
      {"SDL/TYSA_COLOUR_2", 8040, kParts, {kReal}, true},
      {"SDL/TYSA_COLOUR", 8001, kFaces, {kReal}, true},
      {"SDL/TYSA_TRANSLUCENCY_2", 8041, kParts, {kReal}, true},
      {"SDL/TYSA_TRANSLUCENCY", 8015, "FFFFTFFFFFFFFF", {kReal}, true},
      {"SDL/TYSA_NAME", 8017, kAll, {kString}, false},
      {"SDL/TYSA_UNAME", 8038, kAll, {kUnicode}, false},
      {"SDL/TYSA_LAYER", 8042, kParts, {kUnicode, kUnicode, kUnicode, kInteger}, true},
      {"SDL/TYSA_INVISIBLE", 8043, kParts, {}, true},
      {"SDL/TYSA_DENSITY", 8004, "FFTFFFFFFFFFFF", {kReal, kString}, true},
      {kPartAttribute, kOfHosts, kParts, {kUnicode}, false, {"name"}},
      {kBodyAttribute, kOfHosts, kParts, {kUnicode}, false, {"name"}},
      {kValueAttribute,
       kOfHosts,
       kParts,
       {kUnicode, kUnicode, kUnicode, kInteger, kReal},
       false,
       {"title", "name", "text", "integer", "real"}},
  };
  return definitions[kind];
}

// Makes the node at the first use of a kind and returns the same one from then on; 0 means not
// made yet.
uint32_t WrittenAttributes::DefinitionNode(Kind kind) {
  uint32_t& known = definitions_[kind];
  if (known) return known;
  const Definition& definition = DefinitionOf(kind);
  known = nodes_.Add(
      NodeType::AttributeDefinition,
      {{"identifier", nodes_.AddText(NodeType::AttributeName, definition.name)}, {"type_id", definition.type}},
      definition.fields.size());
  // The first two are places in "actions", the others the values put there. Kinds that aren't
  // inherited, such as names, leave both places as the new node has them.
  constexpr int kSplit = 4, kMerge = 5, kPropagate = 3, kKeepIfEqual = 5;
  if (definition.is_inherited) {
    nodes_.Set(known, "actions", kSplit, kPropagate);
    nodes_.Set(known, "actions", kMerge, kKeepIfEqual);
  }
  for (size_t i = 0; i < definition.owners.size(); ++i)
    nodes_.Set(known, "legal_owners", i, definition.owners[i] == 'T');
  for (size_t i = 0; i < definition.fields.size(); ++i) nodes_.Set(known, "fields", i, definition.fields[i]);
  if (definition.field_names.empty()) return known;
  // Node numbers travel as doubles here, which hold any 32-bit integer exactly.
  std::vector<double> names;
  for (const std::string_view name : definition.field_names)
    names.push_back(nodes_.AddText(NodeType::Characters, name));
  nodes_.Set(known, {"field_names", nodes_.AddArray(NodeType::FieldNames, names)});
  return known;
}

// Comes before all others of its owner.
void WrittenAttributes::Add(uint32_t owner, Kind kind, const std::vector<uint32_t>& fields) {
  // The old head becomes the next of the new attribute, or 0 if the owner had none. Adding A, B
  // and C thus gives the list C, B, A, which callers that care about order must allow for.
  const auto next = static_cast<uint32_t>(nodes_.Get(owner, "attributes_features"));
  const uint32_t attribute =
      nodes_.Add(NodeType::Attribute, {{"definition", DefinitionNode(kind)}, {"owner", owner}, {"next", next}},
                 DefinitionOf(kind).fields.size());
  for (size_t i = 0; i < fields.size(); ++i) nodes_.Set(attribute, "fields", i, fields[i]);
  if (next) nodes_.Set(next, {"previous", attribute});
  nodes_.Set(owner, {"attributes_features", attribute});
  of_part_[kind].push_back(attribute);
}

uint32_t WrittenAttributes::AddUnicode(const std::string& text) {
  // Text that isn't valid UTF-8 is written as an empty array. A character outside the basic plane
  // takes two elements, one for each UTF-16 unit.
  const std::u16string wide = Utf8ToUtf16(text).value_or(u"");
  return nodes_.AddArray(NodeType::UnicodeCharacters, std::vector<double>(wide.begin(), wide.end()));
}

void WrittenAttributes::AddName(uint32_t owner, const std::string& name) {
  if (name.empty()) return;
  // Control characters and bytes from 0x7f up send the name to the Unicode kind. This holds
  // whether char is signed or not, as such bytes are then either negative or too large.
  const bool is_ascii = std::ranges::all_of(name, [](char c) { return c >= ' ' && c < 0x7f; });
  if (is_ascii) Add(owner, AsciiName, {nodes_.AddText(NodeType::Characters, name)});
  else Add(owner, Name, {AddUnicode(name)});
}

void WrittenAttributes::AddDensity(uint32_t owner, double density) {
  Add(owner, Density, {nodes_.AddArray(NodeType::Reals, {density})});
}

void WrittenAttributes::AddAttributes(uint32_t owner, const std::vector<Ref<Attribute>>& attributes) {
  const auto add = [&](const std::string* title, const AttributeValue& value) {
    // Fields start as 0, and those that the value has nothing for stay so. A time shares the text
    // field with strings.
    std::vector<uint32_t> fields(kValueFields);
    if (title) fields[kTitleField] = AddUnicode(*title);
    if (const std::string name = kernel::TextOf(value.title); !name.empty()) fields[kNameField] = AddUnicode(name);
    if (const auto* const text = std::get_if<std::string>(&value.value)) fields[kTextField] = AddUnicode(*text);
    else if (const auto* const time = std::get_if<TimeValue>(&value.value))
      fields[kTextField] = AddUnicode(TimeText(int64_t{time->seconds}));
    else if (const auto* const whole = std::get_if<int32_t>(&value.value))
      fields[kWholeField] = nodes_.AddArray(NodeType::Integers, {static_cast<double>(*whole)});
    else if (const auto* const real = std::get_if<RealValue>(&value.value))
      fields[kRealField] = nodes_.AddArray(NodeType::Reals, {real->value});
    Add(owner, Value, fields);
  };
  // Add puts new attributes in front, so both loops run backwards to make the list read forwards.
  // Values a, b, c are added as c, b, a, and just a, the first in the list, carries the title.
  for (auto attribute = attributes.rbegin(); attribute != attributes.rend(); ++attribute) {  // the first is added last
    if (!(*attribute)->IsListed()) continue;
    const std::string title = TextOf((*attribute)->title);
    const std::vector<AttributeValue>& values = (*attribute)->values;
    for (size_t i = values.size(); i-- > 0;) add(i == 0 ? &title : nullptr, values[i]);
    // Keeps the title of an attribute that has no values.
    if (values.empty()) add(&title, {});
  }
}

void WrittenAttributes::AddColors(uint32_t owner, const Appearance& look, Kind color, Kind translucency) {
  if (const std::optional<kernel::Color> shown = ColorOf(look.style))
    Add(owner, color, {nodes_.AddArray(NodeType::Reals, {shown->red, shown->green, shown->blue})});
  // A stored 255 is opaque and needs no attribute; 51 gives 1 - 51 / 255 = 0.8.
  if (look.style.has_transparency && look.style.transparency < 255)
    Add(owner, translucency, {nodes_.AddArray(NodeType::Reals, {1 - look.style.transparency / 255.})});
}

void WrittenAttributes::AddLook(uint32_t owner, const Appearance& look) {
  AddColors(owner, look, Color, Translucency);
  if (!look.IsVisible()) Add(owner, Invisible, {});
  if (look.layer == Graphics::kNone) return;
  const auto layer = std::ranges::find(layers_, look.layer, &Layer::index);
  const std::string number = std::to_string(look.layer);
  // A layer that isn't in the list goes by its number: 7 is then named "7".
  const std::string& name = layer == layers_.end() ? number : layer->name;
  Add(owner, OnLayer, {AddUnicode(number), AddUnicode(name), 0, nodes_.AddArray(NodeType::Integers, {0})});
}

void WrittenAttributes::AddFaceLook(uint32_t face, const Appearance& look) {
  // Faces need kinds of their own because the definitions of Color and Translucency don't allow
  // faces as owners.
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
    // Without this the chains of the next part would run on from the attributes of this one.
    attributes.clear();
  }
  if (heads.empty()) return;
  // There is at most one head per kind, so a single block is enough as long as this holds.
  static_assert(kKinds <= kMostInBlock);
  const uint32_t block = nodes_.Add(NodeType::PointerBlock, {{"n_entries", heads.size()}}, kMostInBlock);
  for (size_t i = 0; i < heads.size(); ++i) nodes_.Set(block, "entries", i, heads[i]);
  // The length counts chains, not attributes: three colours and two layers make a list of 2.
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
