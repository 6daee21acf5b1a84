#include "base/base64.h"

#include <gtest/gtest.h>

namespace kvn {

TEST(Base64, GoesBothWays) {
  constexpr std::pair<std::string_view, std::string_view> kCases[] = {
      {"", ""}, {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}, {{"\0\xFF\xFB\xEF\xBE", 5}, "AP/7774="}};
  for (const auto& [bytes, text] : kCases) {
    EXPECT_EQ(ToBase64(bytes), text);
    EXPECT_EQ(FromBase64(text), bytes);
  }
}

TEST(Base64, TakesTextInLines) { EXPECT_EQ(FromBase64("YW\r\n Jj\n"), "abc"); }

}  // namespace kvn
