// Layout descriptions, and documents that are brought up to date by them.
#include "pdf/layout/layout.h"

#include <gmock/gmock.h>

#include "frame/entry.h"
#include "pdf/layout/bom_rows.h"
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

TEST(LayoutTest, TablesHaveTheRowsOfABill) {
  pugi::xml_document table = Entry(R"(<BOMTable nb-rows="9"><rowstyles><style id="a"/></rowstyles>
    <coldefs><col typename="#Computed #"/><col typename="Weight"/><col typename="#ZB7NBOMHierarchic#Computed NAME"/>
      <column typename="#Computed QTY"/></coldefs>
    <row is-header="true"><c>No.</c><c text-align="right">Weight</c><c/></row>
    <row style="a"><c>old</c></row><row style="a"/></BOMTable>)");
  pdf::AttributeTable nodes;
  nodes["b.1"].attributes["Weight"] = {"3 kg"};
  std::vector<kernel::BomRow> bill;
  for (const int level : {0, 1, 2, 2, 1, 2, 3}) bill.push_back({nullptr, "n", {}, level});
  bill[2].nodes = {"b.1", "b.2"};
  pdf::WriteRows(bill, nodes, table.first_child());

  EXPECT_FALSE(table.first_child().child("row"));
  EXPECT_TRUE(table.first_child().child("styles").child("style"));
  EXPECT_STREQ(table.first_child().attribute("nb-rows").value(), "8");
  std::vector<std::string> rows;
  for (const pugi::xml_node& row : table.first_child().children("tr")) {
    std::string& text = rows.emplace_back(row.attribute("style").value());
    for (const pugi::xml_node& cell : row.children("td"))
      text += "|" + std::string(cell.attribute("text-align").value()) + cell.text().get();
    for (const pugi::xml_node& node : row.child("components-uuids").children())
      text += " " + std::string(node.attribute("id").value());
  }
  EXPECT_THAT(rows, testing::ElementsAre("|No.|rightWeight|", "a|1|right|n|0", "a|1|right|  n|0",
                                         "a|1.1|right3 kg|    n|2 b.1 b.2", "a|1.2|right|    n|0", "a|2|right|  n|0",
                                         "a|2.1|right|    n|0", "a|2.1.1|right|      n|0"));
}

}  // namespace
}  // namespace kvn::test
