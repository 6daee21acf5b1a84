#include "base/stored_text.h"

#include <gtest/gtest.h>

namespace kvn {
namespace {

TEST(StoredText, Utf16OfFiles) {
  using namespace std::string_view_literals;
  const struct {
    std::string_view bytes, text;
  } cases[] = {{"", ""},
               {"a\0\xAC\x20"sv, "a\u20ac"},
               {"\x3D\xD8\x00\xDE"sv, "\U0001F600"},
               {"a\0\0\0b\0"sv, "a"},  // what follows the end is left from before
               {"a\0\x3D\xD8"sv
                "b\0"sv,
                "ab"},            // half of a pair
               {"a\0b"sv, "a"}};  // half of a unit
  for (const auto& [bytes, text] : cases) EXPECT_EQ(FromUtf16(bytes), text);
}

}  // namespace
}  // namespace kvn
