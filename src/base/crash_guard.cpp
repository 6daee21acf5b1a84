#include "base/crash_guard.h"

#include <execinfo.h>
#include <fcntl.h>
#include <setjmp.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>

#include "base/progress.h"
#include "base/reported_file.h"

namespace kvn {
namespace {

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL};
constexpr size_t kStackSize = 64 * 1024;

struct Guard {
  sigjmp_buf back;
  std::string dump_path;
};
thread_local Guard* guard = nullptr;

std::string DumpPath() {
  const char* folder = std::getenv("WV_DEBUG_OUTPUT_DIRECTORY");
  return folder ? std::string(folder) + "/DebugDump.dmp" : std::string();
}

// Called inside the signal handler too: no allocation, no buffered output.
void WriteDump(const std::string& path, std::string_view what, const void* address) {
  if (path.empty()) return;
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, 0600);
  if (file < 0) return;
  char line[64] = " at 0x", *end = line + 6;
  for (int shift = 60; shift >= 0; shift -= 4)
    *end++ = "0123456789abcdef"[reinterpret_cast<uintptr_t>(address) >> shift & 15];
  *end++ = '\n';
  void* frames[64];
  if (write(file, what.data(), what.size()) > 0 && write(file, line, end - line) > 0)
    backtrace_symbols_fd(frames, backtrace(frames, 64), file);
  close(file);
}

struct sigaction host_actions[std::size(kSignals)];  // what stood there before

// Hosts whose runtime lives with such signals, as those of Java and .NET do, get theirs.
void PassOn(int signal, siginfo_t* info, void* context) {
  const struct sigaction& host = host_actions[std::ranges::find(kSignals, signal) - kSignals];
  if (host.sa_flags & SA_SIGINFO) return host.sa_sigaction(signal, info, context);
  if (host.sa_handler == SIG_IGN && info->si_code <= 0) return;  // a fault would come again and again
  if (host.sa_handler != SIG_DFL && host.sa_handler != SIG_IGN) return host.sa_handler(signal);
  ::signal(signal, SIG_DFL);
  raise(signal);
}

void HandleSignal(int signal, siginfo_t* info, void* context) {
  if (!guard) return PassOn(signal, info, context);  // another thread's: nothing of ours
  WriteDump(guard->dump_path, strsignal(signal), info->si_addr);
  siglongjmp(guard->back, 1);
}

// The handlers, on a stack of their own so that an overflow can be handled too.
class SignalHandlers {
 public:
  SignalHandlers() : stack_(new char[kStackSize]) {
    void* prime;  // the first backtrace loads a library
    backtrace(&prime, 1);
    stack_t stack{};
    stack.ss_sp = stack_.get();
    stack.ss_size = kStackSize;
    sigaltstack(&stack, &old_stack_);
    struct sigaction action {};
    action.sa_sigaction = &HandleSignal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (size_t i = 0; i < std::size(kSignals); ++i) {
      sigaction(kSignals[i], nullptr, &old_actions_[i]);
      if (old_actions_[i].sa_sigaction != &HandleSignal) host_actions[i] = old_actions_[i];
      sigaction(kSignals[i], &action, nullptr);
    }
  }
  ~SignalHandlers() {
    for (size_t i = 0; i < std::size(kSignals); ++i) sigaction(kSignals[i], &old_actions_[i], nullptr);
    sigaltstack(&old_stack_, nullptr);
  }

 private:
  std::unique_ptr<char[]> stack_;
  stack_t old_stack_;
  struct sigaction old_actions_[std::size(kSignals)];
};

bool RunCatching(const std::function<void()>& body) {
  try {
    body();
    return true;
  } catch (const std::exception& exception) {
    WriteDump(DumpPath(), exception.what(), nullptr);
  } catch (...) {
    WriteDump(DumpPath(), "unknown exception", nullptr);
  }
  return false;
}

}  // namespace

bool RunCrashGuarded(const std::function<void()>& body, bool handle_signals) {
  const char* catching = std::getenv("GTEST_CATCH_EXCEPTIONS");
  if (catching && std::string_view(catching) == "0") {
    body();
    return true;
  }
  if (!handle_signals) return RunCatching(body);
  const SignalHandlers handlers;
  Guard here{{}, DumpPath()};
  Guard* const outer = guard;
  ProgressScope* const progress = ProgressScope::Outermost();
  bool completed = false;
  if (sigsetjmp(here.back, 1) == 0) {
    guard = &here;
    completed = RunCatching(body);
  }
  guard = outer;
  if (!completed) ProgressScope::ReturnTo(progress), ReportedFile::Forget();
  return completed;
}

}  // namespace kvn
