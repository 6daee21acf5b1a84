/* Building information of a model file: KVNAsmModelFileData::m_pBIMData leads to it. */
#ifndef KVNLIBS_BIM_H
#define KVNLIBS_BIM_H

#include <kvnlibs/shared.h>

KVN_BEGIN

/* Of any object or relationship. */
typedef struct KVNBIMRootData {
  uint16_t m_usDataSize;
  char* m_pcGlobalId;
  char* m_pcName;
  char* m_pcDescription;
  char* m_pcTypeName;        /* "IfcWall" */
  KVNEntityHandle m_pEntity; /* the product occurrence that shows it, or null */
} KVNBIMRootData;
KVN_ASSERT_SIZE(KVNBIMRootData, 48);

typedef struct KVNBIMDataData {
  uint16_t m_usDataSize;
  uint32_t m_uiRelationshipsSize;
  KVNEntityHandle* m_ppRelationships;
  KVNEntityHandle m_pReserved;
} KVNBIMDataData;
KVN_ASSERT_SIZE(KVNBIMDataData, 24);

KVNResultCode KVNBIMRootGet(KVNEntityHandle object, KVNBIMRootData* data);
KVNResultCode KVNBIMDataGet(KVNEntityHandle bim_data, KVNBIMDataData* data);

/* Writes the objects and relationships as XML. A model file without any answers KVN_BIM_NO_OBJECTS. */
KVNResultCode KVNAsmModelFileExportToIfcXMLFile(KVNEntityHandle model_file, const char* file);

/* Relationships, each by its kind. Asked about one of another kind, a function leaves the structure empty. */

typedef struct KVNBIMRelAggregatesData {
  uint16_t m_usDataSize;
  uint32_t m_uiRelatedObjectsSize;
  KVNEntityHandle* m_ppRelatedObjects;
  KVNEntityHandle m_pRelatingObject;
} KVNBIMRelAggregatesData;
KVN_ASSERT_SIZE(KVNBIMRelAggregatesData, 24);
typedef KVNBIMRelAggregatesData KVNBIMRelContainedInSpatialStructureData;
typedef KVNBIMRelAggregatesData KVNBIMRelFillsElementData;
typedef KVNBIMRelAggregatesData KVNBIMRelSpaceBoundaryData;
typedef KVNBIMRelAggregatesData KVNBIMRelVoidsElementData;

typedef struct KVNBIMRelConnectsPathElementsData {
  uint16_t m_usDataSize;
  KVNEntityHandle m_pRelatingObject;
  uint32_t m_uiRelatedObjectsSize;
  KVNEntityHandle* m_ppRelatedObjects;
} KVNBIMRelConnectsPathElementsData;
KVN_ASSERT_SIZE(KVNBIMRelConnectsPathElementsData, 32);

KVNResultCode KVNBIMRelAggregatesGet(KVNEntityHandle relationship, KVNBIMRelAggregatesData* data);
KVNResultCode KVNBIMRelContainedInSpatialStructureGet(KVNEntityHandle relationship,
                                                      KVNBIMRelContainedInSpatialStructureData* data);
KVNResultCode KVNBIMRelFillsElementGet(KVNEntityHandle relationship, KVNBIMRelFillsElementData* data);
KVNResultCode KVNBIMRelSpaceBoundaryGet(KVNEntityHandle relationship, KVNBIMRelSpaceBoundaryData* data);
KVNResultCode KVNBIMRelVoidsElementGet(KVNEntityHandle relationship, KVNBIMRelVoidsElementData* data);
KVNResultCode KVNBIMRelConnectsPathElementsGet(KVNEntityHandle relationship, KVNBIMRelConnectsPathElementsData* data);

KVN_END

#endif
