// From a DGN file to a model: flat ones become a drawing, the others a model in space with a node for each level and
// each cell.
#include <BRep_Builder.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <map>
#include <set>

#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/body_maker.h"
#include "kernel/formats/dgn/dgn.h"
#include "kernel/formats/dgn/shapes.h"
#include "kernel/formats/shared/compound_file.h"
#include "kernel/formats/shared/drawings_in_space.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/formats/shared/sheet_maker.h"
#include "kernel/geometry/occt.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace dgn {
namespace {

// What becomes one node.
struct Group {
  std::string name;
  TopoDS_Compound shapes;
  ShapeNotes notes;
  std::vector<Ref<AnnotationEntity>> texts;
  std::vector<Group> groups;

  // A fresh TopoDS_Compound is null, and adding a shape to a null one fails, so the builder has to
  // make it here before AddShape runs.
  explicit Group(std::string name) : name(std::move(name)) { BRep_Builder().MakeCompound(shapes); }

  // Null when it shows nothing.
  Ref<ProductOccurrence> Finish() {
    // Works from the leaves up: a group without shapes and texts still gets a node when one of its
    // children shows something, but then without a part. The texts are moved out, so a group can
    // be finished only once.
    auto node = Make<ProductOccurrence>();
    node->set_name(name);
    auto part = Make<PartDefinition>();
    AddItems(shapes, notes, *part);
    part->annotations = std::move(texts);
    if (!part->items.empty() || !part->annotations.empty()) node->part = part;
    for (Group& group : groups)
      if (const Ref<ProductOccurrence> child = group.Finish()) node->AddChild(child.get());
    return node->part || !node->children().empty() ? node : nullptr;
  }
};

// Walks the elements once, in the order of the file. Read hands cells to AddCell and everything
// else to Add, and both lead to AddShown, which puts the contents of flat files on the sheet and
// those of others into a Group. Finish empties what was gathered into the root, so it comes last.
class Reader {
 public:
  explicit Reader(const File& file) : file_(file) {}

  void Read(ProductOccurrence& root) {
    ProgressScope progress("Reading DGN file", static_cast<int32_t>(std::max<size_t>(file_.elements().size(), 1)));
    Group top("");
    for (size_t i = 0; i < file_.elements().size();) {
      const Element& element = file_.elements()[i];
      // Taken before anything is read, so that a complex element is handled together with its
      // components and the loop goes on behind the last of them.
      const size_t next = file_.EndOf(i);
      if (element.type == Type::Cell) {
        // Cells directly in the file are grouped under top and not under their level; their
        // components keep the level as the layer of their look.
        AddCell(i, top, 0);
      } else {
        // Makes the group when its level comes up for the first time and finds the same one again
        // later, so elements of one level end in one node even if they are scattered over the
        // file.
        const auto [level, is_new] = levels_.try_emplace(element.level, "Level " + std::to_string(element.level));
        Add(i, level->second);
      }
      // Components count as steps too, since the total is the number of all elements. A step that
      // answers true ends the reading with a ReadFailure, which unlike Unreadable isn't meant for
      // a single element.
      for (; i < next; ++i)
        if (progress.Step()) throw ReadFailure{};
    }
    Finish(top, root);
  }

 private:
  static constexpr int kOtherDrawing = 9;  // that stands in a file of its own
  static constexpr int kMostLevels = 40;   // of cells in cells; deeper ones belong to the last

  void AddComponents(size_t begin, size_t end, Group& group, int depth) {
    for (size_t i = begin; i < end;) {
      const bool is_cell = file_.elements()[i].type == Type::Cell;
      if (is_cell && depth < kMostLevels) AddCell(i, group, depth + 1);
      else if (!is_cell) Add(i, group);
      // A cell that is too deep is stepped into by one element instead of being jumped over. Its
      // components thus land in the group at hand, and no recursion is needed for them.
      i = is_cell && depth >= kMostLevels ? i + 1 : file_.EndOf(i);
    }
  }

  void AddCell(size_t at, Group& group, int depth) {
    // The name comes first because a block is opened with it. NameOf catches Unreadable itself, so
    // a damaged header costs the name but not the contents.
    const std::string name = NameOf(file_.elements()[at]);
    if (file_.is_flat()) sheet_.OpenBlock(name);
    Group cell(name);
    AddComponents(at + 1, file_.EndOf(at), cell, depth);
    // On a sheet the block already holds the contents and the local group stays empty, so it is
    // dropped; in space it is the group that counts.
    if (file_.is_flat()) sheet_.CloseBlock();
    else group.groups.push_back(std::move(cell));
  }

  // Three letters in each of two numbers.
  std::string NameOf(const Element& cell) const {
    // The place of a letter here is its digit in a number to the base of 40. For 1683, 1683 / 1600
    // gives 1, 1683 / 40 % 40 gives 2 and 1683 % 40 gives 3, which reads ABC.
    constexpr std::string_view kLetters = " ABCDEFGHIJKLMNOPQRSTUVWXYZ$.%0123456789";
    std::string name;
    try {
      Values values(file_, cell);
      values.Short();
      for (int i = 0; i < 2; ++i) {
        const int three = values.Short();
        for (const int factor : {1600, 40, 1}) name += kLetters[three / factor % 40];
      }
    } catch (const Unreadable&) {
    }
    // Short names are filled up with the blank at place 0, so they have to be trimmed before the
    // test for an empty one.
    name = Trimmed(name);
    return name.empty() ? "Cell" : name;
  }

  void Add(size_t at, Group& group) {
    const Element& element = file_.elements()[at];
    // Each element runs within the losses of its own type, which Finish reports once for each
    // type. Components of a text node come through here again and count for themselves.
    losses_[element.type].Try([&] { AddShown(at, element, group); });
  }

  void AddShown(size_t at, const Element& element, Group& group) {
    switch (element.type) {
      case Type::Line:
      case Type::PointString: {
        const std::vector<gp_Pnt> points = PointsOf(file_, element);
        // A line from a point to itself is how a single point is drawn. In a point string the bit
        // behind IsHole tells loose points from connected ones.
        const bool is_point = element.type == Type::Line ? points[0].IsEqual(points[1], 1e-9) : element.IsHole();
        if (!is_point) return AddCurve(CurvesOf(file_, at), element, group);
        for (const gp_Pnt& point : points) AddPoint(point, element, group);
        return;
      }
      case Type::LineString:
      case Type::Curve:
      case Type::Chain:
      case Type::Arc:
      case Type::SplineCurve:
        return AddCurve(CurvesOf(file_, at), element, group);
      case Type::Shape:
      case Type::ComplexShape:
      case Type::Ellipse:
        return AddArea(at, element, group);
      case Type::TextNode:
        // Starting at the greatest depth means that no cell is opened here: the texts go straight
        // into the group of the node.
        return AddComponents(at + 1, file_.EndOf(at), group, kMostLevels);
      case Type::Text:
        return AddText(element, group);
      case Type::Cone:
      case Type::Surface:
      case Type::Solid:
      case Type::SplineSurface:
        return AddShape(BodyOf(file_, at), element, group);
      case Type::GroupData:
        others_ += element.level == kOtherDrawing;
        return;
      case 33:  // dimension
      case 34:  // shared cell, and a place where it stands
      case 35:
      case 36:  // several lines along each other
      case 37:  // value that hangs on another element
      case 87:  // picture
        throw Unreadable{"unpublished"};
      default:  // settings, tables, and what applications note
        return;
    }
  }

  void AddShape(const TopoDS_Shape& shape, const Element& element, Group& group) {
    if (file_.is_flat()) throw Unreadable{"body in a drawing"};
    const Color color = file_.ColorAt(element.FillColor().value_or(element.Color()));
    // The look is filed under the key of the shape, so it has to be the same shape that is added
    // to the compound below; a rebuilt copy wouldn't be found by it.
    Look& look = group.notes.looks[ShapeNotes::KeyOf(shape)];
    look.color = color, look.curve_color = InkOf(element).color;
    look.layer = static_cast<uint16_t>(element.level);
    group.notes.has_face_looks |= shape.ShapeType() == TopAbs_FACE;  // they become one body
    BRep_Builder().Add(group.shapes, shape);
  }

  void AddPoint(const gp_Pnt& point, const Element& element, Group& group) {
    // On a sheet a point is a line with a single corner, in space a vertex.
    if (file_.is_flat()) sheet_.AddLine({{point.X(), point.Y()}}, InkOf(element));
    else AddShape(MakeVertex(point), element, group);
  }

  // Drawn lines often miss each other by more than the resolution: then each is a curve of its own.
  Curves Joined(const Curves& parts) const {
    try {
      // Gaps up to four steps of the resolution are closed, the same measure that the wires and
      // faces of this format use.
      return {Join(parts, 4 * file_.resolution())};
    } catch (const Unreadable&) {
      return parts;
    }
  }
  static Ref<Curve> OnSheet(const Handle(Geom_Curve)& curve) {
    return Flattened(*FromOcct(curve, {curve->FirstParameter(), curve->LastParameter()}));
  }

  void AddCurve(const Curves& parts, const Element& element, Group& group) {
    for (const Handle(Geom_Curve)& curve : Joined(parts))
      if (file_.is_flat()) sheet_.AddCurve(OnSheet(curve), InkOf(element));
      else AddShape(MakeWholeEdge(curve), element, group);
  }

  // Only its border where a face would cover others.
  void AddArea(size_t at, const Element& element, Group& group) {
    const bool is_filled = element.FillColor() && !element.IsHole();
    // Read outside of the try below: if not even the border can be read, the whole element counts
    // as a loss.
    const Curves border = CurvesOf(file_, at);
    if (file_.is_flat() && is_filled) {
      SheetMaker::Ink ink = InkOf(element);
      ink.color = file_.ColorAt(*element.FillColor());
      // The fill needs one curve all around, so a border that couldn't be joined gets none. The
      // border itself is added afterwards in both cases.
      if (const Curves whole = Joined(border); whole.size() == 1) sheet_.AddArea({OnSheet(whole[0])}, {}, ink);
    } else if (!file_.is_flat() && (is_filled || (!is_plan_ && !element.IsHole()))) {
      try {
        // The border is read again in pieces, so that each straight side becomes an edge of its
        // own and not part of one bent curve.
        return AddShape(FlatFace(CurvesOf(file_, at, true), file_.resolution()), element, group);
      } catch (const Unreadable&) {
        // It isn't flat, or not closed.
      }
    }
    AddCurve(border, element, group);
  }

  void AddText(const Element& element, Group& group) {
    Values values(file_, element);
    // The values stand one behind the other, so these reads and skips must keep their order;
    // dropping one shifts all that follow.
    values.Skip(2);
    // Six units for each letter, two of them empty.
    const double pitch = values.Long() * 6 / 1000 * file_.resolution();
    const double height = values.Long() * 6 / 1000 * file_.resolution();
    const gp_Ax2 axes = values.Axes();
    const gp_Pnt origin = values.Point();
    const int count = values.Byte();
    values.Skip(1);
    const std::string text = ToUtf8(values.Bytes(count));
    const auto vector = [](const gp_XYZ& v) { return Vec3{v.X(), v.Y(), v.Z()}; };
    // The last letter gives up its empty third: with a pitch of 6 and 4 letters the text is 6 * (4
    // - 1/3) = 22 wide and not 24. The count is that of the bytes in the file, taken before the
    // change to UTF-8.
    const Vec3 start = vector(origin.XYZ()), x = vector(axes.XDirection().XYZ()) * (pitch * (count - 1 / 3.)),
               y = vector(axes.YDirection().XYZ()) * height;
    if (file_.is_flat()) return sheet_.AddText(text, {start.x, start.y}, {x.x, x.y}, {y.x, y.y}, InkOf(element));
    const Ref<TextMarkup> markup = MakeText(text, start, x, y, InkOf(element));
    if (!markup) return;
    auto annotation = Make<AnnotationItem>();
    annotation->markup = markup.get();
    group.texts.push_back(annotation);
  }

  SheetMaker::Ink InkOf(const Element& element) {
    // Asking for an ink also marks the level as used, and Finish makes layers from just these.
    // Whatever adds something to the model without calling this leaves its level out of the list.
    used_levels_.insert(element.level);
    // Has an entry for each of the eight values that LineStyle can give; the first is empty for a
    // line without gaps.
    static const std::vector<double> kStyles[] = {{},           {0, 1},     {3, 1.5},           {6, 1.5},
                                                  {4, 1, 0, 1}, {1.5, 1.5}, {4, 1, 0, 1, 0, 1}, {6, 1, 2, 1}};
    SheetMaker::Ink ink{.color = file_.ColorAt(element.Color()), .dashes = kStyles[element.LineStyle()]};
    if (ink.color == Color{1, 1, 1}) ink.color = {};  // white on black is black on white
    ink.dashes_keep_size = true;
    ink.layer = static_cast<uint16_t>(element.level);
    return ink;
  }

  void Finish(Group& top, ProductOccurrence& root) {
    // The groups stay empty for flat files, so the loops below add no nodes to the root then.
    if (file_.is_flat() && !sheet_.IsEmpty()) {
      root.part = Make<PartDefinition>();
      auto drawing = Make<DrawingModel>();
      drawing->sheets.push_back(sheet_.Finish("Model"));
      root.part->drawings.push_back(drawing);
    }
    for (const int level : used_levels_)
      root.layers.push_back({"Level " + std::to_string(level), static_cast<uint16_t>(level)});
    for (auto& [number, level] : levels_)
      if (const Ref<ProductOccurrence> node = level.Finish()) root.AddChild(node.get());
    for (Group& cell : top.groups)
      if (const Ref<ProductOccurrence> node = cell.Finish()) root.AddChild(node.get());
    for (const auto& [type, losses] : losses_) losses.ReportAs("Elements of type " + std::to_string(type));
    if (others_ > 0)
      Report(Severity::Warning, "Other drawings that this one shows are left out: " + std::to_string(others_));
  }

  const File& file_;
  // Initialized from file_, which therefore has to be declared before it.
  const bool is_plan_ = file_.IsPlan();
  SheetMaker sheet_;
  std::map<int, Group> levels_;  // of what is in no cell
  std::set<int> used_levels_;
  int others_ = 0;
  std::map<int, Losses> losses_;  // by type
};

// The first element is always as long.
bool IsVersion7(const Source& source) {
  return source.Head().starts_with("\x08\x09\xFE\x02") || source.Head().starts_with("\xC8\x09\xFE\x02");
}

}  // namespace
}  // namespace dgn

// Also accepts files that ReadDgn refuses: they are recognized as DGN but answered with NoReader,
// which tells more than an unknown format would.
bool IsDgn(const Source& source) { return dgn::IsVersion7(source) || HoldsStream(source, "Dgn~"); }

void ReadDgn(const Source& source, const LoadOptions& options, ModelFile& model) {
  if (!dgn::IsVersion7(source)) throw ReadFailure{ReadStatus::NoReader};
  const OcctMessages messages;
  // The elements are views into the content, so the source has to outlive the file and the reader.
  const dgn::File file(source.Content(), options.default_unit.value_or(1));
  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  dgn::Reader(file).Read(*root);
  ShowDrawingsInSpace(*root, *options.mesh, source.budget().corners);
  // Checked at the end, since only then is it known whether any level, cell or sheet had something
  // to show.
  if (!root->part && root->children().empty()) throw ReadFailure{};
  // File has already turned all lengths into millimetres; has_unit just says whether the unit came
  // from the file or from the options.
  model.unit = 1;
  model.unit_from_cad = file.has_unit();
  model.roots.push_back(std::move(root));
}

}  // namespace kvn::kernel
