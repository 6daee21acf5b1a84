// The functions that the host gives the library: memory, reports, progress, trace.

#include <cstdlib>
#include <cstring>
#include <vector>

#include <kvnlibs/dll.h>

#include "base/progress.h"
#include "base/report.h"
#include "frame/callbacks.h"
#include "frame/entry.h"
#include "frame/trace_text.h"

namespace kvn {
namespace {

struct HostCallbacks {
  KVNAllocateFunction allocate;
  KVNReleaseFunction release;
  KVNMessageFunction message;
  KVNReportFunction warning, error;
  KVNProgressFunction start, size, increment;
  KVNProgressEndFunction end;
  KVNProgressTitleFunction title;
  KVNTraceFunction trace;
};
HostCallbacks host;

int32_t library_break_flag = 0;
int32_t* break_flag = &library_break_flag;

void ReportToHost(Severity severity, const char* source, const char* text) {
  if (severity == Severity::Message) {
    if (host.message) host.message(text);
  } else if (const auto function = severity == Severity::Warning ? host.warning : host.error) {
    function(source, text);
  }
}

template <class T>
void Answer(T* output, T value) {
  if (output) *output = value;
}

}  // namespace

void* AllocateZeroed(size_t bytes) {
  if (bytes == 0) return nullptr;
  if (!host.allocate) return std::calloc(1, bytes);
  void* block = host.allocate(bytes);
  if (block) std::memset(block, 0, bytes);
  return block;
}

void FreeAllocated(void* block) {
  if (!block) return;
  if (host.release) host.release(block);
  else std::free(block);
}

void InstallCallbacks() {
  SetReportSink(&ReportToHost);
  SetProgressSink({host.start, host.size, host.increment, host.end, host.title, break_flag});
}

void ForgetMemoryCallbacks() { host.allocate = nullptr, host.release = nullptr; }

void ReportApiTrace(const char* function, uint32_t count, const std::string* arguments, const std::string* result) {
  if (host.trace) {
    std::vector<const char*> texts;
    for (uint32_t i = 0; i < count; ++i) texts.push_back(arguments[i].c_str());
    host.trace(function, count, count ? texts.data() : nullptr, result ? result->c_str() : nullptr, 0);
    return;
  }
  if (!host.message) return;
  std::string line = std::string(function) + "(";
  for (uint32_t i = 0; i < count; ++i) line += (i ? ", " : "") + std::string(arguments[i].c_str());
  line += ")";
  if (result) line += " -> " + *result;
  Report(Severity::Message, line);
}

}  // namespace kvn

using namespace kvn;

KVNResultCode KVNDllSetCallbacksMemory(KVNAllocateFunction allocate, KVNReleaseFunction release) {
  return Enter([&] {
    if (allocate == &AllocateZeroed) allocate = nullptr;
    if (release == &FreeAllocated) release = nullptr;
    const bool restores = !allocate && !release;
    Require(restores || (!host.allocate && !host.release), KVN_CALLBACK_MEMORY_FUNCTIONS_ALREADY_SET);
    // With one half alone, blocks of one allocator would go back to the other.
    Require(!allocate == !release, KVN_INVALID_DATA);
    host.allocate = allocate;
    host.release = release;
  });
}

KVNResultCode KVNDllGetMemoryFunctions(KVNAllocateFunction* allocate, KVNReleaseFunction* release) {
  return Enter([&] {
    Answer(allocate, host.allocate ? host.allocate : &AllocateZeroed);
    Answer(release, host.release ? host.release : &FreeAllocated);
  });
}

KVNResultCode KVNDllSetCallbacksReport(KVNMessageFunction message, KVNReportFunction warning, KVNReportFunction error) {
  return Enter([&] {
    host.message = message;
    host.warning = warning;
    host.error = error;
  });
}

KVNResultCode KVNDllGetReportFunctions(KVNMessageFunction* message, KVNReportFunction* warning,
                                       KVNReportFunction* error) {
  return Enter([&] {
    Answer(message, host.message);
    Answer(warning, host.warning);
    Answer(error, host.error);
  });
}

KVNResultCode KVNDllSetCallbacksProgress(KVNProgressFunction start, KVNProgressFunction size,
                                         KVNProgressFunction increment, KVNProgressEndFunction end,
                                         KVNProgressTitleFunction title, int32_t* flag) {
  return Enter([&] {
    Require(flag, KVN_CALLBACK_INVALID_BREAK_VALUE);
    host.start = start;
    host.size = size;
    host.increment = increment;
    host.end = end;
    host.title = title;
    break_flag = flag;
    InstallCallbacks();
  });
}

KVNResultCode KVNDllGetCallbacksProgress(KVNProgressFunction* start, KVNProgressFunction* size,
                                         KVNProgressFunction* increment, KVNProgressEndFunction* end,
                                         KVNProgressTitleFunction* title, int32_t** flag) {
  return Enter([&] {
    Answer(start, host.start);
    Answer(size, host.size);
    Answer(increment, host.increment);
    Answer(end, host.end);
    Answer(title, host.title);
    Answer(flag, break_flag);
  });
}

KVNResultCode KVNDllSetCallbackAPITrace(KVNTraceFunction trace) {
  return Enter([&] { host.trace = trace; });
}
