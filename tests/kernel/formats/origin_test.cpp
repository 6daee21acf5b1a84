// What files say of themselves, and who they are without a name.
#include <gmock/gmock.h>

#include "base/text.h"
#include "kernel/formats/file_information.h"
#include "kernel/formats/made_files.h"

namespace kvn::kernel {

// GoogleTest finds this through the namespace of its argument, so it has to stand beside
// FileInformation, outside the unnamed namespace below.
void PrintTo(const FileInformation& information, std::ostream* out) {
  *out << information.system << " | " << information.program << " | " << information.version << " | "
       << information.time;
}

namespace {

using std::string_literals::operator""s;
using testing::FieldsAre;

// One pixel of 24 bits: 40 bytes of header, then a row of three bytes filled up to four. The
// suffix s keeps the last zero, at which a plain literal would stop.
const std::string kBitmap = BytesOf(40u, 1u, 1u, uint16_t{1}, uint16_t{24}, 0u, 4u, 0u, 0u, 0u, 0u) + "\1\2\3\0"s;
// In a file, 14 bytes more come first: 14 + 40 + 4 = 58 bytes in all, with the pixels from byte
// 54. ThumbnailOf has to add them.
const std::string kBitmapFile = "BM" + BytesOf(58u, 0u, 54u) + kBitmap;

std::string RhinoText(const std::string& text) {
  return BytesOf(static_cast<uint32_t>(text.size() + 1), Wide(text + '\0'));
}

std::string RhinoFile() {
  const auto chunk = [](uint32_t type, const std::string& content) {
    return BytesOf(type, static_cast<uint64_t>(content.size())) + content;
  };
  // A date is seconds, minutes, hours, day, month from 0 and year from 1900: 7, 8, 9, 10, 11, 121
  // is 2021-12-10T09:08:07. The date of making differs in each part, so the test notices when it
  // is taken for that of saving.
  const std::string made = RhinoText("me") + BytesOf(1, 2, 3, 4, 5, 120, 0, 0),
                    saved = RhinoText("you") + BytesOf(7, 8, 9, 10, 11, 121, 0, 0);
  // Nine bytes stand between header and pixels here, the first four with the number of pixel
  // bytes, 4. They must be gone from the thumbnail.
  const std::string picture = kBitmap.substr(0, 40) + BytesOf(4u, 0u, '\0') + kBitmap.substr(40);
  return "3D Geometry File Format       70" + chunk(1, "a comment") +
         chunk(0x10000014, chunk(0x20008021, "\x10" + made + saved + BytesOf(2)) + chunk(0x20008025, picture) +
                               chunk(0x20008024, "\x10" + RhinoText("Rhinoceros 7")) +
                               chunk(0xFFFFFFFF, "").substr(0, 12));
}

// The texts of its summary are empty but the first.
std::string DwgFile() {
  // Places from the start of the file. resize fills up to them with zeros, but would cut off what
  // had grown past them: the 44 bytes of the bitmap from 0xC0 end at 0xEC, before the summary.
  constexpr uint32_t kPictures = 0x80, kSummary = 0x100;
  std::string file = "AC1018" + std::string(7, '\0') + BytesOf(kPictures);
  file.resize(0x20);
  file += BytesOf(kSummary);
  file.resize(kPictures);
  // After 20 bytes come the number of pictures, 2, and nine bytes for each: kind, place and size.
  // The first has no size, so the bitmap must be found through the second.
  file += std::string(20, '\0') + '\2' + BytesOf('\1', 0u, 0u) +
          BytesOf('\2', 0xC0u, static_cast<uint32_t>(kBitmap.size()));
  file.resize(0xC0);
  file += kBitmap;
  file.resize(kSummary);
  // Each text has its length in two bytes before it, so 14 zeros are seven empty texts. The time
  // is a day number and milliseconds: 45,296,000 of them are 12:34:56 on day 2460311, which is
  // 2024-01-01.
  return file + BytesOf(uint16_t{3}) + "me\0"s + std::string(14, '\0') + std::string(16, '\0') +
         BytesOf(2460311, 45'296'000) + "<ProductInformation name =\\\"AutoCAD\\\" build_version=\\\"1\\\"";
}

TEST(Origin, IsToldByFilesWithoutAName) {
  const auto text = [](const std::string& value) {
    return BytesOf(31u, static_cast<uint32_t>(value.size() + 1)) + Wide(value + '\0');
  };
  // Steps of 100 ns since 1601; these make 2024-01-02T03:04:05.
  const std::string time = BytesOf(64u, 133'486'382'450'000'000u);
  // A SolidWorks case uses this summary too: there its time must come through, but not the name
  // "Solid Edge".
  const std::string summary = PropertySet({{13, time}, {18, text("Solid Edge")}});
  // Where `told` is empty, the format must be found all the same. Some contents hold a wrong
  // answer beside the right one: a Created outside the header in 3DXML, a second modifyTime in NX,
  // a build 220 before 222 (0xDE) in Solid Edge. The SolidWorks year follows from the number in a
  // name: 6000 is 2013 and 11000 is 2018, one year for each thousand.
  const struct {
    std::string_view family;
    std::string content;
    FileInformation told;
  } cases[] = {
      {"PARASOLID",
       "**ABCDEFGHIJKLMNOPQRSTUVWXYZ\n**PART1;\nAPPL=Some CAD 7;\nSITE=;\nDATE=2-jan-2024;\n**PART2;\nSCH=SCH_13006;\n",
       {"Some CAD 7", "Some CAD 7", "SCH_13006", "2-jan-2024"}},
      {"PARASOLID", "T51 : TRANSMIT FILE created by modeller version 130000017 SCH_1300000_130060 ", {}},
      {"JT", "Version 9.5 JT  DM 7.3.12.2" + std::string(53, ' ') + '\0', {"", "DM 7.3.12.2", "9.5", ""}},
      {"JT", "Version 8.0" + std::string(69, ' ') + '\0', {"", "", "8.0", ""}},
      {"RDM", RhinoFile(), {"Rhinoceros 7", "Rhinoceros 7", "7", "2021-12-10T09:08:07"}},
      {"DWG", DwgFile(), {"AutoCAD", "AutoCAD", "AC1018", "2024-01-01T12:34:56"}},
      {"DXF",
       "0\nSECTION\n2\nHEADER\n9\n$ACADVER\n1\nAC1009\n9\n$TDUPDATE\n40\n2460311.5\n0\nENDSEC\n0\nEOF\n",
       {"", "", "AC1009", "2024-01-01T12:00:00"}},
      {"PLMXML",
       "<?xml version='1.0'?><PLMXML schemaVersion='6' author='Some PLM' date='2024-01-02' time='03:04:05'/>",
       {"", "Some PLM", "6", "2024-01-02T03:04:05"}},
      {"3DXML",
       "<Model_3dxml><Header><SchemaVersion>4.3</SchemaVersion><Generator>Some CAD</Generator><Created>2024</Created>"
       "</Header><ProductStructure><Created>never</Created></ProductStructure></Model_3dxml>",
       {"Some CAD", "Some CAD", "4.3", "2024"}},
      {"STEPXML",
       "<?xml "
       "version='1.0'?><n:Uos><Header><TimeStamp>2024</TimeStamp><PreprocessorVersion>writer</PreprocessorVersion>"
       "<OriginatingSystem>Some CAD</OriginatingSystem></Header></n:Uos>",
       {"Some CAD", "writer", "", "2024"}},
      {"DAE",
       "<COLLADA version='1.4.1'><asset><contributor><authoring_tool>writer</authoring_tool></contributor>"
       "<modified>2024</modified></asset></COLLADA>",
       {"", "writer", "1.4.1", "2024"}},
      {"PROE",
       "#UGC:2 NEUTRAL 908 380\n#-END_OF_UGC_HEADER\n#Pro/Engineer TM Release 20 (c) 1988-97\n0 Neutral_part ->\n"
       "1 time_stamp ->\n2 tm_sec 5\n2 tm_min 4\n2 tm_hour 3\n2 tm_mday 2\n2 tm_mon 0\n2 tm_year 98\n1 quilts [1]\n",
       {"Pro/Engineer Release 20", "Pro/Engineer Release 20", "908", "1998-01-02T03:04:05"}},
      {"VDA",
       "PART = HEADER / 20\nVDAFS VERSION     :  2.0\nSENDING SYSTEM    :  Some CAD\nSENDING DATE      :  02/01/2024\n",
       {"Some CAD", "Some CAD", "2.0", "02/01/2024"}},
      {"IDEAS",
       "    -1\n   151\nmodel\nnotes\nSome CAD\n 1-JAN-24  00:00:00\n 1-JAN-24  00:00:00\nwriter\n 2-JAN-24  03:04:05"
       "         3\n    -1\n",
       {"Some CAD", "writer", "", "2-JAN-24  03:04:05"}},
      {"FBX",
       "; FBX 7.4.0 project file\nFBXHeaderExtension:  {\n\tFBXVersion: 7400\n\tCreator: \"writer\"\n}\n"
       "CreationTime: \"2024-01-02\"\n",
       {"", "writer", "7.4", "2024-01-02"}},
      {"OBJ", "# by hand\nmtllib a.mtl\nv 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n", {}},
      {"HPGL", "IN;SP1;PU0,0;PD10,10;", {}},
      {"3DS", "MM" + BytesOf(16u, uint16_t{2}, 10u, 3u), {}},
      // Programs that chose the same container.
      {"SE",
       CompoundFile({{"PSMroots", "roots"},
                     {"BuildVersions", BytesOf(0xDC000D04, 0xDE000084)},
                     {"\5SummaryInformation", summary}}),
       {"Solid Edge", "Solid Edge", "222.00.00.132", "2024-01-02T03:04:05"}},
      {"INV",
       CompoundFile(
           {{"RSeStorage/RSeDb", "-"},
            {"\5a", PropertySet({{255, text("Design Tracking Properties")}, {67, text("2021 (Build 250183000)")}})},
            {"\5b", PropertySet({{255, text("Design Tracking Control")}, {17, time}})}}),
       {"Inventor", "Inventor", "2021 (Build 250183000)", "2024-01-02T03:04:05"}},
      {"SLW",
       CompoundFile({{"Contents/Config-0", "-"}, {"_MO_VERSION_6000/History", "-"}, {"\5SummaryInformation", summary}}),
       {"SolidWorks", "SolidWorks", "2013", "2024-01-02T03:04:05"}},
      {"SLW",
       SolidWorksFile({{"_MO_VERSION_11000/History", "-"}, {"docProps/core.xml", "<a><modified>2024</modified></a>"}}),
       {"SolidWorks", "SolidWorks", "2018", "2024"}},
      {"UNIGRAPHICS", CompoundFile({{"UG_PART/UG_PART", "NX\0V\0NX 8.5.3 \0me"s}}), {"NX", "NX 8.5.3", "8.5.3", ""}},
      {"UNIGRAPHICS",
       NxFile({{"UG_PART/UG_PART", "\x19STEP214TOUG NX2506.3001\0A"s},
               {"qafmetadata", "<a><modifyTime>2024</modifyTime><modifyTime>2023</modifyTime></a>"}}),
       {"NX", "STEP214TOUG NX2506.3001", "2506.3001", "2024"}},
      {"REVIT", CompoundFile({{"BasicFileInfo", "-"}}), {}},
      {"DGN", CompoundFile({{"Dgn~H", "-"}}), {}},
  };
  for (const auto& [family, content, told] : cases) {
    const Source source = Source::Memory("upload.tmp", content);
    const Format* const format = FindFormat(source);
    ASSERT_TRUE(format) << family;
    EXPECT_EQ(format->family, family);
    // FieldsAre goes by position and wants every member, so a new one in FileInformation needs a
    // place here too.
    EXPECT_THAT(InformationOf(source, *format), FieldsAre(told.system, told.program, told.version, told.time))
        << family;
    // Beginnings of up to 599 bytes are read with the format of the whole, since a short piece may
    // not reveal it. The results don't matter; an exception or a crash would fail the test.
    for (size_t size = 0; size < std::min<size_t>(content.size(), 600); ++size) {  // damage is no reason to fail
      const Source cut = Source::Memory("", content.substr(0, size));
      InformationOf(cut, *format), ThumbnailOf(cut, *format);
    }
  }
  // The container alone is not enough: without a stream that tells the program, FindFormat gives
  // null.
  EXPECT_FALSE(FindFormat(Source::Memory("letter.doc", CompoundFile({{"WordDocument", "-"}}))));
}

TEST(Origin, PicturesOfDrawingsAndModels) {
  for (const std::string& content : {RhinoFile(), DwgFile()}) {
    const Source source = Source::Memory("", content);
    EXPECT_EQ(ThumbnailOf(source, *FindFormat(source)), kBitmapFile);
  }
}

}  // namespace
}  // namespace kvn::kernel
