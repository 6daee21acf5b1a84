/*
 * Writes attributes as a small XML text and reads them back. Attributes with one value share the
 * space named by kPlainSpace, while each other one becomes a space of its own with an item for
 * each value. AttributesOf undoes this by the name of the space it is in. Values are read back as
 * text, whatever type they had, and the shared space is written first, so the order may change.
 */
#include "kernel/formats/u3d/product_data.h"

#include <ctime>

#include "base/text.h"
#include "base/xml.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel::u3d {
namespace {

// Attributes with one value each stand here, the others in a space of their own.
constexpr std::string_view kPlainSpace = "1";

std::string TextOf(const AttributeValue& value) {
  if (const auto* text = std::get_if<std::string>(&value.value)) return *text;
  if (const auto* number = std::get_if<int32_t>(&value.value)) return std::to_string(*number);
  if (const auto* real = std::get_if<RealValue>(&value.value)) return NumberText(real->value);
  if (const auto* time = std::get_if<TimeValue>(&value.value)) {
    const time_t seconds = time->seconds;
    tm utc;
    char text[32];
    gmtime_r(&seconds, &utc);
    return {text, strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &utc)};
  }
  return {};
}

std::string Item(std::string_view name, const AttributeValue& value) {
  return "<item name=\"" + XmlText(name) + "\" value=\"" + XmlText(TextOf(value)) + "\"/>";
}

// The items are markup already and go in as they are; only the name passes through XmlText.
std::string Space(std::string_view name, const std::string& items) {
  return "<namespace name=\"" + XmlText(name) + "\">" + items + "</namespace>";
}

}  // namespace

std::string ProductDataOf(const std::vector<Ref<Attribute>>& attributes) {
  // The space around is for the tags of the shared space, 32 characters that are added only at the
  // end. An attribute that doesn't fit is left out whole, and smaller ones after it may still get
  // in.
  constexpr size_t kLongestText = 0xffff, kSpaceAround = 100;
  std::string plain, spaces;
  for (const auto& attribute : attributes) {
    if (!attribute->IsListed()) continue;
    const std::string title = kernel::TextOf(attribute->title);
    const bool is_plain = attribute->values.size() == 1;
    std::string text;
    for (const AttributeValue& value : attribute->values)
      text += Item(is_plain ? title : kernel::TextOf(value.title), value);
    if (!is_plain) text = Space(title, text);
    // The format has no place for more.
    if (plain.size() + spaces.size() + text.size() + kSpaceAround <= kLongestText) (is_plain ? plain : spaces) += text;
  }
  return (plain.empty() ? "" : Space(kPlainSpace, plain)) + spaces;
}

std::vector<Ref<Attribute>> AttributesOf(const std::string& product_data) try {
  std::vector<Ref<Attribute>> attributes;
  std::string space;
  for (XmlReader xml(product_data); xml.Next();) {
    if (xml.IsStart("namespace")) {
      space = xml.Text("name");
      if (space != kPlainSpace) attributes.push_back(Make<Attribute>(space));
    } else if (xml.IsStart("item")) {
      const std::string name = xml.Text("name"), value = xml.Text("value");
      if (space == kPlainSpace || attributes.empty()) attributes.push_back(Make<Attribute>(name, value));
      else attributes.back()->values.push_back({name, value});
    }
  }
  return attributes;
} catch (const ReadFailure&) {
  // A failure on the way drops even the attributes that were already read.
  return {};
}

}  // namespace kvn::kernel::u3d
