/*
 * Copies named values from two streams, the XML one and the older property set, into the
 * attributes of an entity. Titles are compared in lower case and the first to come stays: what the
 * entity has already, then the XML, then the older stream.
 */
#include "kernel/formats/solidworks/properties.h"

#include <unordered_set>

#include "base/lower_case.h"
#include "base/text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/property_set.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel::solidworks {

void AddProperties(Streams& streams, const std::string& name, const std::string& old_name, Entity& entity) try {
  std::unordered_set<std::string> known;
  for (const Ref<Attribute>& attribute : entity.attributes()) known.insert(Lower(TextOf(attribute->title)));
  const auto add = [&](FileProperty property) {
    if (known.insert(Lower(property.name)).second) AddAttribute(std::move(property), entity);
  };
  const std::string text = streams.Read(name).value_or("");
  for (XmlReader xml(text); xml.Next();) {
    if (!xml.IsStart("property")) continue;
    std::string title = xml.Text("name");
    // A title with no node behind it, where the text ends, adds nothing.
    if (!title.empty() && xml.Next()) add({0, std::move(title), std::string(Trimmed(xml.Content()))});
  }
  for (FileProperty& property : ReadProperties(streams.Read(old_name).value_or(""))) add(std::move(property));
} catch (const ReadFailure&) {  // of damaged texts those that can be read
}

}  // namespace kvn::kernel::solidworks
