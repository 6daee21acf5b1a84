#include "kernel/formats/creo/annotations.h"

#include <algorithm>
#include <array>

#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/creo/saved_views.h"
#include "kernel/formats/shared/annotation_sketch.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/tolerance_frame.h"
#include "kernel/formats/shared/topology_links.h"
#include "kernel/graphics/tables.h"

namespace kvn::kernel::creo {
namespace {

// --- texts

// Letters between these marks stand for the signs of drawings.
constexpr char kSignsBegin = 1, kSignsEnd = 2;

std::string WithSigns(const std::string& text) {
  std::string result;
  bool is_sign = false;
  for (const char c : text) {
    if (c == kSignsBegin || c == kSignsEnd) {
      is_sign = c == kSignsBegin;
    } else if (is_sign) {
      const std::string_view sign = ToleranceSignAt(c);
      if (sign.empty()) throw Unreadable{"a sign that nobody knows"};
      result += sign;
    } else {
      result += c;
    }
  }
  return result;
}

std::string LineOf(const Field& line) {
  constexpr int kParameter = 129;
  std::string text;
  for (const Field piece : line["text_array"]) {
    const std::string_view value = piece.Text("text_value");
    // "METRIC_SIZE": only the system knows what stands there.
    if (piece.Whole("text_type", 0) == kParameter && value.find('_') != value.npos)
      throw Unreadable{"a parameter without its value"};
    text += value;
  }
  return std::string(Trimmed(WithSigns(ToUtf8(text))));
}

std::vector<std::string> LinesOf(const Field& note) {
  std::vector<std::string> lines;
  for (const Field line : note["note_text"]["line_array"]) lines.push_back(LineOf(line));
  while (!lines.empty() && lines.back().empty()) lines.pop_back();
  return lines;
}

// --- places

// The names of components, ready for drawings: until one shows them they stand nowhere, and nobody wrote them.
bool IsName(const Field& note) {
  constexpr int kNotShownYet = 1 << 24;
  return note.Whole("attr_arr", 0) & kNotShownYet;
}

// They count in shares of the room that is shown.
Vec3 PlaceIn(const Box& room, const Field& place) {
  constexpr int kFirstShare = 53;
  std::array<std::optional<double>, 3> shares;
  for (const Field offset : place["att_offsets"]) {
    const int axis = offset.Whole("offset_type") - kFirstShare;
    if (axis >= 0 && axis < 3) shares[axis] = offset.Number("offset");
  }
  if (!shares[0] || !shares[1] || !shares[2]) throw Unreadable{"it stands on the screen"};
  const Vec3 size = room.max - room.min;
  return room.min + Vec3{size.x * *shares[0], size.y * *shares[1], size.z * *shares[2]};
}

void ReadLeaders(const Field& leaders, Note& note) {
  constexpr int kOnEdge = 41;
  for (const Field path : leaders["ldr_paths"]) {
    const Field end = path["end_att"];
    if (!end) continue;
    const bool is_on_edge = end.Whole("type", 0) == kOnEdge;
    if (is_on_edge && !note.edge) note.edge = end.Whole("attach_id", 0);
    else note.has_unknown_leader = true;
  }
}

// --- what becomes of them

class Maker {
 public:
  Maker(const Notes& notes, const PartBodies& bodies, const PmiOptions& options)
      : notes_(notes), bodies_(bodies), options_(options) {}

  MarkupSubjects Make(const Note& note) {
    lost_leaders_ += note.has_unknown_leader || (note.edge && !EdgeOf(note));
    return {note.place ? Drawn(note) : Written(note), SubjectsOf(note)};
  }

  int lost_leaders() const { return lost_leaders_; }

 private:
  const MarkedEdge* EdgeOf(const Note& note) const {
    const auto edge = bodies_.edges.find(note.edge);
    return edge == bodies_.edges.end() ? nullptr : &edge->second;
  }

  std::vector<TopoDS_Face> FacesOf(std::span<const int> numbers) const {
    std::vector<TopoDS_Face> faces;
    for (const int number : numbers)
      if (const auto made = bodies_.faces.find(number); made != bodies_.faces.end())
        faces.insert(faces.end(), made->second.begin(), made->second.end());
    return faces;
  }

  std::vector<TopoDS_Shape> SubjectsOf(const Note& note) const {
    std::vector<TopoDS_Shape> subjects;
    if (const MarkedEdge* const edge = EdgeOf(note)) {
      const gp_Pnt& point = edge->inside;
      const TopoDS_Shape shape = PiecesInSpace(FacesOf(edge->faces)).At({point.X(), point.Y(), point.Z()});
      if (!shape.IsNull()) subjects.push_back(shape);
    }
    const auto feature = bodies_.features.find(note.owner.number);
    if (note.owner.type == ElementType::Feature && feature != bodies_.features.end())
      for (const TopoDS_Face& face : FacesOf(feature->second)) subjects.push_back(face);
    return subjects;
  }

  Ref<Markup> Drawn(const Note& note) const {
    constexpr double kBeside = 0.5;  // the end of the leader, in the height of letters
    const Placement plane{*note.place, notes_.seen.x, notes_.seen.y};
    AnnotationSketch sketch{.name = note.name, .plane = plane};
    bool is_left = false;  // texts go away from what they are about
    if (const MarkedEdge* const edge = EdgeOf(note)) {
      const Vec3 end{edge->start.X(), edge->start.Y(), edge->start.Z()};
      sketch.AddLeader({plane.origin, end}, notes_.height);
      is_left = Dot(end - plane.origin, plane.x) > 0;
    }
    const double beside = (is_left ? -kBeside : kBeside) * notes_.height;
    sketch.AddLines(note.lines, {plane.origin + plane.x * beside + plane.y * (notes_.height / 2), plane.x, plane.y},
                    notes_.height, {is_left ? 1. : 0., 1});
    return MakeMarkup(sketch, options_);
  }

  static Ref<Markup> Written(const Note& note) {
    std::vector<std::vector<std::string>> lines;
    for (const std::string& line : note.lines) lines.push_back({line});
    const Ref<Markup> markup = MeaningOf(AnnotationKind::Note, lines);
    markup->set_name(note.name);
    return markup;
  }

  const Notes& notes_;
  const PartBodies& bodies_;
  const PmiOptions& options_;
  int lost_leaders_ = 0;
};

// A layer has all that designers show in space. They may show notes and dimensions of features, tolerances and datums.
size_t CountShown(const Sections& sections) {
  const Data display(sections.Content("DispCntrl"), sections.allowance());
  size_t count = 0;
  for (const Field layer : display["Sld_DispCntrl"]["layer_array"]) {
    if (layer["weird_wline_ptr"].Text("weird_wline") != ".SHOWN_ANNOTATIONS") continue;
    for (const Field path : layer["layer_compiled"]["item_data"])
      for (const Field kind : path["item_data"])
        for (const Field item : kind["id_data"]) count += bool(item);
  }
  return count;
}

}  // namespace

std::unordered_set<int> Notes::Edges() const {
  std::unordered_set<int> edges;
  for (const Note& note : all)
    if (note.edge) edges.insert(note.edge);
  return edges;
}

Notes ReadNotes(const Sections& sections) {
  constexpr int kTurnsToViewer = -2;
  Notes notes;
  Losses losses;
  int in_planes = 0;
  losses.Try([&] {
    const Data data(sections.Content("Notes"), sections.allowance());
    std::optional<Box> room;
    for (const Field field : data["Sld_Notes"]["notes"]) {
      if (!field || IsName(field)) continue;
      losses.Try([&] {
        const Field leaders = field["note_ldr"], place = leaders["note_att"], model = field["p_sld_info2"];
        Note note{.name = ToUtf8(field["dtl_named_item"].Text("name")),
                  .lines = LinesOf(field),
                  .place = {},
                  .owner = {ElementType(model.Whole("owner_type", 0)), model.Whole("owner_id", 0)}};
        if (place) {
          if (!room) room = ShownRoom(sections);
          note.place = PlaceIn(*room, place);
          ReadLeaders(leaders, note);
          in_planes += model.Whole("annot_plane_id", kTurnsToViewer) != kTurnsToViewer;
        }
        if (!note.lines.empty()) notes.all.push_back(std::move(note));
      });
    }
    if (!room) return;
    constexpr double kLettersInDiagonal = 90;  // the file leaves their size to the system
    notes.height = room->Diagonal() / kLettersInDiagonal;
    notes.seen = LastPose(sections);
  });
  losses.ReportAs("Notes");
  if (in_planes > 0)
    Report(Severity::Warning, "Notes in planes, which turn to the viewer instead: " + std::to_string(in_planes));
  losses.Try([&] {
    if (CountShown(sections) > notes.all.size())
      Report(Severity::Warning, "Dimensions, tolerances and datums that are shown in space are left out");
  });
  return notes;
}

std::vector<Ref<AnnotationEntity>> AnnotationsFrom(const Notes& notes, const PartBodies& bodies,
                                                   const std::vector<Ref<RepresentationItem>>& items,
                                                   const Elements& elements, const PmiOptions& options, Quota& nodes) {
  std::vector<Ref<AnnotationEntity>> annotations;
  if (notes.all.empty()) return annotations;
  Maker maker(notes, bodies, options);
  std::vector<MarkupSubjects> markups;
  for (const Note& note : notes.all) {
    const Ref<Markup>& markup = markups.emplace_back(maker.Make(note)).markup;
    if (elements.hidden.contains(note.owner)) SetShow(*markup, false);
    annotations.emplace_back(AnnotationFor(markup));
    nodes.Take(1 + markups.back().shapes.size());
  }
  LinkToSubjects(markups, items);
  if (maker.lost_leaders() > 0)
    Report(Severity::Warning, "Leaders of notes whose end isn't known: " + std::to_string(maker.lost_leaders()));
  return annotations;
}

}  // namespace kvn::kernel::creo
