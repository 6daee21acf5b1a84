/*
 * Looks up fonts by family, ignoring case, and checks when a substitute or the default stands in
 * for one. The default name and its switch are state that outlasts a call, so the order of the
 * steps matters.
 */
#include "kernel/fonts/font_manager.h"

#include <gtest/gtest.h>

namespace kvn::kernel::fonts {
namespace {

TEST(FontManagerTest, FindsFamiliesExactlyOrBySubstitute) {
  ASSERT_TRUE(LoadFonts());
  const auto regular = FindFont("DejaVu Sans"), bold = FindFont("dejavu sans", true);
  ASSERT_TRUE(regular && bold);
  EXPECT_NE(regular->path, bold->path);
  EXPECT_FALSE(FindFont("No Such Family"));
  EXPECT_TRUE(FindFontOrSubstitute("No Such Family"));
  SetDefaultFontName("DejaVu Sans Mono");
  // While this is on, the default wins even over a family that is present.
  SetUseDefaultFontName(true);
  EXPECT_EQ(FindFontOrSubstitute("DejaVu Sans")->path, FindFont("DejaVu Sans Mono")->path);
  SetUseDefaultFontName(false);
  SetDefaultFontName("Myriad Pro");
  EXPECT_EQ(FindFontOrSubstitute("DejaVu Sans")->path, regular->path);
  RemoveAllFonts();
}

TEST(FontManagerTest, KnowsEnglishNames) {
  EXPECT_EQ(FindEnglishFontName("DejaVu Sans"), "DejaVu Sans");
  EXPECT_FALSE(FindEnglishFontName("\u540d\u524d"));
}

}  // namespace
}  // namespace kvn::kernel::fonts
