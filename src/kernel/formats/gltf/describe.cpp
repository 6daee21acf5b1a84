#include <algorithm>

#include "kernel/formats/gltf/gltf.h"

namespace kvn::kernel {

bool IsGltf(const Source& source) {
  return source.Head().starts_with("glTF") || (source.Head().starts_with('{') && source.extension() == ".gltf");
}

// The object "asset" holds plain texts, and stands anywhere in the file.
FileInformation DescribeGltf(const Source& source) {
  constexpr auto npos = std::string_view::npos;
  std::string_view json = source.Content();
  json = json.substr(std::min(json.find("\"asset\""), json.size()));
  json = json.substr(0, json.find('}'));
  const auto text_of = [&](std::string_view key) -> std::string {
    size_t at = json.find(key);
    if (at == npos || (at = json.find('"', at + key.size())) == npos) return {};
    return std::string(json.substr(at + 1, json.find('"', at + 1) - at - 1));
  };
  return {.program = text_of("\"generator\""), .version = text_of("\"version\"")};
}

}  // namespace kvn::kernel
