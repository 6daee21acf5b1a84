// Feature trees, constraints and publications, as hosts read them from models of readers, and from PRC files.
#include "kernel/features/feature.h"

#include <gmock/gmock.h>

#include <span>

#include "frame/handles.h"
#include "host.h"
#include "kernel/formats/prc/prc.h"
#include "kernel/model/constraint.h"
#include "kernel/model/items.h"
#include "kernel/model/model_file.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"
#include "kernel/model/publication.h"

namespace kvn::test {
namespace {

using kernel::Make;
using kernel::ProductOccurrence;
using kernel::Ref;
using testing::ElementsAre;

// Each test sees its model as it was made, and as it comes back from a file.
class DesignTest : public HostTest, public testing::WithParamInterface<bool> {
 protected:
  // The root has two uses of an assembly, whose two components are a bolt and a plate.
  void SetUp() override {
    // The base is set up first, since the model objects below are made on top of it.
    HostTest::SetUp();
    made = Make<kernel::ModelFile>();
    made->roots.push_back(Make<ProductOccurrence>());
    // The assembly is not put below the root itself. Only the prototype links of left and right
    // lead to it, so what a test adds to the assembly has to show up under both uses.
    assembly = Make<ProductOccurrence>();
    for (const char* name : {"bolt", "plate"}) {
      auto component = Make<ProductOccurrence>();
      component->set_name(name);
      assembly->AddChild(component.get());
    }
    for (const char* name : {"left", "right"}) {
      auto use = Make<ProductOccurrence>();
      use->set_name(name);
      use->SetPrototype(assembly.get());
      made->roots[0]->AddChild(use.get());
    }
    system = Make<kernel::CoordinateSystem>();
    system->set_name("axes");
    // The part hangs on the plate, component 1, and holds the axes, so links to the part or to the
    // system can both be made with component 1.
    part = Make<kernel::PartDefinition>();
    part->items.push_back(system);
    assembly->children()[1]->part = part;
  }
  void TearDown() override {
    // The members let go of their model objects before the base is torn down.
    made = read = nullptr;
    assembly = nullptr, system = nullptr, part = nullptr;
    HostTest::TearDown();
  }

  // What hosts see of the model.
  const ProductOccurrence& Use(size_t i) {
    if (!GetParam()) return *made->roots[0]->children()[i];
    // The model is written and read back on the first call only, and the result is kept for later
    // calls. A test must therefore finish changing made before it calls Use; a later change would
    // be seen in the run on the model as made but be missing from the run on the file.
    if (!read) {
      read = Make<kernel::ModelFile>();
      ReadPrc(kernel::Source::Memory("model.prc", WritePrc(*made)), {}, *read);
    }
    return *read->roots[0]->children()[i];
  }

  // Fills a prepared struct through a getter and checks that it succeeds. What the getter put into
  // the struct stays with the caller, who gives it back by calling the same getter with a null
  // entity.
  template <class D>
  D GetFrom(KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle entity) {
    D data = Prepared<D>();
    EXPECT_EQ(get(entity, &data), KVN_SUCCESS);
    return data;
  }
  // A handle for which no entity is found gives the word "null", so a failed lookup shows up as a
  // readable mismatch instead of a crash. An entity without a name gives an empty string.
  std::string NameOf(KVNEntityHandle entity) {
    const auto* const object = Find<kernel::Entity>(entity);
    return object ? object->name() : "null";
  }
  std::vector<std::string> NamesOf(std::span<const KVNEntityHandle> entities) {
    std::vector<std::string> names;
    for (KVNEntityHandle entity : entities) names.push_back(NameOf(entity));
    return names;
  }

  // The component is an index into the children of the assembly: 0 is the bolt, 1 the plate. The
  // target says which element is meant and the occurrence in which component, so two links with
  // one target can still mean different components. A null target has to be accepted too.
  template <class L>
  Ref<L> LinkTo(kernel::Object* target, size_t component, uint32_t flags = 0) {
    auto link = Make<L>();
    EXPECT_TRUE(link->SetTarget(target));
    link->occurrence = assembly->children()[component].get();
    link->flags = flags;
    return link;
  }
  Ref<kernel::ReferenceOnCsysItem> SecondAxis() {
    auto axis = Make<kernel::ReferenceOnCsysItem>();
    axis->coordinate_system = system.get();
    axis->index = 2;
    return axis;
  }

  // In runs on the model as made, read stays null, because Use then answers from made.
  Ref<kernel::ModelFile> made, read;
  Ref<ProductOccurrence> assembly;
  Ref<kernel::CoordinateSystem> system;
  Ref<kernel::PartDefinition> part;
};

// The alternative passed as values settles which kind of data the feature holds, so callers spell
// out the type: int32_t for an enumerated value, a vector for doubles, integers or strings, and {}
// for a feature with no value of its own.
Ref<kernel::Feature> FeatureOf(kernel::FeatureType type, const char* text, decltype(kernel::Feature::values) values) {
  auto feature = Make<kernel::Feature>();
  feature->type = type;
  feature->type_text = text;
  feature->values = std::move(values);
  return feature;
}

// Builds the nest from the inside out (values, hole, definition, tree, part), then walks it from
// the outside in through the host functions, each step taking its handle from the struct filled
// before.
TEST_P(DesignTest, FeatureTreesAreReadDownToTheirValues) {
  auto hole = FeatureOf({8, 5, 3}, "HoleFeature", {});
  hole->set_name("hole");
  auto values = Make<kernel::FeatureParameter>();
  values->type = 8;
  // The checks below pick these by position. 0 and 1 are enumerated values with a word, 6 is one
  // without; 2 to 5 are doubles, integers, strings and an empty list. Position 3 has an empty
  // type, position 4 an empty type text.
  values->features = {FeatureOf({3, 1, 0}, "Kind", int32_t{20}),
                      FeatureOf({3, 7, 0}, "Limit", int32_t{2}),
                      FeatureOf({5, 12, 0}, "Radius", std::vector<double>{2.5, 3}),
                      FeatureOf({}, "Count", std::vector<int32_t>{-4}),
                      FeatureOf({1, 1, 0}, "", std::vector<std::string>{"M5", "left"}),
                      FeatureOf({1, 1, 0}, "None", std::vector<double>{}),
                      FeatureOf({3, 7, 0}, "Limit", int32_t{-1})};
  hole->parameters.push_back(values);
  hole->linked_items = {LinkTo<kernel::FeatureLinkedItem>(SecondAxis().get(), 1, 0b0110)};
  hole->geometry.emplace_back(system.get());
  auto definition = Make<kernel::FeatureParameter>();
  definition->type = 9;
  definition->features.push_back(hole);
  auto tree = Make<kernel::FeatureTree>();
  tree->parameters.push_back(definition);
  tree->internal_geometry.push_back(Make<kernel::DirectionItem>());
  // The tree refers back to the part that holds it, and the host must then get the very handle it
  // started from.
  tree->others.emplace_back(part.get());
  part->feature_trees.push_back(tree);

  // The use was given no children of its own, so the plate is reached through those it inherits
  // from the assembly.
  const KVNEntityHandle shown = HandleOf(Use(0).InheritedChildren()[1]->part);
  uint32_t count = 0;
  // With a null array the call gives the count alone; the second call fills the array as well.
  EXPECT_EQ(api.KVNAsmPartDefinitionFeatureTreesGet(shown, &count, nullptr), KVN_SUCCESS);
  ASSERT_EQ(count, 1u);
  KVNEntityHandle* trees = nullptr;
  ASSERT_EQ(api.KVNAsmPartDefinitionFeatureTreesGet(shown, &count, &trees), KVN_SUCCESS);
  auto root = GetFrom(api.KVNFRMTreeGet, trees[0]);
  EXPECT_EQ(root.m_uiInternalGeomsSize, 1u);
  ASSERT_EQ(root.m_uiOtherEntitiesSize, 1u);
  EXPECT_EQ(root.m_ppOtherEntities[0], shown);

  auto parameter = GetFrom(api.KVNFRMParameterGet, root.m_ppParameters[0]);
  EXPECT_EQ(parameter.m_eType, 0u) << "no such type";
  const KVNEntityHandle feature = parameter.m_ppFeatures[0];
  auto data = GetFrom(api.KVNFRMFeatureGet, feature);
  // The stored numbers are not the ones hosts see: the triple 8, 5, 3 comes out as family 10, type
  // 4 and sub kind 2.
  EXPECT_EQ(data.m_sType.m_eFamily, 10u);
  EXPECT_EQ(data.m_sType.m_uiType, 4u);
  EXPECT_EQ(data.m_sType.m_eSubKind, 2u);
  // The hole was made with {} and has only parameters below it, hence data type 0.
  EXPECT_EQ(data.m_eDataType, 0u);
  EXPECT_EQ(data.m_bHasGeomEntities, 1);
  KVNFRMGeomEntitiesData made_by{};
  ASSERT_EQ(api.KVNFRMGeomEntitiesExtract(feature, &made_by), KVN_SUCCESS);
  EXPECT_THAT(NamesOf({made_by.m_ppEntities, made_by.m_uiEntitiesSize}), ElementsAre("axes"));

  const auto link = GetFrom(api.KVNFRMLinkedItemGet, data.m_ppLinkedItems[0]);
  // Stored flags of 0b0110 are seen by hosts as type 2.
  EXPECT_EQ(link.m_eType, 2u);
  EXPECT_EQ(NameOf(link.m_pTargetProductOccurrence), "plate");
  const auto axis = GetFrom(api.KVNMiscReferenceOnCsysItemGet, link.m_pReference);
  EXPECT_EQ(axis.m_usIndex, 2);

  auto inner = GetFrom(api.KVNFRMParameterGet, data.m_ppParameters[0]);
  ASSERT_EQ(inner.m_uiFeaturesSize, 7u);
  const KVNEntityHandle* const features = inner.m_ppFeatures;
  int32_t value = 0;
  char* name = nullptr;
  EXPECT_EQ(api.KVNFRMEnumDataGet(features[0], &value, &name), KVN_SUCCESS);
  EXPECT_EQ(value, KVNEFRMFeatureType_HOLE);
  EXPECT_STREQ(name, "HOLE");
  // Gives the first word back before the next call overwrites the pointer to it.
  api.KVNFRMEnumDataGet(nullptr, nullptr, &name);
  EXPECT_EQ(api.KVNFRMEnumDataGet(features[1], &value, &name), KVN_SUCCESS);
  EXPECT_EQ(value, KVNEFRMThreadLimitType_V_START) << "models count these otherwise";
  EXPECT_STREQ(name, "V_START");
  api.KVNFRMEnumDataGet(nullptr, nullptr, &name);
  EXPECT_EQ(api.KVNFRMEnumDataGet(features[6], &value, &name), KVN_SUCCESS);
  EXPECT_EQ(value, 0) << "no word";
  // Radius holds doubles, so asking it for an enumerated value ends in KVN_ERROR. The getter for
  // doubles answers the wrong kind differently, with KVN_INVALID_ENTITY_TYPE, as Count shows
  // below.
  EXPECT_EQ(api.KVNFRMEnumDataGet(features[2], &value, nullptr), KVN_ERROR);

  auto doubles = GetFrom(api.KVNFRMDoubleDataGet, features[2]);
  EXPECT_THAT(std::span(doubles.m_pdValues, doubles.m_uiValuesSize), ElementsAre(2.5, 3));
  auto integers = GetFrom(api.KVNFRMIntegerDataGet, features[3]);
  EXPECT_THAT(std::span(integers.m_piValues, integers.m_uiValuesSize), ElementsAre(-4));
  auto strings = GetFrom(api.KVNFRMStringDataGet, features[4]);
  ASSERT_EQ(strings.m_uiValuesSize, 2u);
  EXPECT_STREQ(strings.m_ppcValues[1], "left");
  // An empty list is still a list of doubles: the call succeeds with size 0.
  EXPECT_EQ(GetFrom(api.KVNFRMDoubleDataGet, features[5]).m_uiValuesSize, 0u);
  EXPECT_EQ(api.KVNFRMDoubleDataGet(features[3], &doubles), KVN_INVALID_ENTITY_TYPE);

  auto untyped = Prepared<KVNFRMFeatureData>();
  // A number set beforehand shows whether the call writes the field at all.
  untyped.m_sType.m_eFamily = 77;
  EXPECT_EQ(api.KVNFRMFeatureGet(features[4], &untyped), KVN_SUCCESS);
  EXPECT_EQ(untyped.m_sType.m_eFamily, 77u) << "what has no type text leaves the type alone";
  char* text = nullptr;
  // Count does have a type text, but its type is empty, and the call gives no text for it.
  EXPECT_EQ(api.KVNFRMFeatureGetTypeAsString(features[3], &text), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNFRMFeatureGetTypeAsString(feature, &text), KVN_SUCCESS);
  EXPECT_STREQ(text, "HoleFeature");

  KVNEntityHandle* holes = nullptr;
  // The hole lies below a parameter of the tree and still has to be found. It is the only match:
  // Kind, which holds the value for HOLE, is not listed. A type that no node has is a success with
  // count 0.
  EXPECT_EQ(api.KVNFRMGetSpecificNodes(trees[0], KVNEFRMFeatureType_HOLE, &count, &holes), KVN_SUCCESS);
  EXPECT_THAT(NamesOf({holes, count}), ElementsAre("hole"));
  EXPECT_EQ(api.KVNFRMGetSpecificNodes(trees[0], KVNEFRMFeatureType_FILLET, &count, nullptr), KVN_SUCCESS);
  EXPECT_EQ(count, 0u);

  // A null entity turns each getter into the release of what it filled before. The calls go from
  // the innermost data out to the list of trees.
  api.KVNFRMGetSpecificNodes(nullptr, 0, nullptr, &holes);
  api.KVNFRMFeatureGetTypeAsString(nullptr, &text);
  api.KVNFRMStringDataGet(nullptr, &strings);
  api.KVNFRMIntegerDataGet(nullptr, &integers);
  api.KVNFRMDoubleDataGet(nullptr, &doubles);
  api.KVNFRMGeomEntitiesExtract(nullptr, &made_by);
  api.KVNFRMFeatureGet(nullptr, &data);
  api.KVNFRMParameterGet(nullptr, &inner);
  api.KVNFRMParameterGet(nullptr, &parameter);
  api.KVNFRMTreeGet(nullptr, &root);
  api.KVNAsmPartDefinitionFeatureTreesGet(nullptr, nullptr, &trees);
}

// The constraints are stored once, in the shared assembly, one group inside another. Each use has
// to answer from them, although nothing is stored at the use itself.
TEST_P(DesignTest, ConstraintsNameTheComponentsOfEachUse) {
  using Link = kernel::ConstraintLinkedItem;
  auto fixed = Make<kernel::Constraint>();
  fixed->code = kernel::Constraint::Fix;
  // Both links lie in the plate, so hosts see the plate once and a single linked item. It shows
  // the first of the two: its reference is the axes, and the flags 24 come out as qualifier 1.
  fixed->linked_items = {LinkTo<Link>(system.get(), 1, 24), LinkTo<Link>(part.get(), 1)};
  auto together = Make<kernel::Constraint>();
  together->code = kernel::Constraint::FixTogether;
  together->linked_items = {LinkTo<Link>(system.get(), 1), LinkTo<Link>(system.get(), 0)};
  auto distance = Make<kernel::Constraint>();
  // Hosts see code 7 as constraint type 8, and state 5 as the constraint flags.
  distance->code = 7, distance->state = 5;
  distance->form = kernel::Constraint::Distance;
  // The first integer becomes Orientation 3, while the second leads to no parameter. The numbers
  // 5, 4 and 6 become Value, LowerLimit and UpperLimit, which are listed before the orientation.
  distance->integers = {3, 0};
  distance->numbers = {5, 4, 6};
  auto group = Make<kernel::ConstraintGroup>(), outer = Make<kernel::ConstraintGroup>();
  group->constraints = {fixed, together};
  outer->constraints = {distance};
  // A group lists its constraints before its inner groups, so the distance is member 0 of the
  // outer group and the inner group is member 1.
  outer->groups = {group};
  assembly->constraints = {outer};
  assembly->flexible_components = {LinkTo<Link>(part.get(), 0)};

  for (const size_t use : {0, 1}) {
    const ProductOccurrence& shown = Use(use);
    uint32_t count = 0;
    KVNEntityHandle* components = nullptr;
    ASSERT_EQ(api.KVNAsmGetFixedComponents(HandleOf(&shown), &count, &components), KVN_SUCCESS);
    EXPECT_THAT(NamesOf({components, count}), ElementsAre("plate"));
    // The same pointers are used for the next question, so the list is given back first.
    api.KVNAsmGetFixedComponents(nullptr, &count, &components);
    ASSERT_EQ(api.KVNAsmGetFlexibleComponents(HandleOf(&shown), &count, &components), KVN_SUCCESS);
    EXPECT_THAT(NamesOf({components, count}), ElementsAre("bolt"));
    api.KVNAsmGetFlexibleComponents(nullptr, &count, &components);
    uint32_t* sizes = nullptr;
    // Here count is the number of sets and sizes holds the length of each. The one set has two
    // components, in the order of its links: plate, then bolt.
    ASSERT_EQ(api.KVNAsmGetFixedTogetherComponents(HandleOf(&shown), &count, &sizes, &components), KVN_SUCCESS);
    ASSERT_EQ(count, 1u);
    EXPECT_THAT(NamesOf({components, sizes[0]}), ElementsAre("plate", "bolt"));
    api.KVNAsmGetFixedTogetherComponents(nullptr, &count, &sizes, &components);
    EXPECT_EQ(components, nullptr);
    EXPECT_EQ(sizes, nullptr);
  }

  auto definition = GetFrom(api.KVNAsmProductOccurrenceGet, HandleOf(Use(0).prototype()));
  ASSERT_EQ(definition.m_uiConstraintsSize, 1u);
  auto all = GetFrom(api.KVNAsmConstraintGet, definition.m_ppConstraints[0]);
  EXPECT_EQ(all.m_eConstraintType, 1u);
  ASSERT_EQ(all.m_uiMembersSize, 2u);
  auto first = GetFrom(api.KVNAsmConstraintGet, all.m_ppMembers[0]);
  EXPECT_EQ(first.m_eConstraintType, 8u);
  EXPECT_EQ(first.m_uiConstraintFlags, 5u);
  std::string parameters;
  // Value type 6 means that the integer member is filled. The others are read as doubles and cut
  // to int, which loses nothing for 5, 4 and 6.
  for (const auto& [size, name, value] : std::span(first.m_asParameters, first.m_uiParametersSize))
    parameters += std::string(name) + " " +
                  std::to_string(value.m_eValueType == 6 ? value.m_uValue.m_iValue : int(value.m_uValue.m_dValue)) +
                  ";";
  EXPECT_EQ(parameters, "Value 5;LowerLimit 4;UpperLimit 6;Orientation 3;");
  auto inner = GetFrom(api.KVNAsmConstraintGet, all.m_ppMembers[1]);
  auto fix = GetFrom(api.KVNAsmConstraintGet, inner.m_ppMembers[0]);
  ASSERT_EQ(fix.m_uiLinkedItemsSize, 1u) << "one for each component";
  const auto link = GetFrom(api.KVNMiscConstraintLinkedItemGet, fix.m_ppLinkedItems[0]);
  EXPECT_EQ(link.m_uiQualifier, 1u);
  EXPECT_EQ(NameOf(link.m_pTarget), "plate");
  EXPECT_EQ(NameOf(link.m_pReference), "axes");
  for (auto* data : {&all, &first, &inner, &fix}) api.KVNAsmConstraintGet(nullptr, data);
  api.KVNAsmProductOccurrenceGet(nullptr, &definition);
}

// A publication gives a name to elements inside components; hosts reach it from the prototype
// through the publication set.
TEST_P(DesignTest, PublicationsNameElements) {
  auto publication = Make<kernel::Publication>();
  publication->set_name("mounting axis");
  publication->linked_items = {LinkTo<kernel::PublicationLinkedItem>(SecondAxis().get(), 1),
                               LinkTo<kernel::PublicationLinkedItem>(nullptr, 1)};
  assembly->publications = Make<kernel::PublicationSet>();
  // The second publication has neither name nor links. It must still be listed, with an empty
  // name.
  assembly->publications->publications = {publication, Make<kernel::Publication>()};

  auto definition = GetFrom(api.KVNAsmProductOccurrenceGet, HandleOf(Use(0).prototype()));
  auto set = GetFrom(api.KVNAsmPublicationSetGet, definition.m_pAuxiliaryData);
  EXPECT_THAT(NamesOf({set.m_ppPublications, set.m_uiPublicationsSize}), ElementsAre("mounting axis", ""));
  auto elements = GetFrom(api.KVNAsmPublicationGet, set.m_ppPublications[0]);
  ASSERT_EQ(elements.m_uiLinkedItemsSize, 2u);
  auto link = GetFrom(api.KVNAsmPublicationLinkedItemGet, elements.m_ppLinkedItems[0]);
  EXPECT_EQ(NameOf(link.m_pTarget), "plate");
  EXPECT_EQ(GetFrom(api.KVNMiscReferenceOnCsysItemGet, link.m_pReference).m_usIndex, 2);
  api.KVNAsmPublicationLinkedItemGet(nullptr, &link);
  EXPECT_TRUE(IsAlive(link.m_pReference)) << "it belongs to the model";
  // This link does have the plate as its occurrence, but without an element the component isn't
  // shown either.
  link = GetFrom(api.KVNAsmPublicationLinkedItemGet, elements.m_ppLinkedItems[1]);
  EXPECT_EQ(link.m_pTarget, nullptr) << "a link to nothing";
  api.KVNAsmPublicationGet(nullptr, &elements);
  api.KVNAsmPublicationSetGet(nullptr, &set);
  api.KVNAsmProductOccurrenceGet(nullptr, &definition);
}

// False runs a test on the model in memory, true on the one that went through a PRC file; the
// names keep the two apart in the results.
INSTANTIATE_TEST_SUITE_P(Models, DesignTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "FromPrc" : "AsMade"; });

}  // namespace
}  // namespace kvn::test
