#include "base/xml.h"

#include <gtest/gtest.h>

namespace kvn {
namespace {

TEST(XmlTest, WritesElementsIndentedAndEscaped) {
  const std::string path = TemporaryPath(".xml");
  OutputFile file(path);
  TextOutput output(file);
  XmlWriter xml(output, "  ");
  xml.Comment("a--b-");
  xml.Element("Root", [&] {
    xml.Attribute("text", "<a> & \"b\"\n\t\x01'€\xff\xe2\x82").AttributeUnlessEmpty("none", "");
    xml.Attribute("real", 25.4).Attribute("float", 0.1f).Attribute("byte", uint8_t{7}).Attribute("flag", true);
    xml.Element("Empty");
    xml.Element("Numbers", [&] {
      xml.Text("1 ");
      xml.Text("<\"2\">");
    });
  });
  output.Flush();
  ASSERT_TRUE(file.Commit());
  EXPECT_EQ(ReadFile(path), R"(<!--a- -b- -->
<Root text="&lt;a> &amp; &quot;b&quot;&#10;&#09;'€" real="25.399999999999999" float="0.100000001" byte="7" flag="1">
  <Empty />
  <Numbers>1 &lt;"2"&gt;</Numbers>
</Root>
)");
}

}  // namespace
}  // namespace kvn
