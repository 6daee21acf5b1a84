#include "base/crash_guard.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>
#include <stdexcept>
#include <thread>

#include "base/files.h"
#include "base/progress.h"

namespace kvn {
namespace {

TEST(CrashGuardTest, SurvivesExceptionsAndSignals) {
  const std::string folder = TemporaryPath("");
  std::filesystem::create_directory(folder);
  setenv("WV_DEBUG_OUTPUT_DIRECTORY", folder.c_str(), 1);
  unsetenv("GTEST_CATCH_EXCEPTIONS");
  struct sigaction before, after;
  sigaction(SIGSEGV, nullptr, &before);

  EXPECT_TRUE(RunCrashGuarded([] {}, true));
  EXPECT_FALSE(std::filesystem::exists(folder + "/DebugDump.dmp"));
  EXPECT_FALSE(RunCrashGuarded([] { throw std::runtime_error("broken file"); }, false));
  EXPECT_TRUE(ReadFile(folder + "/DebugDump.dmp")->starts_with("broken file"));
  EXPECT_FALSE(RunCrashGuarded([] { raise(SIGSEGV); }, true));
  EXPECT_TRUE(ReadFile(folder + "/DebugDump.dmp")->starts_with("Segmentation fault"));

  sigaction(SIGSEGV, nullptr, &after);
  EXPECT_EQ(before.sa_sigaction, after.sa_sigaction);
  setenv("GTEST_CATCH_EXCEPTIONS", "0", 1);
  EXPECT_THROW(RunCrashGuarded([] { throw std::runtime_error("broken file"); }, true), std::runtime_error);
  unsetenv("GTEST_CATCH_EXCEPTIONS");
  unsetenv("WV_DEBUG_OUTPUT_DIRECTORY");
}

TEST(CrashGuardTest, LeavesForeignSignalsToTheHost) {
  static int host_signals;
  struct sigaction action {
  }, before;
  action.sa_handler = [](int) { ++host_signals; };
  sigaction(SIGSEGV, &action, &before);
  EXPECT_TRUE(RunCrashGuarded([] { std::thread([] { raise(SIGSEGV); }).join(); }, true));
  EXPECT_EQ(host_signals, 1);
  sigaction(SIGSEGV, &before, nullptr);
}

TEST(CrashGuardTest, TheHostHearsTheEndOfAbandonedProgress) {
  static int ends;
  SetProgressSink({.end = [] { ++ends; }});
  const auto crash = [] {
    ProgressScope progress("work", 10);
    raise(SIGSEGV);
  };
  EXPECT_FALSE(RunCrashGuarded(crash, true));
  EXPECT_EQ(ends, 1);
  { ProgressScope next("work", 10); }
  EXPECT_EQ(ends, 2);
  SetProgressSink({});
}

}  // namespace
}  // namespace kvn
