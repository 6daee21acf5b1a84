/*
 * Turns the drawing records of annotations into texts, lines and areas with a colour, and guesses
 * from these what kind of annotation each is. ReadDrawnAnnotations looks for head marks and gives
 * the bytes behind each to a new DrawingReader, which reads record after record until the plane
 * record. Fonts and styles change the state of the reader and hold for what is drawn after them.
 * Once all are read, datums take over the orientation of the frame they touch. ScaleOf works on
 * the finished list and compares distances between texts with the widths they tell.
 */
#include "kernel/formats/solidworks/drawn_annotations.h"

#include <algorithm>
#include <cmath>

#include "base/angles.h"
#include "base/report.h"
#include "base/stored_text.h"
#include "base/text.h"
#include "kernel/fonts/font_key.h"
#include "kernel/formats/shared/little_endian.h"
#include "kernel/formats/shared/losses.h"

namespace kvn::kernel::solidworks {
namespace {

using std::string_view_literals::operator""sv;

// The second number of each mark is the Record it begins: 0x0A is Font, 0x0C Style, 0x1D Head and
// 0x1E Plane. ReadRecord passes the first number unchecked.
constexpr std::string_view kFont = "\x7E\0\0\0\x0A\0\0\0"sv, kStyle = "\x4E\0\0\0\x0C\0\0\0"sv,
                           kHead = "\x28\0\0\0\x1D\0\0\0"sv, kPlane = "\x38\0\0\0\x1E\0\0\0"sv;

// Signs have names in a file that comes with the system, where designers may add their own.
constexpr std::pair<std::string_view, std::string_view> kSigns[] = {
    {"MOD-DIAM", "⌀"},      {"MOD-MMC", "Ⓜ"},    {"MOD-LMC", "Ⓛ"},   {"MOD-RFS", "Ⓢ"},    {"MOD-DEG", "°"},
    {"MOD-PM", "±"},        {"HOLE-DEPTH", "↧"}, {"HOLE-SPOT", "⌴"}, {"HOLE-SINK", "⌵"},  {"GTOL-STRAIGHT", "⏤"},
    {"GTOL-FLAT", "⏥"},     {"GTOL-CIRC", "○"},  {"GTOL-CYL", "⌭"},  {"GTOL-LPROF", "⌒"}, {"GTOL-SPROF", "⌓"},
    {"GTOL-ANGULAR", "∠"},  {"GTOL-PERP", "⟂"},  {"GTOL-PARA", "∥"}, {"GTOL-POSI", "⌖"},  {"GTOL-CONC", "◎"},
    {"GTOL-SYMMETRY", "⌯"}, {"GTOL-SRUN", "↗"},  {"GTOL-TRUN", "⌰"}};

constexpr double kPoint = 0.0254 / 72;  // of fonts, in metres
constexpr uint32_t kBold = 8;

enum class Record : uint32_t {
  Arc = 2,
  Line = 4,
  Polygon = 6,
  Font = 10,
  Style = 12,
  Text = 18,
  Sign = 19,
  Group = 27,
  Anchor = 28,
  Head = 29,
  Plane = 30  // the last of each annotation
};

double ReadNumber(Bytes& in) {
  const double number = in.Get<double>();
  if (!std::isfinite(number)) throw Unreadable{"a place that is nowhere"};
  return number;
}

Vec3 ReadPoint(Bytes& in) {
  // Declarations are evaluated one after another, so x is sure to be read before y.
  const double x = ReadNumber(in), y = ReadNumber(in);
  return {x, y, ReadNumber(in)};
}

Color ColorFrom(uint32_t number) {
  // The lowest byte comes first and the highest is ignored: 0xFF8000 gives 0, about 0.5, and 1.
  const auto part = [&](int bits) { return static_cast<float>(number >> bits & 0xff) / 255; };
  return {part(0), part(8), part(16)};
}

// Reads one annotation. Each record must be consumed to its exact end, even where its values
// aren't used, because the next one is expected right behind it.
class DrawingReader {
 public:
  // From behind the record that begins an annotation, with the colour that it begins with.
  DrawingReader(std::string_view bytes, Color color) : in_(bytes), color_(color) {}

  // To be called once, as it moves the result out. left() tells where reading stopped, also after
  // it has thrown.
  DrawnAnnotation Read() {
    drawn_.orientation = in_.Get<uint32_t>();
    // Other numbers leave it a note, until a sign or a box tells more.
    if (in_.Get<uint32_t>() == 1) drawn_.kind = AnnotationKind::Dimension;
    in_.Pass(8);
    drawn_.subjects = in_.List<uint32_t>();
    PassRest();
    while (ReadRecord()) {
    }
    // Something was passed over and nothing readable is left, so this is a loss. One that is whole
    // but empty isn't: ReadDrawnAnnotations drops it.
    if (!is_whole_ && drawn_.texts.empty() && drawn_.lines.empty()) throw Unreadable{"nothing that is known"};
    drawn_.is_boxed = HasBox();
    if (drawn_.is_boxed && IsLabel()) drawn_.kind = AnnotationKind::Datum;
    return std::move(drawn_);
  }
  size_t left() const { return in_.left(); }
  bool is_whole() const { return is_whole_; }  // else it has lines or signs of a kind that nobody knows

 private:
  // Four lines that close.
  bool HasBox() const {
    constexpr size_t kSides = 4;
    constexpr double kNear = 1e-7;
    const std::vector<AnnotationSketch::Line>& lines = drawn_.lines;
    // Tries each run of four successive lines, as a leader may come before the box. The end of
    // each must meet the start of the next, and the modulo leads from the fourth back to the
    // first. Arcs have more than two points and never match.
    for (size_t first = 0; first + kSides <= lines.size(); ++first) {
      const auto meets_next = [&](size_t side) {
        const AnnotationSketch::Line &line = lines[first + side], &next = lines[first + (side + 1) % kSides];
        return line.points.size() == 2 && next.points.size() == 2 && Distance(line.points[1], next.points[0]) < kNear;
      };
      if (meets_next(0) && meets_next(1) && meets_next(2) && meets_next(3)) return true;
    }
    return false;
  }

  bool IsLabel() const {
    constexpr size_t kLongest = 2;
    if (drawn_.kind != AnnotationKind::Note || drawn_.texts.size() != 1) return false;
    const std::string_view label = Trimmed(drawn_.texts[0].words);
    // "A" and "AB" are labels, "A1" and "ABC" are not.
    return label.size() <= kLongest && std::ranges::all_of(label, [](char c) { return c >= 'A' && c <= 'Z'; });
  }

  // Versions differ in how much more there is, and assemblies name the component of each subject; a font or a style
  // comes next.
  void PassRest() {
    constexpr size_t kMost = 400;
    // With two subjects up to 1200 bytes are searched. The limit keeps an annotation without font
    // or style from running on into one far behind it.
    const std::string_view rest = in_.rest().substr(0, kMost * (1 + drawn_.subjects.size()));
    const size_t next = std::min(rest.find(kFont), rest.find(kStyle));
    if (next == rest.npos) throw Unreadable{"an annotation without a drawing"};
    in_.Pass(next);
  }

  // False behind the last.
  bool ReadRecord() {
    in_.Pass(4);
    switch (static_cast<Record>(in_.Get<uint32_t>())) {
      case Record::Arc:
        ReadArc();
        return true;
      case Record::Line: {
        const Vec3 from = ReadPoint(in_);
        drawn_.lines.push_back({{from, ReadPoint(in_)}, color_});
        in_.Pass(1);
        return true;
      }
      case Record::Polygon: {
        const bool is_filled = in_.Get<uint32_t>() != 0;
        // The reference stays good while the points are read, since nothing else is added to
        // either list meanwhile.
        AnnotationSketch::Line& line = (is_filled ? drawn_.areas : drawn_.lines).emplace_back();
        line.color = color_;
        for (size_t count = in_.Count(sizeof(Vec3)); count > 0; --count) line.points.push_back(ReadPoint(in_));
        return true;
      }
      case Record::Font:
        height_ = ReadNumber(in_);
        // The points are read in any case, to stay in step, but count only where the height is
        // negative: 12 points are 12 * 0.0254 / 72, about 0.0042 m.
        if (const auto points = in_.Get<uint32_t>(); height_ < 0) height_ = points * kPoint;
        in_.Pass(16);
        attributes_ = in_.Get<uint32_t>() & kBold ? uint8_t{fonts::Bold} : uint8_t{0};
        font_ = ReadText(in_);
        in_.Pass(16);
        return true;
      case Record::Style:
        color_ = ColorFrom(in_.Get<uint32_t>());
        in_.Pass(14);
        ReadText(in_);
        return true;
      case Record::Text:
        ReadWords();
        return true;
      case Record::Sign:
        ReadSign();
        return true;
      case Record::Group:
        return true;
      case Record::Anchor:
        // The first anchor is kept; later ones are read and dropped.
        if (const Vec3 middle = ReadPoint(in_); !drawn_.middle) drawn_.middle = middle;
        in_.Pass(52);
        return true;
      case Record::Plane:
        in_.Pass(28);
        return false;
      default:
        PassUnknown();
        return true;
    }
  }

  // To the next record that always has the same size.
  void PassUnknown() {
    const auto is_next = [&](std::string_view record) { return in_.rest().starts_with(record); };
    while (!is_next(kFont) && !is_next(kStyle) && !is_next(kPlane)) {
      // The next annotation begins before this one has ended. Stopping in front of its head lets
      // ReadDrawnAnnotations go on there, so only this one is lost.
      if (is_next(kHead)) throw Unreadable{"something drawn that nobody knows"};
      in_.Pass(1);
    }
    is_whole_ = false;
  }

  void ReadArc() {
    const Vec3 from = ReadPoint(in_), to = ReadPoint(in_), center = ReadPoint(in_), axis = Normalized(ReadPoint(in_));
    in_.Pass(4);
    constexpr int kPieces = 32;
    // x leads from the centre to the start, and y is x turned a quarter about the axis, with the
    // same length where the axis is perpendicular. Their mix by cosine and sine therefore stays on
    // the circle.
    const Vec3 x = from - center, y = Cross(axis, x);
    double sweep = std::atan2(Dot(to - center, y), Dot(to - center, x));
    // The arc runs anticlockwise about its axis, but atan2 gives negative angles beyond half a
    // turn: -90 degrees becomes 270. Where start and end coincide the angle is about 0, and it
    // becomes a full circle.
    if (sweep < 1e-9) sweep += kTurn;
    AnnotationSketch::Line& arc = drawn_.lines.emplace_back();
    arc.color = color_;
    for (int i = 0; i <= kPieces; ++i) {
      const double angle = sweep * i / kPieces;
      arc.points.push_back(center + x * std::cos(angle) + y * std::sin(angle));
    }
  }

  // Texts and signs begin alike: corner, plane and angle. The rest comes from the font and style
  // read last.
  DrawnText ReadPlace() {
    DrawnText text;
    text.corner = ReadPoint(in_);
    text.color = color_, text.font = font_, text.font_attributes = attributes_, text.size = height_;
    if (in_.Get<uint32_t>() != 0) {
      Placement plane;
      // Without axes of its own the text keeps those of a new Placement. The third vector isn't
      // needed.
      if (in_.Get<uint8_t>() != 0) plane.x = ReadPoint(in_), plane.y = ReadPoint(in_), in_.Pass(sizeof(Vec3));
      in_.Pass(33);
      text.plane = plane;
    }
    const double angle = ReadNumber(in_);
    if (text.plane) {
      // Copies, because both new axes are made from both old ones. A quarter turn makes x the old
      // y, and y the old x reversed. Text without a plane faces the viewer and ignores the angle.
      const Vec3 x = text.plane->x, y = text.plane->y;
      text.plane->x = x * std::cos(angle) + y * std::sin(angle);
      text.plane->y = y * std::cos(angle) - x * std::sin(angle);
    }
    return text;
  }

  void ReadWords() {
    DrawnText text = ReadPlace();
    in_.Pass(4);
    text.words = ReadText(in_);
    if (in_.Get<uint16_t>() != 0)
      for (const float width : in_.List<float>()) text.width += std::isfinite(width) ? width : 0;
    in_.Pass(4);
    // Blank texts are dropped only here, when the whole record has been consumed.
    if (!Trimmed(text.words).empty()) drawn_.texts.push_back(std::move(text));
  }

  void ReadSign() {
    DrawnText sign = ReadPlace();
    // Replaces the height of the font that ReadPlace has set.
    sign.size = ReadNumber(in_);
    std::string name = ReadText(in_);
    name += '-' + ReadText(in_);
    // "IGTOL" and "FLAT" become "IGTOL-FLAT" and are looked up as "GTOL-FLAT". The view points
    // into name, which must not change while it is used.
    const std::string_view known = std::string_view(name).substr(name.starts_with("IGTOL") ? 1 : 0);
    const auto* const found = std::ranges::find(kSigns, known, &std::pair<std::string_view, std::string_view>::first);
    sign.is_sign = true;
    // A sign that isn't in the table stays readable, as in "<MOD-NEW>".
    sign.words = found == std::end(kSigns) ? '<' + name + '>' : std::string(found->second);
    // A dimension with such a sign remains a dimension.
    if (known.starts_with("GTOL") && drawn_.kind == AnnotationKind::Note) drawn_.kind = AnnotationKind::ToleranceFrame;
    drawn_.texts.push_back(std::move(sign));
  }

  Bytes in_;
  // Set by the last style, and copied into each line, area and text as it is read.
  Color color_;
  DrawnAnnotation drawn_;
  double height_ = 0;
  std::string font_;
  uint8_t attributes_ = 0;
  bool is_whole_ = true;
};

bool HangsOn(const DrawnAnnotation& frame, Vec3 foot) {
  constexpr double kNear = 1e-7;
  return std::ranges::any_of(frame.lines, [&](const AnnotationSketch::Line& line) {
    if (line.points.size() != 2) return false;
    const Vec3 from = line.points[0], to = line.points[1];
    // A point lies on a line if the ways to both ends add up to its length: on a line of 0.04 m, a
    // foot 0.01 m from one end has 0.01 + 0.03.
    return Distance(from, foot) + Distance(foot, to) < Distance(from, to) + kNear;
  });
}

// Datums that hang on a tolerance frame are seen wherever it is, whatever orientation they name.
void KeepDatumsWithFrames(std::vector<DrawnAnnotation>& all) {
  Quota tried;  // in damaged files, each of thousands may hang on each of thousands
  tried.Raise(20'000'000);
  // The pointers stay good because nothing is added to the list below, and only datums are
  // changed, never a frame.
  std::vector<const DrawnAnnotation*> frames;
  for (const DrawnAnnotation& drawn : all)
    if (drawn.kind == AnnotationKind::ToleranceFrame) frames.push_back(&drawn);
  for (DrawnAnnotation& datum : all) {
    // A note becomes a datum only if it has a box, so there is a first line.
    if (datum.kind != AnnotationKind::Datum || datum.lines.front().points.empty()) continue;
    const Vec3 foot = datum.lines.front().points.front();  // the line that leads to the box comes first
    const auto frame = std::ranges::find_if(frames, [&](const DrawnAnnotation* candidate) {
      tried.Take(candidate->lines.size());
      return HangsOn(*candidate, foot);
    });
    if (frame != frames.end()) datum.orientation = (*frame)->orientation;
  }
}

}  // namespace

std::string ReadText(Bytes& in) {
  if (in.Take(kTextMark.size()) != kTextMark) throw Unreadable{"a text is missing"};
  size_t length = in.Get<uint8_t>();
  // Lengths count UTF-16 units of two bytes. One of 300 is stored as 0xFF and then 300 in two
  // bytes, and 600 bytes of text follow.
  if (length == 0xff) length = in.Get<uint16_t>();
  return FromUtf16(in.Take(2 * length));
}

// The lights come next, and then what is drawn of bodies or components: that may look like anything.
std::string_view AnnotationsIn(std::string_view lists) {
  constexpr std::string_view kLight = "moAmbientLight_c", kMesh = "\4\0\0\0\x08\0\0\0\2\0\0\0"sv;
  // Whichever mark comes first ends the annotations. Where one is missing, find gives npos and
  // substr keeps everything.
  lists = lists.substr(0, lists.find(kMesh));
  return lists.substr(0, lists.find(kLight));
}

size_t FirstAnnotationIn(std::string_view drawings) { return drawings.find(kHead); }

std::vector<DrawnAnnotation> ReadDrawnAnnotations(std::string_view drawings, Quota& nodes) {
  std::vector<DrawnAnnotation> all;
  Losses losses;
  size_t incomplete = 0;
  for (size_t at = drawings.find(kHead); at != drawings.npos; at = drawings.find(kHead, at)) {
    constexpr size_t kStyleSize = 100;  // at most
    // The colour that an annotation begins with is in the last style before its head. Near the
    // start there are fewer bytes to look at: at 40 it takes those 40. Without a style the colour
    // is 0, which is black.
    const std::string_view before = drawings.substr(at - std::min(at, kStyleSize), std::min(at, kStyleSize));
    const size_t style = before.rfind(kStyle);
    const uint32_t color = style == before.npos ? 0 : LittleEndian<uint32_t>(before, style + kStyle.size());
    // Made outside of Try, so that left() can still be asked when reading has failed.
    DrawingReader reader(drawings.substr(at + kHead.size()), ColorFrom(color));
    losses.Try([&] {
      DrawnAnnotation drawn = reader.Read();
      if (drawn.texts.empty() && drawn.lines.empty() && drawn.areas.empty()) return;
      nodes.Take(1);
      if (!reader.is_whole()) ++incomplete;
      all.push_back(std::move(drawn));
    });
    // The reader began behind the head, so this moves forward even if it failed at once, and the
    // loop ends.
    at = drawings.size() - reader.left();
  }
  losses.ReportAs("Annotations");
  if (incomplete > 0)
    Report(Severity::Warning, "Annotations that lack some of their lines: " + std::to_string(incomplete));
  // They stand on the screen, whose place in the model isn't known.
  if (drawings.find("\x5E\0\0\0\x17\0\0\0"sv) != drawings.npos)
    Report(Severity::Warning, "Tables that stand on the screen are left out");
  // Only now, as a frame may come later in the file than its datum.
  KeepDatumsWithFrames(all);
  return all;
}

double ScaleOf(const std::vector<DrawnAnnotation>& all) {
  std::vector<double> scales;
  const auto add = [&](double real, double told) {
    // Leaves out texts that tell no width and distances that run backwards, so no scale is zero,
    // negative or divided by zero.
    if (real > 0 && told > 0) scales.push_back(real / told);
  };
  for (const DrawnAnnotation& drawn : all) {
    if (drawn.kind != AnnotationKind::Dimension) continue;
    const std::vector<DrawnText>& texts = drawn.texts;
    for (size_t i = 0; i < texts.size(); ++i) {
      if (!texts[i].plane || texts[i].is_sign) continue;
      const Placement& plane = *texts[i].plane;
      constexpr double kLevel = 0.1;
      // From the lower left corner to the middle is half the width: 0.006 m along x makes 0.012 m,
      // and a told width of 0.024 gives a scale of 0.5.
      if (texts.size() == 1 && drawn.middle) add(2 * Dot(*drawn.middle - texts[i].corner, plane.x), texts[i].width);
      if (i + 1 == texts.size()) break;
      const Vec3 way = texts[i + 1].corner - texts[i].corner;
      // The next text counts as following on the same line if it lies ahead and strays sideways by
      // less than a tenth: 0.0005 m across is fine for 0.01 m along. The distance between the
      // corners then stands for the width of the first.
      if (const double real = Dot(way, plane.x); std::abs(Dot(way, plane.y)) < kLevel * real) add(real, texts[i].width);
    }
  }
  if (scales.empty()) return 1;
  const auto middle = scales.begin() + static_cast<ptrdiff_t>(scales.size() / 2);
  std::ranges::nth_element(scales, middle);
  // The median, so that a few texts with wide gaps behind them don't spoil the scale. Of an even
  // number it takes the upper of the two in the middle.
  return *middle;
}

}  // namespace kvn::kernel::solidworks
