/*
 * Builds the feature tree of one configuration by joining two streams: the records of its
 * features, in stream order, and the KeyWords with their types, dimensions and sketches.
 * ReadDesign makes a list of steps from both, which passes through TellPlanes, TellClasses and
 * OwnerFinder before DesignOf makes features of it. Each pass fills in what later ones read: class
 * names first, then the known types that follow from them, then owners. Steps refer to each other
 * by index, so the list keeps its order and size once it is filled.
 */
#include "kernel/formats/solidworks/features.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <numbers>
#include <optional>

#include "kernel/features/design.h"
#include "kernel/formats/solidworks/feature_records.h"
#include "kernel/formats/solidworks/key_words.h"

namespace kvn::kernel::solidworks {
namespace {

struct KnownClass {
  std::string_view name;
  DesignType type;
  bool is_cut = false;
};
// Names are compared whole, so each has to be spelled as the stream has it. A class that isn't
// here leaves its step with DesignType::Other.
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
                                   {"moFtrFolder_c", DesignType::Group},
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
  return (class_name.ends_with("Folder_c") && class_name != "moFtrFolder_c") ||
         std::ranges::find(kOthers, class_name) != std::end(kOthers);
}

bool EndsFolder(const FeatureRecord& record) { return record.name.ends_with("___EndTag___"); }

struct Step {
  FeatureRecord record;
  const FeatureWords* words = nullptr;
  KnownClass known = {{}, DesignType::Other};
  std::optional<size_t> owner = {};  // the step that it is a part of
};

// All documents begin with three planes and their origin. An annotation may have the name of their class, so that they
// have its number only.
void TellPlanes(std::vector<Step>& steps) {
  const auto origin = std::ranges::find(steps, "moOriginProfileFeature_c",
                                        [](const Step& step) -> const std::string& { return step.record.class_name; });
  // The step right before the origin is taken for one of the planes. Without an origin, or with
  // nothing before it, there is no such step to look at.
  if (origin == steps.begin() || origin == steps.end()) return;
  const uint32_t planes = std::prev(origin)->record.class_number;
  // A class number of 0 means that the record has none; matching it would turn steps that have
  // their class by name into planes.
  for (Step& step : steps)
    if (planes > 0 && step.record.class_number == planes) step.record.class_name = "moRefPlane_c";
}

// Everything in the stream is numbered as it comes, classes too. Which number a class got isn't told, but it is higher
// than all before it. So a step belongs to the last class that came before its number and is called like it.
void TellClasses(std::vector<Step>& steps) {
  struct NamedClass {
    // Refers to the step's own string. That holds because the list doesn't grow here and only
    // empty names are written.
    const std::string& name;
    const FeatureWords& words;
    uint32_t after;
  };
  constexpr size_t kMost = 500;
  std::vector<NamedClass> classes;
  uint32_t highest = 0;
  for (auto& [record, words, known, owner] : steps) {
    if (words && !record.class_name.empty()) {
      // Goes with the highest number before this step, as the number of the class is somewhere
      // above that.
      if (classes.size() < kMost) classes.push_back({record.class_name, *words, highest});
    } else if (words) {
      // An element called "Feature" doesn't tell classes apart, so there the type has to agree
      // too.
      const auto is_its = [&, words = words, number = record.class_number](const NamedClass& named) {
        return named.after < number && named.words.element == words->element &&
               (words->element != "Feature" || named.words.type == words->type);
      };
      // Goes from the last class back. With one named after 40 and another after 90, both with the
      // same words, number 60 skips the second, as 90 < 60 fails, and takes the first; number 95
      // takes the second.
      const auto named = std::find_if(classes.rbegin(), classes.rend(), is_its);
      if (named != classes.rend()) record.class_name = named->name;
    }
    highest = std::max({highest, record.class_number, record.highest_part});
    if (const auto* const found = std::ranges::find(kClasses, record.class_name, &KnownClass::name);
        found != std::end(kClasses))
      known = *found;
  }
}

// Tells for each step which one it is a part of.
class OwnerFinder {
 public:
  OwnerFinder(std::vector<Step>& steps, const KeyWords& words) : steps_(steps), words_(words) {}

  void Find() {
    // One pass in stream order is enough: holders and folders come before their parts, and
    // sketches before the feature that takes them.
    for (size_t i = 0; i < steps_.size(); ++i) {
      const bool is_counted = FindHolder(i);
      if (steps_[i].known.type != DesignType::Sketch) TakeSketches(i);
      else if (!is_counted && steps_[i].record.parts_behind == 0) KeepSketch(i);
    }
  }

 private:
  static constexpr size_t kDeepest = 30;

  // A step that counts those behind it, or else a folder. True for the first.
  bool FindHolder(size_t i) {
    Step& step = steps_[i];
    const bool is_counted = !counting_.empty();
    // The innermost holder takes the step. If step 5 counts 2 and step 6 counts 1, then 6 goes to
    // 5, 7 to 6, and 8 to 5 again.
    if (is_counted) {
      auto& [holder, left] = counting_.back();
      step.owner = holder;
      if (--left == 0) counting_.pop_back();
    } else if (EndsFolder(step.record)) {
      if (!folders_.empty()) folders_.pop_back();
    } else {
      // Folders only matter while no holder is counting, so the parts of a feature in a folder
      // belong to the feature.
      if (!folders_.empty()) step.owner = folders_.back();
      if (step.record.class_name.ends_with("FtrFolder_c") && folders_.size() < kDeepest) folders_.push_back(i);
    }
    if (const uint32_t count = step.record.parts_behind; count > 0 && counting_.size() < kDeepest)
      counting_.emplace_back(i, count);
    return is_counted;
  }

  // Until the feature comes that is made of it.
  void KeepSketch(size_t i) {
    const uint32_t number = steps_[i].record.number;
    sketches_.emplace(number, i);
    // Sketches that KeyWords give to a feature must not be handed out by position as well.
    if (!words_.SaysWhose(number)) free_sketches_.push_back(i);
  }

  // Where nothing says whose they are, they stand right before their feature.
  void TakeSketches(size_t i) {
    const Step& step = steps_[i];
    if (step.words && !step.words->sketches.empty()) {
      for (const uint32_t number : step.words->sketches)
        if (const auto sketch = sketches_.find(number); sketch != sketches_.end()) steps_[sketch->second].owner = i;
    } else if (!IsNoFeature(step.record.class_name)) {
      // The newest go first: with 3, 4 and 5 free, a count of 2 takes 5 and 4 and leaves 3. Steps
      // that aren't shown take none, since DesignOf would drop the sketches with them.
      for (uint32_t left = step.record.parts_before; left > 0 && !free_sketches_.empty(); --left) {
        steps_[free_sketches_.back()].owner = i;
        free_sketches_.pop_back();
      }
    }
  }

  std::vector<Step>& steps_;
  const KeyWords& words_;
  std::vector<std::pair<size_t, uint32_t>> counting_;  // steps, and how many parts of them are still to come
  std::vector<size_t> folders_, free_sketches_;
  std::unordered_map<uint32_t, size_t> sketches_;  // by their numbers
};

// The text is rounded. Of several numbers with that name it tells which is meant; the older ones come first.
double Exact(double shown, std::string_view text, const std::string& name, double scale, const FeatureRecord& record) {
  // How far rounding can have moved the number follows from its decimals: "3.2" has one, which
  // allows 0.0501. A stored 0.003175 m with a scale of 1000 is 3.175, so it replaces 3.2. The
  // factor is a little over a half so that ties such as 3.15 still fit.
  const size_t point = text.find('.');
  const double decimals = point == text.npos ? 0 : static_cast<double>(text.size() - point - 1);
  // Stays as shown if nothing fits. The loop doesn't stop at a match, so the newest that fits
  // wins.
  double exact = shown;
  for (const auto& [known, value] : record.values)
    if (known == name && std::abs(value * scale - shown) < 0.501 * std::pow(10, -decimals)) exact = value * scale;
  return exact;
}

// "2X<MOD-DIAM>3.2", "R1.5", "30°". What isn't a number is left out.
void AddShown(const std::string& name, std::string_view text, const FeatureRecord& record, double unit,
              Feature& feature) {
  constexpr std::string_view kDiameter = "<MOD-DIAM>", kDegrees = "°";
  DimensionType type = DimensionType::Value;
  // The count goes first, as it stands before the other marks: "2X<MOD-DIAM>3.2" loses two
  // characters here, then the diameter mark, and 3.2 is left.
  if (const size_t times = text.find_first_not_of("0123456789"); times != text.npos && text[times] == 'X')
    text.remove_prefix(times + 1);
  if (text.starts_with(kDiameter)) text.remove_prefix(kDiameter.size()), type = DimensionType::Diameter;
  else if (text.starts_with('R')) text.remove_prefix(1), type = DimensionType::Radius;
  else if (text.ends_with(kDegrees)) text.remove_suffix(kDegrees.size()), type = DimensionType::Angle;
  double value = 0;
  // The whole rest has to be a number: "3.2 mm" or "3,2" stops from_chars early and adds no
  // dimension.
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return;
  // Goes from metres or radians to the unit of the text. With a unit of 25.4, 0.0254 m times 1000
  // / 25.4 gives 1.
  const double scale = type == DimensionType::Angle ? 180 / std::numbers::pi : 1000 / unit;
  AddDimension(feature, type, name, Exact(value, text, name, scale, record));
}

Ref<Feature> FeatureOf(const Step& step, double unit) {
  constexpr uint32_t kCutExtrusion = 458;
  const auto& [record, words, known, owner] = step;
  std::string text = record.class_name;
  if (words) text = words->type.empty() ? words->element : words->type;
  Ref<Feature> feature = MakeFeature(known.type, record.name, text);
  feature->set_ids(record.number, 0);
  // The class of an extrusion may leave open whether it cuts; then the kind of the record decides.
  if (known.is_cut || (known.type == DesignType::Extrusion && record.kind == kCutExtrusion)) MarkAsCut(*feature);
  if (record.is_suppressed) Suppress(*feature);
  if (words)
    for (const auto& [name, shown] : words->dimensions) AddShown(name, shown, record, unit, *feature);
  return feature;
}

Design DesignOf(const std::vector<Step>& steps, double unit) {
  Design design{Make<FeatureTree>(), {}};
  std::vector<Ref<Feature>> features;
  for (const Step& step : steps) {
    const bool is_shown = !IsNoFeature(step.record.class_name) && !EndsFolder(step.record);
    // Nulls keep this list parallel to the steps, so that owners work as indices in both.
    features.push_back(is_shown ? FeatureOf(step, unit) : nullptr);
    if (is_shown) design.features.try_emplace(step.record.number, features.back());
  }
  // Needs a pass of its own, since the owner of a sketch comes after it in the stream. Parts of
  // steps that aren't shown don't get into the tree.
  for (size_t i = 0; i < features.size(); ++i) {
    if (!features[i]) continue;
    const std::optional<size_t> owner = steps[i].owner;
    if (!owner) AddFeature(design.tree->parameters, features[i]);
    else if (features[*owner]) AddFeature(features[*owner]->parameters, features[i]);
  }
  return design;
}

}  // namespace

Design ReadDesign(Streams& streams, const std::string& configuration, double unit, Quota& nodes) {
  const auto stream = streams.Read("Contents/" + configuration + "-ResolvedFeatures");
  if (!stream) return {};
  // Has to outlive the steps, which point into it. Without that stream they have no words, and so
  // no dimensions.
  const KeyWords words(streams.Read("swXmlContents/KeyWords").value_or(""), nodes);
  std::vector<Step> steps;
  for (FeatureRecord& record : ReadFeatureRecords(*stream, nodes)) {
    Step& step = steps.emplace_back(Step{std::move(record)});
    step.words = words.Find(step.record.number, step.record.name);
    // Features that are called alike have them in common.
    if (step.words) nodes.Take(step.words->dimensions.size() + step.words->sketches.size());
  }
  if (steps.empty()) return {};
  // Comes first, as the names given here are among those that TellClasses looks up.
  TellPlanes(steps);
  TellClasses(steps);
  OwnerFinder(steps, words).Find();
  return DesignOf(steps, unit);
}

}  // namespace kvn::kernel::solidworks
