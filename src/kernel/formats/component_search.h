// Finds the files that an assembly refers to.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "kernel/formats/catia/displayed_files.h"
#include "kernel/formats/catia/document_files.h"
#include "kernel/formats/load_options.h"

namespace kvn::kernel {

class ProductOccurrence;

// Which of the configurations in its file a component shows; empty where it names none.
std::string ConfigurationOf(const ProductOccurrence& component);

// Which document a component of CATIA is; nothing known of others.
catia::UsedDocument DocumentOf(const ProductOccurrence& component);

class ComponentSearch {
 public:
  // All belongs to the file at the top.
  explicit ComponentSearch(const LoadOptions& options, std::string top_file = {})
      : folders_(options.component_folders),
        search_beside_(options.search_beside),
        known_files_(options.component_files),
        displayed_parts_(options.catia.displayed_parts, options.component_folders),
        top_file_(std::move(top_file)) {}

  // The reference is a path as the source system wrote it, often on another machine, and often one that doesn't tell
  // upper case from lower. Where the options don't list the components, as much of its end as there is leads on from the
  // folder of the file that refers, or of the file at the top; else it is tried in the folder whose logical name it
  // begins with; last, the file's name alone is looked for in all folders: of several, the one in folders called as
  // those of the reference wins, else the first. A file that is another document doesn't count, and one that is this
  // document may have another name.
  std::optional<std::string> Find(const std::string& reference, const std::string& referring_file,
                                  const catia::UsedDocument& document = {});

 private:
  using Names = std::unordered_map<std::string, std::vector<std::string>>;  // by name in lower case; one of each folder

  using Step = std::filesystem::path::const_iterator;

  std::optional<std::string> FindBelow(const std::filesystem::path& folder, Step step, Step end);
  std::optional<std::string> FindEndBelow(const std::filesystem::path& folder, const std::filesystem::path& inner,
                                          const catia::UsedDocument& document);
  const Names& NamesIn(const std::filesystem::path& folder);
  void ListFolders();

  const std::vector<SearchFolder>& folders_;
  const bool search_beside_;
  const std::optional<std::map<std::string, std::string>>& known_files_;
  catia::DisplayedFiles displayed_parts_;
  catia::DocumentFiles documents_;
  const std::string top_file_;
  bool is_listed_ = false;
  Names files_;                                    // of the folders, with their paths
  std::unordered_map<std::string, Names> listed_;  // by folder
};

}  // namespace kvn::kernel
