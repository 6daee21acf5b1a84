// The functions that this folder implements.
#include <kvnlibs/dll.h>
#include <kvnlibs/misc.h>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::FrameFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNDisableHandleSIGSEGV),    KVN_INTERFACE(KVNDllActivateXMLTrace),
      KVN_INTERFACE(KVNDllGetBuildInformation),  KVN_INTERFACE(KVNDllGetCallbacksProgress),
      KVN_INTERFACE(KVNDllGetMemoryFunctions),   KVN_INTERFACE(KVNDllGetReportFunctions),
      KVN_INTERFACE(KVNDllGetVersion),           KVN_INTERFACE(KVNDllInitialize),
      KVN_INTERFACE(KVNDllIsInitialized),        KVN_INTERFACE(KVNDllSetCallbackAPITrace),
      KVN_INTERFACE(KVNDllSetCallbacksMemory),   KVN_INTERFACE(KVNDllSetCallbacksProgress),
      KVN_INTERFACE(KVNDllSetCallbacksReport),   KVN_INTERFACE(KVNDllTerminate),
      KVN_INTERFACE(KVNEnableHandleSIGSEGV),     KVN_INTERFACE(KVNEntityGetType),
      KVN_INTERFACE(KVNEntityIsBaseType),        KVN_INTERFACE(KVNEntityIsBaseWithGraphicsType),
      KVN_INTERFACE(KVNMiscGetEntityTypeMsg),    KVN_INTERFACE(KVNMiscGetErrorMsg),
      KVN_INTERFACE_PLAIN(KVNMiscUTF16ToUTF8),   KVN_INTERFACE_PLAIN(KVNMiscUTF8ToUTF16),
      KVN_INTERFACE_PLAIN(KVNMiscUTF8ToUnicode), KVN_INTERFACE_PLAIN(KVNMiscUnicodeToUTF8),
  };
  return rows;
}
