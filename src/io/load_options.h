// The read parameters of a host as options of the kernel, and read statuses as result codes.
#pragma once

#include <kvnlibs/load.h>

#include "frame/records.h"
#include "kernel/formats/module.h"

namespace kvn {

template <>
inline constexpr std::tuple kEmbedded<KVNRWParamsStepData>{&KVNRWParamsStepData::m_sValidationPropertiesThreshold};
// The size members of the other blocks are nobody's concern.
template <>
inline constexpr std::tuple kEmbedded<KVNRWParamsSpecificLoadData>{&KVNRWParamsSpecificLoadData::m_sRootDirectory,
                                                                   &KVNRWParamsSpecificLoadData::m_sCatiaV5,
                                                                   &KVNRWParamsSpecificLoadData::m_sUnigraphics,
                                                                   &KVNRWParamsSpecificLoadData::m_sProE,
                                                                   &KVNRWParamsSpecificLoadData::m_sStep,
                                                                   &KVNRWParamsSpecificLoadData::m_sUnused,
                                                                   &KVNRWParamsSpecificLoadData::m_sIFC};
template <>
inline constexpr std::tuple kEmbedded<KVNRWParamsLoadData>{
    &KVNRWParamsLoadData::m_sGeneral,    &KVNRWParamsLoadData::m_sPmi,          &KVNRWParamsLoadData::m_sTessellation,
    &KVNRWParamsLoadData::m_sAssembly,   &KVNRWParamsLoadData::m_sMultiEntries, &KVNRWParamsLoadData::m_sSpecifics,
    &KVNRWParamsLoadData::m_sIncremental};

// The file is the one to load: components are looked for beside it when the host wants that.
kernel::LoadOptions FromHost(const KVNRWParamsLoadData& parameters, const std::string& file);

KVNResultCode CodeOf(kernel::ReadStatus status);

}  // namespace kvn
