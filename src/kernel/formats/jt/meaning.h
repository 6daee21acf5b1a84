// What markups mean, in the texts that stand with them in a file: the words of a frame, the numbers of a dimension.
#pragma once

#include "kernel/formats/jt/pmi.h"
#include "kernel/markup/markup.h"

namespace kvn::kernel::jt {

inline constexpr std::string_view kStatedValue = "value";  // of a dimension

PmiProperties MeaningOf(const Markup& markup);
// Of a sketch, where the file has texts for programs rather than drawn ones.
std::vector<std::string> StatedTexts(const PmiProperties& properties);
// Gives a dimension what its text doesn't tell.
void AddMeaning(const PmiProperties& properties, Markup& markup);

}  // namespace kvn::kernel::jt
