#include "base/report.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/files.h"
#include "base/message_catalogue.h"
#include "base/reported_file.h"

namespace kvn {
namespace {

TEST(MessageCatalogueTest, TakesOnlyTextsThatFitTheDefault) {
  const std::string catalogue = TemporaryPath(".xx");
  ASSERT_TRUE(WriteFile(catalogue, "#17:hidden\n17:Fehler %d in [%s]\\n\r\n1:%s%n%d\n"));
  const PathParts parts = SplitPath(catalogue);
  setenv("PLOVMSGS", parts.folder.c_str(), 1);
  setenv("PLOVLNG", "xx", 1);
  EXPECT_EQ(CatalogueText((parts.name + ":17").c_str(), "ERROR %d: [%s]", 3, "100%s"), "Fehler 3 in [100%s]\n");
  EXPECT_EQ(CatalogueText((parts.name + ":1").c_str(), "ERROR %d", 3), "ERROR 3");
  EXPECT_EQ(CatalogueText(parts.name.c_str(), "ERROR %d", 3), "ERROR 3");
}

TEST(ReportTest, TheConsoleNumbersErrorsAndWarnings) {
  testing::internal::CaptureStdout();
  Report(Severity::Error, "100% broken", "part.stp");
  Report(Severity::Warning, "odd");
  Report(Severity::Message, "unheard");
  {
    const ReportedFile assembly("pair.stp");
    { const ReportedFile component("bolt.stp"); }
    Report(Severity::Warning, "empty");
  }
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "\n  ERROR 1: [part.stp]\n100% broken\n  WARNING 1 :\n  odd\n  WARNING 2 : [pair.stp]\nempty");
}

}  // namespace
}  // namespace kvn
