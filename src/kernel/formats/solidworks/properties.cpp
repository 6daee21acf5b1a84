#include "kernel/formats/solidworks/properties.h"

#include <algorithm>

#include "base/lower_case.h"
#include "base/text.h"
#include "kernel/formats/shared/property_set.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel::solidworks {
namespace {

void Add(FileProperty property, Entity& entity) {
  const std::string name = Lower(property.name);
  const auto is_same = [&](const Ref<Attribute>& known) { return Lower(TextOf(known->title)) == name; };
  if (std::ranges::none_of(entity.attributes(), is_same)) AddAttribute(std::move(property), entity);
}

}  // namespace

void AddProperty(std::string name, std::string_view value, Entity& entity) {
  Add({0, std::move(name), std::string(Trimmed(value))}, entity);
}

void AddProperties(Streams& streams, const std::string& name, const std::string& old_name, Entity& entity) {
  const std::string text = streams.Read(name).value_or("");
  for (XmlReader xml(text); xml.Next();) {
    if (!xml.IsStart("property")) continue;
    std::string title = xml.Text("name");
    if (!title.empty() && xml.Next()) AddProperty(std::move(title), xml.Content(), entity);
  }
  for (FileProperty& property : ReadProperties(streams.Read(old_name).value_or(""))) Add(std::move(property), entity);
}

}  // namespace kvn::kernel::solidworks
