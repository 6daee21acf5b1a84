// Frames of geometric tolerances: their signs, and what they say as data.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kernel/markup/gdt.h"

namespace kvn::kernel {

// What fonts for tolerances have in the place of a small letter; empty for others.
std::string_view ToleranceSignAt(char letter);

// Signs as lines, in a square from (0, 0) to (1, 1): few fonts have them. None for texts.
std::vector<std::vector<Vec2>> StrokesOf(std::string_view sign);

// "⌀0.01Ⓜ" as "⌀", "0.01", "Ⓜ".
std::vector<std::string> SignsAndTextsIn(std::string_view cell);

// "⌖", "⌀", "0,01", "Ⓜ", "A", "B": one text for each, as they follow each other. Null where none names a tolerance.
Ref<FeatureControlFrame> FrameOf(const std::vector<std::string>& texts);
// These texts for the rows of a frame.
std::vector<std::string> FrameTexts(const std::vector<const DrawingRow*>& rows);
// False where the values have what frames have no signs for.
bool SayAll(const std::vector<const DrawingRow*>& rows);
// Whether a text is the row as it may be drawn: "⌀ 0.50 A", behind its first sign.
bool Writes(const std::string& text, const DrawingRow& row);

// Frames name datums by their letters: leads them to those of the same part.
void LinkDatums(const std::vector<Ref<AnnotationEntity>>& annotations);

}  // namespace kvn::kernel
