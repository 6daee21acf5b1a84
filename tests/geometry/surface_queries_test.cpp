// What a host can ask of surfaces.
#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "geometry/round_trip.h"

namespace kvn::test {
namespace {

constexpr double kPi = std::numbers::pi;

KVNVector2dData Uv(double u, double v) { return {sizeof(KVNVector2dData), u, v}; }
KVNDomainData Domain(double u_min, double u_max, double v_min, double v_max) {
  return {sizeof(KVNDomainData), Uv(u_min, v_min), Uv(u_max, v_max)};
}

class SurfaceQueriesTest : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    cylinder_ = Make(api.KVNSurfCylinderCreate, Domain(0, 2 * kPi, 0, 10), &KVNSurfCylinderData::m_dRadius, 2);
    sphere_ = Make(api.KVNSurfSphereCreate, Domain(0, 2 * kPi, -kPi / 2, kPi / 2), &KVNSurfSphereData::m_dRadius, 2);
    plane_ = Make<KVNSurfPlaneData>(api.KVNSurfPlaneCreate, Domain(-12345, 12345, 0, 3));
  }

  // D follows from the create call. The radius goes in through a pointer to member, so one
  // function serves all three types; the plane leaves that pointer null. Failures are reported
  // with EXPECT because ASSERT cannot be used in a function that returns a value.
  template <class D>
  KVNEntityHandle Make(KVNResultCode (*create)(const D*, KVNEntityHandle*), KVNDomainData domain,
                       double D::*radius = nullptr, double value = 0) {
    D data = Prepared<D>();
    data.m_sUVParameterization = {sizeof(KVNUVParameterizationData), domain, 0, 1, 1, 0, 0};
    if (radius) data.*radius = value;
    KVNEntityHandle surface = nullptr;
    EXPECT_EQ(create(&data, &surface), KVN_SUCCESS);
    return surface;
  }

  KVNEntityHandle AsNurbs(KVNEntityHandle surface, KVNDomainData domain) {
    auto data = Prepared<KVNSurfNurbsData>();
    KVNEntityHandle nurbs = nullptr;
    EXPECT_EQ(api.KVNSurfBaseWithDomainGetAsNurbs(surface, &domain, 1e-6, 1, &data), KVN_SUCCESS);
    EXPECT_EQ(api.KVNSurfNurbsCreate(&data, &nurbs), KVN_SUCCESS);
    // A Get call with a null entity hands back the arrays that the earlier call put in data. It
    // has to come after the create call, which still reads them.
    EXPECT_EQ(api.KVNSurfNurbsGet(nullptr, &data), KVN_SUCCESS);
    return nurbs;
  }

  KVNEntityHandle cylinder_, sphere_, plane_;
};

TEST_F(SurfaceQueriesTest, Evaluates) {
  const KVNVector2dData uv = Uv(kPi / 2, 3);
  // Order n fills (n + 1) squared entries, and the derivative i times by u and j times by v is at
  // i * (n + 1) + j. For order 2 that makes 9 entries, with twice by u at 2 * 3 + 0 = 6. The array
  // is longer and starts at zero, to show where the call stops writing.
  KVNVector3dData d[17] = {};
  ASSERT_EQ(api.KVNSurfEvaluate(cylinder_, &uv, 2, d), KVN_SUCCESS);
  const auto expect = [&](int i, double x, double y, double z) {
    EXPECT_EQ(d[i].m_usDataSize, sizeof d[i]);
    EXPECT_NEAR(d[i].m_dX, x, 1e-12);
    EXPECT_NEAR(d[i].m_dY, y, 1e-12);
    EXPECT_NEAR(d[i].m_dZ, z, 1e-12);
  };
  // The surface is (2 cos u, 2 sin u, v), so at u = pi/2 the first derivative by u is (-2, 0, 0)
  // and the second is (0, -2, 0).
  expect(0, 0, 2, 3);
  expect(1, 0, 0, 1);   // by v
  expect(3, -2, 0, 0);  // by u
  expect(6, 0, -2, 0);  // twice by u
  expect(8, 0, 0, 0);
  EXPECT_EQ(d[9].m_usDataSize, 0);
  EXPECT_EQ(api.KVNSurfEvaluate(cylinder_, &uv, 4, d), KVN_ERROR);
  EXPECT_EQ(api.KVNSurfEvaluate(nullptr, &uv, 0, d), KVN_ERROR);

  auto normal = Prepared<KVNVector3dData>();
  ASSERT_EQ(api.KVNSurfEvaluateNormal(cylinder_, &uv, &normal), KVN_SUCCESS);
  EXPECT_NEAR(normal.m_dY, 1, 1e-12);
}

TEST_F(SurfaceQueriesTest, KnowsDomainsPolesAndPeriods) {
  auto domain = Prepared<KVNDomainData>();
  ASSERT_EQ(api.KVNSurfGetDomain(plane_, &domain), KVN_SUCCESS);
  EXPECT_EQ(domain.m_sMin.m_dX, -12345);
  EXPECT_EQ(domain.m_sMax.m_dY, 3);

  // Two is neither yes nor no, so an output that the call leaves unwritten fails the check.
  uint8_t u = 2, v = 2;
  ASSERT_EQ(api.KVNSurfIsPeriodic(cylinder_, &u, &v), KVN_SUCCESS);
  EXPECT_TRUE(u == 1 && v == 0);
  EXPECT_EQ(api.KVNSurfIsPeriodic(cylinder_, nullptr, nullptr), KVN_SUCCESS);

  // At v = pi/2 all values of u meet in one point, which makes the place degenerated, yet a sphere
  // still has a normal there.
  KVNVector2dData pole = Uv(1, kPi / 2);
  uint8_t degenerated = 2, has_normal = 2;
  ASSERT_EQ(api.KVNSurfIsDegenerated(sphere_, &pole, 1e-6, &degenerated, &has_normal), KVN_SUCCESS);
  EXPECT_TRUE(degenerated == 1 && has_normal == 1);
  ASSERT_EQ(api.KVNSurfIsG1Continuous(cylinder_, &pole, 1e-6, &u, &v), KVN_SUCCESS);
  EXPECT_TRUE(u == 1 && v == 1);
  --pole.m_usDataSize;
  EXPECT_EQ(api.KVNSurfIsDegenerated(sphere_, &pole, 1e-6, &degenerated, nullptr), KVN_SUCCESS);
  // One byte short was accepted above; adding two makes the size one byte too large, which is
  // refused.
  pole.m_usDataSize += 2;
  EXPECT_EQ(api.KVNSurfIsDegenerated(sphere_, &pole, 1e-6, &degenerated, nullptr), KVN_INVALID_DATA_STRUCT_SIZE);

  uint8_t is_surface = 2;
  EXPECT_EQ(api.KVNEntityIsSurface(plane_, &is_surface), KVN_SUCCESS);
  EXPECT_EQ(is_surface, 1);
  // The flag was 1 from the plane, so the 0 below shows that it is written even when the call
  // fails.
  EXPECT_EQ(api.KVNEntityIsSurface(nullptr, &is_surface), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(is_surface, 0);
}

TEST_F(SurfaceQueriesTest, ProjectsPoints) {
  const KVNVector3dData point = Vector(5, 0, 4);
  uint32_t count = 0;
  KVNVector2dData* uvs = nullptr;
  double* distances = nullptr;
  ASSERT_EQ(api.KVNSurfProjectPoint(cylinder_, &point, &count, &uvs, &distances), KVN_SUCCESS);
  // The point is 5 from the axis and the radius is 2: the near side at u = 0 is 5 - 2 = 3 away,
  // the far side at u = pi is 5 + 2 = 7.
  ASSERT_EQ(count, 2);
  EXPECT_NEAR(distances[0], 3, 1e-12);
  EXPECT_NEAR(distances[1], 7, 1e-12);
  EXPECT_NEAR(uvs[1].m_dX, kPi, 1e-12);
  EXPECT_NEAR(uvs[1].m_dY, 4, 1e-12);
  EXPECT_EQ(api.KVNSurfProjectPoint(nullptr, nullptr, nullptr, &uvs, &distances), KVN_SUCCESS);
  EXPECT_TRUE(!uvs && !distances);
  EXPECT_EQ(api.KVNSurfProjectPoint(cylinder_, nullptr, &count, &uvs, nullptr), KVN_INVALID_DATA);

  uint8_t found = 0;
  double distance = 0;
  KVNVector2dData start = Uv(0.5, 10), uv = Uv(0, 0);
  ASSERT_EQ(api.KVNSurfLocalProjectPoint(cylinder_, &point, &start, &found, &uv, &distance), KVN_SUCCESS);
  EXPECT_EQ(found, 1);
  EXPECT_NEAR(distance, 3, 1e-12);
  EXPECT_NEAR(uv.m_dY, 4, 1e-9);
  // The start at v = 10 was exactly on the edge and was accepted. The next double above it is
  // refused, so this check has no tolerance.
  start.m_dY = std::nextafter(10, 11);
  EXPECT_EQ(api.KVNSurfLocalProjectPoint(cylinder_, &point, &start, &found, &uv, nullptr), KVN_SRF_INVALID_PARAMETERS);
}

TEST_F(SurfaceQueriesTest, BecomesNurbsWithinItsDomain) {
  auto data = Prepared<KVNSurfNurbsData>();
  const auto code = [&](KVNEntityHandle surface, KVNDomainData domain) {
    const KVNResultCode code = api.KVNSurfBaseWithDomainGetAsNurbs(surface, &domain, 1e-6, 0, &data);
    // Control points are there exactly when the call succeeded. The data is handed back each time
    // because the next call fills the same struct.
    EXPECT_EQ(data.m_pControlPoints != nullptr, code == KVN_SUCCESS);
    api.KVNSurfNurbsGet(nullptr, &data);
    return code;
  };
  // An overrun of 1e-12 passes and one of 1e-9 does not, though both are far below the 1e-6 given
  // to the call.
  EXPECT_EQ(code(cylinder_, Domain(0, 1, 0, 10 + 1e-12)), KVN_SUCCESS);
  EXPECT_EQ(code(cylinder_, Domain(0, 1, 0, 10 + 1e-9)), KVN_SRF_INVALID_PARAMETERS);
  EXPECT_EQ(code(plane_, Domain(0, 1e5, 0, 1)), KVN_SUCCESS);  // where it has no end
  EXPECT_EQ(code(nullptr, Domain(0, 1, 0, 1)), KVN_SRF_CANNOT_ACCESS_CANONICAL);
  ASSERT_EQ(api.KVNSurfBaseGetAsNurbs(plane_, 1e-6, 1, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_uiUControlPointCount, 2);
  EXPECT_EQ(data.m_pdWeights, nullptr);
  api.KVNSurfNurbsGet(nullptr, &data);
}

TEST_F(SurfaceQueriesTest, RecognisesAnalyticSurfaces) {
  KVNEntityHandle found = nullptr;
  int32_t kind = -1;
  EXPECT_EQ(api.KVNGetSurfaceAsAnalytic(plane_, 1e-4, &found, &kind), KVN_SUCCESS);
  EXPECT_EQ(kind, kKVNAnalyticAlreadyPlane);
  EXPECT_EQ(found, nullptr);

  const KVNEntityHandle part = AsNurbs(cylinder_, Domain(0.5, 1, 2, 3));
  ASSERT_EQ(api.KVNGetSurfaceAsAnalytic(part, 1e-4, &found, &kind), KVN_SUCCESS);
  EXPECT_EQ(kind, kKVNAnalyticCylinder);
  auto data = Prepared<KVNSurfCylinderData>();
  ASSERT_EQ(api.KVNSurfCylinderGet(found, &data), KVN_SUCCESS);
  EXPECT_NEAR(data.m_dRadius, 2, 1e-4);

  const KVNEntityHandle flat = AsNurbs(plane_, Domain(0, 1, 0, 1));
  const int32_t cylinders = kKVNTypeSurfCylinder;
  // Success does not mean that something was found: with cylinders as the one type allowed, a flat
  // patch gives no kind, and found, which held the cylinder, is cleared.
  ASSERT_EQ(api.KVNSimplifySurfaceWithAnalytics(flat, 1e-4, 1, &cylinders, &found, &kind), KVN_SUCCESS);
  EXPECT_EQ(kind, kKVNAnalyticNone);
  EXPECT_EQ(found, nullptr);
  EXPECT_EQ(api.KVNGetSurfaceAsAnalytic(found, 1e-4, &found, &kind), KVN_INVALID_ENTITY_NULL);

  KVNTopoFaceData face_data = Prepared<KVNTopoFaceData>();
  face_data.m_pSurface = flat;
  face_data.m_sDomain = Domain(0, 0, 0, 0);
  KVNEntityHandle face = nullptr;
  ASSERT_EQ(api.KVNTopoFaceCreate(&face_data, &face), KVN_SUCCESS);
  // An empty list sets no limit on the types, so the same patch is now taken for a plane.
  ASSERT_EQ(api.KVNSimplifyFaceWithAnalytics(face, 1e-4, 0, nullptr, &found, &kind), KVN_SUCCESS);
  EXPECT_EQ(kind, kKVNAnalyticPlane);
  EXPECT_EQ(api.KVNSimplifyFaceWithAnalytics(flat, 1e-4, 0, nullptr, &found, &kind), KVN_INVALID_ENTITY_TYPE);
}

}  // namespace
}  // namespace kvn::test
