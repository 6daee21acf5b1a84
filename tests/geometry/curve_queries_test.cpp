// What a host can ask of curves, against what is known of a circle and its like.
#include <gmock/gmock.h>

#include <numbers>
#include <vector>

#include "host.h"

namespace kvn::test {
namespace {

using testing::DoubleNear;
using testing::ElementsAre;

// Puts questions to the host API about a circle of radius 2 and compares the answers with values
// worked out by hand. The fixture makes that circle anew for each test and keeps four vectors for
// results; helpers turn a curve into a NURBS curve or supply a cylinder. The tests go from
// evaluation and projection through measuring to recognising a circle in its NURBS form and in a
// line on a cylinder. Bad arguments are tried beside good ones, since the functions differ in the
// code they return for them.
constexpr double kPi = std::numbers::pi;

class CurveQueriesTest : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    auto data = Prepared<KVNCrvCircleData>();
    // With the coefficient 1 the parameter is the angle itself, so the point at t is (2 cos t, 2
    // sin t, 0) and one full turn is the whole interval.
    data.m_sParameterization.m_sInterval.m_dMax = 2 * kPi;
    data.m_sParameterization.m_dCoeffA = 1;
    data.m_dRadius = 2;
    ASSERT_EQ(api.KVNCrvCircleCreate(&data, &circle_), KVN_SUCCESS);
  }
  // Gets the NURBS data of a curve and builds a second entity from it. It checks with EXPECT
  // because ASSERT can't be used in a function that returns a value, so after a failure the handle
  // may be null.
  KVNEntityHandle Nurbs(KVNEntityHandle curve) {
    auto data = Prepared<KVNCrvNurbsData>();
    KVNEntityHandle nurbs = nullptr;
    EXPECT_EQ(api.KVNCrvBaseGetAsNurbs(curve, 1e-6, 1, &data), KVN_SUCCESS);
    EXPECT_EQ(api.KVNCrvNurbsCreate(&data, &nurbs), KVN_SUCCESS);
    // Get with a null handle gives back the arrays that GetAsNurbs put into data. It must come
    // after Create has read them, and the new curve must not depend on them, since the tests use
    // it later.
    api.KVNCrvNurbsGet(nullptr, &data);
    return nurbs;
  }

  // The cylinder runs once round in u and from -5 to 5 in v. Both coefficients are 1, so u is the
  // angle, and a line along u at v = 0 lies on the same circle as circle_.
  static KVNEntityHandle Cylinder(double radius) {
    auto data = Prepared<KVNSurfCylinderData>();
    data.m_sUVParameterization.m_sUVDomain.m_sMin = {sizeof(KVNVector2dData), 0, -5};
    data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 2 * kPi, 5};
    data.m_sUVParameterization.m_dUCoeffA = data.m_sUVParameterization.m_dVCoeffA = 1;
    data.m_dRadius = radius;
    KVNEntityHandle cylinder = nullptr;
    EXPECT_EQ(api.KVNSurfCylinderCreate(&data, &cylinder), KVN_SUCCESS);
    return cylinder;
  }

  KVNEntityHandle circle_ = nullptr;
  // Room for a point and three derivatives. Each element carries its size, which the API checks
  // before it fills the vector.
  KVNVector3dData vectors_[4] = {Prepared<KVNVector3dData>(), Prepared<KVNVector3dData>(), Prepared<KVNVector3dData>(),
                                 Prepared<KVNVector3dData>()};
};

TEST_F(CurveQueriesTest, EvaluatesPointAndDerivatives) {
  // At pi / 2 the point is (0, 2, 0), and each derivative turns it a further quarter: (-2, 0, 0),
  // (0, -2, 0), (2, 0, 0). Only the coordinate that isn't zero is looked at.
  ASSERT_EQ(api.KVNCrvEvaluate(circle_, kPi / 2, 3, vectors_), KVN_SUCCESS);
  EXPECT_NEAR(vectors_[0].m_dY, 2, 1e-15);
  EXPECT_NEAR(vectors_[1].m_dX, -2, 1e-15);
  EXPECT_NEAR(vectors_[2].m_dY, -2, 1e-15);
  EXPECT_NEAR(vectors_[3].m_dX, 2, 1e-15);

  // Three derivatives are the most that is accepted here; a fourth is an error and would not fit
  // into vectors_ either.
  EXPECT_EQ(api.KVNCrvEvaluate(circle_, 0, 4, vectors_), KVN_ERROR);
  EXPECT_EQ(api.KVNCrvEvaluate(nullptr, 0, 0, vectors_), KVN_INVALID_ENTITY_NULL);
  EXPECT_EQ(api.KVNCrvEvaluate(circle_, std::nan(""), 0, vectors_), KVN_ERROR);
  vectors_[2].m_usDataSize = 1;
  EXPECT_EQ(api.KVNCrvEvaluate(circle_, 0, 3, vectors_), KVN_INVALID_DATA_STRUCT_SIZE);
  // X was near 0 after the first evaluation, so the 2 belongs to the point at parameter 0: a call
  // that fails may already have written vectors, and a caller can't count on the old values.
  EXPECT_EQ(vectors_[0].m_dX, 2);
}

TEST_F(CurveQueriesTest, EvaluatesNormalsOfSurfaces) {
  // The second has no normal to give: its vector stays as it is.
  const KVNEntityHandle surfaces[] = {Cylinder(2), circle_};
  // The second normal starts with 7, 8, 9, so that a write to it would show. The call still
  // succeeds although one of the entities is no surface.
  KVNVector3dData normals[] = {Prepared<KVNVector3dData>(), {sizeof(KVNVector3dData), 7, 8, 9}};
  ASSERT_EQ(api.KVNCrvEvaluatePointAndNormal(circle_, kPi / 2, 2, surfaces, 0, vectors_, normals), KVN_SUCCESS);
  EXPECT_NEAR(vectors_[0].m_dY, 2, 1e-12);
  // The point is (0, 2, 0) on the cylinder of radius 2, so the normal (0, 1, 0) points away from
  // the axis.
  EXPECT_NEAR(normals[0].m_dY, 1, 1e-12);
  EXPECT_EQ(normals[1].m_dX, 7);
  // A wrong size is refused even in the entry whose entity has no normal.
  normals[1].m_usDataSize = 0;
  EXPECT_EQ(api.KVNCrvEvaluatePointAndNormal(circle_, 0, 2, surfaces, 0, vectors_, normals),
            KVN_INVALID_DATA_STRUCT_SIZE);
}

TEST_F(CurveQueriesTest, ProjectsPoints) {
  // From (0, 3, 0) the circle is nearest at (0, 2, 0), distance 1, and farthest at (0, -2, 0),
  // distance 5. Both feet are reported, in the order of their parameters.
  const KVNVector3dData point{sizeof point, 0, 3, 0};
  uint32_t count = 0;
  double *parameters = nullptr, *distances = nullptr;
  ASSERT_EQ(api.KVNCrvProjectPoint(circle_, &point, &count, &parameters, &distances), KVN_SUCCESS);
  EXPECT_THAT(std::vector(parameters, parameters + count),
              ElementsAre(DoubleNear(kPi / 2, 1e-9), DoubleNear(1.5 * kPi, 1e-9)));
  EXPECT_THAT(std::vector(distances, distances + count), ElementsAre(DoubleNear(1, 1e-12), DoubleNear(5, 1e-12)));
  // With a null curve the call gives the two arrays back and clears the pointers. The results must
  // be copied or compared before this; null pointers are accepted too, as the next call shows.
  EXPECT_EQ(api.KVNCrvProjectPoint(nullptr, nullptr, nullptr, &parameters, &distances), KVN_SUCCESS);
  EXPECT_EQ(parameters, nullptr);
  EXPECT_EQ(distances, nullptr);
  EXPECT_EQ(api.KVNCrvProjectPoint(nullptr, nullptr, nullptr, nullptr, nullptr), KVN_SUCCESS);
  EXPECT_EQ(api.KVNCrvProjectPoint(circle_, nullptr, &count, &parameters, nullptr), KVN_ERROR);

  uint8_t found = 0;
  double parameter = 0, distance = 0;
  // The start value may be the very end of the interval, 2 pi. Which foot is found from there
  // isn't checked, only that there is one.
  EXPECT_EQ(api.KVNCrvLocalProjectPoint(circle_, &point, 2 * kPi, &found, &parameter, &distance), KVN_SUCCESS);
  EXPECT_EQ(found, 1);
  // Started at 1, the search settles on the near foot at pi / 2, about 1.571. The distance may be
  // left out by passing null.
  EXPECT_EQ(api.KVNCrvLocalProjectPoint(circle_, &point, 1, &found, &parameter, nullptr), KVN_SUCCESS);
  EXPECT_NEAR(parameter, kPi / 2, 1e-9);
  // 6.3 lies just beyond 2 pi, about 6.283, and a start outside the interval is refused rather
  // than wrapped round.
  EXPECT_EQ(api.KVNCrvLocalProjectPoint(circle_, &point, 6.3, &found, &parameter, &distance),
            KVN_CRV_INVALID_PARAMETER);
}

TEST_F(CurveQueriesTest, Measures) {
  double length = 0;
  EXPECT_EQ(api.KVNCurveLength(circle_, nullptr, &length), KVN_SUCCESS);
  EXPECT_NEAR(length, 4 * kPi, 1e-8);
  // A quarter turn that doesn't begin at 0: pi / 2 times the radius 2 gives pi. A null interval,
  // as above, means the whole curve.
  const KVNIntervalData quarter{sizeof quarter, 1, 1 + kPi / 2};
  EXPECT_EQ(api.KVNCurveLength(circle_, &quarter, &length), KVN_SUCCESS);
  EXPECT_NEAR(length, kPi, 1e-8);

  auto interval = Prepared<KVNIntervalData>();
  EXPECT_EQ(api.KVNCrvGetInterval(circle_, &interval), KVN_SUCCESS);
  EXPECT_EQ(interval.m_dMax, 2 * kPi);
  uint8_t flag = 0;
  EXPECT_EQ(api.KVNCrvIsPeriodic(circle_, &flag), KVN_SUCCESS);
  EXPECT_EQ(flag, 1);
  EXPECT_EQ(api.KVNEntityIsCurve(circle_, &flag), KVN_SUCCESS);
  EXPECT_EQ(flag, 1);
  // A null entity is reported as a wrong type, and the flag, 1 from the call before, is set to 0
  // all the same.
  EXPECT_EQ(api.KVNEntityIsCurve(nullptr, &flag), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(flag, 0);
  EXPECT_EQ(api.KVNEntityIsCurve(circle_, nullptr), -105);

  // The triangle is (0, 0, 0), (4, 0, 0), (0, 4, 0). The point (1, 1, 7) stands above its inside,
  // as 1 + 1 is less than 4, so the distance is just the height 7.
  const KVNVector3dData point{sizeof point, 1, 1, 7};
  vectors_[1].m_dX = vectors_[2].m_dY = 4;
  double distance = 0;
  EXPECT_EQ(api.KVNTrianglePointDistance(&point, vectors_, &distance), KVN_SUCCESS);
  EXPECT_EQ(distance, 7);
  EXPECT_EQ(api.KVNTrianglePointDistance(&point, nullptr, &distance), -105);
}

TEST_F(CurveQueriesTest, RecognisesItsOwnNurbsForm) {
  const KVNEntityHandle nurbs = Nurbs(circle_);
  KVNEntityHandle result = nullptr;
  int32_t kind = -1;
  // The NURBS form was asked for with 1e-6 and is recognised with the wider 1e-4, which leaves
  // room for the deviation of the first step.
  ASSERT_EQ(api.KVNGetCurveAsAnalytic(nurbs, 1e-4, &result, &kind), KVN_SUCCESS);
  EXPECT_EQ(kind, kKVNAnalyticCircle);
  auto circle = Prepared<KVNCrvCircleData>();
  ASSERT_EQ(api.KVNCrvCircleGet(result, &circle), KVN_SUCCESS);
  EXPECT_NEAR(circle.m_dRadius, 2, 1e-6);

  // For a curve that is a circle already no new entity is made: the kind says so and the handle,
  // still set from the call before, becomes null.
  ASSERT_EQ(api.KVNGetCurveAsAnalytic(circle_, 1e-4, &result, &kind), KVN_SUCCESS);
  EXPECT_EQ(kind, kKVNAnalyticAlreadyCircle);
  EXPECT_EQ(result, nullptr);

  // The list names the kinds that may be returned. The circle is found wherever its kind is
  // listed, whatever stands before it, and otherwise the result is none with a null handle.
  const struct {
    std::vector<int32_t> kinds;
    int32_t expected;
  } filters[] = {{{kKVNTypeCrvLine}, kKVNAnalyticNone},
                 {{kKVNTypeCrvComposite, kKVNTypeCrvCircle}, kKVNAnalyticCircle},
                 {{kKVNTypeCrvComposite}, kKVNAnalyticNone}};
  for (const auto& [kinds, expected] : filters) {
    EXPECT_EQ(api.KVNSimplifyCurveWithAnalytics(nurbs, 1e-4, kinds.size(), kinds.data(), &result, &kind), KVN_SUCCESS);
    EXPECT_EQ(kind, expected);
    EXPECT_EQ(result != nullptr, expected != kKVNAnalyticNone);
  }
  EXPECT_EQ(api.KVNGetCurveAsAnalytic(nullptr, 1e-4, &result, &kind), KVN_ERROR);
}

// A line across the parameters of a cylinder is a circle in space.
TEST_F(CurveQueriesTest, RecognisesTheCurveOfACoEdge) {
  auto line = Prepared<KVNCrvLineData>();
  // The line lies in the parameters of the surface: u goes from 0 to 1.5 while v stays 0.
  line.m_bIs2D = 1;
  line.m_sParameterization.m_sInterval = {sizeof(KVNIntervalData), 0, 1.5};
  line.m_sParameterization.m_dCoeffA = 1;
  KVNEntityHandle uv_curve = nullptr, vertex = nullptr, edge = nullptr, coedge = nullptr, loop = nullptr,
                  face = nullptr;
  ASSERT_EQ(api.KVNCrvLineCreate(&line, &uv_curve), KVN_SUCCESS);
  auto vertex_data = Prepared<KVNTopoUniqueVertexData>();
  ASSERT_EQ(api.KVNTopoUniqueVertexCreate(&vertex_data, &vertex), KVN_SUCCESS);
  auto edge_data = Prepared<KVNTopoEdgeData>();
  // One vertex serves both ends although the arc is open, as the result is expected to come from
  // the UV curve and the surface.
  edge_data.m_pStartVertex = edge_data.m_pEndVertex = vertex;
  ASSERT_EQ(api.KVNTopoEdgeCreate(&edge_data, &edge), KVN_SUCCESS);
  auto coedge_data = Prepared<KVNTopoCoEdgeData>();
  coedge_data.m_ucOrientation = 1;  // against its UV curve
  coedge_data.m_pEdge = edge, coedge_data.m_pUVCurve = uv_curve;
  ASSERT_EQ(api.KVNTopoCoEdgeCreate(&coedge_data, &coedge), KVN_SUCCESS);

  KVNEntityHandle result = nullptr;
  int32_t kind = 0;
  EXPECT_EQ(api.KVNGetCurveAsAnalyticFromCoEdge(coedge, 1e-6, &result, &kind), KVN_ERROR) << "no face yet";

  auto loop_data = Prepared<KVNTopoLoopData>();
  loop_data.m_uiCoEdgeSize = 1, loop_data.m_ppCoEdges = &coedge;
  ASSERT_EQ(api.KVNTopoLoopCreate(&loop_data, &loop), KVN_SUCCESS);
  auto face_data = Prepared<KVNTopoFaceData>();
  // The face brings the surface in: the coedge belongs to the loop and the loop to the face, so
  // the same call that failed above can now map the line into space.
  face_data.m_pSurface = Cylinder(2);
  face_data.m_uiLoopSize = 1, face_data.m_ppLoops = &loop;
  ASSERT_EQ(api.KVNTopoFaceCreate(&face_data, &face), KVN_SUCCESS);

  ASSERT_EQ(api.KVNGetCurveAsAnalyticFromCoEdge(coedge, 1e-6, &result, &kind), KVN_SUCCESS);
  EXPECT_EQ(kind, kKVNAnalyticCircle);
  ASSERT_EQ(api.KVNCrvEvaluate(result, 0, 0, vectors_), KVN_SUCCESS);
  // The UV line goes from angle 0 to 1.5, but the coedge runs against it, so the circle found
  // begins at angle 1.5, where x is 2 cos 1.5, about 0.141, and not 2.
  EXPECT_NEAR(vectors_[0].m_dX, 2 * std::cos(1.5), 1e-9) << "it runs the way of the loop";
  EXPECT_EQ(api.KVNGetCurveAsAnalyticFromCoEdge(circle_, 1e-6, &result, &kind), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(api.KVNGetCurveAsAnalyticFromCoEdge(nullptr, 1e-6, &result, &kind), KVN_ERROR);
}

TEST_F(CurveQueriesTest, NurbsFormsHaveTheirOwnCodes) {
  auto data = Prepared<KVNCrvNurbsData>();
  EXPECT_EQ(api.KVNCrvBaseGetAsNurbs(nullptr, 1e-6, 0, &data), KVN_CRV_NURBS_CANNOT_ACCESS_INTERNAL);
  EXPECT_EQ(api.KVNCrvBaseGetAsNurbs(circle_, 1e-6, 0, &data), KVN_SUCCESS);
  // The usual count for a NURBS curve: four control points of degree 2, for instance, need seven
  // knots.
  EXPECT_EQ(data.m_uiKnotCount, data.m_uiControlPointCount + data.m_uiDegree + 1);
  // The arrays are given back before data is used again, since the next call could overwrite the
  // pointers to them.
  api.KVNCrvNurbsGet(nullptr, &data);
  // A tolerance of 0 has a code of its own, different from that of a null curve.
  EXPECT_EQ(api.KVNCrvBaseGetAsNurbs(circle_, 0, 1, &data), KVN_CRV_NURBS_CANNOT_ACCESS_APPROX);
}

}  // namespace
}  // namespace kvn::test
