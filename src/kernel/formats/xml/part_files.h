// The part files that a described assembly names, each loaded once.
#pragma once

#include <string>
#include <unordered_map>

#include "kernel/formats/component_search.h"
#include "kernel/model/transformation.h"

namespace kvn::kernel {

class ProductOccurrence;

class PartFiles {
 public:
  // The path of the description is empty when it comes from memory.
  PartFiles(std::string description, const LoadOptions& options);

  // What the file holds, for one more place in the assembly; null, and the host is told, when it can't be had.
  Ref<ProductOccurrence> Load(const std::string& reference);
  bool IsComplete() const { return is_complete_; }

 private:
  struct Part {
    Ref<ProductOccurrence> root;  // the first who asks gets it, and may change it
    std::string name;
    Owned<Transformation> location;
    bool is_used = false;
  };
  static Ref<ProductOccurrence> Another(const Part& part);
  Ref<ProductOccurrence> Read(const std::string& path);

  const std::string description_;
  LoadOptions options_;
  ComponentSearch search_{options_};
  std::unordered_map<std::string, Part> parts_;  // by reference
  bool is_complete_ = true;
};

}  // namespace kvn::kernel
