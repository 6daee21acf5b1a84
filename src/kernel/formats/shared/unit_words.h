// What exchange formats call units, for reading and for writing them.
#pragma once

#include <string>

#include "kernel/model/units.h"

namespace kvn::kernel {

// The word is the spelled-out form, the symbol is what UnitName writes, and the factor is what
// UnitPrefixOf searches by.
struct UnitPrefix {
  std::string_view word, symbol;
  double factor;
};
// The first row stands for no prefix, so a factor of 1 gives a row with empty texts and not null.
// Factors have to stay distinct, since the first match wins.
inline constexpr UnitPrefix kUnitPrefixes[] = {
    {"", "", 1},           {"EXA", "E", 1e18},   {"PETA", "P", 1e15},  {"TERA", "T", 1e12}, {"GIGA", "G", 1e9},
    {"MEGA", "M", 1e6},    {"KILO", "k", 1e3},   {"HECTO", "h", 1e2},  {"DECA", "da", 1e1}, {"DECI", "d", 1e-1},
    {"CENTI", "c", 1e-2},  {"MILLI", "m", 1e-3}, {"MICRO", "u", 1e-6}, {"NANO", "n", 1e-9}, {"PICO", "p", 1e-12},
    {"FEMTO", "f", 1e-15}, {"ATTO", "a", 1e-18}};

// Rows that leave out has_measure keep false: they have a type for the unit, but none for the
// measure.
struct UnitWord {
  BasicUnit unit;
  std::string_view word, symbol;
  std::string_view kind;     // of what it measures: there are types LENGTH_UNIT ...
  bool has_measure = false;  // ... and LENGTH_MEASURE
};
// Mass starts from the gram, so a kilogram is that row together with the prefix of 1e3. Kelvin and
// degree Celsius share a kind, so the kind alone doesn't tell the unit.
inline constexpr UnitWord kUnitWords[] = {
    {BasicUnit::Metre, "METRE", "m", "LENGTH", true},
    {BasicUnit::Gram, "GRAM", "g", "MASS", true},
    {BasicUnit::Second, "SECOND", "s", "TIME", true},
    {BasicUnit::Ampere, "AMPERE", "A", "ELECTRIC_CURRENT", true},
    {BasicUnit::Kelvin, "KELVIN", "K", "THERMODYNAMIC_TEMPERATURE", true},
    {BasicUnit::Mole, "MOLE", "mol", "AMOUNT_OF_SUBSTANCE", true},
    {BasicUnit::Candela, "CANDELA", "cd", "LUMINOUS_INTENSITY", true},
    {BasicUnit::Radian, "RADIAN", "rad", "PLANE_ANGLE", true},
    {BasicUnit::Steradian, "STERADIAN", "sr", "SOLID_ANGLE", true},
    {BasicUnit::Hertz, "HERTZ", "Hz", "FREQUENCY"},
    {BasicUnit::Newton, "NEWTON", "N", "FORCE"},
    {BasicUnit::Pascal, "PASCAL", "Pa", "PRESSURE"},
    {BasicUnit::Joule, "JOULE", "J", "ENERGY"},
    {BasicUnit::Watt, "WATT", "W", "POWER"},
    {BasicUnit::Coulomb, "COULOMB", "C", "ELECTRIC_CHARGE"},
    {BasicUnit::Volt, "VOLT", "V", "ELECTRIC_POTENTIAL"},
    {BasicUnit::Farad, "FARAD", "F", "CAPACITANCE"},
    {BasicUnit::Ohm, "OHM", "ohm", "RESISTANCE"},
    {BasicUnit::Siemens, "SIEMENS", "S", "CONDUCTANCE"},
    {BasicUnit::Weber, "WEBER", "Wb", "MAGNETIC_FLUX"},
    {BasicUnit::Tesla, "TESLA", "T", "MAGNETIC_FLUX_DENSITY"},
    {BasicUnit::Henry, "HENRY", "H", "INDUCTANCE"},
    {BasicUnit::DegreeCelsius, "DEGREE_CELSIUS", "degC", "THERMODYNAMIC_TEMPERATURE"},
    {BasicUnit::Lumen, "LUMEN", "lm", "LUMINOUS_FLUX"},
    {BasicUnit::Lux, "LUX", "lx", "ILLUMINANCE"},
    {BasicUnit::Becquerel, "BECQUEREL", "Bq", "RADIOACTIVITY"},
    {BasicUnit::Gray, "GRAY", "Gy", "ABSORBED_DOSE"},
    {BasicUnit::Sievert, "SIEVERT", "Sv", "DOSE_EQUIVALENT"},
};

// Null for others.
const UnitPrefix* UnitPrefixOf(double factor);
// Only the unit of the term counts here.
const UnitWord* UnitWordOf(const MeasureTerm& term);

// Collects "kg.m-3" from its factors.
class UnitName {
 public:
  // An exponent of 1 isn't written, but any other is, even 0. A dot goes before each factor except
  // the first.
  void Add(const std::string& factor, int exponent);
  // The exponent covers the prefix too: milli and metre with 2 give "mm2", which is 1e-6 square
  // metres.
  void Add(const UnitPrefix& prefix, const UnitWord& unit, int exponent);
  const std::string& text() const { return text_; }

 private:
  // While this is empty, Add leaves out the dot.
  std::string text_;
};

}  // namespace kvn::kernel
