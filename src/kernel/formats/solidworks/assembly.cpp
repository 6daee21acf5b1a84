#include "kernel/formats/solidworks/assembly.h"

#include <charconv>

#include "base/lower_case.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel::solidworks {
namespace {

bool IsYes(const XmlReader& xml, std::string_view attribute) { return Lower(xml.Raw(attribute)) == "yes"; }

Matrix4x4 PlaceOf(std::string_view text) {
  Matrix4x4 place;
  if (text.empty()) return place;
  for (double& value : place.m) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc()) throw ReadFailure{};
    text.remove_prefix(end - text.data());
  }
  return place;
}

Use UseOf(const XmlReader& xml) {
  Use use;
  use.name = xml.Text("swName") + "-" + xml.Text("swReferenceNumber");
  use.product = xml.Raw("swModelRef");
  use.place = PlaceOf(xml.Raw("swTransform"));
  use.is_suppressed = IsYes(xml, "swSuppressed");
  use.is_hidden = IsYes(xml, "swHidden");
  return use;
}

}  // namespace

Description ReadDescription(std::string_view text) {
  struct File {
    std::string path;
    bool is_part;
  };
  std::unordered_map<std::string_view, File> files;  // by id
  Description description;
  Product* product = nullptr;
  for (XmlReader xml(text); xml.Next();) {
    if (xml.IsStart("swFile")) {
      files[xml.Raw("id")] = {xml.Text("swPath"), xml.Raw("swDocType") == "PART"};
    } else if (xml.IsStart("swModel")) {
      product = &description.products[std::string(xml.Raw("id"))];
      product->name = xml.Text("swName");
      product->configuration = xml.Index("swConfigurationId").value_or(0);
      product->configuration_name = xml.Text("swConfigurationName");
      const auto file = files.find(xml.Raw("swFileRef"));
      if (file == files.end()) continue;
      product->file = file->second.path;
      product->is_part = file->second.is_part;
    } else if (xml.IsStart("swReference") && product) {
      product->uses.push_back(UseOf(xml));
    } else if (xml.IsStart("swConfiguration")) {
      description.configurations.push_back({xml.Index("swID").value_or(0), xml.Text("swName"),
                                            IsYes(xml, "swMostRecentConfiguration"),
                                            std::string(xml.Raw("swModelRef"))});
    }
  }
  return description;
}

}  // namespace kvn::kernel::solidworks
