#include "kernel/formats/fbx/objects.h"

#include "base/text.h"

namespace kvn::kernel {
namespace {

constexpr size_t kFirstValue = 4;  // behind name, two words for the type, and flags

// "Wheel\0\1Model" or "Model::Wheel"
std::string NameOf(std::string_view text) {
  const size_t mark = text.find(std::string_view("\0\1", 2));
  if (mark != std::string_view::npos) return ToUtf8(text.substr(0, mark));
  const size_t colons = text.find("::");
  return ToUtf8(colons == std::string_view::npos ? text : text.substr(colons + 2));
}

}  // namespace

std::optional<std::vector<FbxValue>> PropertyIn(const FbxElement& properties, std::string_view name) {
  for (const FbxElement& property : properties.below) {
    // Most are others, which is seen without taking them apart.
    if (property.values.substr(0, name.size() + 5).find(name) == std::string_view::npos) continue;
    std::vector<FbxValue> values = property.Values();
    if (values.empty() || values[0].text != name) continue;
    values.erase(values.begin(), values.begin() + static_cast<ptrdiff_t>(std::min(values.size(), kFirstValue)));
    return values;
  }
  return {};
}

std::optional<std::vector<FbxValue>> FbxObject::Property(std::string_view property) const {
  auto own = PropertyIn((*element)["Properties70"], property);
  return own || !defaults ? own : PropertyIn(*defaults, property);
}

double FbxObject::NumberOr(std::string_view property, double otherwise) const {
  const auto values = Property(property);
  return values && !values->empty() ? (*values)[0].number : otherwise;
}

Vec3 FbxObject::VectorOr(std::string_view property, Vec3 otherwise) const {
  const auto values = Property(property);
  return values && values->size() >= 3 ? Vec3{(*values)[0].number, (*values)[1].number, (*values)[2].number}
                                       : otherwise;
}

FbxObjects::FbxObjects(const FbxElement& file) {
  std::map<std::string_view, const FbxElement*> defaults;
  for (const FbxElement& type : file["Definitions"].below)
    if (type.name == "ObjectType") defaults[type.Value().text] = &type["PropertyTemplate"]["Properties70"];
  for (const FbxElement& element : file["Objects"].below) {
    const std::vector<FbxValue> values = element.Values();
    if (values.size() < 3) continue;
    FbxObject& object = objects_[values[0].integer];
    object = {element.name, NameOf(values[1].text), std::string(values[2].text), &element};
    if (const auto known = defaults.find(element.name); known != defaults.end()) object.defaults = known->second;
  }
  for (const FbxElement& element : file["Connections"].below) {
    const std::vector<FbxValue> values = element.Values();
    if (values.size() < 3 || !values[0].text.starts_with('O')) continue;
    const std::string_view property = values.size() > 3 ? values[3].text : std::string_view();
    if (const FbxObject* const object = Find(values[1].integer))
      links_[values[2].integer].push_back({values[1].integer, object, property});
  }
}

const FbxObject* FbxObjects::Find(int64_t id) const {
  const auto known = objects_.find(id);
  return known == objects_.end() ? nullptr : &known->second;
}

const std::vector<FbxObjects::Link>& FbxObjects::Of(int64_t id) const {
  static const std::vector<Link> none;
  const auto known = links_.find(id);
  return known == links_.end() ? none : known->second;
}

}  // namespace kvn::kernel
