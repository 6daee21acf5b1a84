// Attributes have any names, metadata of the format qualified XML names: other characters become codes, as in
// "Part_x0020_No.".
#pragma once

#include <string>
#include <string_view>

namespace kvn::kernel {

inline constexpr std::string_view kAttributePrefix = "kvn", kAttributeNamespace = "urn:kvnlibs:attributes";

std::string MetadataNameOf(std::string_view title);
// The title that the name was made of; that of other programs as it is.
std::string TitleOfMetadata(std::string_view name);

}  // namespace kvn::kernel
