// What reports are about while a file is read or written.
#pragma once

#include <string>

namespace kvn {

// Reports of this thread that name no source themselves are about this file.
class ReportedFile {
 public:
  explicit ReportedFile(const std::string& path);
  ~ReportedFile();
  ReportedFile(const ReportedFile&) = delete;
  ReportedFile& operator=(const ReportedFile&) = delete;

  static void Forget();  // after a crash that went past the destructor

 private:
  std::string before_;
};

}  // namespace kvn
