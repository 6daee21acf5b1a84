// Finds the files that an assembly refers to.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <tuple>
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
  // upper case from lower. Where the options don't list the components, it leads on from the folder of the file that
  // refers, or of the file at the top, or from the folder whose logical name it begins with. Else that of all files of
  // that name counts whose folders are called most like those of the reference; where several are, those beside the
  // assembly go first, and the host hears of it. A file that is another document doesn't count, and one that is this
  // document may have another name.
  std::optional<std::string> Find(const std::string& reference, const std::string& referring_file,
                                  const catia::UsedDocument& document = {});

 private:
  using Names = std::unordered_map<std::string, std::vector<std::string>>;  // by name in lower case; one of each folder

  using Step = std::filesystem::path::const_iterator;

  std::optional<std::string> Search(const std::string& reference, const std::string& referring_file,
                                    const catia::UsedDocument& document);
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
  // By reference, the file that refers, and what is known of the document.
  std::map<std::tuple<std::string, std::string, catia::Identifier, uint32_t>, std::optional<std::string>> found_;
  bool is_listed_ = false;
  Names files_;                                    // of the folders, with their paths
  std::unordered_map<std::string, Names> listed_;  // by folder
};

}  // namespace kvn::kernel
