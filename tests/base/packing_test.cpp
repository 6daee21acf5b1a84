#include "base/packing.h"

#include <gtest/gtest.h>

#include "pack_zstd.h"

namespace kvn {
namespace {

TEST(Packing, GivesBackWhatItTookAndNothingOfDamage) {
  const struct {
    const char* name;
    std::string (*pack)(std::string_view);
    std::optional<std::string> (*unpack)(std::string_view, Allowance&);
  } kinds[] = {{"deflate", PackDeflated, UnpackDeflated},
               {"zlib", PackZlib, UnpackZlib},
               {"gzip", PackGzip, UnpackGzip},
               {"xz", PackXz, UnpackXz},
               {"zstd", PackZstd, UnpackZstd}};
  std::string content;
  for (int i = 0; i < 100'000; ++i) content += std::to_string(i * 7919 % 10007);
  for (const auto& [name, pack, unpack] : kinds) {
    SCOPED_TRACE(name);
    Allowance allowance(0);
    EXPECT_EQ(unpack(pack(""), allowance), "");
    const std::string packed = pack(content);
    EXPECT_LT(packed.size(), content.size() / 2);
    EXPECT_EQ(unpack(packed, allowance), content);
    EXPECT_EQ(unpack(packed + "what follows", allowance), content);
    EXPECT_EQ(unpack(packed.substr(0, packed.size() / 2), allowance), std::nullopt);
    EXPECT_EQ(unpack("no packed data", allowance), std::nullopt);
    while (allowance.Take(content.size() / 2)) {
    }
    EXPECT_EQ(unpack(packed, allowance), std::nullopt);
  }
}

}  // namespace
}  // namespace kvn
