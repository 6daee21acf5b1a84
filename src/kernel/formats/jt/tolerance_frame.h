// Tolerances as data, told from the texts in the cells of their frame.
#pragma once

#include <string>
#include <vector>

#include "kernel/markup/gdt.h"

namespace kvn::kernel::jt {

// "⌖", "⌀", "0,01", "Ⓜ", "A", "B": one text for each, as they follow each other. Null where none names a tolerance.
Ref<FeatureControlFrame> FrameOf(const std::vector<std::string>& texts);
// These texts for the rows of a frame.
std::vector<std::string> FrameTexts(const std::vector<const DrawingRow*>& rows);

}  // namespace kvn::kernel::jt
