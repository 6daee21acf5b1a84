#include "frame/lifecycle.h"

#include <kvnlibs/dll.h>

#include "frame/callbacks.h"
#include "frame/codes.h"
#include "frame/entry.h"
#include "kernel/object/heap.h"

namespace kvn {
namespace {

constexpr int32_t kMajor = 24, kMinor = 0;

int32_t initialization_count = 0;
int32_t caller_major = kMajor, caller_minor = kMinor;
bool sigsegv_handling_disabled = true;
bool xml_trace_active = false;

}  // namespace

bool IsLibraryInitialized() { return initialization_count != 0; }
int32_t GetCallerInterfaceVersion() { return caller_major * 10000 + caller_minor; }
int32_t GetCallerMajorVersion() { return caller_major; }
int32_t GetCallerMinorVersion() { return caller_minor; }
bool IsXmlTraceActive() { return xml_trace_active; }
bool IsSigsegvHandlingDisabled() { return sigsegv_handling_disabled; }

}  // namespace kvn

using namespace kvn;

KVNResultCode KVNDllInitialize(int32_t major, int32_t minor) {
  if (initialization_count++ == 0) {
    caller_major = major;
    caller_minor = minor;
  }
  return KVN_SUCCESS;
}

KVNResultCode KVNDllTerminate() {
  return Enter([] {
    if (--initialization_count > 0) return;
    kernel::heap::DeleteFreeStanding();
    ForgetMemoryCallbacks();
    caller_major = caller_minor = -1;
  });
}

KVNResultCode KVNDllIsInitialized() { return IsLibraryInitialized() ? KVN_SUCCESS : KVN_INITIALIZE_NOT_CALLED; }

KVNResultCode KVNDllGetVersion(int32_t* major, int32_t* minor) {
  if (!major || !minor) return kOutputNull;
  *major = kMajor;
  *minor = kMinor;
  return KVN_SUCCESS;
}

KVNResultCode KVNDllGetBuildInformation(const char** text) {
  if (!text) return kOutputNull;
  *text = "Version 24.0.0 Build 0x49c95843 Branch 2024";
  return KVN_SUCCESS;
}

KVNResultCode KVNEnableHandleSIGSEGV() {
  sigsegv_handling_disabled = false;
  return KVN_ERROR;
}

KVNResultCode KVNDisableHandleSIGSEGV() {
  sigsegv_handling_disabled = true;
  return KVN_ERROR;
}

void KVNDllActivateXMLTrace(uint8_t active) { xml_trace_active = active != 0; }
