/*
 * Splits a part into pieces, so that exact bodies lie within reach of the modeller and apart from
 * meshes. The constructor of Planner sorts the items into bodies, meshes and lines through
 * Collect, and AddBody gathers bodies that lie close enough into clusters. Pieces then lets
 * PieceOf make a stream of each cluster, and treats its items as meshes if that fails. Items are
 * known by their number in the order of ForEachItem, so whoever uses the pieces has to count the
 * same way.
 */
#include "kernel/formats/jt/part_plan.h"

#include <BRep_Tool.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include "base/report.h"
#include "kernel/bodies/smooth_pieces.h"
#include "kernel/formats/shared/placement.h"
#include "kernel/formats/shared/product_tree.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel::jt {
namespace {

constexpr double kReach = 400'000;  // millimetres from the origin to where bodies may be; modellers take 500 m

// Enough to tell where a body lies.
Box BoxOfVertices(const TopoDS_Shape& shape) {
  Box box;
  for (TopExp_Explorer it(shape, TopAbs_VERTEX); it.More(); it.Next()) {
    const gp_Pnt point = BRep_Tool::Pnt(TopoDS::Vertex(it.Current()));
    box.Extend(Vec3{point.X(), point.Y(), point.Z()});
  }
  return box;
}

// Others would fall apart, at their corners too.
bool IsOnePiece(const TopoDS_Shape& line) {
  // Without an edge there is nothing to fall apart. Otherwise there has to be exactly one, with a
  // curve in space that has no kinks.
  TopExp_Explorer edge(line, TopAbs_EDGE);
  if (!edge.More()) return true;
  Interval part;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(edge.Current()), part.min, part.max);
  edge.Next();
  return !edge.More() && !curve.IsNull() && KinksOf(curve, part).empty();
}

double ReachOf(const Box& box, Vec3 from) {
  // The farthest side along an axis: for x from 100 to 300, seen from 0, low is -100 and high is
  // 300, so x gives 300. An empty box counts as 0.
  const Vec3 low = from - box.min, high = box.max - from;
  return box.IsEmpty() ? 0 : std::max({low.x, low.y, low.z, high.x, high.y, high.z});
}

// One that single floats hold.
Vec3 MiddleOf(const Box& box) {
  const Vec3 middle = (box.min + box.max) * 0.5;
  // Near 1,000,000 single floats are 0.0625 apart, so 1,000,000.03 becomes 1,000,000. The bodies
  // are moved by the rounded value as well, so the two shifts cancel out.
  const auto rounded = [](double value) { return double{static_cast<float>(value)}; };
  return {rounded(middle.x), rounded(middle.y), rounded(middle.z)};
}

class Planner {
 public:
  Planner(const PartDefinition& part, const Place& place, double unit)
      : part_(part), unit_(unit), reach_(kReach / unit), to_part_(place.placement.Inverse()) {
    ForEachItem(part, place, [&](const RepresentationItem& item, const Place& at) {
      if (!at.appearance.removed) Collect(item, at);
      // Items that are removed or never seen count too, or the numbers would no longer fit the
      // order of ForEachItem.
      ++number_;
    });
  }

  std::vector<PartPiece> Pieces() {
    std::vector<PartPiece> pieces;
    // Failed clusters add to meshes_, so this runs before the meshes are given out. They may be
    // moved away below, so Pieces is to be called once.
    for (const Cluster& cluster : clusters_)
      if (std::optional<PartPiece> piece = PieceOf(cluster)) pieces.push_back(std::move(*piece));
      else meshes_.insert(meshes_.end(), cluster.items.begin(), cluster.items.end());
    // The first has the lines, and the meshes if it has no bodies.
    if (pieces.empty() || pieces[0].origin != Vec3()) pieces.insert(pieces.begin(), PartPiece());
    pieces[0].items.insert(pieces[0].items.end(), lines_.begin(), lines_.end());
    if (pieces[0].body_count > 0 && !meshes_.empty()) pieces.push_back({std::move(meshes_)});
    else pieces[0].items.insert(pieces[0].items.end(), meshes_.begin(), meshes_.end());
    // Far bodies alone leave the piece at the origin empty. A single piece stays even if empty,
    // since there has to be one.
    if (pieces.size() > 1 && pieces[0].items.empty()) pieces.erase(pieces.begin());
    return pieces;
  }

 private:
  using Shape = ProductTree::Piece;
  struct Cluster {
    std::vector<size_t> items = {};
    std::vector<Shape> shapes = {};
    std::vector<Matrix4x4> placements = {};
    Box box = {};
    Vec3 origin = {};
  };

  void Collect(const RepresentationItem& item, const Place& at) {
    if (Is<CoordinateSystem>(&item) || Is<PlaneItem>(&item)) return;  // never seen
    const auto* const body = As<BrepModel>(&item);
    const bool has_mesh_only = Is<PolyBrepModel>(&item) || (body && !body->brep);
    const bool has_surfaces = has_mesh_only || (body && !FacesOf(*body->brep).empty());
    const Matrix4x4 placement = at.placement * to_part_;
    std::optional<Shape> shape;
    if (!has_mesh_only && !Is<PolyWire>(&item)) shape = ProductTree::PieceOf(item, placement, at.appearance);
    if (!has_surfaces) {
      lines_.push_back(number_);
      // One line that fails here keeps all of them from being written as exact curves, because
      // PieceOf compares the sizes of both lists.
      if (shape && item.attributes().empty() && IsOnePiece(shape->shape) &&
          ReachOf(BoxOfVertices(shape->shape), {}) <= reach_)
        curves_.push_back(std::move(*shape));
    } else if (shape) {
      AddBody(std::move(*shape), placement);
    } else {
      meshes_.push_back(number_);
    }
  }

  void AddBody(Shape shape, const Matrix4x4& placement) {
    const Box box = BoxOfVertices(shape.shape);
    size_t at = 0;
    // With a unit of 1, bodies at 1,000,000 and 1,500,000 share a cluster, as its middle is
    // 250,000 from both. One at 2,000,000 would make that 500,000 and starts another. The first
    // cluster is passed over, since its origin has to stay at zero.
    if (ReachOf(box, {}) > reach_)
      for (at = 1; at < clusters_.size(); ++at) {
        Box both = clusters_[at].box;
        both.Extend(box);
        if (ReachOf(both, MiddleOf(both)) <= reach_) break;
      }
    if (at == clusters_.size()) clusters_.emplace_back();
    Cluster& cluster = clusters_[at];
    cluster.box.Extend(box);
    // The middle shifts with each body that joins, so the shapes are moved there in PieceOf, when
    // the cluster is complete.
    if (at > 0) cluster.origin = MiddleOf(cluster.box);
    cluster.items.push_back(number_);
    cluster.shapes.push_back(std::move(shape));
    cluster.placements.push_back(placement);
  }

  std::optional<BodyStream> StreamOf(std::vector<Shape> shapes) const {
    if (shapes.empty()) return {};
    return ToBodyStream(ProductTree(std::move(shapes)), unit_);
  }

  std::optional<PartPiece> PieceOf(const Cluster& cluster) const {
    std::vector<Shape> shapes = cluster.shapes;
    if (cluster.origin != Vec3())
      for (size_t i = 0; i < shapes.size(); ++i)
        shapes[i] =
            ProductTree::PieceOf(*shapes[i].item, cluster.placements[i] * Moved(cluster.origin * -1), shapes[i].look)
                .value();
    PartPiece piece{cluster.items, {}, shapes.size(), cluster.origin};
    // The curves stand with the bodies near the origin, if all lines are curves.
    if (&cluster == &clusters_[0] && !curves_.empty() && curves_.size() == lines_.size()) {
      // A copy, since the bodies are tried alone if no stream can be made with the curves. Bodies
      // come first, so that their indexes fit those of the items.
      std::vector<Shape> all = shapes;
      all.insert(all.end(), curves_.begin(), curves_.end());
      piece.stream = StreamOf(std::move(all));
    }
    const bool has_bodies = !shapes.empty();
    if (!piece.stream) piece.stream = StreamOf(std::move(shapes));
    if (piece.stream) return piece;
    if (has_bodies) Report(Severity::Warning, "The file has only meshes of bodies in " + part_.name());
    return {};
  }

  const PartDefinition& part_;
  const double unit_, reach_;
  const Matrix4x4 to_part_;
  size_t number_ = 0;                  // of the next item
  std::vector<Cluster> clusters_{{}};  // the first lies around the origin
  std::vector<size_t> meshes_, lines_;
  std::vector<Shape> curves_;  // of those lines that lose nothing so
};

}  // namespace

std::vector<PartPiece> PiecesOf(const PartDefinition& part, const Place& place, double unit, bool has_bodies) {
  if (has_bodies) return Planner(part, place, unit).Pieces();
  PartPiece all;
  // The size is taken before the push, so the numbers run 0, 1, 2 and so on, with removed items
  // among them.
  ForEachItem(part, place, [&](const RepresentationItem&, const Place&) { all.items.push_back(all.items.size()); });
  return {std::move(all)};
}

}  // namespace kvn::kernel::jt
