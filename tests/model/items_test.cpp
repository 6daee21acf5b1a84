// Representation items: made, read, changed; their tessellations, places and copies.
#include <cmath>
#include <cstring>

#include "host.h"

namespace kvn::test {
namespace {

// Runs a Create function and returns the new handle. The function and the structure must agree on
// D, so a mismatch does not compile. A failure is recorded but does not end the test, and the
// result then stays null unless Create wrote to it.
template <class D>
KVNEntityHandle Created(KVNResultCode (*create)(const D*, KVNEntityHandle*), const D& data) {
  KVNEntityHandle entity = nullptr;
  EXPECT_EQ(create(&data, &entity), KVN_SUCCESS);
  return entity;
}
// Reads an entity into a fresh structure. Arrays in the result are not copied here; a caller that
// is done with them passes the structure to the same Get with a null handle.
template <class D>
D Got(KVNResultCode (*get)(KVNEntityHandle, D*), KVNEntityHandle entity) {
  D data = Prepared<D>();
  EXPECT_EQ(get(entity, &data), KVN_SUCCESS);
  return data;
}

// Sets the size field as well, which has to be right before the library gets the vector.
KVNVector3dData Vector(double x, double y, double z) { return {sizeof(KVNVector3dData), x, y, z}; }

// Compares the size field too, so a vector returned without it does not count as equal. The
// coordinates must match exactly.
bool Equal(const KVNVector3dData& a, const KVNVector3dData& b) {
  return a.m_usDataSize == b.m_usDataSize && a.m_dX == b.m_dX && a.m_dY == b.m_dY && a.m_dZ == b.m_dZ;
}

// Builders for the items under test, and readers that hide the Get calls. The geometry grows in
// steps: a surface or curve is created first, then ModelOf or Circle wraps it into an item, and
// TessellationOf asks that item for its mesh.
class Items : public HostTest {
 protected:
  // An item from an empty structure. It also serves as the wrong kind of item where a test needs a
  // refusal.
  static KVNEntityHandle Wire() { return Created(api.KVNRiPolyWireCreate, Prepared<KVNRiPolyWireData>()); }
  static KVNEntityHandle Direction(double x) {
    auto data = Prepared<KVNRiDirectionData>();
    data.m_sDirection.m_dX = x;
    return Created(api.KVNRiDirectionCreate, data);
  }
  // Takes the vector by value because the structure wants a pointer to handles that may be
  // changed. The array need only last until Create returns.
  static KVNEntityHandle SetOf(std::vector<KVNEntityHandle> items) {
    auto data = Prepared<KVNRiSetData>();
    data.m_ppRepItems = items.data(), data.m_uiRepItemsSize = items.size();
    return Created(api.KVNRiSetCreate, data);
  }
  // Copies the handles out before the Get with null resets the structure they were listed in.
  static std::vector<KVNEntityHandle> MembersOf(KVNEntityHandle set) {
    auto data = Got(api.KVNRiSetGet, set);
    std::vector<KVNEntityHandle> members(data.m_ppRepItems, data.m_ppRepItems + data.m_uiRepItemsSize);
    api.KVNRiSetGet(nullptr, &data);
    return members;
  }

  static KVNEntityHandle Plane() { return Created(api.KVNSurfPlaneCreate, Unlimited<KVNSurfPlaneData>()); }
  // The same plane cut to 3 by 2, which is what makes it possible to mesh.
  static KVNEntityHandle PieceOfPlane() {
    auto data = Unlimited<KVNSurfPlaneData>();
    data.m_sUVParameterization.m_sUVDomain.m_sMin = {sizeof(KVNVector2dData), 0, 0};
    data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 3, 2};
    return Created(api.KVNSurfPlaneCreate, data);
  }
  // Half a turn, ten high.
  static KVNEntityHandle Cylinder(double radius) {
    auto data = Unlimited<KVNSurfCylinderData>();
    data.m_dRadius = radius;
    data.m_sUVParameterization.m_sUVDomain.m_sMin = {sizeof(KVNVector2dData), 0, 0};
    data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), M_PI, 10};
    return Created(api.KVNSurfCylinderCreate, data);
  }
  // Wraps a surface into a body and a model. The new item comes back through the last argument,
  // which is taken by reference and not by address as in the Create functions.
  static KVNEntityHandle ModelOf(KVNEntityHandle surface) {
    const auto body = Prepared<KVNTopoBodyData>();
    KVNEntityHandle item = nullptr;
    EXPECT_EQ(api.KVNCreateRiBrepModelFromSurface(surface, &body, item), KVN_SUCCESS);
    return item;
  }
  static KVNEntityHandle Circle(double radius) {
    auto data = Prepared<KVNCrvCircleData>();
    data.m_dRadius = radius;
    data.m_sParameterization.m_sInterval.m_dMax = 2 * M_PI, data.m_sParameterization.m_dCoeffA = 1;
    KVNEntityHandle item = nullptr;
    EXPECT_EQ(api.KVNCreateRiCurveFromCurve(Created(api.KVNCrvCircleCreate, data), nullptr, item), KVN_SUCCESS);
    return item;
  }
  static KVNEntityHandle Place(double x) {
    auto frame = Prepared<KVNMiscCartesianTransformationData>();
    frame.m_sOrigin.m_dX = x, frame.m_sXAxis.m_dX = 1, frame.m_sYAxis.m_dY = 1, frame.m_sScale = Vector(1, 1, 1);
    auto data = Prepared<KVNRiCoordinateSystemData>();
    data.m_pTransformation = Created(api.KVNMiscCartesianTransformationCreate, frame);
    return Created(api.KVNRiCoordinateSystemCreate, data);
  }
  // More than a plain read: the first call for an item with geometry makes the library compute the
  // mesh.
  static KVNEntityHandle TessellationOf(KVNEntityHandle item) {
    return Got(api.KVNRiRepresentationItemGet, item).m_pTessBase;
  }
  // Coordinates are stored as single numbers, three to a point, so 30 of them are 10 points. The
  // count is taken before the structure is reset.
  static uint32_t PointCount(KVNEntityHandle item) {
    auto data = Got(api.KVNTessBaseGet, TessellationOf(item));
    const uint32_t count = data.m_uiCoordSize / 3;
    api.KVNTessBaseGet(nullptr, &data);
    return count;
  }

 private:
  // A domain from -12345 to 12345 stands for a surface without bounds. A plane left like this gets
  // no mesh, so builders that need one overwrite the domain afterwards.
  template <class D>
  static D Unlimited() {
    D data = Prepared<D>();
    data.m_sUVParameterization.m_sUVDomain.m_sMin = {sizeof(KVNVector2dData), -12345, -12345};
    data.m_sUVParameterization.m_sUVDomain.m_sMax = {sizeof(KVNVector2dData), 12345, 12345};
    data.m_sUVParameterization.m_dUCoeffA = data.m_sUVParameterization.m_dVCoeffA = 1;
    return data;
  }
};

TEST_F(Items, DirectionsHaveAnOriginOrNone) {
  auto data = Prepared<KVNRiDirectionData>();
  data.m_bHasOrigin = 1, data.m_sOrigin = Vector(1, 2, 3), data.m_sDirection = Vector(0, 0, 1);
  const KVNEntityHandle item = Created(api.KVNRiDirectionCreate, data);
  auto got = Got(api.KVNRiDirectionGet, item);
  EXPECT_TRUE(Equal(got.m_sOrigin, data.m_sOrigin));
  EXPECT_TRUE(Equal(got.m_sDirection, data.m_sDirection));

  // The origin (1, 2, 3) is still in the structure, but with the flag off it is ignored and must
  // read back as zero.
  data.m_bHasOrigin = 0;
  EXPECT_EQ(api.KVNRiDirectionEdit(&data, item), KVN_SUCCESS);
  got = Got(api.KVNRiDirectionGet, item);
  EXPECT_EQ(got.m_bHasOrigin, 0);
  EXPECT_EQ(got.m_sOrigin.m_dX, 0);
}

TEST_F(Items, PointSetsKeepTheirPoints) {
  KVNVector3dData points[] = {Vector(1, 2, 3), Vector(4, 5, 6)};
  auto data = Prepared<KVNRiPointSetData>();
  data.m_asPoints = points, data.m_uiPointsSize = 2;
  const KVNEntityHandle item = Created(api.KVNRiPointSetCreate, data);
  auto got = Got(api.KVNRiPointSetGet, item);
  ASSERT_EQ(got.m_uiPointsSize, 2u);
  EXPECT_TRUE(Equal(got.m_asPoints[1], points[1]));

  got.m_uiPointsSize = 1;  // read, changed, set on the same item
  EXPECT_EQ(api.KVNRiPointSetEdit(&got, item), KVN_SUCCESS);
  // The data fits a point set but the target is a wire, so Edit has to check the item and not just
  // the structure.
  EXPECT_EQ(api.KVNRiPointSetEdit(&got, Wire()), KVN_INVALID_ENTITY_TYPE);
  // The structure is given back only after both edits, since they still read its array.
  api.KVNRiPointSetGet(nullptr, &got);
  // One point was left after the edit, and the inserted one goes to the end: it must be found at
  // index 1.
  EXPECT_EQ(api.KVNRiPointSetInsertPoint(&points[1], item), KVN_SUCCESS);
  got = Got(api.KVNRiPointSetGet, item);
  ASSERT_EQ(got.m_uiPointsSize, 2u);
  EXPECT_TRUE(Equal(got.m_asPoints[1], points[1]));
  api.KVNRiPointSetGet(nullptr, &got);

  data.m_asPoints = nullptr;
  // Starts as a living handle, so the null expected below shows that a refused Create clears its
  // result.
  KVNEntityHandle refused = item;
  EXPECT_EQ(api.KVNRiPointSetCreate(&data, &refused), KVN_INVALID_DATA);
  EXPECT_EQ(refused, nullptr);
}

TEST_F(Items, SetsNeverContainThemselves) {
  const KVNEntityHandle a = Direction(1), b = Direction(2);
  // A null among the items is skipped, not refused and not kept as a gap: three entries give two
  // members.
  const KVNEntityHandle inner = SetOf({a, nullptr, b}), outer = SetOf({inner, a});
  EXPECT_EQ(MembersOf(inner), (std::vector{a, b}));

  auto data = Prepared<KVNRiSetData>();
  // The outer set already holds the inner one, so putting it into the inner set would close a
  // circle over one step. The check therefore has to follow the members and not just compare the
  // two handles.
  std::vector items = {b, outer};
  data.m_ppRepItems = items.data(), data.m_uiRepItemsSize = 2;
  EXPECT_EQ(api.KVNRiSetEdit(&data, inner), KVN_INVALID_DATA);
  // The address of a local variable is no entity. It must be recognised as such, and since b
  // stands before it in the list, a refusal must not leave half of the change behind.
  items[1] = reinterpret_cast<KVNEntityHandle>(&items);
  EXPECT_EQ(api.KVNRiSetEdit(&data, inner), KVN_INVALID_ENTITY_TYPE);
  EXPECT_EQ(MembersOf(inner), (std::vector{a, b}));

  EXPECT_EQ(api.KVNRiSetInsertRepresentationItem(inner, outer), KVN_INVALID_DATA);

  // The bad second entry is still in the array; with a size of 1 it must not be looked at.
  data.m_uiRepItemsSize = 1;
  EXPECT_EQ(api.KVNRiSetEdit(&data, inner), KVN_SUCCESS);
  EXPECT_EQ(MembersOf(inner), (std::vector{b}));
  // The edit above took a out of the inner set. It can be inserted again because the outer set
  // still holds it.
  EXPECT_EQ(api.KVNRiSetInsertRepresentationItem(inner, a), KVN_SUCCESS);
  EXPECT_EQ(MembersOf(inner), (std::vector{b, a}));
  EXPECT_TRUE(IsAlive(a));  // the outer set has it too
}

TEST_F(Items, ARefusedStructureLeavesWhatItNames) {
  const KVNEntityHandle wire = Wire();
  // The first entry is good and the second is not an entity. Create must refuse the whole list
  // without having taken the wire, which is checked below.
  KVNEntityHandle items[] = {wire, reinterpret_cast<KVNEntityHandle>(&items)};
  auto data = Prepared<KVNRiSetData>();
  data.m_ppRepItems = items, data.m_uiRepItemsSize = 2;
  KVNEntityHandle set = nullptr;
  EXPECT_EQ(api.KVNRiSetCreate(&data, &set), KVN_INVALID_ENTITY_TYPE);
  EXPECT_TRUE(IsAlive(wire));

  KVNEntityHandle item;
  // These items cannot do without the entity they are built on. An empty structure is refused by
  // each with a code of its own kind.
  const auto model = Prepared<KVNRiBrepModelData>();
  EXPECT_EQ(api.KVNRiBrepModelCreate(&model, &item), KVN_RI_BREPMODEL_INCONSISTENT_DATA);
  const auto curve = Prepared<KVNRiCurveData>();
  EXPECT_EQ(api.KVNRiCurveCreate(&curve, &item), KVN_RI_CRV_INCONSISTENT_DATA);
  const auto plane = Prepared<KVNRiPlaneData>();
  EXPECT_EQ(api.KVNRiPlaneCreate(&plane, &item), KVN_RI_PLANE_INCONSISTENT_DATA);
  const auto system = Prepared<KVNRiCoordinateSystemData>();
  EXPECT_EQ(api.KVNRiCoordinateSystemCreate(&system, &item), KVN_CSYS_INCONSISTENT_EMPTY);
}

TEST_F(Items, ABodyMadeOfASurfaceIsMeshedWhenItIsFirstAskedFor) {
  const KVNEntityHandle model = ModelOf(Cylinder(5));
  // Setting an untouched structure before the first read must not count as giving up the mesh: the
  // next call still gets one.
  const auto unchanged = Prepared<KVNRiRepresentationItemData>();
  EXPECT_EQ(api.KVNRiRepresentationItemSet(model, &unchanged), KVN_SUCCESS);
  const KVNEntityHandle tessellation = TessellationOf(model);
  ASSERT_NE(tessellation, nullptr);
  // The second read returns the same handle, so the mesh is kept and not computed again.
  EXPECT_EQ(TessellationOf(model), tessellation);
  const uint32_t coarse = PointCount(model);
  EXPECT_GE(coarse, 6u);

  auto options = Prepared<KVNRWParamsTessellationData>();
  options.m_eTessellationLevelOfDetail = kKVNTessellationFinest;
  // An explicit request replaces the existing mesh with one of the chosen detail, here with more
  // points.
  EXPECT_EQ(api.KVNRiRepresentationItemComputeTessellation(model, &options), KVN_SUCCESS);
  EXPECT_GT(PointCount(model), coarse);

  // After a release the item answers null, whereas an item never asked before would be meshed on
  // reading. The two states must be kept apart. Releasing again is no error.
  EXPECT_EQ(api.KVNRiReleaseTessellation(model), KVN_SUCCESS);
  EXPECT_EQ(TessellationOf(model), nullptr) << "given up, not left for later";
  EXPECT_EQ(api.KVNRiReleaseTessellation(model), KVN_SUCCESS);

  EXPECT_EQ(api.KVNRiRepresentationItemComputeTessellation(Wire(), &options), KVN_INVALID_ENTITY_TYPE);
  // Curves are meshed on first reading in the same way as bodies.
  EXPECT_NE(TessellationOf(Circle(3)), nullptr);
}

TEST_F(Items, WhatCannotBeMeshedKeepsItsTessellation) {
  // A plane without bounds has no mesh of its own, so the one it is given next can be told from
  // anything computed.
  const KVNEntityHandle plane = ModelOf(Plane());
  EXPECT_EQ(TessellationOf(plane), nullptr);
  auto data = Prepared<KVNRiRepresentationItemData>();
  data.m_pTessBase = TessellationOf(ModelOf(Cylinder(5)));
  EXPECT_EQ(api.KVNRiRepresentationItemSet(plane, &data), KVN_SUCCESS);
  const auto options = Prepared<KVNRWParamsTessellationData>();
  // The computation fails, and the mesh that was set by hand must still be there: the old one may
  // be dropped only once a new one exists.
  EXPECT_EQ(api.KVNRiRepresentationItemComputeTessellation(plane, &options), KVN_ERROR);
  EXPECT_EQ(TessellationOf(plane), data.m_pTessBase);
}

TEST_F(Items, AMeshFollowsItsGeometry) {
  const KVNEntityHandle model = ModelOf(Cylinder(5)), other = ModelOf(Cylinder(7));
  // Read before the edit so that a mesh of the old geometry exists. Otherwise there would be
  // nothing that could wrongly survive.
  const KVNEntityHandle before = TessellationOf(model);
  auto data = Got(api.KVNRiBrepModelGet, other);
  data.m_bSolid = 1;
  EXPECT_EQ(api.KVNRiBrepModelEdit(&data, model), KVN_SUCCESS);
  EXPECT_EQ(Got(api.KVNRiBrepModelGet, model).m_bSolid, 1);
  // The geometry is shared and not copied: both models now name the same body.
  EXPECT_EQ(Got(api.KVNRiBrepModelGet, model).m_pBrepData, data.m_pBrepData);
  EXPECT_NE(TessellationOf(model), nullptr);
  // The mesh belonged to radius 5 and the body now has radius 7, so the next read must bring a new
  // one.
  EXPECT_NE(TessellationOf(model), before);
}

TEST_F(Items, APlaneIsOneFaceWithoutLimits) {
  auto data = Prepared<KVNRiPlaneData>();
  // The body is borrowed from a model made of the surface, which saves building the topology by
  // hand.
  data.m_pBrepData = Got(api.KVNRiBrepModelGet, ModelOf(Plane())).m_pBrepData;
  const KVNEntityHandle plane = Created(api.KVNRiPlaneCreate, data);
  EXPECT_EQ(Got(api.KVNRiPlaneGet, plane).m_pBrepData, data.m_pBrepData);
  EXPECT_EQ(TessellationOf(plane), nullptr);
  auto bounded = Prepared<KVNRiPlaneData>();
  bounded.m_pBrepData = Got(api.KVNRiBrepModelGet, ModelOf(PieceOfPlane())).m_pBrepData;
  EXPECT_NE(TessellationOf(Created(api.KVNRiPlaneCreate, bounded)), nullptr);
  // The body is valid for a model, but its face is a cylinder and not a plane, so the item refuses
  // it.
  data.m_pBrepData = Got(api.KVNRiBrepModelGet, ModelOf(Cylinder(5))).m_pBrepData;
  EXPECT_EQ(api.KVNRiPlaneEdit(&data, plane), KVN_RI_PLANE_INCONSISTENT_DATA);

  KVNEntityHandle support = plane;  // there is none: it stays as it is
  EXPECT_EQ(api.KVNRiPlaneSupportGet(plane, &support), KVN_SUCCESS);
  EXPECT_EQ(support, plane);
  // The support of a curve is asked of a plane: here the kind of the item is wrong, while above
  // the item was right and merely had no support.
  EXPECT_EQ(api.KVNRiCurveSupportGet(plane, &support), KVN_INVALID_ENTITY_TYPE);
}

TEST_F(Items, ItemsLieInCoordinateSystems) {
  const KVNEntityHandle wire = Wire(), place = Place(1), other = Place(2);
  EXPECT_EQ(api.KVNRiRepresentationItemEditCoordinateSystem(place, wire), KVN_SUCCESS);
  // Null is accepted and changes nothing, so it does not take an item out of its system.
  EXPECT_EQ(api.KVNRiRepresentationItemEditCoordinateSystem(nullptr, wire), KVN_SUCCESS);
  EXPECT_EQ(Got(api.KVNRiRepresentationItemGet, wire).m_pCoordinateSystem, place);
  // The system comes first and the item second. Place now lies in other, so the reverse on the
  // next line would make each lie in the other.
  EXPECT_EQ(api.KVNRiRepresentationItemEditCoordinateSystem(other, place), KVN_SUCCESS);
  EXPECT_EQ(api.KVNRiRepresentationItemEditCoordinateSystem(place, other), KVN_INVALID_DATA) << "in a circle";
}

TEST_F(Items, CopiesShareNothing) {
  const KVNEntityHandle model = ModelOf(Cylinder(5)), place = Place(1);
  api.KVNMiscRootBaseSetName(model, "Rohr");
  api.KVNRiRepresentationItemEditCoordinateSystem(place, model);
  // The same model is listed twice, to see whether the copy keeps that relation.
  const KVNEntityHandle set = SetOf({model, model, Circle(2)});
  KVNEntityHandle copy = nullptr;
  ASSERT_EQ(api.KVNRiRepresentationItemDeepCopy(set, &copy), KVN_SUCCESS);

  const auto members = MembersOf(copy);
  ASSERT_EQ(members.size(), 3u);
  // Two entries that were one item are one item in the copy too, yet not the original.
  EXPECT_EQ(members[0], members[1]);
  EXPECT_NE(members[0], model);
  EXPECT_NE(Got(api.KVNRiBrepModelGet, members[0]).m_pBrepData, Got(api.KVNRiBrepModelGet, model).m_pBrepData);
  // The copying goes down through the references: the place of the item is new, and so is the
  // transformation under it.
  const KVNEntityHandle copied_place = Got(api.KVNRiRepresentationItemGet, members[0]).m_pCoordinateSystem;
  EXPECT_NE(copied_place, place);
  EXPECT_NE(Got(api.KVNRiCoordinateSystemGet, copied_place).m_pTransformation,
            Got(api.KVNRiCoordinateSystemGet, place).m_pTransformation);
  EXPECT_NE(Got(api.KVNRiCurveGet, members[2]).m_pBody, nullptr);
  auto base = Got(api.KVNRootBaseGet, members[0]);
  // The name is compared before the structure is reset, as the text is read through a pointer in
  // it.
  EXPECT_STREQ(base.m_pcName, "Rohr");
  api.KVNRootBaseGet(nullptr, &base);
  EXPECT_NE(TessellationOf(members[0]), nullptr);
}

TEST_F(Items, ParsedDataTravelsWithTheGeometry) {
  const KVNEntityHandle model = ModelOf(Cylinder(5));
  // A header of 4 + 4 + 8 + 8 = 24 bytes followed by three bytes of payload, 27 in all. The
  // compiler pads the struct beyond that, so sizeof would give the wrong length.
  struct {
    uint32_t code = 7, unused = 0;
    uint64_t size = 3;
    double value = 0.5;
    char payload[3] = {'a', 0, 'b'};
  } block;
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&block);
  // The block states a payload of 3, but 26 bytes leave room for 2 after the header. The stated
  // size must be checked against the length given.
  EXPECT_EQ(api.KVNRiSetParsedData(model, 26, bytes), KVN_ERROR) << "longer than the block";
  ASSERT_EQ(api.KVNRiSetParsedData(model, 27, bytes), KVN_SUCCESS);
  uint32_t size;
  uint8_t* got;
  ASSERT_EQ(api.KVNRiGetParsedData(model, &size, &got), KVN_SUCCESS);
  ASSERT_EQ(size, 27u);
  // The payload contains a zero byte, so the comparison goes by length and not by string.
  EXPECT_EQ(std::memcmp(got, bytes, size), 0);
  // The block handed out is a copy that the host frees with free.
  std::free(got);
  // An item without such data is no error; the size of 0 tells the host that there is nothing.
  EXPECT_EQ(api.KVNRiGetParsedData(Wire(), &size, &got), KVN_SUCCESS);
  EXPECT_EQ(size, 0u);
}

TEST_F(Items, AModelOfOneItemFindsItsFreeEdges) {
  KVNEntityHandle model_file = nullptr;
  ASSERT_EQ(api.KVNCreateModelFileFromRI(ModelOf(Cylinder(5)), model_file), KVN_SUCCESS);
  auto data = Got(api.KVNAsmModelFileGet, model_file);
  EXPECT_EQ(data.m_uiProductOccurrencesSize, 1u);
  EXPECT_EQ(data.m_dUnit, 1);
  api.KVNAsmModelFileGet(nullptr, &data);

  uint32_t free_edges = 0, thin_triangles = 0;
  // The result code reports a finding and not a failure: the counts are filled in along with it.
  EXPECT_EQ(api.KVNAsmModelFileFindFreeEdgesInTessellation(model_file, 0, &free_edges, &thin_triangles),
            KVN_TESSELLATION_FREE_EDGES);
  // Half a cylinder without lids is open along its two arcs and its two straight sides, so the
  // mesh must have edges with a triangle on one side only.
  EXPECT_GE(free_edges, 6u);
  EXPECT_EQ(thin_triangles, 0u);
  // The same mesh with 1 instead of 0 as the second argument is reported as having nothing to
  // complain about.
  EXPECT_EQ(api.KVNAsmModelFileFindFreeEdgesInTessellation(model_file, 1, &free_edges, &thin_triangles), KVN_SUCCESS);
}

}  // namespace
}  // namespace kvn::test
