/* PRC, the library's own lossless store and what 3D PDFs carry: writing, reading, and the names of scene nodes. */
#ifndef KVNLIBS_PRC_H
#define KVNLIBS_PRC_H

#include <kvnlibs/base.h>

typedef struct KVNRWParamsExportPrcData {
  uint16_t m_usDataSize;
  uint8_t m_bPrcSwitch1;      /* 1 to compress meshes */
  uint8_t m_bPrcSwitch2;      /* 1 to compress exact geometry */
  uint32_t m_eToleranceLevel; /* how much both may change it, in millimetres: 0 for 0.001, 1 for 0.01, 2 for 0.1 */
  uint8_t m_bPrcSwitch3;      /* 1 to leave exact geometry out */
  uint8_t m_bPrcSwitch4;      /* accepted */
} KVNRWParamsExportPrcData;
KVN_ASSERT_SIZE(KVNRWParamsExportPrcData, 12);

/* Remember how the entities of a model are called in the PRC data that was written or read. */
typedef struct KVNRWParamsPrcReadHelper KVNRWParamsPrcReadHelper;
typedef struct KVNRWParamsPrcWriteHelper KVNRWParamsPrcWriteHelper;

KVN_BEGIN

/* The helper may be null in all of these; else the caller releases what it gets there. A model without a name is called
   "unnamed" from then on. */
KVNResultCode KVNAsmModelFileExportToPrcFile(KVNEntityHandle model_file, const KVNRWParamsExportPrcData* data,
                                             const char* file, KVNRWParamsPrcWriteHelper** helper);
/* The bytes come from the library's allocator. */
KVNResultCode KVNAsmModelFileExportToPrcStream(KVNEntityHandle model_file, const KVNRWParamsExportPrcData* data,
                                               uint8_t** bytes, uint32_t* size, KVNRWParamsPrcWriteHelper** helper);
KVNResultCode KVNAsmModelFileExportToPrcForHelper(KVNEntityHandle model_file, const KVNRWParamsExportPrcData* data,
                                                  KVNRWParamsPrcWriteHelper** helper);
/* A file with this item alone. Its numbers stay as they are and are read as mm, whatever the unit of its model. */
KVNResultCode KVNRiRepresentationItemExportToPrcFile(KVNEntityHandle item, const char* file);

KVNResultCode KVNAsmModelFileLoadFromPrcFile(const char* file, KVNRWParamsPrcReadHelper** helper,
                                             KVNEntityHandle* model_file);
KVNResultCode KVNAsmModelFileLoadFromPrcStream(const uint8_t* bytes, uint32_t size, KVNRWParamsPrcReadHelper** helper,
                                               KVNEntityHandle* model_file);

void KVNRWParamsPrcReadHelperFree(KVNRWParamsPrcReadHelper* helper);
void KVNRWParamsPrcWriteHelperFree(KVNRWParamsPrcWriteHelper* helper);

/*
 * Scene nodes are called "text.number", and no two alike. The father is the product occurrence that the entity stands
 * under: a part has a node for each. Product occurrences need none.
 *
 * The caller releases a name by calling again with a null entity.
 */
KVNResultCode KVNEntityGetPdfNameFromWrite(KVNEntityHandle entity, KVNEntityHandle father,
                                           const KVNRWParamsPrcWriteHelper* helper, char** name);
KVNResultCode KVNEntityGetPdfNameFromRead(KVNEntityHandle entity, KVNEntityHandle father,
                                          const KVNRWParamsPrcReadHelper* helper, char** name);
/* Second names of the same functions. */
KVNResultCode KVNEntityGetPDFNodeIdFromWrite(KVNEntityHandle entity, KVNEntityHandle father,
                                             const KVNRWParamsPrcWriteHelper* helper, char** name);
KVNResultCode KVNEntityGetPDFNodeIdFromRead(KVNEntityHandle entity, KVNEntityHandle father,
                                            const KVNRWParamsPrcReadHelper* helper, char** name);
KVNResultCode KVNEntityGetPdfEntity(const char* name, const KVNRWParamsPrcReadHelper* helper, KVNEntityHandle* entity,
                                    KVNEntityHandle* father);
/* The names of all occurrences and representation items, then null. A second call with the array releases it. */
KVNResultCode KVNPDFGetPartsNamesFromReader(KVNEntityHandle model_file, const KVNRWParamsPrcReadHelper* helper,
                                            char*** names);

KVN_END

#endif
