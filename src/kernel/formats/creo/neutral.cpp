/*
 * Reads a neutral file into a model. Its first structure decides the way: with components it
 * becomes an assembly that refers to other files, otherwise bodies are built here. For these,
 * edges and surfaces are listed by number, then all edges are made together from curves and loops,
 * and only then the faces that share them. A face that fails is counted and left out; with nothing
 * left the whole reading fails.
 */
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Precision.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <algorithm>
#include <unordered_map>

#include "base/progress.h"
#include "base/whole.h"
#include "kernel/bodies/complete_body.h"
#include "kernel/bodies/edge_ends.h"
#include "kernel/bodies/face_maker.h"
#include "kernel/formats/creo/neutral.h"
#include "kernel/formats/creo/neutral_geometry.h"
#include "kernel/formats/shared/losses.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/shared/product_structure.h"
#include "kernel/model/model_file.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/units.h"

namespace kvn::kernel::creo {
namespace {

// Bodies from surfaces and the edges between them, which refer to each other by number.
class Bodies {
 public:
  // The uncertainty is a hundredth of a millimetre in the file's unit: with 25.4 mm to the unit it
  // is about 0.0004.
  Bodies(const Text& text, size_t part, double unit) : text_(text), uncertainty_(0.01 / unit) {
    BRep_Builder().MakeCompound(all_);
    for (const size_t surface : text.All(part, "surfaces")) solid_.push_back(surface);
    for (const size_t quilt : text.All(part, "quilts")) quilts_.push_back(text.All(quilt, "surfaces"));
    // Loops name edges by id, so an edge without one is passed over, and of two with the same id
    // the first counts. From here on an edge is known by its place in lines_.
    for (const size_t edge : text.All(part, "edges"))
      if (const std::vector<double> id = text.Numbers(edge, "id", 0); !id.empty())
        if (numbers_.try_emplace(ToWhole(id[0]), lines_.size()).second) lines_.push_back(edge);
  }

  void Make() {
    const auto count = std::max<size_t>(solid_.size() + quilts_.size(), 1);
    ProgressScope progress("Reading neutral file", static_cast<int32_t>(count));
    MakeEdges();
    AddBody(solid_, true);
    for (const std::vector<size_t>& quilt : quilts_) {
      if (progress.Step()) throw ReadFailure{};
      AddBody(quilt, false);
    }
    losses_.ReportAs("Surfaces");
  }

  const TopoDS_Compound& All() const { return all_; }

 private:
  // Turns the ids in a loop into places in lines_, each with the sense in which this surface uses
  // the edge. One unknown id fails the whole loop.
  std::vector<EdgeUse> UsesOf(size_t surface, size_t loop) const {
    std::vector<EdgeUse> uses;
    const int id = text_.Whole(surface, "id");
    for (const double number : text_.Numbers(loop, "edge_ids")) {
      const auto edge = numbers_.find(ToWhole(number));
      if (edge == numbers_.end()) throw Unreadable{"missing edge"};
      const size_t line = lines_[edge->second];
      const std::vector<double> surfaces = text_.Numbers(line, "surface_ids", 2),
                                directions = text_.Numbers(line, "direction", 2);
      // An edge has two surfaces and a direction for each. For surface 7, an edge with surfaces 4
      // and 7 takes directions[1]; a seam with 7 and 7 takes directions[0] the first time in this
      // loop and directions[1] after that.
      int side = surfaces[0] == id ? 0 : 1;
      // A seam has the surface on both.
      if (surfaces[0] == surfaces[1] && std::ranges::find(uses, edge->second, &EdgeUse::edge) != uses.end()) side = 1;
      uses.push_back({edge->second, directions[side] <= 0});
    }
    return uses;
  }

  void MakeEdges() {
    Losses later;  // what fails here is lost with its face
    std::vector<std::vector<EdgeUse>> loops;
    const auto visit = [&](const std::vector<size_t>& surfaces) {
      for (const size_t surface : surfaces)
        later.Try([&] {
          surfaces_.try_emplace(text_.Whole(surface, "id"), surface);
          for (const size_t loop : text_.All(surface, "loops")) loops.push_back(UsesOf(surface, loop));
        });
    };
    // Surfaces are listed before curves are made, because CurveAlong may look one up by number.
    // The loops of solid and quilts go into one list, as edges are joined for all of them at once.
    visit(solid_);
    std::ranges::for_each(quilts_, visit);
    // Keeps an entry for each edge, filled or not, since loops refer to edges by this index.
    std::vector<EdgeCurve> curves(lines_.size());
    for (size_t i = 0; i < lines_.size(); ++i)
      later.Try([&] {
        const Handle(Geom_Curve) curve = CurveAlong(lines_[i]);
        curves[i] = {curve, curve->FirstParameter(), curve->LastParameter()};
      });
    edges_ = JoinedEdges(curves, loops);
  }

  // Files of other systems of the family give it in the parameters of its surfaces only.
  Handle(Geom_Curve) CurveAlong(size_t edge) {
    if (text_.Has(edge, "curve")) return CurveOf(text_, edge);
    const std::vector<size_t> flat = text_.All(edge, "uv_curves");
    const std::vector<double> sides = text_.Numbers(edge, "surface_ids", 2);
    // Each flat curve belongs to the surface id at the same place. The first side with both a
    // curve and a known surface is taken, and its curve in u and v is carried onto that surface.
    for (size_t side = 0; side < std::min<size_t>(flat.size(), 2); ++side) {
      if (!text_.Has(flat[side], "curve")) continue;
      const auto surface = surfaces_.find(ToWhole(sides[side]));
      if (surface == surfaces_.end()) continue;
      const Handle(Geom_Curve) curve = CurveOf(text_, flat[side]);
      return OnSurface(curve, curve->FirstParameter(), curve->LastParameter(), SurfaceAt(surface->second));
    }
    throw Unreadable{"edge without a curve"};
  }

  // Made on first request and kept by line, so that edges and faces share one surface. After a
  // failure the entry stays null and the next request tries again.
  const Handle(Geom_Surface)& SurfaceAt(size_t line) {
    Handle(Geom_Surface)& surface = geometry_[line];
    if (surface.IsNull()) surface = SurfaceOf(text_, line);
    return surface;
  }

  // Loops leave the face on their right, seen from outside the part.
  TopoDS_Face FaceOf(size_t surface) {
    const bool looks_outwards = text_.Whole(surface, "orient") > 0;
    std::vector<RawLoop> loops;
    for (const size_t line : text_.All(surface, "loops")) {
      // The uses are worked out anew, so a loop that failed unreported in MakeEdges fails again
      // here, where AddBody counts the loss.
      loops.push_back(LoopOf(UsesOf(surface, line), edges_));
      loops.back().reversed = true;
    }
    return face_maker_.Make(SurfaceAt(surface), std::move(loops), looks_outwards);
  }

  void AddBody(const std::vector<size_t>& surfaces, bool is_solid) {
    BRep_Builder builder;
    TopoDS_Shell shell;
    builder.MakeShell(shell);
    // Each face is tried alone, so one that fails leaves a gap and the rest of the body remains.
    for (const size_t surface : surfaces) losses_.Try([&] { builder.Add(shell, FaceOf(surface)); });
    if (shell.NbChildren() == 0) return;
    builder.Add(all_, Complete(is_solid ? TopoDS_Shape(MakeSolid({shell})) : shell, uncertainty_).shape);
  }

  // Held by reference: the text must outlive this object.
  const Text& text_;
  const double uncertainty_;
  std::vector<size_t> solid_;  // its surfaces
  std::vector<std::vector<size_t>> quilts_;
  std::unordered_map<int, size_t> numbers_;  // of edges in the file, and their places in these lists
  std::vector<size_t> lines_;
  std::vector<TopoDS_Edge> edges_;            // null where there is no curve
  std::unordered_map<int, size_t> surfaces_;  // by number
  std::unordered_map<size_t, Handle(Geom_Surface)> geometry_;
  FaceMaker face_maker_;
  TopoDS_Compound all_;
  Losses losses_;
};

// In millimetres. The factor tells how many inches it has.
double UnitOf(const Text& text, size_t part) {
  for (const size_t unit : text.All(part, "units")) {
    const std::vector<double> type = text.Numbers(unit, "unit_type", 0), factor = text.Numbers(unit, "factor", 0);
    // A unit without a type counts as a length. A factor of 1 gives 25.4; if no unit fits, the 0
    // below tells the caller so.
    const bool is_length = type.empty() || type[0] == 0;
    if (is_length && !factor.empty() && factor[0] > 0) return factor[0] * MillimetresPer(LengthUnit::Inch);
  }
  return 0;
}

// Parts and assemblies that stand in files of their own.
std::vector<size_t> MembersOf(const Text& text, size_t assembly) {
  std::vector<size_t> members;
  // Members lie two levels down, in lists of any name, so they are known by having a name, a first
  // axis and an origin.
  for (const size_t list : text.FieldsOf(assembly))
    for (const size_t member : text.FieldsOf(list))
      if (text.Has(member, "name") && text.Has(member, "e1") && text.Has(member, "origin")) members.push_back(member);
  return members;
}

ProductStructure StructureOf(const Text& text, const std::vector<size_t>& members, const std::string& title,
                             double unit) {
  ProductStructure structure;
  structure.products.emplace_back().name = title;
  structure.roots.emplace_back();
  structure.unit = unit;
  Losses losses;
  for (const size_t member : members)
    losses.Try([&] {
      // A component named BOLT is expected in BOLT.neu.
      const size_t product = structure.ProductIn(std::string(text.At(text.Find(member, "name")).value) + ".neu");
      const auto vector = [&](std::string_view field) {
        const std::vector<double> numbers = text.Numbers(member, field, 3);
        return Vec3{numbers[0], numbers[1], numbers[2]};
      };
      ProductStructure::Use& use = structure.products[0].uses.emplace_back();
      use.product = product;
      use.place = MatrixOf(vector("e1"), vector("e2"), vector("e3"), vector("origin"));
    });
  losses.ReportAs("Components");
  return structure;
}

}  // namespace

void ReadNeutral(const Source& source, const LoadOptions& options, ModelFile& model) {
  const Text text(source.Content());
  const std::vector<size_t> all = text.FieldsOf(0);
  if (all.empty()) throw ReadFailure{};
  double unit = UnitOf(text, all[0]);
  const bool has_unit = unit > 0;
  // Without a unit in the file the caller's default holds, or else 1; unit_from_cad tells whether
  // the file gave it.
  if (!has_unit) unit = options.default_unit.value_or(1);
  model.unit_from_cad = has_unit;
  // One member is enough to make this an assembly; surfaces and quilts of this file are then not
  // read.
  if (const std::vector<size_t> members = MembersOf(text, all[0]); !members.empty())
    return FillModel(StructureOf(text, members, source.Title(), unit), source, options, model);

  Bodies bodies(text, all[0], unit);
  bodies.Make();
  auto root = Make<ProductOccurrence>();
  root->set_name(source.Title());
  root->part = Make<PartDefinition>();
  root->part->set_name(root->name());
  AddItems(bodies.All(), {}, *root->part);
  // Checked before the root is added, so a file that yields no shapes leaves no empty part in the
  // model.
  if (root->part->items.empty()) throw ReadFailure{};
  model.unit = unit;
  model.roots.push_back(root);
}

}  // namespace kvn::kernel::creo
