#include "kernel/formats/solidworks/features.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <numbers>
#include <unordered_set>

#include "base/stored_text.h"
#include "kernel/features/design.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/xml.h"

namespace kvn::kernel::solidworks {
namespace {

using std::string_view_literals::operator""sv;

constexpr std::string_view kText = "\xFF\xFE\xFF"sv;
constexpr std::string_view kFolder = "moFtrFolder_c", kAnyFolder = "FtrFolder_c", kFolderEnd = "___EndTag___";

struct KnownClass {
  std::string_view name;
  DesignType type;
  bool is_cut = false;
};
constexpr KnownClass kClasses[] = {{"Chamfer_c", DesignType::Chamfer},
                                   {"Fillet_c", DesignType::Fillet},
                                   {"mo3DProfileFeature_c", DesignType::Sketch},
                                   {"moAPattern_c", DesignType::Pattern},
                                   {"moBaseBody_c", DesignType::ImportedSolid},
                                   {"moBossThin_c", DesignType::Extrusion},
                                   {"moBoss_c", DesignType::Extrusion},
                                   {"moCirPattern_c", DesignType::Pattern},
                                   {"moCombineBodies_c", DesignType::BooleanOperation},
                                   {"moCompositeCurve_c", DesignType::Curve},
                                   {"moCoordSys_c", DesignType::CoordinateSystem},
                                   {"moCosmeticThread_c", DesignType::Thread},
                                   {"moCurvePattern_c", DesignType::Pattern},
                                   {"moCutThin_c", DesignType::Extrusion, true},
                                   {"moCut_c", DesignType::Extrusion, true},
                                   {"moDimPattern_c", DesignType::Pattern},
                                   {"moDraft_c", DesignType::Draft},
                                   {"moExtruThin_c", DesignType::Extrusion},
                                   {"moExtrusion_c", DesignType::Extrusion},
                                   {kFolder, DesignType::Group},
                                   {"moHelix_c", DesignType::Helix},
                                   {"moHoleWzd_c", DesignType::Hole},
                                   {"moICE_c", DesignType::Extrusion},
                                   {"moLPattern_c", DesignType::Pattern},
                                   {"moLocalLPattern_c", DesignType::Pattern},
                                   {"moMirrorPattern_c", DesignType::Mirror},
                                   {"moMirrorSolid_c", DesignType::Mirror},
                                   {"moPLineDraft_c", DesignType::Draft},
                                   {"moProfileFeature_c", DesignType::Sketch},
                                   {"moRefCurve_c", DesignType::Curve},
                                   {"moRefPlane_c", DesignType::Plane},
                                   {"moRefPoint_c", DesignType::Point},
                                   {"moRefSurface_c", DesignType::Surface},
                                   {"moRevCut_c", DesignType::Revolution, true},
                                   {"moRevolution_c", DesignType::Revolution},
                                   {"moRib_c", DesignType::Rib},
                                   {"moScale_c", DesignType::Scale},
                                   {"moShell_c", DesignType::Shell},
                                   {"moSketchHole", DesignType::Hole},
                                   {"moSplit_c", DesignType::Split},
                                   {"moSweepCut_c", DesignType::Sweep, true},
                                   {"moSweepThread_c", DesignType::Thread},
                                   {"moSweep_c", DesignType::Sweep}};

// What every document has beside its design, such as "Solid Bodies", and what other programs keep there.
bool IsNoFeature(std::string_view class_name) {
  constexpr std::string_view kOthers[] = {"moAttribute_c", "moDetailCabinet_c", "moMateGroup_c"};
  return (class_name.ends_with("Folder_c") && class_name != kFolder) ||
         std::ranges::find(kOthers, class_name) != std::end(kOthers);
}

// What designers read of a feature, in their language.
struct Words {
  std::pair<std::string, std::string> kind;  // <Extrusion Type="Boss-Extrude">, or <Extrusion>
  std::vector<uint32_t> sketches;
  std::vector<std::pair<std::string, std::string>> dimensions;  // "D1", "2X<MOD-DIAM>3.2"
};

// A feature as the stream has it. Behind it stand its numbers, and features that are parts of it.
struct Record {
  std::string name;
  std::string_view class_name;
  uint32_t class_number = 0;  // where an earlier one has the name
  uint32_t number = 0, kind = 0;
  uint32_t before = 0, within = 0;  // how many features are parts of it, of those before and behind it
  uint32_t highest = 0;             // of the numbers by which it knows them
  bool is_suppressed = false;
  std::vector<std::pair<std::string, double>> values;  // in metres and radians; of sketches other ones too
  const Words* words = nullptr;
  size_t owner = 0;  // its place from 1; 0 for none
};

class DesignReader {
 public:
  DesignReader(double unit, Quota& nodes) : unit_(unit), nodes_(nodes) {}

  Design Read(std::string_view words, std::string_view stream) {
    ReadWords(words);
    const size_t name = stream.find(kText);
    if (name == stream.npos || name < 2) return {};
    const std::string_view start = stream.substr(name - 2, 2 + kText.size());  // the class of all names comes first
    for (size_t at = name - 2; at != stream.npos;) at = stream.find(start, ReadRecord(stream, at));
    TellClasses();
    FindOwners();
    return Build();
  }

 private:
  void ReadWords(std::string_view text) try {
    Words* words = nullptr;
    for (XmlReader xml(text); xml.Next();) {
      if (!xml.IsStart(xml.name())) continue;
      if (xml.name() == "Dimension") {
        if (words) words->dimensions.emplace_back(xml.Text("Name"), xml.Content());
        continue;
      }
      const auto [known, is_new] = words_.try_emplace({xml.Index("id").value_or(0), xml.Text("Name")});
      words = is_new ? &known->second : nullptr;
      if (!words) continue;
      nodes_.Take(1);
      words->kind = {std::string(xml.name()), xml.Text("Type")};
      std::string_view sketches = xml.Raw("DissectableChildren");
      while (!sketches.empty()) {
        std::from_chars(sketches.data(), sketches.data() + sketches.size(), words->sketches.emplace_back());
        sketches.remove_prefix(std::min(sketches.find(','), sketches.size() - 1) + 1);
      }
      claimed_.insert(words->sketches.begin(), words->sketches.end());
    }
  } catch (const ReadFailure&) {  // of damaged texts what could be read
  }

  static std::string ReadText(std::string_view stream, size_t& at) {
    constexpr size_t kLong = 255;
    at += kText.size();
    size_t length = LittleEndian<uint8_t>(stream, at++);
    if (length == kLong) length = LittleEndian<uint16_t>(stream, at), at += 2;
    const size_t begin = std::min(at, stream.size());
    at += 2 * length;
    return FromUtf16(stream.substr(begin, 2 * length));
  }

  // Later ones have a number in its place, whose highest bit is set.
  static std::string_view ClassBefore(std::string_view stream, size_t end) {
    constexpr size_t kLongest = 64, kHeader = 6;
    if (end == 0 || stream[end - 1] & 0x80) return {};
    for (size_t size = 1; size < kLongest && size + kHeader <= end; ++size)
      if (LittleEndian<uint16_t>(stream, end - size - 2) == size &&
          LittleEndian<uint16_t>(stream, end - size - kHeader) == 0xFFFF)
        return stream.substr(end - size, size);
    return {};
  }

  // Where its texts end.
  size_t ReadRecord(std::string_view stream, size_t at) {
    constexpr uint32_t kValue = UINT32_MAX;
    constexpr size_t kMostValues = 1000;
    Record record;
    record.class_name = ClassBefore(stream, at);
    if (record.class_name.empty()) record.class_number = LittleEndian<uint16_t>(stream, at - 2) & 0x7FFF;
    at += 2;
    record.name = ReadText(stream, at);
    record.kind = LittleEndian<uint16_t>(stream, at + 4);
    record.number = LittleEndian<uint32_t>(stream, at + 8);
    at += 16;
    if (stream.substr(std::min(at, stream.size())).starts_with(kText)) ReadText(stream, at);  // a remark, since 2015
    if (record.number != kValue) {
      ReadParts(stream, at + 6, record);
      nodes_.Take(1);
      records_.push_back(std::move(record));
    } else if (!records_.empty() && records_.back().values.size() < kMostValues) {
      records_.back().values.emplace_back(std::move(record.name), LittleEndian<double>(stream, at + 2));
    }
    return at;
  }

  // Those before it have numbers, until one follows that has its class in this place.
  static void ReadParts(std::string_view stream, size_t at, Record& record) {
    constexpr uint16_t kMost = 255, kLongNumber = 0x7FFF;
    uint32_t count = LittleEndian<uint16_t>(stream, at);
    if (count > kMost) count = 0;
    at += 2;
    for (; record.before < count; ++record.before) {
      uint32_t number = LittleEndian<uint16_t>(stream, at);
      const bool is_long = number == kLongNumber;
      if (is_long) number = LittleEndian<uint32_t>(stream, at + 2);
      if (number >> (is_long ? 31 : 15)) break;
      record.highest = std::max(record.highest, number);
      at += is_long ? 6 : 2;
    }
    record.within = count - record.before;
    if (record.within == 0) record.is_suppressed = LittleEndian<uint32_t>(stream, at + 4) == 1;
  }

  // Everything in the stream is numbered as it comes, classes too. Which number an earlier one has isn't told, but it is
  // higher than all before it.
  void TellClasses() {
    struct Known {
      std::string_view name;
      const Words* words;
      uint32_t after;
    };
    constexpr size_t kMost = 500;
    std::vector<Known> classes;
    uint32_t highest = 0;
    for (Record& record : records_) {
      const auto words = words_.find({record.number, record.name});
      if (words != words_.end()) {
        record.words = &words->second;  // features that are called alike have them in common
        nodes_.Take(record.words->dimensions.size() + record.words->sketches.size());
      }
      if (!record.class_name.empty()) {
        if (record.words && classes.size() < kMost) classes.push_back({record.class_name, record.words, highest});
      } else if (record.words) {
        const auto& [element, type] = record.words->kind;
        const auto is_its = [&](const Known& known) {
          return known.after < record.class_number && known.words->kind.first == element &&
                 (element != "Feature" || known.words->kind.second == type);
        };
        const auto known = std::find_if(classes.rbegin(), classes.rend(), is_its);
        if (known != classes.rend()) record.class_name = known->name;
      }
      highest = std::max({highest, record.class_number, record.highest});
    }
  }

  static KnownClass ClassOf(const Record& record) {
    const auto* const known = std::ranges::find(kClasses, record.class_name, &KnownClass::name);
    return known == std::end(kClasses) ? KnownClass{{}, DesignType::Other} : *known;
  }

  // Sketches stand before what is made of them, and most often right before it.
  void FindOwners() {
    constexpr size_t kDeepest = 30;
    std::vector<size_t> folders, free;              // by their places from 1
    std::vector<std::pair<size_t, uint32_t>> open;  // with how many that follow
    std::unordered_map<uint32_t, size_t> sketches;
    for (size_t place = 1; place <= records_.size(); ++place) {
      Record& record = records_[place - 1];
      const bool is_within = !open.empty();
      if (is_within) {
        record.owner = open.back().first;
        if (--open.back().second == 0) open.pop_back();
      } else if (record.name.ends_with(kFolderEnd)) {
        if (!folders.empty()) folders.pop_back();
      } else {
        if (!folders.empty()) record.owner = folders.back();
        if (record.class_name.ends_with(kAnyFolder) && folders.size() < kDeepest) folders.push_back(place);
      }
      if (record.within > 0 && open.size() < kDeepest) open.emplace_back(place, record.within);
      if (ClassOf(record).type == DesignType::Sketch) {
        if (record.within > 0 || is_within) continue;
        sketches.emplace(record.number, place);
        if (!claimed_.contains(record.number)) free.push_back(place);
      } else if (record.words && !record.words->sketches.empty()) {
        for (const uint32_t number : record.words->sketches)
          if (const auto sketch = sketches.find(number); sketch != sketches.end())
            records_[sketch->second - 1].owner = place;
      } else if (!IsNoFeature(record.class_name)) {
        for (uint32_t i = 0; i < record.before && !free.empty(); ++i, free.pop_back())
          records_[free.back() - 1].owner = place;
      }
    }
  }

  Design Build() const {
    Design design{Make<FeatureTree>(), {}};
    std::vector<Ref<Feature>> features;
    for (const Record& record : records_) {
      const bool is_shown = !IsNoFeature(record.class_name) && !record.name.ends_with(kFolderEnd);
      features.push_back(is_shown ? FeatureOf(record) : nullptr);
      if (is_shown) design.features.try_emplace(record.number, features.back().get());
    }
    for (size_t i = 0; i < features.size(); ++i) {
      if (!features[i]) continue;
      const size_t owner = records_[i].owner;
      if (owner == 0) AddFeature(design.tree->parameters, features[i]);
      else if (features[owner - 1]) AddFeature(features[owner - 1]->parameters, features[i]);
    }
    return design;
  }

  Ref<Feature> FeatureOf(const Record& record) const {
    constexpr uint32_t kCutExtrusion = 458;
    const KnownClass known = ClassOf(record);
    std::string text(record.class_name);
    if (record.words) text = record.words->kind.second.empty() ? record.words->kind.first : record.words->kind.second;
    Ref<Feature> feature = MakeFeature(known.type, record.name, text);
    feature->set_ids(record.number, 0);
    if (known.is_cut || (known.type == DesignType::Extrusion && record.kind == kCutExtrusion)) MarkAsCut(*feature);
    if (record.is_suppressed) Suppress(*feature);
    if (record.words)
      for (const auto& [name, shown] : record.words->dimensions) AddShown(name, shown, record, *feature);
    return feature;
  }

  // "2X<MOD-DIAM>3.2", "R1.5", "30°". What isn't a number is left out.
  void AddShown(const std::string& name, std::string_view text, const Record& record, Feature& feature) const {
    constexpr std::string_view kDiameter = "<MOD-DIAM>", kDegrees = "°";
    DimensionType type = DimensionType::Value;
    if (const size_t times = text.find_first_not_of("0123456789"); times != text.npos && text[times] == 'X')
      text.remove_prefix(times + 1);
    if (text.starts_with(kDiameter)) text.remove_prefix(kDiameter.size()), type = DimensionType::Diameter;
    else if (text.starts_with('R')) text.remove_prefix(1), type = DimensionType::Radius;
    else if (text.ends_with(kDegrees)) text.remove_suffix(kDegrees.size()), type = DimensionType::Angle;
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size()) return;
    AddDimension(feature, type, name, Exact(value, text, name, type, record));
  }

  // The text is rounded. Of several numbers with that name it tells which is meant; the older ones come first.
  double Exact(double shown, std::string_view text, const std::string& name, DimensionType type,
               const Record& record) const {
    const size_t point = text.find('.');
    const double decimals = point == text.npos ? 0 : static_cast<double>(text.size() - point - 1);
    const double scale = type == DimensionType::Angle ? 180 / std::numbers::pi : 1000 / unit_;
    double exact = shown;
    for (const auto& [known, value] : record.values)
      if (known == name && std::abs(value * scale - shown) < 0.501 * std::pow(10, -decimals)) exact = value * scale;
    return exact;
  }

  const double unit_;
  Quota& nodes_;
  std::map<std::pair<uint32_t, std::string>, Words> words_;  // by number and name
  std::unordered_set<uint32_t> claimed_;                     // sketches whose features are told
  std::vector<Record> records_;
};

}  // namespace

Design ReadDesign(Streams& streams, const std::string& configuration, double unit, Quota& nodes) {
  const auto stream = streams.Read("Contents/" + configuration + "-ResolvedFeatures");
  if (!stream) return {};
  return DesignReader(unit, nodes).Read(streams.Read("swXmlContents/KeyWords").value_or(""), *stream);
}

}  // namespace kvn::kernel::solidworks
