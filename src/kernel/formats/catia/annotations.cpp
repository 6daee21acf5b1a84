/*
 * Turns the texts of a drawing container into annotations in space. ReadAnnotations reads the
 * container's objects, and a Reader walks through them: the father of a text is a list of texts,
 * and the father of that list is the view whose plane places it. Positions are kept in two
 * dimensions until that plane lifts them into space. Subjects of leaders are gathered text by text
 * and linked once all texts are done.
 */
#include "kernel/formats/catia/annotations.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "base/report.h"
#include "base/whole.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/catia/looks.h"
#include "kernel/formats/formats.h"
#include "kernel/formats/shared/annotation_sketch.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/topology_links.h"
#include "kernel/markup/rich_text.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::catia {
namespace {

constexpr std::string_view kText = "RTFString", kAnnotation = "AnnotBloc";

bool IsFinite(double number) { return std::isfinite(number); }

// 0 where it isn't told.
double NumberOf(const Object& object, std::string_view name, size_t place = 0) {
  const Property* const property = object.Find(name);
  const double number = property && place < property->numbers.size() ? property->numbers[place] : 0;
  // Infinity or NaN would otherwise spread into places and boxes without a sign.
  if (!IsFinite(number)) throw Unreadable{"an unknown number"};
  return number;
}

struct Words {
  std::vector<std::string> lines;
  double height = 0;
  std::string font;
};

// The height is that of the largest piece, the font the first one that is named. A size of 1750
// gives a height of 2 * 1750 / 1000 = 3.5. The usual height stands in where no piece has a size
// above 0.
Words WordsOf(const Object& text) {
  constexpr double kUsualHeight = 3.5;
  std::string rtf(text.TextOf(kText));
  // Goes in behind the first brace, so "{{" becomes "{\rtf1\ansicpg65001{". Code page 65001 is
  // UTF-8.
  if (rtf.starts_with("{{")) rtf.insert(1, "\\rtf1\\ansicpg65001");  // CATIA leaves out what makes it one
  const RichText rich(rtf);
  std::string all;
  Words words;
  RichText::Position position;
  while (const auto piece = rich.Read(position)) {
    all += piece->text;
    if (words.font.empty()) words.font = piece->format.font;
    words.height = std::max(words.height, 2 * piece->format.size / 1000.);  // in the place of half points
  }
  if (!(words.height > 0)) words.height = kUsualHeight;
  words.lines = LinesOf(all);
  return words;
}

// White is what nobody has chosen: texts stand before a dark blue.
std::optional<Color> ColorOf(const Object& text) {
  // Red, green and blue are the bytes 2, 3 and 4 of the look, so a look of fewer than five bytes
  // has no color.
  constexpr size_t kColor = 2;
  const std::string_view look = text.LookOf("VPLine");
  if (look.size() < kColor + 3) return {};
  const auto part = [&](size_t i) { return static_cast<float>(ByteAt(look, kColor + i)) / 255; };
  const Color color{part(0), part(1), part(2)};
  return color == Color{1, 1, 1} ? std::nullopt : std::optional(color);
}

// Keeps references to its arguments and pointers into the features, so these have to outlive it.
// Planes and pieces are worked out when first needed.
class Reader {
 public:
  Reader(const std::vector<Object>& objects, const std::vector<Object>& features,
         const std::vector<Ref<RepresentationItem>>& items, const PmiOptions& options)
      : objects_(objects), items_(items), options_(options) {
    // Maps the number of each text to the feature that refers to it. If several do, the last one
    // counts.
    for (const Object& feature : features)
      if (const Property* const annotation = feature.Find(kAnnotation))
        for (const uint32_t text : annotation->elsewhere) annotations_[text] = &feature;
  }

  std::vector<Ref<AnnotationEntity>> Read() {
    std::vector<Ref<AnnotationEntity>> annotations;
    Losses losses;
    int deleted = 0;
    for (const Object& object : objects_) {
      const Object* const group = Find(objects_, object.father);
      if (!group || !group->Find("DrwTextList")) continue;
      // A text counts as deleted only if the features name some texts but not this one. If they
      // name none, nothing can be told from that, and all texts are read. Objects of the list
      // without words of their own go on to AnnotationOf, which throws for them.
      if (!annotations_.empty() && object.Find(kText) && !annotations_.contains(object.number)) ++deleted;
      else
        losses.Try([&] {
          if (const Ref<AnnotationItem> item = AnnotationOf(object, PlaneOf(group->father)))
            annotations.emplace_back(item);
        });
    }
    // Has to follow the loop, since AnnotationOf fills the subjects.
    LinkToSubjects(subjects_, items_);
    losses.ReportAs("Annotations");
    if (deleted > 0) Report(Severity::Message, "Texts of deleted annotations, left out: " + std::to_string(deleted));
    if (annotations_.empty() && !annotations.empty())  // nobody has seen how files since 2008 tell it
      Report(Severity::Warning, "How far annotations stand before their views isn't known, nor which are deleted: " +
                                    std::to_string(annotations.size()));
    return annotations;
  }

 private:
  // Views lie in the plane of their sketch.
  const Placement& PlaneOf(uint32_t view) {
    // The first call goes through all objects and keeps the planes of all views, and later calls
    // only look them up. Data with fewer than nine numbers, or with one that isn't finite, gives
    // no plane.
    if (planes_.empty())
      for (const Object& object : objects_)
        if (const Property* const data = object.Find("DataBloc");
            data && data->numbers.size() >= 9 && std::ranges::all_of(data->numbers, IsFinite)) {
          const std::vector<double>& n = data->numbers;
          // The numbers are the x direction, the y direction and then the origin, while a
          // placement starts with its origin. The first plane of a view stays, as try_emplace
          // doesn't overwrite.
          planes_.try_emplace(object.father, Placement{{n[6], n[7], n[8]}, {n[0], n[1], n[2]}, {n[3], n[4], n[5]}});
        }
    const auto plane = planes_.find(view);
    if (plane == planes_.end()) throw Unreadable{"a view without a plane"};
    return plane->second;
  }

  // Null for a text without words.
  Ref<AnnotationItem> AnnotationOf(const Object& text, Placement plane) {
    if (!text.Find(kText)) throw Unreadable{"not a text"};
    const Words words = WordsOf(text);
    if (words.lines.empty()) return nullptr;
    // The plane is a copy, so moving it leaves the other texts of the view where they are. A text
    // without a feature stays in the plane of its view.
    if (const auto annotation = annotations_.find(text.number); annotation != annotations_.end())
      plane.origin += plane.Z() * NumberOf(*annotation->second, kAnnotation, 1);  // how far it stands before the view
    AnnotationSketch sketch{.plane = plane, .color = ColorOf(text)};
    sketch.is_hidden = ByteAt(text.LookOf("VPGlobal"), 1) & kIsHidden;
    const auto in_space = [&](Vec2 v) { return plane.origin + plane.x * v.x + plane.y * v.y; };
    const Vec2 place{NumberOf(text, "AnnPositionX"), NumberOf(text, "AnnPositionY")};
    sketch.AddLines(words.lines, {in_space(place), plane.x, plane.y}, words.height, AnchorOf(text));
    for (AnnotationSketch::Text& line : sketch.texts) line.font = words.font;
    // The same lines once more, in the view's own coordinates. Leaders are given in these, so
    // their ends can be compared with the room that the text takes.
    AnnotationSketch flat;
    flat.AddLines(words.lines, {{place.x, place.y, 0}}, words.height, AnchorOf(text));
    const Box room = flat.Room();
    std::vector<TopoDS_Shape> subjects;
    for (const uint32_t number : text.ObjectsOf("LeaderList"))
      if (const Object* const leader = Find(objects_, number)) {
        const Vec2 end{NumberOf(*leader, "XList"), NumberOf(*leader, "YList")};
        // A leader starts at the point of the text's box that is nearest to its end. With a box
        // from (0, 0) to (10, 4), an end at (15, 2) gives a start at (10, 2).
        const Vec2 start{std::clamp(end.x, room.min.x, room.max.x), std::clamp(end.y, room.min.y, room.max.y)};
        sketch.AddLeader({in_space(start), in_space(end)}, 0);
        // A leader that isn't attached is drawn, but gives no subject, even if its end happens to
        // touch a body.
        if (!IsAttached(*leader)) continue;
        if (const TopoDS_Shape subject = Pieces().At(in_space(end)); !subject.IsNull()) subjects.push_back(subject);
      }
    const Ref<AnnotationItem> item = MakeAnnotation(sketch, options_);
    subjects_.push_back({item->markup, std::move(subjects)});
    return item;
  }

  // What of the text lies at its place: 1 to 3 are its left side from top to bottom, then come its middle and its right.
  static Vec2 AnchorOf(const Object& text) {
    // Gives fractions of the text's width and height, from the lower left. 1 becomes (0, 1), 5
    // becomes (0.5, 0.5) and 9 becomes (1, 0). A missing number reads as 0 and is clamped to 1,
    // the upper left.
    const int anchor = std::clamp(ToWhole(NumberOf(text, "AnchorPos")), 1, 9) - 1;
    return {anchor / 3 / 2., 1 - anchor % 3 / 2.};
  }

  // To an edge or a face, where it ends.
  bool IsAttached(const Object& leader) const {
    for (const uint32_t number : leader.ObjectsOf("PointAssoc"))
      if (const Object* const place = Find(objects_, number))
        if (const Property* const target = place->Find("PositionnalReference"); target && !target->elsewhere.empty())
          return true;
    return false;
  }

  // Gathers the faces of all exact bodies at the first call and keeps what is made of them. Items
  // of other kinds add nothing.
  const PiecesInSpace& Pieces() {
    if (pieces_) return *pieces_;
    std::vector<TopoDS_Face> faces;
    for (const auto& item : items_)
      if (const auto* const body = As<BrepModel>(item.get()))
        for (const TopoDS_Face& face : FacesOf(*body->brep)) faces.push_back(face);
    return pieces_.emplace(faces);
  }

  const std::vector<Object>& objects_;
  const std::vector<Ref<RepresentationItem>>& items_;
  const PmiOptions& options_;
  std::unordered_map<uint32_t, const Object*> annotations_;  // of the part, by their texts
  std::unordered_map<uint32_t, Placement> planes_;           // of views
  std::vector<MarkupSubjects> subjects_;
  std::optional<PiecesInSpace> pieces_;  // once a leader ends there
};

}  // namespace

// A missing or empty container just means no annotations and isn't reported. A failure while
// reading the container or its objects ends in the handler below, with a warning and an empty
// list.
std::vector<Ref<AnnotationEntity>> ReadAnnotations(const File& file, const std::vector<Object>& features,
                                                   const std::vector<Ref<RepresentationItem>>& items,
                                                   const PmiOptions& options) try {
  const std::string container = file.ReadContainer("CATDrwCont").value_or("");
  if (container.empty()) return {};
  const std::vector<Object> objects = ReadObjects(container, true);
  return Reader(objects, features, items, options).Read();
} catch (const ReadFailure&) {
  Report(Severity::Warning, "Annotations that can't be read");
  return {};
}

}  // namespace kvn::kernel::catia
