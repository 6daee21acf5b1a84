/*
 * Looks up prefixes and words of units in the tables of the header, and joins the factors of a
 * unit into one name.
 */
#include "kernel/formats/shared/unit_words.h"

#include <algorithm>

namespace kvn::kernel {

const UnitPrefix* UnitPrefixOf(double factor) {
  // Factors are compared exactly: 1e-3 is found, but 0.1 * 0.1 misses the row of 1e-2 through
  // rounding.
  const auto known = std::ranges::find(kUnitPrefixes, factor, &UnitPrefix::factor);
  return known == std::end(kUnitPrefixes) ? nullptr : known;
}

const UnitWord* UnitWordOf(const MeasureTerm& term) {
  const auto known = std::ranges::find(kUnitWords, static_cast<BasicUnit>(term.unit), &UnitWord::unit);
  return known == std::end(kUnitWords) ? nullptr : known;
}

void UnitName::Add(const std::string& factor, int exponent) {
  text_ += (text_.empty() ? "" : ".") + factor + (exponent == 1 ? "" : std::to_string(exponent));
}

void UnitName::Add(const UnitPrefix& prefix, const UnitWord& unit, int exponent) {
  Add(std::string(prefix.symbol).append(unit.symbol), exponent);
}

}  // namespace kvn::kernel
