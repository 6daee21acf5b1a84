// Representation items: made, read, changed; their tessellations, places and copies.
#include "host.h"

namespace kvn::test {
namespace {

template <class D>
KVNEntityHandle Created(KVNResultCode (*create)(const D*, KVNEntityHandle*), const D& data) {
  KVNEntityHandle entity = nullptr;
  EXPECT_EQ(create(&data, &entity), KVN_SUCCESS);
  return entity;
}
template <class D>
D Got(KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle entity) {
  D data = Prepared<D>();
  EXPECT_EQ(get(entity, &data), KVN_SUCCESS);
  return data;
}

KVNVector3dData Vector(double x, double y, double z) { return {sizeof(KVNVector3dData), x, y, z}; }

bool Equal(const KVNVector3dData& a, const KVNVector3dData& b) {
  return a.m_usDataSize == b.m_usDataSize && a.m_dX == b.m_dX && a.m_dY == b.m_dY && a.m_dZ == b.m_dZ;
}

class Items : public HostTest {
 protected:
  static KVNEntityHandle Wire() { return Created(kvn.KVNRiPolyWireCreate, Prepared<KVNRiPolyWireData>()); }
  static KVNEntityHandle Direction(double x) {
    auto data = Prepared<KVNRiDirectionData>();
    data.m_sDirection.m_dX = x;
    return Created(kvn.KVNRiDirectionCreate, data);
  }
  static KVNEntityHandle SetOf(std::vector<KVNEntityHandle> items) {
    auto data = Prepared<KVNRiSetData>();
    data.m_ppRepItems = items.data(), data.m_uiRepItemsSize = items.size();
    return Created(kvn.KVNRiSetCreate, data);
  }
  static std::vector<KVNEntityHandle> MembersOf(KVNEntityHandle set) {
    auto data = Got(kvn.KVNRiSetGet, set);
    std::vector<KVNEntityHandle> members(data.m_ppRepItems, data.m_ppRepItems + data.m_uiRepItemsSize);
    kvn.KVNRiSetGet(nullptr, &data);
    return members;
  }
};

TEST_F(Items, DirectionsHaveAnOriginOrNone) {
  auto data = Prepared<KVNRiDirectionData>();
  data.m_bHasOrigin = 1, data.m_sOrigin = Vector(1, 2, 3), data.m_sDirection = Vector(0, 0, 1);
  const KVNEntityHandle item = Created(kvn.KVNRiDirectionCreate, data);
  auto got = Got(kvn.KVNRiDirectionGet, item);
  EXPECT_TRUE(Equal(got.m_sOrigin, data.m_sOrigin));
  EXPECT_TRUE(Equal(got.m_sDirection, data.m_sDirection));

  data.m_bHasOrigin = 0;
  EXPECT_EQ(kvn.KVNRiDirectionEdit(&data, item), KVN_SUCCESS);
  got = Got(kvn.KVNRiDirectionGet, item);
  EXPECT_EQ(got.m_bHasOrigin, 0);
  EXPECT_EQ(got.m_sOrigin.m_dX, 0);
}

TEST_F(Items, PointSetsKeepTheirPoints) {
  KVNVector3dData points[] = {Vector(1, 2, 3), Vector(4, 5, 6)};
  auto data = Prepared<KVNRiPointSetData>();
  data.m_asPoints = points, data.m_uiPointsSize = 2;
  const KVNEntityHandle item = Created(kvn.KVNRiPointSetCreate, data);
  auto got = Got(kvn.KVNRiPointSetGet, item);
  ASSERT_EQ(got.m_uiPointsSize, 2u);
  EXPECT_TRUE(Equal(got.m_asPoints[1], points[1]));

  got.m_uiPointsSize = 1;  // read, changed, set on the same item
  EXPECT_EQ(kvn.KVNRiPointSetEdit(&got, item), KVN_SUCCESS);
  EXPECT_EQ(kvn.KVNRiPointSetEdit(&got, Wire()), KVN_INVALID_ENTITY_TYPE);
  kvn.KVNRiPointSetGet(nullptr, &got);
  got = Got(kvn.KVNRiPointSetGet, item);
  EXPECT_EQ(got.m_uiPointsSize, 1u);
  kvn.KVNRiPointSetGet(nullptr, &got);

  data.m_asPoints = nullptr;
  KVNEntityHandle refused = item;
  EXPECT_EQ(kvn.KVNRiPointSetCreate(&data, &refused), KVN_INVALID_DATA);
  EXPECT_EQ(refused, nullptr);
}

TEST_F(Items, SetsNeverContainThemselves) {
  const KVNEntityHandle a = Direction(1), b = Direction(2);
  const KVNEntityHandle inner = SetOf({a, nullptr, b}), outer = SetOf({inner, a});
  EXPECT_EQ(MembersOf(inner), (std::vector{a, b}));

  auto data = Prepared<KVNRiSetData>();
  std::vector items = {b, outer};
  data.m_ppRepItems = items.data(), data.m_uiRepItemsSize = 2;
  EXPECT_EQ(kvn.KVNRiSetEdit(&data, inner), KVN_INVALID_DATA);
  items[1] = reinterpret_cast<KVNEntityHandle>(&items);
  EXPECT_EQ(kvn.KVNRiSetEdit(&data, inner), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(MembersOf(inner), (std::vector{a, b}));

  data.m_uiRepItemsSize = 1;
  EXPECT_EQ(kvn.KVNRiSetEdit(&data, inner), KVN_SUCCESS);
  EXPECT_EQ(MembersOf(inner), (std::vector{b}));
  EXPECT_TRUE(IsAlive(a));  // the outer set has it too
}

TEST_F(Items, ARefusedStructureLeavesWhatItNames) {
  const KVNEntityHandle wire = Wire();
  KVNEntityHandle items[] = {wire, reinterpret_cast<KVNEntityHandle>(&items)};
  auto data = Prepared<KVNRiSetData>();
  data.m_ppRepItems = items, data.m_uiRepItemsSize = 2;
  KVNEntityHandle set = nullptr;
  EXPECT_EQ(kvn.KVNRiSetCreate(&data, &set), KVN_INVALID_ENTITY_TYPE);
  EXPECT_TRUE(IsAlive(wire));

  KVNEntityHandle item;
  const auto model = Prepared<KVNRiBrepModelData>();
  EXPECT_EQ(kvn.KVNRiBrepModelCreate(&model, &item), KVN_RI_BREPMODEL_INCONSISTENT_DATA);
  const auto curve = Prepared<KVNRiCurveData>();
  EXPECT_EQ(kvn.KVNRiCurveCreate(&curve, &item), KVN_RI_CRV_INCONSISTENT_DATA);
  const auto plane = Prepared<KVNRiPlaneData>();
  EXPECT_EQ(kvn.KVNRiPlaneCreate(&plane, &item), KVN_RI_PLANE_INCONSISTENT_DATA);
  const auto system = Prepared<KVNRiCoordinateSystemData>();
  EXPECT_EQ(kvn.KVNRiCoordinateSystemCreate(&system, &item), KVN_CSYS_INCONSISTENT_EMPTY);
}

}  // namespace
}  // namespace kvn::test
