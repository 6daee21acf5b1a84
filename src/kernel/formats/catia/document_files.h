// Tells which files are the documents that an assembly uses: some were renamed, and others have taken their names.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "kernel/formats/catia/file.h"
#include "kernel/formats/load_options.h"

namespace kvn::kernel::catia {

// As it was when the assembly was saved.
struct UsedDocument {
  Identifier identifier{};  // zeros where it is unknown
  uint32_t time = 0;        // of the last change
};

class DocumentFiles {
 public:
  // False for a file that tells that it is another one.
  bool MayBe(const std::string& path, const UsedDocument& document);

  // Copies keep the identifier as renamed files do. So one with another name counts only while nothing has changed in
  // it since.
  std::optional<std::string> Find(const UsedDocument& document, const std::string& name,
                                  const std::vector<SearchFolder>& folders);

 private:
  using Documents = std::map<Identifier, std::set<std::string>>;  // paths

  const std::optional<Identifier>& IdentifierOf(const std::string& path);
  const Documents& DocumentsIn(const SearchFolder& folder);
  template <class Iterator>
  void AddDocuments(const std::string& folder, Documents& documents);
  uint32_t TimeOf(const std::string& path);

  std::unordered_map<std::string, std::optional<Identifier>> identifiers_;
  std::unordered_map<std::string, uint32_t> times_;
  std::set<std::string> others_;                               // that were reported
  std::map<std::pair<std::string, bool>, Documents> folders_;  // by path, with or without those below
};

}  // namespace kvn::kernel::catia
