/*
 * One typed pointer for each interface function.
 *
 *   KVNInterface kvn;
 *   KVNLoadInterface(&kvn, KVNGetProcAddress, KVN_SERIALISED);
 *   kvn.KVNDllInitialize(24, 0);
 */
#ifndef KVNLIBS_LOADER_H
#define KVNLIBS_LOADER_H

#include <kvnlibs/functions.h> /* made by the build: KVN_FUNCTIONS(X) names every function that the headers declare */
#include <kvnlibs/kvnlibs.h>
#include <kvnlibs/prepare.h>

#ifdef __cplusplus
#include <kvnlibs/reference_functions.h> /* the same for references.hpp */
#include <kvnlibs/references.hpp>
#else
#define KVN_REFERENCE_FUNCTIONS(X)
#endif

KVN_BEGIN

/* What the library exports. Null when the name is no interface function. */
void* KVNGetProcAddress(const char* name, uint32_t mode);
typedef void* (*KVNGetProcAddressFunction)(const char* name, uint32_t mode);

enum KVNCallMode {
  KVN_PLAIN = 0,
  KVN_SERIALISED = 1, /* one call at a time; a busy library answers KVN_LOCKED_LIBRARY */
  KVN_TRACED = 2,     /* every call is reported to the trace callback */
  KVN_TRACED_SERIALISED = 3
};

#ifdef __cplusplus
#define KVN_FUNCTION_POINTER(name) decltype(&::name) name;
#else
#define KVN_FUNCTION_POINTER(name) __typeof__(&name) name;
#endif
typedef struct KVNInterface {
  KVN_FUNCTIONS(KVN_FUNCTION_POINTER)
  KVN_REFERENCE_FUNCTIONS(KVN_FUNCTION_POINTER)
} KVNInterface;
#undef KVN_FUNCTION_POINTER

/* Fills every pointer; returns how many functions the library doesn't know. */
static inline int KVNLoadInterface(KVNInterface* kvn, KVNGetProcAddressFunction get, uint32_t mode) {
  int missing = 0;
  void* function;
#define KVN_RESOLVE(name)                          \
  function = get(#name, mode);                     \
  memcpy(&kvn->name, &function, sizeof(function)); \
  missing += !function;
  KVN_FUNCTIONS(KVN_RESOLVE)
  KVN_REFERENCE_FUNCTIONS(KVN_RESOLVE)
#undef KVN_RESOLVE
  return missing;
}

/* Read parameters to begin with: everything read, exact geometry with meshes of medium fineness. */
static inline KVNRWParamsLoadData KVNReadEverything(void) {
  KVNRWParamsLoadData p = KVN_PREPARED(KVNRWParamsLoadData);
  p.m_sGeneral.m_bReadSolids = p.m_sGeneral.m_bReadSurfaces = p.m_sGeneral.m_bReadWireframes = 1;
  p.m_sGeneral.m_bReadPmis = p.m_sGeneral.m_bReadAttributes = p.m_sGeneral.m_bReadHiddenObjects = 1;
  p.m_sGeneral.m_bReadConstructionAndReferences = p.m_sGeneral.m_bReadFeature = p.m_sGeneral.m_bReadConstraints = 1;
  p.m_sGeneral.m_eReadGeomTessMode = kKVNReadGeometryAndTessellation;
  p.m_sGeneral.m_eDefaultUnit = p.m_sPmi.m_eDefaultUnit = 26;
  p.m_sTessellation.m_eTessellationLevelOfDetail = kKVNTessellationMedium;
  p.m_sAssembly.m_bUseRootDirectory = 1;
  p.m_sSpecifics.m_sStep.m_eNameFromNAUO = kKVNStepNameOfUseOrProduct;
  return p;
}

/* Parameters to begin with for exports that mesh: medium fineness, the unit of the model. Those of other formats are
   ready as KVN_PREPARED makes them. */
static inline KVNRWParamsExportStlData KVNWriteStl(void) {
  KVNRWParamsExportStlData p = KVN_PREPARED(KVNRWParamsExportStlData);
  p.m_bStlSwitch = 1;
  p.m_eTessellationLevelOfDetail = kKVNTessellationMedium;
  p.m_eUnit = 26;
  return p;
}
static inline KVNRWParamsExport3mfData KVNWrite3mf(void) {
  KVNRWParamsExport3mfData p = KVN_PREPARED(KVNRWParamsExport3mfData);
  p.m_sTessellation.m_eTessellationLevelOfDetail = kKVNTessellationMedium;
  return p;
}

KVN_END

#endif
