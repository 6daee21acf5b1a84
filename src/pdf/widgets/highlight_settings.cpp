/*
 * Reads from a presets element how nodes are to be highlighted, and writes the outcome as
 * assignments for a script. The constructor lays the attributes over the defaults in the header.
 * ScriptFor reads just the members, so settings that were never in XML work as well.
 */
#include "pdf/widgets/highlight_settings.h"

#include <pugixml.hpp>

#include "pdf/widgets/xml_look.h"
#include "pdflib/object.h"

namespace kvn::pdf {
namespace {

// Indexed by Mode, so the order must be that of the enum. The same names are read from XML and
// written to scripts.
constexpr std::string_view kModes[] = {"part-and-transparency", "part-only", "part-isolate"};

}  // namespace

HighlightSettings::HighlightSettings(const pugi::xml_node& presets) {
  const std::string_view mode_name = presets.attribute("highlight-mode").value();
  mode = mode_name == kModes[Hide] ? Hide : mode_name == kModes[Isolate] ? Isolate : Fade;
  if (const std::string_view text = presets.attribute("highlight-color").value(); !text.empty())
    color = ColorFromXml(text);
  // The current value is also the fallback, so a missing attribute keeps the default of 20.
  opacity = presets.attribute("opacity").as_int(opacity);
  is_blinking = FlagFromXml(presets.attribute("blinking").value());
  blink_count = presets.attribute("blinkingNumber").as_int(blink_count);
  blink_period = presets.attribute("blinkingPeriodInMs").as_int(blink_period);
  ignores_pmi = FlagFromXml(presets.attribute("ignore-pmi").value());
}

std::string HighlightSettings::ScriptFor(const std::string& object) const {
  const auto set = [&](const char* member, const std::string& value) {
    return object + "." + member + " = " + value + ";\n";
  };
  const auto number = [](double value) { return pdflib::NumberText(value); };
  // Opacity goes from percent to a fraction: 20 becomes 0.2.
  return set("bIsHighlightBlinking", is_blinking ? "1" : "0") +
         set("iHighlightBlinkNumber", std::to_string(blink_count)) +
         set("iHighlightBlinkPeriod", std::to_string(blink_period)) +
         set("iHighlightLevelOpacity", number(opacity / 100.0)) +
         set("aHighlightNodeColor",
             "[" + number(color.red) + ", " + number(color.green) + ", " + number(color.blue) + "]") +
         set("iHighlightMode", "\"" + std::string(kModes[mode]) + "\"") + set("bIgnorePmi", ignores_pmi ? "1" : "0");
}

}  // namespace kvn::pdf
