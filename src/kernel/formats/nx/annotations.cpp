/*
 * Turns the stored annotations of a part into markup placed in space and adds them to the saved
 * views that list them. Reader::Read first collects the cameras that look at each wanted object,
 * then builds each object once through ItemOf, which fills a sketch with texts, lines and leaders
 * and makes markup from it. Failures travel as ReadFailure and are caught per annotation, per line
 * or per leader; the counts end up in the report. A budget drawn from the size of the store is
 * shared by all annotations.
 */
#include "kernel/formats/nx/annotations.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <unordered_map>

#include "base/report.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/formats/nx/colors.h"
#include "kernel/formats/nx/leaders.h"
#include "kernel/formats/nx/note_text.h"
#include "kernel/formats/nx/records.h"
#include "kernel/formats/nx/saved_views.h"
#include "kernel/formats/nx/symbols.h"
#include "kernel/formats/shared/annotation_sketch.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/saved_view.h"
#include "kernel/markup/dimension.h"

namespace kvn::kernel::nx {
namespace {

constexpr size_t kNone = StoredInput::kNone;

// Only the end of the name decides, so "Annot::BasicNote" is a Note whatever stands before.
AnnotationKind KindFor(std::string_view kind) {
  if (kind.ends_with("Dimension")) return AnnotationKind::Dimension;
  if (kind.ends_with("::FCF")) return AnnotationKind::ToleranceFrame;
  if (kind.ends_with("::Datum")) return AnnotationKind::Datum;
  if (kind.ends_with("Target")) return AnnotationKind::DatumTarget;
  if (kind.ends_with("Finish")) return AnnotationKind::SurfaceFinish;
  if (kind.ends_with("Note") || kind.ends_with("Label")) return AnnotationKind::Note;
  return AnnotationKind::Other;
}

// What is measured, where no sign tells.
DimensionType TypeFor(std::string_view kind) {
  // The first match wins: a name with both "Hole" and "Angle" counts as a diameter.
  if (kind.find("Radius") != kind.npos) return DimensionType::Radius;
  if (kind.find("Diameter") != kind.npos || kind.find("Hole") != kind.npos) return DimensionType::Diameter;
  if (kind.find("Angle") != kind.npos) return DimensionType::Angle;
  return DimensionType::Distance;
}

// Good for a single Read, which moves the result out and uses up a budget that nothing refills. It
// keeps references to the arguments, so they have to outlive it.
class Reader {
 public:
  Reader(const ObjectStore& store, const PmiOptions& options, const std::vector<Color>& palette)
      : store_(store), options_(options), palette_(palette), leaders_(store), symbols_(store), subjects_(store) {
    // Two units for each stored byte: objects of 1000 bytes in all allow 2000 units of points,
    // letters and leaders.
    for (const StoredObject& object : store.objects()) left_ += 2 * object.bytes.size();
  }

  Annotations Read() {
    const std::vector<StoredView> views = ReadSavedViews(store_);
    // All views have to be gone through before the first item is built, because an item is built
    // once but has to face the viewers of each view that shows it. The cameras are borrowed from
    // the views above.
    std::unordered_map<size_t, std::vector<const Camera*>> viewers;  // by object
    for (const StoredView& stored : views)
      for (const size_t member : stored.members)
        if (IsWanted(member)) viewers[member].push_back(stored.view->scene_display_parameters->camera.get());
    std::unordered_map<size_t, Ref<AnnotationItem>> items;
    for (const StoredView& stored : views) {
      for (const size_t member : stored.members) {
        const auto shown = viewers.find(member);
        if (shown == viewers.end()) continue;
        // A null stays in the map too, so an annotation that failed in one view is neither tried
        // nor counted again in the next.
        const auto [known, is_new] = items.try_emplace(member);
        if (is_new) known->second = ItemOf(member, shown->second);
        if (known->second) stored.view->annotations.push_back(known->second);
      }
      result_.views.push_back(stored.view);
    }
    SettleAnnotations(result_.views);
    const auto report = [](size_t count, const std::string& what) {
      if (count > 0) Report(Severity::Warning, what + ": " + std::to_string(count));
    };
    report(lost_, "Annotations that can't be read");
    report(lost_lines_, "Lines of annotations that can't be read");
    report(subjects_.lost_count(), "Annotations without what they are about, which the file doesn't have");
    report(unknown_signs_, "Signs in annotations that were left out");
    return std::move(result_);
  }

 private:
  // --- objects

  Record RecordOf(size_t object) const {
    StoredInput in(store_, object);
    return ReadRecord(in);
  }

  // Basic notes that lie within another object don't become annotations of their own. AddSymbol
  // draws the notes of a symbol together with it.
  bool IsWanted(size_t object) const {
    const std::string_view kind = store_.KindOf(object);
    return IsAnnotation(kind) || (kind == "Annot::BasicNote" && !symbols_.IsWithinAnother(object));
  }

  // Damaged files use the same lines and texts again and again.
  void Take(size_t size) {
    // Tested before the subtraction, as the unsigned rest would wrap around. A refused request
    // takes nothing, so a smaller one may still pass.
    if (size > left_) throw ReadFailure{};
    left_ -= size;
  }

  // --- annotations

  Ref<AnnotationItem> ItemOf(size_t object, const std::vector<const Camera*>& viewers) try {
    const std::string_view kind = store_.KindOf(object);
    StoredInput in(store_, object);
    // The input now stands behind the record, where DetailsOf goes on reading. Both have to share
    // it in this order.
    const Record record = ReadRecord(in);
    AnnotationSketch sketch{
        .kind = KindFor(kind), .plane = ReadAxes(store_, record.plane), .is_basic = record.is_basic};
    const StoredAnnotation annotation = DetailsOf(record, in);
    sketch.color = ColorAt(annotation.look.color, palette_);
    Placement& plane = *sketch.plane;
    // Only the distance along the normal goes into the origin: with Z = (0, 0, 1), a depth of 5
    // and a place at (3, 4, 5) both give (0, 0, 5). This has to be settled before any text or line
    // is added, since InSpace builds on it.
    if (!record.texts.empty()) plane.origin = plane.Z() * DepthOf(record.texts.front().text);
    else if (annotation.place) plane.origin = plane.Z() * Dot(*annotation.place, plane.Z());
    for (const TextPlace& text : record.texts) AddText(text, sketch);
    if (const StoredSymbol* const symbol = symbols_.Around(object)) AddLines(*symbol, sketch);
    if (const StoredSymbol* const symbol = symbols_.Of(object)) AddSymbol(*symbol, sketch);
    // Lines up to here come from texts and symbols and keep their look; Paint starts with those
    // that AddShapes and AddLeaders add.
    const size_t framed = sketch.lines.size();
    AddShapes(record, sketch);
    AddLeaders(object, record.texts.empty() ? 0 : record.texts.front().height, sketch);
    if (record.line_color) Paint(sketch, framed, ColorAt(*record.line_color, palette_));
    sketch.FaceViewers(viewers);
    // "Annot::BasicNote" becomes "BasicNote". Without a colon, npos + 1 wraps to 0 and the whole
    // name is taken.
    if (sketch.texts.empty()) sketch.name = kind.substr(kind.rfind(':') + 1);

    const Ref<Markup> markup = MakeMarkup(sketch, options_);
    // Nothing to show is a loss only if the record was cut short; a whole one without shapes is
    // dropped without being counted.
    if (!markup->tessellation && !record.is_whole) throw ReadFailure{};
    if (!markup->tessellation) return nullptr;
    auto* const dimension = As<DimensionMarkup>(markup.get());
    // Distance may also mean that no sign told the type, so only then is the name of the kind
    // asked.
    if (dimension && dimension->dimension_type == DimensionType::Distance) dimension->dimension_type = TypeFor(kind);
    if (auto pieces = subjects_.Of(symbols_.OwnerOf(object), annotation.association); !pieces.empty())
      result_.subjects.emplace_back(markup, std::move(pieces));
    result_.items.emplace_back(AnnotationFor(markup));
    // The key is the address of the entity, which stays the same when the list of references
    // grows.
    result_.rooms.emplace(result_.items.back().get(), sketch.Room());
    return As<AnnotationItem>(result_.items.back().get());
  } catch (const ReadFailure&) {
    // Null keeps the annotation out of the views. What it took from the budget isn't given back.
    ++lost_;
    return nullptr;
  }

  // Lines have another colour than texts and their frames.
  static void Paint(AnnotationSketch& sketch, size_t first_line, const std::optional<Color>& color) {
    // Lines that already have a colour, such as frames drawn in the colour of the sketch, keep it.
    for (size_t i = first_line; i < sketch.lines.size(); ++i)
      if (!sketch.lines[i].color) sketch.lines[i].color = color;
    for (AnnotationSketch::Line& area : sketch.areas) area.color = color;
  }

  // Reads on from where ReadRecord stopped, which makes sense only behind a whole record.
  // Otherwise look, place and association keep their defaults.
  static StoredAnnotation DetailsOf(const Record& record, StoredInput& in) try {
    return record.is_whole ? ReadAnnotation(in) : StoredAnnotation();
  } catch (const ReadFailure&) {  // its lines and texts are worth having without
    return {};
  }

  // With the origin at (0, 0, 5) and the plane's axes along x and y, (2, 3) becomes (2, 3, 5).
  static Vec3 InSpace(Vec2 v, const AnnotationSketch& sketch) {
    const Placement& plane = *sketch.plane;
    return plane.origin + plane.x * v.x + plane.y * v.y;
  }

  void AddShapes(const Record& record, AnnotationSketch& sketch) {
    for (const Line& line : record.lines) {
      const std::vector<double> ends = RecordOf(line.ends).numbers;
      Take(ends.size());
      // Four numbers make a segment, and a rest of fewer is ignored: ten numbers give two
      // segments.
      for (size_t i = 0; i + 4 <= ends.size(); i += 4)
        sketch.lines.push_back({{InSpace({ends[i], ends[i + 1]}, sketch), InSpace({ends[i + 2], ends[i + 3]}, sketch)},
                                line.is_frame ? sketch.color : std::nullopt});
    }
    for (const Arc& arc : record.arcs) {
      const std::vector<double> ends = RecordOf(arc.angles).numbers;
      // Without exactly a start and an end the arc can't be drawn, and the whole annotation is
      // given up.
      if (ends.size() != 2) throw ReadFailure{};
      sketch.lines.push_back({ArcOn(*sketch.plane, arc.middle, arc.radius, ends[0], ends[1])});
    }
    for (const Arrow& arrow : record.arrows) {
      // Points from the tip back along the arrow. The difference below turns it round and cancels
      // the origin, so at an angle of 0 the arrow gets the plane's negative x as direction.
      const Vec2 back{std::cos(arrow.angle), std::sin(arrow.angle)};
      const Vec3 tip = InSpace(arrow.tip, sketch);
      const double length = sketch.kind == AnnotationKind::Datum ? record.text_size : arrow.length;
      // The width is the angle between both sides, so the tangent of its half is half the breadth
      // per length.
      sketch.AddArrow(tip, tip - InSpace(arrow.tip + back, sketch), length, std::tan(arrow.width / 2));
    }
  }

  void AddLines(const StoredSymbol& symbol, AnnotationSketch& sketch) {
    for (const size_t line : symbol.lines) {
      std::vector<Vec3> points;
      try {
        points = ReadLine(store_, line);
      } catch (const ReadFailure&) {
        ++lost_lines_;
      }
      // Outside the try, so that a spent budget ends the annotation and doesn't count as one lost
      // line. The 1 makes empty and unreadable lines cost something too.
      Take(1 + points.size());
      if (!points.empty()) sketch.lines.push_back({std::move(points)});
    }
  }

  void AddSymbol(const StoredSymbol& symbol, AnnotationSketch& sketch) {
    AddLines(symbol, sketch);
    for (const size_t note : symbol.notes) {
      // The places in these notes are taken in the plane of the sketch, not in one of the note's
      // own. A note that can't be read fails the annotation.
      const Record words = RecordOf(note);
      for (const TextPlace& text : words.texts) AddText(text, sketch);
    }
  }

  void AddLeaders(size_t object, double text_height, AnnotationSketch& sketch) {
    constexpr double kArrow = 0.45;  // of the height of letters
    // Here the budget is taken inside the try: when it is spent, leaders count as lost lines and
    // the annotation stays. Letters 4 high give arrows of 1.8; without texts the height is 0.
    for (const size_t leader : leaders_.Of(symbols_.OwnerOf(object))) try {
        Take(1);
        sketch.AddLeader(leaders_.LineOf(leader), kArrow * text_height);
      } catch (const ReadFailure&) {
        ++lost_lines_;
      }
  }

  // --- texts

  // How far in front of the model's origin its plane lies. The last values of a text are always as long.
  double DepthOf(size_t text) const {
    constexpr size_t kFromEnd = 42, kDepth = 8;
    const std::string_view bytes = text == kNone ? std::string_view() : store_.objects()[text].bytes;
    if (bytes.size() < kFromEnd) throw ReadFailure{};
    // The value starts 34 bytes before the end: in a text of 100 bytes at 100 - 42 + 8 = 66.
    // Without a text, the empty bytes have already failed the test above.
    const auto depth = LittleEndian<float>(bytes, bytes.size() - kFromEnd + kDepth);
    if (!std::isfinite(depth)) throw ReadFailure{};
    return depth;
  }

  std::vector<std::string> LinesOf(size_t text) const {
    Record record = RecordOf(text);
    // Lines written in the record itself go first; linked objects are asked only where there are
    // none. The result has at least one line, or the text fails.
    if (!record.written.empty()) return std::move(record.written);
    std::vector<std::string> lines;
    for (const size_t line : record.links) {
      if (store_.KindOf(line) != "PMTEXT") continue;
      StoredInput in(store_, line);
      // These reads only move the input on to the text, and their results are dropped.
      ReadRecord(in);
      ReadLook(in);
      in.Short();
      lines.push_back(in.Text());
    }
    if (lines.empty()) throw ReadFailure{};
    return lines;
  }

  // "<!SYM=… R0000c42f00000004>" stands for a symbol with that number, whose words take its place.
  std::string WithSymbols(std::string line) {
    constexpr std::string_view kSymbol = "<!SYM=";
    constexpr size_t kNumber = 8, kBehind = 16;  // letters from the end
    for (size_t at = line.find(kSymbol); at != line.npos; at = line.find(kSymbol, at)) {
      const size_t end = line.find('>', at);
      // A mark without an end, or too short for its digits, stays as written, and so does all
      // behind it.
      if (end == line.npos || end - at < kSymbol.size() + kBehind) break;
      uint32_t number = 0;
      const char* const digits = line.data() + end - kBehind;
      // In the mark above, the eight digits "0000c42f" give 50223. Where no digits stand, the
      // number stays 0.
      std::from_chars(digits, digits + kNumber, number, 16);
      const std::string words = WordsOf(symbols_.Numbered(number));
      Take(words.size());
      line.replace(at, end + 1 - at, words);
      // Goes on behind the inserted words, so marks within them aren't replaced and the loop comes
      // to an end.
      at += words.size();
    }
    return line;
  }

  // Lines are joined without anything between them. No symbol gives no words, so its mark just
  // disappears.
  std::string WordsOf(const StoredSymbol* symbol) const {
    std::string words;
    for (const size_t note : symbol ? symbol->notes : std::vector<size_t>())
      for (const TextPlace& text : RecordOf(note).texts)
        for (const std::string& line : LinesOf(text.text)) words += line;
    return words;
  }

  void AddText(const TextPlace& place, AnnotationSketch& sketch) {
    if (place.width == 0) return;  // without letters
    // Written as negations so that NaN fails as well.
    if (place.text == kNone || !(place.height > 0) || !(place.width > 0)) throw ReadFailure{};
    std::vector<NoteText> lines;
    double widest = 0, size = 1;
    for (const std::string& line : LinesOf(place.text)) {
      Take(line.size());
      // The size in force at the end of a line carries over to the next one, starting from 1.
      lines.push_back(ReadNoteText(WithSymbols(line), size));
      size = lines.back().size;
      unknown_signs_ += lines.back().unknown;
      widest = std::max(widest, WidthOf(lines.back()));
    }
    const Vec2 right{std::cos(place.angle), std::sin(place.angle)}, up{-right.y, right.x};
    // From the first line to the last: a room of 11 with letters 3 high and three lines gives
    // steps of (11 - 3) / 2 = 4.
    const double step = lines.size() > 1 ? (place.room - place.height) / static_cast<double>(lines.size() - 1) : 0;
    for (size_t i = 0; i < lines.size(); ++i) {
      const NoteText& text = lines[i];
      const Vec2 corner = place.corner - up * (step * static_cast<double>(i));
      // Taking the origin away again leaves a direction.
      const auto turned = [&](Vec2 v) { return InSpace(v, sketch) - sketch.plane->origin; };
      Placement at{InSpace(corner, sketch), turned(right), turned(up)};
      if (text.is_framed) {
        const double room = place.room / static_cast<double>(lines.size());
        // Centres the letters in their share of the room: 12 for three lines is 4 each, so letters
        // 3 high move the frame down by 0.5.
        at.origin = at.origin - at.y * ((room - place.height) / 2);
        sketch.AddFrame(text.cells, at, place.height, room, place.width);
      } else if (const double width = WidthOf(text); width > 0) {
        // The stored width belongs to the widest line, and one half as wide gets half of it. Lines
        // without width don't come here, so widest is above 0.
        sketch.texts.push_back({text.cells.front(), at, place.height * HeightOf(text), place.width * width / widest});
      }
    }
  }

  // In the height of letters.
  static double HeightOf(const NoteText& text) { return std::clamp(text.size, 0.1, 10.0); }
  // Framed lines count as 0, since AddFrame gets the stored width as it is. Sizes are held between
  // 0.1 and 10.
  double WidthOf(const NoteText& text) const {
    return text.is_framed ? 0 : fonts::WidthOf(text.cells.front(), {options_.font}) * HeightOf(text);
  }

  const ObjectStore& store_;
  const PmiOptions& options_;
  const std::vector<Color>& palette_;
  const Leaders leaders_;
  const Symbols symbols_;
  Subjects subjects_;
  Annotations result_;
  size_t left_ = 0;  // of what the annotations may need
  size_t lost_ = 0, lost_lines_ = 0, unknown_signs_ = 0;
};

}  // namespace

Annotations ReadAnnotations(const ObjectStore& store, const PmiOptions& options, const std::vector<Color>& palette) {
  return Reader(store, options, palette).Read();
}

}  // namespace kvn::kernel::nx
