/*
 * Turns fields of a part or assembly into attributes of an entity, and into a material with its
 * density in kg/m3. AddProperties puts names and values through TextOf and ValueOf, so texts end
 * up as UTF-8 and numbers as real or whole. ReadMaterial takes the mass unit from the same texts
 * as the density, and the length unit from its caller.
 */
#include "kernel/formats/creo/properties.h"

#include <cmath>

#include "base/text.h"
#include "base/whole.h"
#include "kernel/formats/shared/property_set.h"

namespace kvn::kernel::creo {
namespace {

std::string TextOf(const Field& field, const std::string& code_page) {
  const std::string text(field.Text());
  // A lone byte 0xe9 isn't valid UTF-8, so such a text is read in the code page; plain ASCII
  // passes the first test.
  return Utf8ToUtf16(text) ? text : ToUtf8(FromNamedCodePage(text, code_page));
}

decltype(AttributeValue::value) ValueOf(const Field& value, const std::string& code_page) {
  const std::span<const double> numbers = value.Numbers();
  if (numbers.empty()) return TextOf(value, code_page);
  if (value.kind() == "d_val") return RealValue{numbers[0]};
  return ToWhole(numbers[0]);
}

// In kilograms. Factors count in pounds.
double MassUnitOf(const Field& texts) {
  constexpr int kMass = 1;
  constexpr double kPound = 0.45359237;
  for (const Field unit : texts["unit_arr"])
    if (unit.Whole("unit_type", -1) == kMass) return unit.Number("factor") * kPound;
  return 0;
}

}  // namespace

void AddProperties(const Field& attributes, const std::string& code_page, Entity& entity) {
  for (const Field attribute : attributes) {
    // An attribute without a ref_id counts as 0 and is skipped too.
    if (attribute.Whole("ref_id", 0) != -1) continue;  // of a feature or a material
    FileProperty property;
    property.name = TextOf(attribute["name"], code_page);
    property.value = ValueOf(attribute["value"]["value"], code_page);
    AddAttribute(std::move(property), entity);
  }
}

PhysicalMaterialValues ReadMaterial(const Field& texts, double unit) {
  constexpr std::string_view kNoMaterial = "PTC_SYSTEM_MTRL_PROPS";
  // Creo proposes 1 in the units of the part, such as kg/mm3, and many leave it at that.
  constexpr double kDensest = 25'000;
  PhysicalMaterialValues material;
  if (const std::string_view name = texts.Text("mat_name_ptr"); name != kNoMaterial) material.name = ToUtf8(name);
  const Field report = texts["gen_mass_prop_data"]["p_mp_report_data"]["mass_prop"];  // where a part can have bodies
  const Field masses = report ? report : texts["mass_prop_ptr"];
  if (masses.Whole("init_dens", 0) > 0 && masses.Number("density") > 0) {
    // The cube turns cubic units of the part into cubic metres: 7.85e-6 kg/mm3 at a unit of 1 mm
    // is 7.85e-6 / 1e-9 = 7850. A proposed 1 kg/mm3 would be 1e9, and is dropped. Without a mass
    // unit it comes to 0.
    const double density = masses.Number("density") * MassUnitOf(texts) / std::pow(unit / 1000, 3);
    if (density < kDensest) material.density = density;
  }
  return material;
}

}  // namespace kvn::kernel::creo
