// Parts look as their bodies did in the model, and healing leaves them whole.
#include "kernel/engines/modeller_session.h"

#include <gmock/gmock.h>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <BRepPrimAPI_MakeTorus.hxx>
#include <BRep_Builder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>
#include <set>

#include "kernel/engines/mass_properties.h"
#include "kernel/geometry/error.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/place.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/tessellation/triangles.h"
#include "kernel/thread_face.h"
#include "kernel/topology/shape.h"

namespace kvn::kernel {
namespace {

using Tag = ModellerSession::Tag;

Ref<BrepModel> Solid(const TopoDS_Shape& shape) { return Make<BrepModel>(FromShape(shape), true); }

Graphics Looking(float red, uint16_t behaviour = GraphicsBehaviourShow) {
  Graphics graphics;
  graphics.style = StyleOf({red, 0, 0}, 1);
  graphics.behaviour = behaviour;
  return graphics;
}

class ModellerSessionTest : public testing::Test {
 protected:
  // Each NewParts is kept in parts_ until the test ends. The tag returned is that of the one item
  // added.
  Tag Add(RepresentationItem& item, const Place& place = {}) {
    parts_.push_back(session_.Add({{&item, place, 1, ""}}, progress_, 1));
    return parts_.back().tags()[0];
  }
  ModellerSession::Changes Heal(Tag part) { return session_.Heal({part}, progress_, 1); }
  // Asks the session each time. Call this again after Heal instead of keeping a reference from
  // before.
  const BrepData& BodyOf(Tag part) const { return *As<BrepModel>(session_.ItemOf(part))->brep; }

  // The one current session serves all tests here, so none may count on particular tag values.
  ModellerSession& session_ = ModellerSession::Current();
  ProgressScope progress_{"", 1};
  std::vector<ModellerSession::NewParts> parts_;
};

// Finds the face's own graphics, in the brep or, for a mesh, in the first style of its face, and
// lets look combine them with what stands above. The face number has to exist in the item.
Style StyleOfFace(RepresentationItem& item, const Appearance& look, uint32_t face) {
  Graphics own;
  if (const auto* const model = As<BrepModel>(&item)) {
    if (const Graphics* const graphics = model->brep->FaceGraphics(face)) own = *graphics;
  } else {
    const TessellationFace& mesh = As<Tessellation3D>(item.tessellation())->faces[face];
    own = GraphicsOf(mesh, mesh.styles.empty() ? Graphics::kNone : mesh.styles[0]);
  }
  return look.BelowFace(item, face, own).style;
}

constexpr uint16_t kShow = GraphicsBehaviourShow, kImposes = kShow | GraphicsBehaviourColorFatherHerit,
                   kInsists = kShow | GraphicsBehaviourColorSonHerit;

// What stands above a body has a colour and recolours one of its faces.
TEST_F(ModellerSessionTest, LooksStayTheSame) {
  const auto solid = Solid(BRepPrimAPI_MakeBox(1, 2, 3).Shape());
  solid->brep->SetFaceGraphics(1, Looking(0.1f));
  solid->brep->SetFaceGraphics(2, Looking(0.2f, kInsists));
  const auto mesh = Make<PolyBrepModel>();
  mesh->SetTessellation(solid->tessellation()->Clone());

  // Face 3 is addressed in two ways: in the solid through a reference into its brep, in the mesh
  // by mesh_piece and a number. Faces 1 and 2 of the solid were given looks of their own.
  const auto face = Make<ReferenceOnTopology>();
  face->brep = Weak<BrepData>(solid->brep.get()), face->item_kind = Kind::Face, face->indices = {3};
  const auto of_solid = Make<MarkupLinkedItem>(), of_mesh = Make<MarkupLinkedItem>();
  ASSERT_TRUE(of_solid->SetTarget(face.get()) && of_mesh->SetTarget(mesh.get()));
  of_mesh->mesh_piece = MarkupLinkedItem::Face, of_mesh->indices = {3};

  for (const uint16_t above : {kShow, kImposes}) {
    for (const uint16_t recoloured : {uint16_t{0}, kShow, kInsists}) {  // 0: not at all
      ProductOccurrence occurrence;
      occurrence.EditGraphics() = Looking(0.5f, above);
      of_solid->EditGraphics() = of_mesh->EditGraphics() = Looking(0.9f, recoloured);
      if (recoloured) occurrence.entity_references = {of_solid, of_mesh};
      for (RepresentationItem* const item : std::vector<RepresentationItem*>{solid.get(), mesh.get()}) {
        const Place place = Place().Below(occurrence).Below(*item);
        // The part is judged with an empty Appearance, the item with that of its place. They agree
        // only if the part itself holds what came from above, and the copy shows that this travels
        // with the item.
        const Ref<RepresentationItem> part = DeepCopy(*session_.ItemOf(Add(*item, place)));
        for (uint32_t i = 0; i < 6; ++i)
          EXPECT_EQ(StyleOfFace(*part, Appearance().Below(*part), i), StyleOfFace(*item, place.appearance, i))
              << "face " << i << ", " << above << ", " << recoloured;
      }
    }
  }
}

TopoDS_Shape CylinderInHalves() {
  // The second half starts at -X, so the two together close the full turn.
  const gp_Ax2 axes(gp_Pnt(), gp::DZ()), turned(gp_Pnt(), gp::DZ(), -gp::DX());
  return BRepAlgoAPI_Fuse(BRepPrimAPI_MakeCylinder(axes, 1, 2, M_PI).Shape(),
                          BRepPrimAPI_MakeCylinder(turned, 1, 2, M_PI).Shape())
      .Shape();
}

TEST_F(ModellerSessionTest, NeighboursOnOneSurfaceBecomeOne) {
  const auto halves = Solid(CylinderInHalves());
  ASSERT_EQ(halves->brep->Faces().size(), 6u);
  const Tag part = Add(*halves);
  // A copy, since Heal changes what belongs to the part.
  const std::vector<Tag> before = session_.TagsOf(part);
  const ModellerSession::Changes changes = Heal(part);
  // Two halves each of side, top and bottom become one: 6 faces turn into 3, and the volume stays
  // at pi * 1 * 1 * 2.
  EXPECT_EQ(BodyOf(part).Faces().size(), 3u);
  EXPECT_NEAR(PropertiesOf(BodyOf(part), {}, 1).volume.mass, 2 * M_PI, 1e-6);
  const std::vector<Tag>& after = session_.TagsOf(part);
  EXPECT_EQ(after[0], part);
  // Each face lives on: under its own number, or in the neighbour that it was joined with.
  std::set<Tag> successors;
  for (const Tag tag : before) {
    const auto change = changes.find(tag);
    // A tag without an entry in changes lives on as itself.
    const std::vector<Tag> now = change == changes.end() ? std::vector{tag} : change->second;
    // Entry 0 is the part and 1 to 6 are its faces, each of which must have exactly one successor.
    // Higher tags, of edges and the like, may have none or several.
    EXPECT_TRUE(tag > before[6] || now.size() == 1);
    successors.insert(now.begin(), now.end());
  }
  EXPECT_EQ(successors, std::set(after.begin(), after.end())) << "edges, loops and all else come from somewhere too";
  EXPECT_TRUE(Heal(part).empty()) << "nothing is left to do";
}

// They share the work, and nothing else.
TEST_F(ModellerSessionTest, PartsOfOneBodyKeepTheirOwnPlacesAndNumbers) {
  const auto halves = Solid(CylinderInHalves());
  Place there;
  there.placement.m[12] = 5;
  const auto parts = session_.Add({{halves.get(), {}, 1, "here"}, {halves.get(), there, 1, "there"}}, progress_, 1);
  session_.Heal(parts.tags(), progress_, 1);
  std::vector<Tag> all;
  for (const Tag part : parts.tags()) {
    EXPECT_EQ(BodyOf(part).Faces().size(), 3u);
    all.insert(all.end(), session_.TagsOf(part).begin(), session_.TagsOf(part).end());
  }
  std::ranges::sort(all);
  // No tag occurs twice, though both parts come from one body and were healed in one call. Once
  // sorted, equal tags would stand side by side.
  EXPECT_EQ(std::ranges::adjacent_find(all), all.end());
  const RepresentationItem& second = *session_.ItemOf(parts.tags()[1]);
  EXPECT_EQ(second.name(), "there");
  EXPECT_EQ(second.coordinate_system()->transformation->ToMatrix().m[12], 5);
}

TEST_F(ModellerSessionTest, WhatLooksDifferentStaysApart) {
  const auto halves = Solid(CylinderInHalves());
  uint32_t side = 0;
  while (halves->brep->Faces()[side]->surface()->kind() != Kind::SurfaceCylinder) ++side;
  halves->brep->SetFaceGraphics(side, Looking(0.5f));
  const Tag part = Add(*halves);
  Heal(part);
  // Only the flat halves join. Those of the side differ in colour, so 2 + 2 = 4 faces remain.
  EXPECT_EQ(BodyOf(part).Faces().size(), 4u);
}

// Open CASCADE never ended when it made one of more than a turn.
TEST_F(ModellerSessionTest, ThreadsAreJoinedTurnByTurn) {
  constexpr int kHalves = 7;
  BRepBuilderAPI_Sewing sewing;
  // Seven half turns that follow each other: the first argument swaps between 0 and pi, the third
  // rises by 0.16 pi each time.
  for (int i = 0; i < kHalves; ++i) sewing.Add(PieceOfThread(i % 2 * M_PI, M_PI, 0.16 * M_PI * i));
  sewing.Perform();
  const Ref<BrepModel> thread = Make<BrepModel>(FromShape(sewing.SewedShape()), false);
  ASSERT_EQ(thread->brep->Faces().size(), size_t{kHalves});
  const double area = PropertiesOf(*thread->brep, {}, 1).surface.mass;
  const Tag part = Add(*thread);
  Heal(part);
  // Three and a half turns: three faces of a full turn and one of half a turn.
  EXPECT_EQ(BodyOf(part).Faces().size(), 4u);
  EXPECT_NEAR(PropertiesOf(BodyOf(part), {}, 1).surface.mass, area, 1e-6 * area);
}

TEST_F(ModellerSessionTest, NoFaceIsLost) {
  const auto solid = Solid(BRepPrimAPI_MakeBox(1, 2, 3).Shape());
  // A face without a surface makes Heal throw, and the part has to keep all six faces
  // nevertheless.
  solid->brep->Faces()[2]->SetSurface(nullptr);
  const Tag part = Add(*solid);
  EXPECT_THROW(Heal(part), GeometryError);
  EXPECT_EQ(BodyOf(part).Faces().size(), 6u);
}

TEST_F(ModellerSessionTest, FaultsAreMended) {
  TopoDS_Shell shell;
  TopoDS_Solid solid;
  BRep_Builder builder;
  builder.MakeShell(shell), builder.MakeSolid(solid);
  bool is_first = true;
  // Only the first face is turned over, as exchange gives true just once.
  for (TopExp_Explorer face(BRepPrimAPI_MakeBox(1, 2, 3).Shape(), TopAbs_FACE); face.More(); face.Next())
    builder.Add(shell, std::exchange(is_first, false) ? face.Current().Reversed() : face.Current());
  builder.Add(solid, shell);
  const Tag part = Add(*Solid(solid));
  // Makes sure that the volume is off beforehand; otherwise the test would pass even if Heal did
  // nothing.
  ASSERT_GT(std::abs(PropertiesOf(BodyOf(part), {}, 1).volume.mass - 6), 0.1);
  Heal(part);
  EXPECT_NEAR(PropertiesOf(BodyOf(part), {}, 1).volume.mass, 6, 1e-9);
  EXPECT_EQ(BodyOf(part).Faces().size(), 6u);
}

}  // namespace
}  // namespace kvn::kernel
