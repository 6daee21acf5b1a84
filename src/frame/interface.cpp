// The functions that this folder implements.
#include <kvnlibs/dll.h>
#include <kvnlibs/misc.h>

#include "frame/interface_table.h"

std::span<const kvn::InterfaceRow> kvn::FrameFunctions() {
  static const InterfaceRow rows[] = {
      KVN_INTERFACE(KVNDisableHandleSIGSEGV),
      KVN_INTERFACE(KVNDllActivateXMLTrace),
      KVN_INTERFACE(KVNDllGetBuildInformation),
      KVN_INTERFACE(KVNDllGetCallbacksProgress),
      KVN_INTERFACE(KVNDllGetMemoryFunctions),
      KVN_INTERFACE(KVNDllGetReportFunctions),
      KVN_INTERFACE(KVNDllGetVersion),
      KVN_INTERFACE(KVNDllInitialize),
      KVN_INTERFACE(KVNDllIsInitialized),
      KVN_INTERFACE(KVNDllSetCallbackAPITrace),
      KVN_INTERFACE(KVNDllSetCallbacksMemory),
      KVN_INTERFACE(KVNDllSetCallbacksProgress),
      KVN_INTERFACE(KVNDllSetCallbacksReport),
      KVN_INTERFACE(KVNDllTerminate),
      KVN_INTERFACE(KVNEnableHandleSIGSEGV),
      KVN_INTERFACE(KVNEntityGetType),
      KVN_INTERFACE(KVNEntityIsBaseType),
      KVN_INTERFACE(KVNEntityIsBaseWithGraphicsType),
      KVN_INTERFACE(KVNMiscCartesianTransformationCreate),
      KVN_INTERFACE(KVNMiscCartesianTransformationGet),
      KVN_INTERFACE(KVNMiscCartesianTransformationValidate),
      KVN_INTERFACE(KVNMiscComputeBoundingBox),
      KVN_INTERFACE(KVNMiscEntityReferenceCreate),
      KVN_INTERFACE(KVNMiscEntityReferenceGet),
      KVN_INTERFACE(KVNMiscEntityReferenceSet),
      KVN_INTERFACE(KVNMiscGeneralTransformationCreate),
      KVN_INTERFACE(KVNMiscGeneralTransformationGet),
      KVN_INTERFACE(KVNMiscGetBoundingBox),
      KVN_INTERFACE(KVNMiscGetEntityTypeMsg),
      KVN_INTERFACE(KVNMiscGetErrorMsg),
      KVN_INTERFACE(KVNMiscReferenceOnCsysItemCreate),
      KVN_INTERFACE(KVNMiscReferenceOnCsysItemGet),
      KVN_INTERFACE(KVNMiscReferenceOnTessCreate),
      KVN_INTERFACE(KVNMiscReferenceOnTessGet),
      KVN_INTERFACE(KVNMiscReferenceOnTopologyCreate),
      KVN_INTERFACE(KVNMiscReferenceOnTopologyGet),
      KVN_INTERFACE_PLAIN(KVNMiscUTF16ToUTF8),
      KVN_INTERFACE_PLAIN(KVNMiscUTF8ToUTF16),
      KVN_INTERFACE_PLAIN(KVNMiscUTF8ToUnicode),
      KVN_INTERFACE_PLAIN(KVNMiscUnicodeToUTF8),
  };
  return rows;
}
