// What readers of assemblies put into occurrences, and how it is found again.
#include "kernel/model/product_occurrence.h"
#include "kernel/drawing/drawing.h"

#include <gtest/gtest.h>
#include <kvnlibs/assembly.h>
#include <kvnlibs/dll.h>

#include "frame/handles.h"
#include "frame/records.h"
#include "kernel/model/constraint.h"
#include "kernel/model/filter.h"
#include "kernel/model/identifier.h"
#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/unloading.h"
#include "kernel/topology/topology.h"

// Designated initialisers are there to leave members out.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace kvn::kernel {
namespace {

using Specific = std::shared_ptr<const ModellerInformation>;
template <class Information>
Specific Known(Information information) {
  return std::make_shared<ModellerInformation>(std::move(information));
}

Ref<ProductOccurrence> InstanceOf(ProductOccurrence& prototype) {
  auto instance = Make<ProductOccurrence>();
  instance->SetPrototype(&prototype);
  return instance;
}

TEST(ProductOccurrenceTest, FindsThePartWhereItIs) {
  const auto with_part = Make<ProductOccurrence>(), file = Make<ProductOccurrence>();
  with_part->part = Make<PartDefinition>();
  file->SetPrototype(with_part.get());
  const auto prototype = Make<ProductOccurrence>();
  prototype->SetExternalData(file.get());
  const auto instance = InstanceOf(*prototype);

  const ProductOccurrence* holder = nullptr;
  EXPECT_EQ(instance->InheritedPart(&holder), with_part->part.get());
  EXPECT_EQ(holder, with_part.get());
  EXPECT_EQ(instance->InheritedExternalData(), file.get());
  EXPECT_EQ(&instance->Definition(), with_part.get());
  // One with children of its own doesn't look into its external data.
  instance->AddChild(Make<ProductOccurrence>().get());
  EXPECT_EQ(instance->InheritedPart(), nullptr);
}

TEST(ProductOccurrenceTest, LayersAreNamedWhereTheFileBegins) {
  const auto root = Make<ProductOccurrence>(), file = Make<ProductOccurrence>(), referring = Make<ProductOccurrence>(),
             leaf = Make<ProductOccurrence>();
  root->layers = {{"outer", 1}};
  file->layers = {{"inner", 1}};
  referring->SetExternalData(file.get());
  root->AddChild(referring.get());
  root->AddChild(leaf.get());
  EXPECT_EQ(leaf->InheritedLayers()[0].name, "outer");
  EXPECT_EQ(referring->InheritedLayers()[0].name, "inner");
  EXPECT_TRUE(Make<ProductOccurrence>()->InheritedLayers().empty());
}

TEST(ProductOccurrenceTest, DeepTreesAreDeletedWithoutADeepStack) {
  const size_t before = heap::LiveCount();
  auto top = Make<ProductOccurrence>();
  for (int i = 0; i < 300000; ++i) {
    auto above = Make<ProductOccurrence>();
    ASSERT_TRUE(i % 2 ? above->AddChild(top.get()) : above->SetPrototype(top.get()));
    top = std::move(above);
  }
  top = nullptr;
  EXPECT_EQ(heap::LiveCount(), before);
}

TEST(ProductOccurrenceTest, IdentifiersNameInstanceAndDefinition) {
  const auto definition = Make<ProductOccurrence>(), instance = InstanceOf(*definition);
  definition->set_ids(0xd, 0);
  EXPECT_EQ(IdentifierOf(*definition), "d");
  instance->set_ids(255, 0);
  EXPECT_EQ(IdentifierOf(*instance), "") << "nothing is known of its source";
  const std::array<uint32_t, 4> class_id{1, 0, 0xab, 4};
  const struct {
    Specific instance, definition;
    const char* identifier;
  } cases[] = {
      {{}, {}, "ff"},
      {Known(UnigraphicsInformation{.instance_tag = 0x2a}), {}, "d_2a"},
      {Known(ProEInformation{.member = 0}), {}, "d"},
      {Known(Catia5Information()), Known(Catia5Information{.class_id = class_id}), "1--ab-4_ff"},
      {Known(Catia5Information()), Known(InventorInformation{.class_id = class_id}), "d_ff"},
      {Known(InventorInformation()), Known(InventorInformation{.class_id = class_id}), "1--ab-4_ff"},
  };
  for (const auto& [own, defined, identifier] : cases) {
    instance->EditInformation().specific = own;
    definition->EditInformation().specific = defined;
    EXPECT_EQ(IdentifierOf(*instance), identifier);
  }
}

TEST(ProductOccurrenceTest, DeepCopiesPointAtTheirOwnContent) {
  const auto brep = Make<BrepData>();
  const auto item = Make<BrepModel>(brep);
  const auto source = Make<ProductOccurrence>(), below = Make<ProductOccurrence>();
  below->part = Make<PartDefinition>();
  below->part->items.push_back(item);
  source->AddChild(below.get());
  const auto face = Make<ReferenceOnTopology>();
  face->brep = brep.get();
  for (Object* target : std::initializer_list<Object*>{item.get(), face.get(), brep.get()}) {
    auto reference = Make<EntityReference>();
    ASSERT_TRUE(reference->SetTarget(target));
    source->entity_references.push_back(reference);
  }
  const auto filter = Make<Filter>();
  filter->entities = {below.get()};
  source->display_filters.push_back(filter);
  auto constraint = Make<Constraint>();
  constraint->linked_items = {Make<ConstraintLinkedItem>()};
  constraint->linked_items[0]->occurrence = below.get();
  source->constraints = {Make<ConstraintGroup>()};
  source->constraints[0]->groups = {Make<ConstraintGroup>()};
  source->constraints[0]->groups[0]->constraints = {constraint};
  ProEInformation exploded;
  exploded.exploded_products = {below.get()};
  source->EditInformation().specific = std::make_shared<ModellerInformation>(exploded);

  const auto copy = DeepCopy(*source);
  ASSERT_EQ(copy->children().size(), 1u);
  const Ref<ProductOccurrence> copy_below = copy->children()[0];
  const auto* const copied = As<BrepModel>(copy_below->part->items[0].get());
  ASSERT_TRUE(copied && copied != item.get() && copied->brep && copied->brep.get() != brep.get());
  EXPECT_EQ(copy->entity_references[0]->target(), copied);
  const auto* const copied_face = As<ReferenceOnTopology>(copy->entity_references[1]->target());
  ASSERT_TRUE(copied_face);
  EXPECT_EQ(copied_face->brep.get(), copied->brep.get());
  EXPECT_EQ(copy->entity_references[2]->target(), copied->brep.get());
  EXPECT_EQ(copy->display_filters[0]->entities[0].get(), copy_below.get());
  EXPECT_EQ(copy->constraints[0]->groups[0]->constraints[0]->linked_items[0]->occurrence.get(), copy_below.get());
  const auto exploded_of = [](const ProductOccurrence& occurrence) {
    return occurrence.information()->Specific<ProEInformation>()->exploded_products[0].get();
  };
  EXPECT_EQ(exploded_of(*copy), copy_below.get());
  EXPECT_EQ(exploded_of(*source), below.get());
}

TEST(ProductOccurrenceTest, UnloadsOnlyWhatCanBeLoadedAgain) {
  const auto occurrence = Make<ProductOccurrence>();
  occurrence->part = Make<PartDefinition>();
  EXPECT_FALSE(occurrence->Unload());
  occurrence->EditInformation().modeller = 5;
  occurrence->flags = ProductTerminal;
  EXPECT_FALSE(occurrence->Unload());
  EXPECT_TRUE(occurrence->part);
  occurrence->flags = 0;
  occurrence->part->drawings = {Make<DrawingModel>()};
  EXPECT_FALSE(occurrence->Unload()) << "loads bring no drawings back";
  occurrence->part->drawings.clear();
  EXPECT_TRUE(occurrence->Unload());
  EXPECT_FALSE(occurrence->part);
  EXPECT_EQ(occurrence->read_mode, ReadMode::AssemblyTree);
}

// What others show too stays with them.
TEST(ProductOccurrenceTest, UnloadedOccurrencesKeepTheirNamesOnly) {
  const auto wheel = Make<ProductOccurrence>(), left = Make<ProductOccurrence>(), right = Make<ProductOccurrence>();
  wheel->set_name("wheel");
  wheel->part = Make<PartDefinition>();
  for (const auto& use : {left, right}) use->SetPrototype(wheel.get());
  DropContent(*left);
  EXPECT_FALSE(left->InheritedPart());
  EXPECT_EQ(left->ShownName(), "wheel");
  EXPECT_EQ(right->InheritedPart(), wheel->part.get());
  EXPECT_EQ(left->read_mode, ReadMode::AssemblyTree);
}

// The information of each modeller reaches hosts through a function of its own.
class ModellerInformationTest : public testing::Test {
 protected:
  void SetUp() override { KVNDllInitialize(24, 0); }
  void TearDown() override { KVNDllTerminate(); }

  template <class D, class Information>
  void Read(KVNResultCode (*get)(KVNEntityHandle, D*), Information information, void (*check)(const D&)) {
    const auto occurrence = Make<ProductOccurrence>();
    occurrence->EditInformation().specific = Known(std::move(information));
    D data = Prepared<D>();
    ASSERT_EQ(get(HandleOf(occurrence), &data), KVN_SUCCESS);
    check(data);
    EXPECT_EQ(get(nullptr, &data), KVN_SUCCESS);

    occurrence->information()->specific = nullptr;
    D other = Prepared<D>();
    ASSERT_EQ(get(HandleOf(occurrence), &other), KVN_SUCCESS);
    const D zeroed = Prepared<D>();
    EXPECT_EQ(std::memcmp(&other, &zeroed, sizeof other), 0) << "the occurrence comes from another modeller";
  }
};

TEST_F(ModellerInformationTest, ReachesTheHost) {
  Read(
      KVNAsmProductOccurrenceGetSLW,
      SolidWorksInformation{.configuration_name = "Default", .attachments = {{.item = 3, .path = {"a", "b"}}}},
      +[](const KVNAsmProductOccurrenceSLWData& data) {
        EXPECT_STREQ(data.m_pcCfgName, "Default");
        EXPECT_EQ(data.m_pcNodeSlwID, nullptr);
        ASSERT_EQ(data.m_uiAttachmentsSize, 1u);
        EXPECT_EQ(data.m_psAttachments[0].m_iRiIndex, 3);
        EXPECT_STREQ(data.m_psAttachments[0].m_ppcPathInAssembly[1], "b");
      });
  Read(
      KVNAsmProductOccurrenceGetCat, Catia4Information{.file_type = 7, .model = "wing"},
      +[](const KVNAsmProductOccurrenceCatData& data) {
        EXPECT_EQ(data.m_eCatiaFileType, 7u);
        EXPECT_STREQ(data.m_pcModelName, "wing");
      });
  Read(
      KVNAsmProductOccurrenceGetCV5, Catia5Information{.class_id = {1, 2, 3, 4}, .from_part = true},
      +[](const KVNAsmProductOccurrenceCV5Data& data) {
        EXPECT_EQ(data.m_auiClsid[3], 4u);
        EXPECT_EQ(data.m_bFromCATPart, 1);
      });
  Read(
      KVNAsmProductOccurrenceGetUg,
      UnigraphicsInformation{.promoted_bodies = {{9, {1, 2}}, {4, {5, 6}}}, .children = {{"BODY", {7, 8}}}},
      +[](const KVNAsmProductOccurrenceUgData& data) {
        ASSERT_EQ(data.m_uiPromotedBodiesSize, 2u);
        EXPECT_EQ(data.m_psPromotedBodies[0].m_uiTag, 4u) << "in the order of their tags";
        EXPECT_EQ(data.m_psPromotedBodies[0].m_uiBodyId, 6u);
        ASSERT_EQ(data.m_uiChildrenByRefsetSize, 1u);
        EXPECT_STREQ(data.m_psChildrenByRefset[0].m_pcRefset, "BODY");
        EXPECT_EQ(data.m_psChildrenByRefset[0].m_puiIds[1], 8u);
        EXPECT_EQ(data.m_uiSolidsByRefsetSize, 0u);
      });
  const auto exploded = Make<ProductOccurrence>();
  Read(
      KVNAsmProductOccurrenceGetProe,
      ProEInformation{.accuracy = 0.01, .transformation = Frame(), .exploded_products = {exploded.get()}},
      +[](const KVNAsmProductOccurrenceProeData& data) {
        EXPECT_EQ(data.m_dAccuracy, 0.01);
        ASSERT_TRUE(data.m_pTransformation);
        EXPECT_EQ(data.m_pTransformation->m_sYAxis.m_dY, 1);
        ASSERT_EQ(data.m_uiExplodedProductsSize, 1u);
        EXPECT_TRUE(Find<ProductOccurrence>(data.m_ppExplodedProducts[0]));
      });
  Read(
      KVNAsmProductOccurrenceGetInv, InventorInformation{.file_type = 2, .flexible_occurrences = {5}},
      +[](const KVNAsmProductOccurrenceInvData& data) {
        EXPECT_EQ(data.m_eType, 2u);
        ASSERT_EQ(data.m_uiFlexibleOccurrenceIDsSize, 1u);
        EXPECT_EQ(data.m_puiFlexibleOccurrenceIDs[0], 5u);
      });
  Read(
      KVNAsmProductOccurrenceGetJT, JtInformation{12},
      +[](const KVNAsmProductOccurrenceJTData& data) { EXPECT_EQ(data.m_usValidDisplayFields, 12); });
}

}  // namespace
}  // namespace kvn::kernel
