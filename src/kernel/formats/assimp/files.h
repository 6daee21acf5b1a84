// What assimp may read: the source itself, and what the source's neighbours answer. It sees no folder and writes
// nothing.
#pragma once

#include <assimp/IOSystem.hpp>
#include <deque>

#include "kernel/formats/scene/neighbours.h"

namespace kvn::kernel {

class AssimpFiles final : public Assimp::IOSystem {
 public:
  // All three have to outlive this.
  AssimpFiles(const std::string& name, std::string_view content, const Neighbours& neighbours)
      : name_(name), content_(content), neighbours_(neighbours) {}

  bool Exists(const char* path) const override;
  char getOsSeparator() const override { return '/'; }
  Assimp::IOStream* Open(const char* path, const char* mode) override;
  void Close(Assimp::IOStream* file) override;
  bool ComparePaths(const char* one, const char* other) const override;
  bool CreateDirectory(const std::string&) override { return false; }
  bool ChangeDirectory(const std::string&) override { return false; }
  bool DeleteFile(const std::string&) override { return false; }

 private:
  const std::string* Find(const std::string& path) const;

  const std::string& name_;
  const std::string_view content_;
  const Neighbours& neighbours_;
  struct Neighbour {
    std::string path;
    std::optional<std::string> content;
  };
  mutable std::deque<Neighbour> found_;  // assimp asks for each several times
};

}  // namespace kvn::kernel
