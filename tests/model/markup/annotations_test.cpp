/*
 * Exercises the markup calls of the interface held in `api`: annotation sets, markups, linked
 * items, datum targets, views, leaders and definitions. The tests fill a prepared structure,
 * create an entity from it and read it back through the matching Get call. Handles are built from
 * the inside out, because an item, link or view can only name an entity that already exists. A Get
 * with a null handle serves to reset a received structure, after which its array pointers must not
 * be used. Refusals are checked by their exact code and, in places, by showing that nothing
 * changed.
 */
#include "round_trip.h"

namespace kvn::test {
namespace {

class Annotations : public HostTest {
 protected:
  // Makes a new bare markup on each call, so two calls give two separate entities to compare.
  static KVNEntityHandle Markup() { return Make(api.KVNMkpMarkupCreate, Prepared<KVNMkpMarkupData>()); }
  static KVNEntityHandle Item(KVNEntityHandle markup) {
    auto data = Prepared<KVNMkpAnnotationItemData>();
    data.m_pMarkup = markup;
    return Make(api.KVNMkpAnnotationItemCreate, data);
  }
  // Fills in the reference side only and leaves the target as prepared, which is enough wherever a
  // test just needs a valid linked item.
  static KVNEntityHandle LinkTo(KVNEntityHandle entity) {
    auto data = Prepared<KVNMiscMarkupLinkedItemData>();
    data.m_pReference = entity;
    return Make(api.KVNMiscMarkupLinkedItemCreate, data);
  }
};

TEST_F(Annotations, SetsHoldWhatIsThere) {
  // The null sits in the middle on purpose: dropping it has to move the third item down to index
  // 1.
  KVNEntityHandle items[] = {Item(Markup()), nullptr, Item(Markup())}, set;
  auto data = Prepared<KVNMkpAnnotationSetData>();
  data.m_uiAnnotationsSize = 3;
  data.m_ppAnnotations = items;
  // This code is a warning rather than a refusal: the set is created all the same and the next
  // call reads it.
  ASSERT_EQ(api.KVNMkpAnnotationSetCreate(&data, &set), KVN_ANNOTATIONSET_WITH_NULL_ELEMENT);
  auto received = Prepared<KVNMkpAnnotationSetData>();
  ASSERT_EQ(api.KVNMkpAnnotationSetGet(set, &received), KVN_SUCCESS);
  ASSERT_EQ(received.m_uiAnnotationsSize, 2u);
  EXPECT_EQ(received.m_ppAnnotations[1], items[2]);
  // Runs twice because a reset must also succeed on a structure that has already been reset.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(api.KVNMkpAnnotationSetGet(nullptr, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_ppAnnotations, nullptr);

  // items[0] is in the set already, and inserting it again is still accepted. The set itself is
  // not accepted as one of its own annotations.
  EXPECT_EQ(api.KVNMkpAnnotationSetInsertAnnotationEntity(set, items[0]), KVN_SUCCESS);
  EXPECT_EQ(api.KVNMkpAnnotationSetInsertAnnotationEntity(set, set), KVN_INVALID_DATA);

  // `data` still points at this array, so changing the slot changes the input. A handle of the
  // wrong type refuses the whole set, where a null was merely skipped.
  items[1] = Markup();
  EXPECT_EQ(api.KVNMkpAnnotationSetCreate(&data, &set), KVN_INVALID_ENTITY_TYPE);
  // The refused call overwrites the output with null, so the handle of the first set is gone from
  // this variable.
  EXPECT_EQ(set, nullptr);
  EXPECT_TRUE(IsAlive(items[0]));
}

TEST_F(Annotations, MarkupTypesKnowTheirSubtypes) {
  // Each row gives the type and subtype written, then the pair expected back. A subtype the type
  // does not know is replaced: dimension 19 stays 19 but 25 becomes 0, and datum 0 becomes 1. An
  // unknown type such as 16 is read as kKVNMarkupUnknown, and its subtype 1 is lost with it.
  const struct {
    uint32_t type, given, type_read, read;
  } cases[] = {{kKVNMarkupText, 5, kKVNMarkupText, 0},
               {kKVNMarkupDimension, 19, kKVNMarkupDimension, 19},
               {kKVNMarkupDimension, 25, kKVNMarkupDimension, 0},
               {kKVNMarkupDatum, 0, kKVNMarkupDatum, 1},
               {kKVNMarkupDatum, 2, kKVNMarkupDatum, 2},
               {kKVNMarkupGdt, 1, kKVNMarkupGdt, 1},
               {kKVNMarkupOther, 6, kKVNMarkupOther, 0},
               {16, 1, kKVNMarkupUnknown, 0}};
  for (const auto& test : cases) {
    auto data = Prepared<KVNMkpMarkupData>();
    data.m_eType = test.type;
    data.m_eSubType = test.given;
    const KVNEntityHandle markup = Make(api.KVNMkpMarkupCreate, data);
    // Reads into the structure that supplied the input, so the expectations print the row from
    // `test` and not from `data`.
    ASSERT_EQ(api.KVNMkpMarkupGet(markup, &data), KVN_SUCCESS);
    EXPECT_EQ(data.m_eType, test.type_read) << test.type << " " << test.given;
    EXPECT_EQ(data.m_eSubType, test.read) << test.type << " " << test.given;
  }
}

TEST_F(Annotations, SettingAMarkupOnlyAdds) {
  KVNEntityHandle first = LinkTo(Markup()), second = LinkTo(Markup());
  KVNEntityHandle leader = Make(api.KVNMkpLeaderCreate, Prepared<KVNMkpLeaderData>());
  auto data = Prepared<KVNMkpMarkupData>();
  data.m_uiLinkedItemsSize = 1;
  // The array fields take a pointer to handles, so the address of a single local handle serves as
  // an array of one.
  data.m_ppLinkedItems = &first;
  const KVNEntityHandle markup = Make(api.KVNMkpMarkupCreate, data);
  // Only the second link is named now. The first must survive the Set, which gives two links in
  // the order they were added.
  data.m_ppLinkedItems = &second;
  data.m_uiLeadersSize = 1;
  data.m_ppLeaders = &leader;
  ASSERT_EQ(api.KVNMkpMarkupSet(markup, &data), KVN_SUCCESS);
  // `second` is a linked item and no leader, so this Set is refused. The structure also names a
  // valid link, which must not be added before the leader is found wrong.
  data.m_ppLeaders = &second;
  EXPECT_EQ(api.KVNMkpMarkupSet(markup, &data), KVN_INVALID_ENTITY_TYPE);

  auto received = Prepared<KVNMkpMarkupData>();
  ASSERT_EQ(api.KVNMkpMarkupGet(markup, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_uiLeadersSize, 1u);
  ASSERT_EQ(received.m_uiLinkedItemsSize, 2u) << "a refused change changes nothing";
  EXPECT_EQ(received.m_ppLinkedItems[0], first);
  EXPECT_EQ(received.m_ppLinkedItems[1], second);
  api.KVNMkpMarkupGet(nullptr, &received);
}

TEST_F(Annotations, LinkedItemsAreFoundByTheirTag) {
  KVNEntityHandle links[] = {LinkTo(Markup()), LinkTo(Markup()), LinkTo(Markup())};
  auto data = Prepared<KVNMkpMarkupData>();
  data.m_uiLinkedItemsSize = 3;
  data.m_ppLinkedItems = links;
  const KVNEntityHandle markup = Make(api.KVNMkpMarkupCreate, data);
  // Tags the first and last link and leaves the middle one out, so the lookup has to filter: two
  // results, with links[2] at index 1.
  ASSERT_EQ(api.KVNMkpAddMarkupLinkedItemTag(links[0], 1), KVN_SUCCESS);
  ASSERT_EQ(api.KVNMkpAddMarkupLinkedItemTag(links[2], 1), KVN_SUCCESS);
  // Starts at 7 so that the 0 expected below must have been written by the call.
  uint32_t count = 7;
  KVNEntityHandle* items = nullptr;
  // None of the links carries the tag this lookup wants. Finding nothing is a success with a zero
  // count and a null array.
  ASSERT_EQ(api.KVNMkpLinkForAdditionalMarkupReferenceGet(markup, &count, &items), KVN_SUCCESS);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(items, nullptr);
  ASSERT_EQ(api.KVNMkpLinkForMarkupReferenceGet(markup, &count, &items), KVN_SUCCESS);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(items[1], links[2]);
  // A null markup resets the array that the previous lookup handed out, so `items` must not be
  // read after this.
  EXPECT_EQ(api.KVNMkpLinkForMarkupReferenceGet(nullptr, &count, &items), KVN_SUCCESS);
  EXPECT_EQ(items, nullptr);
}

TEST_F(Annotations, ADatumTargetPointsAtItsDatum) {
  const KVNEntityHandle target = Markup(), datum = Markup();
  // A markup cannot be its own datum. The single link counted below also shows that this refused
  // call left none behind.
  EXPECT_EQ(api.KVNMkpDatumTargetSetDatumOwner(target, target), KVN_INVALID_DATA);
  ASSERT_EQ(api.KVNMkpDatumTargetSetDatumOwner(target, datum), KVN_SUCCESS);
  auto markup = Prepared<KVNMkpMarkupData>();
  ASSERT_EQ(api.KVNMkpMarkupGet(target, &markup), KVN_SUCCESS);
  // The datum is not a field of the markup: the setter adds a linked item whose m_pReference is
  // the datum, so the test follows that link to find it.
  ASSERT_EQ(markup.m_uiLinkedItemsSize, 1u);
  auto link = Prepared<KVNMiscMarkupLinkedItemData>();
  ASSERT_EQ(api.KVNMiscMarkupLinkedItemGet(markup.m_ppLinkedItems[0], &link), KVN_SUCCESS);
  EXPECT_EQ(link.m_pReference, datum);
  api.KVNMkpMarkupGet(nullptr, &markup);
}

TEST_F(Annotations, OldHostsSeeNoReferences) {
  // Comes before any handle is made, so that the link is both created and read under these
  // settings.
  Reinitialise(2, 1);
  auto link = Prepared<KVNMiscMarkupLinkedItemData>();
  link.m_pTarget = Markup();
  // The reference is accepted on creation but is read back as null, while the target set beside it
  // comes through.
  link.m_pReference = Markup();
  link.m_bLinkFlag3 = 1;
  const KVNEntityHandle item = Make(api.KVNMiscMarkupLinkedItemCreate, link);
  auto received = Prepared<KVNMiscMarkupLinkedItemData>();
  ASSERT_EQ(api.KVNMiscMarkupLinkedItemGet(item, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_pTarget, link.m_pTarget);
  EXPECT_EQ(received.m_pReference, nullptr);
  // One flag is set and its neighbour is not, so a mix-up between the two would show.
  EXPECT_EQ(received.m_bLinkFlag3, 1);
  EXPECT_EQ(received.m_bLinkFlag2, 0);
}

TEST_F(Annotations, EachViewOwnsItsSceneParameters) {
  auto scene = Prepared<KVNGraphSceneDisplayParametersData>();
  // The nested vector has a size field of its own, set here beside the one of the outer structure.
  scene.m_sRotationCenter.m_usDataSize = sizeof(KVNVector3dData);
  scene.m_bIsActive = 1;
  KVNEntityHandle annotation = Item(Markup()), link = LinkTo(Markup());
  KVNEntityHandle filter = Make(api.KVNAsmFilterCreate, Prepared<KVNAsmFilterData>());
  // Names one filter twice. The view keeps it once, so a size of 2 is read back as 1.
  KVNEntityHandle filters[] = {filter, filter};
  auto data = Prepared<KVNMkpViewData>();
  data.m_pSceneDisplayParameters = Make(api.KVNGraphSceneDisplayParametersCreate, scene);
  data.m_uiAnnotationsSize = 1;
  data.m_ppAnnotations = &annotation;
  data.m_uiLinkedItemsSize = 1;
  data.m_ppLinkedItems = &link;
  data.m_uiDisplayFiltersSize = 2;
  data.m_ppDisplayFilters = filters;
  data.m_bIsDefaultView = 1;
  // The declarators run from left to right, so `first` takes the scene parameters and `second`
  // finds them owned. Swapping the two would swap the expectations below.
  const KVNEntityHandle first = Make(api.KVNMkpViewCreate, data), second = Make(api.KVNMkpViewCreate, data);

  auto received = Prepared<KVNMkpViewData>();
  ASSERT_EQ(api.KVNMkpViewGet(first, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_pSceneDisplayParameters, data.m_pSceneDisplayParameters);
  EXPECT_EQ(received.m_uiAnnotationsSize, 1u);
  EXPECT_EQ(received.m_uiLinkedItemsSize, 1u);
  EXPECT_EQ(received.m_uiDisplayFiltersSize, 1u) << "a filter named twice";
  EXPECT_EQ(received.m_bIsAnnotationView, 0);
  EXPECT_EQ(received.m_bIsDefaultView, 1);
  api.KVNMkpViewGet(nullptr, &received);

  ASSERT_EQ(api.KVNMkpViewGet(second, &received), KVN_SUCCESS);
  // The second view gets another handle, whose contents are then read to show that the active flag
  // came along.
  ASSERT_NE(received.m_pSceneDisplayParameters, data.m_pSceneDisplayParameters) << "owned already: copied";
  ASSERT_EQ(api.KVNGraphSceneDisplayParametersGet(received.m_pSceneDisplayParameters, &scene), KVN_SUCCESS);
  EXPECT_EQ(scene.m_bIsActive, 1);
  api.KVNMkpViewGet(nullptr, &received);

  // Needs no preparation by the caller, unlike the other structures here; the call fills it in.
  KVNMkpViewFlagsData flags;
  EXPECT_EQ(api.KVNMkpViewGetFlags(first, &flags), KVN_SUCCESS);
  EXPECT_EQ(flags.m_bViewFlag1, 1) << "or its camera would be ignored";
  // An annotation item is no view, yet m_bViewFlag6 reads 1 after the refusal: a failed call does
  // not leave the flags zeroed.
  EXPECT_EQ(api.KVNMkpViewGetFlags(annotation, &flags), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(flags.m_bViewFlag6, 1);
  EXPECT_EQ(api.KVNMkpViewGetFlags(first, nullptr), KVN_INVALID_DATA_STRUCT_NULL);

  // The rest of `data` was good enough for two views, so the wrong type of the plane alone causes
  // the refusal.
  data.m_pPlane = annotation;
  KVNEntityHandle refused;
  EXPECT_EQ(api.KVNMkpViewCreate(&data, &refused), KVN_INVALID_ENTITY_TYPE);
}

TEST_F(Annotations, LeaderDefinitionsGrow) {
  KVNEntityHandle entity = Markup();
  const KVNEntityHandle leader = Make(api.KVNMkpLeaderCreate, Prepared<KVNMkpLeaderData>());
  auto data = Prepared<KVNMDLeaderDefinitionData>(), received = data;
  ASSERT_EQ(api.KVNMDLeaderDefinitionGet(leader, &received), KVN_SUCCESS);
  // A leader that was never given a definition can still be read, and its lower code is then 11.
  EXPECT_EQ(received.m_iLowerCode, 11);
  double values[] = {1, 2, 3, 4, 5};
  data.m_uiEntitiesSize = 1;
  data.m_ppEntities = &entity;
  data.m_uiPairValuesSize = 5;  // the last one has no partner
  data.m_pdPairValues = values;
  data.m_iLowerCode = -1;
  data.m_iUpperCode = 2;
  // Sets the same data twice to show that lists are appended without removing duplicates: one
  // entity becomes two. Of five values four are kept each time, so 4 + 4 = 8, and index 4 holds
  // the first value of the second round, 1. The two codes are replaced instead.
  for (int i = 0; i < 2; ++i) ASSERT_EQ(api.KVNMDLeaderDefinitionSet(leader, &data), KVN_SUCCESS);
  ASSERT_EQ(api.KVNMDLeaderDefinitionGet(leader, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_uiEntitiesSize, 2u);
  ASSERT_EQ(received.m_uiPairValuesSize, 8u);
  EXPECT_EQ(received.m_pdPairValues[4], 1);
  EXPECT_EQ(received.m_iLowerCode, -1);
  EXPECT_EQ(received.m_iUpperCode, 2);
  EXPECT_EQ(api.KVNMDLeaderDefinitionGet(nullptr, &received), KVN_SUCCESS);
  EXPECT_EQ(received.m_ppEntities, nullptr);
}

TEST_F(Annotations, DefinitionFlagsAreOnlyEverRaised) {
  const KVNEntityHandle markup = Markup();
  auto data = Prepared<KVNMarkupDefinitionData>();
  ASSERT_EQ(api.KVNMarkupDefinitionGet(markup, &data), KVN_SUCCESS);
  // A markup without a definition is readable too, with all bits set in its code and its flags
  // down.
  EXPECT_EQ(data.m_uiDefinitionCode, 0xffffffff);
  EXPECT_EQ(data.m_bDefinitionFlag1, 0);
  data.m_bDefinitionFlag1 = 1;
  data.m_dDefinitionValue = 2.5;
  // This setter takes the data first and the entity second, the reverse of the leader's.
  ASSERT_EQ(api.KVNMarkupDefinitionSet(&data, markup), KVN_SUCCESS);
  // Lowers flag 1 and raises flag 3. The entity keeps the union of both calls, so flag 1 must
  // still read 1 although the structure passed in holds 0.
  data.m_bDefinitionFlag1 = 0;
  data.m_bDefinitionFlag3 = 1;
  ASSERT_EQ(api.KVNMarkupDefinitionSet(&data, markup), KVN_SUCCESS);
  ASSERT_EQ(api.KVNMarkupDefinitionGet(markup, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_bDefinitionFlag1, 1);
  EXPECT_EQ(data.m_bDefinitionFlag2, 0);
  EXPECT_EQ(data.m_bDefinitionFlag3, 1);
  EXPECT_EQ(data.m_dDefinitionValue, 2.5);
  // A markup is not a valid position, so the definition is refused by type.
  data.m_pPosition = markup;
  EXPECT_EQ(api.KVNMarkupDefinitionSet(&data, markup), KVN_INVALID_ENTITY_TYPE);
}

}  // namespace
}  // namespace kvn::test
