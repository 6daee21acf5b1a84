#include "kernel/formats/nx/annotations.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <numbers>
#include <numeric>
#include <set>

#include "base/report.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/formats/jt/notes.h"
#include "kernel/formats/nx/note_text.h"
#include "kernel/formats/nx/records.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/markup/dimension.h"

namespace kvn::kernel::nx {
namespace {

constexpr size_t kNone = StoredInput::kNone;
constexpr uint32_t kPacked = 10;  // the first version that writes some things in another way

class Reader {
 public:
  Reader(const ObjectStore& store, const LoadOptions& options) : store_(store), options_(options) {
    for (const StoredObject& object : store.objects()) left_ += 2 * object.bytes.size();
  }

  void Read() {
    Prepare();
    for (const size_t object : shown_) try {
        if (IsAnnotation(object) || ObjectAt(object).kind == "Annot::BasicNote") AddSketch(object);
      } catch (const ReadFailure&) {
        ++lost_;
      }
    AddViews();
  }

  jt::Notes Notes(double unit) {
    jt::Notes notes = jt::NotesOf(pmi_, options_, unit);
    for (const auto& [sketch, meaning] : meanings_)
      if (const Ref<AnnotationItem>& item = notes.items[sketch]) SetMeaning(meaning, *item->markup);
    return notes;
  }
  size_t lost() const { return lost_; }
  size_t unknown_signs() const { return unknown_signs_; }
  size_t lost_leaders() const { return lost_leaders_; }

 private:
  struct Meaning {
    DimensionType type = DimensionType::Distance;
    std::string value, tolerance, prefix, suffix;
  };

  bool IsAnnotation(size_t object) const {
    const std::string_view kind = ObjectAt(object).kind;
    constexpr std::string_view kKinds[] = {"Dimension", "Note",   "::FCF",  "::Datum",
                                           "Label",     "Target", "Symbol", "Finish"};
    return kind.starts_with("PMI::") && std::ranges::any_of(kKinds, [&](auto end) { return kind.ends_with(end); });
  }

  // --- records

  Record RecordOf(size_t object) const {
    StoredInput in(store_, object);
    return ReadRecord(in);
  }

  const StoredObject& ObjectAt(size_t object) const {
    if (object >= store_.objects().size()) throw ReadFailure{};
    return store_.objects()[object];
  }

  // --- places

  Placement PlaneOf(size_t matrix) const {
    if (matrix == kNone || ObjectAt(matrix).kind != "MATRIX") throw ReadFailure{};
    StoredInput in(store_, matrix);
    in.Short(), in.Short(), in.Object();
    for (int i = 0; i < 5; ++i) in.Short();
    Placement plane;
    plane.x = in.Point(), plane.y = in.Point();
    constexpr double kSkew = 1e-3;
    if (std::abs(Length(plane.x) - 1) > kSkew || std::abs(Length(plane.y) - 1) > kSkew ||
        std::abs(Dot(plane.x, plane.y)) > kSkew)
      throw ReadFailure{};
    return plane;
  }

  Vec3 PointOf(size_t object) const {
    if (object == kNone) throw ReadFailure{};
    const std::string_view kind = ObjectAt(object).kind;
    StoredInput in(store_, object);
    if (kind == "ASSOC_annotation_point") {
      in.Short(), in.Short(), in.Object(), in.Object();
    } else if (kind == "POINT") {
      ReadRecord(in);
      ReadLook(in);
      if (!store_.has_long_numbers()) in.Short();
    } else if (kind == "Annot::PointAssociativity" || kind == "Annot::ScreenPositionAssociativity") {
      bool has_fields = false;
      while (in.Kind()) has_fields = true;
      if (has_fields) in.Field(), in.Long();
      in.Byte(), in.Object();
      if (kind == "Annot::PointAssociativity") {
        const size_t point = in.Object();
        if (point == kNone || ObjectAt(point).kind != "POINT") throw ReadFailure{};
        return PointOf(point);
      }
    } else {
      throw ReadFailure{};
    }
    return in.Point();
  }

  // From the annotation to what it points at.
  std::vector<Vec3> LeaderLine(size_t leader) const {
    StoredInput in(store_, leader);
    ReadRecord(in);
    in.Short(), in.Short(), in.Mask(), in.Mask(), in.Short(), in.Short();
    if (store_.version() >= kPacked) in.Pass(3);
    const size_t start = in.Object();
    size_t end = kNone;
    const auto read_end = [&](StoredInput& from) {
      from.Kind(), from.Kind(), from.Long();
      if (!store_.has_long_numbers()) from.Long();
      from.Object();
      end = from.Object();
    };
    if (!store_.has_long_numbers()) {
      in.Short(), in.Short(), in.Short(), in.Pass(6), in.Object(), in.Object();
      StoredInput component(store_, in.Object());
      component.Byte(), component.Short();
      read_end(component);
    } else {
      in.Pass(11), in.Long();
      read_end(in);
    }
    return {PointOf(start), PointOf(end)};
  }

  // --- annotations

  void Prepare() {
    for (size_t i = 0; i < store_.objects().size(); ++i) try {
        const std::string_view kind = ObjectAt(i).kind;
        if (kind == "VIEW_base") {
          const Record record = RecordOf(i);
          if (!IsView(record)) continue;
          views_.push_back(i);
          shown_.insert(record.members.begin(), record.members.end());
        } else if (kind == "ANNOT_leader_ref") {
          StoredInput in(store_, i);
          const size_t leader = in.Object();
          leaders_[in.Object()].push_back(leader);
        } else if (kind == "ANN_SYMBOL") {
          ReadSymbol(i);
        }
      } catch (const ReadFailure&) {  // whoever needs it says so
      }
    shown_.erase(kNone);
  }

  // Of the model, with annotations.
  bool IsView(const Record& record) const {
    return record.is_whole && !record.is_on_sheet &&
           std::ranges::any_of(record.members, [&](size_t member) { return member != kNone && IsAnnotation(member); });
  }

  // Lines around the text of a note.
  void ReadSymbol(size_t object) {
    StoredInput in(store_, object);
    in.Short(), in.Short(), in.Text();
    std::vector<size_t> lines, texts;
    in.List([&] { lines.push_back(in.Object()); });
    in.List([&] { in.Object(); });
    in.List([&] { texts.push_back(in.Object()); });
    for (const size_t text : texts) {
      StoredInput words(store_, text);
      words.Short(), words.Short(), words.Text();
      symbols_[words.Object()] = lines;
    }
  }

  // Damaged files use the same lines and texts again and again.
  void Take(size_t size) {
    if (size > left_) throw ReadFailure{};
    left_ -= size;
  }

  int32_t Word(std::string text) {
    Take(text.size());
    pmi_.words.push_back(std::move(text));
    return static_cast<int32_t>(pmi_.words.size()) - 1;
  }

  static jt::Subject SubjectOf(std::string_view kind) {
    if (kind.ends_with("Dimension")) return jt::Subject::Dimension;
    if (kind.ends_with("::FCF")) return jt::Subject::ToleranceFrame;
    if (kind.ends_with("::Datum")) return jt::Subject::Datum;
    if (kind.ends_with("Target")) return jt::Subject::DatumTarget;
    if (kind.ends_with("Finish")) return jt::Subject::SurfaceFinish;
    return jt::Subject::Text;
  }

  void AddSketch(size_t object) {
    const std::string_view kind = ObjectAt(object).kind;
    const Record record = RecordOf(object);
    jt::Sketch sketch{.subject = SubjectOf(kind), .name = Word(std::string(kind.substr(kind.rfind(':') + 1)))};
    Placement plane = PlaneOf(record.plane);
    const bool has_leader_only = record.texts.empty() && leaders_.contains(object);
    if (!record.is_whole && record.texts.empty() && !has_leader_only) throw ReadFailure{};
    if (!record.texts.empty()) plane.origin = plane.Z() * DepthOf(record.texts.front().text);
    sketch.plane = plane;
    Meaning meaning;
    std::vector<TextPlace> texts = record.texts;
    std::ranges::stable_sort(texts, {}, [](const TextPlace& text) { return std::pair(-text.corner.y, text.corner.x); });
    for (const TextPlace& text : texts) AddText(text, sketch, meaning);
    const auto in_space = [&](Vec2 v) { return plane.origin + plane.x * v.x + plane.y * v.y; };
    for (const size_t line : record.lines) {
      const std::vector<double> ends = RecordOf(line).numbers;
      Take(ends.size());
      for (size_t i = 0; i + 4 <= ends.size(); i += 4)
        sketch.lines.push_back({in_space({ends[i], ends[i + 1]}), in_space({ends[i + 2], ends[i + 3]})});
    }
    for (const Arc& arc : record.arcs) {
      const std::vector<double> ends = RecordOf(arc.angles).numbers;
      if (ends.size() != 2) throw ReadFailure{};
      std::vector<Vec3>& line = sketch.lines.emplace_back();
      constexpr int kPieces = 16;
      for (int i = 0; i <= kPieces; ++i) {
        const double angle = std::lerp(ends[0], ends[1], static_cast<double>(i) / kPieces);
        line.push_back(in_space(arc.middle + Vec2{std::cos(angle), std::sin(angle)} * arc.radius));
      }
    }
    for (const Arrow& arrow : record.arrows) {
      std::vector<Vec3> corners{in_space(arrow.tip)};
      for (const double side : {-0.5, 0.5}) {
        const double angle = arrow.angle + side * arrow.width;
        corners.push_back(in_space(arrow.tip + Vec2{std::cos(angle), std::sin(angle)} * arrow.length));
      }
      sketch.fillings.push_back(std::move(corners));
    }
    if (const auto symbol = symbols_.find(object); symbol != symbols_.end())
      for (const size_t line : symbol->second) AddCurve(line, sketch);
    AddLeaders(object, record.texts.empty() ? 0 : record.texts.front().height, sketch);
    if (sketch.subject == jt::Subject::Dimension) {
      meaning.type = TypeOf(kind);
      meanings_.emplace_back(pmi_.sketches.size(), std::move(meaning));
    }
    sketch_of_[object] = pmi_.sketches.size();
    pmi_.sketches.push_back(std::move(sketch));
  }

  // How far in front of the model's origin its plane lies. The last values of a text are always as long.
  double DepthOf(size_t text) const {
    constexpr size_t kFromEnd = 42, kDepth = 8;
    const std::string_view bytes = ObjectAt(text).bytes;
    if (bytes.size() < kFromEnd) throw ReadFailure{};
    const auto depth = LittleEndian<float>(bytes, bytes.size() - kFromEnd + kDepth);
    if (!std::isfinite(depth)) throw ReadFailure{};
    return depth;
  }

  void AddCurve(size_t line, jt::Sketch& sketch) const {
    if (line == kNone || ObjectAt(line).kind != "WireFrame::Line") return;
    StoredInput in(store_, line);
    ReadRecord(in);
    ReadLook(in);
    if (!store_.has_long_numbers()) in.Short(), in.Short();
    else in.Object();
    const Vec3 start = in.Point();
    sketch.lines.push_back({start, in.Point()});
  }

  void AddLeaders(size_t object, double text_height, jt::Sketch& sketch) {
    const auto leaders = leaders_.find(object);
    if (leaders == leaders_.end()) return;
    for (const size_t leader : leaders->second) try {
        std::vector<Vec3> line = LeaderLine(leader);
        constexpr double kArrow = 0.45, kNarrow = 0.27;  // of the height of letters, and of its own length
        const Vec3 back = Normalized(line[0] - line[1]), side = Cross(sketch.plane->Z(), back) * kNarrow;
        const double length = std::min(kArrow * text_height, Distance(line[0], line[1]));
        if (length > 0)
          sketch.fillings.push_back({line[1], line[1] + (back + side) * length, line[1] + (back - side) * length});
        sketch.lines.push_back(std::move(line));
      } catch (const ReadFailure&) {
        ++lost_leaders_;
      }
  }

  // --- texts

  std::vector<std::string> LinesOf(size_t text) const {
    const Record record = RecordOf(text);
    if (!record.text.empty()) return {record.text};
    std::vector<std::string> lines;
    for (const size_t line : record.links) {
      if (line == kNone || ObjectAt(line).kind != "PMTEXT") continue;
      StoredInput in(store_, line);
      ReadRecord(in);
      ReadLook(in);
      in.Short();
      lines.push_back(in.Text());
    }
    if (lines.empty()) throw ReadFailure{};
    return lines;
  }

  void AddText(const TextPlace& place, jt::Sketch& sketch, Meaning& meaning) {
    if (place.width == 0) return;  // without letters
    if (place.text == kNone || !(place.height > 0) || !(place.width > 0)) throw ReadFailure{};
    const std::vector<std::string> lines = LinesOf(place.text);
    Take(lines.size());
    const Vec2 right{std::cos(place.angle), std::sin(place.angle)}, up{-right.y, right.x};
    const double step = lines.size() > 1 ? (place.room - place.height) / static_cast<double>(lines.size() - 1) : 0;
    double size = 1;
    for (size_t i = 0; i < lines.size(); ++i) {
      const NoteText text = ReadNoteText(lines[i], size);
      size = text.size;
      unknown_signs_ += text.unknown;
      const Vec2 corner = place.corner - up * (step * static_cast<double>(i));
      if (text.is_framed) {
        AddFrame(text.cells, place, corner, right, up, sketch);
        continue;
      }
      const std::string& words = text.cells.front();
      const double height = place.height * std::clamp(size, 0.1, 10.0);
      const double natural = fonts::WidthOf(words, {options_.pmi.font}) * height;
      const double width = lines.size() > 1 ? std::min(natural, place.width) : place.width;
      AddWords(words, corner, right * width, up * height, sketch);
      const std::string_view kind = ObjectAt(place.text).kind;
      if (kind.ends_with("main_text")) meaning.value += words;
      else if (kind.ends_with("tolerance_text")) meaning.tolerance += words;
      else if (kind.ends_with("before")) meaning.prefix += words;
      else if (kind.ends_with("after")) meaning.suffix += words;
    }
  }

  void AddWords(const std::string& words, Vec2 corner, Vec2 right, Vec2 up, jt::Sketch& sketch) {
    if (!words.empty()) sketch.texts.push_back({Word(words), 0, corner, corner + right, corner + up});
  }

  // Cells as wide as their words, with a margin.
  void AddFrame(const std::vector<std::string>& cells, const TextPlace& place, Vec2 corner, Vec2 right, Vec2 up,
                jt::Sketch& sketch) {
    constexpr double kSign = 1.3, kMargin = 0.5;  // of the height of letters
    struct Piece {
      std::string words;
      double width;
    };
    std::vector<std::vector<Piece>> rows;
    double all = 0;
    for (const std::string& cell : cells) {
      std::vector<Piece>& pieces = rows.emplace_back();
      all += 2 * kMargin;
      for (const std::string& words : SignsAndTextsIn(cell)) {
        pieces.push_back({words, StrokesOf(words).empty() ? fonts::WidthOf(words, {options_.pmi.font}) : kSign});
        all += pieces.back().width;
      }
    }
    if (cells.empty() || !(all > 0)) throw ReadFailure{};
    const double unit = place.width / all, below = (place.room - place.height) / 2;
    const Placement& plane = *sketch.plane;
    const auto at = [&](double x, double y) { return corner + right * x + up * y; };
    const auto in_space = [&](Vec2 v) { return plane.origin + plane.x * v.x + plane.y * v.y; };
    const auto add_line = [&](Vec2 a, Vec2 b) { sketch.lines.push_back({in_space(a), in_space(b)}); };
    const double top = place.height + below;
    add_line(at(0, -below), at(place.width, -below)), add_line(at(0, top), at(place.width, top));
    add_line(at(0, -below), at(0, top));
    double x = 0;
    for (const std::vector<Piece>& pieces : rows) {
      x += kMargin * unit;
      for (const Piece& piece : pieces) {
        AddWords(piece.words, at(x, 0), right * (piece.width * unit), up * place.height, sketch);
        x += piece.width * unit;
      }
      x += kMargin * unit;
      add_line(at(x, -below), at(x, top));
    }
  }

  // --- what dimensions say

  static DimensionType TypeOf(std::string_view kind) {
    if (kind.find("Radius") != kind.npos) return DimensionType::Radius;
    if (kind.find("Diameter") != kind.npos || kind.find("Hole") != kind.npos) return DimensionType::Diameter;
    if (kind.find("Angle") != kind.npos) return DimensionType::Angle;
    return DimensionType::Distance;
  }

  static std::optional<double> NumberIn(std::string text) {
    std::ranges::replace(text, ',', '.');
    double value = 0;
    const char* const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, value);
    return error == std::errc() && rest == end ? std::optional(value) : std::nullopt;
  }

  static void SetMeaning(const Meaning& meaning, Markup& markup) {
    auto* const dimension = As<DimensionMarkup>(&markup);
    const std::optional<double> value = NumberIn(meaning.value);
    if (!dimension || !value) return;
    dimension->dimension_type = meaning.type;
    dimension->value = *value;
    dimension->first_value = Make<DimensionValue>();
    dimension->first_value->value = *value;
    constexpr std::string_view kPlusMinus = "±";
    if (meaning.tolerance.starts_with(kPlusMinus))
      if (const auto tolerance = NumberIn(meaning.tolerance.substr(kPlusMinus.size())))
        dimension->first_value->upper_tolerance = *tolerance, dimension->first_value->lower_tolerance = -*tolerance;
    constexpr uint32_t kDiameterSign = 27, kRadiusSign = 41;
    dimension->symbol = meaning.type == DimensionType::Diameter ? kDiameterSign
                        : meaning.type == DimensionType::Radius ? kRadiusSign
                                                                : 0;
    dimension->prefix = meaning.prefix, dimension->suffix = meaning.suffix;
  }

  // --- views

  void AddViews() {
    for (const size_t object : views_) try {
        StoredInput in(store_, object);
        const Record record = ReadRecord(in);
        std::vector<size_t> sketches;
        for (const size_t link : record.members)
          if (const auto sketch = sketch_of_.find(link); sketch != sketch_of_.end()) sketches.push_back(sketch->second);
        if (sketches.empty() || record.text.empty()) continue;
        for (int k = 0; k < 4; ++k) in.Short();
        in.Mask(), in.Long();
        if (!store_.has_long_numbers()) in.Short();
        jt::SavedView view = ViewFrom(PlaneOf(record.plane), in);
        view.name = Word(record.text), view.sketches = std::move(sketches);
        pmi_.views.push_back(std::move(view));
      } catch (const ReadFailure&) {
        ++lost_;
      }
  }

  // The axis about which the model turns until it is seen as in the view.
  static jt::SavedView ViewFrom(const Placement& plane, StoredInput& in) {
    const Vec3 x = plane.x, y = plane.y, z = plane.Z(), moved = in.Point();  // by which the model moves to the middle
    in.Number();
    const double right = in.Number();
    in.Number();
    constexpr double kShape = 0.75;  // of most windows
    const double half = std::max(in.Number(), kShape * right);
    if (!(half > 0) || !std::isfinite(half)) throw ReadFailure{};
    jt::SavedView view{};
    const double angle = std::acos(std::clamp((x.x + y.y + z.z - 1) / 2, -1.0, 1.0));
    Vec3 axis{y.z - z.y, z.x - x.z, x.y - y.x};
    constexpr double kNear = 1e-6;
    if (Length(axis) < kNear) {  // half a turn, or none
      const Vec3 sums[] = {x + Vec3{1, 0, 0}, y + Vec3{0, 1, 0}, z + Vec3{0, 0, 1}};
      axis = *std::ranges::max_element(sums, {}, [](Vec3 v) { return Length(v); });
    }
    view.direction = Normalized(axis), view.angle = -angle * 180 / std::numbers::pi;
    constexpr double kFar = 10;
    view.target = x * -moved.x + y * -moved.y + z * -moved.z;
    view.eye = view.target + z * (kFar * half), view.diameter = 2 * half;
    return view;
  }

  const ObjectStore& store_;
  const LoadOptions& options_;
  jt::Pmi pmi_;
  std::vector<size_t> views_;  // with annotations
  std::set<size_t> shown_;     // by these
  std::map<size_t, std::vector<size_t>> leaders_, symbols_;
  std::map<size_t, size_t> sketch_of_;
  std::vector<std::pair<size_t, Meaning>> meanings_;
  size_t left_ = 0;  // of what the annotations may need
  size_t lost_ = 0, lost_leaders_ = 0, unknown_signs_ = 0;
};

}  // namespace

void AddAnnotations(const ObjectStore& store, const LoadOptions& options, double unit, PartDefinition& part) {
  Reader reader(store, options);
  reader.Read();
  jt::Notes notes = reader.Notes(unit);
  for (Ref<AnnotationItem>& item : notes.items)
    if (item) part.annotations.push_back(std::move(item));
  std::ranges::move(notes.views, std::back_inserter(part.views));
  const auto report = [](size_t count, const std::string& what) {
    if (count > 0) Report(Severity::Warning, what + ": " + std::to_string(count));
  };
  report(reader.lost(), "Annotations and views that can't be read");
  report(reader.lost_leaders(), "Lines from annotations to the model that can't be read");
  report(reader.unknown_signs(), "Signs in annotations that were left out");
}

}  // namespace kvn::kernel::nx
