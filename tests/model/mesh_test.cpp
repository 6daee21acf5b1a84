/*
 * Meshes bodies made from single surfaces and checks the triangles by geometry, not against stored
 * numbers. The helpers build a surface and wrap it into a body, and KVNRiComputeMesh then fills
 * the data member of the fixture. A call without an item puts that structure back to its defaults,
 * so it can be used for the next mesh.
 */
#include <kvnlibs/references.hpp>

#include <cmath>

#include "host.h"

namespace kvn::test {
namespace {

class MeshTest : public HostTest {
 protected:
  KVNEntityHandle MakeSphere(double radius) {
    auto sphere = Prepared<KVNSurfSphereData>();
    sphere.m_dRadius = radius;
    KVNUVParameterizationData& uv = sphere.m_sUVParameterization;
    // With factors of 1 the domain below is in plain radians: once around in u and from pole to
    // pole in v, a closed sphere. The volume check needs it closed.
    uv.m_dUCoeffA = uv.m_dVCoeffA = 1;
    uv.m_sUVDomain.m_sMin = {sizeof(KVNVector2dData), 0, -M_PI / 2};
    uv.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 2 * M_PI, M_PI / 2};
    KVNEntityHandle surface = nullptr;
    EXPECT_EQ(api.KVNSurfSphereCreate(&sphere, &surface), KVN_SUCCESS);
    return MakeBody(surface);
  }
  static KVNEntityHandle MakeBody(KVNEntityHandle surface) {
    KVNEntityHandle item = nullptr;
    const auto body = Prepared<KVNTopoBodyData>();
    EXPECT_EQ(api.KVNCreateRiBrepModelFromSurface(surface, &body, item), KVN_SUCCESS);
    return item;
  }
  KVNMeshData data = Prepared<KVNMeshData>();
};

TEST_F(MeshTest, BodiesAreMeshedWhereTheyAreWanted) {
  const KVNEntityHandle item = MakeSphere(2);
  for (const double x_scale : {1., -1.}) {
    // The translation stands in elements 12 to 14, so the centre moves to x = 10. An x scale of -1
    // mirrors the sphere, which would turn the triangles inside out if their order were kept.
    const double placement[16] = {x_scale, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 0, 0, 1};
    ASSERT_EQ(api.KVNRiComputeMesh(item, placement, &data, nullptr), KVN_SUCCESS);
    ASSERT_EQ(data.m_uiFacesSize, 1u);
    ASSERT_GT(data.m_puiFaceCounts[0], 100u);
    ASSERT_EQ(data.m_uiNormalSize, data.m_uiCoordSize);
    EXPECT_EQ(data.m_uiStyleIndex, 0xffffffff);
    EXPECT_EQ(data.m_puiTextureIndexes, nullptr);
    double volume = 0;
    for (uint32_t i = 0; i < data.m_puiFaceCounts[0]; i += 3) {
      const double* p[3];
      for (int k = 0; k < 3; ++k) {
        // Indexes count doubles, not points: each is the place of an x, with y and z in the two
        // after it. That is why there is no factor of 3 here and why + 2 must still be in range.
        ASSERT_LT(data.m_puiIndexes[i + k] + 2, data.m_uiCoordSize);
        p[k] = data.m_pdCoords + data.m_puiIndexes[i + k];
        const double* const normal = data.m_pdNormals + data.m_puiIndexes[i + k];
        // On a sphere of radius 2 around (10, 0, 0) the outward normal is the way from the centre
        // divided by 2.
        EXPECT_NEAR(normal[0], (p[k][0] - 10) / 2, 1e-3);
        EXPECT_NEAR(normal[2], p[k][2] / 2, 1e-3);
      }
      // Adds the signed volumes of the tetrahedra between the centre and each triangle. Outward
      // triangles sum up to about 4/3 * pi * 8 = 33.5, inward ones to the negative of it; the
      // tolerance of 1 leaves room for the flat facets.
      volume += ((p[0][0] - 10) * (p[1][1] * p[2][2] - p[1][2] * p[2][1]) +
                 (p[1][0] - 10) * (p[2][1] * p[0][2] - p[2][2] * p[0][1]) +
                 (p[2][0] - 10) * (p[0][1] * p[1][2] - p[0][2] * p[1][1])) /
                6;
    }
    EXPECT_NEAR(volume, 32 * M_PI / 3, 1) << "triangles face outwards, mirrored or not";
    EXPECT_EQ(api.KVNRiComputeMesh(nullptr, nullptr, &data, nullptr), KVN_SUCCESS);
    EXPECT_EQ(data.m_pdCoords, nullptr);
    EXPECT_EQ(data.m_uiStyleIndex, 65535u);
  }
}

// Farther than the mark for surfaces without an end.
TEST_F(MeshTest, LongTubesAreMeshed) {
  auto tube = Prepared<KVNSurfCylinderData>();
  tube.m_dRadius = 10;
  tube.m_sUVParameterization.m_dUCoeffA = tube.m_sUVParameterization.m_dVCoeffA = 1;
  tube.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 2 * M_PI, 20'000};
  KVNEntityHandle surface = nullptr;
  ASSERT_EQ(api.KVNSurfCylinderCreate(&tube, &surface), KVN_SUCCESS);
  EXPECT_EQ(api.KVNRiComputeMesh(MakeBody(surface), nullptr, &data, nullptr), KVN_SUCCESS);
  EXPECT_GT(data.m_uiCoordSize, 0u);
  api.KVNRiComputeMesh(nullptr, nullptr, &data, nullptr);
}

TEST_F(MeshTest, WhatHasNoMeshIsRefused) {
  const KVNEntityHandle sphere = MakeSphere(1);
  EXPECT_EQ(api.KVNRiComputeMesh(sphere, nullptr, nullptr, nullptr), KVN_INVALID_ENTITY_NULL);
  // Not from Prepared, so its size is zero and the options are refused.
  KVNMeshOptionsData options{};
  EXPECT_EQ(api.KVNRiComputeMesh(sphere, nullptr, &data, &options), KVN_INVALID_DATA_STRUCT_SIZE);
  auto points = Prepared<KVNRiPointSetData>();
  KVNVector3dData point = Prepared<KVNVector3dData>();
  points.m_uiPointsSize = 1, points.m_asPoints = &point;
  KVNEntityHandle item;
  ASSERT_EQ(api.KVNRiPointSetCreate(&points, &item), KVN_SUCCESS);
  EXPECT_EQ(api.KVNRiComputeMesh(item, nullptr, &data, nullptr), KVN_INVALID_ENTITY_TYPE);
  const auto model = Prepared<KVNRiPolyBrepModelData>();
  ASSERT_EQ(api.KVNRiPolyBrepModelCreate(&model, &item), KVN_SUCCESS);
  // Unlike the point set, an empty model of this type is not refused for its type.
  EXPECT_EQ(api.KVNRiComputeMesh(item, nullptr, &data, nullptr), -3002002);
}

}  // namespace
}  // namespace kvn::test
