// Whether the PDF part of the library runs, and which threads may call it.
#pragma once

#include <optional>
#include <string>

namespace kvn::pdf {

// The thread started the PDF part, or its host handed in the tables of a PDF library.
bool MayThisThreadCall();
// Whether it was started with a folder of resources.
bool HasResources();
// A file of that folder; nothing when it isn't there.
std::optional<std::string> ReadResource(const std::string& name);

}  // namespace kvn::pdf
