// What the texts of an annotation say: "4X ⌀.188±.003 THRU" has a value, tolerances, a count and signs.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/markup/markup.h"

namespace kvn::kernel {

enum class AnnotationKind : uint8_t { Note, Dimension, Datum, DatumTarget, ToleranceFrame, SurfaceFinish, Other };

// Where no number is sure to be the value, it is a dimension without any: nobody takes 0 for it.
Ref<Markup> DimensionFrom(std::string_view text);

// Of lines with pieces of text each, as they are read.
Ref<Markup> MeaningOf(AnnotationKind kind, const std::vector<std::vector<std::string>>& lines);

// Without empty ones at the end.
std::vector<std::string> LinesOf(std::string_view text);
// With a single space between the pieces.
std::string Joined(const std::vector<std::string>& texts);

}  // namespace kvn::kernel
