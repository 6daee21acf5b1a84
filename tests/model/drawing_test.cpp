// Drawings as a host builds and reads them.
#include <vector>

#include "host.h"

namespace kvn::test {
namespace {

// Creates drawing entities through the host interface and checks which data is accepted, which
// result a refusal gives and what can be read back. Each test fills a prepared structure and hands
// it to Make with the result it expects; the handle goes into the next structure or a Get call.
// Entities are thus built from the inside out, curves before areas and views before sheets.
// Structures are reused with a few members changed, so the order of steps matters.
class DrawingTest : public HostTest {
 protected:
  template <class D>
  static KVNEntityHandle Make(KVNResultCode (*create)(const D*, KVNEntityHandle*), const D& data,
                              KVNResultCode expected = KVN_SUCCESS) {
    KVNEntityHandle entity = nullptr;
    EXPECT_EQ(create(&data, &entity), expected);
    EXPECT_EQ(entity != nullptr, expected == KVN_SUCCESS);
    return entity;
  }

  // Through (0, 0), (2, 0) and (2, 1), and back to the start when it is closed.
  static KVNEntityHandle MakePolyline(bool is_2d, bool closed) {
    KVNVector3dData points[] = {{sizeof(KVNVector3dData), 0, 0, 0},
                                {sizeof(KVNVector3dData), 2, 0, 0},
                                {sizeof(KVNVector3dData), 2, 1, 0},
                                {sizeof(KVNVector3dData), 0, 0, 0}};
    auto data = Prepared<KVNCrvPolyLineData>();
    data.m_bIs2D = is_2d;
    // The fourth point repeats the first, so a count of 3 ends the line at (2, 1) and a count of 4
    // ends it at the start.
    data.m_uiPointCount = closed ? 4 : 3;
    data.m_pPoints = points;
    // One unit of parameter for each segment: 3 points give an upper end of 2, 4 points give 3.
    // The interval checks below rely on that 2.
    data.m_sParameterization.m_sInterval.m_dMax = data.m_uiPointCount - 1;
    data.m_sParameterization.m_dCoeffA = 1;
    return Make(api.KVNCrvPolyLineCreate, data);
  }
  static KVNEntityHandle MakeCurve(KVNEntityHandle shape, double min, double max,
                                   KVNResultCode expected = KVN_SUCCESS) {
    auto data = Prepared<KVNDrawingCurveData>();
    data.m_pCurve = shape;
    data.m_sInterval.m_dMin = min, data.m_sInterval.m_dMax = max;
    return Make(api.KVNDrawingCurveCreate, data, expected);
  }
};

TEST_F(DrawingTest, CurvesKeepTheirIntervalAndDimension) {
  const KVNEntityHandle flat = MakePolyline(true, false), spatial = MakePolyline(false, false);
  auto data = Prepared<KVNDrawingCurveData>();
  // 1 to -1 runs backwards and counts as no interval given, so the upper end of the polyline, 2,
  // is read back.
  ASSERT_EQ(api.KVNDrawingCurveGet(MakeCurve(flat, 1, -1), &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_sInterval.m_dMax, 2) << "the curve's own";
  ASSERT_EQ(api.KVNDrawingCurveGet(MakeCurve(flat, 0.5, 1), &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_sInterval.m_dMin, 0.5);
  MakeCurve(flat, 0, 3, KVN_DRW_CURVE_BAD_INTERVAL);
  // 0 to 1 fits this curve too, which leaves its third dimension as the reason to refuse.
  MakeCurve(spatial, 0, 1, KVN_DRW_CURVE_INVALID_DIMENSION);
  EXPECT_TRUE(IsAlive(flat)) << "what was refused belongs to the host";

  data = Prepared<KVNDrawingCurveData>();
  data.m_pCurve = flat;
  data.m_pPlane = spatial;  // no plane, but the dimension is looked at first
  Make(api.KVNDrawingCurveCreate, data, KVN_DRW_CURVE_INVALID_DIMENSION);
  // With a spatial curve the dimension no longer stops the call, so the plane is reached and
  // turned down for being a polyline.
  data.m_pCurve = spatial;
  Make(api.KVNDrawingCurveCreate, data, KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNDrawingCurveCreate(&data, nullptr), KVN_INVALID_DATA_STRUCT_NULL);
}

TEST_F(DrawingTest, AreasHaveClosedBoundaries) {
  KVNEntityHandle boundary = nullptr;
  auto data = Prepared<KVNDrawingFilledAreaData>();
  data.m_uiBoundariesSize = 1;
  // data points at the variable, so each later assignment to boundary changes what the next call
  // sees without touching data.
  data.m_ppBoundaries = &boundary;
  // boundary is still null here as well, so the mode has to be checked before the boundaries.
  data.m_eMode = 5;
  Make(api.KVNDrawingFilledAreaCreate, data, KVN_DRW_FILLEDAREA_INVALID_MODE);
  data.m_eMode = 2;
  Make(api.KVNDrawingFilledAreaCreate, data, KVN_INVALID_ENTITY_NULL);
  boundary = MakePolyline(true, false);
  Make(api.KVNDrawingFilledAreaCreate, data, KVN_DRW_FILLEDAREA_CLOSED_BOUNDARY);

  KVNEntityHandle pieces[] = {MakePolyline(true, false), MakePolyline(true, false)};
  uint8_t senses[] = {1, 0};  // there and back again
  auto composite = Prepared<KVNCrvCompositeData>();
  composite.m_bIs2D = 1;
  composite.m_uiCurveCount = 2, composite.m_ppCurves = pieces, composite.m_pbSenses = senses;
  composite.m_sParameterization.m_sInterval.m_dMax = 2, composite.m_sParameterization.m_dCoeffA = 1;
  boundary = Make(api.KVNCrvCompositeCreate, composite);
  Make(api.KVNDrawingFilledAreaCreate, data);
  // Both pieces now run from (0, 0) to (2, 1), so the chain ends away from its start. The
  // composite itself is still accepted; it is the area that refuses it.
  senses[1] = 1;
  boundary = Make(api.KVNCrvCompositeCreate, composite);
  Make(api.KVNDrawingFilledAreaCreate, data, KVN_DRW_FILLEDAREA_CLOSED_BOUNDARY);
}

TEST_F(DrawingTest, SheetsAndViewsHaveAScale) {
  auto sheet = Prepared<KVNDrawingSheetData>();
  sheet.m_sSize.m_dX = sheet.m_sSize.m_dY = 1e-12;
  Make(api.KVNDrawingSheetCreate, sheet, KVN_DRW_SHEET_INVALID_SCALE);
  sheet.m_dScale = -2;
  Make(api.KVNDrawingSheetCreate, sheet);
  sheet.m_sSize.m_dY = 0.9e-12;
  Make(api.KVNDrawingSheetCreate, sheet, KVN_DRW_SHEET_INVALID_SIZE);

  auto format = Prepared<KVNDrawingSheetFormatData>();
  Make(api.KVNDrawingSheetFormatCreate, format, KVN_INVALID_ENTITY_NULL);
  char name[] = "A4";
  format.m_pcName = name, format.m_sSize.m_dX = 210, format.m_sSize.m_dY = 297;
  // sheet still has the Y of 0.9e-12 that was refused above; with a format it is accepted, since
  // the format's size counts instead.
  sheet.m_pFormat = Make(api.KVNDrawingSheetFormatCreate, format);
  auto read = Prepared<KVNDrawingSheetData>();
  ASSERT_EQ(api.KVNDrawingSheetGet(Make(api.KVNDrawingSheetCreate, sheet), &read), KVN_SUCCESS);
  EXPECT_EQ(read.m_sSize.m_dY, 297) << "that of the format";

  auto view = Prepared<KVNDrawingViewData>();
  Make(api.KVNDrawingViewCreate, view, KVN_DRW_VIEW_INVALID_SCALE);
  view.m_dScale = 1;
  // 0 and 13 must pass and 14 below must not, which pins the upper limit.
  for (const uint32_t type : {0, 13}) {
    view.m_eType = type;
    auto same = Prepared<KVNDrawingViewData>();
    ASSERT_EQ(api.KVNDrawingViewGet(Make(api.KVNDrawingViewCreate, view), &same), KVN_SUCCESS);
    EXPECT_EQ(same.m_eType, type);
  }
  view.m_eType = 14;
  Make(api.KVNDrawingViewCreate, view, KVN_DRW_VIEW_INVALID_TYPE);
  auto block = Prepared<KVNDrawingBlockOperatorData>();
  block.m_eOperatorType = 3;
  Make(api.KVNDrawingBlockOperatorCreate, block, KVN_DRW_OPERATOR_INVALID_TYPE);
}

TEST_F(DrawingTest, PartsListWhatTheirViewsReferTo) {
  char first[] = "bolt", second[] = "nut", none[] = "";
  char* texts[] = {first, none, second};
  auto view = Prepared<KVNDrawingViewData>();
  view.m_dScale = 1, view.m_uiTextsSize = 3, view.m_ppcTexts = texts;
  // Both views carry the same texts, so each name is met twice on the way down from the part.
  KVNEntityHandle views[] = {Make(api.KVNDrawingViewCreate, view), Make(api.KVNDrawingViewCreate, view)};
  auto sheet = Prepared<KVNDrawingSheetData>();
  sheet.m_dScale = sheet.m_sSize.m_dX = sheet.m_sSize.m_dY = 1;
  sheet.m_uiDrwViewsSize = 2, sheet.m_ppDrwViews = views;
  KVNEntityHandle sheets[] = {Make(api.KVNDrawingSheetCreate, sheet), nullptr};
  auto drawing = Prepared<KVNDrawingModelData>();
  drawing.m_ppDrwSheets = sheets, drawing.m_uiDrwSheetsSize = 2;
  Make(api.KVNDrawingModelCreate, drawing, KVN_INVALID_ENTITY_NULL);
  drawing.m_uiDrwSheetsSize = 1;
  KVNEntityHandle drawings[] = {Make(api.KVNDrawingModelCreate, drawing)};
  auto part = Prepared<KVNAsmPartDefinitionData>();
  part.m_uiDrawingModelsSize = 1, part.m_ppDrawingModels = drawings;
  const KVNEntityHandle entity = Make(api.KVNAsmPartDefinitionCreate, part);
  // The fresh structure names no drawings. If the edit took them from it, the list below would be
  // empty.
  part = Prepared<KVNAsmPartDefinitionData>();
  ASSERT_EQ(api.KVNAsmPartDefinitionEdit(&part, entity), KVN_SUCCESS);

  uint32_t count = 0;
  char** names = nullptr;
  ASSERT_EQ(api.KVNDrawingGetReferencesList(entity, &count, &names), KVN_SUCCESS);
  ASSERT_EQ(count, 2u) << "each once; an edit leaves the drawings";
  EXPECT_STREQ(names[1], "nut");
  // A null entity is no error here: the call sets names to null, so the strings mustn't be read
  // after it.
  EXPECT_EQ(api.KVNDrawingGetReferencesList(nullptr, &count, &names), KVN_SUCCESS);
  EXPECT_EQ(names, nullptr);
}

}  // namespace
}  // namespace kvn::test
