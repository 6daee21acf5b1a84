// Transformations, and entities that point at others.
#include "model/entities.h"

namespace kvn::test {
namespace {

class TransformationTest : public HostTest {
 protected:
  using Data = KVNMiscCartesianTransformationData;
  // Only what differs from zero is set: x axis (1, 0, 0), y axis (0, 1, 0) and a scale of 1 in
  // each direction.
  static Data Identity() {
    auto data = Prepared<Data>();
    data.m_sXAxis.m_dX = data.m_sYAxis.m_dY = data.m_sScale.m_dX = data.m_sScale.m_dY = data.m_sScale.m_dZ = 1;
    return data;
  }
};

TEST_F(TransformationTest, TellWhatTheyDo) {
  // Each change starts from the identity. A shift of 1e-11 counts and one of 1e-13 does not. Axes
  // of all zeros and scales of zero are read as the identity. Mirroring hangs on the bit alone:
  // with it the z scale is read as -1, while a given scale of -1 without it comes back as 1.
  const struct {
    const char* name;
    // Lambdas without captures convert to this plain pointer.
    void (*change)(Data&);
    uint8_t behaviour;
    double z_scale;
  } cases[] = {
      {"identity", [](Data&) {}, 0, 1},
      {"zeroed", [](Data& d) { d = Prepared<Data>(); }, 0, 1},
      {"moved", [](Data& d) { d.m_sOrigin.m_dY = 1e-11; }, kKVNTransformationTranslate, 1},
      {"hardly moved", [](Data& d) { d.m_sOrigin.m_dY = 1e-13; }, 0, 1},
      {"turned", [](Data& d) { d.m_sXAxis.m_dX = d.m_sYAxis.m_dY = -1; }, kKVNTransformationRotate, 1},
      {"scaled", [](Data& d) { d.m_sScale.m_dX = d.m_sScale.m_dY = d.m_sScale.m_dZ = 2; }, kKVNTransformationScale, 2},
      {"stretched", [](Data& d) { d.m_sScale.m_dZ = 3; }, kKVNTransformationNonUniformScale, 3},
      {"mirrored", [](Data& d) { d.m_ucBehaviour = kKVNTransformationMirror; }, kKVNTransformationMirror, -1},
      {"without a scale", [](Data& d) { d.m_sScale.m_dX = d.m_sScale.m_dY = d.m_sScale.m_dZ = 0; }, 0, 1},
      {"the bit alone mirrors", [](Data& d) { d.m_sScale.m_dZ = -1; }, 0, 1},
  };
  for (const auto& [name, change, behaviour, z_scale] : cases) {
    SCOPED_TRACE(name);
    Data data = Identity();
    change(data);
    KVNEntityHandle transformation;
    ASSERT_EQ(api.KVNMiscCartesianTransformationCreate(&data, &transformation), KVN_SUCCESS);
    // Reads into the structure that was given, so the two checks below see the answer and no
    // longer the input.
    ASSERT_EQ(api.KVNMiscCartesianTransformationGet(transformation, &data), KVN_SUCCESS);
    EXPECT_EQ(data.m_ucBehaviour, behaviour);
    EXPECT_EQ(data.m_sScale.m_dZ, z_scale);
  }
}

TEST_F(TransformationTest, ValidateMakesAxesThatCreateAccepts) {
  Data data = Identity();
  // The axes are now (2, 0, 0) and (1, 1, 0), neither of unit length nor at right angles.
  data.m_sXAxis.m_dX = 2;
  data.m_sYAxis.m_dX = 1;
  KVNEntityHandle transformation;
  EXPECT_EQ(api.KVNMiscCartesianTransformationCreate(&data, &transformation), KVN_TRANSFORMATION3D_NON_ORTHO_NOR_UNIT);
  EXPECT_EQ(api.KVNMiscCartesianTransformationValidate(&data), KVN_SUCCESS);
  // The x axis keeps its direction and is shortened to length 1. The y axis loses its part along
  // x, so (1, 1, 0) becomes (0, 1, 0).
  EXPECT_EQ(data.m_sXAxis.m_dX, 1);
  EXPECT_EQ(data.m_sYAxis.m_dX, 0);
  EXPECT_EQ(api.KVNMiscCartesianTransformationCreate(&data, &transformation), KVN_SUCCESS);
  // With both axes the same, nothing of y is left once its part along x is gone, so there is no
  // plane to derive.
  data.m_sYAxis = data.m_sXAxis;
  EXPECT_EQ(api.KVNMiscCartesianTransformationValidate(&data), KVN_TRANSFORMATION3D_NON_ORTHO_NOR_UNIT) << "parallel";
}

TEST_F(TransformationTest, GeneralOnesKeepTheirCoefficients) {
  auto data = Prepared<KVNMiscGeneralTransformationData>();
  // Sixteen different values, so that swapped rows and columns would show.
  for (int i = 0; i < 16; ++i) data.m_adCoeff[i] = i;
  KVNEntityHandle transformation;
  ASSERT_EQ(api.KVNMiscGeneralTransformationCreate(&data, &transformation), KVN_SUCCESS);
  // Emptied first, so that the values compared below can only come from the entity.
  data = Prepared<KVNMiscGeneralTransformationData>();
  ASSERT_EQ(api.KVNMiscGeneralTransformationGet(transformation, &data), KVN_SUCCESS);
  for (int i = 0; i < 16; ++i) EXPECT_EQ(data.m_adCoeff[i], i);
}

class ReferenceTest : public HostTest {
 protected:
  void SetUp() override {
    HostTest::SetUp();
    // Needed only here; the tests work with the three handles taken from it.
    const Entities entities;
    brep_ = entities.An(kKVNTypeTopoBrepData);
    mesh_ = entities.An(kKVNTypeRiPolyBrepModel);
    system_ = entities.An(kKVNTypeRiCoordinateSystem);
  }
  KVNEntityHandle brep_, mesh_, system_;
};

TEST_F(ReferenceTest, OnTopology) {
  // 70000 does not fit into 16 bits and would come back changed if indices were stored that short.
  uint32_t indices[] = {70000, 0, 2};
  // Given type and type as read. The last two are accepted by Create all the same, but come back
  // as 0.
  const std::pair<uint32_t, uint32_t> types[] = {{kKVNTypeTopoContext, kKVNTypeTopoContext},
                                                 {kKVNTypeTopoEdge, kKVNTypeTopoEdge},
                                                 {kKVNTypeTopoWireBody, kKVNTypeTopoWireBody},
                                                 {kKVNTypeTopoBody, 0},
                                                 {kKVNTypeTessFace, 0}};
  for (const auto& [given, read] : types) {
    auto data = Prepared<KVNMiscReferenceOnTopologyData>();
    KVNEntityHandle reference;
    data.m_eTopoType = given;
    // The structure is completed step by step, and each step gets past one refusal: first the
    // missing BREP data, then a count of 3 without an array.
    EXPECT_EQ(api.KVNMiscReferenceOnTopologyCreate(&data, &reference), KVN_INVALID_ENTITY_NULL);
    data.m_pBrepData = brep_;
    data.m_uiIndexCount = 3;
    EXPECT_EQ(api.KVNMiscReferenceOnTopologyCreate(&data, &reference), KVN_INVALID_DATA_STRUCT_NULL);
    data.m_puiIndices = indices;
    ASSERT_EQ(api.KVNMiscReferenceOnTopologyCreate(&data, &reference), KVN_SUCCESS);
    ASSERT_EQ(api.KVNMiscReferenceOnTopologyGet(reference, &data), KVN_SUCCESS);
    EXPECT_EQ(data.m_eTopoType, read);
    EXPECT_EQ(data.m_pBrepData, brep_);
    ASSERT_EQ(data.m_uiIndexCount, 3u);
    EXPECT_EQ(data.m_puiIndices[0], 70000u);
    api.KVNMiscReferenceOnTopologyGet(nullptr, &data);
  }
}

TEST_F(ReferenceTest, OnMeshes) {
  uint32_t indices[] = {5, 2, 7, 9};
  // The number of indices has to suit the type: an edge is accepted with 3 and refused with 2. No
  // indices at all is an error of its own, and so is a type from the topology.
  const struct {
    uint32_t type, count;
    KVNResultCode code;
  } cases[] = {{kKVNTypeTessFace, 4, KVN_SUCCESS},
               {kKVNTypeTessEdge, 3, KVN_SUCCESS},
               {kKVNTypeTessVertex, 4, KVN_SUCCESS},
               {kKVNTypeTessEdge, 2, KVN_ENTITYREFERENCE_INCONSISTENT_REFERENCE},
               {kKVNTypeTessFace, 0, KVN_INVALID_DATA_STRUCT_SIZE},
               {kKVNTypeTopoFace, 1, KVN_INVALID_ENTITY_TYPE}};
  for (const auto& [type, count, code] : cases) {
    auto data = Prepared<KVNMiscReferenceOnTessData>();
    data.m_eTessType = type;
    data.m_pPolyBrepModel = mesh_;
    data.m_uiIndexCount = count;
    data.m_puiIndices = indices;
    KVNEntityHandle reference;
    ASSERT_EQ(api.KVNMiscReferenceOnTessCreate(&data, &reference), code);
    if (code != KVN_SUCCESS) continue;
    ASSERT_EQ(api.KVNMiscReferenceOnTessGet(reference, &data), KVN_SUCCESS);
    EXPECT_EQ(data.m_eTessType, type);
    EXPECT_EQ(data.m_pPolyBrepModel, mesh_);
    // The form with four iterators compares the lengths too, so a wrong count fails instead of
    // reading too far.
    EXPECT_TRUE(std::equal(indices, indices + count, data.m_puiIndices, data.m_puiIndices + data.m_uiIndexCount));
    api.KVNMiscReferenceOnTessGet(nullptr, &data);
  }
}

TEST_F(ReferenceTest, EntityReferencesKeepOnlyPointersAlive) {
  auto item_data = Prepared<KVNMiscReferenceOnCsysItemData>();
  item_data.m_pCoordinateSystem = system_;
  item_data.m_usIndex = 5;
  KVNEntityHandle item, reference;
  ASSERT_EQ(api.KVNMiscReferenceOnCsysItemCreate(&item_data, &item), KVN_SUCCESS);
  auto data = Prepared<KVNMiscEntityReferenceData>();
  // A reference to nothing cannot be created, although an existing one can come to point at
  // nothing, as shown below.
  EXPECT_EQ(api.KVNMiscEntityReferenceCreate(&data, &reference), KVN_ENTITYREFERENCE_INCONSISTENT_REFERENCE);
  data.m_pEntity = item;
  ASSERT_EQ(api.KVNMiscEntityReferenceCreate(&data, &reference), KVN_SUCCESS);
  data = Prepared<KVNMiscEntityReferenceData>();
  ASSERT_EQ(api.KVNMiscEntityReferenceGet(reference, &data), KVN_SUCCESS);
  // Goes through the handle that the reference gives, not through item, to show that the way to
  // the coordinate system is complete.
  ASSERT_EQ(api.KVNMiscReferenceOnCsysItemGet(data.m_pEntity, &item_data), KVN_SUCCESS);
  EXPECT_EQ(item_data.m_pCoordinateSystem, system_);
  EXPECT_EQ(item_data.m_usIndex, 5);

  data.m_pEntity = mesh_;
  // The item is itself a pointer to something else and lived only as long as the reference led to
  // it. Turning the reference to the mesh ends it.
  EXPECT_EQ(api.KVNMiscEntityReferenceSet(reference, &data), KVN_SUCCESS);
  EXPECT_FALSE(IsAlive(item)) << "nothing points through it any more";
  // The mesh is different: the reference does not keep it alive. It can be deleted while it is
  // referred to, and the reference stays valid and then reads null.
  api.KVNEntityDelete(mesh_);
  EXPECT_FALSE(IsAlive(mesh_));
  ASSERT_EQ(api.KVNMiscEntityReferenceGet(reference, &data), KVN_SUCCESS);
  EXPECT_EQ(data.m_pEntity, nullptr);

  data.m_pEntity = reference;
  // A reference must not point at itself. A missing reference gives another code than a bad
  // target.
  EXPECT_EQ(api.KVNMiscEntityReferenceSet(reference, &data), KVN_ENTITYREFERENCE_INCONSISTENT_REFERENCE);
  EXPECT_EQ(api.KVNMiscEntityReferenceSet(nullptr, &data), KVN_ENTITYREFERENCE_INCONSISTENT);
}

}  // namespace
}  // namespace kvn::test
