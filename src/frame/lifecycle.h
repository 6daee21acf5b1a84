// Whether the library is initialised, and for which host.
#pragma once

#include <cstdint>

namespace kvn {

bool IsLibraryInitialized();

// Version of the interface the host was written for: major * 10000 + minor.
int32_t GetCallerInterfaceVersion();

// The number of files the library wants to keep open, by the setting of the environment or its default.
int OpenFileLimit(const char* setting);

bool IsXmlTraceActive();
bool IsSigsegvHandlingDisabled();

}  // namespace kvn
