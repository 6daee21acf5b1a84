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

/* One source file of a model with what it refers to. */
typedef struct KVNFileContextData {
  uint16_t m_usDataSize;
  char* m_pcFileName;
  uint32_t m_uiPathsSize;
  char** m_ppcPaths;
} KVNFileContextData;
KVN_ASSERT_SIZE(KVNFileContextData, 32);

/* Releases the texts. The structure itself stays the caller's. */
KVNResultCode KVNFileContextDelete(KVNFileContextData* context);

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
  KVNEntityHandle* m_ppConstraints; /* groups of them; Get only, as the next */
  KVNEntityHandle m_pAuxiliaryData; /* the set of its publications, or null */
} KVNAsmProductOccurrenceData;
KVN_ASSERT_SIZE(KVNAsmProductOccurrenceData, 264);

KVNResultCode KVNAsmProductOccurrenceGet(KVNEntityHandle occurrence, KVNAsmProductOccurrenceData* data);
/* A child, prototype or external data that leads back to the occurrence is refused with KVN_INVALID_DATA, here and in
   all functions below. When Create fails, everything that the structure names stays as it was. */
KVNResultCode KVNAsmProductOccurrenceCreate(const KVNAsmProductOccurrenceData* data, KVNEntityHandle* occurrence);
/* Replaces lists, records, filter and location; a null part definition, prototype or external data keeps the present
   one, and a null prototype marks the present one as removed in its graphics. A translation follows a changed unit. */
KVNResultCode KVNAsmProductOccurrenceEdit(const KVNAsmProductOccurrenceData* data, KVNEntityHandle occurrence);
/* A free-standing copy of the occurrence with everything below it. */
KVNResultCode KVNAsmProductOccurrenceDeepCopy(KVNEntityHandle occurrence, KVNEntityHandle* copy);
KVNResultCode KVNAsmProductOccurrenceGetFather(KVNEntityHandle occurrence, KVNEntityHandle* father);
/* Drops the content that was loaded for the occurrence and keeps its place in the tree. Answers KVN_ERROR where the
   format it came from can't load it again. */
KVNResultCode KVNAsmProductOccurrenceUnload(KVNEntityHandle occurrence);

/* Texts: a null occurrence releases the text. Where there is none, the pointer stays as it was. */
KVNResultCode KVNAsmProductOccurrenceGetFilePathName(KVNEntityHandle occurrence, char** path);
KVNResultCode KVNAsmProductOccurrenceGetOriginalFilePathName(KVNEntityHandle occurrence, char** path);
/* Null when the occurrence has no identifier. */
KVNResultCode KVNAsmProductOccurrenceGetIdentifier(KVNEntityHandle occurrence, char** identifier);

typedef struct KVNAsmLayerData {
  char* m_pcLayerName;
  uint16_t m_usLayer;
} KVNAsmLayerData;

/* A null occurrence releases the layers. */
KVNResultCode KVNAsmProductOccurrenceGetLayerList(KVNEntityHandle occurrence, uint32_t* count,
                                                  KVNAsmLayerData** layers);

KVNResultCode KVNAsmProductOccurrenceInsertProductOccurrence(KVNEntityHandle occurrence, KVNEntityHandle child);
KVNResultCode KVNAsmProductOccurrenceInsertProductPrototype(KVNEntityHandle occurrence, KVNEntityHandle prototype);
KVNResultCode KVNAsmProductOccurrenceSetProductPrototype(KVNEntityHandle occurrence, KVNEntityHandle prototype);
KVNResultCode KVNAsmProductOccurrenceInsertPartDefinition(KVNEntityHandle occurrence, KVNEntityHandle part);
KVNResultCode KVNAsmProductOccurrenceInsertDisplayFilter(KVNEntityHandle occurrence, KVNEntityHandle filter);
/* A cartesian transformation, or null for none. What another occurrence owns is copied. */
KVNResultCode KVNAsmProductOccurrenceInsertLocation(KVNEntityHandle occurrence, KVNEntityHandle location);
KVNResultCode KVNAsmProductOccurrenceInsertView(KVNEntityHandle occurrence, KVNEntityHandle view);
KVNResultCode KVNAsmProductOccurrenceInsertSceneDisplayParameters(
    KVNEntityHandle occurrence, uint32_t count, const struct KVNGraphSceneDisplayParametersData* parameters);
/* Inserts the view together with its annotations. */
KVNResultCode KVNAsmProductOccurrenceAddView(KVNEntityHandle occurrence, KVNEntityHandle view);

/* --- what only one modeller knows of its occurrences; zeros for those of other modellers */

typedef struct KVNAsmSLWAttachmentData {
  int32_t m_iConfigID, m_iRiIndex;
  char* m_pcReplacedFilePath;
  uint32_t m_uiPathInAssemblySize;
  char** m_ppcPathInAssembly;
} KVNAsmSLWAttachmentData;

typedef struct KVNAsmProductOccurrenceSLWData {
  uint16_t m_usDataSize;
  char* m_pcNodeSlwID;
  int32_t m_iIndexCfg;
  char* m_pcCfgName;
  uint32_t m_uiValue;
  uint32_t m_uiAttachmentsSize;
  KVNAsmSLWAttachmentData* m_psAttachments;
} KVNAsmProductOccurrenceSLWData;

typedef struct KVNAsmProductOccurrenceCatData {
  uint16_t m_usDataSize;
  uint32_t m_eCatiaFileType; /* 0 model, 1 session model, 2 session, 3 export */
  int32_t m_iModelNumber;
  uint32_t m_uiWorkspace;
  int32_t m_iTypeWorkspace;
  char *m_pcModelName, *m_pcUser, *m_pcDatm, *m_pcTimem, *m_pcVersion, *m_pcRelease;
} KVNAsmProductOccurrenceCatData;

typedef struct KVNAsmProductOccurrenceCV5Data {
  uint16_t m_usDataSize;
  char* m_pcRootFilePath;
  int32_t m_iRootModificationTime, m_iRootUpdateIndex;
  int32_t m_iCurrentAsmProductIdentifier, m_iNotUpdatedAsmProductIdentifier;
  uint32_t m_auiClsid[4];
  uint8_t m_bProductInError, m_bHasCGMInformation, m_bFromCATPart;
  char *m_pcVersion, *m_pcPartNumber;
} KVNAsmProductOccurrenceCV5Data;

typedef struct KVNAsmUgPromotedBodyData {
  uint32_t m_uiTag, m_uiBaseTag, m_uiBodyId;
} KVNAsmUgPromotedBodyData;

typedef struct KVNAsmUgRefsetData {
  char* m_pcRefset;
  uint32_t m_uiIdsSize;
  uint32_t* m_puiIds;
} KVNAsmUgRefsetData;

typedef struct KVNAsmProductOccurrenceUgData {
  uint16_t m_usDataSize;
  char *m_pcName, *m_pcFileName, *m_pcInstanceFileName, *m_pcRefSet, *m_pcPartUID;
  uint32_t m_uiInstanceTag;
  uint32_t m_uiPromotedBodiesSize;
  KVNAsmUgPromotedBodyData* m_psPromotedBodies;
  uint32_t m_uiChildrenByRefsetSize;
  KVNAsmUgRefsetData* m_psChildrenByRefset;
  uint32_t m_uiSolidsByRefsetSize;
  KVNAsmUgRefsetData* m_psSolidsByRefset;
} KVNAsmProductOccurrenceUgData;

typedef struct KVNAsmProductOccurrenceProeData {
  uint16_t m_usDataSize;
  double m_dAccuracy;
  char* m_pcPartName;
  uint32_t m_uiProEMemberType, m_uiProEMemberId;
  uint8_t m_bIsXprOrXas, m_bHasFamilyTable, m_bHasBooleanOperation, m_bHasFlexibleComponent;
  KVNMiscCartesianTransformationData* m_pTransformation;
  uint32_t m_uiExplodedProductsSize;
  KVNEntityHandle* m_ppExplodedProducts;
} KVNAsmProductOccurrenceProeData;

typedef struct KVNAsmProductOccurrenceInvData {
  uint16_t m_usDataSize;
  uint32_t m_eType; /* 0 none, 1 assembly, 2 part */
  uint32_t m_auiClsid[4];
  uint32_t m_uiNodeID;
  uint32_t m_uiOccurrenceIDsSize;
  uint32_t* m_puiOccurrenceIDs;
  uint32_t m_uiFlexibleOccurrenceIDsSize;
  uint32_t* m_puiFlexibleOccurrenceIDs;
  uint8_t m_bIsSubstituted;
} KVNAsmProductOccurrenceInvData;

typedef struct KVNAsmProductOccurrenceJTData {
  uint16_t m_usDataSize;
  uint16_t m_usValidDisplayFields;
} KVNAsmProductOccurrenceJTData;

KVNResultCode KVNAsmProductOccurrenceGetSLW(KVNEntityHandle occurrence, KVNAsmProductOccurrenceSLWData* data);
KVNResultCode KVNAsmProductOccurrenceGetCat(KVNEntityHandle occurrence, KVNAsmProductOccurrenceCatData* data);
KVNResultCode KVNAsmProductOccurrenceGetCV5(KVNEntityHandle occurrence, KVNAsmProductOccurrenceCV5Data* data);
KVNResultCode KVNAsmProductOccurrenceGetUg(KVNEntityHandle occurrence, KVNAsmProductOccurrenceUgData* data);
KVNResultCode KVNAsmProductOccurrenceGetProe(KVNEntityHandle occurrence, KVNAsmProductOccurrenceProeData* data);
KVNResultCode KVNAsmProductOccurrenceGetInv(KVNEntityHandle occurrence, KVNAsmProductOccurrenceInvData* data);
KVNResultCode KVNAsmProductOccurrenceGetJT(KVNEntityHandle occurrence, KVNAsmProductOccurrenceJTData* data);

/* --- part definitions: what occurrences show */

typedef struct KVNAsmPartDefinitionData {
  uint16_t m_usDataSize;
  KVNBoundingBoxData m_sBoundingBox; /* of a part without one: minimum (1, 0, 0), maximum (-1, 0, 0) */
  uint32_t m_uiRepItemsSize;
  KVNEntityHandle* m_ppRepItems;
  uint32_t m_uiAnnotationsSize;
  KVNEntityHandle* m_ppAnnotations;
  uint32_t m_uiViewsSize;
  KVNEntityHandle* m_ppViews;
  uint32_t m_uiDrawingModelsSize;
  KVNEntityHandle* m_ppDrawingModels;
  uint8_t m_bMarked;
} KVNAsmPartDefinitionData;
KVN_ASSERT_SIZE(KVNAsmPartDefinitionData, 152);

KVNResultCode KVNAsmPartDefinitionGet(KVNEntityHandle part, KVNAsmPartDefinitionData* data);
KVNResultCode KVNAsmPartDefinitionCreate(const KVNAsmPartDefinitionData* data, KVNEntityHandle* part);
/* Replaces items, views and annotations and extends the bounding box by the given one. Drawing models stay. */
KVNResultCode KVNAsmPartDefinitionEdit(const KVNAsmPartDefinitionData* data, KVNEntityHandle part);
KVNResultCode KVNAsmPartDefinitionInsertRepresentationItem(KVNEntityHandle part, KVNEntityHandle item);
KVNResultCode KVNAsmPartDefinitionInsertAnnotationEntity(KVNEntityHandle part, KVNEntityHandle annotation);
/* Inserts the view together with its annotations. */
KVNResultCode KVNAsmPartDefinitionAddView(KVNEntityHandle part, KVNEntityHandle view);

/* --- filters: which layers and entities are shown */

typedef struct KVNAsmLayerFilterItemData {
  uint16_t m_usDataSize;
  uint8_t m_bIsInclusive; /* the listed ones are included, else excluded */
  uint32_t m_uiLayerIndexesSize;
  uint32_t* m_puiLayerIndexes; /* 16 bits of each are kept */
} KVNAsmLayerFilterItemData;

typedef struct KVNAsmEntityFilterItemData {
  uint16_t m_usDataSize;
  uint8_t m_bIsInclusive;
  uint32_t m_uiEntitiesSize;
  KVNEntityHandle* m_ppEntities;
} KVNAsmEntityFilterItemData;

typedef struct KVNAsmFilterData {
  uint16_t m_usDataSize;
  uint8_t m_bIsActive;
  KVNAsmLayerFilterItemData m_sLayerItem;
  KVNAsmEntityFilterItemData m_sEntityItem;
} KVNAsmFilterData;

KVNResultCode KVNAsmFilterGet(KVNEntityHandle filter, KVNAsmFilterData* data);
KVNResultCode KVNAsmFilterCreate(const KVNAsmFilterData* data, KVNEntityHandle* filter);

/*
 * --- the model tree: computed from a model file, one node for each entity at each of its places
 *
 * The tree and its nodes live until KVNTreeCompute is called with a null model file; the model file must outlive them.
 */

typedef struct KVNTreeComputeParametersData {
  uint16_t m_usDataSize;
} KVNTreeComputeParametersData;

/* The parameters may be null. A null model file releases the tree and clears the handle. */
KVNResultCode KVNTreeCompute(KVNEntityHandle model_file, KVNEntityHandle* tree,
                             const KVNTreeComputeParametersData* parameters);
KVNResultCode KVNTreeGetRootNode(KVNEntityHandle tree, KVNEntityHandle* node);
KVNResultCode KVNTreeNodeGetParent(KVNEntityHandle tree, KVNEntityHandle node, KVNEntityHandle* parent);
/* A null tree or node releases the array. */
KVNResultCode KVNTreeNodeGetChildren(KVNEntityHandle tree, KVNEntityHandle node, uint32_t* count,
                                     KVNEntityHandle** children);
KVNResultCode KVNTreeNodeGetEntity(KVNEntityHandle node, KVNEntityHandle* entity);
/* A null node releases the text. Without a name the pointer stays as it was. */
KVNResultCode KVNTreeNodeGetName(KVNEntityHandle node, char** name);
/* Transformation entities that belong to the tree, or null where nothing is transformed. */
KVNResultCode KVNTreeNodeGetTransformation(KVNEntityHandle node, KVNEntityHandle* transformation);
KVNResultCode KVNTreeNodeGetNetTransformation(KVNEntityHandle node, KVNEntityHandle* transformation);
KVNResultCode KVNTreeNodeGetNetVisibility(KVNEntityHandle node, uint8_t* visible);
KVNResultCode KVNTreeNodeGetNetStyle(KVNEntityHandle node, struct KVNGraphStyleData* style);
/* The mesh of a representation item; in the coordinates of the model file when apply_net_transformation is 1. */
KVNResultCode KVNTreeNodeGetGeometry(KVNEntityHandle tree, KVNEntityHandle node, uint8_t apply_net_transformation,
                                     struct KVNMeshData* mesh, const struct KVNMeshOptionsData* options);

KVN_END

#endif
