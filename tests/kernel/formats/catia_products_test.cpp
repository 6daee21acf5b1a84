// Assemblies of CATIA V5, as its releases before and since 2008 write them.
#include <filesystem>

#include "base/files.h"
#include "base/report.h"
#include "kernel/formats/catia_objects.h"
#include "kernel/formats/made_files.h"
#include "kernel/model/units.h"

namespace kvn::kernel {
namespace {

using std::string_literals::operator""s;

using Thing = CatiaObject;
using Setting = CatiaSetting;

// The files that a product refers to, by their numbers from 1 on. All have one identifier.
std::string Documents(const std::vector<std::string>& paths, char identifier) {
  std::string stream, numbers;
  const auto add = [&](const std::string& path) {
    const std::string entry =
        BytesOf("\x11\3"s, std::string(15, '\0'), identifier, "\0\0\0\0\5CATIA\0\0\0\0\5DocId\0\0\1\4File\7CATPart"s,
                static_cast<uint16_t>(path.size()), path);
    stream += "\x22" + BytesOf(static_cast<uint32_t>(entry.size()));
    // Each byte of an entry is written on its own behind two others, so ten bytes take thirty.
    for (const char byte : entry) stream += "\x3B\1"s + byte;
    stream += std::string(23, '\0');
  };
  // This entry gets no number, so the first path is document 1.
  add("itself");
  for (uint32_t number = 1; const std::string& path : paths) {
    add(path);
    numbers += "\x24" + BytesOf(number++);
  }
  return stream + numbers;
}

std::string Product(const std::vector<Thing>& things, const std::vector<std::string>& documents,
                    ObjectForm form = ObjectForm::Records, char identifier = 1) {
  return CatiaDocument({{"CATProdCont", CatiaObjects(things, form)}},
                       {{"CATIA1/\3CATDocumentProperty", Documents(documents, identifier)}});
}

// Two boxes: one 100 mm along x and red, the other where it was made, and within a component that has no file.
std::vector<Thing> Two() {
  // The box is turned as well: its centre (5, 5, 5) goes to (-5, 5, 5) and then by 100 to (95, 5,
  // 5). Object 6 is a use of 7 in the same container, hence document 0, and the box within has 7
  // as its father, not 6.
  const Thing itself{2, "pair", 0, 0, 0, {{"_PartNumber", "P-2"}, {"_Revision", "B"}}, {{"_Component", {4, 6}}}},
      moved{
          4, "box", 2, 1, 2, {{"_InstanceName", "box.1"}}, {{"_BagRepsList", {5}}}, {}, {}, {}, "\x84\x21\xFF\0\0\1"s},
      place{5, "3DIC", 4, 0, 0, {}, {}, {0, 1, 0, -1, 0, 0, 0, 0, 1, 100, 0, 0}},
      group{6, "group", 2, 0, 7, {{"_InstanceName", "group.1"}}},
      group_itself{7, "group", 0, 0, 0, {}, {{"_Component", {8}}}},
      within{8, "box", 7, 1, 2, {{"_InstanceName", "box.1"}, {"_DescriptionInst", "the other"}}};
  // Tests change these by index, so the order counts: 1 is the moved box, 3 the group and 5 the
  // box within.
  return {itself, moved, place, group, group_itself, within};
}

}  // namespace

std::string CatiaProduct() { return Product(Two(), {"C:\\parts\\BOX.CATPart"}); }
std::string OldCatiaProduct() { return Product(Two(), {"C:\\parts\\BOX.CATPart"}, ObjectForm::Plain); }

std::string CatiaProductThatRepeats() {
  // Object 4 lists itself as well, 50,000 times on each level, so a reader that follows every
  // entry would not come to an end.
  const std::vector<uint32_t> same(50'000, 4);
  return Product({{2, "top", 0, 0, 0, {}, {{"_Component", same}}}, {4, "box", 2, 1, 2, {}, {{"_Component", same}}}},
                 {"C:\\parts\\BOX.CATPart"});
}

namespace {

class CatiaProductsTest : public MadeFilesTest {
 protected:
  void SetUp() override {
    MadeFilesTest::SetUp();
    // The name differs in case from the BOX.CATPart that some products refer to, and the folder
    // from theirs, so the component has to be found by its name beside the product.
    Write("box.CATPart", CatiaPart());
  }
};

TEST_F(CatiaProductsTest, ComponentsWithAndWithoutFiles) {
  const std::string of_release_17 = Product(Two(), {"C:\\parts\\BOX.CATPart"}, ObjectForm::FirstRecords);
  for (const auto& product : {CatiaProduct(), of_release_17, OldCatiaProduct()}) {
    const LoadedModel loaded = Read(Write("pair.CATProduct", product));
    ASSERT_EQ(loaded.status, ReadStatus::Read);
    EXPECT_THAT(Seen(loaded), testing::ElementsAre("95 5 5 r5", "5 5 5 r5"));
    const ProductOccurrence& root = *loaded.model->roots.at(0);
    EXPECT_THAT(NamesBelow(root), testing::ElementsAre("pair", " box.1", " group.1", "  box.1"));
    EXPECT_EQ(TextOf(root.attributes().at(0)->title), "Part Number");
    EXPECT_EQ(TextOf(root.attributes().at(1)->title), "Revision");
    EXPECT_EQ(ColorOf(Child(root, 0)), (Color{1, 0, 0}));
    const ProductOccurrence& within = *Child(root, 1).Components().at(0);
    EXPECT_EQ(TextOf(within.attributes().at(0)->title), "Instance Description");
    const auto& information = *within.information()->Specific<Catia5Information>();
    // The path is kept as the product writes it, though the file was found elsewhere. The time is
    // that of the link, as Two sets none, and 8 is the number of the object.
    EXPECT_EQ(information.root_file, "C:\\parts\\BOX.CATPart");
    EXPECT_EQ(information.root_modification_time, 1'700'000'000);
    EXPECT_EQ(information.product_identifier, 8);
    EXPECT_TRUE(information.from_part);
  }
}

// An assembly above decides for itself: it shows what is hidden there, hides what is shown, and moves it.
TEST_F(CatiaProductsTest, ChangesFurtherDown) {
  std::vector<Thing> pair = Two();
  // Hides the moved box in its own product, so that just the one in the group is left to see.
  pair[1].shown = "\x84\x09\0"s;
  Write("pair.CATProduct", Product(pair, {"box.CATPart"}));
  // Writes top.CATProduct anew each time; the last one written is what the level above reads.
  const auto seen = [&](std::vector<Thing> things) {
    return Seen(Read(Write("top.CATProduct", Product(things, {"pair.CATProduct"}))));
  };
  std::vector<Thing> top{{2, "top", 0, 0, 0, {}, {{"_Component", {3}}}},
                         {3, "pair", 2, 1, 2, {}, {{"_Component", {4}}}}};
  // Prototype 4 is the number of the box in pair.CATProduct, so this object changes that use
  // without adding another.
  top.push_back({4, "box", 3, 1, 4});
  EXPECT_THAT(seen(top), testing::ElementsAre("5 5 5 r5"));
  top[2].shown = "\x84\1\0"s;
  EXPECT_THAT(seen(top), testing::ElementsAre("95 5 5 r5", "5 5 5 r5"));
  top[2].lists = {{"_BagRepsList", {5}}};
  // The place replaces the one further down: the centre goes from (5, 5, 5) to (5, 5, 55), with
  // neither the turn nor the 100 along x.
  top.push_back({5, "3DIC", 4, 0, 0, {}, {}, {1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 50}});
  EXPECT_THAT(seen(top), testing::ElementsAre("5 5 55 r5", "5 5 5 r5"));

  // One more level has other numbers for the same.
  std::vector<Thing> above{{2, "above", 0, 0, 0, {}, {{"_Component", {3}}}},
                           {3, "top", 2, 1, 2, {}, {{"_Component", {9}}}},
                           {9, "pair", 3, 1, 3, {}, {{"_Component", {10}}}},
                           {10, "box", 9, 1, 4, {}, {}, {}, {}, "\x84\x09\0"s}};
  // The outermost product hides what top.CATProduct shows again, so that the box in the group
  // remains alone.
  EXPECT_THAT(Seen(Read(Write("above.CATProduct", Product(above, {"top.CATProduct"})))),
              testing::ElementsAre("5 5 5 r5"));
}

TEST_F(CatiaProductsTest, ChangesWithinComponentsWithoutFiles) {
  std::vector<Thing> pair = Two();
  pair[5].shown = "\x84\x09\0"s;
  EXPECT_THAT(Seen(Read(Write("pair.CATProduct", Product(pair, {"box.CATPart"})))), testing::ElementsAre("95 5 5 r5"));
  // The box is a use of 8, though 8 hangs below 7 and the group here is a use of 6: the change has
  // to find its way through the prototype of the group.
  const std::vector<Thing> top{{2, "top", 0, 0, 0, {}, {{"_Component", {3}}}},
                               {3, "pair", 2, 1, 2, {}, {{"_Component", {4}}}},
                               {4, "group", 3, 1, 6, {}, {{"_Component", {5}}}},
                               {5, "box", 4, 1, 8, {}, {}, {}, {}, "\x84\1\0"s}};
  EXPECT_THAT(Seen(Read(Write("top.CATProduct", Product(top, {"pair.CATProduct"})))),
              testing::ElementsAre("95 5 5 r5", "5 5 5 r5"));
}

// Standard parts are no uses of anything: their kind itself comes from their file, that of others from CATIA's own.
TEST_F(CatiaProductsTest, StandardParts) {
  std::vector<Thing> screwed{{2, "screwed", 0, 0, 0, {}, {{"_Component", {3, 4, 6}}}},
                             {3, "screw", 2},
                             {4, "screw", 2, 0, 0, {}, {{"_BagRepsList", {5}}}},
                             {5, "3DIC", 4, 0, 0, {}, {}, {1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 20}},
                             {6, "group", 2}};
  // Objects 3 and 4 share kind 8, but just the first tells its document below; the second has to
  // take it from the kind.
  screwed[1].kind = screwed[2].kind = 8, screwed[4].kind = 9;
  std::string product;
  // Both ways of telling get the same test. Document 2 is box.CATPart, and the group's kind comes
  // from document 1, which gives it no shape.
  for (const auto catalog : {&Thing::catalog, &Thing::listed_catalog}) {
    std::vector<Thing> told = screwed;
    told[1].*catalog = 2, told[4].*catalog = 1;
    product = Write("screwed.CATProduct", Product(told, {"ProductModel.feat", "box.CATPart"}));
    EXPECT_THAT(Seen(Read(product)), testing::ElementsAre("5 5 5 r5", "5 5 25 r5"));
  }
  // By now product is the file that lists its kinds, from the last round.
  std::filesystem::remove(folder_ + "box.CATPart");
  EXPECT_EQ(Read(product).status, ReadStatus::MissingComponents);
}

TEST_F(CatiaProductsTest, DeactivatedAndMissingComponents) {
  std::vector<Thing> pair = Two();
  pair[1].is_active = false;
  EXPECT_THAT(Seen(Read(Write("pair.CATProduct", Product(pair, {"box.CATPart"})))), testing::ElementsAre("5 5 5 r5"));

  // Both boxes use this one document, so nothing is left to see.
  const std::string product = Write("pair.CATProduct", Product(Two(), {"ball.CATPart"}));
  const LoadedModel missing = Read(product);
  EXPECT_EQ(missing.status, ReadStatus::MissingComponents);
  EXPECT_THAT(Seen(missing), testing::ElementsAre());
}

// A renamed file is still the component, a copy that was changed since isn't, nor is another document of that name.
TEST_F(CatiaProductsTest, RenamedFilesCopiesAndTakenNames) {
  constexpr uint32_t kSaved = 1'700'000'000;
  const std::vector<Thing> top{{2, "top", 0, 0, 0, {}, {{"_Component", {3}}}}, {3, "two", 2, 1, 2}};
  // Links carry the time kSaved. With another name the time has to match, so pair saved a second
  // later isn't taken; under the expected name a later time will do, but not identifier 1 where 9
  // is expected.
  for (const auto& [name, time, identifier, is_it] : {std::tuple("pair", kSaved, 1, true),
                                                      {"pair", kSaved + 1, 1, false},
                                                      {"two", kSaved + 1, 1, true},
                                                      {"two", kSaved, 9, false}}) {
    std::vector<Thing> pair = Two();
    pair[0].time = time;
    const std::string file = Write(name + ".CATProduct"s, Product(pair, {"box.CATPart"}));
    const LoadedModel loaded = Read(
        Write("top.CATProduct", Product(top, {"two.CATProduct"}, ObjectForm::Records, static_cast<char>(identifier))));
    EXPECT_EQ(loaded.status, is_it ? ReadStatus::Read : ReadStatus::MissingComponents) << name << time << identifier;
    EXPECT_EQ(Seen(loaded).size(), is_it ? 2 : 0);
    // Otherwise the next round could find the file of this one.
    std::filesystem::remove(file);
  }
}

TEST_F(CatiaProductsTest, PropertiesThatUsersDefine) {
  const auto parameter = [](uint32_t number, const std::string& name, uint32_t kind, const std::string& measure,
                            const std::string& value) {
    Thing thing{number, measure, 3, 0, 0, {{"name", name}}};
    thing.setting = {kind, measure, value};
    return thing;
  };
  // Three places for the list in three forms make nine readings.
  for (const auto& [container, list] :
       {std::pair("CATProdCont", "_AttrForLiterals"), {"CATPrtCont", "UserParameters"}, {"CATPrtCont", "_FtrList"}})
    for (const ObjectForm form : {ObjectForm::Plain, ObjectForm::FirstRecords, ObjectForm::Records}) {
      // Number 4 is listed twice in Components, but has to appear once.
      const std::vector<Thing> things{{2, "it", 0, 0, 0, {}, {{list, {3}}}},
                                      {3, "ParameterSet", 2, 0, 0, {}, {{"Components", {4, 5, 6, 7, 4}}}},
                                      parameter(4, "Bore", 21, "LENGTH", CatiaNumber(10.5)),
                                      parameter(5, "Supplier", 18, "String", "ACME"),
                                      parameter(6, "Is bought", 17, "Boolean", CatiaNumber(2u)),
                                      parameter(7, "Teeth", 28, "Integer", CatiaNumber(20u))};
      const std::string unseen = CatiaFile({{"SceneGraph/MainDataStream", "nothing"}});
      const LoadedModel loaded =
          Read(Write("it.CATPart", CatiaDocument({{container, CatiaObjects(things, form)}, {"CATCGRCont", unseen}})));
      ASSERT_EQ(loaded.status, ReadStatus::Read);
      std::vector<std::string> titles;
      std::vector<decltype(AttributeValue::value)> values;
      for (const Ref<Attribute>& attribute : loaded.model->roots[0]->attributes()) {
        titles.push_back(TextOf(attribute->title));
        values.push_back(attribute->values.at(0).value);
      }
      EXPECT_THAT(titles, testing::ElementsAre("Bore", "Supplier", "Is bought", "Teeth"));
      // Lengths stay in millimetres: 10.5 is not converted, its unit tells the factor 0.001 to
      // metres.
      const uint16_t millimetres = IndexOfMeasure("mm", {{static_cast<uint32_t>(BasicUnit::Metre), 1, 0.001}});
      // The Boolean that was written as 2 is read as 1.
      EXPECT_THAT(values, testing::ElementsAre(RealValue{10.5, millimetres}, "ACME"s, 1, 20));
    }
}

TEST_F(CatiaProductsTest, TellWhatTheyLose) {
  // Static, so that the sink can use it without a capture.
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += text; });
  const auto said_of = [&](const std::vector<Thing>& things, const std::string& other) {
    said.clear();
    EXPECT_EQ(Read(Write("pair.CATProduct", Product(things, {"box.CATPart", other}))).status, ReadStatus::Read);
    return said;
  };
  std::vector<Thing> pair = Two();
  // A document that no object uses may be missing without a word about components. The first
  // letter is left out to match it in either case.
  EXPECT_THAT(said_of(pair, "unused.CATPart"), testing::Not(testing::HasSubstr("omponents")));
  EXPECT_THAT(said_of(pair, "C:\\parts\\tyre.WRL"), testing::HasSubstr("tyre.WRL"));
  // No object has this number, so the group is lost as one component, whatever it held.
  pair[3].prototype = 99;
  EXPECT_THAT(said_of(pair, ""), testing::HasSubstr("Components that can't be read: 1"));
  // Later tests in this process would report to the sink otherwise.
  SetReportSink(nullptr);
}

// Where CATIA keeps what it displayed of parts, that is shown instead of them.
TEST_F(CatiaProductsTest, DisplayedParts) {
  const std::string product = Write("pair.CATProduct", CatiaProduct()), displayed = folder_ + "cache/cgr/#2/parts/";
  // From here on the part can come just from the displayed ones.
  std::filesystem::remove(folder_ + "box.CATPart");
  EXPECT_EQ(Read(product).status, ReadStatus::MissingComponents);
  options_.catia.displayed_parts = folder_ + "cache";
  std::filesystem::create_directories(displayed);
  // Without a time in its name the file isn't taken; the one below with a time is.
  Write("cache/cgr/#2/parts/BOX.CATPart.cgr", CatiaPart());
  EXPECT_EQ(Read(product).status, ReadStatus::MissingComponents);
  Write("cache/cgr/#2/parts/BOX.CATPart_2024-05-17-11.20.30.cgr", CatiaPart());
  EXPECT_THAT(Seen(Read(product)), testing::ElementsAre("95 5 5 r5", "5 5 5 r5"));
}

}  // namespace
}  // namespace kvn::kernel
