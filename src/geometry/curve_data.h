// What the structures of curves embed and own.
#pragma once

#include <kvnlibs/curve.h>

#include "frame/convert.h"
#include "kernel/geometry/curve.h"

namespace kvn {

template <>
inline constexpr std::tuple kEmbedded<KVNParameterizationData>{&KVNParameterizationData::m_sInterval};

// All structures that begin with the common frame of curves.
template <class D>
concept CurveData = requires(D data) {
  data.m_bIs2D;
  data.m_sTransformation;
  data.m_sParameterization;
};
template <CurveData D>
inline constexpr std::tuple kEmbedded<D>{&D::m_sTransformation, &D::m_sParameterization};

template <>
inline constexpr std::tuple kEmbedded<KVNCrvHelixKind0Data>{
    &KVNCrvHelixKind0Data::m_sPoint1, &KVNCrvHelixKind0Data::m_sPoint2, &KVNCrvHelixKind0Data::m_sPoint3};
template <>
inline constexpr std::tuple kEmbedded<KVNCrvHelixKind1Data>{
    &KVNCrvHelixKind1Data::m_sPoint1, &KVNCrvHelixKind1Data::m_sPoint2, &KVNCrvHelixKind1Data::m_sPoint3};
template <>
inline constexpr std::tuple kEmbedded<KVNCrvHelixData>{&KVNCrvHelixData::m_sTransformation,
                                                       &KVNCrvHelixData::m_sParameterization,
                                                       &KVNCrvHelixData::m_sKind0, &KVNCrvHelixData::m_sKind1};
template <>
inline constexpr std::tuple kEmbedded<KVNCrvBlend02BoundaryData>{
    &KVNCrvBlend02BoundaryData::m_sTransformation, &KVNCrvBlend02BoundaryData::m_sParameterization,
    &KVNCrvBlend02BoundaryData::m_sVector1, &KVNCrvBlend02BoundaryData::m_sVector2};
template <>
inline constexpr std::tuple kEmbedded<KVNCrvEquationData>{&KVNCrvEquationData::m_sTransformation,
                                                          &KVNCrvEquationData::m_sParameterization,
                                                          &KVNCrvEquationData::m_sFunctionInterval};
template <>
inline constexpr std::tuple kEmbedded<KVNCrvIntersectionCrossingPointData>{
    &KVNCrvIntersectionCrossingPointData::m_sPosition, &KVNCrvIntersectionCrossingPointData::m_sUV1,
    &KVNCrvIntersectionCrossingPointData::m_sUV2, &KVNCrvIntersectionCrossingPointData::m_sVector};
template <>
inline constexpr std::tuple kEmbedded<KVNCrvIntersectionData>{
    &KVNCrvIntersectionData::m_sTransformation, &KVNCrvIntersectionData::m_sParameterization,
    &KVNCrvIntersectionData::m_sVector1, &KVNCrvIntersectionData::m_sVector2};
template <>
inline constexpr std::tuple kEmbedded<KVNCrvOffsetData>{&KVNCrvOffsetData::m_sTransformation,
                                                        &KVNCrvOffsetData::m_sParameterization,
                                                        &KVNCrvOffsetData::m_sOffsetDirection};

template <>
inline constexpr std::tuple kAllocated<KVNCrvNurbsData>{&KVNCrvNurbsData::m_pControlPoints,
                                                        &KVNCrvNurbsData::m_pdWeights, &KVNCrvNurbsData::m_pdKnots};
template <>
inline constexpr std::tuple kAllocated<KVNCrvPolyLineData>{&KVNCrvPolyLineData::m_pPoints};
template <>
inline constexpr std::tuple kAllocated<KVNCrvBlend02BoundaryData>{&KVNCrvBlend02BoundaryData::m_pPoints};
template <>
inline constexpr std::tuple kAllocated<KVNCrvCompositeData>{&KVNCrvCompositeData::m_ppCurves,
                                                            &KVNCrvCompositeData::m_pbSenses};
template <>
inline constexpr std::tuple kAllocated<KVNCrvIntersectionData>{&KVNCrvIntersectionData::m_pCrossingPoints};

}  // namespace kvn
