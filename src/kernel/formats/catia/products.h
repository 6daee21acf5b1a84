// What a document says as a product: its name, what designers wrote of it, and its components.
#pragma once

#include <string_view>

#include "kernel/formats/catia/file.h"
#include "kernel/formats/load_options.h"
#include "kernel/formats/source.h"

namespace kvn::kernel {
class ModelFile;
class ProductOccurrence;
}  // namespace kvn::kernel

namespace kvn::kernel::catia {

// False for a part, whose shape isn't said here. Throws ReadFailure where the components can't be told.
bool ReadProduct(const File& file, const Source& source, const LoadOptions& options, ModelFile& model,
                 ProductOccurrence& root);

}  // namespace kvn::kernel::catia
