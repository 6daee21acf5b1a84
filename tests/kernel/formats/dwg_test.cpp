// Drawings in DWG form, written bit by bit.
#include <gmock/gmock.h>

#include "base/report.h"
#include "kernel/drawing/drawing.h"
#include "kernel/formats/dwg/packed_pages.h"
#include "kernel/formats/made_files.h"
#include "kernel/geometry/curve.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;

// Packs values without regard to byte borders. Numbers of DWG begin with two bits that tell how
// they are stored; Short, Long and Number write 0 there, which means that the full value follows.
// Where a test wants a short form, it writes the bits itself with Few.
class BitWriter {
 public:
  // Takes the lowest count bits of the value, the highest of them first, so Few(4, 6) gives
  // 000100. A new byte begins as zeros, hence bits only need to be set.
  void Few(uint64_t value, int count) {
    for (int i = count; i-- > 0; ++size) {
      if (size % 8 == 0) bytes += '\0';
      bytes.back() = static_cast<char>(bytes.back() | (value >> i & 1) << (7 - size % 8));
    }
  }
  // The type of the argument decides how many bytes are written: 0. gives eight and 3 gives four.
  // They go in the order of memory, low byte first on the usual machines.
  template <class T>
  void Raw(T value) {
    for (const char byte : std::string(reinterpret_cast<const char*>(&value), sizeof value))
      Few(static_cast<uint8_t>(byte), 8);
  }
  void Short(int value) { Few(0, 2), Raw(static_cast<int16_t>(value)); }
  void Long(int value) { Few(0, 2), Raw(value); }
  void Number(double value) { Few(0, 2), Raw(value); }
  void Point(Vec3 p) { Number(p.x), Number(p.y), Number(p.z); }
  void Text(const std::string& text) {
    Short(static_cast<int>(text.size()));
    for (const char letter : text) Raw(letter);
  }
  // Four bits of code, four for the count of bytes, and then a single byte, so handles can't go
  // beyond 255.
  void Reference(uint8_t handle) { Few(4, 4), Few(1, 4), Raw(handle); }

  std::string bytes;
  size_t size = 0;  // in bits
};

// Collects objects, and File puts head, map and classes around them. They have to be added with
// rising handles, since the map holds the step from one handle to the next in one byte.
class Drawing {
 public:
  // These kinds aren't built in but declared in File, which counts up from kView; the order of its
  // names has to match these numbers.
  static constexpr int kView = 500, kScale = 501, kVariable = 502, kForScale = 503;

  template <class F>
  void Object(int kind, uint8_t handle, const std::vector<uint8_t>& references, F&& write) {
    BitWriter object;
    object.Short(kind);
    const size_t place_of_size = object.size;
    object.Raw(0), object.Reference(handle), object.Few(2, 2);
    write(object);
    // The size counts the bits up to the end of the data, so it is known only now. It takes bits
    // 18 to 49: bytes 0 to 5 are copied whole, but byte 6 has just two bits of it and the first
    // six of the handle, so those are joined.
    BitWriter head;
    head.Short(kind), head.Raw(static_cast<uint32_t>(object.size));
    for (size_t i = 0; i < (place_of_size + 32) / 8; ++i) object.bytes[i] = head.bytes[i];
    const auto last = static_cast<uint8_t>(head.bytes[(place_of_size + 32) / 8]);  // shared with what follows
    object.bytes[(place_of_size + 32) / 8] = static_cast<char>(object.bytes[(place_of_size + 32) / 8] | last);
    // The size has been taken before this, because it tells the reader where the references begin.
    for (const uint8_t reference : references) object.Reference(reference);
    places_.emplace_back(handle, objects_.size());
    const size_t length = object.bytes.size();
    // The length leaves out its own two bytes and the two blanks behind the object, which stand
    // where a checksum goes.
    objects_ += static_cast<char>(length), objects_ += static_cast<char>(length >> 8);
    objects_ += object.bytes + "  ";
  }

  // Of a block, or of the model when that is 0.
  template <class F>
  void Entity(int kind, uint8_t handle, uint8_t block, uint8_t layer, std::vector<uint8_t> others, F&& write,
              const std::string& picture = {}) {
    std::vector<uint8_t> references;
    // The owner is named only if the two bits for the block are 0 in the data. Both have to agree,
    // or the layer is looked for one place off.
    if (block) references.push_back(block);
    references.insert(references.end(), {0, layer});
    references.insert(references.end(), others.begin(), others.end());
    Object(kind, handle, references, [&](BitWriter& data) {
      data.Few(!picture.empty(), 1);
      if (!picture.empty()) data.Raw(static_cast<uint32_t>(picture.size()));
      for (const char byte : picture) data.Raw(byte);
      data.Few(block ? 0 : 2, 2), data.Few(2, 2), data.Few(1, 1);
      // The colour 256 means that of the layer, which makes the line of Model red.
      data.Short(256), data.Number(1), data.Few(0, 4), data.Short(0), data.Raw(uint8_t{29});
      write(data);
    });
  }

  // The path is that of another drawing.
  void Block(uint8_t handle, const std::string& name, uint8_t first, uint8_t last, const std::string& path = {}) {
    Object(49, handle, {0, 0, 0, 0, first, last, 0, 0}, [&](BitWriter& data) {
      data.Few(2, 2), data.Text(name);
      // The 4 sets the fourth of six bits, which marks the block as standing for another file.
      data.Few(0, 1), data.Short(0), data.Few(path.empty() ? 0 : 4, 6);
      data.Point({}), data.Text(path), data.Raw('\0'), data.Text(""), data.Long(0);
    });
  }

  std::string File() const {
    constexpr size_t kStart = 100;
    std::string map = "  ";
    size_t last_place = 0;
    uint8_t last_handle = 0;
    for (const auto& [handle, offset] : places_) {
      // The map holds steps, the first from the start of the file. Seven bits go first with 128
      // added, as a sign that more follow: the 100 of the first object becomes 228 and 0, and 300
      // would be 172 and 2.
      const size_t place = kStart + offset, way = place - last_place;
      map += static_cast<char>(handle - last_handle);
      map += static_cast<char>(way % 128 + 128), map += static_cast<char>(way / 128);
      last_handle = handle, last_place = place;
    }
    // Unlike other sizes here, this one has its high byte first. It counts its own two bytes, but
    // not the blanks that are added behind the map.
    map[0] = static_cast<char>(map.size() >> 8), map[1] = static_cast<char>(map.size());
    BitWriter head;
    for (const char letter : std::string("AC1015")) head.Raw(letter);
    for (int i = 6; i < 19; ++i) head.Raw('\0');
    head.Raw(int16_t{30}), head.Raw(3);
    constexpr uint32_t kSize = 200;
    BitWriter classes;
    // Sixteen bytes lie before the classes and sixteen behind them; with four for the size, that
    // makes the 36 taken off below.
    classes.bytes.resize(16), classes.size = 128;
    classes.Raw(kSize - 36);
    int number = kView;
    for (const char* type : {"ACIDBLOCKREFERENCE", "SCALE", "DICTIONARYVAR", "ACDB_TEXTOBJECTCONTEXTDATA_CLASS"}) {
      classes.Short(number), classes.Short(0);
      for (const char* name : {"", "", type}) classes.Text(name);
      // Only the first class, kView, makes entities; the others are plain objects.
      classes.Few(0, 1), classes.Short(number++ == kView ? 0x1f2 : 0x1f3);
    }
    classes.bytes.resize(kSize);
    // The map lies right behind the objects and the classes behind the map, so their places follow
    // from the sizes before them.
    const auto end = static_cast<uint32_t>(kStart + objects_.size());
    const auto end_of_map = static_cast<uint32_t>(end + map.size() + 2);
    for (const auto& [section, place, size] :
         {std::tuple('\0', 0u, 0u), {'\1', end_of_map, kSize}, {'\2', end, static_cast<uint32_t>(map.size() + 2)}})
      head.Raw(section), head.Raw(place), head.Raw(size);
    head.bytes.resize(kStart);
    return head.bytes + objects_ + map + "  " + classes.bytes;
  }

 private:
  std::string objects_;
  std::vector<std::pair<uint8_t, size_t>> places_;
};

// A line that rises, and a block with a triangle.
std::string Model() {
  constexpr uint8_t kLayer = 1, kModel = 2, kPart = 3, kLine = 4, kInsert = 5, kFace = 6;
  Drawing drawing;
  drawing.Object(51, kLayer, {0, 0, 0, 0, 0, 0}, [](BitWriter& data) {
    data.Few(2, 2), data.Text("Steel");
    data.Few(0, 1), data.Short(0), data.Few(0, 1), data.Short(0), data.Short(1);
  });
  drawing.Block(kModel, "*Model_Space", kLine, kInsert);
  drawing.Block(kPart, "Part", kFace, kFace);
  drawing.Entity(19, kLine, 0, kLayer, {}, [](BitWriter& data) {
    data.Few(0, 1);
    // Start and end of each axis stand side by side, x first. The bit before the loop is 0, so
    // heights are given; where the other tests write 1, only x and y follow.
    for (const double end : {10, 20, 30}) data.Raw(1.), data.Few(3, 2), data.Raw(end);
    data.Few(3, 2);
  });
  drawing.Entity(7, kInsert, 0, kLayer, {kPart}, [](BitWriter& data) {
    data.Point({5, 0, 0}), data.Few(3, 2), data.Number(0), data.Point({0, 0, 1}), data.Few(0, 1);
  });
  drawing.Entity(28, kFace, kPart, kLayer, {}, [](BitWriter& data) {
    data.Few(2, 2);
    for (int i = 0; i < 3; ++i) data.Raw(0.);
    // The last two corners are the same, which makes a triangle of the face.
    for (const Vec3 corner : {Vec3{2, 0, 0}, Vec3{2, 0, 4}, Vec3{2, 0, 4}})
      for (const double value : {corner.x, corner.y, corner.z}) data.Few(3, 2), data.Raw(value);
  });
  return drawing.File();
}

TEST(DwgTest, LinesLayersAndBlocks) {
  const LoadedModel loaded = Load(Source::Memory("made.dwg", Model()), Everything());
  ASSERT_TRUE(loaded.model);
  const ProductOccurrence& root = *loaded.model->roots.at(0);
  EXPECT_THAT(NamesBelow(root), ElementsAre("made", " Steel", " Part"));
  EXPECT_EQ(ColorOf(FirstItem(Child(root, 0))), (Color{1, 0, 0}));
  const Box line = BoxOf(FirstItem(Child(root, 0))), face = BoxOf(FirstItem(Child(root, 1)));
  EXPECT_EQ(line.min, (Vec3{1, 1, 1}));
  EXPECT_EQ(line.max, (Vec3{10, 20, 30}));
  // Measured within the block: its insert stands at x = 5, but that isn't added here.
  EXPECT_EQ(face.max, (Vec3{2, 0, 4}));
}

// It lies far out in the model, and a window of the paper shows it at a tenth of its size.
TEST(DwgTest, ViewsOfModelsStandOnThePaper) {
  constexpr uint8_t kLayer = 1, kModel = 2, kPaper = 3, kPart = 4, kView = 5, kWindow = 6, kLine = 7;
  Drawing drawing;
  drawing.Block(kModel, "*Model_Space", kView, kView);
  drawing.Block(kPaper, "*Paper_Space", kWindow, kWindow);
  drawing.Block(kPart, "Part", kLine, kLine);
  // The view refers to the block it shows and to the window through which the paper shows it.
  // Drawing::kView is the kind, and kView just a handle.
  drawing.Entity(Drawing::kView, kView, 0, kLayer, {kPart, kWindow}, [](BitWriter& data) {
    data.Point({-900, -900, 0}), data.Few(3, 2), data.Number(0), data.Point({0, 0, 1}), data.Few(0, 1);
  });
  drawing.Entity(34, kWindow, kPaper, kLayer, {}, [](BitWriter& data) {
    data.Point({5, 6, 0}), data.Number(4), data.Number(2), data.Point({}), data.Point({0, 0, 1}), data.Number(0);
    // The window is 2 high and shows 20 of the model, hence the tenth.
    data.Number(20), data.Point({}), data.Number(0);
    // As doubles, for Raw would write whole numbers in four bytes. The first two are the middle of
    // what the window shows.
    for (const double value : {-900, -910, 0, 0, 0, 0, 0, 0}) data.Raw(value);
    data.Short(0), data.Long(0), data.Long(0);
  });
  drawing.Entity(19, kLine, kPart, kLayer, {}, [](BitWriter& data) {
    data.Few(1, 1);
    for (const double end : {10, 20}) data.Raw(0.), data.Few(3, 2), data.Raw(end);
    data.Few(3, 2);
  });
  const LoadedModel loaded = Load(Source::Memory("made.dwg", drawing.File()), Everything());
  ASSERT_TRUE(loaded.model);
  const Box line = BoxOf(FirstItem(Child(*loaded.model->roots.at(0), 0)));
  // The line starts at (-900, -900), which is (0, 10) from the middle of the view. A tenth of that
  // and the window's place (5, 6) give (5, 7); its end at (-890, -880) gives (6, 9).
  EXPECT_EQ(line.min, (Vec3{5, 7, 0}));
  EXPECT_EQ(line.max, (Vec3{6, 9, 0}));
}

// Two lines are notes, one for the scale that the model has. Dictionaries lead from them to what tells of it.
TEST(DwgTest, NotesForOtherScalesAreHidden) {
  constexpr uint8_t kLayer = 1, kModel = 2, kNow = 3, kOther = 4, kVariables = 5, kScales = 8;
  Drawing drawing;
  drawing.Block(kModel, "*Model_Space", kNow, kOther);
  for (const uint8_t line : {kNow, kOther})
    drawing.Entity(19, line, 0, kLayer, {}, [](BitWriter& data) {
      data.Few(1, 1);
      for (const double end : {10, 20}) data.Raw(0.), data.Few(3, 2), data.Raw(end);
      data.Few(3, 2);
    });
  // The first two references are for the dictionary itself, the first being its owner. The others
  // belong to the names, in the same order, so there have to be as many.
  const auto add_dictionary = [&](uint8_t handle, std::vector<uint8_t> references, std::vector<const char*> names) {
    drawing.Object(42, handle, references, [&](BitWriter& data) {
      data.Few(2, 2), data.Long(static_cast<int>(names.size())), data.Short(0), data.Raw('\0');
      for (const char* name : names) data.Text(name);
    });
  };
  // The scale of the model is 1:50, and the 0 of the second variable keeps notes for other scales
  // from being shown.
  add_dictionary(kVariables, {0, 0, 6, 7}, {"CANNOSCALE", "ANNOALLVISIBLE"});
  for (const uint8_t i : {0, 1})
    drawing.Object(Drawing::kVariable, 6 + i, {0, 0},
                   [&](BitWriter& data) { data.Few(2, 2), data.Raw('\0'), data.Text(i ? "0" : "1:50"); });
  for (const uint8_t i : {0, 1})
    drawing.Object(Drawing::kScale, kScales + i, {0, 0},
                   [&](BitWriter& data) { data.Few(2, 2), data.Short(0), data.Text(i ? "1:100" : "1:50"); });
  for (const uint8_t i : {0, 1}) {
    const auto first = static_cast<uint8_t>(10 + 4 * i);
    add_dictionary(first, {static_cast<uint8_t>(kNow + i), 0}, {});
    for (const uint8_t next : {1, 2}) add_dictionary(first + next, {static_cast<uint8_t>(first + next - 1), 0}, {});
    drawing.Object(Drawing::kForScale, first + 3,
                   {static_cast<uint8_t>(first + 2), 0, static_cast<uint8_t>(kScales + i)},
                   [](BitWriter& data) { data.Few(2, 2); });
  }
  const LoadedModel loaded = Load(Source::Memory("made.dwg", drawing.File()), Everything());
  ASSERT_TRUE(loaded.model);
  const auto& lines = loaded.model->roots.at(0)->part->drawings.at(0)->sheets.at(0)->blocks.at(0)->entities;
  // Both lines are loaded, and the one for 1:100 is just not shown.
  EXPECT_TRUE(lines.at(0)->graphics()->behaviour & GraphicsBehaviourShow);
  EXPECT_FALSE(lines.at(1)->graphics()->behaviour & GraphicsBehaviourShow);
}

TEST(DwgTest, OtherDrawingsAreMissed) {
  constexpr uint8_t kLayer = 1, kModel = 2, kHouse = 3, kInsert = 4;
  Drawing drawing;
  drawing.Block(kModel, "*Model_Space", kInsert, kInsert);
  drawing.Block(kHouse, "House", 0, 0, "..\\house.dwg");
  drawing.Entity(7, kInsert, 0, kLayer, {kHouse}, [](BitWriter& data) {
    data.Point({5, 0, 0}), data.Few(3, 2), data.Number(0), data.Point({0, 0, 1}), data.Few(0, 1);
  });
  const LoadedModel loaded = Load(Source::Memory("made.dwg", drawing.File()), Everything());
  // The missing file is told by the status, but there is still a model, whose node has the path as
  // it was written.
  ASSERT_EQ(loaded.status, ReadStatus::MissingComponents);
  EXPECT_EQ(Child(*loaded.model->roots.at(0), 0).information()->original_file, "..\\house.dwg");
}

// A drawing with nothing else can't be read, unless these leave their look with them: here a moved line and a circle.
TEST(DwgTest, EntitiesOfOtherPrograms) {
  constexpr uint8_t kLayer = 1, kModel = 2, kStranger = 3;
  constexpr int kOfAnotherProgram = 498;
  const auto read = [&](const std::string& picture) {
    Drawing drawing;
    drawing.Block(kModel, "*Model_Space", kStranger, kStranger);
    drawing.Entity(
        kOfAnotherProgram, kStranger, 0, kLayer, {}, [](BitWriter&) {}, picture);
    return Load(Source::Memory("made.dwg", drawing.File()), Everything());
  };
  // The size counts its own eight bytes of head too. A whole picture has the same form, with the
  // number of commands in place of the type.
  const auto command = [](uint32_t type, const std::string& values) {
    return BytesOf(static_cast<uint32_t>(values.size() + 8), type, values);
  };
  // The matrix moves by 7 along x what is drawn before command 31, so the line ends at (17, 20),
  // while the circle after it stays around 0 and reaches -3. The white triangle would stretch the
  // box to 50.
  const std::string commands = command(29, BytesOf<double>(1, 0, 0, 7, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1)) +
                               command(6, BytesOf(2, BytesOf<double>(0, 0, 0, 10, 20, 0))) + command(31, "") +
                               command(2, BytesOf<double>(0, 0, 0, 3, 0, 0, 1)) +
                               // White areas only hide what lies below.
                               command(22, BytesOf(0xc2ffffffu)) +
                               command(7, BytesOf(3, BytesOf<double>(0, 0, 0, 50, 0, 0, 0, 50, 0)));
  EXPECT_EQ(read({}).status, ReadStatus::CannotRead);
  // This picture promises one command and ends behind its head.
  EXPECT_EQ(read(command(1, "").substr(0, 8)).status, ReadStatus::CannotRead);
  const LoadedModel loaded = read(BytesOf(static_cast<uint32_t>(commands.size() + 8), 6, commands));
  ASSERT_EQ(loaded.status, ReadStatus::Read);
  const Box box = BoxOf(FirstItem(Child(*loaded.model->roots.at(0), 0)));
  EXPECT_NEAR(box.min.x, -3, 0.1);
  EXPECT_NEAR(box.max.x, 17, 1e-6);
  EXPECT_NEAR(box.max.y, 20, 1e-6);

  // Where a class can't draw itself, a box with its name isn't all that there is.
  const auto is_missed = [&](const std::string& letters) {
    // The sink captures nothing, so what it hears goes into a static string, which the exchange
    // empties for the next call.
    static std::string told;
    SetReportSink([](Severity, const char*, const char* text) { told += text; });
    const std::string text =
        command(36, BytesOf<double>(0, 0, 0, 0, 0, 1, 1, 0, 0, 5, 1, 0) + Wide(letters) + std::string(4, 0));
    read(BytesOf(static_cast<uint32_t>(text.size() + 8), 1, text));
    SetReportSink(nullptr);
    return std::exchange(told, "").find("Left out") != std::string::npos;
  };
  // Brackets alone don't make a text the name of a class, as common writing has them too.
  EXPECT_FALSE(is_missed("Road (old)"));
  EXPECT_TRUE(is_missed("AeccDbPipe (AeccNetwork)"));

  // DXF files have the same in digits.
  std::string digits;
  for (const char byte : BytesOf(static_cast<uint32_t>(commands.size() + 8), 6, commands))
    for (const int shift : {4, 0}) digits += "0123456789ABCDEF"[byte >> shift & 15];
  // The digits are cut after 125 bytes, within the matrix, so the pieces have to be joined before
  // they are read. What follows the second 100 belongs to the class: its 60 must not hide the
  // entity, nor its 310 add to the picture.
  const std::string text = "0\nSECTION\n2\nENTITIES\n0\nAECC_PIPE\n100\nAcDbEntity\n8\nSteel\n160\n" +
                           std::to_string(digits.size() / 2) + "\n310\n" + digits.substr(0, 250) + "\n310\n" +
                           digits.substr(250) + "\n100\nAeccDbPipe\n60\n1\n310\nFF\n0\nENDSEC\n0\nEOF\n";
  const LoadedModel same = Load(Source::Memory("made.dxf", text), Everything());
  ASSERT_EQ(same.status, ReadStatus::Read);
  EXPECT_EQ(BoxOf(FirstItem(Child(*same.model->roots.at(0), 0))).max, box.max);
}

// Letters as they are, some from before, and one more letter.
TEST(DwgTest, BothWaysOfPacking) {
  const auto bytes = [](std::initializer_list<int> values) { return std::string(values.begin(), values.end()); };
  // Six letters are copied from four back, so the last two are ones that this copy has just
  // written; it has to go letter by letter.
  EXPECT_EQ(dwg::Unpacked(bytes({1, 'a', 'b', 'c', 'd', 0x7d, 0, 'e', 0x11}), 100), "abcdabcdabe");
  // Here three letters come from eight back, and 8 + 3 + 1 fill the room of 12 exactly.
  EXPECT_EQ(dwg::UnpackedOf2007(bytes({0, 'a', 'b', 'c', 'd', 'e', 'f', 'g', 'h', 0x37, 1, 'i'}), 12), "abcdefghabci");
}

}  // namespace

// Gives other test files the drawing that the first test reads.
std::string DwgFile() { return Model(); }

}  // namespace kvn::kernel
