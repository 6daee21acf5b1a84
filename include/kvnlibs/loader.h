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
#define KVN_RESOLVE(name) \
  *(void**)&kvn->name = get(#name, mode); \
  missing += !kvn->name;
  KVN_FUNCTIONS(KVN_RESOLVE)
  KVN_REFERENCE_FUNCTIONS(KVN_RESOLVE)
#undef KVN_RESOLVE
  return missing;
}

KVN_END

#endif
