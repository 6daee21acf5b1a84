#include "kernel/walk/node_list.h"

#include <gmock/gmock.h>

#include "kernel/graphics/tables.h"
#include "kernel/markup/view.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {
namespace {

using testing::ElementsAre;
using testing::IsSupersetOf;

template <class T>
Ref<T> Named(const char* name) {
  auto entity = Make<T>();
  entity->set_name(name);
  return entity;
}

// "wheel.2 0 in cart.1 #1": the name, the kind, and the place below the parent.
std::vector<std::string> Texts(const std::vector<ListedNode>& nodes) {
  std::vector<std::string> texts;
  for (const ListedNode& node : nodes) {
    texts.push_back(node.name + ' ' + std::to_string(node.kind));
    if (node.parent != kNoIndex)
      texts.back() += " in " + nodes[node.parent].name + " #" + std::to_string(node.child_index);
  }
  return texts;
}

class NodeListTest : public testing::Test {
 protected:
  NodeListTest() {
    wheel->part = part;
    part->items = {rim};
    cart->AddChild(wheel.get());
    model->roots = {cart};
  }

  Ref<AnnotationItem> Annotate(const char* name) {
    auto annotation = Make<AnnotationItem>();
    annotation->markup = Named<Markup>(name);
    cart->annotations.push_back(annotation);
    return annotation;
  }
  Ref<View> Show(const char* name, const std::vector<Ref<AnnotationEntity>>& annotations) {
    auto view = Named<View>(name);
    view->annotations = annotations;
    cart->views.push_back(view);
    return view;
  }
  std::vector<ListedNode> List() { return ListNodes(*model, &names.emplace(*model), true); }

  Ref<ProductOccurrence> cart = Named<ProductOccurrence>("cart"), wheel = Named<ProductOccurrence>("wheel");
  Ref<PartDefinition> part = Named<PartDefinition>("part");
  Ref<PolyBrepModel> rim = Named<PolyBrepModel>("rim");
  Ref<ModelFile> model = Make<ModelFile>();
  std::optional<NodeNames> names;
};

TEST_F(NodeListTest, MarkupsFollowTheViewsThatShowThem) {
  const auto loose = Annotate("loose"), shown = Annotate("shown");
  Show("all", {shown});
  Show("pmi", {shown})->is_annotation_view = true;
  EXPECT_THAT(Texts(List()),
              ElementsAre(" 0", "cart.1 0 in  #0", "wheel.8 0 in cart.1 #0", "rim.10 1 in wheel.8 #0",
                          "cart.3D PMI.1 0 in cart.1 #1",                                         // alone
                          "cart.PRODUCT VIEWS.1 0 in cart.1 #2",                                  // then the views
                          "cart.PRODUCT VIEWS.ANNOTATIONS VIEWS.1 0 in cart.PRODUCT VIEWS.1 #0",  //
                          "pmi.7 2 in cart.PRODUCT VIEWS.ANNOTATIONS VIEWS.1 #0", "shown.5 2 in cart.3D PMI.1 #0",
                          "all.6 0 in cart.PRODUCT VIEWS.1 #1", "shown.5 2 in cart.3D PMI.1 #0",  //
                          "loose.3 2 in cart.3D PMI.1 #1",                                        // what no view shows
                          "all 4 in  #1", "pmi 4 in  #2"));
}

TEST_F(NodeListTest, ItemsOfASetStandBelowIt) {
  const auto set = Named<ItemSet>("set");
  ASSERT_TRUE(set->Add(rim.get()));
  part->items = {set, Named<PolyBrepModel>("hub")};
  EXPECT_THAT(Texts(List()), ElementsAre(" 0", "cart.1 0 in  #0", "wheel.2 0 in cart.1 #0", "set.4 3 in wheel.2 #0",
                                         "rim.5 1 in set.4 #0", "hub.6 1 in wheel.2 #1"));
}

TEST_F(NodeListTest, WhatSeveralBorrowIsThereForEach) {
  const auto axle = Named<ProductOccurrence>("axle"), front = Named<ProductOccurrence>("front"),
             rear = Named<ProductOccurrence>("rear");
  ASSERT_TRUE(axle->AddChild(wheel.get()));
  ASSERT_TRUE(cart->SetChildren({front.get(), rear.get()}));
  for (const auto& use : {front, rear}) ASSERT_TRUE(use->SetPrototype(axle.get()));
  EXPECT_THAT(Texts(List()), ElementsAre(" 0", "cart.1 0 in  #0", "front.2 0 in cart.1 #0", "wheel.3 0 in front.2 #0",
                                         "rim.5 1 in wheel.3 #0", "rear.6 0 in cart.1 #1", "wheel.7 0 in rear.6 #0",
                                         "rim.9 1 in wheel.7 #0"));
}

TEST_F(NodeListTest, WithoutNamesOfNodesThoseOfTheModelCount) {
  rim->set_name("");
  EXPECT_THAT(Texts(ListNodes(*model, nullptr, false)),
              ElementsAre(" 0", "cart 0 in  #0", "wheel 0 in cart #0", " 1 in wheel #0"));
}

TEST_F(NodeListTest, TwoPiecesOfAMarkupAreNodes) {
  auto drawing = Make<TessellationMarkup>();
  drawing->codes = {0xe00000};
  Annotate("flag")->markup->tessellation = drawing;
  EXPECT_THAT(Texts(List()),
              IsSupersetOf({"flag.3 2 in cart.3D PMI.1 #0", "flag.1.3 2 in flag.3 #0", "flag.2.3 2 in flag.3 #1"}));
}

TEST_F(NodeListTest, TellsHowNodesLook) {
  SetColor(*wheel, {0.25f, 0.5f, 0.125f});
  SetShow(*wheel, false);
  const std::vector<ListedNode> nodes = List();
  const ListedNode& item = nodes[3];
  EXPECT_EQ(item.entity, rim.get());
  EXPECT_FALSE(item.is_visible);
  EXPECT_FALSE(item.has_tessellation);
  EXPECT_FALSE(item.has_material);
  ASSERT_TRUE(Tables().ColorAt(item.style * 3));
  EXPECT_EQ(Tables().ColorAt(item.style * 3)->green, 0.5f);
}

TEST_F(NodeListTest, RemovedOccurrencesAreLeftOutAndNamesakesKeepTheirOwn) {
  wheel->EditGraphics().behaviour |= GraphicsBehaviourRemoved;
  const auto twin = Named<ProductOccurrence>("cart");
  twin->AddChild(Named<ProductOccurrence>("seat").get());
  model->roots.push_back(twin);
  EXPECT_THAT(Texts(ListNodes(*model, nullptr, true)),
              ElementsAre(" 0", "cart 0 in  #0", "cart 0 in  #1", "seat 0 in cart #0"));
  EXPECT_EQ(ListNodes(*model, nullptr, true)[3].parent, 2u);
}

}  // namespace
}  // namespace kvn::kernel
