/* The assembly: model files, product occurrences, part definitions, filters, and the computed model tree. */
#ifndef KVNLIBS_ASSEMBLY_H
#define KVNLIBS_ASSEMBLY_H

#include <kvnlibs/shared.h>

KVN_BEGIN

struct KVNGraphMaterialData;
struct KVNGraphSceneDisplayParametersData;
struct KVNGraphStyleData;
struct KVNMeshData;
struct KVNMeshOptionsData;

/* --- model files */

typedef struct KVNAsmModelFileData {
  uint16_t m_usDataSize;
  uint32_t m_eModellerType; /* EModellerType; Create doesn't read it, nor the next member */
  uint8_t m_bUnitFromCAD;
  double m_dUnit; /* millimetres per unit of the model */
  uint32_t m_uiProductOccurrencesSize;
  KVNEntityHandle* m_ppProductOccurrences;
  KVNEntityHandle m_pBIMData;
} KVNAsmModelFileData;
KVN_ASSERT_SIZE(KVNAsmModelFileData, 48);

/* A model file without root occurrences answers KVN_MODELFILE_INCONSISTENT_EMPTY, with unit and modeller filled. */
KVNResultCode KVNAsmModelFileGet(KVNEntityHandle model_file, KVNAsmModelFileData* data);
/* Without occurrences the new model file gets one empty root occurrence. */
KVNResultCode KVNAsmModelFileCreate(const KVNAsmModelFileData* data, KVNEntityHandle* model_file);
/* With its last holder gone, everything in the model file goes too. */
KVNResultCode KVNAsmModelFileDelete(KVNEntityHandle model_file);
/* The model file's unit from the CAD file, else the first one found in its tree. */
KVNResultCode KVNAsmModelFileGetUnit(KVNEntityHandle model_file, double* unit);
/* The parts array may be null to learn the count; otherwise it must be large enough. */
KVNResultCode KVNAsmModelFileCollectAllParts(KVNEntityHandle model_file, uint32_t* count, KVNEntityHandle* parts);
KVNResultCode KVNAsmModelFileInsertProductOccurrence(KVNEntityHandle model_file, KVNEntityHandle occurrence);
/* Loads the model file's source again without the content of the listed occurrences. */
KVNResultCode KVNAsmModelFileUnloadParts(KVNEntityHandle model_file, uint32_t count,
                                         const KVNEntityHandle* occurrences);

/* --- product occurrences */

/* One record of what the source system says about a product. */
typedef struct KVNAsmProductOccurrenceRecordData {
  uint32_t m_uiNamesSize;
  char** m_ppcNames;
  struct KVNGraphMaterialData* m_pMaterial;
  KVNMiscCartesianTransformationData* m_pTransformation;
  uint8_t m_bFlag;
  uint16_t m_usValueA, m_usValueB;
  uint8_t m_ucValueC;
} KVNAsmProductOccurrenceRecordData;

/* Bits of m_uiProductFlags. */
enum KVNProductFlag {
  kKVNProductInternal = 0x0002,
  kKVNProductContainer = 0x0004,
  kKVNProductConfig = 0x0008,
  kKVNProductView = 0x0010,
  kKVNProductSuppressed = 0x0040,
  kKVNProductConfigNotUpdated = 0x0100,
  kKVNProductExternalReference = 0x2000
};

typedef struct KVNAsmProductOccurrenceData {
  uint16_t m_usDataSize;
  uint32_t m_uiChildrenSize;
  KVNEntityHandle* m_ppChildren; /* those of a prototype when it has none of its own */
  KVNEntityHandle m_pPartDefinition, m_pPrototype, m_pExternalData;
  uint8_t m_bOccurrenceFlag;
  KVNEntityHandle m_pLocation; /* a transformation */
  uint32_t m_uiEntityReferencesSize;
  KVNEntityHandle* m_ppEntityReferences;
  uint32_t m_uiAnnotationsSize;
  KVNEntityHandle* m_ppAnnotations;
  uint32_t m_uiViewsSize;
  KVNEntityHandle* m_ppViews;
  KVNEntityHandle m_pEntityFilter;
  uint32_t m_uiDisplayFiltersSize;
  KVNEntityHandle* m_ppDisplayFilters;
  uint32_t m_uiSceneDisplayParametersSize;
  struct KVNGraphSceneDisplayParametersData* m_psSceneDisplayParameters;
  /* From here on, interface versions up to 2.0 get zeros. */
  uint32_t m_eProductLoadStatus; /* 1 not loaded, 3 unloadable, 4 loaded, 5 components missing */
  uint32_t m_uiProductFlags;     /* KVNProductFlag */
  uint8_t m_bUnitFromCAD;
  double m_dUnit; /* millimetres per unit of the occurrence */
  double m_dDensityVolumeUnit, m_dDensityMassUnit;
  uint32_t m_eModellerType; /* EModellerType */
  /* Up to here. */
  uint8_t m_bMarked;
  uint32_t m_uiRecordsSize;
  KVNAsmProductOccurrenceRecordData* m_psRecords;
  uint32_t m_uiLeadersSize;
  KVNEntityHandle* m_ppLeaders;
  uint32_t m_uiFeatureTreesSize;
  KVNEntityHandle* m_ppFeatureTrees;
  uint32_t m_uiConstraintsSize;
  KVNEntityHandle* m_ppConstraints; /* Get only, as the next */
  KVNEntityHandle m_pAuxiliaryData;
} KVNAsmProductOccurrenceData;
KVN_ASSERT_SIZE(KVNAsmProductOccurrenceData, 264);

KVN_END

#endif
