/* Names of codes and types, and what fits no family: texts, transformations, references, boxes. */
#ifndef KVNLIBS_MISC_H
#define KVNLIBS_MISC_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* Static texts, never to be released; both answer at any time, before the library is initialised too. */
const char* KVNMiscGetErrorMsg(KVNResultCode code);
const char* KVNMiscGetEntityTypeMsg(KVNEntityType type);

KVNResultCode KVNEntityGetType(KVNEntityHandle entity, KVNEntityType* type);
uint8_t KVNEntityIsBaseType(KVNEntityHandle entity);             /* has a name and attributes */
uint8_t KVNEntityIsBaseWithGraphicsType(KVNEntityHandle entity); /* has graphics too */

KVN_END

#endif
