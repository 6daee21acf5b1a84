// Curves and math functions as a host makes and reads them.
#include <bit>
#include <cmath>
#include <vector>

#include "geometry/round_trip.h"

namespace kvn::test {
namespace {

// Makes each kind of math function and curve from a structure, reads it back and expects the same
// values, then checks which structures are refused and with what code. ExpectBack does the round
// trip and leaves the structure filled by Get, whose arrays the tests then compare with their own;
// Refusal starts from a framed structure and spoils it. Entities made early in a test serve as
// parts of later ones, so the order within a test matters. One test evaluates offset curves
// instead, because their placement can't be read back.
class CurvesTest : public RoundTripTest {};

TEST_F(CurvesTest, FunctionsComeBackAsTheyWereGiven) {
  // One array serves twice: all nine numbers are the coefficients of the polynomial, and the first
  // three go into the combination further down.
  double numbers[] = {3, 1, 4, 1, 5, 9, 2, 6, 5};
  auto polynomial = Prepared<KVNMathFct1DPolynomData>();
  polynomial.m_uiCoefficientCount = 9, polynomial.m_pdCoefficients = numbers;
  KVNEntityHandle functions[2];
  // The two handles are kept, because the fraction and the combination below are both built on
  // them. One function can thus belong to several others.
  functions[0] = ExpectBack(api.KVNMathFct1DPolynomCreate, api.KVNMathFct1DPolynomGet, polynomial,
                            &KVNMathFct1DPolynomData::m_uiCoefficientCount);
  // By now the structure holds what Get filled in, so its pointer leads to the array from Get and
  // not to numbers.
  ExpectElements(numbers, polynomial.m_pdCoefficients, 9);

  using Trigonometric = KVNMathFct1DTrigonometricData;
  // Each parameter has a value of its own, so two that changed places would not compare equal.
  Trigonometric cosine{sizeof cosine, 1, 2, 3, 4};
  functions[1] = ExpectBack(api.KVNMathFct1DTrigonometricCreate, api.KVNMathFct1DTrigonometricGet, cosine,
                            &Trigonometric::m_dParameter1, &Trigonometric::m_dParameter2, &Trigonometric::m_dParameter3,
                            &Trigonometric::m_dParameter4);

  using ArctanCos = KVNMathFct1DArctanCosData;
  ArctanCos arctan{sizeof arctan, 1, 2, 3, 4, 5};
  ExpectBack(api.KVNMathFct1DArctanCosCreate, api.KVNMathFct1DArctanCosGet, arctan, &ArctanCos::m_dParameter1,
             &ArctanCos::m_dParameter2, &ArctanCos::m_dParameter3, &ArctanCos::m_dParameter4,
             &ArctanCos::m_dParameter5);

  using Fraction = KVNMathFct1DFractionData;
  // Handles are compared by value: Get must return the very functions that were given, not copies
  // of them.
  Fraction fraction{sizeof fraction, functions[0], functions[1]};
  ExpectBack(api.KVNMathFct1DFractionCreate, api.KVNMathFct1DFractionGet, fraction, &Fraction::m_pNumerator,
             &Fraction::m_pDenominator);

  using Combination = KVNMathFct1DCombinationData;
  Combination sum{sizeof sum, 2, functions, numbers};
  ExpectBack(api.KVNMathFct1DCombinationCreate, api.KVNMathFct1DCombinationGet, sum, &Combination::m_uiFunctionCount);
  ExpectElements(functions, sum.m_ppFunctions, 2);
  // Two functions go with three coefficients, 3, 1 and 4. The array is one longer than
  // m_uiFunctionCount, and a caller has to size it so.
  ExpectElements(numbers, sum.m_pdCoefficients, 3);

  KVNMathFct3DLinearData linear{sizeof linear, {1, 2, 3, 4, 5, 6, 7, 8, 9}, {10, 11, 12}};
  // The matrix and the vector lie inside the structure, so Get overwrites them. Without this copy
  // the comparison below would set the result against itself.
  const KVNMathFct3DLinearData given = linear;
  KVNEntityHandle mapping = ExpectBack(api.KVNMathFct3DLinearCreate, api.KVNMathFct3DLinearGet, linear,
                                       &KVNMathFct3DLinearData::m_usDataSize);
  ExpectElements(given.m_adMatrix, linear.m_adMatrix, 9);
  ExpectElements(given.m_adVector, linear.m_adVector, 3);

  using NonLinear = KVNMathFct3DNonLinearData;
  // The second function may be missing: the null is accepted and must come back as null.
  NonLinear non_linear{sizeof non_linear, mapping, nullptr, 7};
  ExpectBack(api.KVNMathFct3DNonLinearCreate, api.KVNMathFct3DNonLinearGet, non_linear, &NonLinear::m_pFunction1,
             &NonLinear::m_pFunction2, &NonLinear::m_dValue);
}

TEST_F(CurvesTest, CurvesComeBackAsTheyWereGiven) {
  KVNVector3dData points[] = {Vector(0, 0, 0), Vector(1, 1, 0), Vector(2, 0, 1), Vector(3, 1, 1)};

  auto line = Framed<KVNCrvLineData>();
  line.m_bIs2D = 1;
  // The line and the circle are kept as parts for the composite; the circle is also the base of
  // the transformed and the offset curve.
  KVNEntityHandle curves[2];
  curves[0] = ExpectBack(api.KVNCrvLineCreate, api.KVNCrvLineGet, line, &KVNCrvLineData::m_bIs2D);

  auto circle = Framed<KVNCrvCircleData>();
  circle.m_dRadius = 5;
  curves[1] = ExpectBack(api.KVNCrvCircleCreate, api.KVNCrvCircleGet, circle, &KVNCrvCircleData::m_dRadius);

  auto ellipse = Framed<KVNCrvEllipseData>();
  ellipse.m_dRadius1 = 2, ellipse.m_dRadius2 = 3;
  ExpectBack(api.KVNCrvEllipseCreate, api.KVNCrvEllipseGet, ellipse, &KVNCrvEllipseData::m_dRadius1,
             &KVNCrvEllipseData::m_dRadius2);

  // Both parameterizations are tried with the same dimensions, so a kind that got lost on the way
  // would show in one of the two rounds.
  for (uint8_t kind : {0, 1}) {
    auto parabola = Framed<KVNCrvParabolaData>();
    parabola.m_dFocalLength = 2, parabola.m_ucParameterizationKind = kind;
    ExpectBack(api.KVNCrvParabolaCreate, api.KVNCrvParabolaGet, parabola, &KVNCrvParabolaData::m_dFocalLength,
               &KVNCrvParabolaData::m_ucParameterizationKind);

    auto hyperbola = Framed<KVNCrvHyperbolaData>();
    hyperbola.m_dSemiAxis = 2, hyperbola.m_dSemiImaginaryAxis = 3, hyperbola.m_ucParameterizationKind = kind;
    ExpectBack(api.KVNCrvHyperbolaCreate, api.KVNCrvHyperbolaGet, hyperbola, &KVNCrvHyperbolaData::m_dSemiAxis,
               &KVNCrvHyperbolaData::m_dSemiImaginaryAxis, &KVNCrvHyperbolaData::m_ucParameterizationKind);
  }

  using Polyline = KVNCrvPolyLineData;
  auto polyline = Framed<Polyline>();
  // Only the count is passed to ExpectBack. The pointer differs after Get by design, and the
  // points are compared one by one instead.
  polyline.m_uiPointCount = 4, polyline.m_pPoints = points;
  ExpectBack(api.KVNCrvPolyLineCreate, api.KVNCrvPolyLineGet, polyline, &Polyline::m_uiPointCount);
  ExpectElements(points, polyline.m_pPoints, 4);

  using Composite = KVNCrvCompositeData;
  // One curve each way, so senses that were swapped or all set alike would be noticed.
  uint8_t senses[] = {0, 1};
  auto composite = Framed<Composite>();
  composite.m_uiCurveCount = 2, composite.m_ppCurves = curves, composite.m_pbSenses = senses, composite.m_bClosed = 1;
  ExpectBack(api.KVNCrvCompositeCreate, api.KVNCrvCompositeGet, composite, &Composite::m_uiCurveCount,
             &Composite::m_bClosed);
  ExpectElements(curves, composite.m_ppCurves, 2);
  ExpectElements(senses, composite.m_pbSenses, 2);

  double coefficients[] = {0, 1};
  // One function stands in all three places of the equation, which is allowed and must come back
  // as the same handle three times.
  KVNMathFct1DPolynomData polynomial{sizeof polynomial, 2, coefficients};
  KVNEntityHandle function = nullptr;
  api.KVNMathFct1DPolynomCreate(&polynomial, &function);

  using Equation = KVNCrvEquationData;
  auto equation = Framed<Equation>();
  // The framed curve uses 0.5 to 1.5 of its definition, which lies within this interval of 0 to 2.
  equation.m_sFunctionInterval = Interval(0, 2);
  equation.m_pFunction1 = equation.m_pFunction2 = equation.m_pFunction3 = function;
  ExpectBack(api.KVNCrvEquationCreate, api.KVNCrvEquationGet, equation, &Equation::m_sFunctionInterval,
             &Equation::m_pFunction1, &Equation::m_pFunction2, &Equation::m_pFunction3);

  // The identity: a unit matrix and a zero vector. Where the curve goes isn't tested here, only
  // that the function and the base come back.
  KVNMathFct3DLinearData linear{sizeof linear, {1, 0, 0, 0, 1, 0, 0, 0, 1}, {}};
  KVNEntityHandle mapping = nullptr;
  api.KVNMathFct3DLinearCreate(&linear, &mapping);
  auto transform = Framed<KVNCrvTransformData>();
  transform.m_pTransformationFunction = mapping, transform.m_pBaseCurve = curves[1];
  ExpectBack(api.KVNCrvTransformCreate, api.KVNCrvTransformGet, transform,
             &KVNCrvTransformData::m_pTransformationFunction, &KVNCrvTransformData::m_pBaseCurve);

  using Offset = KVNCrvOffsetData;
  auto offset = Framed<Offset>();
  // The framed placement is replaced by one that moves nothing. ExpectBack compares
  // transformations, and for an offset curve Get can only return this one.
  offset.m_sTransformation = Prepared<KVNMiscCartesianTransformationData>();
  offset.m_sTransformation.m_sXAxis.m_dX = offset.m_sTransformation.m_sYAxis.m_dY = 1;
  offset.m_sTransformation.m_sScale = Vector(1, 1, 1);
  offset.m_pBaseCurve = curves[1], offset.m_dOffsetDistance = 0.5, offset.m_sOffsetDirection = Vector(0, 0, 1);
  ExpectBack(api.KVNCrvOffsetCreate, api.KVNCrvOffsetGet, offset, &Offset::m_pBaseCurve, &Offset::m_dOffsetDistance,
             &Offset::m_sOffsetDirection);
}

// Get has no transformation to report for an offset curve, so the one that was given moves its base.
TEST_F(CurvesTest, PlacedOffsetCurvesPassTheRightPoints) {
  auto line = Prepared<KVNCrvLineData>();
  // The line is used just as it is defined, from (0, 0, 0) at 0 to (1, 0, 0) at 1.
  line.m_sParameterization = {sizeof(KVNParameterizationData), Interval(0, 1), 1, 0};
  KVNEntityHandle base = nullptr, curve = nullptr;
  api.KVNCrvLineCreate(&line, &base);
  auto offset = Framed<KVNCrvOffsetData>();
  // The factors have the same size, so the offset stays an offset, with its distance doubled to 2.
  // The minus sign mirrors the third axis, which has to work as well. The framed factors 2, 3 and
  // -1 would be refused.
  offset.m_sTransformation.m_sScale = Vector(2, 2, -2);
  offset.m_pBaseCurve = base, offset.m_dOffsetDistance = 1, offset.m_sOffsetDirection = Vector(0, 0, 1);
  ASSERT_EQ(api.KVNCrvOffsetCreate(&offset, &curve), KVN_SUCCESS);
  // The placement ends up in the base that the new curve reports, but the handle the host passed
  // in must remain valid.
  EXPECT_TRUE(IsAlive(base));

  // The second curve, made from what Get says, is the first: X to Y and Y to Z, twice as large, from (1, 2, 3).
  KVNEntityHandle again = nullptr;
  // The structure is filled again from the curve: it now names the moved base, and creating from
  // it must not apply the placement a second time.
  ASSERT_EQ(api.KVNCrvOffsetGet(curve, &offset), KVN_SUCCESS);
  ASSERT_EQ(api.KVNCrvOffsetCreate(&offset, &again), KVN_SUCCESS);
  for (KVNEntityHandle each : {curve, again}) {
    auto point = Prepared<KVNVector3dData>();
    ASSERT_EQ(api.KVNCrvEvaluate(each, 0.5, 0, &point), KVN_SUCCESS);
    // The parameter 0.5 is 2 * 0.5 = 1 of the definition, the point (1, 0, 0) of the line. The
    // offset of 1 goes along tangent cross direction, to (1, -1, 0). Doubled and turned, x goes to
    // Y and y to Z: (1, 2 + 2, 3 - 2) = (1, 4, 1).
    EXPECT_TRUE(Same(point, Vector(1, 4, 1))) << point.m_dX << " " << point.m_dY << " " << point.m_dZ;
  }
}

TEST_F(CurvesTest, HelicesComeBackAsTheyWereGiven) {
  using Kind0 = KVNCrvHelixKind0Data;
  using Kind1 = KVNCrvHelixKind1Data;
  auto helix = Framed<KVNCrvHelixData>();
  // A helix of kind 0 is described by these values alone, without any functions.
  const Kind0 steady{sizeof(Kind0), 1, Vector(1, 0, 0), Vector(0, 0, 0), Vector(0, 0, 1), 0.5, 0.25};
  helix.m_sKind0 = steady;
  ExpectBack(api.KVNCrvHelixCreate, api.KVNCrvHelixGet, helix, &KVNCrvHelixData::m_uiHelixKind);
  // The nested structure is compared here member by member, since ExpectBack was given only the
  // kind.
  EXPECT_TRUE(Same(helix.m_sKind0, steady, &Kind0::m_bDirectionFlag, &Kind0::m_sPoint1, &Kind0::m_sPoint2,
                   &Kind0::m_sPoint3, &Kind0::m_dValue1, &Kind0::m_dValue2));

  auto cosine = Prepared<KVNMathFct1DTrigonometricData>();
  KVNEntityHandle law = nullptr;
  api.KVNMathFct1DTrigonometricCreate(&cosine, &law);
  // Kind 1 takes three functions besides its points and values; the same cosine serves for all of
  // them.
  const Kind1 laws{sizeof(Kind1), 1, Vector(1, 0, 0), Vector(0, 0, 1), Vector(1, 0, 0), law, law, law, 1, 2, 3, 4};
  // The laws are complete, so the interval is the only fault: it starts at 0.25 from Framed and
  // would end at 0.
  const auto without_interval = [&](auto& d) {
    d.m_uiHelixKind = 1, d.m_sKind1 = laws, d.m_sParameterization.m_sInterval.m_dMax = 0;
  };
  EXPECT_EQ(Refusal(api.KVNCrvHelixCreate, without_interval), KVN_CRV_INVALID_PARAMETER);
  // A refused helix must not take its functions with it, as the law is needed again for the good
  // one below.
  EXPECT_TRUE(IsAlive(law));
  // Started afresh, because the structure still holds what Get wrote for the first helix.
  helix = Framed<KVNCrvHelixData>();
  helix.m_uiHelixKind = 1, helix.m_sKind1 = laws;
  ExpectBack(api.KVNCrvHelixCreate, api.KVNCrvHelixGet, helix, &KVNCrvHelixData::m_uiHelixKind);
  EXPECT_TRUE(Same(helix.m_sKind1, laws, &Kind1::m_bDirectionFlag, &Kind1::m_sPoint1, &Kind1::m_sPoint2,
                   &Kind1::m_sPoint3, &Kind1::m_pHandle1, &Kind1::m_pHandle2, &Kind1::m_pHandle3, &Kind1::m_dValue1,
                   &Kind1::m_dValue2, &Kind1::m_dValue3, &Kind1::m_dValue4));
}

TEST_F(CurvesTest, CurvesFromSurfacesComeBackAsTheyWereGiven) {
  auto plane = Framed<KVNSurfPlaneData>();
  auto line = Framed<KVNCrvLineData>();
  KVNEntityHandle surface = nullptr, uv_curve = nullptr;
  api.KVNSurfPlaneCreate(&plane, &surface);
  api.KVNCrvLineCreate(&line, &uv_curve);
  auto on_surface = Framed<KVNCrvOnSurfData>();
  on_surface.m_pUVCurve = uv_curve, on_surface.m_pSurface = surface;
  ExpectBack(api.KVNCrvOnSurfCreate, api.KVNCrvOnSurfGet, on_surface, &KVNCrvOnSurfData::m_pUVCurve,
             &KVNCrvOnSurfData::m_pSurface);
  // First the surface is missing, then a curve stands in its place. The two mistakes have
  // different codes.
  EXPECT_EQ(Refusal(api.KVNCrvOnSurfCreate, [&](auto& d) { d.m_pUVCurve = uv_curve; }), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(Refusal(api.KVNCrvOnSurfCreate, [&](auto& d) { d.m_pUVCurve = d.m_pSurface = uv_curve; }),
            KVN_INVALID_ENTITY_TYPE);

  using Boundary = KVNCrvBlend02BoundaryData;
  KVNVector3dData points[] = {Vector(0, 0, 0), Vector(1, 1, 0), Vector(2, 0, 1)};
  auto boundary = Framed<Boundary>();
  // One plane stands for the blend surface and for the other handle, since nothing is evaluated
  // here and only the round trip counts.
  boundary.m_pBlendSurface = boundary.m_pHandle = surface;
  boundary.m_uiBoundIndex = 3;
  boundary.m_uiPointCount = 3, boundary.m_pPoints = points;
  boundary.m_dValue1 = 1, boundary.m_dValue2 = 2;
  // The second flag stays unset between two that are set, so a flag stored in its neighbour's
  // place would show.
  boundary.m_bFlag1 = 1, boundary.m_bFlag3 = 1;
  // These two are plain 64-bit numbers, not entities. Neither fits in 32 bits, and the second is
  // the bit pattern of a double, so they must be carried over bit by bit.
  boundary.m_pHandle2 = 0x123456789, boundary.m_pHandle3 = std::bit_cast<uint64_t>(0.1);
  boundary.m_sVector1 = Vector(4, 5, 6), boundary.m_uiValue1 = 7;
  boundary.m_sVector2 = Vector(8, 9, 10), boundary.m_uiValue2 = 11;
  ExpectBack(api.KVNCrvBlend02BoundaryCreate, api.KVNCrvBlend02BoundaryGet, boundary, &Boundary::m_pBlendSurface,
             &Boundary::m_uiBoundIndex, &Boundary::m_uiPointCount, &Boundary::m_dValue1, &Boundary::m_dValue2,
             &Boundary::m_pHandle, &Boundary::m_bFlag1, &Boundary::m_bFlag2, &Boundary::m_bFlag3, &Boundary::m_pHandle2,
             &Boundary::m_pHandle3, &Boundary::m_sVector1, &Boundary::m_uiValue1, &Boundary::m_sVector2,
             &Boundary::m_uiValue2);
  ExpectElements(points, boundary.m_pPoints, 3);

  using Intersection = KVNCrvIntersectionData;
  using Crossing = KVNCrvIntersectionCrossingPointData;
  const KVNVector2dData uv1{sizeof uv1, 1, 2}, uv2{sizeof uv2, 3, 4};
  // The second crossing has the two UV points the other way round and other values, so mixed up
  // sides or entries would be noticed.
  Crossing crossings[] = {{sizeof(Crossing), Vector(0, 0, 0), uv1, uv2, Vector(1, 2, 3), 0, 1, 1},
                          {sizeof(Crossing), Vector(4, 0, 0), uv2, uv1, Vector(3, 2, 1), 2, 1, 0}};
  auto intersection = Framed<Intersection>();
  intersection.m_pSurface1 = intersection.m_pSurface2 = surface;
  intersection.m_bFlag1 = 1, intersection.m_bFlag3 = 1, intersection.m_bFlag4 = 1;
  intersection.m_uiCrossingPointCount = 2, intersection.m_pCrossingPoints = crossings;
  intersection.m_sVector1 = Vector(4, 5, 6), intersection.m_uiValue1 = 7;
  intersection.m_sVector2 = Vector(8, 9, 10), intersection.m_uiValue2 = 11;
  intersection.m_pHandle1 = 12, intersection.m_pHandle2 = 13;
  ExpectBack(api.KVNCrvIntersectionCreate, api.KVNCrvIntersectionGet, intersection, &Intersection::m_pSurface1,
             &Intersection::m_pSurface2, &Intersection::m_bFlag1, &Intersection::m_bFlag2, &Intersection::m_bFlag3,
             &Intersection::m_uiCrossingPointCount, &Intersection::m_sVector1, &Intersection::m_uiValue1,
             &Intersection::m_sVector2, &Intersection::m_uiValue2, &Intersection::m_pHandle1, &Intersection::m_pHandle2,
             &Intersection::m_bFlag4);
  // The crossings are structures in an array of their own, so they are compared here by their
  // members; the count was already checked by ExpectBack.
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(Same(crossings[i], intersection.m_pCrossingPoints[i], &Crossing::m_sPosition, &Crossing::m_sUV1,
                     &Crossing::m_sUV2, &Crossing::m_sVector, &Crossing::m_dValue1, &Crossing::m_dValue2,
                     &Crossing::m_bFlag));
  }
}

TEST_F(CurvesTest, NurbsComeBackAsTheyWereGiven) {
  using Nurbs = KVNCrvNurbsData;
  // Four control points of degree 2 need 4 + 2 + 1 = 7 knots, with the end knots repeated three
  // times.
  KVNVector3dData points[] = {Vector(1, 0, 0), Vector(1, 1, 0), Vector(0, 1, 0), Vector(-1, 1, 0)};
  // The weights are powers of two: multiplying or dividing by them loses nothing, so the points
  // can be expected back exactly.
  double weights[] = {1, 0.5, 0.25, 1}, knots[] = {0, 0, 0, 1, 2, 2, 2};
  auto nurbs = Prepared<Nurbs>();
  nurbs.m_uiDegree = 2;
  nurbs.m_uiControlPointCount = 4, nurbs.m_pControlPoints = points;
  nurbs.m_uiWeightCount = 4, nurbs.m_pdWeights = weights;
  nurbs.m_uiKnotCount = 7, nurbs.m_pdKnots = knots;
  // Kept from before the round trip, with pointers to the arrays above. Afterwards nurbs points to
  // the arrays from Get.
  const Nurbs given = nurbs;
  ExpectBack(api.KVNCrvNurbsCreate, api.KVNCrvNurbsGet, nurbs, &Nurbs::m_uiDegree, &Nurbs::m_uiControlPointCount,
             &Nurbs::m_uiWeightCount, &Nurbs::m_uiKnotCount);
  ExpectElements(points, nurbs.m_pControlPoints, 4);
  ExpectElements(weights, nurbs.m_pdWeights, 4);
  ExpectElements(knots, nurbs.m_pdKnots, 7);
  // Neither of these was set by the test, so they are worked out from the other data.
  EXPECT_EQ(nurbs.m_bIsRational, 1);
  EXPECT_EQ(nurbs.m_eKnotKind, 1);

  // What doesn't fit together makes no curve.
  for (auto spoil : {+[](Nurbs& d) { d.m_uiKnotCount = 6; }, +[](Nurbs& d) { d.m_uiWeightCount = 3; },
                     +[](Nurbs& d) { d.m_uiDegree = 0xffffffff; }, +[](Nurbs& d) { d.m_pdKnots = nullptr; },
                     +[](Nurbs& d) { d.m_pdWeights = nullptr; }}) {
    // Each case starts from the good structure, so it has a single fault: six knots for seven,
    // three weights for four points, a missing array, or a degree so large that adding 1 to it in
    // 32 bits gives 0.
    nurbs = given;
    spoil(nurbs);
    KVNEntityHandle curve = nullptr;
    EXPECT_EQ(api.KVNCrvNurbsCreate(&nurbs, &curve), KVN_CRV_NURBS_CANNOT_ACCESS_APPROX);
  }
}

TEST_F(CurvesTest, RefusedCurvesLeaveTheHandleAlone) {
  auto line = Framed<KVNCrvLineData>();
  KVNEntityHandle base = nullptr;
  api.KVNCrvLineCreate(&line, &base);
  const auto nothing = [](auto&) {};
  // Framed has (0, 1, 0) as its X axis, so the Y axis set here is the same and the two are no
  // longer at right angles.
  EXPECT_EQ(Refusal(api.KVNCrvLineCreate, [](auto& d) { d.m_sTransformation.m_sYAxis = Vector(0, 1, 0); }),
            KVN_TRANSFORMATION3D_NON_ORTHO_NOR_UNIT);
  // With the factor 0 the whole interval would fall on one parameter of the definition.
  EXPECT_EQ(Refusal(api.KVNCrvLineCreate, [](auto& d) { d.m_sParameterization.m_dCoeffA = 0; }),
            KVN_CRV_INVALID_PARAMETER);
  // The interval would run from 1 to 0.75, as Framed ends it there.
  EXPECT_EQ(Refusal(api.KVNCrvLineCreate, [](auto& d) { d.m_sParameterization.m_sInterval.m_dMin = 1; }),
            KVN_CRV_INVALID_PARAMETER);
  EXPECT_EQ(Refusal(api.KVNCrvLineCreate, [](auto& d) { d.m_sTransformation.m_sScale = Vector(1, -INFINITY, 1); }),
            KVN_TRANSFORMATION3D_NON_ORTHO_NOR_UNIT);
  // The radius is set so that only the interval is at fault; the next line leaves the radius out
  // and gets the circle's own code.
  const auto endless = [](auto& d) { d.m_dRadius = 1, d.m_sParameterization.m_sInterval.m_dMax = 1e300; };
  EXPECT_EQ(Refusal(api.KVNCrvCircleCreate, endless), KVN_CRV_INVALID_PARAMETER) << "it winds without end";
  EXPECT_EQ(Refusal(api.KVNCrvCircleCreate, nothing), KVN_CRV_CIRCLE_CANNOT_CREATE_CANONICAL);
  // Only the kinds 0 and 1 are known to the round trip above; any data for a kind 2 would have no
  // meaning.
  EXPECT_EQ(Refusal(api.KVNCrvHelixCreate, [](auto& d) { d.m_uiHelixKind = 2; }), KVN_ERROR);
  EXPECT_EQ(Refusal(api.KVNCrvPolyLineCreate, nothing), KVN_CRV_POLYLINE_CANNOT_CREATE_CANONICAL);
  EXPECT_EQ(Refusal(api.KVNCrvEquationCreate, nothing), KVN_CRV_EQUATION_CANNOT_CREATE_CANONICAL);
  // The base curve is asked for first.
  const auto skew = [](auto& d) { d.m_sTransformation.m_sYAxis = d.m_sTransformation.m_sXAxis; };
  EXPECT_EQ(Refusal(api.KVNCrvTransformCreate, skew), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(Refusal(api.KVNCrvOffsetCreate, skew), KVN_INVALID_ENTITY_NULL);
  // An offset curve can't be distorted, since it would be none any more.
  EXPECT_EQ(
      Refusal(api.KVNCrvOffsetCreate, [&](auto& d) { d.m_pBaseCurve = base, d.m_sOffsetDirection = Vector(0, 0, 1); }),
      KVN_CRV_OFFSET_CANNOT_CREATE_CANONICAL);

  // The base is there but the function to transform it is not.
  EXPECT_EQ(Refusal(api.KVNCrvTransformCreate, [&](auto& d) { d.m_pBaseCurve = base; }),
            KVN_CRV_TRANSFORM_CANNOT_CREATE_CANONICAL);
  uint8_t senses[] = {1, 1};
  KVNEntityHandle twice[] = {base, base};
  // Framed doubles the parameter, so an end of 1.5 asks for 3 of the definition, more than the two
  // curves give. The composite in the round trip above stays within its curves with an end of
  // 0.75, which is 1.5.
  const auto long_composite = [&](auto& d) {
    d.m_uiCurveCount = 2, d.m_ppCurves = twice, d.m_pbSenses = senses;
    d.m_sParameterization.m_sInterval.m_dMax = 1.5;
  };
  EXPECT_EQ(Refusal(api.KVNCrvCompositeCreate, long_composite), KVN_CRV_INVALID_PARAMETER);
  EXPECT_TRUE(IsAlive(base)) << "the host keeps what a refused curve would have taken";

  auto fraction = Prepared<KVNMathFct1DFractionData>();
  // The handle base is also where the result would go. The calls rely on a refusal leaving it
  // alone, since base is used as a part right after.
  EXPECT_EQ(api.KVNMathFct1DFractionCreate(&fraction, &base), KVN_MATH_FRACTION_INCONSISTENT_NUMERATOR);
  fraction.m_pNumerator = base;
  // The numerator is a curve and so of the wrong type, yet the missing denominator is reported:
  // both are checked for null before their types are looked at.
  EXPECT_EQ(api.KVNMathFct1DFractionCreate(&fraction, &base), KVN_MATH_FRACTION_INCONSISTENT_DENOMINATOR);
  fraction.m_pDenominator = base;  // a curve is no function
  EXPECT_EQ(api.KVNMathFct1DFractionCreate(&fraction, &base), KVN_INVALID_ENTITY_TYPE);
  // A polynomial without coefficients is refused; there is no default such as a constant 0.
  auto polynomial = Prepared<KVNMathFct1DPolynomData>();
  EXPECT_EQ(api.KVNMathFct1DPolynomCreate(&polynomial, &base), KVN_MATH_INCONSISTENT_DATA);
}

}  // namespace
}  // namespace kvn::test
