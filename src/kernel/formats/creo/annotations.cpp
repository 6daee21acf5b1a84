#include "kernel/formats/creo/annotations.h"

#include <BRep_Tool.hxx>
#include <Geom_Plane.hxx>
#include <algorithm>
#include <optional>

#include "base/text.h"
#include "kernel/bodies/unreadable.h"
#include "kernel/fonts/text_shape.h"
#include "kernel/formats/creo/data.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/topology_links.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/text.h"
#include "kernel/model/part_definition.h"
#include "kernel/tessellation/markup_stream.h"

namespace kvn::kernel::creo {
namespace {

// --- texts

// Letters between these marks stand for the signs of drawings.
constexpr char kSignsBegin = 1, kSignsEnd = 2;

std::string_view SignFor(char letter) {
  switch (letter) {
    case 'n':
      return "⌀";
    case 'v':
      return "⌴";
    case 'w':
      return "⌵";
    case 'x':
      return "↧";
    default:
      throw Unreadable{"a sign that nobody knows"};
  }
}

std::string WithSigns(const std::string& text) {
  std::string result;
  bool is_sign = false;
  for (const char c : text) {
    if (c == kSignsBegin || c == kSignsEnd) is_sign = c == kSignsBegin;
    else if (is_sign) result += SignFor(c);
    else result += c;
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

// Places count in shares of the box that is shown.
Vec3 PlaceIn(const Box& box, const Field& place) {
  constexpr int kFirstShare = 53;
  std::array<std::optional<double>, 3> shares;
  for (const Field offset : place["att_offsets"]) {
    const int axis = offset.Whole("offset_type") - kFirstShare;
    if (axis >= 0 && axis < 3) shares[axis] = offset.Number("offset");
  }
  if (!shares[0] || !shares[1] || !shares[2]) throw Unreadable{"it stands on the screen"};
  const Vec3 size = box.max - box.min;
  return box.min + Vec3{size.x * *shares[0], size.y * *shares[1], size.z * *shares[2]};
}

int EdgeOf(const Field& leaders) {
  constexpr int kOnEdge = 41;
  for (const Field path : leaders["ldr_paths"])
    if (const Field end = path["end_att"]; end && end.Whole("type", 0) == kOnEdge) return end.Whole("attach_id", 0);
  return 0;
}

Box ShownBox(const Sections& sections) {
  const Data basics(sections.Content("BasicData"), sections.allowance());
  const std::span<const double> box = basics["Sld_BasicData"]["disp_outl_info"].Numbers("disp_outline", 6);
  return {{box[0], box[1], box[2]}, {box[3], box[4], box[5]}};
}

Placement LastPose(const Sections& sections) {
  const Data view(sections.Content("ModelView#0"), sections.allowance());
  const std::span<const double> m = view["View"].Numbers("orient", 16);
  return {{}, Normalized(Vec3{m[0], m[4], m[8]}), Normalized(Vec3{m[1], m[5], m[9]})};
}

// --- drawing

class Drawer {
 public:
  Drawer(const Notes& notes, const PartBodies& bodies) : notes_(notes), bodies_(bodies) {}

  Ref<TessellationMarkup> Draw(const Note& note) const {
    constexpr double kSpacing = 1.6;
    static const fonts::Font kFont;
    auto drawing = Make<TessellationMarkup>();
    MarkupWriter writer(*drawing);
    writer.SetColor(Tables().AddColor({}));
    bool is_left = false;  // texts go away from what they are about
    if (const auto edge = bodies_.edges.find(note.edge); edge != bodies_.edges.end()) {
      const gp_Pnt& start = edge->second.start;
      const Vec3 end{start.X(), start.Y(), start.Z()};
      writer.AddShape(Drawing::Polyline, std::array{note.place, end});
      is_left = Dot(end - note.place, notes_.seen.x) > 0;
    }
    writer.SetFont(KeyOf(kFont));
    const Vec3 across = notes_.seen.x * notes_.height, up = notes_.seen.y * notes_.height;
    double line_up = -0.5;
    for (const std::string& line : note.lines) {
      const double width = line.empty() ? 0 : fonts::WidthOf(line, kFont);
      const Vec3 start = note.place + across * (is_left ? -width - 0.5 : 0.5) + up * line_up;
      if (width > 0) writer.AddTextAt(line, width, start, across, up);
      line_up -= kSpacing;
    }
    return drawing;
  }

  // Of the two faces beside the edge of a hole, the flat one is that which it is in.
  std::vector<TopoDS_Face> FacesFor(const Note& note) const {
    const auto edge = bodies_.edges.find(note.edge);
    if (edge == bodies_.edges.end()) return {};
    std::vector<TopoDS_Face> faces;
    for (const int number : edge->second.faces)
      if (const auto made = bodies_.faces.find(number); made != bodies_.faces.end())
        for (const TopoDS_Face& face : made->second)
          if (const auto surface = BRep_Tool::Surface(face);
              !surface.IsNull() && !surface->IsKind(STANDARD_TYPE(Geom_Plane)))
            faces.push_back(face);
    return faces;
  }

 private:
  const Notes& notes_;
  const PartBodies& bodies_;
};

}  // namespace

std::unordered_set<int> Notes::Edges() const {
  std::unordered_set<int> edges;
  for (const Note& note : all)
    if (note.edge) edges.insert(note.edge);
  return edges;
}

Notes ReadNotes(const Sections& sections) {
  Notes notes;
  Losses losses;
  losses.Try([&] {
    const Data data(sections.Content("Notes"), sections.allowance());
    std::optional<Box> box;
    for (const Field note : data["Sld_Notes"]["notes"]) {
      const Field leaders = note["note_ldr"], place = leaders["note_att"];
      if (!place) continue;  // it is shown in lists only
      losses.Try([&] {
        if (!box) box = ShownBox(sections);
        const Field model = note["p_sld_info2"];
        Note read{ToUtf8(note["dtl_named_item"].Text("name")),
                  LinesOf(note),
                  PlaceIn(*box, place),
                  EdgeOf(leaders),
                  {ElementType(model.Whole("owner_type", 0)), model.Whole("owner_id", 0)}};
        if (!read.lines.empty()) notes.all.push_back(std::move(read));
      });
    }
    if (notes.all.empty()) return;
    constexpr double kLettersInDiagonal = 90;  // the file leaves their size to the system
    notes.height = box->Diagonal() / kLettersInDiagonal;
    notes.seen = LastPose(sections);
  });
  losses.ReportAs("Notes");
  return notes;
}

void AddNotes(const Notes& notes, const PartBodies& bodies, const Elements& elements, PartDefinition& part) {
  if (notes.all.empty()) return;
  const Drawer drawer(notes, bodies);
  Look hidden;
  hidden.hidden = true;
  PieceFinder pieces;
  for (const Note& note : notes.all)
    for (const TopoDS_Face& face : drawer.FacesFor(note)) pieces.Want(face);
  for (const auto& item : part.items)
    if (auto* const body = As<BrepModel>(item.get())) pieces.Search(*body);
  for (const Note& note : notes.all) {
    auto markup = Make<TextMarkup>();
    markup->set_name(note.name);
    markup->texts = note.lines;
    markup->reading = notes.seen;
    markup->reading->origin = note.place;
    markup->tessellation = drawer.Draw(note);
    for (const TopoDS_Face& face : drawer.FacesFor(note)) {
      auto link = Make<MarkupLinkedItem>();
      if (pieces.SetTarget(face, *link)) markup->linked_items.push_back(link);
    }
    auto item = Make<AnnotationItem>();
    item->markup = Ref<Markup>(markup.get());
    item->set_name(note.name);
    if (elements.hidden.contains(note.owner)) ApplyLook(*item, hidden);
    part.annotations.push_back(item);
  }
}

}  // namespace kvn::kernel::creo
