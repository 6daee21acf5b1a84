// What the library says to its host while it works.
#pragma once

#include <string>

namespace kvn {

enum class Severity { Message, Warning, Error };

// The source, when there is one, names what the report is about. A percent sign in the text is a percent sign.
void Report(Severity severity, const std::string& text, const char* source = nullptr);

using ReportSink = void (*)(Severity severity, const char* source, const char* text);

// Where reports go; null brings back the console, which numbers errors and warnings and drops plain messages.
void SetReportSink(ReportSink sink);

}  // namespace kvn
