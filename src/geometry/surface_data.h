// What the structures of surfaces embed and own.
#pragma once

#include <kvnlibs/surface.h>

#include "frame/convert.h"

namespace kvn {

template <>
inline constexpr std::tuple kEmbedded<KVNUVParameterizationData>{&KVNUVParameterizationData::m_sUVDomain};

// All structures that begin with the common frame of surfaces.
template <class D>
concept SurfaceData = requires(D data) {
  data.m_sTransformation;
  data.m_sUVParameterization;
};
template <SurfaceData D>
inline constexpr std::tuple kEmbedded<D>{&D::m_sTransformation, &D::m_sUVParameterization};

template <>
inline constexpr std::tuple kEmbedded<KVNSurfExtrusionData>{&KVNSurfExtrusionData::m_sTransformation,
                                                            &KVNSurfExtrusionData::m_sUVParameterization,
                                                            &KVNSurfExtrusionData::m_sDirection};
template <>
inline constexpr std::tuple kEmbedded<KVNSurfRevolutionData>{
    &KVNSurfRevolutionData::m_sTransformation, &KVNSurfRevolutionData::m_sUVParameterization,
    &KVNSurfRevolutionData::m_sAxisOrigin, &KVNSurfRevolutionData::m_sAxisDirection};
template <>
inline constexpr std::tuple kEmbedded<KVNSurfFromCurvesData>{&KVNSurfFromCurvesData::m_sTransformation,
                                                             &KVNSurfFromCurvesData::m_sUVParameterization,
                                                             &KVNSurfFromCurvesData::m_sVector};

template <>
inline constexpr std::tuple kAllocated<KVNSurfNurbsData>{&KVNSurfNurbsData::m_pdUKnots, &KVNSurfNurbsData::m_pdVKnots,
                                                         &KVNSurfNurbsData::m_pdWeights,
                                                         &KVNSurfNurbsData::m_pControlPoints};
template <>
inline constexpr std::tuple kAllocated<KVNSurfBlend03Data>{
    &KVNSurfBlend03Data::m_pdValues1, &KVNSurfBlend03Data::m_puiValues, &KVNSurfBlend03Data::m_pPoints1,
    &KVNSurfBlend03Data::m_pdValues2, &KVNSurfBlend03Data::m_pPoints2,  &KVNSurfBlend03Data::m_pdValues3,
    &KVNSurfBlend03Data::m_pPoints3,  &KVNSurfBlend03Data::m_pdValues4, &KVNSurfBlend03Data::m_pdExtraValues};

}  // namespace kvn
