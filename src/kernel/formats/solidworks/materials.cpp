/*
 * Finds the material that a configuration names in the KeyWords, then takes its density and
 * constants from the list of all materials. The name links the two: without one the list isn't
 * read, and with one it has to be the last part of a listed name.
 */
#include "kernel/formats/solidworks/materials.h"

#include <algorithm>

#include "base/stored_text.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel::solidworks {
namespace {

std::string NameOf(Streams& streams, uint32_t configuration) {
  const std::string text = streams.Read("swXmlContents/KeyWords").value_or("");
  for (XmlReader xml(text); xml.Next();) {
    if (!xml.IsStart("Configuration") || xml.Index("id") != configuration) continue;
    std::string material = xml.Text("Material");
    // "Material <not specified>", in the language of the designer.
    return material.find('<') == material.npos ? material : std::string();
  }
  return {};
}

// "SOLIDWORKS Materials|ABS": the library comes first.
bool IsCalled(std::string_view listed, std::string_view name) {
  // The bar before the name counts, so that "ABS" doesn't fit "Library|PC-ABS".
  return listed.ends_with(name) && (listed.size() == name.size() || listed[listed.size() - name.size() - 1] == '|');
}

// Of all materials of the part, in UTF-16.
void ReadConstants(std::string_view materials, PhysicalMaterialValues& material) {
  // In the order of the interface.
  constexpr std::string_view kConstants[] = {"EX", "NUXY", "GXY", "ALPX", "KX", "C", "SIGYLD", "SIGXT"};
  constexpr size_t kMark = 2;
  const std::string text = FromUtf16(materials.substr(std::min(kMark, materials.size())));
  bool is_this = false;
  for (XmlReader xml(text); xml.Next();) {
    // Holds for all elements up to the next material, which is how its values are told from those
    // of others.
    if (xml.IsStart("material")) is_this = IsCalled(xml.Text("name"), material.name);
    const auto value = is_this ? xml.Number("value") : std::nullopt;
    if (!value) continue;
    if (xml.IsStart("DENS")) material.density = *value;
    const auto constant = std::ranges::find_if(kConstants, [&](std::string_view name) { return xml.IsStart(name); });
    if (constant == std::end(kConstants)) continue;
    material.kind = PhysicalMaterialValues::Isotropic;
    // The place in kConstants is the index: KX is the fifth and goes to constants[4].
    material.constants[constant - kConstants] = *value;
  }
}

}  // namespace

PhysicalMaterialValues ReadMaterial(Streams& streams, uint32_t configuration) {
  PhysicalMaterialValues material;
  try {
    // Set first, so that the name stays even if reading the constants fails.
    material.name = NameOf(streams, configuration);
    if (!material.name.empty()) ReadConstants(streams.Read("swXmlContents/MATERIALTREE").value_or(""), material);
  } catch (const ReadFailure&) {  // the part is worth having without it
  }
  return material;
}

}  // namespace kvn::kernel::solidworks
