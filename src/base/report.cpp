#include "base/report.h"

#include <atomic>
#include <cstdio>

#include "base/message_catalogue.h"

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

}  // namespace

void Report(Severity severity, const std::string& text, const char* source) {
  report_sink.load()(severity, source, text.c_str());
}

void SetReportSink(ReportSink sink) { report_sink = sink ? sink : &ReportToConsole; }

}  // namespace kvn
