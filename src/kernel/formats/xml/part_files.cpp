#include "kernel/formats/xml/part_files.h"

#include <filesystem>

#include "base/files.h"
#include "base/progress.h"
#include "base/report.h"
#include "kernel/formats/load.h"
#include "kernel/model/model_file.h"
#include "kernel/model/occurrence_copy.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

bool IsAbsolute(const std::string& path) {
  return path.starts_with('/') || (path.size() > 1 && path[1] == ':');  // with a drive, on another system
}

// Folders are searched from where the description lies.
LoadOptions FromFolderOf(const std::string& description, LoadOptions options) {
  if (description.empty()) return options;
  for (SearchFolder& folder : options.component_folders)
    if (!IsAbsolute(folder.path))
      folder.path = std::filesystem::path(SplitPath(description).folder + folder.path).lexically_normal().string();
  return options;
}

}  // namespace

PartFiles::PartFiles(std::string description, const LoadOptions& options)
    : description_(std::move(description)), options_(FromFolderOf(description_, options)) {}

Ref<ProductOccurrence> PartFiles::Load(const std::string& reference) {
  const auto [entry, is_new] = parts_.try_emplace(reference);
  Part& part = entry->second;
  if (is_new) {
    std::error_code ignored;
    const std::string path = WithSlashes(reference);
    const bool is_there = std::filesystem::is_regular_file(path, ignored);
    const auto found = is_there ? path : search_.Find(reference, description_);
    if (found) part.root = Read(*found);
    if (part.root) {
      part.name = part.root->name();
      part.location = part.root->location;
    } else {
      is_complete_ = false;
      Report(Severity::Warning, "Component file missing or unreadable: " + reference);
    }
  }
  return std::exchange(part.is_used, true) && part.root ? Another(part) : part.root;
}

Ref<ProductOccurrence> PartFiles::Another(const Part& part) {
  const Ref<ProductOccurrence> another = AnotherUseOf(*part.root);
  another->set_name(part.name);
  another->location = part.location;
  if (!part.location) another->location.Reset(new CartesianTransformation);  // else it would stand where the first does
  return another;
}

Ref<ProductOccurrence> PartFiles::Read(const std::string& path) try {
  const LoadedModel loaded = kernel::Load(Source::File(path), options_);
  if (!loaded.model) return nullptr;
  if (loaded.status == ReadStatus::MissingComponents) is_complete_ = false;
  return AsOneOccurrence(*loaded.model);
} catch (const std::bad_alloc&) {
  throw;
} catch (...) {  // a damaged part costs itself
  if (IsBreakRequested()) throw;
  return nullptr;
}

}  // namespace kvn::kernel
