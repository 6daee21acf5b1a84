// The saved views of a model as views of its 3D artwork.
#pragma once

#include <functional>

#include "kernel/model/model_file.h"
#include "kernel/model/place.h"
#include "pdf/scene/view.h"

namespace kvn::pdf {

// A sphere around all that is visible; nothing for an empty model.
std::optional<Sphere> SphereAround(kernel::ModelFile& model);

// They come without display settings that the model doesn't have. The sphere is around the model.
void AddModelViews(Document& document, const kernel::ModelFile& model, const Sphere& sphere, bool use_default,
                   const std::function<void(View&)>& add);

// Which views become those of an artwork: not the ones that occurrences borrow, and only those whose names have the
// text (1) or don't (2). All cameras turn around the model.
void ChooseViews(kernel::ModelFile& model, bool exclude_inherited, uint32_t filter,
                 const std::optional<std::string>& text);

}  // namespace kvn::pdf
