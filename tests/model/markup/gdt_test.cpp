// Datums, and tolerances in frames of rows.
#include <functional>

#include "round_trip.h"

namespace kvn::test {
namespace {

// Creates entities through callbacks that fill in a structure, so a test names only the fields it
// cares about. `Try` does the work, while `Make` expects success and `Refusal` expects failure.
// This `Make` hides the one the other tests call with ready data.
class Gdt : public HostTest {
 protected:
  template <class D>
  static KVNResultCode Try(KVNResultCode (*create)(const D*, KVNEntityHandle*), const std::function<void(D&)>& fill,
                           KVNEntityHandle& entity) {
    D data = Prepared<D>();
    // The callback may be left out, and calling an empty std::function would throw.
    if (fill) fill(data);
    return create(&data, &entity);
  }
  // type_identity_t keeps `fill` out of template deduction. D is deduced from `create` alone, and
  // a lambda can then convert to the std::function.
  template <class D>
  static KVNEntityHandle Make(KVNResultCode (*create)(const D*, KVNEntityHandle*),
                              const std::type_identity_t<std::function<void(D&)>>& fill = {}) {
    KVNEntityHandle entity = nullptr;
    EXPECT_EQ(Try(create, fill, entity), KVN_SUCCESS);
    return entity;
  }
  template <class D>
  static KVNResultCode Refusal(KVNResultCode (*create)(const D*, KVNEntityHandle*),
                               const std::type_identity_t<std::function<void(D&)>>& fill) {
    KVNEntityHandle entity = nullptr;
    const KVNResultCode code = Try(create, fill, entity);
    // Beyond returning the code, a refusal must leave no entity behind.
    EXPECT_EQ(entity, nullptr);
    return code;
  }
};

TEST_F(Gdt, DatumsAreFeaturesOrTargets) {
  // A feature keeps the individual mark and loses the diameter, and gets subtype 1. A target does
  // the opposite and gets subtype 2. The last row shows that a diameter of 2 is read as 0.
  const struct {
    uint8_t target, diameter, individual;
    uint8_t read_target, read_diameter, read_individual;
    uint32_t subtype;
  } cases[] = {{0, 1, 1, 0, 0, 1, 1}, {1, 1, 1, 1, 1, 0, 2}, {1, 2, 0, 1, 0, 0, 2}};
  for (const auto& test : cases) {
    const KVNEntityHandle datum = Make(api.KVNMarkupDatumCreate, [&](KVNMarkupDatumData& data) {
      data.m_bTarget = test.target, data.m_bDiameter = test.diameter, data.m_bIndividual = test.individual;
    });
    auto data = Prepared<KVNMarkupDatumData>();
    ASSERT_EQ(api.KVNMarkupDatumGet(datum, &data), KVN_SUCCESS);
    EXPECT_EQ(data.m_bTarget, test.read_target);
    EXPECT_EQ(data.m_bDiameter, test.read_diameter);
    EXPECT_EQ(data.m_bIndividual, test.read_individual);
    auto markup = Prepared<KVNMkpMarkupData>();
    // The datum's handle is read as a plain markup here, and its type and subtype were set without
    // the test giving them.
    ASSERT_EQ(api.KVNMkpMarkupGet(datum, &markup), KVN_SUCCESS);
    EXPECT_EQ(markup.m_eType, uint32_t{kKVNMarkupDatum});
    EXPECT_EQ(markup.m_eSubType, test.subtype);
  }
}

TEST_F(Gdt, MarkupsLinkToTheDatumsOfTheirFrames) {
  KVNEntityHandle links[] = {Make(api.KVNMiscMarkupLinkedItemCreate), Make(api.KVNMiscMarkupLinkedItemCreate)};
  // A datum needs the handle of the next one, so a chain is built from its tail: the inner call
  // runs first.
  const auto datum = [&](int i, KVNEntityHandle next) {
    return Make(api.KVNMDFCFRowDatumCreate, [&](KVNMDFCFRowDatumData& data) {
      data.m_pLinkedItem = links[i];
      data.m_pNextDatum = next;
    });
  };
  // The chain hangs on the secondary reference with no primary one, and its links must be found
  // all the same.
  KVNEntityHandle row = Make(api.KVNMDFCFDrawingRowCreate,
                             [&](KVNMDFCFDrawingRowData& data) { data.m_pSecondaryRef = datum(0, datum(1, nullptr)); });
  KVNEntityHandle frames[] = {Make(api.KVNMDFeatureControlFrameCreate,
                                   [&](KVNMDFeatureControlFrameData& data) {
                                     data.m_uiRowsSize = 1;
                                     data.m_ppRows = &row;
                                   }),
                              nullptr};
  // Captures `frames` by reference, so each later change to frames[1] alters what the next attempt
  // passes: first a null, then a row in place of a frame, then a valid frame.
  const auto fill = [&](KVNMarkupGDTData& data) {
    data.m_uiToleranceSize = 2;
    data.m_ppTolerances = frames;
  };
  EXPECT_EQ(Refusal(api.KVNMarkupGDTCreate, fill), KVN_INVALID_ENTITY_NULL);
  frames[1] = row;
  EXPECT_EQ(Refusal(api.KVNMarkupGDTCreate, fill), KVN_INVALID_ENTITY_TYPE);
  // The same frame twice is allowed. Its two links are collected once for each mention, which
  // gives 2 x 2 = 4 in the order 0, 1, 0, 1, with no duplicates removed.
  frames[1] = frames[0];
  const KVNEntityHandle gdt = Make(api.KVNMarkupGDTCreate, fill);
  auto markup = Prepared<KVNMkpMarkupData>();
  ASSERT_EQ(api.KVNMkpMarkupGet(gdt, &markup), KVN_SUCCESS);
  ASSERT_EQ(markup.m_uiLinkedItemsSize, 4u);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(markup.m_ppLinkedItems[i], links[i % 2]);
  api.KVNMkpMarkupGet(nullptr, &markup);
}

TEST_F(Gdt, RowsAreReadAsData) {
  const KVNEntityHandle datum = Make(api.KVNMDFCFRowDatumCreate);
  KVNEntityHandle row = Make(api.KVNMDFCFDrawingRowCreate, [&](KVNMDFCFDrawingRowData& data) {
    data.m_eGeometricCharacteristic = 10;
    data.m_pSecondaryRef = datum;
  });
  auto data = Prepared<KVNMDFCFDrawingRowData>();
  // The row has no tolerance value and the code says so, yet the structure is filled: the
  // characteristic and the datum can be read despite the failure.
  EXPECT_EQ(api.KVNMDFCFSemanticRowGet(row, &data), KVN_MARKUP_SEMANTIC_TOL_VALUE_NOT_SET);
  EXPECT_EQ(data.m_eGeometricCharacteristic, 10u);
  EXPECT_EQ(data.m_pPrimaryRef, nullptr);
  EXPECT_EQ(data.m_pSecondaryRef, datum);

  const auto frame = [&](uint32_t rows) {
    return Make(api.KVNMDFeatureControlFrameCreate, [&](KVNMDFeatureControlFrameData& data) {
      // The row pointer is set even for a count of 0, so the count alone makes the first of the
      // two reads below fail.
      data.m_uiRowsSize = rows;
      data.m_ppRows = &row;
    });
  };
  auto rows = Prepared<KVNMDFeatureControlFrameData>();
  EXPECT_EQ(api.KVNMDSemanticFeatureControlFrameGet(frame(0), &rows), KVN_INVALID_DATA_STRUCT_NULL);
  ASSERT_EQ(api.KVNMDSemanticFeatureControlFrameGet(frame(1), &rows), KVN_SUCCESS);
  // Reading the frame as data hands out the same row entity that was put in.
  EXPECT_EQ(rows.m_ppRows[0], row);
  api.KVNMDSemanticFeatureControlFrameGet(nullptr, &rows);
}

TEST_F(Gdt, ToleranceValuesKeepTheirParts) {
  char text[] = "0.05";
  double second = 20;
  const KVNEntityHandle value = Make(api.KVNMDFCValueCreate, [&](KVNMDFCValueData& data) {
    // Gives both a text and a number. The flag decides which is kept, so the text is read back and
    // the 7 is expected as 0.
    data.m_bIsText = 1;
    data.m_pcValue = text;
    data.m_dValue = 7;
  });
  const KVNEntityHandle unit = Make(api.KVNMDFCTolerancePerUnitCreate, [&](KVNMDFCTolerancePerUnitData& data) {
    data.m_dUnitLengthOrAreaFirstValue = 10;
    // Points at a local double. The read below must give the number 20 at another address, so the
    // entity holds its own copy.
    data.m_pdUnitAreaSecondLength = &second;
    data.m_pRefinementZone = value;
  });
  const KVNEntityHandle zone =
      Make(api.KVNMDFCProjectedZoneCreate, [&](KVNMDFCProjectedZoneData& data) { data.m_sLength.m_dValue = 3; });
  const auto fill = [&](KVNMDFCFToleranceValueData& data) {
    data.m_sValue.m_dValue = 0.1;
    data.m_pTolerancePerUnit = unit;
    data.m_pProjectedZone = zone;
    // The same value entity already serves as the refinement zone of `unit`; using it in two
    // places is accepted.
    data.m_pMaximumBonus = value;
    data.m_eFeatureModifier = 7;
  };
  const KVNEntityHandle tolerance = Make(api.KVNMDFCFToleranceValueCreate, fill);
  // Puts a projected zone where a tolerance per unit belongs, to show that each part is checked
  // for its own type.
  EXPECT_EQ(Refusal(api.KVNMDFCFToleranceValueCreate,
                    [&](KVNMDFCFToleranceValueData& data) { data.m_pTolerancePerUnit = zone; }),
            KVN_INVALID_ENTITY_TYPE);

  auto whole = Prepared<KVNMDFCFToleranceValueData>();
  ASSERT_EQ(api.KVNMDFCFToleranceValueGet(tolerance, &whole), KVN_SUCCESS);
  EXPECT_EQ(whole.m_sValue.m_dValue, 0.1);
  // The nested value was given as a number only, so its text is null and its text flag is down.
  EXPECT_EQ(whole.m_sValue.m_pcValue, nullptr);
  EXPECT_EQ(whole.m_sValue.m_bIsText, 0);
  EXPECT_EQ(whole.m_pProjectedZone, zone);
  // A part that was not given is read as null.
  EXPECT_EQ(whole.m_pProfileTolerance, nullptr);
  EXPECT_EQ(whole.m_eFeatureModifier, 7u);

  auto written = Prepared<KVNMDFCValueData>();
  ASSERT_EQ(api.KVNMDFCValueGet(whole.m_pMaximumBonus, &written), KVN_SUCCESS);
  EXPECT_STREQ(written.m_pcValue, text);
  EXPECT_EQ(written.m_dValue, 0);
  // Resets the structure, so the text compared above is no longer available through it.
  EXPECT_EQ(api.KVNMDFCValueGet(nullptr, &written), KVN_SUCCESS);
  EXPECT_EQ(written.m_pcValue, nullptr);

  auto area = Prepared<KVNMDFCTolerancePerUnitData>();
  ASSERT_EQ(api.KVNMDFCTolerancePerUnitGet(whole.m_pTolerancePerUnit, &area), KVN_SUCCESS);
  ASSERT_NE(area.m_pdUnitAreaSecondLength, nullptr);
  EXPECT_NE(area.m_pdUnitAreaSecondLength, &second);
  EXPECT_EQ(*area.m_pdUnitAreaSecondLength, 20);

  auto length = Prepared<KVNMDFCProjectedZoneData>();
  ASSERT_EQ(api.KVNMDFCProjectedZoneGet(zone, &length), KVN_SUCCESS);
  EXPECT_EQ(length.m_sLength.m_dValue, 3);
  // The position is optional, and leaving it out reads as a null pointer rather than as zero.
  EXPECT_EQ(length.m_pdPosition, nullptr);
}

}  // namespace
}  // namespace kvn::test
