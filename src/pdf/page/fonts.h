// Fonts by the names that hosts and documents give them.
#pragma once

#include <optional>
#include <string_view>

#include "kernel/fonts/font_manager.h"

namespace kvn::pdf {

// "Segoe UI Semibold", "Arial Bold", "Arial,Bold": the family with its style in any of the usual forms.
std::optional<kernel::fonts::FontFile> FindSystemFont(std::string_view family);

}  // namespace kvn::pdf
