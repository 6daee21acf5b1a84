// Parts and assemblies of Creo, put together as it does it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/made_files.h"

namespace kvn::kernel {

// A field of tagged data with its value. Lists hold fields that are called as themselves.
struct CreoField {
  CreoField(std::string name, std::vector<CreoField> fields) : name(std::move(name)), fields(std::move(fields)) {}
  CreoField(std::string name, std::string_view text);
  CreoField(std::string name, const char* text) : CreoField(std::move(name), std::string_view(text)) {}
  CreoField(std::string name, int number);
  CreoField(std::string name, double number);

  static CreoField Numbers(std::string name, const std::vector<double>& numbers);
  static CreoField ShortNumbers(std::string name, const std::vector<float>& numbers);  // of four bytes

  char type = 0;
  std::string name, value;
  std::vector<CreoField> fields;
};
std::string CreoData(const CreoField& top);

// "PART" or "ASSEMBLY". Sections whose names end in "*" are packed.
std::string CreoFile(const std::string& kind, const Streams& sections);

// The texts that tell the unit, by how many inches it has.
std::pair<std::string, std::string> CreoUnit(double inches);

}  // namespace kvn::kernel
