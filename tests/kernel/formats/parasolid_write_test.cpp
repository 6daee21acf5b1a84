// What modellers count on in transmit files: relations that hold in both directions, rings that close, the space outside
// before all others. Reading them back tells whether the shapes are still the same.
#include <gmock/gmock.h>
#include <BOPAlgo_MakerVolume.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <BRepBuilderAPI_NurbsConvert.hxx>
#include <BRepGProp.hxx>
#include <BRepLib.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCone.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakePrism.hxx>
#include <BRepPrimAPI_MakeRevol.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCE2d_MakeSegment.hxx>
#include <GProp_GProps.hxx>
#include <GeomAPI_Interpolate.hxx>
#include <Geom_BSplineSurface.hxx>
#include <Geom_CylindricalSurface.hxx>
#include <Geom_Line.hxx>
#include <Geom_SurfaceOfRevolution.hxx>
#include <Geom_TrimmedCurve.hxx>
#include <TColgp_HArray1OfPnt.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <gp_Circ.hxx>

#include "base/report.h"
#include "kernel/engines/mass_properties.h"
#include "kernel/formats/models.h"
#include "kernel/formats/parasolid/parasolid.h"
#include "kernel/formats/parasolid/streams.h"
#include "kernel/formats/parasolid/transmission.h"
#include "kernel/formats/parasolid/write_body.h"
#include "kernel/formats/write.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using namespace parasolid;
using testing::ElementsAre;

// They are compared with the body_type field of the written body. In the table of shapes only the
// two cells that share a face are expected as a general body, while solids that stand apart or
// within each other stay kSolid.
constexpr int kSolid = 1, kWire = 2, kSheet = 3, kGeneral = 6;  // types of bodies

// Lengths are multiplied by 0.001 on their way into the file, so a radius of 2 is written as .002.
// The highest id is set on the body only after AddBody returns, because until then more nodes can
// still be added.
std::string Written(const TopoDS_Shape& shape, bool is_text = true) {
  WrittenNodes nodes;
  const WrittenBody body = AddBody(nodes, shape, 0.001);
  nodes.Set(body.node, {"highest_node_id", nodes.Identify(0)});
  return nodes.File(is_text, "tests");
}

class WrittenFile {
 public:
  // A file that isn't whole is reported here, but the test goes on, so later failures may follow
  // from this one.
  explicit WrittenFile(const std::string& content) : file_(content) { EXPECT_TRUE(file_.IsWhole()); }

  std::vector<Node> All(NodeType type) const { return file_.AllOf(type); }
  size_t Count(NodeType type) const { return All(type).size(); }

  // Each face has a back and a front, and each side must be seen by exactly one region. A box has
  // 6 faces, so its inside and the space outside see 12 sides together. A sheet has one region,
  // which sees both sides of its face.
  void Check() const {
    size_t sides = 0;
    for (const Node& body : All(NodeType::Body)) sides += SidesIn(body);
    EXPECT_EQ(sides, 2 * Count(NodeType::Face));
    for (const Node& loop : All(NodeType::Loop)) CheckLoop(loop);
    for (const Node& edge : All(NodeType::Edge)) CheckEdge(edge);
    for (const Node& vertex : All(NodeType::Vertex)) {
      EXPECT_EQ(vertex.To("point").To("owner"), vertex);
      for (const Node& fin : file_.Chain(vertex.To("halfedge"), "next_at_vx")) EXPECT_EQ(fin.To("vertex"), vertex);
    }
    // Unlike the lists that Linked checks, where the first node has no previous one, these are
    // rings. One step on and one back must lead to the same node from every owner.
    for (const Node& owner : All(NodeType::GeometricOwner)) {
      EXPECT_EQ(owner.To("next").To("previous"), owner);
      EXPECT_TRUE(owner.To("owner"));
    }
  }

 private:
  // Follows one direction and compares the other with it. The first node must have nothing before
  // it, and each later one must name the node it was reached from. An empty list passes and comes
  // back empty.
  std::vector<Node> Linked(const Node& first, FieldName next, FieldName previous) const {
    const std::vector<Node> chain = file_.Chain(first, next);
    for (size_t i = 0; i < chain.size(); ++i)
      EXPECT_EQ(chain[i].To(previous), i == 0 ? Node() : chain[i - 1]) << static_cast<int>(chain[i].type());
    return chain;
  }

  // Of faces, that its regions see.
  size_t SidesIn(const Node& body) const {
    // A body without regions stops here, as at(0) throws.
    const std::vector<Node> regions = Linked(body.To("region"), "next", "previous");
    EXPECT_EQ(regions.at(0).Letter("type"), 'V') << "the space outside";
    size_t sides = 0;
    for (const Node& region : regions) {
      EXPECT_EQ(region.To("body"), body);
      for (const Node& shell : file_.Chain(region.To("shell"), "next")) {
        EXPECT_EQ(shell.To("region"), region);
        // A face is in two lists at once, one for each side, with separate links. Both sides can
        // therefore lie in the same shell, as in a sheet, or in shells of different regions, as
        // between a solid and the space outside.
        const std::vector<Node> backs = Linked(shell.To("face"), "next", "previous"),
                                fronts = Linked(shell.To("front_face"), "next_front", "previous_front");
        for (const Node& face : backs) EXPECT_EQ(face.To("shell"), shell);
        for (const Node& face : fronts) EXPECT_EQ(face.To("front_shell"), shell);
        sides += backs.size() + fronts.size();
      }
    }
    // Geometry hangs on the body in three lists of its own. Each entry has to name an owner, or it
    // would be left over from something that isn't in the body.
    for (const FieldName geometry :
         {FieldName("boundary_surface"), FieldName("boundary_curve"), FieldName("boundary_point")})
      for (const Node& node : Linked(body.To(geometry), "next", "previous")) EXPECT_TRUE(node.To("owner"));
    // Only the links matter here. What Linked returns isn't needed, as CheckEdge and the loop over
    // vertices in Check look at the nodes themselves.
    Linked(body.To("edge"), "next", "previous");
    Linked(body.To("vertex"), "next", "previous");
    return sides;
  }

  void CheckLoop(const Node& loop) const {
    const std::vector<Node> fins = file_.Chain(loop.To("halfedge"), "forward");
    for (const Node& fin : fins) {
      const Node next = fin.To("forward");
      EXPECT_EQ(fin.To("loop"), loop);
      EXPECT_EQ(next.To("backward"), fin);
      // A fin without an edge has no fins beside it to take a start from, so only its loop and its
      // links are checked.
      if (!next.To("edge")) continue;
      // A fin names only the vertex where it ends. Its start is the end of a fin of the same edge
      // that runs the other way: if this one runs from A to B, an opposite one ends at A. More
      // than two fins can share an edge, as at the wall between two cells, so the search goes
      // round until the sense changes, or stops when it is back at the start. Edges without
      // vertices compare nothing with nothing, which passes.
      Node start = next.To("other");
      while (start.IsPositive() == next.IsPositive() && start != next) start = start.To("other");
      EXPECT_EQ(start.To("vertex"), fin.To("vertex")) << "the loop is broken";
    }
  }

  void CheckEdge(const Node& edge) const {
    const std::vector<Node> fins = file_.Chain(edge.To("halfedge"), "other");
    // Even the edge of a single sheet needs two fins, though only one of them is in a loop. The
    // check ends CheckEdge early, since the next lines read the first two fins.
    ASSERT_GE(fins.size(), 2u);
    EXPECT_TRUE(fins[0].IsPositive());
    EXPECT_FALSE(fins[1].IsPositive());
    const bool has_curve(edge.To("curve"));
    // An edge is either exact, with a curve of its own and no tolerance, which reads as NaN, or it
    // has a tolerance and no curve. In the second case each fin in a loop carries a curve for its
    // own face, and fins outside loops carry none.
    EXPECT_EQ(has_curve, std::isnan(edge.Number("tolerance")));
    for (const Node& fin : fins) {
      EXPECT_EQ(fin.To("edge"), edge);
      EXPECT_EQ(bool(fin.To("curve")), !has_curve && fin.To("loop"));
    }
  }

  Transmission file_;
};

// Puts parts side by side without joining them, so that one body has to hold several solids.
TopoDS_Shape Group(const std::vector<TopoDS_Shape>& parts) {
  TopoDS_Compound group;
  BRep_Builder builder;
  builder.MakeCompound(group);
  for (const TopoDS_Shape& part : parts) builder.Add(group, part);
  return group;
}

TopoDS_Shape Ball(double radius, double x) { return BRepPrimAPI_MakeSphere({x, 0, 0}, radius).Shape(); }
// Its volume is 24. Boxes at 0 and 2 touch in a whole face at x = 2, and those at 0 and 9 stand
// apart. The tests rely on both.
TopoDS_Shape Box(double x) { return BRepPrimAPI_MakeBox(gp_Pnt(x, 0, 0), 2, 3, 4).Shape(); }

// Two solids with a face between them.
TopoDS_Shape Cells() {
  TopTools_ListOfShape boxes;
  for (const double x : {0, 2}) boxes.Append(Box(x));
  BOPAlgo_MakerVolume cells;
  cells.SetArguments(boxes);
  // Each box brings its own face at x = 2, and intersecting makes them one that both cells share.
  // This gives 6 + 6 - 1 = 11 faces, 12 + 12 - 4 = 20 edges and 8 + 8 - 4 = 12 vertices.
  cells.SetIntersect(true);
  cells.Perform();
  return cells.Shape();
}

// Its arcs are on pieces of circles that begin a turn away, and some edges lie beside their faces.
TopoDS_Shape RoughSlice() {
  const TopoDS_Shape slice = BRepPrimAPI_MakeCylinder(1, 2, 2).Shape();
  // The explorer meets an edge once in each face that has it, so a line between two faces is moved
  // twice, by 0.00004 in all. An arc is replaced only the first time, as a trimmed curve doesn't
  // count as periodic.
  for (TopExp_Explorer edges(slice, TopAbs_EDGE); edges.More(); edges.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
    // The curve is moved in place, while the faces, the vertices and the tolerance of the edge
    // stay as they were. An arc from 0 to 2 gets the piece from -2 to 4, which the trimmed curve
    // shifts into the period of the circle, to about 4.28 to 10.28. The range of the edge then
    // lies before the piece, though it means the same points.
    if (curve->IsKind(STANDARD_TYPE(Geom_Line))) curve->Translate({0, 0.00002, 0});
    else if (curve->IsPeriodic())
      BRep_Builder().UpdateEdge(edge, new Geom_TrimmedCurve(curve, first - 2, last + 2), 1e-7);
  }
  return slice;
}

// The land between the turns of a groove, whose edges lie beside it: four whole turns each.
TopoDS_Shape Land() {
  const Handle(Geom_Surface) bore = new Geom_CylindricalSurface(gp_Ax3(), 5);
  const double end = 8 * M_PI;
  // Corners are pairs of angle and height. The strip is 3 radians wide and climbs 100 in four
  // turns, so 25 in each. Of the 6.28 radians of a turn 3.28 are left for the groove, and the
  // turns never touch.
  const gp_Pnt2d corners[] = {{0, 0}, {3, 0}, {3 + end, 100}, {end, 100}};
  BRepBuilderAPI_MakeWire border;
  for (int i = 0; i < 4; ++i) {
    const TopoDS_Edge edge = BRepBuilderAPI_MakeEdge(GCE2d_MakeSegment(corners[i], corners[(i + 1) % 4]).Value(), bore);
    // An edge made from a line in the parameters of a surface has no curve in space yet. The wire
    // and the shift below need one.
    BRepLib::BuildCurve3d(edge);
    border.Add(edge);
  }
  const TopoDS_Shape land = BRepBuilderAPI_MakeFace(bore, border.Wire()).Shape();
  for (TopExp_Explorer edges(land, TopAbs_EDGE); edges.More(); edges.Next()) {
    double first, last;
    // There is only one face, so each edge is met once and moves by 0.00003. The lines in the
    // parameters of the cylinder stay, and so the two descriptions of each edge differ.
    BRep_Tool::Curve(TopoDS::Edge(edges.Current()), first, last)->Translate({0.00003, 0, 0});
  }
  return land;
}

// A closed curve, round or with a kink, and what it goes around.
TopoDS_Face Section(bool is_round) {
  const gp_Pnt points[] = {{3, 0, 0}, {5, -.5, 0}, {7, 0, 0}, {7.4, 2, 0}, {5, 3, 0}, {2.5, 2, 0}, {3, 0, 0}};
  // The round curve takes six points and closes by being periodic. The other takes the seventh,
  // which repeats the first, and so ends where it began but with another tangent, which makes the
  // kink.
  const Handle(TColgp_HArray1OfPnt) through = new TColgp_HArray1OfPnt(1, is_round ? 6 : 7);
  for (int i = through->Lower(); i <= through->Upper(); ++i) through->SetValue(i, points[i - 1]);
  GeomAPI_Interpolate curve(through, is_round, 1e-7);
  curve.Perform();
  return BRepBuilderAPI_MakeFace(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(curve.Curve())).Wire());
}

// Regions include the space outside: a plain solid has two, and sheets, wires and points have one.
// The other counts are those of the written file, not of the shape that make returns.
struct WrittenShape {
  const char* what;
  TopoDS_Shape (*make)();
  int type;
  size_t regions, faces, edges, vertices;
  bool is_splines = true;  // may be made of them too
};
// The test framework calls this to name a parameter, where it would otherwise print its bytes.
void PrintTo(const WrittenShape& shape, std::ostream* out) { *out << shape.what; }

class ParasolidShapeTest : public testing::TestWithParam<WrittenShape> {};

// Each shape is written up to four times, as it is and as splines, each as text and as binary. The
// links are checked first, then the counts, and last the size of what is read back.
TEST_P(ParasolidShapeTest, HoldsTogether) {
  const auto& [what, make, type, regions, faces, edges, vertices, is_splines] = GetParam();
  const TopoDS_Shape shape = make();
  for (const bool as_splines : {false, true}) {
    if (as_splines && !is_splines) break;
    SCOPED_TRACE(as_splines ? "as splines" : "as it is");
    // The conversion works on a copy, so the shape itself remains the measure for both rounds.
    const TopoDS_Shape written = as_splines ? BRepBuilderAPI_NurbsConvert(shape, true).Shape() : shape;
    for (const bool is_text : {true, false}) {
      const std::string content = Written(written, is_text);
      const WrittenFile file(content);
      file.Check();
      EXPECT_EQ(file.All(NodeType::Body).at(0).Whole("body_type"), type);
      EXPECT_EQ(file.Count(NodeType::Region), regions);
      EXPECT_EQ(file.Count(NodeType::Face), faces);
      EXPECT_EQ(file.Count(NodeType::Edge), edges);
      EXPECT_TRUE(as_splines || file.Count(NodeType::Vertex) == vertices);  // poles of splines are some
      double volume = 0, area = 0;
      // One shape may come back as several items, so their sizes are added up. Only closed bodies
      // add to the volume.
      for (const TransmittedItem& item : ReadTransmittedBodies(content))
        if (const auto* body = As<BrepModel>(item.item.get())) {
          const MassProperties properties = PropertiesOf(*body->brep);
          if (properties.closed) volume += properties.volume.mass;
          area += properties.surface.mass;
        }
      GProp_GProps own_volume, own_area;
      // A sheet encloses nothing and a wire has no faces, so their own volume stays 0. The
      // tolerance is relative and then also 0, which means that the volume read back must be
      // exactly 0.
      if (type != kSheet && faces) BRepGProp::VolumeProperties(shape, own_volume);
      BRepGProp::SurfaceProperties(shape, own_area);
      EXPECT_NEAR(volume, own_volume.Mass(), 2e-3 * own_volume.Mass());
      EXPECT_NEAR(area, own_area.Mass(), 2e-3 * own_area.Mass());
    }
  }
}

TopoDS_Shape Bar(bool is_round) { return BRepPrimAPI_MakePrism(Section(is_round), gp_Vec(0, 0, 5)).Shape(); }
// The cut leaves one solid with an outer and an inner sphere. With the space outside and the
// hollow that makes three regions.
TopoDS_Shape Shell() { return BRepAlgoAPI_Cut(Ball(3, 0), Ball(2, 0)).Shape(); }

// Counts are lower than in the shapes where seams and poles vanish: a cylinder keeps its two
// circles without vertices, and a ball or ring has no edges at all. A kink has the opposite
// effect. The closed side of the edgy bar becomes two faces, which with both ends makes 4 faces, 2
// * 2 + 2 = 6 edges and 4 vertices.
INSTANTIATE_TEST_SUITE_P(
    Shapes, ParasolidShapeTest,
    testing::Values(
        WrittenShape{"box", [] { return Box(0); }, kSolid, 2, 6, 12, 8},
        WrittenShape{"cylinder", [] { return BRepPrimAPI_MakeCylinder(1, 2).Shape(); }, kSolid, 2, 3, 2, 0},
        WrittenShape{"slice", [] { return BRepPrimAPI_MakeCylinder(1, 2, 2).Shape(); }, kSolid, 2, 5, 9, 6},
        WrittenShape{"rough slice", RoughSlice, kSolid, 2, 5, 9, 6, false},
        WrittenShape{"land", Land, kSheet, 1, 1, 4, 4, false},
        WrittenShape{"cone", [] { return BRepPrimAPI_MakeCone(0, 2, 2).Shape(); }, kSolid, 2, 2, 1, 1},
        WrittenShape{"ball", [] { return Ball(1, 0); }, kSolid, 2, 1, 0, 0},
        WrittenShape{"ring", [] { return BRepPrimAPI_MakeTorus(3, 1).Shape(); }, kSolid, 2, 1, 0, 0},
        WrittenShape{"bar", [] { return Bar(true); }, kSolid, 2, 3, 2, 0},
        WrittenShape{"edgy bar", [] { return Bar(false); }, kSolid, 2, 4, 6, 4},
        WrittenShape{"arch",
                     [] {
                       return BRepPrimAPI_MakeRevol(Section(false), gp_Ax1({0, 0, 0}, {0, 1, 0}), 2.).Shape();
                     },
                     kSolid, 2, 4, 6, 4},
        WrittenShape{"shell", Shell, kSolid, 3, 2, 0, 0},
        WrittenShape{"ball in a shell",
                     [] {
                       // The ball of radius 1 floats in the hollow of radius 2. The regions are
                       // the space outside, the shell, the hollow and the ball.
                       return Group({Shell(), Ball(1, 0)});
                     },
                     kSolid, 4, 3, 0, 0},
        WrittenShape{"two boxes",
                     [] {
                       // They share the space outside, so there are 1 + 2 = 3 regions, and
                       // everything else is twice that of one box.
                       return Group({Box(0), Box(9)});
                     },
                     kSolid, 3, 12, 24, 16},
        WrittenShape{"cells", Cells, kGeneral, 3, 11, 20, 12, false},
        WrittenShape{"sheet", [] { return TopExp_Explorer(Box(0), TopAbs_FACE).Current(); }, kSheet, 1, 1, 4, 4},
        WrittenShape{"wire", [] { return TopExp_Explorer(Box(0), TopAbs_WIRE).Current(); }, kWire, 1, 0, 4, 4, false},
        WrittenShape{"circle", [] { return BRepBuilderAPI_MakeEdge(gp_Circ(gp_Ax2(), 2)).Shape(); }, kWire, 1, 0, 1, 0,
                     false},
        WrittenShape{"point",
                     [] {
                       return BRepBuilderAPI_MakeVertex({1, 2, 3}).Shape();
                     },
                     kWire, 1, 0, 0, 1, false}));

// One face that closes in both directions, in kinks. A periodic one has them at the ends of its period.
TopoDS_Solid KinkedRing(bool is_periodic) {
  // Nine poles of degree 3 make 8 + 1 - 3 = 6 spans. The knots run from 0 to 6 with multiplicities
  // 4, 1, 1, 1, 1, 1, 4, whose sum of 13 is the number of poles plus the degree plus one, as a
  // B-spline needs.
  constexpr int kCount = 8, kDegree = 3, kSpans = kCount + 1 - kDegree;
  TColgp_Array2OfPnt poles(0, kCount, 0, kCount);
  for (int i = 0; i <= kCount; ++i)
    for (int j = 0; j <= kCount; ++j) {
      // The remainder makes the last pole exactly the first, so the surface closes without a gap.
      // The poles on either side stand 45 degrees away, so the directions in which the surface
      // arrives and leaves differ by 45 degrees there, which is the kink.
      const double u = 2 * M_PI * (i % kCount) / kCount, v = 2 * M_PI * (j % kCount) / kCount;
      const double reach = 10 + 3 * std::cos(v);
      // At the first corner u runs along +y and v along +z, so the normal points along +x, away
      // from the ring. The solid is therefore not inside out.
      poles(i, j) = gp_Pnt(reach * std::cos(u), reach * std::sin(u), 3 * std::sin(v));
    }
  TColStd_Array1OfReal knots(0, kSpans);
  TColStd_Array1OfInteger multiplicities(0, kSpans);
  for (int i = 0; i <= kSpans; ++i) knots(i) = i, multiplicities(i) = i % kSpans == 0 ? kDegree + 1 : 1;
  const Handle(Geom_BSplineSurface) surface =
      new Geom_BSplineSurface(poles, knots, knots, multiplicities, multiplicities, kDegree, kDegree);
  if (is_periodic) surface->SetUPeriodic(), surface->SetVPeriodic();
  TopoDS_Shell shell;
  TopoDS_Solid solid;
  BRep_Builder builder;
  builder.MakeShell(shell);
  builder.MakeSolid(solid);
  builder.Add(shell, BRepBuilderAPI_MakeFace(surface, 1e-7).Face());
  // The builder doesn't work out whether a shell closes, so the flag is set by hand.
  shell.Closed(true);
  builder.Add(solid, shell);
  return solid;
}

TEST(ParasolidWriteTest, FacesAreCutAtKinksAllTheWayRound) {
  // The hole goes through the tube at (10, 0), right across the kink where u begins, so cutting
  // there has to deal with a border that is already interrupted.
  const TopoDS_Shape drill = BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(10, 0, -9), gp::DZ()), 1, 20).Shape();
  for (const bool is_periodic : {false, true})
    for (const bool is_drilled : {false, true}) {
      SCOPED_TRACE(std::string(is_periodic ? "periodic" : "open") + (is_drilled ? ", drilled" : ""));
      const TopoDS_Shape ring = KinkedRing(is_periodic);
      const TopoDS_Shape shape = is_drilled ? BRepAlgoAPI_Cut(ring, drill).Shape() : ring;
      const std::string content = Written(shape);
      WrittenFile(content).Check();
      const std::vector<TransmittedItem> items = ReadTransmittedBodies(content);
      ASSERT_EQ(items.size(), 1u);
      const BrepData& body = *dynamic_cast<BrepModel&>(*items[0].item).brep;
      // Cutting in both directions gives 2 * 2 = 4 faces, and the wall of the hole is the fifth.
      EXPECT_EQ(body.Faces().size(), is_drilled ? 5u : 4u);
      GProp_GProps volume;
      BRepGProp::VolumeProperties(shape, volume);
      EXPECT_NEAR(PropertiesOf(body).volume.mass, volume.Mass(), 1e-3 * volume.Mass());
    }
}

// Moves the curves of edges that are asked for, as they often lie in data of other programs.
template <class Predicate>
void Loosen(const TopoDS_Shape& shape, const Predicate& is_asked) {
  // The map holds an edge once however many faces share it, so no curve is moved twice. Every edge
  // needs a curve in space, as its middle is evaluated before asking.
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(shape, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); ++i) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges(i));
    double start, end;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, start, end);
    if (!is_asked(*curve, curve->Value((start + end) / 2))) continue;
    // The move is about 0.0014 long and stays within the tolerance of 0.002 given to the edge.
    // Translated makes a new curve, so others that use the old one don't move with it.
    const gp_Vec move(0, 1e-3, 1e-3);
    BRep_Builder().UpdateEdge(edge, Handle(Geom_Curve)::DownCast(curve->Translated(move)), 2e-3);
  }
}

// Where faces cross, the exact curve is found. Where they go on smoothly, each says where the edge runs for it.
TEST(ParasolidWriteTest, LooseEdges) {
  const TopoDS_Shape cylinder = BRepPrimAPI_MakeCylinder(1, 2).Shape(),
                     boxes = BRepAlgoAPI_Fuse(Box(0), Box(2)).Shape();
  Loosen(cylinder, [](const Geom_Curve& curve, const gp_Pnt&) { return curve.IsPeriodic(); });
  // Edges along x have their middles at 1 or 3, so only the four around the joint at x = 2 are
  // moved. The comparison is exact because these are whole numbers.
  Loosen(boxes, [](const Geom_Curve&, const gp_Pnt& middle) { return middle.X() == 2; });
  // The circles lie where a plane cuts the cylinder, so they are found again and none stays loose.
  // At the joint of the boxes flat faces go on in the same plane and nothing crosses, so all four
  // edges stay loose. The boxes have 12 + 12 - 4 = 20 edges and a volume of 2 * 24 = 48.
  const struct {
    TopoDS_Shape shape;
    double volume;
    size_t edges, loose;
  } cases[] = {{cylinder, 2 * M_PI, 2, 0}, {boxes, 48, 20, 4}};
  for (const auto& [shape, volume, edges, loose] : cases) {
    const std::string content = Written(shape);
    const WrittenFile file(content);
    file.Check();
    EXPECT_EQ(file.Count(NodeType::Edge), edges);
    // For exact edges the tolerance is NaN, which is never greater, so they don't count.
    const auto is_loose = [](const Node& edge) { return edge.Number("tolerance") > 1e-6 && !edge.To("curve"); };
    EXPECT_EQ(std::ranges::count_if(file.All(NodeType::Edge), is_loose), loose);
    const std::vector<TransmittedItem> items = ReadTransmittedBodies(content);
    ASSERT_EQ(items.size(), 1u);
    EXPECT_NEAR(PropertiesOf(*As<BrepModel>(items[0].item.get())->brep).volume.mass, volume, loose ? 1e-2 : 1e-5);
  }
}

TEST(ParasolidWriteTest, SpaceHasAnEnd) {
  // With the factor 0.001 in Written the boxes begin at 499.99 and 500.01, on either side of the
  // limit of 500 that Parasolid sets for coordinates.
  EXPECT_NO_THROW(Written(Box(499'990)));
  EXPECT_THROW(Written(Box(500'010)), GeometryError);
}

Ref<RepresentationItem> NamedBox(const std::string& name, double x) {
  Ref<RepresentationItem> item = Make<BrepModel>(FromShape(Box(x)), true);
  item->set_name(name);
  return item;
}

// The occurrence and its part get the same name, so the tests don't depend on which of the two the
// writer takes it from.
Ref<ProductOccurrence> NamedPart(const std::string& name, const std::vector<Ref<RepresentationItem>>& items) {
  auto occurrence = Make<ProductOccurrence>();
  occurrence->set_name(name);
  occurrence->part = Make<PartDefinition>();
  occurrence->part->set_name(name);
  occurrence->part->items = items;
  return occurrence;
}

// Writes and loads in memory, so whatever the tests find in the result has gone through the
// content of a file.
Ref<ModelFile> ReadAgain(const Ref<ProductOccurrence>& root) {
  auto model = Make<ModelFile>();
  model->roots = {root};
  return Load(Source::Memory("copy.x_t", ToParasolid(*model, {})), Everything()).model;
}

std::vector<std::string> NamesOfBodies(const ProductOccurrence& occurrence) {
  std::vector<std::string> names;
  for (const auto& item : occurrence.InheritedPart()->items) names.push_back(item->name());
  return names;
}

// Files of other formats have most cylinders so. As splines, edges that aren't exact left them.
TEST(ParasolidWriteTest, LinesAroundAnAxisAreCylindersAndCones) {
  const gp_Ax1 axis(gp_Pnt(1, 2, 3), gp_Dir(0, 0, 1));
  // The line starts 4 away from the axis. Parallel to it, either way, it makes a cylinder of
  // radius 4. Slanted, it moves 0.6 outwards for every 0.8 along the axis and makes a cone. The
  // opposite directions turn the surface over, which must not matter.
  for (const gp_Dir& along : {gp_Dir(0, 0, 1), gp_Dir(0, 0, -1), gp_Dir(0.6, 0, 0.8), gp_Dir(0.6, 0, -0.8)}) {
    const Handle(Geom_Surface) surface = new Geom_SurfaceOfRevolution(new Geom_Line(gp_Pnt(5, 2, 3), along), axis);
    const TopoDS_Shape face = BRepBuilderAPI_MakeFace(surface, 1, 3, 2, 6, 1e-7).Shape();
    const std::string content = Written(face);
    const bool is_cone = along.X() > 0;
    EXPECT_EQ(WrittenFile(content).Count(is_cone ? NodeType::Cone : NodeType::Cylinder), 1u);
    const Ref<ModelFile> model = Load(Source::Memory("a.x_t", content), Everything()).model;
    GProp_GProps before, after;
    BRepGProp::SurfaceProperties(face, before);
    BRepGProp::SurfaceProperties(ShapeOf(*static_cast<BrepModel&>(FirstItem(*model->roots.at(0))).brep), after);
    EXPECT_NEAR(after.Mass(), before.Mass(), 1e-6);
    // The area would be the same for a face on the wrong side of the axis or upside down, but its
    // centre would not.
    EXPECT_LT(after.CentreOfMass().Distance(before.CentreOfMass()), 1e-6);
  }
}

// A surface between the borders of the face would bulge.
TEST(ParasolidWriteTest, FacesWithGapsInTheirBordersKeepTheirCylinder) {
  std::string content = Written(BRepPrimAPI_MakeCylinder(2, 5, M_PI / 2).Shape());
  // Text is broken into lines, and a break could fall within the corner that is looked for.
  std::erase(content, '\n');
  const std::string corner = " .002 0 .005 18";
  ASSERT_NE(content.find(corner), content.npos);
  // The corner at (2, 0, 5) moves by 0.1 in y and in z, while the curves that met there stay. The
  // number after it is put back as it was. Without the check above, a corner that isn't found
  // would make replace throw.
  content.replace(content.find(corner), corner.size(), " .002 .0001 .0049 18");
  const LoadedModel loaded = Load(Source::Memory("a.x_t", content), Everything());
  const auto& body = static_cast<BrepModel&>(FirstItem(*loaded.model->roots.at(0)));
  int cylinders = 0;
  for (TopExp_Explorer face(ShapeOf(*body.brep), TopAbs_FACE); face.More(); face.Next())
    cylinders += BRepAdaptor_Surface(TopoDS::Face(face.Current())).GetType() == GeomAbs_Cylinder;
  EXPECT_EQ(cylinders, 1);
}

TEST(ParasolidWriteTest, PartsKeepTheirBodiesAndAllNames) {
  // Each call makes new boxes, so the single part and the assembly don't share items. The empty
  // name in the middle has to stay empty and not take that of the part or of a neighbour.
  const auto bodies = [] { return std::vector{NamedBox("left", 0), NamedBox("", 5), NamedBox("right", 9)}; };
  const Ref<ModelFile> part = ReadAgain(NamedPart("bracket", bodies()));
  EXPECT_EQ(part->roots[0]->name(), "bracket");
  EXPECT_THAT(NamesOfBodies(*part->roots[0]), ElementsAre("left", "", "right"));
  const Ref<ModelFile> single = ReadAgain(NamedPart("plate", {NamedBox("body", 0)}));
  EXPECT_EQ(single->roots[0]->name(), "plate");
  EXPECT_THAT(NamesOfBodies(*single->roots[0]), ElementsAre("body"));

  auto assembly = Make<ProductOccurrence>();
  assembly->set_name("frame");
  assembly->AddChild(NamedPart("bracket", bodies()).get());
  assembly->AddChild(NamedPart("plate", {NamedBox("body", 0)}).get());
  const Ref<ModelFile> whole = ReadAgain(assembly);
  // Each level adds a space to a name. Exactly three lines mean that the bodies of the bracket
  // didn't turn into parts of their own.
  ASSERT_THAT(NamesBelow(*whole->roots[0]), ElementsAre("frame", " bracket", " plate"));
  EXPECT_THAT(NamesOfBodies(Child(*whole->roots[0], 0)), ElementsAre("left", "", "right"));
  EXPECT_THAT(NamesOfBodies(Child(*whole->roots[0], 1)), ElementsAre("body"));
}

// Buildings stand in national grids.
TEST(ParasolidWriteTest, BodiesFarAwayKeepTheirPlace) {
  // With the factor 0.001 this is 4e6, far beyond the 500 that a body may reach, so the box can't
  // be written with its coordinates as they are.
  constexpr double kFar = 4e9;
  // A far body is tried alone and beside a near one, which must not move along with it.
  for (const size_t count : {1, 2}) {
    std::vector<Ref<RepresentationItem>> items{NamedBox("far", kFar)};
    SetColor(*dynamic_cast<BrepModel&>(*items[0]).brep->Faces()[2], {1, 0, 0});
    if (count == 2) items.push_back(NamedBox("near", 1));
    const Ref<ModelFile> model = ReadAgain(NamedPart("house", items));
    EXPECT_THAT(NamesBelow(*model->roots.at(0)), ElementsAre("house"));
    const PartDefinition& part = *model->roots[0]->InheritedPart();
    ASSERT_EQ(part.items.size(), count);
    // This is compared exactly, so the way there and back may not round the place at all.
    EXPECT_EQ(BoxOf(*part.items[0]).min, (Vec3{kFar, 0, 0}));
    const auto is_red = [](const Face* face) { return ColorOf(*face) == Color{1, 0, 0}; };
    EXPECT_EQ(std::ranges::count_if(dynamic_cast<BrepModel&>(*part.items[0]).brep->Faces(), is_red), 1);
    EXPECT_NEAR(BoxOf(*part.items.back()).min.x, count == 2 ? 1 : kFar, 1e-6);
  }
}

// Three faces meet at the edges of a wall, so that one side of that seems to look out of the solid.
TEST(ParasolidWriteTest, WallsWithinSolidsLeaveThemWhole) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(Cells(), TopAbs_FACE, faces);
  // The map counts from 1, so 0 leaves out no face. The wall is in the map once, so a single shell
  // holds all 11 faces, in which edges of the wall have three.
  const auto solid_of = [&](int left_out) {
    TopoDS_Shell shell;
    TopoDS_Solid solid;
    BRep_Builder builder;
    builder.MakeShell(shell);
    builder.MakeSolid(solid);
    for (int i = 1; i <= faces.Extent(); ++i)
      if (i != left_out) builder.Add(shell, faces(i));
    builder.Add(solid, shell);
    return solid;
  };
  // The sink captures nothing, and a static variable can be used in it all the same.
  static std::string said;
  SetReportSink([](Severity, const char*, const char* text) { said += text; });
  const WrittenFile whole(Written(solid_of(0)));
  whole.Check();
  EXPECT_EQ(whole.Count(NodeType::Region), 3u);
  EXPECT_EQ(said, "");
  // Without one face the shell doesn't close, which has to be reported, while what is written must
  // still hold together.
  WrittenFile(Written(solid_of(1))).Check();
  EXPECT_THAT(said, testing::HasSubstr("becomes surfaces"));
  // The sink outlives this test, so it is taken away again before others report into it.
  SetReportSink(nullptr);
}

TEST(ParasolidWriteTest, AttributesAndLayersComeBack) {
  auto order = Make<Attribute>(std::string("Order"));
  // One value of each kind, with letters beyond ASCII in both a name and a value. The two
  // attributes called State below must both come back, in their order.
  order->values = {{"number", int32_t{7}}, {"price", RealValue{1.5}}, {"für", std::string("Zoë")}};
  const std::vector<Ref<Attribute>> attributes{order, Make<Attribute>(std::string("State"), "released"),
                                               Make<Attribute>(std::string("State"), "checked")};
  const Ref<RepresentationItem> box = NamedBox("box", 0);
  box->EditAttributes() = attributes;
  SetLayer(*box, 42);
  PhysicalMaterialValues steel;
  steel.density = 7850;
  SetPhysicalMaterial(*box, steel);
  auto assembly = Make<ProductOccurrence>();
  assembly->EditAttributes() = attributes;
  assembly->layers = {{"drillings", 42}};
  const Ref<ProductOccurrence> use = NamedPart("part", {box});
  use->layers = assembly->layers;
  use->EditAttributes() = attributes;
  assembly->AddChild(use.get());

  const Ref<ModelFile> model = ReadAgain(assembly);
  const ProductOccurrence& root = *model->roots.at(0);
  const RepresentationItem& item = FirstItem(Child(root, 0));
  for (const Entity* const entity : {static_cast<const Entity*>(&root), static_cast<const Entity*>(&Child(root, 0)),
                                     static_cast<const Entity*>(&item)}) {
    ASSERT_EQ(entity->attributes().size(), attributes.size());
    for (size_t i = 0; i < attributes.size(); ++i) EXPECT_TRUE(*entity->attributes()[i] == *attributes[i]) << i;
  }
  ASSERT_EQ(root.layers.size(), 1u);
  EXPECT_EQ(root.layers[0].name, "drillings");
  EXPECT_EQ(root.layers[0].index, 42);
  EXPECT_EQ(item.graphics()->layer, 42);
  // The item holds only an index of its material, and the values are looked up in the tables.
  EXPECT_EQ(Tables().physical_materials.At(item.graphics()->physical_material)->values.density, 7850);
}

TEST(ParasolidWriteTest, MeshesAreBodiesWhereHostsWantThem) {
  const auto model = Load(Source::File(kModels + "crate.obj"), Everything()).model;
  ASSERT_TRUE(model);
  // Without the option a mesh leaves no faces in the file.
  EXPECT_EQ(WrittenFile(ToParasolid(*model, {})).Count(NodeType::Face), 0u);
  WriteOptions options;
  options.meshes_as_bodies = true;
  const auto written = ToParasolid(*model, options);
  const WrittenFile file(written);
  file.Check();
  EXPECT_GE(file.Count(NodeType::Face), 12u);
  // Each face is flat and has a plane of its own, even where neighbours lie in the same one.
  EXPECT_EQ(file.Count(NodeType::Plane), file.Count(NodeType::Face));
  const auto again = Load(Source::Memory("crate.x_t", written), Everything()).model;
  // These numbers are exact in binary, so the colour can be compared for equality after the round
  // trip.
  const auto is_iron = [](const Face* face) { return ColorOf(*face) == Color{0.25, 0.25, 0.5}; };
  const auto& crate = dynamic_cast<BrepModel&>(FirstItem(Child(*again->roots.at(0), 0)));
  EXPECT_EQ(std::ranges::count_if(crate.brep->Faces(), is_iron), 2);

  const auto loose = Load(Source::File(kModels + "loose.obj"), Everything()).model;
  EXPECT_EQ(WrittenFile(ToParasolid(*loose, options)).Count(NodeType::Edge), 6u);
}

}  // namespace
}  // namespace kvn::kernel
