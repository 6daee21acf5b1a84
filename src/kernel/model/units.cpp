#include "kernel/model/units.h"

#include <cmath>
#include <mutex>

#include "kernel/object/families.h"

namespace kvn::kernel {
namespace {

struct Length {
  LengthUnit unit;
  double millimetres;
  std::string_view text;
};
constexpr Length kLengths[] = {{LengthUnit::Point, 25.4 / 72, "points"}, {LengthUnit::Inch, 25.4, "inch"},
                               {LengthUnit::Millimetre, 1, "mm"},        {LengthUnit::Centimetre, 10, "cm"},
                               {LengthUnit::Pica, 25.4 / 6, "picas"},    {LengthUnit::Foot, 304.8, "ft"},
                               {LengthUnit::Yard, 914.4, "yd"},          {LengthUnit::Metre, 1e3, "m"},
                               {LengthUnit::Kilometre, 1e6, "km"},       {LengthUnit::Mile, 1609344, "mi"}};

const Length* Find(LengthUnit unit) {
  const auto place = static_cast<size_t>(unit);
  return place < std::size(kLengths) ? &kLengths[place] : nullptr;
}

StableList<Ref<Measure>>& Table() {
  static StableList<Ref<Measure>> table;
  return table;
}

}  // namespace

LengthUnit LengthUnitOf(uint32_t code) {
  return code < std::size(kLengths) ? static_cast<LengthUnit>(code) : LengthUnit::Unknown;
}

LengthUnit LengthUnitOf(double millimetres) {
  for (const Length& length : kLengths) {
    if (std::abs(length.millimetres - millimetres) < 0.01) return length.unit;
  }
  return LengthUnit::Unknown;
}

double MillimetresPer(LengthUnit unit) {
  const Length* const length = Find(unit);
  return length ? length->millimetres : 1;
}

std::string_view TextOf(LengthUnit unit) {
  const Length* const length = Find(unit);
  return length ? length->text : std::string_view();
}

const StableList<Ref<Measure>>& Measures() { return Table(); }

uint16_t IndexOfMeasure(std::string_view name, const std::vector<MeasureTerm>& terms) {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  StableList<Ref<Measure>>& table = Table();
  for (uint32_t i = 0; i < table.size(); ++i) {
    if (table[i]->name == name && table[i]->terms == terms) return static_cast<uint16_t>(i);
  }
  if (table.size() == RealValue::kNoUnit) return RealValue::kNoUnit;
  Ref<Measure> measure = Make<Measure>();
  measure->name = name;
  measure->terms = terms;
  heap::GiveToProcess(measure.get());
  table.Append(std::move(measure));
  return static_cast<uint16_t>(table.size() - 1);
}

}  // namespace kvn::kernel
