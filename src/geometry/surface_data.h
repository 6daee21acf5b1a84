// What the structures of surfaces own.
#pragma once

#include <kvnlibs/surface.h>

#include "frame/convert.h"

namespace kvn {

// These are the arrays that GetNurbs fills. The control points belong here as well as the numbers.
template <>
inline constexpr std::tuple kAllocated<KVNSurfNurbsData>{&KVNSurfNurbsData::m_pdUKnots, &KVNSurfNurbsData::m_pdVKnots,
                                                         &KVNSurfNurbsData::m_pdWeights,
                                                         &KVNSurfNurbsData::m_pControlPoints};
// Eight of these arrays are filled per section of the blend; the last, the extra values, has a
// count of its own.
template <>
inline constexpr std::tuple kAllocated<KVNSurfBlend03Data>{
    &KVNSurfBlend03Data::m_pdValues1, &KVNSurfBlend03Data::m_puiValues, &KVNSurfBlend03Data::m_pPoints1,
    &KVNSurfBlend03Data::m_pdValues2, &KVNSurfBlend03Data::m_pPoints2,  &KVNSurfBlend03Data::m_pdValues3,
    &KVNSurfBlend03Data::m_pPoints3,  &KVNSurfBlend03Data::m_pdValues4, &KVNSurfBlend03Data::m_pdExtraValues};

}  // namespace kvn
