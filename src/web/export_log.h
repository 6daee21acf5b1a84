// What exports of documents tell the host while they run: what they read and wrote, and how long it took.
#pragma once

#include <ctime>
#include <string>
#include <vector>

namespace kvn::web {

class ExportLog {
 public:
  explicit ExportLog(std::string document);

  void AddFile(std::string path) { files_.push_back(std::move(path)); }
  void Finish() const;

 private:
  const std::string document_;
  const std::time_t start_;
  std::vector<std::string> files_;
};

}  // namespace kvn::web
