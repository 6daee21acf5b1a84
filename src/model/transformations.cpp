// Transformation entities.
#include "kernel/model/transformation.h"

#include <kvnlibs/misc.h>

#include "frame/convert.h"

using namespace kvn;
using kernel::CartesianTransformation;
using kernel::GeneralTransformation;

KVNResultCode KVNMiscCartesianTransformationGet(KVNEntityHandle transformation,
                                                KVNMiscCartesianTransformationData* data) {
  return Get<CartesianTransformation>(transformation, data,
                                      [](auto& transformation, auto& data) { data = ToHost(transformation.frame); });
}

KVNResultCode KVNMiscCartesianTransformationCreate(const KVNMiscCartesianTransformationData* data,
                                                   KVNEntityHandle* transformation) {
  return Create(data, transformation, [](const KVNMiscCartesianTransformationData& data) {
    return kernel::Make<CartesianTransformation>(TransformationFromHost(data));
  });
}

KVNResultCode KVNMiscCartesianTransformationValidate(KVNMiscCartesianTransformationData* data) {
  return Enter([&] {
    CheckData(data);
    const kernel::Vec3 x = Normalized(FromHost(data->m_sXAxis));
    const kernel::Vec3 z = Normalized(Cross(x, FromHost(data->m_sYAxis)));
    Require(Length(z) > 0, KVN_TRANSFORMATION3D_NON_ORTHO_NOR_UNIT);
    data->m_sXAxis = ToHost(x);
    data->m_sYAxis = ToHost(Cross(z, x));
  });
}

KVNResultCode KVNMiscGeneralTransformationGet(KVNEntityHandle transformation, KVNMiscGeneralTransformationData* data) {
  return Get<GeneralTransformation>(transformation, data, [](auto& transformation, auto& data) {
    std::ranges::copy(transformation.matrix.m, data.m_adCoeff);
  });
}

KVNResultCode KVNMiscGeneralTransformationCreate(const KVNMiscGeneralTransformationData* data,
                                                 KVNEntityHandle* transformation) {
  return Create(data, transformation, [](const KVNMiscGeneralTransformationData& data) {
    return kernel::Make<GeneralTransformation>(kernel::Matrix4x4(std::to_array(data.m_adCoeff)));
  });
}
