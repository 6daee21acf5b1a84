// The folder where CATIA keeps what it displayed of parts, so that an assembly can be seen without them.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "kernel/formats/load_options.h"

namespace kvn::kernel::catia {

class DisplayedFiles {
 public:
  DisplayedFiles(std::string folder, const std::vector<SearchFolder>& parts);

  // Of C:\parts\bolt.CATPart: cgr/#2/parts/bolt.CATPart_2024-05-17-11.20.30.cgr. It may also lie as if the part did in one
  // of the folders where parts are looked for.
  std::optional<std::string> Find(const std::string& part);

 private:
  std::string PlaceOf(const std::string& path) const;
  const std::vector<std::string>& NamesIn(const std::string& folder);

  const std::string folder_;
  std::vector<std::string> places_;  // of the folders with parts
  std::map<std::string, std::vector<std::string>> names_;
};

}  // namespace kvn::kernel::catia
