// What the structures of curves own.
#pragma once

#include <kvnlibs/curve.h>

#include "frame/convert.h"
#include "kernel/geometry/curve.h"

namespace kvn {

// Release frees these three arrays and nulls their pointers, while the counts stay. Plain member
// pointers are enough, as the elements are vectors and numbers without memory of their own.
template <>
inline constexpr std::tuple kAllocated<KVNCrvNurbsData>{&KVNCrvNurbsData::m_pControlPoints,
                                                        &KVNCrvNurbsData::m_pdWeights, &KVNCrvNurbsData::m_pdKnots};
template <>
inline constexpr std::tuple kAllocated<KVNCrvPolyLineData>{&KVNCrvPolyLineData::m_pPoints};
template <>
inline constexpr std::tuple kAllocated<KVNCrvBlend02BoundaryData>{&KVNCrvBlend02BoundaryData::m_pPoints};
// Without Elements only the array of handles is freed, not the curves that the handles stand for.
template <>
inline constexpr std::tuple kAllocated<KVNCrvCompositeData>{&KVNCrvCompositeData::m_ppCurves,
                                                            &KVNCrvCompositeData::m_pbSenses};
template <>
inline constexpr std::tuple kAllocated<KVNCrvIntersectionData>{&KVNCrvIntersectionData::m_pCrossingPoints};

}  // namespace kvn
