#include "frame/lifecycle.h"

#include <gtest/gtest.h>
#include <kvnlibs/loader.h>

#include <cstdlib>
#include <cstring>

#include "base/progress.h"
#include "base/report.h"
#include "frame/callbacks.h"

namespace kvn {
namespace {

TEST(LifecycleTest, CountsInitialisations) {
  EXPECT_EQ(KVNDllTerminate(), KVN_INITIALIZE_NOT_CALLED);
  EXPECT_EQ(KVNDllInitialize(12, 3), KVN_SUCCESS);
  EXPECT_EQ(KVNDllInitialize(13, 4), KVN_SUCCESS);
  EXPECT_EQ(GetCallerInterfaceVersion(), 120003);
  EXPECT_EQ(KVNDllTerminate(), KVN_SUCCESS);
  EXPECT_EQ(KVNDllIsInitialized(), KVN_SUCCESS);
  EXPECT_EQ(KVNDllTerminate(), KVN_SUCCESS);
  EXPECT_EQ(KVNDllIsInitialized(), KVN_INITIALIZE_NOT_CALLED);
  EXPECT_EQ(GetCallerInterfaceVersion(), -10001);
}

TEST(LifecycleTest, ReadsTheOpenFileLimitFromItsSetting) {
  const std::pair<const char*, int> cases[] = {
      {nullptr, 2048}, {"many", 2048}, {"100000", 8192}, {"1", 3}, {" 512x", 512}};
  for (const auto& [setting, limit] : cases) EXPECT_EQ(OpenFileLimit(setting), limit);
}

class CallbacksTest : public testing::Test {
 protected:
  void SetUp() override { KVNDllInitialize(24, 0); }
  void TearDown() override { KVNDllTerminate(); }
};

TEST_F(CallbacksTest, MemoryComesFromTheHostAndIsZeroed) {
  static int blocks = 0;
  const KVNAllocateFunction allocate = [](size_t bytes) { return ++blocks, std::memset(std::malloc(bytes), 7, bytes); };
  const KVNReleaseFunction release = [](void* block) { --blocks, std::free(block); };
  KVNAllocateFunction own_allocate;
  KVNReleaseFunction own_release;
  ASSERT_EQ(KVNDllGetMemoryFunctions(&own_allocate, &own_release), KVN_SUCCESS);
  EXPECT_EQ(KVNDllSetCallbacksMemory(allocate, nullptr), KVN_INVALID_DATA);
  ASSERT_EQ(KVNDllSetCallbacksMemory(allocate, release), KVN_SUCCESS);
  EXPECT_EQ(KVNDllSetCallbacksMemory(allocate, release), KVN_CALLBACK_MEMORY_FUNCTIONS_ALREADY_SET);
  auto* const block = static_cast<char*>(AllocateZeroed(4));
  EXPECT_EQ(blocks, 1);
  EXPECT_EQ(std::string(block, 4), std::string(4, '\0'));
  FreeAllocated(block);
  EXPECT_EQ(blocks, 0);
  EXPECT_EQ(KVNDllSetCallbacksMemory(own_allocate, own_release), KVN_SUCCESS);
}

TEST_F(CallbacksTest, ReportsReachTheirFunction) {
  static std::string heard;
  const KVNReportFunction report = [](const char* source, const char* text) {
    heard = std::string(source ? source : "none") + ": " + text;
    return 0;
  };
  KVNDllSetCallbacksReport(nullptr, nullptr, report);
  Report(Severity::Warning, "dropped");
  EXPECT_EQ(heard, "");
  Report(Severity::Error, std::string(3000, '%'), "file");
  EXPECT_EQ(heard, "file: " + std::string(3000, '%'));
  KVNDllSetCallbacksReport(nullptr, nullptr, nullptr);
}

TEST_F(CallbacksTest, TheHostsBreakFlagIsHeard) {
  int32_t* flag = nullptr;
  static int32_t own_flag = 0;
  ASSERT_EQ(KVNDllGetCallbacksProgress(nullptr, nullptr, nullptr, nullptr, nullptr, &flag), KVN_SUCCESS);
  EXPECT_TRUE(flag);
  EXPECT_EQ(KVNDllSetCallbacksProgress(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
            KVN_CALLBACK_INVALID_BREAK_VALUE);
  ASSERT_EQ(KVNDllSetCallbacksProgress(nullptr, nullptr, nullptr, nullptr, nullptr, &own_flag), KVN_SUCCESS);
  EXPECT_FALSE(IsBreakRequested());
  own_flag = 1;
  EXPECT_TRUE(IsBreakRequested());
  own_flag = 0;
}

}  // namespace
}  // namespace kvn
