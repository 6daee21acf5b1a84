#include "web/export_log.h"

#include <filesystem>

#include "base/report.h"

namespace kvn::web {
namespace {

// "Start export of gear.pdf at Wed Dec 23 21:40:00 2026"
std::string Event(const std::string& what, const std::string& path) {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  char text[26];
  return what + " of " + path + " at " + asctime_r(localtime_r(&now, &local), text);
}

std::string SizeOf(const std::string& path) {
  std::error_code error;
  const uintmax_t size = std::filesystem::file_size(path, error);
  if (error) return "FILE NOT FOUND\n";
  return size <= 1024 ? std::to_string(size) + "o\n" : std::to_string(size / 1024) + "Ko\n";
}

}  // namespace

ExportLog::ExportLog(std::string document) : document_(std::move(document)), start_(std::time(nullptr)) {
  Report(Severity::Message, Event("Start export", document_) + "Size : " + SizeOf(document_));
}

void ExportLog::Finish() const {
  std::string text = Event("Finished export", document_) + "Into files :\n";
  for (const std::string& file : files_) text += " > " + file + " Size :" + SizeOf(file);
  const auto seconds = static_cast<long>(std::time(nullptr) - start_);
  text += "\nExport duration from start : " + std::to_string(seconds / 86400) + "days " +
          std::to_string(seconds / 3600 % 24) + "hours " + std::to_string(seconds / 60 % 60) + "minutes " +
          std::to_string(seconds % 60) + "seconds\n";
  Report(Severity::Message, text);
}

}  // namespace kvn::web
