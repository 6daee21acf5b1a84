/*
 * Follows graphics down a tree of entities and checks which layer, colour, width and visibility
 * come out at the bottom. An Appearance holds what has been settled so far; Below returns the one
 * for the next level and leaves its source unchanged, so several branches can start from the same
 * value. Collect adds references, which change their targets further down. Levels are therefore
 * applied from the root downwards, and the references of an occurrence are collected before its
 * contents are entered.
 */
#include "kernel/graphics/cascade.h"

#include <gmock/gmock.h>

#include "kernel/geometry/surface.h"
#include "kernel/graphics/tables.h"
#include "kernel/model/items.h"
#include "kernel/model/references.h"
#include "kernel/topology/topology.h"

namespace kvn::kernel {
namespace {

constexpr uint16_t kShow = GraphicsBehaviourShow, kShowSon = GraphicsBehaviourShowSonHerit,
                   kShowFather = GraphicsBehaviourShowFatherHerit, kRemoved = GraphicsBehaviourRemoved,
                   kSon = GraphicsBehaviourLayerSonHerit, kFather = GraphicsBehaviourLayerFatherHerit;
constexpr uint16_t kNone = Graphics::kNone;

struct Level {
  uint16_t behaviour;
  uint16_t layer = kNone;
};

Appearance Walk(const std::vector<Level>& levels) {
  Appearance appearance;
  for (const Level& level : levels) {
    // The style stays kNone, so only the layer and the behaviour bits can affect the result.
    const Graphics graphics{level.layer, kNone, level.behaviour};
    appearance = appearance.Below(&graphics);
  }
  return appearance;
}

TEST(Cascade, AValueHoldsUnlessOneAboveIsImposed) {
  // A father bit imposes the value in force at its level, its own or inherited, on the levels
  // below; without a value it imposes nothing. A son bit lets a level keep its own value against
  // that, and the levels below it then get this value: layers 1 (father), 2 (son), 3 end in 2, not
  // 3. Otherwise a level is free to replace what it inherits.
  const struct {
    const char* what;
    std::vector<Level> levels;
    uint16_t layer;
  } cases[] = {
      {"nothing anywhere", {{kShow}, {kShow}}, kNone},
      {"own value", {{kShow, 1}, {kShow, 2}}, 2},
      {"none of its own", {{kShow, 1}, {kShow}}, 1},
      {"imposed from above", {{kShow | kFather, 1}, {kShow, 2}}, 1},
      {"imposed from far above", {{kShow | kFather, 1}, {kShow}, {kShow, 2}}, 1},
      {"it insists", {{kShow | kFather, 1}, {kShow | kSon, 2}}, 2},
      {"it insists on nothing", {{kShow | kFather, 1}, {kShow | kSon}}, 1},
      {"below one that insists", {{kShow | kFather, 1}, {kShow | kSon, 2}, {kShow, 3}}, 2},
      {"no value to impose", {{kShow | kFather}, {kShow, 2}, {kShow, 3}}, 3},
      {"an inherited value is imposed", {{kShow, 1}, {kShow | kFather}, {kShow, 3}}, 1},
      {"another property's bit", {{kShow | GraphicsBehaviourColorFatherHerit, 1}, {kShow, 2}}, 2},
  };
  for (const auto& test : cases) EXPECT_EQ(Walk(test.levels).layer, test.layer) << test.what;
}

TEST(Cascade, WhatIsHiddenHidesEverythingBelow) {
  // A level without the show bit hides what lies below, even entities that are shown themselves,
  // until one insists with its son bit. Removal is a separate result: the last case stays removed
  // while show is true.
  const struct {
    const char* what;
    std::vector<Level> levels;
    bool show, removed;
  } cases[] = {
      {"shown", {{kShow}, {kShow}}, true, false},
      {"hidden itself", {{kShow}, {0}}, false, false},
      {"hidden far above", {{0}, {kShow}, {kShow}}, false, false},
      {"insists on being shown", {{0}, {kShow}, {kShow | kShowSon}}, true, false},
      {"below one that insists", {{0}, {kShow | kShowSon}, {kShow}}, true, false},
      {"shown is imposed", {{kShow | kShowFather}, {0}}, true, false},
      {"shown is imposed, it insists on being hidden", {{kShow | kShowFather}, {kShowSon}}, false, false},
      {"removed stays removed", {{kShow | kRemoved}, {kShow | kShowSon}}, true, true},
  };
  for (const auto& test : cases) {
    const Appearance appearance = Walk(test.levels);
    EXPECT_EQ(appearance.show, test.show) << test.what;
    EXPECT_EQ(appearance.removed, test.removed) << test.what;
  }
}

// Colour, transparency and line width live in one style and cascade on their own.
TEST(Cascade, PropertiesOfAStyleAreIndependent) {
  auto part = Make<ItemSet>(), item = Make<ItemSet>();
  SetColor(*part, {1, 0, 0}, 0.5f);
  SetLineWidth(*part, 2);
  SetColor(*item, {0, 1, 0});
  // Or-ing the bit in keeps the behaviour bits that are already set.
  part->EditGraphics().behaviour |= GraphicsBehaviourLineWidthFatherHerit;
  SetLineWidth(*item, 3);
  const Appearance appearance = Appearance().Below(*part).Below(*item);
  EXPECT_EQ(ColorOf(appearance.style), (Color{0, 1, 0}));
  // The item's colour was set without a transparency, so the part's 0.5 comes through, stored as a
  // byte: 0.5 * 255 = 127.5, rounded to 128.
  EXPECT_EQ(appearance.style.transparency, 128);
  EXPECT_EQ(appearance.style.width, 2);
}

Ref<EntityReference> Override(Object* target, Color color) {
  auto reference = Make<EntityReference>();
  // EXPECT and not ASSERT, since ASSERT returns without a value and this function has a result.
  EXPECT_TRUE(reference->SetTarget(target));
  SetColor(*reference, color);
  return reference;
}

TEST(Cascade, AnOccurrenceChangesSingleEntitiesBelowIt) {
  auto part = Make<ItemSet>(), other = Make<ItemSet>();
  SetColor(*part, {0, 0, 1}, 0.5f);
  SetColor(*other, {0, 0, 1});
  const Ref<EntityReference> inner[] = {Override(part.get(), {0, 1, 0})}, outer[] = {Override(part.get(), {1, 0, 0})};

  Appearance occurrence;
  occurrence.Collect(inner);
  EXPECT_EQ(ColorOf(occurrence.Below(*part).style), (Color{0, 1, 0}));
  EXPECT_EQ(occurrence.Below(*part).style.transparency, 128) << "what the reference leaves open stays";
  EXPECT_EQ(ColorOf(occurrence.Below(*other).style), (Color{0, 0, 1}));
  EXPECT_EQ(ColorOf(Appearance().Below(*part).style), (Color{0, 0, 1})) << "elsewhere the part is as it was";

  Appearance root;
  // Collected from the outside in, as on a walk from the root; the later reference to the same
  // target must not displace the earlier one.
  root.Collect(outer);
  root.Collect(inner);
  EXPECT_EQ(ColorOf(root.Below(*part).style), (Color{1, 0, 0})) << "the outermost occurrence has the last word";
}

TEST(Cascade, AnOccurrenceChangesSingleFacesOfAMesh) {
  auto mesh = Make<PolyBrepModel>();
  auto reference = Make<MarkupLinkedItem>();
  ASSERT_TRUE(reference->SetTarget(mesh.get()));
  reference->mesh_piece = MarkupLinkedItem::Face;
  reference->indices = {1, 3};
  SetColor(*reference, {1, 0, 0});
  const Ref<EntityReference> references[] = {reference};
  Appearance occurrence;
  occurrence.Collect(references);
  const Appearance item = occurrence.Below(*mesh);
  // A reference to single faces must not colour the mesh as a whole.
  EXPECT_EQ(ColorOf(item.style), std::nullopt);
  EXPECT_EQ(ColorOf(item.BelowFace(*mesh, 3, {}).style), (Color{1, 0, 0}));
  // Face 2 lies between 1 and 3: the indices are a list, not a range.
  EXPECT_EQ(ColorOf(item.BelowFace(*mesh, 2, {}).style), std::nullopt);
}

TEST(Cascade, AnOccurrenceChangesSingleFacesOfABody) {
  auto brep = Make<BrepData>();
  auto connex = Make<Connex>();
  auto shell = Make<Shell>();
  for (int i = 0; i < 2; ++i) shell->Add(new Face(new SurfacePlane));
  connex->shells.push_back(shell);
  brep->Add(connex.get());
  auto model = Make<BrepModel>(brep.get());

  auto topology = Make<ReferenceOnTopology>();
  topology->brep = brep.get();
  topology->item_kind = Kind::Face;
  // Counts faces from 0, so this names the second one added above. The override then targets this
  // reference and not the face or the model itself.
  topology->indices = {1};
  const Ref<EntityReference> references[] = {Override(topology.get(), {1, 0, 0})};
  Appearance occurrence;
  occurrence.Collect(references);
  const Appearance item = occurrence.Below(*model);
  EXPECT_EQ(ColorOf(item.Below(*brep->Faces()[1]).style), (Color{1, 0, 0}));
  EXPECT_EQ(ColorOf(item.Below(*brep->Faces()[0]).style), std::nullopt);
  EXPECT_EQ(ColorOf(item.BelowFace(*model, 1, {}).style), (Color{1, 0, 0})) << "the same face of the mesh";
}

}  // namespace
}  // namespace kvn::kernel
