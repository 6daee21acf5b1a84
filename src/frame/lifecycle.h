// Whether the library is initialised, and for which host.
#pragma once

#include <cstdint>

namespace kvn {

bool IsLibraryInitialized();

// Version of the interface the host was written for: major * 10000 + minor.
int32_t GetCallerInterfaceVersion();
int32_t GetCallerMajorVersion();
int32_t GetCallerMinorVersion();

bool IsXmlTraceActive();
bool IsSigsegvHandlingDisabled();

}  // namespace kvn
