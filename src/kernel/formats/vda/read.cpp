/*
 * Recognises a VDA-FS file, describes it from its header and reads it into a model with one root
 * and one part. ReadVda splits the text into elements for Reader, which notes the names that
 * others use and the set an element belongs to, then builds shapes from the rest through
 * VdaGeometry. The shapes gather in compounds and their names in notes keyed by shape, and
 * AddItems fills the part from both. The two passes over the names must come before the first
 * shape, since an element may be named further down than it stands.
 */
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRep_Builder.hxx>
#include <Precision.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "base/progress.h"
#include "base/report.h"
#include "base/text.h"
#include "kernel/bodies/complete_body.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/shape_items.h"
#include "kernel/formats/vda/vda.h"
#include "kernel/formats/vda/vda_geometry.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/occt/session.h"

namespace kvn::kernel {
namespace {

using Element = VdaText::Element;

// A default TopoDS_Compound is null and can't take children; MakeCompound gives it empty content
// of its own.
TopoDS_Compound NewCompound() {
  TopoDS_Compound compound;
  BRep_Builder().MakeCompound(compound);
  return compound;
}

class Reader {
 public:
  explicit Reader(const VdaText& text) : text_(text), geometry_(text) {}

  // All faces of a set are one body.
  void Read(ProgressScope& progress) {
    FindUsed();
    FindSets();
    for (const Element& element : text_.elements()) {
      if (progress.Step()) throw ReadFailure{};
      if (!used_.contains(element.name)) losses_.Try([&] { Add(element); }, element.name);
    }
    BRep_Builder builder;
    // Shapes without a set are already in all_, put there by AddShape. Sets follow here once they
    // are filled, so that empty ones can be left out.
    for (const TopoDS_Shape& set : sets_)
      if (set.NbChildren() > 0) builder.Add(all_, set);
    losses_.ReportAs("Elements");
    if (transformations_)
      Report(Severity::Warning, "Transformations that aren't applied: " + std::to_string(transformations_));
  }

  const TopoDS_Shape& All() const { return all_; }
  const ShapeNotes& Notes() const { return notes_; }

 private:
  // What others are made of doesn't stand for itself.
  void FindUsed() {
    // The try is inside the loop, so an unreadable element doesn't end the pass. Names it gave
    // before failing stay in used_.
    for (const Element& element : text_.elements()) try {
        VdaValues values = text_.Values(element);
        // A CONS begins with its surface and its curve in space.
        if (element.kind == "CONS") {
          for (int i = 0; i < 2; ++i) used_.insert(values.Word());
        } else if (element.kind == "FACE") {
          // The surface comes first, then the loops with their parts: a border and two parameters,
          // which are read past. This must follow the same order as Face.
          used_.insert(values.Word());
          for (size_t loops = values.Count(4); loops > 0; --loops)
            for (size_t parts = values.Count(3); parts > 0; --parts) used_.insert(values.Word()), values.Numbers(2);
        }
      } catch (const Unreadable&) {
        // It is lost later on.
      }
  }

  // A stack of open sets gives an element the innermost one: with A and then B open it goes to B,
  // and after the next ENDSET to A again. Nesting isn't kept, as Read puts the sets side by side.
  void FindSets() {
    std::vector<std::string_view> open;
    for (const Element& element : text_.elements()) {
      if (element.kind == "BEGINSET") open.push_back(element.name);
      else if (element.kind == "ENDSET" && !open.empty()) open.pop_back();
      else if (!open.empty()) set_of_.try_emplace(element.name, open.back());
      if (element.kind != "GROUP") continue;
      // A GROUP wins over BEGINSET whichever comes first: insert_or_assign overwrites, while
      // try_emplace above leaves an entry alone. Of several groups with the same member the last
      // one wins. Names that Find doesn't know are skipped.
      for (VdaValues values = text_.Values(element); values.More();)
        if (const Element* const member = text_.Find(values.Word()))
          set_of_.insert_or_assign(member->name, element.name);
    }
  }

  // Makes the compound of a set on first use. Use the returned reference at once: it points into
  // sets_, which may move when another set is added.
  TopoDS_Shape& SetOf(std::string_view element) {
    const auto set = set_of_.find(element);
    if (set == set_of_.end()) return all_;
    // The size is the index that the new compound is about to get: with two sets known, the third
    // is entered as 2 and appended there.
    const auto [known, is_new] = known_sets_.try_emplace(set->second, sets_.size());
    if (!is_new) return sets_[known->second];
    TopoDS_Shape& shape = sets_.emplace_back(NewCompound());
    notes_.names[ShapeNotes::KeyOf(shape)] = ToUtf8(set->second);
    return shape;
  }

  // A kind without a branch adds nothing here; GROUP, BEGINSET and ENDSET have had their effect in
  // FindSets.
  void Add(const Element& element) {
    const std::string_view kind = element.kind;
    VdaValues values = text_.Values(element);
    // The last argument is how many numbers one point takes up. PSET and MDI begin with a count,
    // which is taken from values before AddPoints reads on from there.
    if (kind == "POINT") AddPoints(element, values, 1, 3);
    else if (kind == "PSET") AddPoints(element, values, values.Count(3), 3);
    else if (kind == "MDI") AddPoints(element, values, values.Count(6), 6);
    else if (kind == "CIRCLE") AddCurve(element, geometry_.Circle(values));
    else if (kind == "CURVE") AddCurve(element, geometry_.Curve(values));
    else if (kind == "CONS") AddCurve(element, geometry_.WholeBorder(element.name));
    else if (kind == "SURF") AddShape(element, WholeFace(geometry_.SurfaceAt(element.name)));
    else if (kind == "FACE") AddShape(element, Face(values));
    else if (kind == "TMAT") ++transformations_;
  }

  void AddShape(const Element& element, const TopoDS_Shape& shape) {
    notes_.names.emplace(ShapeNotes::KeyOf(shape), ToUtf8(element.name));
    BRep_Builder().Add(SetOf(element.name), shape);
  }

  // The points of an element share one compound and so one name. The first three numbers are the
  // position; with a step of 6 the other three are read to reach the next point and dropped.
  void AddPoints(const Element& element, VdaValues& values, size_t count, size_t step) {
    TopoDS_Compound points = NewCompound();
    for (; count > 0; --count) {
      const std::vector<double> numbers = values.Numbers(step);
      BRep_Builder().Add(points, MakeVertex({numbers[0], numbers[1], numbers[2]}));
    }
    AddShape(element, points);
  }

  void AddCurve(const Element& element, const Handle(Geom_Curve)& curve) { AddShape(element, MakeWholeEdge(curve)); }

  // Without borders the maker uses the natural bounds of the surface. The tolerance serves to find
  // sides that shrink to a point.
  static TopoDS_Shape WholeFace(const Handle(Geom_Surface)& surface) {
    BRepBuilderAPI_MakeFace maker(surface, Precision::Confusion());
    if (!maker.IsDone()) throw Unreadable{"surface without borders"};
    return maker.Face();
  }

  TopoDS_Shape Face(VdaValues& values) {
    constexpr double kUncertainty = 0.01;
    const Handle(Geom_Surface) surface = geometry_.SurfaceAt(values.Word());
    // On surfaces that close, borders in space leave open how far round the face goes.
    const bool is_round = surface->IsUPeriodic() || surface->IsVPeriodic();
    // It starts inside out, so that the first point from Reach sets both ends: min(1e300, 2) and
    // max(-1e300, 2) are both 2.
    Domain domain{{1e300, -1e300}, {1e300, -1e300}};
    std::vector<RawLoop> loops;
    for (size_t count = values.Count(4); count > 0; --count) {
      std::vector<Handle(Geom_Curve)> parts;
      for (size_t i = values.Count(3); i > 0; --i) {
        const std::string_view border = values.Word();
        const double from = values.Number(), to = values.Number();
        parts.push_back(geometry_.Border(border, from, to));
        if (is_round) geometry_.Reach(border, from, to, domain);
      }
      loops.push_back(LoopOf(parts));
    }
    // A face without loops covers its whole surface.
    if (loops.empty()) return WholeFace(surface);
    FreeLoops width;
    // On other surfaces Reach wasn't called and domain is still inside out, so width keeps its
    // default.
    if (is_round) width = {{domain.u.Length(), domain.v.Length()}};
    return Complete(MakeFace(surface, loops), kUncertainty, width).shape;
  }

  const VdaText& text_;
  VdaGeometry geometry_;
  // Names here and in the maps below are views that own nothing, so the text must outlive the
  // Reader.
  std::unordered_set<std::string_view> used_;
  std::unordered_map<std::string_view, std::string_view> set_of_;
  std::vector<TopoDS_Shape> sets_;
  std::unordered_map<std::string_view, size_t> known_sets_;
  TopoDS_Shape all_ = NewCompound();
  ShapeNotes notes_;
  Losses losses_;
  size_t transformations_ = 0;
};

// "PROJECT NAME : X5": what the header says of the part and who sent it.
void AddAttributes(const VdaText& text, ProductOccurrence& root) {
  // The first colon divides the line, so a value may hold more of them: "NOTE: A:B" gives "NOTE"
  // and "A:B". Lines with nothing on one side are left out.
  for (const std::string_view line : text.header()) {
    const size_t colon = line.find(':');
    if (colon == line.npos) continue;
    const std::string title = ToUtf8(Trimmed(line.substr(0, colon))), value = ToUtf8(Trimmed(line.substr(colon + 1)));
    if (!title.empty() && !value.empty()) root.AddAttribute(title, value);
  }
}

}  // namespace

// Looks at the first line alone. Blanks are removed so that spacing doesn't matter: "X = HEADER /
// 20" becomes "X=HEADER/20" and matches.
bool IsVda(const Source& source) {
  std::string line(source.Head().substr(0, source.Head().find_first_of("\r\n")));
  std::erase(line, ' ');
  return line.find("=HEADER/") != std::string::npos;
}

FileInformation DescribeVda(const Source& source) {
  // A title that isn't found gives an empty value: min turns npos into the size of the head, so
  // rest is empty and has no colon.
  const auto value_of = [&](std::string_view title) -> std::string {
    const std::string_view head = source.Head(), rest = head.substr(std::min(head.find(title), head.size()));
    const std::string_view line = rest.substr(0, std::min<size_t>(rest.find_first_of("\r\n"), 72));  // then its number
    const size_t colon = line.find(':');
    return colon == line.npos ? std::string() : ToUtf8(Trimmed(line.substr(colon + 1)));
  };
  const std::string program = value_of("SENDING SYSTEM");
  return {program, program, value_of("VDAFS VERSION"), value_of("SENDING DATE")};
}

void ReadVda(const Source& source, const LoadOptions&, ModelFile& model) {
  const OcctMessages messages;
  const VdaText text(source.Content());
  // Read steps once for an element; the total stays at least 1 even if there are none.
  ProgressScope progress("Reading VDA file", static_cast<int32_t>(std::max<size_t>(text.elements().size(), 1)));
  Reader reader(text);
  reader.Read(progress);
  model.unit = 1, model.unit_from_cad = true;  // all such files are in millimetres
  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  AddAttributes(text, *root);
  root->part = Make<PartDefinition>();
  root->part->set_name(root->name());
  AddItems(reader.All(), reader.Notes(), *root->part);
  // Thrown before the root joins the model, so that a file without any items leaves no empty root
  // behind.
  if (root->part->items.empty()) throw ReadFailure{};
  model.roots.push_back(root);
}

}  // namespace kvn::kernel
