// How tables and searches highlight nodes in a scene.
#pragma once

#include <string>

#include "pdflib/shapes.h"

namespace pugi {
class xml_node;
}

namespace kvn::pdf {

struct HighlightSettings {
  enum Mode { Fade, Hide, Isolate };  // the other nodes: transparent, gone, gone and the view fitted to the rest

  HighlightSettings() = default;
  explicit HighlightSettings(const pugi::xml_node& presets);  // what it leaves open stays as it is here

  // Sets the members of an object in a script, as scene_selection.js reads them.
  std::string ScriptFor(const std::string& object) const;

  Mode mode = Fade;
  pdflib::Color color{1, 0, 0};
  int opacity = 20;  // of transparent nodes, in percent
  bool is_blinking = false;
  int blink_count = 2, blink_period = 200;  // milliseconds
  bool ignores_pmi = false;
};

}  // namespace kvn::pdf
