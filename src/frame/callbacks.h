// What the library says to its host: reports and progress. Texts are UTF-8.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kvn {

enum class Severity { Message, Warning, Error };

// The source, when there is one, names what the report is about. A percent sign in the text is a percent sign.
void Report(Severity severity, const std::string& text, const char* source = nullptr);

void ProgressStart(int32_t value);
void ProgressSize(int32_t size);
void ProgressIncrement(int32_t done);
void ProgressEnd();
void ProgressTitle(const std::string& title);
bool IsBreakRequested();

// Back to the library's own memory functions; the other callbacks outlive the last termination.
void ForgetMemoryCallbacks();

}  // namespace kvn
