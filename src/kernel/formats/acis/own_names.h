// Names of bodies in the files that we write. The attribute for them that other systems have changes with the version of
// the format; those who don't know this one pass over it.
#pragma once

#include <string>
#include <string_view>

namespace kvn::kernel::acis {

constexpr std::string_view kNameAttribute = "name-kvnlibs-attrib";

// One word, whatever the name has in it.
std::string Spelled(std::string_view name);
std::string NameFrom(std::string_view word);

}  // namespace kvn::kernel::acis
