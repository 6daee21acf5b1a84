/*
 * Serves assimp's requests from memory: the source under its own name, other paths through a
 * lookup that Exists and Open share.
 */
#include "kernel/formats/assimp/files.h"

#include <assimp/MemoryIOWrapper.h>

#include <algorithm>

namespace kvn::kernel {

bool AssimpFiles::Exists(const char* path) const { return path == name_ || Find(path); }

Assimp::IOStream* AssimpFiles::Open(const char* path, const char* mode) {
  if (!std::string_view(mode).starts_with('r')) return nullptr;
  const std::string* const neighbour = path == name_ ? nullptr : Find(path);
  if (path != name_ && !neighbour) return nullptr;
  const std::string_view content = neighbour ? *neighbour : content_;
  // The stream only borrows the bytes, so the source or the kept neighbour has to outlive it.
  return new Assimp::MemoryIOStream(reinterpret_cast<const uint8_t*>(content.data()), content.size());
}

void AssimpFiles::Close(Assimp::IOStream* file) { delete file; }

bool AssimpFiles::ComparePaths(const char* one, const char* other) const { return std::string_view(one) == other; }

// Unknown paths are kept too, so the callback answers once for each. Pointers stay valid, as
// adding at a deque's end moves no element.
const std::string* AssimpFiles::Find(const std::string& path) const {
  auto known = std::find_if(found_.begin(), found_.end(), [&](const Neighbour& file) { return file.path == path; });
  if (known == found_.end()) known = found_.insert(found_.end(), {path, neighbours_(path)});
  return known->content ? &*known->content : nullptr;
}

}  // namespace kvn::kernel
