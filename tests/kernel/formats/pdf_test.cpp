#include "kernel/formats/pdf/pdf.h"

#include <gtest/gtest.h>
#include "base/packing.h"

namespace kvn::kernel {
namespace {

TEST(Pdf, FindsStreamsByTheirDictionaries) {
  const std::string packed = PackZlib("unpacked");
  const struct {
    const char* what;
    std::string pdf;
    std::vector<std::string> streams;
  } cases[] = {{"in one line", "1 0 obj <</Subtype /PRC>> stream\nabc\nendstream\n", {"abc"}},
               {"in several", "<<\n/Subtype /PRC\n/Length 3\n>>\nstream\nabc\nendstream\n", {"abc"}},
               {"no data", "<</Subtype/U3D>>\nstream\nendstream\n", {""}},
               {"subtype of an inner dictionary", "<</DecodeParms<</Subtype/PRC>>/X 1>>\nstream\nabc\nendstream\n", {}},
               {"inner dictionaries", "<</A<</B<<>>>>/Subtype/PRC/C<<>>>>\nstream\nabc\nendstream\n", {"abc"}},
               {"data that ends in a line break", "<</Subtype/PRC/Length 4>>\nstream\nabc\n\nendstream\n", {"abc\n"}},
               {"data that holds the keyword",
                "<</Subtype/PRC/Length 12>>\nstream\na\nendstreamb\nendstream\n",
                {"a\nendstreamb"}},
               {"a length that is wrong", "<</Subtype/PRC/Length 9999>>\nstream\nabc\nendstream\n", {"abc"}},
               {"a length elsewhere", "<</Length 3 0 R/Subtype/PRC>>\nstream\nabc\r\nendstream\n", {"abc"}},
               {"packed", "<</Filter/FlateDecode/Subtype/PRC>>\nstream\n" + packed + "\nendstream\n", {"unpacked"}},
               {"packed, in a list",
                "<</Filter [/FlateDecode]/Subtype/PRC>>\nstream\n" + packed + "\nendstream\n",
                {"unpacked"}},
               {"another filter", "<</Filter[/FlateDecodeX]/Subtype/PRC>>\nstream\nabc\nendstream\n", {"abc"}},
               {"others between",
                "<</Subtype/Form>>\nstream\nx\nendstream\n<</Subtype/PRC>>\nstream\nabc\nendstream\n",
                {"abc"}},
               {"none at all", "trailer\n", {}}};
  for (const auto& [what, pdf, expected] : cases) {
    const auto found = Find3DStreams(Source::Memory("a.pdf", pdf));
    ASSERT_TRUE(found) << what;
    std::vector<std::string> data;
    for (const Pdf3DStream& stream : *found) data.push_back(stream.data);
    EXPECT_EQ(data, expected) << what;
  }
  for (const char* damaged : {"stream\nabc\nendstream\n", "<</Subtype/PRC\nstream\nabc\nendstream\n",
                              "/Subtype/PRC>>\nstream\nabc\nendstream\n"})
    EXPECT_FALSE(Find3DStreams(Source::Memory("a.pdf", damaged))) << damaged;
}

}  // namespace
}  // namespace kvn::kernel
