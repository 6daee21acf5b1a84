#include "kernel/formats/parasolid/attributes.h"

#include <algorithm>
#include <charconv>

namespace kvn::kernel::parasolid {
namespace {

void AddValues(const Node& field, const std::string& title, Attribute& attribute) {
  const size_t count = field.Count("values");
  if (field.type() == NodeType::Characters || field.type() == NodeType::UnicodeCharacters) {
    attribute.values.push_back({title, field.Text("values")});
    return;
  }
  for (size_t i = 0; i < count; ++i) {
    if (field.type() == NodeType::Integers) {
      attribute.values.push_back({title, int32_t{field.Whole("values", i)}});
    } else if (field.type() == NodeType::Reals) {
      attribute.values.push_back({title, RealValue{field.Number("values", i)}});
    } else if (const gp_XYZ triple = field.Triple("values", i); std::isfinite(triple.X())) {  // points and directions
      for (int k = 1; k <= 3; ++k) attribute.values.push_back({title, RealValue{triple.Coord(k)}});
    }
  }
}

Ref<Attribute> Listed(const Node& node, const std::string& title) {
  auto attribute = Make<Attribute>(title);
  const Node names = node.To("definition").To("field_names");
  const size_t count = node.Count("fields");
  for (size_t i = 0; i < count; ++i) AddValues(node.To("fields", i), names.To("names", i).Text("values"), *attribute);
  return attribute;
}

}  // namespace

void TransmittedNotes::AddValue(const Node& attribute) {
  const auto field = [&](ValueField which) { return attribute.To("fields", which); };
  if (const Node title = field(kTitleField)) attributes.push_back(Make<Attribute>(title.Text("values")));
  if (attributes.empty()) return;
  AttributeValue value{field(kNameField).Text("values"), {}};
  if (const Node text = field(kTextField)) value.value = text.Text("values");
  else if (const Node whole = field(kWholeField)) value.value = int32_t{whole.Whole("values")};
  else if (const Node real = field(kRealField)) value.value = RealValue{real.Number("values")};
  else return;
  attributes.back()->values.push_back(std::move(value));
}

void TransmittedNotes::SetLayer(const Node& attribute) {
  const std::string number = attribute.To("fields").Text("values");
  layer = attribute.To("fields", 1).Text("values");
  if (layer.empty()) layer = number;
  uint16_t value = 0;
  const char* const end = number.data() + number.size();
  if (const auto [rest, error] = std::from_chars(number.data(), end, value); error == std::errc() && rest == end)
    layer_number = value;
  if (attribute.To("fields", 3).Whole("values") == 1) look.hidden = true;
}

TransmittedNotes::TransmittedNotes(const Transmission& file, const Node& entity) {
  for (const Node& node : file.Chain(entity.To("attributes_features"), "next")) {
    if (node.type() != NodeType::Attribute) continue;  // a group, or that the entity belongs to one
    const std::string title = node.To("definition").To("identifier").Text("string");
    const Node first = node.To("fields");
    const auto share = [&](size_t i) { return static_cast<float>(std::clamp(first.Number("values", i), 0., 1.)); };
    const bool has_value = std::isfinite(first.Number("values"));
    if (title == "SDL/TYSA_NAME" || title == "SDL/TYSA_UNAME") {
      if (std::string text = first.Text("values"); !text.empty()) name = std::move(text);
    } else if (title == "SDL/TYSA_COLOUR" || title == "SDL/TYSA_COLOUR_2") {
      if (first.Count("values") == 3 && has_value) look.color = Color{share(0), share(1), share(2)};
    } else if (title == "SDL/TYSA_TRANSLUCENCY" || title == "SDL/TYSA_TRANSLUCENCY_2") {
      if (has_value) look.alpha = 1 - share(0);
    } else if (title == "SDL/TYSA_TRANSPARENCY") {
      if (first.Whole("values") != 0 && look.Opacity() == 1) look.alpha = 0.5f;
    } else if (title == "SDL/TYSA_INVISIBLE") {
      look.hidden = true;
    } else if (title == "SDL/TYSA_DENSITY") {
      constexpr double kDefault = 1;  // of bodies that nobody gave one
      if (has_value && first.Number("values") != kDefault) density = first.Number("values");
    } else if (title == "SDL/TYSA_LAYER") {
      SetLayer(node);
    } else if (title == "FACE_ID_2001") {
      marks.push_back(static_cast<uint32_t>(node.To("fields", 2).Whole("values", 1)));
    } else if (title == "SolidEdge/Styles") {
      const int32_t style = first.Whole("values", entity.type() == NodeType::Body ? 1 : 2);
      if (style != 0) marks.push_back(static_cast<uint32_t>(style));
    } else if (title == kPartAttribute) {
      part = first.Text("values");
    } else if (title == kBodyAttribute) {
      body_name = first.Text("values");
    } else if (title == kValueAttribute) {
      AddValue(node);
    } else if (!title.empty()) {
      attributes.push_back(Listed(node, title));
    }
  }
}

}  // namespace kvn::kernel::parasolid
