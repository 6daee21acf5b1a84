#include "kernel/formats/made_files.h"

#include <libdeflate.h>

#include <algorithm>
#include <bit>
#include <filesystem>
#include <map>

#include "base/files.h"
#include "base/packing.h"
#include "base/text.h"
#include "host.h"
#include "kernel/model/items.h"
#include "kernel/model/place.h"

namespace kvn::kernel {
namespace {

using std::string_literals::operator""s;

// Sectors, each of which points at the next one of its stream.
class Sectors {
 public:
  static constexpr uint32_t kEnd = 0xFFFFFFFE;

  explicit Sectors(size_t size) : size_(size) {}

  uint32_t Add(const std::string& stream) {
    if (stream.empty()) return kEnd;
    const auto first = static_cast<uint32_t>(next_.size());
    bytes_ += stream;
    bytes_.resize((bytes_.size() + size_ - 1) / size_ * size_);
    while (next_.size() < bytes_.size() / size_) next_.push_back(static_cast<uint32_t>(next_.size() + 1));
    next_.back() = kEnd;
    return first;
  }
  const std::string& bytes() const { return bytes_; }
  std::string Table() const { return {reinterpret_cast<const char*>(next_.data()), next_.size() * sizeof(uint32_t)}; }

 private:
  const size_t size_;
  std::string bytes_;
  std::vector<uint32_t> next_;
};

}  // namespace

std::string Wide(std::string_view text) {
  std::string wide;
  for (const char c : text) (wide += c) += '\0';
  return wide;
}

std::string Sized(std::string_view bytes) { return BytesOf(static_cast<uint32_t>(bytes.size()), bytes); }

std::string CompoundFile(const Streams& streams) {
  constexpr size_t kSector = 512, kPiece = 64, kLargest = 4096;  // of those that share sectors
  constexpr uint32_t kNone = 0xFFFFFFFF, kTable = 0xFFFFFFFD;
  enum Kind : char { Folder = 1, Stream = 2, Root = 5 };
  struct Entry {
    std::string name;
    Kind kind;
    uint32_t first = 0;
    uint64_t size = 0;
    uint32_t next = kNone, child = kNone;
  };
  Sectors sectors(kSector), pieces(kPiece);
  std::vector<Entry> entries{{"Root Entry", Root}};
  std::map<size_t, uint32_t> last;  // entry of each folder
  const auto enter = [&](size_t folder, Entry entry) {
    const auto place = static_cast<uint32_t>(entries.size());
    entries.push_back(std::move(entry));
    const auto [before, is_first] = last.try_emplace(folder, place);
    (is_first ? entries[folder].child : entries[before->second].next) = place;
    before->second = place;
    return place;
  };
  std::map<std::string, size_t> folders{{"", 0}};
  for (const auto& [path, content] : streams) {
    const size_t slash = path.find('/');
    const std::string name = slash == path.npos ? "" : path.substr(0, slash);
    if (!folders.contains(name)) folders[name] = enter(0, {name, Folder});
    Sectors& room = content.size() < kLargest ? pieces : sectors;
    enter(folders[name], {path.substr(slash + 1), Stream, room.Add(content), content.size()});
  }
  entries[0].first = sectors.Add(pieces.bytes()), entries[0].size = pieces.bytes().size();
  const uint32_t small_table = sectors.Add(pieces.Table());
  std::string directory;
  for (const Entry& entry : entries) {
    std::string name = Wide(entry.name + '\0');
    const auto length = static_cast<uint16_t>(name.size());
    name.resize(64);
    directory += BytesOf(name, length, entry.kind, '\1', kNone, entry.next, entry.child, std::string(36, '\0'),
                         entry.first, entry.size);
  }
  const uint32_t directory_at = sectors.Add(directory);
  // The table comes last, and tells of itself too.
  std::string table = sectors.Table();
  const auto table_at = static_cast<uint32_t>(table.size() / 4);
  uint32_t table_size = 0;
  while (table.size() > table_size * kSector) table += BytesOf(kTable), ++table_size;
  table.resize(table_size * kSector, '\xFF');
  std::string head = BytesOf("\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1", std::string(16, '\0'), uint16_t{62}, uint16_t{3},
                             uint16_t{0xFFFE}, uint16_t{9}, uint16_t{6}, std::string(10, '\0'), table_size,
                             directory_at, 0u, uint32_t{kLargest}, small_table, 1u, Sectors::kEnd, 0u);
  for (uint32_t i = 0; i < table_size; ++i) head += BytesOf(table_at + i);
  head.resize(kSector, '\xFF');
  return head + sectors.bytes() + table;
}

std::string PropertySet(const std::vector<std::pair<uint32_t, std::string>>& properties) {
  std::string places, data;
  for (const auto& [number, value] : properties) {
    places += BytesOf(number, static_cast<uint32_t>(8 + 8 * properties.size() + data.size()));
    data += value;
  }
  return BytesOf(std::string(24, '\0'), 1u, std::string(16, '\0'), 48u, 0u, static_cast<uint32_t>(properties.size()),
                 places, data);
}

// Bodies with their outer and inner region, whose shells share the one face.
std::string Balls(const std::vector<std::string>& radii) {
  std::string text = "T51 : TRANSMIT FILE created by modeller version 130000017 SCH_1300000_130060 ";
  for (size_t i = 0; i < radii.size(); ++i) {
    const auto n = [&](int node) { return " " + std::to_string(7 * i + node); };
    text += "12" + n(1) + " 7 0 0 0 0 0 0 1000 1e-8 0 0 0 1 0 1 1" + n(4) + n(7) + " 0 0" + n(2) + " 0 0 " +  //
            "19" + n(2) + " 1 0" + n(1) + n(3) + " 0" + n(4) + " V" +                                         //
            "19" + n(3) + " 2 0" + n(1) + " 0" + n(2) + n(5) + " S" +                                         //
            "13" + n(4) + " 3 0" + n(1) + " 0 0 0 0" + n(2) + n(6) + " " +                                    //
            "13" + n(5) + " 4 0" + n(1) + " 0" + n(6) + " 0 0" + n(3) + " 0 " +                               //
            "14" + n(6) + " 5 0 ?0 0 0" + n(5) + n(7) + " +0 0 0 0" + n(4) + " " +                            //
            "53" + n(7) + " 6 0" + n(1) + " 0 0 0 +0 0 0 " + radii[i] + " 0 0 1 1 0 0 ";
  }
  return text + "1 0 ";
}

std::string BallWith(const std::string& name, const std::string& fields, const std::string& values, bool is_of_body) {
  std::string ball = Balls({"0.01"});
  const std::string before = is_of_body ? "12 1 7 " : " 5 ";
  ball[ball.find(before + "0 ") + before.size()] = '8';
  ball.resize(ball.size() - 4);
  return ball + "81 3 8 20 9 " + (is_of_body ? "1" : "6") + " 0 0 0 0 " + fields +
         " 80 1 9 0 10 9000 0 0 0 0 0 0 0 0 0 FFFFFFFFFFFFFF1 79 " + std::to_string(name.size()) + " 10 " + name +
         values + " 1 0 ";
}

// The container since 2015, whose streams have turned names. The first is there to mislead.
std::string SolidWorksFile(const Streams& streams) {
  std::string file = "\1\2\3\4\0\0\0\4"s;
  const auto add = [&](std::string name, uint32_t sum, size_t size, const std::string& packed) {
    for (char& c : name) c = static_cast<char>(std::rotr(static_cast<uint8_t>(c), 4));
    file += BytesOf("\5\6\7\7\x14\0\6\0\x08\0"s, 0u, sum, static_cast<uint32_t>(packed.size()),
                    static_cast<uint32_t>(size), static_cast<uint16_t>(name.size()), uint16_t{}, name, packed);
  };
  add("Contents/DisplayLists", 6, 3, "bad");
  for (const auto& [name, content] : streams)
    add(name, libdeflate_crc32(0, content.data(), content.size()), content.size(), PackDeflated(content));
  return file;
}

std::string SolidWorksStream(std::string_view bodies) {
  return BytesOf("\x23\x1D\xD5\x71\xDA\x81\x48\xA2\xA8\x58\x98\xB2\x1B\x89\xEF\x99", 0u, Sized(PackZlib(bodies)), 0u,
                 0u);
}

std::string SolidWorksBalls(const std::vector<std::string>& radii) { return SolidWorksStream(Balls(radii)); }

// A directory and the streams behind it.
std::string NxFile(const Streams& streams) {
  constexpr size_t kBefore = 16;
  size_t at = kBefore;
  for (const auto& [name, content] : streams) at += 26 + name.size();
  std::string directory, contents;
  for (const auto& [name, content] : streams) {
    directory += BytesOf(Sized("/Root/" + name), uint64_t{at + contents.size()}, uint64_t{content.size()});
    contents += content;
  }
  return BytesOf("SPLMSSTR", uint64_t{}, directory, contents);
}

std::string NxBodies(const std::vector<std::string>& transmitted) {
  const auto count = static_cast<uint32_t>(transmitted.size());
  std::string table = BytesOf(1u, count, 0u), sections;
  for (const std::string& bodies : transmitted) {
    const std::string packed = PackZlib(bodies);
    table += BytesOf(0u, 10u, static_cast<uint32_t>(12 + 16 * count + sections.size()), 0u);
    sections += BytesOf<uint32_t>(0xC0000000, packed.size(), 37, 4) + std::string(17, '\0') + packed;
  }
  return table + sections;
}
std::string NxBalls(const std::vector<std::string>& radii) { return NxBodies({Balls(radii)}); }

// Behind a table that tells their places.
std::string NxObjects(const std::vector<std::pair<uint32_t, std::string>>& objects) {
  const std::string start = "OM" + std::string(17, '\0') + Sized("system") + Sized("file");
  const auto count = static_cast<uint32_t>(objects.size());
  std::string places, numbers, contents;
  for (const auto& [number, content] : objects) {
    places += BytesOf(static_cast<uint32_t>(start.size() + 8 + 8 * count + contents.size()));
    numbers += BytesOf(number);
    contents += content;
  }
  return BytesOf(start, count, places, count, numbers, contents);
}

std::string HighFirst(uint32_t value) {
  const std::string bytes = BytesOf(value);
  return {bytes.rbegin(), bytes.rend()};
}

std::string CatiaFile(const Streams& streams) {
  constexpr uint32_t kHeader = 64, kRecord = 86, kPiece = 20;
  enum Kind : uint32_t { Folder = 1, Stream = 2 };
  const auto record = [&](uint32_t number, const std::string& pieces) {
    const auto size = static_cast<uint32_t>(pieces.size());
    return BytesOf(HighFirst(kRecord + size), HighFirst(number), std::string(kRecord - 12, '\0'),
                   HighFirst(size / kPiece), pieces);
  };
  std::string contents,
      directory = BytesOf("CATIA_V5 CB0001\0"s, std::string(kHeader - 16, '\0'), record(1, ""), 0u, 0u);
  uint32_t last = 1;
  const auto enter = [&](uint32_t father, Kind kind, const std::string& name, const std::string& pieces) {
    const std::string wide = '\0' + Wide(name) + '\0';
    directory += BytesOf(HighFirst(father), HighFirst(kind), std::string(68, '\0'),
                         HighFirst(static_cast<uint32_t>(wide.size())), wide, record(++last, pieces));
    return last;
  };
  std::map<std::string, uint32_t> folders{{"", enter(0, Folder, ".1a2b", "")}};
  for (const auto& [path, content] : streams) {
    size_t begin = 0;
    for (size_t slash; (slash = path.find('/', begin)) != path.npos; begin = slash + 1)
      if (!folders.contains(path.substr(0, slash + 1)))
        folders[path.substr(0, slash + 1)] =
            enter(folders.at(path.substr(0, begin)), Folder, path.substr(begin, slash - begin), "");
    const auto size = static_cast<uint32_t>(content.size());
    enter(folders.at(path.substr(0, begin)), Stream, path.substr(begin),
          HighFirst(static_cast<uint32_t>(kHeader + contents.size())) + HighFirst(size) + HighFirst(size) +
              HighFirst(0) + HighFirst(0));
    contents += content;
  }
  directory += BytesOf(0u, "CB__END\0"s);
  return BytesOf("V5_CFV2\0"s, HighFirst(static_cast<uint32_t>(kHeader + contents.size())),
                 HighFirst(static_cast<uint32_t>(directory.size())), std::string(kHeader - 16, '\0'), contents,
                 directory);
}

// A table whose rows and fields have their sizes in steps of 8 bytes.
std::string CatiaDocument(const Streams& containers, Streams streams) {
  const auto sized = [](uint32_t head, std::string content) {
    content.resize((content.size() + 7) / 8 * 8);
    return BytesOf(head, static_cast<uint32_t>(content.size() / 8 + 1), content);
  };
  std::string list;
  for (uint32_t i = 1; const auto& [name, content] : containers) {
    list += sized(i, BytesOf(0x30001u, i, sized(0x20810002, name + "\0CATContainer\0"s),
                             sized(0x00F70003, BytesOf(0u, 0u, 0u, HighFirst(i)))));
    const std::string number = "0_0_00000000_" + std::to_string(i++);
    streams.push_back({"CATIA1/" + number + "/Cont_" + number, content});
  }
  streams.push_back({"CATIA1/Data", list});
  return CatiaFile(streams);
}

void MadeFilesTest::SetUp() {
  test::api.KVNDllInitialize(KVN_MAJOR_VERSION, KVN_MINOR_VERSION);
  std::filesystem::create_directory(folder_);
}

void MadeFilesTest::TearDown() {
  std::filesystem::remove_all(folder_);
  test::api.KVNDllTerminate();
}

std::string MadeFilesTest::Write(const std::string& name, const std::string& content) const {
  EXPECT_TRUE(WriteFile(folder_ + name, content));
  return folder_ + name;
}

namespace {

void List(const std::vector<Ref<FeatureParameter>>& holder, size_t depth, std::vector<std::string>& lines) {
  for (const auto& list : holder) {
    if (list->type != FeatureParameter::Container) continue;
    for (const Ref<Feature>& feature : list->features) {
      std::string line = std::string(depth, ' ') + feature->name() + " type" + std::to_string(feature->DesignType());
      for (const auto& said : feature->parameters)
        for (const Ref<Feature>& value : said->features) {
          if (value->type == FeatureType{FeatureType::kEnumeration, 2}) line += " cut";
          if (const auto* const number = std::get_if<std::vector<double>>(&value->values))
            line += " " + value->name() + "=" + NumberText(number->at(0), 3);
        }
      if (feature->graphics() && feature->graphics()->behaviour & GraphicsBehaviourRemoved) line += " suppressed";
      lines.push_back(line);
      List(feature->parameters, depth + 1, lines);
    }
  }
}

}  // namespace

std::vector<std::string> FeaturesOf(const std::vector<Ref<FeatureTree>>& trees) {
  std::vector<std::string> lines;
  for (const Ref<FeatureTree>& tree : trees) List(tree->parameters, 0, lines);
  return lines;
}

std::vector<std::string> MadeFilesTest::Seen(const LoadedModel& loaded) {
  std::vector<std::string> balls;
  if (!loaded.model) return balls;
  ForEachItem(*loaded.model, [&](RepresentationItem& item, const Place& place) {
    const Box box = place.placement.TransformBox(BoxOf(item));
    const auto text = [&](double value) { return std::to_string(std::lround(value * loaded.model->unit)); };
    const Vec3 at = (box.min + box.max) * 0.5;
    balls.push_back(text(at.x) + " " + text(at.y) + " " + text(at.z) + " r" + text((box.max.x - box.min.x) / 2));
  });
  return balls;
}

}  // namespace kvn::kernel
