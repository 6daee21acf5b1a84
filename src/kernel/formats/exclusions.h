// Takes out of a fresh model what the options of the load exclude, so that every reader may read all.
#pragma once

namespace kvn::kernel {

struct LoadOptions;
class ModelFile;

void ApplyExclusions(const LoadOptions& options, ModelFile& model);
// What an assembly hides within its components, when these are there.
void LeaveOutHidden(const LoadOptions& options, const ModelFile& model);

}  // namespace kvn::kernel
