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

/* Texts between encodings. The caller's buffer must hold the whole result with its terminating zero; malformed text gives
   KVN_ERROR and an empty buffer. The two functions of each direction are the same. */
KVNResultCode KVNMiscUTF8ToUnicode(const char* utf8, uint16_t* utf16);
KVNResultCode KVNMiscUTF8ToUTF16(const char* utf8, uint16_t* utf16);
KVNResultCode KVNMiscUnicodeToUTF8(const uint16_t* utf16, char* utf8);
KVNResultCode KVNMiscUTF16ToUTF8(const uint16_t* utf16, char* utf8);

KVN_END

#endif
