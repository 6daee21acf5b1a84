// What formats have in common that say where their files come from.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/formats.h"
#include "kernel/formats/shared/property_set.h"

namespace kvn::kernel {

// "2024-01-02T03:04:05"; empty for what is no time.
std::string TimeText(const std::tm& time);
std::string TimeText(int64_t seconds);                          // since 1970
std::string TimeOfJulianDay(int32_t day, int32_t thousandths);  // of seconds since midnight

// The value with this number as a text; empty when there is none.
std::string TextOf(const std::vector<FileProperty>& properties, uint32_t number);
// Of the set that all compound files may have: their program and the time when it saved them.
FileInformation SummaryOf(std::string_view stream);

// Names of the XML elements that hold it. The first of each counts, up to the end of the one around them.
struct OriginElements {
  std::string_view around = {}, system = {}, program = {}, version = {}, time = {};
};
FileInformation OriginIn(std::string_view xml, const OriginElements& elements);

// A bitmap as it lies in memory, as a file.
std::string BitmapFile(std::string_view bitmap);

}  // namespace kvn::kernel
