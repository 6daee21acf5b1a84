// From a file to a complete model: finds the format, reads, keeps what was asked for, and loads referenced files.
#pragma once

#include <mutex>

#include "kernel/formats/formats.h"
#include "kernel/object/object.h"

namespace kvn::kernel {

// Whoever loads holds this: pictures of all models are converted after a load, and Open CASCADE has one set of messages
// and parameters for the process. It is taken outside of the crash guard, so that a crash gives it back.
inline std::recursive_mutex load_mutex;

struct LoadedModel {
  ReadStatus status = ReadStatus::CannotRead;
  Ref<ModelFile> model;  // null unless the status is Read, MissingComponents or SeveralModels
};

// Exceptions of a reader pass through; what it had built is gone then.
LoadedModel Load(const Source& source, const LoadOptions& options);

}  // namespace kvn::kernel
