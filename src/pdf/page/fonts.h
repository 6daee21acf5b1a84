// Fonts by the names that hosts and documents give them.
#pragma once

#include <optional>
#include <string>

#include "pdflib/font.h"

namespace kvn::pdf {

struct SystemFont {
  kernel::fonts::FontFile file;
  std::string postscript_name;
};

// "Segoe UI Semibold", "Arial Bold", "Arial,Bold": the family with its style in any of the usual forms.
std::optional<SystemFont> FindSystemFont(std::string_view family);

}  // namespace kvn::pdf
