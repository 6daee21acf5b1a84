// The functions that take a C++ reference, for C++ hosts only. KVNInterface has them too, behind the others.
#pragma once

#include <kvnlibs/kvnlibs.h>

extern "C" {

// Short ways to the most common small models. The body data gives the context of the new body.
KVNResultCode KVNCreateRiBrepModelFromFace(KVNEntityHandle face, const KVNTopoBodyData* body, KVNEntityHandle& item);
KVNResultCode KVNCreateRiBrepModelFromSurface(KVNEntityHandle surface, const KVNTopoBodyData* body,
                                              KVNEntityHandle& item);
KVNResultCode KVNCreateRiCurveFromCurve(KVNEntityHandle curve, const KVNTopoBodyData* unused, KVNEntityHandle& item);
// One occurrence with one part that holds the item; the unit is the millimetre.
KVNResultCode KVNCreateModelFileFromRI(KVNEntityHandle item, KVNEntityHandle& model_file);

// The English name of a font family that is known under a localised one; the caller releases it. KVN_ERROR, and the name
// stays as it was, for a font that isn't here.
KVNResultCode KVNMiscGetEnglishFontNameFromLocalFontName(const char16_t* local_name, char*& english_name);
}
