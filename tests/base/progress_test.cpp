#include "base/progress.h"

#include <gtest/gtest.h>

#include <vector>

namespace kvn {
namespace {

std::vector<int32_t> positions;
int ends = 0;
int32_t break_flag = 0;

class ProgressTest : public testing::Test {
 protected:
  void SetUp() override {
    positions.clear();
    ends = break_flag = 0;
    ProgressSink sink;
    sink.position = [](int32_t position) { positions.push_back(position); };
    sink.end = [] { ++ends; };
    sink.break_flag = &break_flag;
    SetProgressSink(sink);
  }
  void TearDown() override { SetProgressSink({}); }
};

TEST_F(ProgressTest, ChildrenShareTheRangeOfTheirParent) {
  {
    ProgressScope root("work", 100);
    { ProgressScope phase(root, 30, 0); }
    EXPECT_EQ(positions.back(), 30);
    {
      ProgressScope phase(root, 70, 7);
      phase.Step();
      EXPECT_EQ(positions.back(), 40);
    }
    EXPECT_EQ(positions.back(), 100);
    EXPECT_TRUE(std::is_sorted(positions.begin(), positions.end()));
    EXPECT_EQ(ends, 0);
  }
  EXPECT_EQ(ends, 1);
}

TEST_F(ProgressTest, WorkInsideOfOtherWorkHasNoRangeOfItsOwn) {
  {
    ProgressScope outer("files", 4);
    outer.Offer(2);
    {
      ProgressScope inner("file", 100);
      inner.Step(50);
      EXPECT_EQ(positions, std::vector{1});
    }
    EXPECT_EQ(positions.back(), 2);
    {
      ProgressScope silent("file", 100);
      silent.Step(50);
    }
    EXPECT_EQ(positions.back(), 2);
  }
  EXPECT_EQ(ends, 1);
}

TEST_F(ProgressTest, TheBreakFlagStopsTheWork) {
  ProgressScope root("work", 10);
  EXPECT_FALSE(root.Step());
  break_flag = 1;
  EXPECT_TRUE(root.Step());
  EXPECT_TRUE(IsBreakRequested());
}

}  // namespace
}  // namespace kvn
