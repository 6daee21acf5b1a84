// Bodies from files, cut by planes that nobody has chosen, and drawn beside Open CASCADE's exact algorithm. The same
// with the STEP files of a folder, 500 planes for each:
//
//   KVN_BODIES=folder KVN_CUTS=500 test_kernel_engines --gtest_filter='FileBodies*'
#include <gtest/gtest.h>
#include <BRepAdaptor_Curve.hxx>
#include <BRepLib.hxx>
#include <BRep_Builder.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <HLRAlgo_Projector.hxx>
#include <HLRBRep_Algo.hxx>
#include <HLRBRep_HLRToShape.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>

#include <cstdlib>
#include <filesystem>
#include <map>
#include <random>

#include "kernel/engines/hidden_lines.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/engines/planar_cut.h"
#include "kernel/engines/section.h"
#include "kernel/formats/load.h"
#include "kernel/geometry/curve_query.h"
#include "kernel/model/model_file.h"
#include "kernel/topology/placed_shape.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

std::string Setting(const char* name, const char* usual) {
  const char* const value = std::getenv(name);
  return value ? value : usual;
}

// Looks only at the folder itself, not at those below it. A folder is listed in no fixed order, so
// the names are sorted: the same seed then picks the same bodies in each run.
std::vector<std::string> Files() {
  std::vector<std::string> files;
  for (const auto& file : std::filesystem::directory_iterator(Setting("KVN_BODIES", KVN_TEST_MODELS))) {
    std::string extension = file.path().extension().string();
    std::ranges::transform(extension, extension.begin(), [](char c) { return char(std::tolower(c)); });
    if (extension == ".stp" || extension == ".step") files.push_back(file.path().string());
  }
  std::ranges::sort(files);
  return files;
}

// Callers may use the brep of what is left without asking, since bodies without one are dropped
// here.
std::vector<PlacedBody> ExactBodiesOf(ModelFile& model) {
  std::vector<PlacedBody> bodies = VisibleBodiesOf(model);
  std::erase_if(bodies, [](const PlacedBody& body) {
    const auto* const exact = As<BrepModel>(body.item);
    return !exact || !exact->brep;
  });
  return bodies;
}

ProgressScope progress("", 100);

// Both parts of a body make up the whole, and each has a lid as large as the section.
void ExpectParts(BrepModel& model, Vec3 at, Vec3 normal) {
  // An axis within the plane. Crossing with X would give nothing for a normal along X, so Y takes
  // over from 0.7 on: (1, 0, 0) crossed with (0, 1, 0) gives (0, 0, 1). For a unit normal the
  // product is at least 0.7 long either way.
  const Vec3 x = Normalized(Cross(normal, std::abs(normal.x) < 0.7 ? Vec3{1, 0, 0} : Vec3{0, 1, 0}));
  const MassProperties whole = PropertiesOf(*model.brep, {}, 0.5);
  double volume = 0, surface = 0, section = 0;
  // The two passes differ only in the sign of the last vector, so each yields what lies on one
  // side of the plane, and the sums run over the pieces of both.
  for (const double side : {1., -1.})
    for (const CutPiece& piece :
         CutAlong({{at, at + x}, Cross(normal, x), normal * side}, {{&model, {}}}, progress, 1)) {
      const MassProperties part = PropertiesOf(*As<BrepModel>(piece.item.get())->brep, {}, 0.5);
      EXPECT_EQ(part.closed, whole.closed);
      volume += part.volume.mass, surface += part.surface.mass;
    }
  EXPECT_NEAR(volume, whole.volume.mass, 1e-3 * whole.volume.mass);
  // Open bodies get no lids. For them section stays 0, and the areas of the parts alone have to
  // add up to the whole.
  if (whole.closed)
    for (const auto& item : Section(at, normal).ItemsOf(PartMeshes(PartMeshes::Exact).At(model, {}), {true, true}))
      if (const auto* const face = As<BrepModel>(item.get())) section += PropertiesOf(*face->brep).surface.mass;
  // A cube of side 1 cut through its middle leaves two halves with an area of 4 each: 8 = 6 + 2 *
  // 1.
  EXPECT_NEAR(surface, whole.surface.mass + 2 * section, 1e-3 * whole.surface.mass);
}

TEST(FileBodies, PartsOfACutMakeTheWhole) {
  const int count = std::atoi(Setting("KVN_CUTS", "4").c_str());
  // One generator serves all files, so the planes for a file depend on the files before it. To
  // repeat a single cut, take the plane from the trace of the failure.
  std::mt19937 random(std::atoi(Setting("KVN_SEED", "1").c_str()));
  const auto between = [&](double a, double b) { return std::uniform_real_distribution<double>(a, b)(random); };
  for (const std::string& file : Files()) {
    const LoadedModel loaded = Load(Source::File(file), LoadOptions());
    const std::vector<PlacedBody> bodies = ExactBodiesOf(*loaded.model);
    // A file without exact bodies is passed over, since a remainder by 0 is undefined.
    for (int i = 0; !bodies.empty() && i < count; ++i) {
      const size_t number = random() % bodies.size();
      // The placement is not used: planes are chosen and cut in the body's own coordinates.
      auto& model = static_cast<BrepModel&>(*bodies[number].item);
      const Box box = BoxOf(model);
      // Some through the middle, some along the axes: there the planes meet seams, edges and corners.
      const Vec3 axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
      // Rounds 0, 4 and 8 take the normals X, Y and Z, and round 12 takes X again; the usual 4
      // rounds therefore try only X among the axes.
      const Vec3 normal = i % 4 ? Normalized(Vec3{between(-1, 1), between(-1, 1), between(-1, 1)}) : axes[i / 4 % 3];
      if (std::abs(Dot(box.max - box.min, normal)) < 1e-6) continue;  // a sheet within the plane lies on neither side
      const Vec3 at = i % 4 == 1 ? (box.min + box.max) * 0.5
                                 : Vec3{between(box.min.x, box.max.x), between(box.min.y, box.max.y),
                                        between(box.min.z, box.max.z)};
      // 17 digits bring back each double exactly.
      char plane[200];
      std::snprintf(plane, sizeof plane, " body %zu at %.17g, %.17g, %.17g normal %.17g, %.17g, %.17g", number, at.x,
                    at.y, at.z, normal.x, normal.y, normal.z);
      SCOPED_TRACE(file + plane);
      EXPECT_NO_THROW(ExpectParts(model, at, normal));
    }
  }
}

// What is drawn, as points in a grid.
class Drawing {
 public:
  Drawing(double step, double near) : step_(step), near_(near) {}

  // The length only sets how many points are taken; point_at gets a share from 0 to 1. A length of
  // 10 with a step of 3 gives 3 intervals and 4 points, and very short curves still give 3 points.
  template <class PointAt>
  void Add(double length, PointAt&& point_at) {
    const int count = std::max(2, int(length / step_));
    for (int i = 0; i <= count; ++i) {
      const Vec2 p = point_at(double(i) / count);
      points_.push_back(p), grid_[CellOf(p)].push_back(p);
    }
  }
  // How much of it another drawing lacks.
  double ShareMissingIn(const Drawing& other) const {
    const auto lacks = [&](Vec2 p) { return !other.Has(p); };
    return points_.empty() ? 0 : double(std::ranges::count_if(points_, lacks)) / double(points_.size());
  }

 private:
  using Cell = std::pair<int64_t, int64_t>;
  // Rounds down, not towards 0: otherwise the cells on both sides of 0 would fall together into
  // one of twice the width.
  Cell CellOf(Vec2 p) const { return {std::floor(p.x / near_), std::floor(p.y / near_)}; }
  bool Has(Vec2 p) const {
    // Cells are as wide as near_, so a point closer than that lies in the same cell or in one of
    // its eight neighbours, and no others need a look.
    const auto [x, y] = CellOf(p);
    for (const Cell& cell : {Cell{x, y},
                             {x - 1, y},
                             {x + 1, y},
                             {x, y - 1},
                             {x, y + 1},
                             {x - 1, y - 1},
                             {x - 1, y + 1},
                             {x + 1, y - 1},
                             {x + 1, y + 1}})
      if (const auto found = grid_.find(cell); found != grid_.end())
        for (const Vec2 q : found->second)
          if (std::hypot(p.x - q.x, p.y - q.y) < near_) return true;
    return false;
  }

  double step_, near_;
  std::vector<Vec2> points_;
  std::map<Cell, std::vector<Vec2>> grid_;
};

TEST(FileBodies, ViewsShowTheSameLinesAsOpenCascade) {
  const Placement views[] = {{{}, {1, 0, 0}, {0, 0, 1}},
                             {{}, {1, 0, 0}, {0, 1, 0}},
                             {{}, {0, 1, 0}, {0, 0, 1}},
                             {{}, {0.8, -0.6, 0}, {0.36, 0.48, 0.8}}};
  for (const std::string& file : Files()) {
    const LoadedModel loaded = Load(Source::File(file), LoadOptions());
    const std::vector<PlacedBody> bodies = ExactBodiesOf(*loaded.model);
    TopoDS_Compound shape;
    BRep_Builder().MakeCompound(shape);
    Box box;
    for (const PlacedBody& body : bodies) {
      BRep_Builder().Add(shape, Placed(ShapeOf(*As<BrepModel>(body.item)->brep), body.placement));
      box.Extend(body.placement.TransformBox(BoxOf(*body.item)));
    }
    BRepLib::EncodeRegularity(shape);  // or seams of round faces are taken for edges
    const std::vector<PlacedMesh> items = MeshesOf(bodies, PartMeshes::Exact, progress, 1, LostBodies::Reported);
    for (const Placement& view : views) {
      // Points lie about 5 times closer together than the reach within which they match, so gaps
      // between samples are not taken for missing lines: for a diagonal of 600 the step is 0.2 and
      // the reach 1.
      const Drawing none(box.Diagonal() / 3000, box.Diagonal() / 600);
      Drawing ours = none, our_edges = none, theirs = none, their_edges = none;  // edges without the smooth ones
      // The inverse takes the model into the axes of the view, so x and y of a resulting point are
      // its place on the drawing.
      HiddenLines lines(Matrix4x4(view).Inverse());
      for (const PlacedMesh& item : items) lines.Add(item);
      for (const ViewLine& line : lines.Compute(progress, 1)) {
        if (!line.visible) continue;
        const Interval range = line.curve->interval();
        const auto point_at = [&](double part) {
          const Vec3 p = line.curve->Point(range.min + range.Length() * part);
          return Vec2{p.x, p.y};
        };
        ours.Add(Length(*line.curve, range), point_at);
        if (line.origin.kind != LineOrigin::Smooth) our_edges.Add(Length(*line.curve, range), point_at);
      }
      const Handle(HLRBRep_Algo) algorithm = new HLRBRep_Algo;
      algorithm->Add(shape);
      const Vec3 x = view.x, z = view.Z();
      algorithm->Projector(HLRAlgo_Projector(gp_Ax2({}, gp_Dir(z.x, z.y, z.z), gp_Dir(x.x, x.y, x.z))));
      // The order matters: Update needs the shape and the projector, Hide needs what Update
      // prepared, and the lines are taken out last.
      algorithm->Update();
      algorithm->Hide();
      HLRBRep_HLRToShape result(algorithm);
      const TopoDS_Shape found[] = {result.VCompound(), result.OutLineVCompound(), result.Rg1LineVCompound(),
                                    result.RgNLineVCompound()};
      for (size_t i = 0; i < std::size(found); ++i) {
        if (found[i].IsNull()) continue;
        // The edges found lie on the plane of projection without 3D curves, which
        // BRepAdaptor_Curve needs.
        BRepLib::BuildCurves3d(found[i]);
        for (TopExp_Explorer edge(found[i], TopAbs_EDGE); edge.More(); edge.Next()) {
          const BRepAdaptor_Curve curve(TopoDS::Edge(edge.Current()));
          const double first = curve.FirstParameter(), last = curve.LastParameter();
          const auto point_at = [&](double part) {
            const gp_Pnt p = curve.Value(first + (last - first) * part);
            return Vec2{p.X(), p.Y()};
          };
          theirs.Add(GCPnts_AbscissaPoint::Length(curve), point_at);
          // The first two compounds hold sharp edges and outlines, the others smooth edges.
          if (i < 2) their_edges.Add(GCPnts_AbscissaPoint::Length(curve), point_at);
        }
      }
      SCOPED_TRACE(file + " view " + std::to_string(&view - views));
      // Edges of one drawing are looked for among all lines of the other, so a line that one calls
      // smooth and the other sharp does not count as missing. Both directions are needed: the
      // first finds lines too many, the second lines too few.
      EXPECT_LT(our_edges.ShareMissingIn(theirs), 0.01);
      EXPECT_LT(their_edges.ShareMissingIn(ours), 0.01);
    }
  }
}

}  // namespace
}  // namespace kvn::kernel
