/*
 * Decodes one block of annotations into a Pmi whose sketches, groups and views refer to one
 * another by index. The bytes are read once, strictly in order, so fields are consumed even where
 * their values are dropped, and two numbers decide which fields are there: the major version of
 * the file and that of the block. Sketches of all subjects share one list, with a map from each
 * subject to its entries, because references count within a subject. Links are only collected
 * while reading and are resolved at the end, when the tags, groups and views that they may lead to
 * are known.
 */
#include "kernel/formats/jt/pmi.h"

#include <cmath>
#include <map>
#include <set>
#include <utility>

namespace kvn::kernel::jt {
namespace {

// Since version 6 all kinds can have one form, with a number for what they are; since 10 there is no other.
Subject SubjectOf(uint16_t kind) {
  constexpr std::pair<uint16_t, Subject> kKinds[] = {{0x04, Subject::SpotWeld},
                                                     {0x41, Subject::SurfaceFinish},
                                                     {0x42, Subject::MeasurementPoint},
                                                     {0x44, Subject::Locator},
                                                     {0x48, Subject::MeasurementPoint},
                                                     {0x80, Subject::ToleranceFrame},
                                                     {0x81, Subject::ToleranceFrame},
                                                     {0x82, Subject::Dimension},
                                                     {0x84, Subject::Datum},
                                                     {0x88, Subject::DatumTarget},
                                                     {0x100, Subject::Text},
                                                     {0x101, Subject::Text},
                                                     {0x102, Subject::Text},
                                                     {0x104, Subject::CoordinateSystem},
                                                     {0x108, Subject::ReferenceGeometry},
                                                     {0x110, Subject::ReferenceGeometry},
                                                     {0x111, Subject::ReferenceGeometry},
                                                     {0x112, Subject::ReferenceGeometry},
                                                     {0x118, Subject::MeasurementPoint},
                                                     {0x120, Subject::MeasurementPoint},
                                                     {0x121, Subject::MeasurementPoint},
                                                     {0x122, Subject::MeasurementPoint},
                                                     {0x124, Subject::MeasurementPoint},
                                                     {0x128, Subject::MeasurementPoint}};
  const auto* const known = std::ranges::find(kKinds, kind, &std::pair<uint16_t, Subject>::first);
  if (known != std::end(kKinds)) return known->second;
  // The table is searched first because 0x04 lies in this range too: 0x04 gives SpotWeld, 0x05
  // LineWeld, and 0x43, which is in neither, Other.
  constexpr uint16_t kFirstWeld = 0x02, kLastWeld = 0x40;
  return kind >= kFirstWeld && kind <= kLastWeld ? Subject::LineWeld : Subject::Other;
}

// Keeps the direction of x and takes from y what lies along it, so the axes come out at right
// angles: x (2, 0, 0) with y (1, 1, 0) gives (1, 0, 0) and (0, 1, 0). There is no plane where x is
// zero or y leaves nothing beside it.
std::optional<Placement> PlaneOf(Vec3 origin, Vec3 x, Vec3 y) {
  x = Normalized(x), y = Normalized(y - x * Dot(x, y));
  return x == Vec3() || y == Vec3() ? std::nullopt : std::optional(Placement{origin, x, y});
}

// Good for a single Read, which moves the result out at the end.
class Reader {
 public:
  explicit Reader(Bytes& in) : in_(in), is_new_(in.layout().major >= 10) {}

  Pmi Read() {
    if (is_new_) {
      in_.Version(), in_.U16();
      // The number in a new file is passed over, and 8 stands for it, so that each later test of
      // version_ finds the newest fields present. Where the new form differs from the old one of
      // version 8, is_new_ is asked as well. New files have only groups here: their sketches all
      // come from ReadOther.
      version_ = kNewest;
      ReadGroups();
    } else {
      if (in_.layout().major == 9) in_.Version();
      version_ = in_.U16();
      in_.U16();
      ReadKinds();
    }
    ReadLinks();
    // The 8 is the size of an entry, two numbers of 32 bits, just as ReadLinks gives 12 for the
    // three that a link has at least. It has to follow the fields that the loop reads.
    for (size_t i = in_.Count(8); i > 0; --i) {
      const int32_t key = in_.I32();
      pmi_.attributes.push_back({key, in_.I32()});
    }
    for (size_t i = in_.Count(4); i > 0; --i) pmi_.words.push_back(is_new_ ? in_.Text() : in_.NarrowText());
    if (version_ > 5) {
      for (size_t i = in_.Count(76); i > 0; --i) ReadView();
      for (size_t i = in_.Count(32); i > 0; --i) ReadOther();
      ReadTags();
    }
    // This has to wait until here: a link may name a view, or a tag that ReadTags has only just
    // given to its sketch. Repeats are dropped after the last link, since two links far apart can
    // say the same.
    for (const Link& link : links_) Connect(link);
    for (Sketch& sketch : pmi_.sketches) DropRepeated(sketch.pieces), DropRepeated(sketch.others);
    for (DesignGroup& group : pmi_.groups) DropRepeated(group.sketches), DropRepeated(group.pieces);
    for (SavedView& view : pmi_.views) DropRepeated(view.sketches);
    return std::move(pmi_);
  }

 private:
  static constexpr int kNewest = 8;
  using Name = std::pair<Subject, size_t>;  // with the place among its kind

  // --- what all have

  void ReadBase(Sketch& sketch) {
    sketch.name = in_.I32();
    enum Frame : uint8_t { None, Points, Directions };
    // Points are three places, so the origin is taken off the other two; any other frame but None
    // has directions already. With origin (1, 0, 0), a point (3, 0, 0) and a direction (1, 0, 0)
    // give the same x axis. The three are read in separate declarators, which run in order.
    if (const uint8_t frame = in_.U8(); frame != None) {
      const Vec3 origin = in_.Point(), x = in_.Point(), y = in_.Point();
      sketch.plane = frame == Points ? PlaneOf(origin, x - origin, y - origin) : PlaneOf(origin, x, y);
    }
    in_.F32();                   // the height of its texts, which their boxes tell
    if (version_ > 4) in_.U8();  // whether its system still knows its place
  }

  // Widened so that ReadLines has one type for the ends of old and new files.
  std::vector<uint32_t> ReadShorts() {
    const std::vector<uint16_t> values = in_.List<uint16_t>();
    return {values.begin(), values.end()};
  }

  // The numbers of their points, two or three for each, behind the places where lines begin and the last one ends.
  void ReadLines(const std::vector<uint32_t>& ends, Sketch& sketch) {
    // Read before the ends are looked at, so that the stream stays in step even where no line
    // comes of it. Ends {0, 2, 5} with 15 numbers make 15 / 5 = 3 for each point, and lines of two
    // and three points; with 10 numbers the points have two, and lie on the plane of the sketch.
    const std::vector<float> numbers = in_.List<float>();
    if (ends.size() < 2 || ends.back() == 0) return;
    const size_t size = numbers.size() / ends.back();
    if (size != 2 && size != 3) throw Unreadable{};
    const Placement plane = sketch.plane.value_or(Placement());
    for (size_t i = 1; i < ends.size(); ++i) {
      // Rising ends that don't pass the last one keep all places below ends.back() * size, which
      // the division above keeps within the numbers.
      if (ends[i - 1] > ends[i] || ends[i] > ends.back()) throw Unreadable{};
      std::vector<Vec3>& line = sketch.lines.emplace_back();
      for (size_t at = ends[i - 1] * size; at < ends[i] * size; at += size)
        line.push_back(size == 3 ? Vec3{numbers[at], numbers[at + 1], numbers[at + 2]}
                                 : plane.origin + plane.x * numbers[at] + plane.y * numbers[at + 1]);
    }
  }

  // Kinds are pairs: up to which place in the list of ends, and what. Heads of arrows are filled.
  static void FillHeads(const std::vector<uint16_t>& kinds, size_t first, Sketch& sketch) {
    constexpr uint16_t kHead = 1;
    size_t line = first;
    for (size_t i = 0; i + 1 < kinds.size(); i += 2)
      for (; line + 1 < first + kinds[i] && line < sketch.lines.size(); ++line)
        if (std::vector<Vec3>& points = sketch.lines[line];
            kinds[i + 1] == kHead && points.size() > 3 && points.front() == points.back())
          sketch.fillings.push_back(std::exchange(points, {}));
  }

  Vec2 Corner() {
    const float x = in_.F32();
    return {x, in_.F32()};
  }

  // Reads the texts, each with the lines that draw it, and then the lines of the sketch itself.
  // Both go into the same list, the letters first.
  Sketch ReadFlat(Subject subject) {
    Sketch sketch{subject};
    ReadBase(sketch);
    for (size_t i = in_.Count(44); i > 0; --i) {
      Sketch::Text& text = sketch.texts.emplace_back();
      text.words = in_.I32(), text.font = in_.I32();
      in_.I32(), in_.F32();
      for (Vec2* const corner : {&text.origin, &text.right, &text.up}) *corner = Corner();
      const size_t drawn = sketch.lines.size();
      // Old files have no list of numbers behind an empty list of ends, while new ones have it
      // even then, and it must be consumed. If lines came of it they show the text, so its box
      // shrinks to one point, the sign for that in Sketch::Text.
      if (const std::vector<uint32_t> ends = ReadShorts(); !ends.empty() || is_new_) ReadLines(ends, sketch);
      if (sketch.lines.size() > drawn) text.right = text.up = text.origin;
    }
    const std::vector<uint32_t> ends = is_new_ ? in_.List<uint32_t>() : ReadShorts();
    const std::vector<uint16_t> kinds = version_ > 4 ? in_.List<uint16_t>() : std::vector<uint16_t>();
    if (is_new_) in_.List<uint16_t>();  // how wide they are
    // Kinds count from the first line of the sketch itself, so FillHeads has to start behind the
    // letters. Up to version 4 there are no kinds, and nothing is filled.
    const size_t letters = sketch.lines.size();
    ReadLines(ends, sketch);
    FillHeads(kinds, letters, sketch);
    return sketch;
  }

  // The form for what stands in space without a box: at most one text, by its number among the
  // words, then lines, then four vectors. Reference geometry and versions before 4 have no
  // vectors, which stay zero.
  Sketch ReadSpatial(Subject subject) {
    Sketch sketch{subject};
    ReadBase(sketch);
    if (const int32_t words = in_.I32(); words >= 0) sketch.texts.push_back({words, 0, {}, {}, {}});
    in_.U16();  // how many numbers a point has: 3, even where it has two
    ReadLines(ReadShorts(), sketch);
    if (subject == Subject::ReferenceGeometry || version_ < 4) return sketch;
    for (Vec3& vector : sketch.vectors) vector = in_.Point();
    if (subject == Subject::MeasurementPoint && version_ > 5) in_.I32();
    return sketch;
  }

  // --- each kind by itself

  void ReadKinds() {
    // The order in which the kinds stand in the file, not that of Subject. Nothing in the stream
    // says which kind comes next, so another order here would read one kind as another. Each has
    // its own count, which may be zero.
    for (const Subject subject : {Subject::Dimension, Subject::Text, Subject::Datum, Subject::DatumTarget,
                                  Subject::ToleranceFrame, Subject::LineWeld, Subject::SpotWeld, Subject::SurfaceFinish,
                                  Subject::MeasurementPoint, Subject::Locator, Subject::ReferenceGeometry}) {
      const bool is_spatial =
          subject == Subject::SpotWeld || subject == Subject::MeasurementPoint || subject == Subject::ReferenceGeometry;
      for (size_t i = in_.Count(13); i > 0; --i) {
        Add(is_spatial ? ReadSpatial(subject) : ReadFlat(subject));
        if (subject == Subject::Text && version_ > 5) in_.U32();  // whether it is an address
      }
    }
    ReadGroups();
    for (size_t i = in_.Count(40); i > 0; --i) {
      Sketch system{Subject::CoordinateSystem, in_.I32()};
      const Vec3 origin = in_.Point(), x = in_.Point(), y = in_.Point();
      // These should be points on the axes, but most systems write directions.
      const bool are_directions = std::abs(Dot(x, y)) <= std::abs(Dot(x - origin, y - origin));
      // Axes are at right angles, so the reading with the smaller product is taken. With origin
      // (10, 0, 0), the directions (1, 0, 0) and (0, 1, 0) give 0 against 90, while the points
      // (11, 0, 0) and (10, 1, 0) give 110 against 0. With the origin at zero both readings are
      // the same.
      system.plane = are_directions ? PlaneOf(origin, x, y) : PlaneOf(origin, x - origin, y - origin);
      Add(std::move(system));
    }
  }

  void Add(Sketch sketch) {
    // Taken before the sketch is added, when the size of the list is the place that it will get.
    names_[sketch.subject].push_back(pmi_.sketches.size());
    pmi_.sketches.push_back(std::move(sketch));
  }

  // Selections of faces and annotations.
  void ReadGroups() {
    for (size_t i = in_.Count(4); i > 0; --i) {
      // For this subject alone the places are those in pmi_.groups, not in the sketches. ReadTags
      // needs their count, and SketchOf refuses them.
      names_[Subject::Group].push_back(pmi_.groups.size());
      pmi_.groups.push_back({in_.I32()});
      if (version_ < 3) continue;
      for (size_t j = in_.Count(16); j > 0; --j) {
        enum Kind : int32_t { Integer = 1, Real, Words };
        const int32_t kind = in_.I32();
        // The properties of groups are dropped, but their length depends on the kind: a real has
        // 64 bits, the others 32. Behind an unknown kind nothing more could be found, so reading
        // ends there.
        if (kind == Real) in_.F64();
        else if (kind == Integer || kind == Words) in_.I32();
        else throw Unreadable{};
        in_.I32(), in_.I32();
      }
    }
  }

  // --- all in one form

  PmiProperties ReadPmiProperties() {
    PmiProperties properties;
    // Keys and values alike have a flag behind them: one byte in new files, four in versions 7 and
    // later of the old form, and none before.
    const auto text = [&] {
      std::string value = in_.Text();
      // Whether it is for programs alone.
      if (is_new_) in_.U8();
      else if (version_ > 6) in_.U32();
      return value;
    };
    for (size_t i = in_.Count(8); i > 0; --i) {
      std::string key = text();
      properties.push_back({std::move(key), text()});
    }
    return properties;
  }

  // Reads the camera and the name. What the view shows or hides comes later through links, in
  // ShowIn, and only new files have properties here.
  void ReadView() {
    SavedView& view = pmi_.views.emplace_back();
    view.direction = in_.Point();
    view.angle = in_.F32();
    view.eye = in_.Point(), view.target = in_.Point();
    in_.Point();  // the same as angles
    view.diameter = in_.F32();
    in_.F32(), in_.I32(), in_.I32(), in_.I32();
    view.name = in_.I32();
    if (is_new_) view.properties = ReadPmiProperties();
  }

  // Whether the lines show the text: some of them lie in its room.
  static bool HasLetters(const Sketch& sketch, const Sketch::Text& text) {
    // Without a plane there is no room to compare with, so any line at all counts as showing the
    // text.
    if (!sketch.plane) return !sketch.lines.empty();
    const Placement& plane = *sketch.plane;
    const Vec2 right = text.right - text.origin, up = text.up - text.origin;
    const auto is_within = [&](Vec3 point) {
      constexpr double kMargin = 0.05;  // frames stand further away
      // Lines are in space by now. The axes of a plane have length one and stand at right angles,
      // so these products lead back to coordinates on it, where the box is.
      const Vec3 from = point - plane.origin;
      const Vec2 at = Vec2{Dot(from, plane.x), Dot(from, plane.y)} - text.origin;
      const auto lies_along = [&](Vec2 side) {
        // Both are multiplied by the length of the side, which saves a root. For a side (4, 0) the
        // length is 16: a point at 4.1 gives 16.4, below 16.8, and is inside, while one at 4.3
        // gives 17.2 and is not. A side without length holds nothing, so boxes that are one point
        // already match no line.
        const double length = side.x * side.x + side.y * side.y, place = at.x * side.x + at.y * side.y;
        return place > -kMargin * length && place < (1 + kMargin) * length;
      };
      return lies_along(right) && lies_along(up);
    };
    const auto is_letter = [&](const std::vector<Vec3>& line) {
      // FillHeads leaves empty lines behind, and all_of is true for them, so they must be ruled
      // out first.
      return !line.empty() && std::ranges::all_of(line, is_within);
    };
    return std::ranges::any_of(sketch.lines, is_letter) || std::ranges::any_of(sketch.fillings, is_letter);
  }

  // The subject comes behind the drawing, so the sketch is read as Other and renamed afterwards.
  // It is still listed under Other, because references count this common list whatever the
  // subject: that is why Add isn't used. Letters are looked for when all lines are known, since
  // they can be among those of the sketch itself.
  void ReadOther() {
    Sketch sketch = ReadFlat(Subject::Other);
    for (Sketch::Text& text : sketch.texts)
      if (HasLetters(sketch, text)) text.right = text.up = text.origin;
    sketch.properties = ReadPmiProperties();
    in_.I32(), in_.I32();  // words for its kind
    sketch.subject = SubjectOf(in_.U16());
    in_.U16();
    if (version_ > 6) in_.U16();
    names_[Subject::Other].push_back(pmi_.sketches.size());
    pmi_.sketches.push_back(std::move(sketch));
  }

  // --- references

  struct Link {
    uint32_t from, to;
    int32_t reason;
    int32_t from_owner = -1, to_owner = -1;  // words for the components that have them
  };

  void ReadLinks() {
    for (size_t i = in_.Count(12); i > 0; --i) {
      Link& link = links_.emplace_back();
      link.from = in_.U32();
      // New files put each owner right behind its end, with the reason between the two. Old ones
      // have both ends, then the reason, and owners only from version 6; before that they stay -1.
      if (is_new_) link.from_owner = in_.I32(), link.reason = in_.I32();
      link.to = in_.U32();
      if (is_new_) link.to_owner = in_.I32();
      else link.reason = in_.I32();
      if (!is_new_ && version_ > 5) link.from_owner = in_.I32(), link.to_owner = in_.I32();
    }
  }

  // Names by which systems know all of these, in this order: references may lead to them.
  void ReadTags() {
    if (is_new_ && !PassFillings()) return;
    // What is left is asked before the number is read, so a block that ends here is complete, only
    // without tags. If PassFillings gave up, the position is of no more use, but all that was read
    // before is kept.
    if (version_ <= 7 || in_.left() < 4 || in_.U32() != 1) return;
    const std::vector<uint32_t> tags = in_.List<uint32_t>();
    size_t next = 0;
    for (const Subject subject :
         {Subject::LineWeld, Subject::SpotWeld, Subject::SurfaceFinish, Subject::MeasurementPoint,
          Subject::ReferenceGeometry, Subject::DatumTarget, Subject::ToleranceFrame, Subject::Locator,
          Subject::Dimension, Subject::Datum, Subject::Text, Subject::View, Subject::Group, Subject::CoordinateSystem,
          Subject::Other}) {
      const size_t count = subject == Subject::View ? pmi_.views.size() : names_[subject].size();
      // Tags are dealt out in turn. With two line welds and one spot weld, {7, 9, 4} makes 7 and 9
      // the line welds 0 and 1, and 4 the spot weld 0. A repeated tag keeps its first owner but
      // still uses up its turn.
      for (size_t i = 0; i < count && next < tags.size(); ++i) tagged_.try_emplace(tags[next++], subject, i);
    }
  }

  // Polygons of which no file says whose they are. False where there is something else.
  bool PassFillings() {
    in_.Version();
    const size_t count = in_.Count(4);
    if (in_.List<uint32_t>().size() != count) return false;
    const std::vector<uint32_t> bindings = in_.List<uint32_t>();
    const size_t filled = in_.List<uint32_t>().size();
    if (bindings.size() != 3 * filled) return false;
    pmi_.fillings = filled;
    // Each polygon has four lists, and one more for each of its three bindings that is 1: {1, 0,
    // 1} makes six. They are read only to get past them to the tags.
    for (size_t i = 0; i < filled; ++i) {
      for (int lists = 0; lists < 4; ++lists) in_.List<uint32_t>();
      for (size_t binding = 3 * i; binding < 3 * i + 3; ++binding)
        if (bindings[binding] == 1) in_.List<uint32_t>();
    }
    return true;
  }

  std::optional<Name> NameOf(uint32_t reference) const {
    // The low 24 bits are a place or a tag, the next seven the subject, and the top bit says that
    // it is a tag. So 0x11000003 is subject 17, a View, at place 3, and 0x80000005 is whatever has
    // tag 5. A place isn't checked here, but by those who use it.
    constexpr uint32_t kPlace = 0xffffff, kSubject = 0x7f, kIsTag = 0x80000000;
    const uint32_t place = reference & kPlace;
    if (!(reference & kIsTag)) return Name{static_cast<Subject>(reference >> 24 & kSubject), place};
    const auto tagged = tagged_.find(place);
    return tagged == tagged_.end() ? std::nullopt : std::optional(tagged->second);
  }

  struct End {
    Name name;
    int32_t owner;
  };

  // Reasons differ between systems: what is shown in a view, belongs to a group or is about a piece, the ends tell.
  void Connect(const Link& link) {
    const std::optional<Name> from = NameOf(link.from), to = NameOf(link.to);
    if (!from || !to) return;
    End one{*from, link.from_owner}, other{*to, link.to_owner};
    const auto rank = [](const End& end) {
      const Subject subject = end.name.first;
      return subject == Subject::View                               ? 3
             : subject == Subject::Edge || subject == Subject::Face ? 2
             : subject == Subject::Group                            ? 1
                                                                    : 0;
    };
    // The lower rank comes first, so a link from a view to a dimension is handled like one from
    // the dimension to the view. Equal ranks keep their direction, which matters for the last
    // case: the sketch that refers gets the entry. Pairs without meaning here, such as two views,
    // find no sketch and add nothing.
    if (rank(one) > rank(other)) std::swap(one, other);
    if (rank(other) == 3) ShowIn(other.name.second, one, link.reason);
    else if (rank(other) == 2)
      AddPiece(one.name, {other.name.first == Subject::Edge, static_cast<uint32_t>(other.name.second), other.owner});
    else if (rank(other) == 1) AddToGroup(other.name.second, one.name);
    else if (const auto sketch = SketchOf(one.name), referred = SketchOf(other.name); sketch && referred)
      pmi_.sketches[*sketch].others.push_back(*referred);
  }

  // Several links may say the same, for different reasons.
  template <class T>
  static void DropRepeated(std::vector<T>& values) {
    // The first of each stays, in the old order. The set is captured by reference, so copies of
    // the predicate share it. Pieces that differ only in their owner are different.
    std::set<T> known;
    std::erase_if(values, [&](const T& value) { return !known.insert(value).second; });
  }

  // The place in pmi_.sketches, or none for what isn't a sketch or lies beyond the last one.
  // Views, faces, edges and components have no entry in names_, and groups are refused because
  // their places are in another list.
  std::optional<size_t> SketchOf(const Name& name) const {
    const auto known = names_.find(name.first);
    if (known == names_.end() || name.first == Subject::Group || name.second >= known->second.size()) return {};
    return known->second[name.second];
  }

  void ShowIn(size_t place, const End& shown, int32_t reason) {
    constexpr int32_t kHidden = 100;
    if (place >= pmi_.views.size()) return;
    SavedView& view = pmi_.views[place];
    if (shown.name.first == Subject::Component) {
      // Components are kept by the words for their names, so one without an owner can't be told
      // and is left out. This is the one case where the reason of a link counts.
      if (shown.owner >= 0) (reason == kHidden ? view.hidden : view.shown).push_back(shown.owner);
    } else if (const std::optional<size_t> sketch = SketchOf(shown.name)) {
      view.sketches.push_back(*sketch);
    }
  }

  void AddToGroup(size_t group, const Name& name) {
    const std::optional<size_t> sketch = SketchOf(name);
    if (sketch && group < pmi_.groups.size()) pmi_.groups[group].sketches.push_back(*sketch);
  }

  void AddPiece(const Name& name, const Piece& piece) {
    if (const std::optional<size_t> sketch = SketchOf(name)) pmi_.sketches[*sketch].pieces.push_back(piece);
    else if (name.first == Subject::Group && name.second < pmi_.groups.size())
      pmi_.groups[name.second].pieces.push_back(piece);
  }

  Bytes& in_;
  const bool is_new_;
  int version_ = 0;
  Pmi pmi_;
  std::map<Subject, std::vector<size_t>> names_;  // which sketches they are
  std::map<uint32_t, Name> tagged_;
  std::vector<Link> links_;
};

}  // namespace

const std::string* Find(const PmiProperties& properties, std::string_view key) {
  // The first of several with the same key. The pointer leads into the list, and is good only as
  // long as that stays unchanged.
  const auto found =
      std::ranges::find(properties, key, [](const auto& property) -> std::string_view { return property.first; });
  return found == properties.end() ? nullptr : &found->second;
}

std::string Pmi::WordsAt(int32_t number) const {
  return number >= 0 && static_cast<size_t>(number) < words.size() ? words[static_cast<size_t>(number)] : "";
}

Pmi ReadPmi(Bytes& in) { return Reader(in).Read(); }

}  // namespace kvn::kernel::jt
