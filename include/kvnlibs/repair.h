/* Mending and simplifying bodies: sewing, other kinds of curves and surfaces, who holds a piece of topology. */
#ifndef KVNLIBS_REPAIR_H
#define KVNLIBS_REPAIR_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* --- sewing */

typedef struct KVNSewOptionsData {
  uint16_t m_usDataSize;
  uint8_t m_bSewOption; /* 1: sews also where more than two faces meet */
} KVNSewOptionsData;
KVN_ASSERT_SIZE(KVNSewOptionsData, 4);

/* Joins B-rep models where their borders lie within the tolerance of each other; what closes becomes a solid. Open
   models are sewn by themselves first, then with those of the same name, then all together. 0.01 mm suits faces from
   IGES files. Names, attributes and colours go with the faces.

   The tolerance is in the units of the models. The new models belong to the caller, those that sewing didn't change
   come as copies; the given ones stay as they are. Without options: as with m_bSewOption 0. */
KVNResultCode KVNSewBrep(const KVNEntityHandle* const* brep_models, uint32_t count, double tolerance,
                         const KVNSewOptionsData* options, KVNEntityHandle** sewn, uint32_t* sewn_count);
/* The same within each part and each set of a model, for what is shown. New models take the places of the old ones, and
   links of markups and views lead to them. The tolerance is in millimetres. KVN_BREAK when the host stopped it: the
   model is then as it was. */
KVNResultCode KVNAsmModelFileSew(const KVNEntityHandle* model_file, double tolerance, const KVNSewOptionsData* options);

/* --- owners of topology */

typedef struct KVNTopoItemOwnersManager KVNTopoItemOwnersManager;

typedef struct KVNTopoItemOwner {
  KVNEntityHandle m_pOwner;
  struct KVNTopoItemOwner* m_pNext; /* null for the last */
} KVNTopoItemOwner;

/* Knows who holds each shell, face, loop, co-edge, edge and vertex of a B-rep model, as it is now. Without a model:
   deletes the manager. */
KVNResultCode KVNTopoItemOwnersManagerGet(KVNEntityHandle brep_model, KVNTopoItemOwnersManager** manager);
/* Co-edges own edges, edges vertices. The list belongs to the manager. */
KVNResultCode KVNTopoItemOwnersGet(KVNTopoItemOwnersManager* manager, KVNEntityHandle item, KVNTopoItemOwner** owner);

KVN_END

#endif
