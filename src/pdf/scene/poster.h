// Pictures of a model as a view shows it: what a page shows while its 3D is not active.
#pragma once

#include <string>

#include "kernel/model/model_file.h"
#include "pdf/scene/view.h"

namespace kvn::pdf {

// A JPEG file. Throws a Refused for a view without camera.
std::string MakeSnapshot(const kernel::ModelFile& model, const View& view, uint32_t width, uint32_t height);
// The picture of a model that was read back from the 3D data of the view.
std::string MakeSnapshotOfScene(const kernel::ModelFile& model, const View& view, uint32_t width, uint32_t height);
// The same as a PNG file.
std::string MakePngSnapshot(const kernel::ModelFile& model, const View& view, uint32_t width, uint32_t height);

// Of a picture that is sharp there, within what viewers take.
struct PosterSize {
  uint32_t width, height;
};
PosterSize PosterSizeOf(const pdflib::Rectangle& rectangle);

}  // namespace kvn::pdf
