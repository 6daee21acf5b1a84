#include "base/report.h"

#include <atomic>
#include <cstdio>
#include <utility>

#include "base/message_catalogue.h"
#include "base/reported_file.h"

namespace kvn {
namespace {

void ReportToConsole(Severity severity, const char* source, const char* text) {
  static std::atomic<int> errors{0}, warnings{0};
  if (severity == Severity::Message) return;
  const bool is_error = severity == Severity::Error;
  const int number = is_error ? ++errors : ++warnings;
  std::string header;
  if (source) {
    header = is_error ? CatalogueText("GENERAL:17", "\n  ERROR %d: [%s]\n", number, source)
                      : CatalogueText("GENERAL:18", "\n  WARNING %d : [%s]\n", number, source);
  } else {
    header = is_error ? CatalogueText("GENERAL:1", "\n  ERROR %d: \n  ", number)
                      : CatalogueText("GENERAL:2", "\n  WARNING %d :\n  ", number);
  }
  std::fputs((header + text).c_str(), stdout);
}

std::atomic<ReportSink> report_sink{&ReportToConsole};
thread_local std::string reported_file;

}  // namespace

void Report(Severity severity, const std::string& text, const char* source) {
  if (!source && !reported_file.empty()) source = reported_file.c_str();
  report_sink.load()(severity, source, text.c_str());
}

ReportedFile::ReportedFile(const std::string& path) : before_(std::exchange(reported_file, path)) {}
ReportedFile::~ReportedFile() { reported_file = std::move(before_); }
void ReportedFile::Forget() { reported_file.clear(); }

void SetReportSink(ReportSink sink) { report_sink = sink ? sink : &ReportToConsole; }

}  // namespace kvn
