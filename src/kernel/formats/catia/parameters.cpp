/*
 * Walks the lists that hang from an owner and turns each named setting it meets into an attribute
 * with one value. ParametersOf does the walk, ValueOf picks the kind of value and UnitOf the unit
 * of real numbers. Callers pass the same set of used numbers again, so the first owner to reach an
 * object keeps it.
 */
#include "kernel/formats/catia/parameters.h"

#include <numbers>

#include "base/text.h"
#include "kernel/model/units.h"

namespace kvn::kernel::catia {
namespace {

uint16_t UnitOf(std::string_view measure) {
  const auto unit = [](std::string_view name, BasicUnit basic, double factor) {
    return IndexOfMeasure(name, {{static_cast<uint32_t>(basic), 1, factor}});
  };
  // The value stays as it is stored and the factor leads to the basic unit: 25 mm are 0.025 m.
  if (measure == "LENGTH") return unit("mm", BasicUnit::Metre, 0.001);
  if (measure == "ANGLE") return unit("deg", BasicUnit::Radian, std::numbers::pi / 180);
  return RealValue::kNoUnit;
}

decltype(AttributeValue::value) ValueOf(const Setting& setting) {
  constexpr uint32_t kYes = 2;  // the second of two choices
  if (const auto* const text = std::get_if<std::string_view>(&setting.value)) return ToUtf8(*text);
  if (const auto* const real = std::get_if<double>(&setting.value)) return RealValue{*real, UnitOf(setting.measure)};
  const auto* const whole = std::get_if<uint32_t>(&setting.value);
  if (!whole) return {};
  // Of a Boolean, 2 becomes 1 and anything else 0.
  return static_cast<int32_t>(setting.measure == "Boolean" ? *whole == kYes : *whole);
}

}  // namespace

std::vector<Ref<Attribute>> ParametersOf(const Object& owner, const std::vector<Object>& objects,
                                         std::unordered_set<uint32_t>& used) {
  std::vector<Ref<Attribute>> attributes;
  for (std::vector<const Object*> open{&owner}; !open.empty();) {  // sets may hold others
    const Object& set = *open.back();
    open.pop_back();
    for (const std::string_view list : {"_AttrForLiterals", "UserParameters", "Components"})
      for (const uint32_t number : set.ObjectsOf(list)) {
        const Object* const object = Find(objects, number);
        // The number is kept before the object is judged, so sets that hold each other can't make
        // the walk endless.
        if (!object || !used.insert(number).second) continue;
        open.push_back(object);
        const std::string_view name = object->TextOf("name");
        if (!object->setting || name.empty()) continue;
        attributes.push_back(Make<Attribute>(ToUtf8(name)));
        attributes.back()->values.push_back({{}, ValueOf(*object->setting)});
      }
  }
  return attributes;
}

}  // namespace kvn::kernel::catia
