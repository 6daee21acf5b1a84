// Lights, cameras and scene display parameters.
#include <kvnlibs/scene.h>

#include "frame/fields.h"
#include "kernel/graphics/light.h"
#include "model/graphics_data.h"

namespace kvn {

namespace {

using kernel::AmbientLight;
using kernel::Camera;
using kernel::DirectionalLight;
using kernel::PointLight;
using kernel::SpotLight;

// The location of a spot light came with version 2.1 of the interface.
constexpr int32_t kBeforeSpotLocation = 20000;

template <class D, class... Fields>
constexpr auto Light(Fields... fields) {
  return Record{Value{&D::m_uiAmbientColorIndex, &AmbientLight::ambient},
                Value{&D::m_uiDiffuseColorIndex, &AmbientLight::diffuse},
                Value{&D::m_uiSpecularColorIndex, &AmbientLight::specular}, fields...};
}

constexpr auto kAmbientLight = Light<KVNGraphAmbientLightData>();

constexpr auto kPointLight = Light<KVNGraphPointLightData>(
    Geometry{&KVNGraphPointLightData::m_sLocation, &PointLight::location},
    Value{&KVNGraphPointLightData::m_dConstantAttenuation, &PointLight::constant_attenuation},
    Value{&KVNGraphPointLightData::m_dLinearAttenuation, &PointLight::linear_attenuation},
    Value{&KVNGraphPointLightData::m_dQuadraticAttenuation, &PointLight::quadratic_attenuation});

constexpr auto kSpotLight = Light<KVNGraphSpotLightData>(
    Geometry{&KVNGraphSpotLightData::m_sDirection, &SpotLight::direction},
    Value{&KVNGraphSpotLightData::m_dFallOffAngle, &SpotLight::fall_off_angle},
    Value{&KVNGraphSpotLightData::m_dFallOffExponent, &SpotLight::fall_off_exponent},
    Since{kBeforeSpotLocation, Geometry{&KVNGraphSpotLightData::m_sLocation, &SpotLight::location}},
    Since{kBeforeSpotLocation, Value{&KVNGraphSpotLightData::m_dConstantAttenuation, &SpotLight::constant_attenuation}},
    Since{kBeforeSpotLocation, Value{&KVNGraphSpotLightData::m_dLinearAttenuation, &SpotLight::linear_attenuation}},
    Since{kBeforeSpotLocation,
          Value{&KVNGraphSpotLightData::m_dQuadraticAttenuation, &SpotLight::quadratic_attenuation}});

constexpr auto kDirectionalLight = Light<KVNGraphDirectionalLightData>(
    Value{&KVNGraphDirectionalLightData::m_dIntensity, &DirectionalLight::intensity},
    Geometry{&KVNGraphDirectionalLightData::m_sDirection, &DirectionalLight::direction});

constexpr Record kCamera{ExactFlag{&KVNGraphCameraData::m_bIsOrthographic, &Camera::is_orthographic},
                         Geometry{&KVNGraphCameraData::m_sLocation, &Camera::location},
                         Geometry{&KVNGraphCameraData::m_sLookAt, &Camera::look_at},
                         Geometry{&KVNGraphCameraData::m_sUp, &Camera::up},
                         Value{&KVNGraphCameraData::m_dXFov, &Camera::x_fov},
                         Value{&KVNGraphCameraData::m_dYFov, &Camera::y_fov},
                         Value{&KVNGraphCameraData::m_dAspectRatio, &Camera::aspect_ratio},
                         Value{&KVNGraphCameraData::m_dZNear, &Camera::z_near},
                         Value{&KVNGraphCameraData::m_dZFar, &Camera::z_far},
                         Value{&KVNGraphCameraData::m_dZoomFactor, &Camera::zoom_factor}};

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNGraphAmbientLightGet(KVNEntityHandle light, KVNGraphAmbientLightData* data) {
  return Get<AmbientLight>(light, data, kAmbientLight);
}
KVNResultCode KVNGraphAmbientLightCreate(const KVNGraphAmbientLightData* data, KVNEntityHandle* light) {
  return Create(data, light, kAmbientLight.Builds<AmbientLight>());
}

KVNResultCode KVNGraphPointLightGet(KVNEntityHandle light, KVNGraphPointLightData* data) {
  return Get<PointLight>(light, data, kPointLight);
}
KVNResultCode KVNGraphPointLightCreate(const KVNGraphPointLightData* data, KVNEntityHandle* light) {
  return Create(data, light, kPointLight.Builds<PointLight>());
}

KVNResultCode KVNGraphSpotLightGet(KVNEntityHandle light, KVNGraphSpotLightData* data) {
  return Get<SpotLight>(light, data, kSpotLight);
}
KVNResultCode KVNGraphSpotLightCreate(const KVNGraphSpotLightData* data, KVNEntityHandle* light) {
  return Create(data, light, kSpotLight.Builds<SpotLight>());
}

KVNResultCode KVNGraphDirectionalLightGet(KVNEntityHandle light, KVNGraphDirectionalLightData* data) {
  return Get<DirectionalLight>(light, data, kDirectionalLight);
}
KVNResultCode KVNGraphDirectionalLightCreate(const KVNGraphDirectionalLightData* data, KVNEntityHandle* light) {
  return Create(data, light, kDirectionalLight.Builds<DirectionalLight>());
}

KVNResultCode KVNGraphCameraGet(KVNEntityHandle camera, KVNGraphCameraData* data) {
  return Get<Camera>(camera, data, kCamera);
}
KVNResultCode KVNGraphCameraCreate(const KVNGraphCameraData* data, KVNEntityHandle* camera) {
  return Create(data, camera, kCamera.Builds<Camera>());
}

KVNResultCode KVNGraphSceneDisplayParametersGet(KVNEntityHandle parameters, KVNGraphSceneDisplayParametersData* data) {
  return Get<kernel::SceneDisplayParameters>(parameters, data,
                                             [](const auto& parameters, auto& data) { Fill(parameters, data); });
}
KVNResultCode KVNGraphSceneDisplayParametersCreate(const KVNGraphSceneDisplayParametersData* data,
                                                   KVNEntityHandle* parameters) {
  return Create(data, parameters, [](const KVNGraphSceneDisplayParametersData& data) { return FromHost(data); });
}
