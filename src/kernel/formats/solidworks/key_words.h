// What designers read of features, in their language: KeyWords, a stream of XML.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kernel/formats/load_budget.h"

namespace kvn::kernel::solidworks {

struct FeatureWords {
  std::string element, type;  // <Extrusion Type="Boss-Extrude">; the type may be empty
  std::vector<uint32_t> sketches;
  std::vector<std::pair<std::string, std::string>> dimensions;  // "D1", "2X<MOD-DIAM>3.2"
};

class KeyWords {
 public:
  KeyWords(std::string_view xml, Quota& nodes);

  const FeatureWords* Find(uint32_t number, const std::string& name) const;
  bool SaysWhose(uint32_t sketch) const { return owned_sketches_.contains(sketch); }

 private:
  void Read(std::string_view xml, Quota& nodes);

  std::map<std::pair<uint32_t, std::string>, FeatureWords> features_;  // numbers alone aren't unique
  std::unordered_set<uint32_t> owned_sketches_;
};

}  // namespace kvn::kernel::solidworks
