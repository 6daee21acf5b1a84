// Layout descriptions, and documents that are brought up to date by them.
#include "pdf/layout/layout.h"

#include <gmock/gmock.h>

#include "frame/entry.h"
#include "pdf_test.h"

namespace kvn::test {
namespace {

using pdf::Layout;
namespace section = pdf::section;

pugi::xml_document Entry(const char* xml) {
  pugi::xml_document entry;
  entry.load_string(xml);
  return entry;
}

TEST(LayoutTest, KeepsEntriesInSections) {
  const pdflib::Document document;
  Layout layout = Layout::Open(document, "Host 1");
  EXPECT_FALSE(layout.Remove(section::kSearches, "A"));
  for (const char* entry : {"<Search component-unique-id='A' size='1'/>", "<Search component-unique-id='B'/>",
                            "<Search component-unique-id='A' LastApplicationVersion='Older' text='&lt;ö&#10;'/>"})
    layout.Put(section::kSearches, Entry(entry).first_child());
  EXPECT_FALSE(Layout::IsIn(document)) << "before it is saved";
  layout.Save();

  layout = Layout::Open(document, "Host 2");
  EXPECT_EQ(pdf::TextOf(layout.root()),
            "<ZB7NFullXml LastApplicationVersion=\"Host 1\" CurrentVersionFormat=\"700\">\n"
            "\t<ZB7NSearchs LastApplicationVersion=\"Host 1\">\n"
            "\t\t<Search component-unique-id=\"B\" LastApplicationVersion=\"Host 1\" />\n"
            "\t\t<Search component-unique-id=\"A\" LastApplicationVersion=\"Host 1\" text=\"&lt;ö&#10;\" />\n"
            "\t</ZB7NSearchs>\n"
            "</ZB7NFullXml>\n");
  EXPECT_TRUE(layout.Remove(section::kSearches, "A"));
  EXPECT_FALSE(layout.Find(section::kSearches, "A"));
  EXPECT_TRUE(layout.Remove(section::kSearches, "B"));
  EXPECT_FALSE(layout.Section(section::kSearches));
}

TEST(LayoutTest, KnowsItsVersions) {
  const std::pair<const char*, bool> texts[] = {{"<ZB7NFullXml CurrentVersionFormat='99'/>", false},
                                                {"<ZB7NFullXml CurrentVersionFormat='100'/>", true},
                                                {"<ZB7NFullXml CurrentVersionFormat='799'/>", true},
                                                {"<ZB7NFullXml CurrentVersionFormat='800'/>", false},
                                                {"<ZB7NFullXml/>", false},
                                                {"<ZB7NFullXml CurrentVersionFormat='700'>", false},
                                                {"<Other CurrentVersionFormat='700'/>", false}};
  for (const auto& [text, is_known] : texts) {
    const pdflib::Document document;
    document.DictionaryIn(document.catalog(), "PDFLayout").Set("ZB7NFullXml", document.AddTextStream(text));
    const KVNResultCode code = RunGuarded([&] { Layout::Open(document); });
    EXPECT_EQ(code, is_known ? KVN_SUCCESS : KVNPDF_XML_VERSION_INCOMPATIBLE) << text;
  }
}

}  // namespace
}  // namespace kvn::test
