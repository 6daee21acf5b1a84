/*
 * Structures ready for the library: zeroed, with their own size and those of all structures within them set.
 *
 *   KVNTopoFaceData data = KVN_PREPARED(KVNTopoFaceData);
 *   kvn.KVNTopoFaceGet(face, &data);
 *
 * In C++, KVNPrepared<T>() does the same for templates.
 */
#ifndef KVNLIBS_PREPARE_H
#define KVNLIBS_PREPARE_H

#include <string.h>

#include <kvnlibs/kvnlibs.h>
#include <kvnlibs/structure_sizes.h> /* made by the build: what the headers embed in each structure */

#define KVN_PREPARED(structure) KVNPrepared_##structure()

#define KVN_PREPARE(structure)                            \
  static inline structure KVNPrepared_##structure(void) { \
    structure data;                                       \
    memset(&data, 0, sizeof data);                        \
    KVN_SIZES_##structure(data) return data;              \
  }
KVN_STRUCTURES(KVN_PREPARE)
#undef KVN_PREPARE

#ifdef __cplusplus
template <class T>
T KVNPrepared();
#define KVN_PREPARE(structure)                \
  template <>                                 \
  inline structure KVNPrepared<structure>() { \
    return KVN_PREPARED(structure);           \
  }
KVN_STRUCTURES(KVN_PREPARE)
#undef KVN_PREPARE
#endif

#endif
