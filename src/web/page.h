// The page that shows a model in a browser: a template (resources/web/model.html) with the model in it.
#pragma once

#include <string>
#include <string_view>

#include "kernel/model/model_file.h"

namespace kvn::web {

// The template has one place for the model and names the viewer's scripts. They are put into the page, which then needs
// no other file, or left for whoever serves it. Nothing for a template without a place.
std::optional<std::string> PageOf(const kernel::ModelFile& model, std::string_view page_template, bool with_scripts);

}  // namespace kvn::web
