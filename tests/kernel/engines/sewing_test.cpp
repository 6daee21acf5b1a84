// Bodies that fell apart are sewn, and models know what became of their faces.
#include "kernel/engines/sewing.h"

#include <gmock/gmock.h>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeSphere.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <gp_Pln.hxx>

#include "kernel/engines/mass_properties.h"
#include "kernel/engines/placed_mesh.h"
#include "kernel/geometry/surface.h"
#include "kernel/graphics/tables.h"
#include "kernel/markup/markup.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using Items = std::vector<Ref<RepresentationItem>>;

TopoDS_Shape Brick(double x, double y, double z, gp_Pnt corner = {}) {
  return BRepPrimAPI_MakeBox(corner, x, y, z).Shape();
}

// Its faces share nothing any more.
TopoDS_Shape FallenApart(const TopoDS_Shape& shape) {
  TopoDS_Compound faces;
  BRep_Builder builder;
  builder.MakeCompound(faces);
  // Faces are copied one by one: straight from the explorer they would still share edges and
  // corners with their neighbours.
  for (TopExp_Explorer face(shape, TopAbs_FACE); face.More(); face.Next())
    builder.Add(faces, BRepBuilderAPI_Copy(face.Current()).Shape());
  return faces;
}

Items OneItemForEachFace(const TopoDS_Shape& shape) {
  Items items;
  for (TopExp_Explorer face(FallenApart(shape), TopAbs_FACE); face.More(); face.Next())
    items.push_back(Make<BrepModel>(FromShape(face.Current())));
  return items;
}

// A model with one occurrence of one part. Tests fill part_->items, run Sew and look at what
// stands there afterwards. The part starts with an empty set, which goes when a test assigns other
// items.
class SewingTest : public testing::Test {
 protected:
  SewingTest() {
    part_->items = {set_};
    auto occurrence = Make<ProductOccurrence>();
    occurrence->part = part_;
    model_->roots = {occurrence};
  }
  // One test gives the sink a pointer to its own variable, which must not be read once that test
  // is over.
  ~SewingTest() override { SetProgressSink({}); }

  // ReplaceBodies hands the bodies of the model to the function and puts the results in their
  // place. The sewing itself is called with its namespace, since this method hides it.
  void Sew(double tolerance = 1e-3) {
    ProgressScope progress("", 1);
    ReplaceBodies(
        *model_, true,
        [&](const auto& bodies, ProgressScope& phase) { return kernel::Sew(bodies, {tolerance}, phase, 1); }, progress);
  }
  // Looks only at the items of the part itself; solids within a set are not counted.
  std::vector<BrepModel*> Solids() const {
    std::vector<BrepModel*> solids;
    for (const auto& item : part_->items)
      if (auto* const body = As<BrepModel>(item.get()); body && body->solid) solids.push_back(body);
    return solids;
  }
  static double VolumeOf(const BrepModel& body) { return PropertiesOf(*body.brep).volume.mass; }

  // Hangs a link on the part by way of a new annotation. The indices are a path: face, loop,
  // coedge and, for a vertex, 0 for the start of the edge or 1 for its end. The reference is
  // returned so that a test can read where it leads after sewing. The item has to be a BrepModel.
  ReferenceOnTopology& LinkTo(const RepresentationItem& item, Kind kind, std::vector<uint32_t> indices) {
    auto reference = Make<ReferenceOnTopology>();
    reference->brep = As<BrepModel>(&item)->brep.get();
    reference->item_kind = kind, reference->indices = std::move(indices);
    auto link = Make<MarkupLinkedItem>();
    std::ignore = link->SetTarget(reference.get());
    auto annotation = Make<AnnotationItem>();
    annotation->markup = Make<Markup>();
    annotation->markup->linked_items = {link};
    part_->annotations.push_back(annotation);
    return *reference;
  }

  Ref<ItemSet> set_ = Make<ItemSet>();
  Ref<PartDefinition> part_ = Make<PartDefinition>();
  Ref<ModelFile> model_ = Make<ModelFile>();
};

TEST_F(SewingTest, FacesKeepTheirColoursInTheSolid) {
  part_->items = OneItemForEachFace(Brick(1, 2, 3));
  for (size_t i = 0; i < 6; ++i) SetColor(*part_->items[i], {float(i) / 8, 0, 0});
  // The face's own colour wins over that of its item, so 1 is expected below in place of 5 / 8.
  // Eighths are exact as floats and need no tolerance.
  SetColor(*As<BrepModel>(part_->items[5].get())->brep->Faces()[0], {1, 1, 1});
  Sew();
  ASSERT_EQ(part_->items.size(), 1u);
  ASSERT_EQ(Solids().size(), 1u);
  EXPECT_NEAR(VolumeOf(*Solids()[0]), 6, 1e-9);
  std::vector<float> reds;
  for (uint32_t i = 0; i < 6; ++i)
    reds.push_back(ColorOf(*Tables().StyleAt(Solids()[0]->brep->FaceGraphics(i)->style))->red);
  EXPECT_THAT(reds, testing::UnorderedElementsAre(0, 0.125, 0.25, 0.375, 0.5, 1));
}

TEST_F(SewingTest, LinksLeadToTheSamePlaces) {
  part_->items = OneItemForEachFace(Brick(1, 2, 3));
  struct Case {
    ReferenceOnTopology* face;
    ReferenceOnTopology* edge;
    ReferenceOnTopology* vertex;
    Vec3 normal, middle, point;
  };
  // Gives the same point for either direction of the coedge.
  const auto middle_of = [](const CoEdge& coedge) { return (coedge.Start()->Point() + coedge.End()->Point()) * 0.5; };
  std::vector<Case> cases;
  for (const auto& item : part_->items) {
    const Face& face = *As<BrepModel>(item.get())->brep->Faces()[0];
    const CoEdge& coedge = *face.loops()[0]->coedges()[2];
    // Places are noted as points and directions, because the numbers of faces, loops and edges may
    // change in sewing.
    cases.push_back({&LinkTo(*item, Kind::Face, {0}), &LinkTo(*item, Kind::Edge, {0, 0, 2}),
                     &LinkTo(*item, Kind::UniqueVertex, {0, 0, 2, 1}), face.surface()->Normal({0, 0}),
                     middle_of(coedge), coedge.edge()->end()->Point()});
  }
  const auto link = Make<MarkupLinkedItem>();
  std::ignore = link->SetTarget(part_->items[3].get());
  As<AnnotationItem>(part_->annotations[0].get())->markup->linked_items.push_back(link);
  Sew();
  ASSERT_EQ(Solids().size(), 1u);
  EXPECT_EQ(link->target(), Solids()[0]);
  for (const Case& test : cases) {
    const BrepData* const body = Solids()[0]->brep.get();
    ASSERT_EQ(test.face->brep.get(), body);
    ASSERT_EQ(test.edge->brep.get(), body);
    ASSERT_EQ(test.vertex->brep.get(), body);
    const auto& at = test.edge->indices;
    ASSERT_EQ(at.size(), 3u);
    EXPECT_EQ(at[0], test.face->indices[0]);
    // A cross product of 0 allows the opposite direction too.
    EXPECT_NEAR(Length(Cross(body->Faces()[at[0]]->surface()->Normal({0, 0}), test.normal)), 0, 1e-9);
    const CoEdge& coedge = *body->Faces()[at[0]]->loops()[at[1]]->coedges()[at[2]];
    EXPECT_NEAR(Distance(middle_of(coedge), test.middle), 0, 1e-9);
    ASSERT_EQ(test.vertex->indices.size(), 4u);
    // Which end of the edge it is may have changed, but not the point.
    const Vertex* const end = test.vertex->indices[3] ? coedge.edge()->end() : coedge.edge()->start();
    EXPECT_NEAR(Distance(end->Point(), test.point), 0, 1e-9);
  }
}

// They touch, and share the corners of a face; a third is closed already.
TEST_F(SewingTest, BodiesKeepTheirFacesToThemselves) {
  // The three bricks of the part reach from 0 to 1, 1 to 2 and 2 to 3 in x, so each touches the
  // next along a whole face. Each still has to come out with a volume of 1.
  const Ref<BrepModel> closed = Make<BrepModel>(FromShape(Brick(1, 1, 1, {2, 0, 0})), true);
  std::ignore = set_->Add(Make<BrepModel>(FromShape(FallenApart(Brick(1, 1, 1)))).get());
  set_->set_name("set");
  part_->items = {Make<BrepModel>(FromShape(FallenApart(Brick(1, 1, 1)))),
                  Make<BrepModel>(FromShape(FallenApart(Brick(1, 1, 1, {1, 0, 0})))), closed, set_};
  Sew();
  ASSERT_EQ(Solids().size(), 3u);
  for (const BrepModel* solid : Solids()) EXPECT_NEAR(VolumeOf(*solid), 1, 1e-9);
  EXPECT_EQ(part_->items[2].get(), closed.get());
  const auto* const set = As<ItemSet>(part_->items[3].get());
  // The set is not changed in place: a new one of the same name holds the sewn body, and the old
  // one keeps what it had.
  ASSERT_TRUE(set && set != set_.get());
  EXPECT_EQ(set->name(), "set");
  EXPECT_TRUE(As<BrepModel>(set->items()[0].get())->solid);
  EXPECT_FALSE(As<BrepModel>(set_->items()[0].get())->solid);
}

// An operation that makes copies, whose items have the same positions.
TEST_F(SewingTest, OneBodyStaysOneWhereItHasGaps) {
  TopoDS_Compound corners;  // two faces of each of two bricks
  BRep_Builder builder;
  builder.MakeCompound(corners);
  for (const double x : {0., 10.}) {
    const TopoDS_Shape faces = FallenApart(Brick(1, 2, 3, {x, 0, 0}));
    TopExp_Explorer face(faces, TopAbs_FACE);
    // Takes the first and the third face, which meet in an edge, and skips the second.
    builder.Add(corners, face.Current()), face.Next(), face.Next();
    builder.Add(corners, face.Current());
  }
  part_->items = {Make<BrepModel>(FromShape(corners))};
  Sew();
  ASSERT_EQ(part_->items.size(), 1u);
  const BrepData& body = *As<BrepModel>(part_->items[0].get())->brep;
  EXPECT_EQ(body.Faces().size(), 4u);
  // Each pair of faces has 4 + 4 edges, two of which become one: 7, and 14 for both bricks. They
  // stay in one item though they lie apart.
  EXPECT_EQ(body.Edges().size(), 14u);
}

TEST_F(SewingTest, LinksFollowIntoCopies) {
  const auto brick = Make<BrepModel>(FromShape(Brick(1, 2, 3)), true);
  std::ignore = set_->Add(brick.get());
  part_->items = {set_};
  const ReferenceOnTopology& vertex = LinkTo(*brick, Kind::UniqueVertex, {4, 0, 3, 1});
  const auto link = Make<MarkupLinkedItem>();
  std::ignore = link->SetTarget(set_.get());
  As<AnnotationItem>(part_->annotations[0].get())->markup->linked_items.push_back(link);
  ProgressScope progress("", 1);
  // ReplaceBodies takes other operations than sewing. This one only copies, and HistoryOfCopy
  // relates the old brep to the new one so that links can follow.
  const auto copy = [](const std::vector<BrepModel*>& bodies, ProgressScope&) {
    const Ref<BrepModel> model(As<BrepModel>(DeepCopy(*bodies[0]).get()));
    return NewBodies{{{model, 0}}, {true}, {HistoryOfCopy(*bodies[0]->brep, *model->brep)}};
  };
  ReplaceBodies(*model_, false, copy, progress);
  const auto* const set = As<ItemSet>(part_->items[0].get());
  EXPECT_NE(set->items()[0].get(), brick.get());
  EXPECT_EQ(link->target(), set);
  EXPECT_EQ(vertex.brep.get(), As<BrepModel>(set->items()[0].get())->brep.get());
  // The copy is numbered like its source, so the path stays and only the brep changes.
  EXPECT_THAT(vertex.indices, testing::ElementsAre(4, 0, 3, 1));
}

// The long edge of one face lies on the edges of two others.
TEST_F(SewingTest, EdgesAreCutWhereOthersEnd) {
  const auto add = [&](double x0, double x1, double y0, double y1) {
    part_->items.push_back(Make<BrepModel>(FromShape(BRepBuilderAPI_MakeFace(gp_Pln(), x0, x1, y0, y1).Shape())));
  };
  part_->items.clear();
  add(0, 4, 0, 1), add(0, 2, 1, 2), add(2, 4, 1, 2);
  const Face& face = *As<BrepModel>(part_->items[0].get())->brep->Faces()[0];
  std::vector<ReferenceOnTopology*> edges;
  for (uint32_t i = 0; i < face.loops()[0]->coedges().size(); ++i)
    edges.push_back(&LinkTo(*part_->items[0], Kind::Edge, {0, 0, i}));
  Sew();
  ASSERT_EQ(part_->items.size(), 1u);
  std::vector<size_t> sizes;
  for (const ReferenceOnTopology* edge : edges) sizes.push_back(edge->indices.size());
  // The long edge is now cut at x = 2 and needs two paths of 3 numbers, one behind the other; the
  // other three edges keep one path each.
  EXPECT_THAT(sizes, testing::UnorderedElementsAre(3, 3, 3, 6));
}

// One body has such a face, and is sewn to another afterwards.
TEST_F(SewingTest, FacesWithoutLengthGo) {
  part_->items.clear();
  TopoDS_Compound halves[2];
  for (TopoDS_Compound& half : halves) BRep_Builder().MakeCompound(half);
  int count = 0;
  // Faces go to the halves in turn, 3 to each, so neither can close by itself.
  for (TopExp_Explorer face(FallenApart(Brick(1, 2, 3)), TopAbs_FACE); face.More(); face.Next())
    BRep_Builder().Add(halves[count++ % 2], face.Current());
  // A square of 5e-8, far below the sewing tolerance of 1e-3. It lies apart at x = 5 and must
  // neither stay nor keep the rest from closing.
  BRep_Builder().Add(halves[0], BRepBuilderAPI_MakeFace(gp_Pln(), 5, 5 + 5e-8, 0, 5e-8).Shape());
  for (const TopoDS_Compound& half : halves) part_->items.push_back(Make<BrepModel>(FromShape(half)));
  Sew();
  ASSERT_EQ(Solids().size(), 1u);
  EXPECT_EQ(Solids()[0]->brep->Faces().size(), 6u);
}

TEST_F(SewingTest, ScaledBodiesKeepTheirSize) {
  part_->items = OneItemForEachFace(Brick(1, 2, 3));
  // Twice the size in each direction makes 8 times the volume: 6 * 8 = 48.
  for (const auto& item : part_->items) As<BrepModel>(item.get())->brep->context->scale = 2;
  Sew();
  ASSERT_EQ(Solids().size(), 1u);
  EXPECT_NEAR(VolumeOf(*Solids()[0]), 48, 1e-9);
}

TEST_F(SewingTest, NothingChangesWhenTheHostStopsIt) {
  part_->items = OneItemForEachFace(Brick(1, 2, 3));
  const Items before = part_->items;
  volatile int32_t stop = 1;
  // The sink only points to stop, so setting that to 0 below is enough to let the second run
  // through.
  SetProgressSink({.break_flag = &stop});
  EXPECT_THROW(Sew(), Interrupted);
  EXPECT_EQ(part_->items, before);
  stop = 0;
  Sew();
  EXPECT_EQ(Solids().size(), 1u);
}

TEST_F(SewingTest, WholeSpheresAndToriAreSolids) {
  const auto add = [&](const TopoDS_Shape& shape) {
    // One face alone, without a shell. It closes on itself, so it still has to become a solid.
    part_->items.push_back(Make<BrepModel>(FromShape(TopExp_Explorer(shape, TopAbs_FACE).Current())));
  };
  part_->items.clear();
  add(BRepPrimAPI_MakeSphere(1).Shape()), add(BRepPrimAPI_MakeTorus(5, 1).Shape());
  Sew();
  ASSERT_EQ(Solids().size(), 2u);
  // 4 / 3 pi for the sphere, and 2 pi * pi * 5 for the torus.
  EXPECT_NEAR(VolumeOf(*Solids()[0]), 4.18879, 1e-4);
  EXPECT_NEAR(VolumeOf(*Solids()[1]), 98.6960, 1e-3);
}

// The edges lie on each other; what their faces know of the corners is less exact.
TEST_F(SewingTest, CornersMeetAsFarAsTheyReach) {
  const TopoDS_Shape faces = FallenApart(Brick(1, 2, 3));
  double off = 0;
  // Corners of the first face stay, those of the sixth move by 0.01. That is more than the sewing
  // tolerance, but within the 0.011 given to each corner.
  for (TopExp_Explorer face(faces, TopAbs_FACE); face.More(); face.Next(), off += 0.002) {
    // The map holds each corner once. An explorer would meet it again with the next edge and shift
    // it twice.
    TopTools_IndexedMapOfShape corners;
    TopExp::MapShapes(face.Current(), TopAbs_VERTEX, corners);
    for (int i = 1; i <= corners.Extent(); ++i) {
      const TopoDS_Vertex& corner = TopoDS::Vertex(corners(i));
      BRep_Builder().UpdateVertex(corner, BRep_Tool::Pnt(corner).Translated(gp_Vec(off, 0, 0)), 0.011);
    }
  }
  part_->items = {Make<BrepModel>(FromShape(faces))};
  Sew(1e-3);
  ASSERT_EQ(Solids().size(), 1u);
  EXPECT_NEAR(VolumeOf(*Solids()[0]), 6, 1e-9);
}

// A hollow brick comes as one body: the inner faces bound its void.
TEST_F(SewingTest, InnerShellsAreVoids) {
  TopoDS_Compound faces;
  BRep_Builder builder;
  builder.MakeCompound(faces);
  builder.Add(faces, FallenApart(Brick(3, 3, 3)));
  // These faces look out of the small brick, as built, but have to bound a void: the volume is 27
  // - 1 = 26, not 27 + 1.
  builder.Add(faces, FallenApart(Brick(1, 1, 1, {1, 1, 1})));
  part_->items = {Make<BrepModel>(FromShape(faces))};
  Sew();
  ASSERT_EQ(Solids().size(), 1u);
  EXPECT_NEAR(VolumeOf(*Solids()[0]), 26, 1e-9);
}

}  // namespace
}  // namespace kvn::kernel
