// Surfaces as a host makes and reads them.
#include "geometry/round_trip.h"

namespace kvn::test {
namespace {

class SurfacesTest : public RoundTripTest {
 protected:
  // From 0 to 3 in its own parameter, so that surfaces made of it can be seen from 0.5 to 1.5.
  KVNEntityHandle Polyline(double height) {
    // Only the first three points follow height: the curves for 0 and 5 both end in (3, 1, 1).
    // Four points make three segments, which is why the interval below runs from 0 to 3.
    KVNVector3dData points[] = {Vector(0, 0, height), Vector(1, 1, height), Vector(2, 0, height), Vector(3, 1, 1)};
    auto data = Prepared<KVNCrvPolyLineData>();
    data.m_uiPointCount = 4, data.m_pPoints = points;
    data.m_sParameterization = {sizeof(KVNParameterizationData), Interval(0, 3), 1, 0};
    KVNEntityHandle curve = nullptr;
    EXPECT_EQ(api.KVNCrvPolyLineCreate(&data, &curve), KVN_SUCCESS);
    return curve;
  }
  KVNEntityHandle Plane() {
    auto data = Framed<KVNSurfPlaneData>();
    data.m_sUVParameterization.m_sUVDomain.m_sMin = {sizeof(KVNVector2dData), -5, -5};
    data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 5, 5};
    KVNEntityHandle plane = nullptr;
    EXPECT_EQ(api.KVNSurfPlaneCreate(&data, &plane), KVN_SUCCESS);
    return plane;
  }
};

// For each kind the data is filled, given to ExpectBack with its create and get calls, and
// compared in the members listed. Values that could be mistaken for each other, such as the
// torus's radii of 5 and 2, differ, so that a swap shows up.
TEST_F(SurfacesTest, SurfacesComeBackAsTheyWereGiven) {
  auto plane = Framed<KVNSurfPlaneData>();
  // This test sets nothing on the plane beyond what Framed gives, so the size is named as the
  // member to compare.
  ExpectBack(api.KVNSurfPlaneCreate, api.KVNSurfPlaneGet, plane, &KVNSurfPlaneData::m_usDataSize);

  auto cylinder = Framed<KVNSurfCylinderData>();
  cylinder.m_dRadius = 5;
  ExpectBack(api.KVNSurfCylinderCreate, api.KVNSurfCylinderGet, cylinder, &KVNSurfCylinderData::m_dRadius);

  auto cone = Framed<KVNSurfConeData>();
  cone.m_dRadius = 5, cone.m_dSemiAngle = 0.5, cone.m_bFlag = 1;
  ExpectBack(api.KVNSurfConeCreate, api.KVNSurfConeGet, cone, &KVNSurfConeData::m_dRadius,
             &KVNSurfConeData::m_dSemiAngle, &KVNSurfConeData::m_bFlag);

  auto sphere = Framed<KVNSurfSphereData>();
  sphere.m_dRadius = 5;
  ExpectBack(api.KVNSurfSphereCreate, api.KVNSurfSphereGet, sphere, &KVNSurfSphereData::m_dRadius);

  auto torus = Framed<KVNSurfTorusData>();
  torus.m_dRadius1 = 5, torus.m_dRadius2 = 2;
  ExpectBack(api.KVNSurfTorusCreate, api.KVNSurfTorusGet, torus, &KVNSurfTorusData::m_dRadius1,
             &KVNSurfTorusData::m_dRadius2);

  KVNEntityHandle curve1 = Polyline(0), curve2 = Polyline(5);
  using Extrusion = KVNSurfExtrusionData;
  auto extrusion = Framed<Extrusion>();
  // The direction has length sqrt(5) and is to come back as given, not scaled to one. The curve
  // goes on to serve three more surfaces, so creating one must not use up its parts.
  extrusion.m_pCurve = curve1, extrusion.m_sDirection = Vector(0, 1, 2);
  ExpectBack(api.KVNSurfExtrusionCreate, api.KVNSurfExtrusionGet, extrusion, &Extrusion::m_pCurve,
             &Extrusion::m_sDirection);

  using Revolution = KVNSurfRevolutionData;
  auto revolution = Framed<Revolution>();
  // The axis runs along y = 5 while the curve stays between y = 0 and y = 1, so the two do not
  // meet.
  revolution.m_pCurve = curve1, revolution.m_sAxisOrigin = Vector(0, 5, 0),
  revolution.m_sAxisDirection = Vector(1, 0, 0);
  ExpectBack(api.KVNSurfRevolutionCreate, api.KVNSurfRevolutionGet, revolution, &Revolution::m_pCurve,
             &Revolution::m_sAxisOrigin, &Revolution::m_sAxisDirection);

  using Ruled = KVNSurfRuledData;
  auto ruled = Framed<Ruled>();
  ruled.m_pHandle1 = curve1, ruled.m_pHandle2 = curve2;
  ExpectBack(api.KVNSurfRuledCreate, api.KVNSurfRuledGet, ruled, &Ruled::m_pHandle1, &Ruled::m_pHandle2);

  using Pipe = KVNSurfPipeData;
  auto pipe = Framed<Pipe>();
  pipe.m_dRadius = 1, pipe.m_pHandle1 = curve1, pipe.m_pHandle2 = curve2;
  ExpectBack(api.KVNSurfPipeCreate, api.KVNSurfPipeGet, pipe, &Pipe::m_dRadius, &Pipe::m_pHandle1, &Pipe::m_pHandle2);

  KVNEntityHandle base = Plane();
  using Offset = KVNSurfOffsetData;
  auto offset = Framed<Offset>();
  // The frame from Framed is replaced with the identity: axes (1, 0, 0) and (0, 1, 0) and a scale
  // of 1. An offset surface keeps no frame, so another one could not come back.
  offset.m_sTransformation = Prepared<KVNMiscCartesianTransformationData>();
  offset.m_sTransformation.m_sXAxis.m_dX = offset.m_sTransformation.m_sYAxis.m_dY = 1;
  offset.m_sTransformation.m_sScale = Vector(1, 1, 1);
  offset.m_pBaseSurface = base, offset.m_dOffsetDistance = -3;
  ExpectBack(api.KVNSurfOffsetCreate, api.KVNSurfOffsetGet, offset, &Offset::m_pBaseSurface,
             &Offset::m_dOffsetDistance);

  auto cylindrical = Framed<KVNSurfCylindricalData>();
  cylindrical.m_pBaseSurface = base;
  ExpectBack(api.KVNSurfCylindricalCreate, api.KVNSurfCylindricalGet, cylindrical,
             &KVNSurfCylindricalData::m_pBaseSurface);

  KVNMathFct3DLinearData linear{sizeof linear, {1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};
  KVNEntityHandle mapping = nullptr;
  api.KVNMathFct3DLinearCreate(&linear, &mapping);
  using Transform = KVNSurfTransformData;
  auto transform = Framed<Transform>();
  transform.m_pTransformationFunction = mapping, transform.m_pBaseSurface = base;
  ExpectBack(api.KVNSurfTransformCreate, api.KVNSurfTransformGet, transform, &Transform::m_pTransformationFunction,
             &Transform::m_pBaseSurface);
}

TEST_F(SurfacesTest, BlendsComeBackAsTheyWereGiven) {
  KVNEntityHandle curve = Polyline(0), other = Polyline(5), surface = Plane();
  using Blend01 = KVNSurfBlend01Data;
  auto blend01 = Framed<Blend01>();
  blend01.m_pHandle1 = curve, blend01.m_pHandle2 = other;
  ExpectBack(api.KVNSurfBlend01Create, api.KVNSurfBlend01Get, blend01, &Blend01::m_pHandle1, &Blend01::m_pHandle2,
             &Blend01::m_pHandle3);

  using Blend02 = KVNSurfBlend02Data;
  auto blend02 = Framed<Blend02>();
  // One surface fills two handles and others stay unset. All seven are compared, so a part that
  // moved to an unset place would show.
  blend02.m_pHandle1 = blend02.m_pHandle6 = surface, blend02.m_pHandle3 = curve, blend02.m_pHandle5 = other;
  blend02.m_bFlag2 = blend02.m_bVariant = 1, blend02.m_dSignedValue1 = -2, blend02.m_dSignedValue2 = 3;
  ExpectBack(api.KVNSurfBlend02Create, api.KVNSurfBlend02Get, blend02, &Blend02::m_pHandle1, &Blend02::m_pHandle2,
             &Blend02::m_pHandle3, &Blend02::m_pHandle4, &Blend02::m_pHandle5, &Blend02::m_pHandle6,
             &Blend02::m_pHandle7, &Blend02::m_bFlag1, &Blend02::m_bFlag2, &Blend02::m_bFlag3,
             &Blend02::m_dSignedValue1, &Blend02::m_dSignedValue2, &Blend02::m_bVariant);

  using Blend03 = KVNSurfBlend03Data;
  // The numbers run on from array to array, 0 to 7 and then 8 to 10, so none can be taken for
  // another's. The points do the same: i = 7 goes to points[1][1] as (7, 14, 21).
  double values[4][2] = {{0, 1}, {2, 3}, {4, 5}, {6, 7}}, extra[] = {8, 9, 10};
  uint32_t counts[] = {4, 5};
  KVNVector3dData points[3][6];
  for (int i = 0; i < 18; ++i) points[i / 6][i % 6] = Vector(i, 2 * i, 3 * i);
  auto blend03 = Framed<Blend03>();
  blend03.m_uiSectionCount = 2, blend03.m_puiValues = counts;
  blend03.m_pdValues1 = values[0], blend03.m_pdValues2 = values[1];
  blend03.m_pdValues3 = values[2], blend03.m_pdValues4 = values[3];
  blend03.m_pPoints1 = points[0], blend03.m_pPoints2 = points[1], blend03.m_pPoints3 = points[2];
  blend03.m_dValue1 = 1, blend03.m_dValue2 = 2, blend03.m_dValue3 = 3, blend03.m_dValue4 = 4;
  for (int i = 0; i < 6; ++i) blend03.m_auiParameters[i] = 10 + i;
  blend03.m_bFlag3 = 1;
  blend03.m_uiExtraCount = 3, blend03.m_pdExtraValues = extra;
  // ExpectBack leaves in its argument what was read back, so it works on a copy; blend03 keeps the
  // original for the comparisons and for the second create call.
  Blend03 back = blend03;
  ExpectBack(api.KVNSurfBlend03Create, api.KVNSurfBlend03Get, back, &Blend03::m_uiSectionCount, &Blend03::m_dValue1,
             &Blend03::m_dValue2, &Blend03::m_dValue3, &Blend03::m_dValue4, &Blend03::m_bFlag1, &Blend03::m_bFlag2,
             &Blend03::m_bFlag3, &Blend03::m_uiExtraCount);
  // Arrays may come back at other addresses, so they are compared element by element and are left
  // out of the list above.
  ExpectElements(values[0], back.m_pdValues1, 2);
  ExpectElements(values[1], back.m_pdValues2, 2);
  ExpectElements(values[2], back.m_pdValues3, 2);
  ExpectElements(values[3], back.m_pdValues4, 2);
  ExpectElements(counts, back.m_puiValues, 2);
  ExpectElements(points[0], back.m_pPoints1, 6);
  ExpectElements(points[1], back.m_pPoints2, 6);
  ExpectElements(points[2], back.m_pPoints3, 6);
  ExpectElements(blend03.m_auiParameters, back.m_auiParameters, 6);
  ExpectElements(extra, back.m_pdExtraValues, 3);

  // A fourth value of zero is accepted but reads back as 1, so this case is checked by hand and
  // not as a round trip.
  blend03.m_dValue4 = 0;
  KVNEntityHandle blend = nullptr;
  ASSERT_EQ(api.KVNSurfBlend03Create(&blend03, &blend), KVN_SUCCESS);
  back = Prepared<Blend03>();
  ASSERT_EQ(api.KVNSurfBlend03Get(blend, &back), KVN_SUCCESS);
  EXPECT_EQ(back.m_dValue4, 1);
  api.KVNSurfBlend03Get(nullptr, &back);
}

TEST_F(SurfacesTest, NurbsComeBackAsTheyWereGiven) {
  // A knot count is control points + degree + 1: 4 + 2 + 1 = 7 by u and 2 + 1 + 1 = 4 by v. The 4
  // * 2 = 8 points are numbered with the second direction running fastest, so i = 5 is (2, 1, 25).
  double u_knots[] = {0, 0, 0, 1, 2, 2, 2}, v_knots[] = {0, 0, 3, 3}, weights[] = {1, 2, 1, 2, 1, 2, 1, 2};
  KVNVector3dData points[8];
  for (int i = 0; i < 8; ++i) points[i] = Vector(i / 2, i % 2, i * i);
  using Nurbs = KVNSurfNurbsData;
  // Once rational and once without weights, which then have to stay missing. The cast gives both
  // items of the list the type double*, which the loop needs.
  for (double* w : {weights, static_cast<double*>(nullptr)}) {
    Nurbs nurbs{sizeof(Nurbs), 1, 9, 2, 1, 7, 4, 4, 2, u_knots, v_knots, w, points};
    ExpectBack(api.KVNSurfNurbsCreate, api.KVNSurfNurbsGet, nurbs, &Nurbs::m_eKnotKind, &Nurbs::m_eSurfaceForm,
               &Nurbs::m_uiUDegree, &Nurbs::m_uiVDegree, &Nurbs::m_uiUKnotCount, &Nurbs::m_uiVKnotCount,
               &Nurbs::m_uiUControlPointCount, &Nurbs::m_uiVControlPointCount);
    ExpectElements(u_knots, nurbs.m_pdUKnots, 7);
    ExpectElements(v_knots, nurbs.m_pdVKnots, 4);
    ExpectElements(points, nurbs.m_pControlPoints, 8);
    if (w) ExpectElements(weights, nurbs.m_pdWeights, 8);
    else EXPECT_EQ(nurbs.m_pdWeights, nullptr);
  }

  const Nurbs good{sizeof(Nurbs), 1, 9, 2, 1, 7, 4, 4, 2, u_knots, v_knots, weights, points};
  const auto refusal = [&](auto change) {
    // Each change starts from a fresh copy of good, so a refusal has one cause and changes do not
    // add up.
    Nurbs data = good;
    change(data);
    KVNEntityHandle surface = nullptr;
    const KVNResultCode code = api.KVNSurfNurbsCreate(&data, &surface);
    EXPECT_EQ(surface, nullptr);
    return code;
  };
  EXPECT_EQ(refusal([](Nurbs& data) { data.m_uiUKnotCount = 6; }), KVN_SRF_CANNOT_CREATE_CANONICAL);
  // In 32 bits 0xffffffff + 2 + 1 wraps round to 2. The refusal has to come before points are read
  // by this count, as the array holds 8.
  EXPECT_EQ(refusal([](Nurbs& data) { data.m_uiUControlPointCount = 0xffffffff; }), KVN_SRF_CANNOT_CREATE_CANONICAL);
  EXPECT_EQ(refusal([](Nurbs& data) { data.m_pdVKnots = nullptr; }), KVN_SRF_CANNOT_CREATE_CANONICAL);
  // With the count still 4 this gives 0, 0, 0, 1 as the v knots. For degree 1 the usable range
  // lies between the second and the third knot, here 0 to 0, so the surface would have no extent.
  EXPECT_EQ(refusal([](Nurbs& data) { data.m_pdVKnots = data.m_pdUKnots; }), KVN_SRF_CANNOT_CREATE_CANONICAL);
}

TEST_F(SurfacesTest, RefusedSurfacesLeaveTheHandleAlone) {
  const auto cylinder = [&](auto change) { return Refusal(api.KVNSurfCylinderCreate, change); };
  using Cylinder = KVNSurfCylinderData;
  // The data is refused here for want of a radius. The later cases set it to 1, so that their own
  // change is what is found.
  EXPECT_EQ(cylinder([](Cylinder&) {}), KVN_SRF_CANNOT_CREATE_CANONICAL);
  EXPECT_EQ(cylinder([](Cylinder& data) { data.m_dRadius = 1, data.m_sTransformation.m_sXAxis = Vector(0, 2, 0); }),
            KVN_TRANSFORMATION3D_NON_ORTHO_NOR_UNIT);
  // A factor of 0 would send all values of u to the same place.
  EXPECT_EQ(cylinder([](Cylinder& data) { data.m_dRadius = 1, data.m_sUVParameterization.m_dUCoeffA = 0; }),
            KVN_SRF_INVALID_PARAMETERS);
  const auto endless = [](Cylinder& data) {  // in the direction that is an angle
    // Both limits are raised, so the angle is overrun whether it is u or v.
    data.m_dRadius = 1, data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 1e6, 1e6};
  };
  EXPECT_EQ(cylinder(endless), KVN_SRF_INVALID_PARAMETERS);

  // The parts of a refused surface stay the host's.
  KVNEntityHandle curve = Polyline(0), plane = Plane();
  const auto extrusion = [&](KVNEntityHandle curve, KVNVector3dData direction, double end) {
    return Refusal(api.KVNSurfExtrusionCreate, [&](KVNSurfExtrusionData& data) {
      data.m_pCurve = curve, data.m_sDirection = direction;
      // Without the swap u is the curve's parameter, so m_dX of the upper limit is the one that
      // can run past the curve's end.
      data.m_sUVParameterization.m_bSwapUV = 0;
      data.m_sUVParameterization.m_sUVDomain.m_sMax.m_dX = end;
    });
  };
  EXPECT_EQ(extrusion(nullptr, Vector(0, 0, 1), 1), KVN_SRF_CANNOT_CREATE_CANONICAL);
  EXPECT_EQ(extrusion(plane, Vector(0, 0, 1), 1), KVN_SRF_CANNOT_CREATE_CANONICAL);
  EXPECT_EQ(extrusion(curve, Vector(0, 0, 0), 1), KVN_SRF_CANNOT_CREATE_CANONICAL);
  EXPECT_EQ(extrusion(curve, Vector(0, 0, 1), 2), KVN_SRF_INVALID_PARAMETERS);  // beyond the curve
  EXPECT_TRUE(IsAlive(curve) && IsAlive(plane));

  // An offset surface has no frame of its own, not even a wrong one.
  auto offset = Framed<KVNSurfOffsetData>();
  offset.m_pBaseSurface = plane;
  // An axis that is not of unit length made the cylinder above fail; here it is ignored and the
  // surface is created.
  offset.m_sTransformation.m_sXAxis = Vector(7, 7, 7);
  KVNEntityHandle surface = nullptr;
  EXPECT_EQ(api.KVNSurfOffsetCreate(&offset, &surface), KVN_SUCCESS);
  EXPECT_EQ(api.KVNSurfFromCurvesCreate(nullptr, nullptr), KVN_NOT_IMPLEMENTED);
}

}  // namespace
}  // namespace kvn::test
