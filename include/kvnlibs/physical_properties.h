/* Area, volume, centres and inertia of bodies and whole models. */
#ifndef KVNLIBS_PHYSICAL_PROPERTIES_H
#define KVNLIBS_PHYSICAL_PROPERTIES_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* In units of the model, for a density of 1. Inertia tensors are about the centre, row by row, with the products of
   inertia negative. */
typedef struct KVNPhysicalPropertiesData {
  uint16_t m_usDataSize;
  KVNVector3dData m_sCenterOfVolume;
  double m_dArea;
  uint8_t m_bClosed; /* else there is no volume */
  double m_dVolume;
  KVNVector3dData m_sCenterOfArea;
  double m_adAreaInertia[9];
  double m_adVolumeInertia[9];

  /* Given by the caller. An accuracy from 0 to 1 stands for relative errors of 1e-2 to 1e-6 for each face; unused, the
     result is as accurate as for 1. */
  uint8_t m_bUseAccuracy;
  double m_dAccuracy;
  uint8_t m_bIncludeHidden; /* of a model file */
} KVNPhysicalPropertiesData;
KVN_ASSERT_SIZE(KVNPhysicalPropertiesData, 264);

/* The scale, along each axis, or null. A failure leaves the results as they were. */
KVNResultCode KVNComputePhysicalProperties(KVNEntityHandle brep_model, const KVNVector3dData* scale,
                                           KVNPhysicalPropertiesData* data);
/* The mesh is taken as closed: KVNRiPolyBrepModelGet tells if it is. One without points leaves the results alone. */
KVNResultCode KVNComputePolyBrepPhysicalProperties(KVNEntityHandle poly_brep_model, const KVNVector3dData* scale,
                                                   KVNPhysicalPropertiesData* data);
/* Of all that is shown, at each of its places, with meshes taken as closed; suppressed occurrences don't count. */
KVNResultCode KVNComputeModelFilePhysicalProperties(KVNEntityHandle model_file, KVNPhysicalPropertiesData* data);

KVNResultCode KVNComputeFaceArea(KVNEntityHandle face, KVNEntityHandle brep_data, double* area);

KVN_END

#endif
