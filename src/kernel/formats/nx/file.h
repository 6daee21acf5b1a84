// The container of an NX file: named streams, one of which has the model with its bodies.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/allowance.h"
#include "kernel/formats/shared/compound_file.h"

namespace kvn::kernel::nx {

class File {
 public:
  explicit File(std::string_view content);  // which has to outlive it

  // "UG_PART/UG_PART"; empty when there is no such stream.
  std::string Read(std::string_view name) const;

 private:
  const std::string_view content_;
  const std::optional<CompoundFile> old_;  // until 2012
  std::map<std::string, std::string_view, std::less<>> streams_;
};

// The streams that Parasolid transmitted, unpacked. There are more than a part shows: bodies that became pieces of
// others are kept too. Throws ReadFailure for a damaged model.
std::vector<std::string> TransmittedStreams(std::string_view model, Allowance& allowance);

// Of a model: what it says of the components of an assembly. Empty where it says nothing.
std::string_view ComponentSection(std::string_view model);

}  // namespace kvn::kernel::nx
