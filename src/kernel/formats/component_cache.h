// Meshed copies of the files that an assembly refers to, in a folder where other programs put them.
//
// The folder mirrors the machine: a copy of c:/parts/a.CATPart stands in cgr/#2/parts, and its name goes on with 24
// characters that only its maker understands.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "kernel/formats/load_options.h"

namespace kvn::kernel {

class ComponentCache {
 public:
  // An empty root is no cache.
  ComponentCache(std::string root, const std::vector<SearchFolder>& folders);

  // The copy of a file, looked for in the mirror of its own folder, then in those of the search folders.
  std::optional<std::string> Find(const std::string& reference);

 private:
  std::string MirrorOf(const std::string& path) const;
  const std::set<std::string>& FilesIn(const std::string& folder);

  const std::string root_;
  std::vector<std::string> folders_;                    // mirrors
  std::map<std::string, std::set<std::string>> files_;  // names, by folder, once they were asked for
};

}  // namespace kvn::kernel
