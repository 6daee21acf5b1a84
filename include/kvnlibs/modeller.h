/* Parts of the solid modeller: bodies in a session of their own, apart from all models. The session lives in this
   library and until it is terminated. */
#ifndef KVNLIBS_MODELLER_H
#define KVNLIBS_MODELLER_H

#include <kvnlibs/export.h>
#include <kvnlibs/load.h>

KVN_BEGIN

/* Parts are known by numbers, and so is all of their topology. Arrays of numbers belong to the caller. */

typedef struct KVNRWParamsTranslateToPkPartsData {
  uint16_t m_usDataSize;
  uint8_t m_aucFirstSettings[38]; /* accepted and mean nothing, like all settings here */
  KVNEntityHandle* m_ppMapper;    /* for a mapper, or null for none */
  uint32_t m_uiSetting;
  uint32_t m_uiProcessCount; /* one process does it all, whatever is asked for */
  uint8_t m_aucLastSettings[8];
} KVNRWParamsTranslateToPkPartsData;
KVN_ASSERT_SIZE(KVNRWParamsTranslateToPkPartsData, 64);

/* A part for every body and mesh that is shown, at each of its places, in millimetres. It looks as it does there, and a
   nameless body gets the name of its occurrence. Always makes a new mapper. */
KVNResultCode KVNAsmModelFileTranslateToPkParts(KVNEntityHandle model_file, const KVNRWParamsExportParasolidData* data,
                                                const KVNRWParamsTranslateToPkPartsData* parameters, uint32_t* count,
                                                int32_t** parts);
/* The same for the bodies of one item, whose lengths are multiplied by the scale; 0 stands for 1. Adds to the mapper
   that is there. */
KVNResultCode KVNRepresentationItemTranslateToPkParts(KVNEntityHandle item,
                                                      const KVNRWParamsTranslateToPkPartsData* parameters, double scale,
                                                      uint32_t* count, int32_t** parts);
/* For each item its parts, and how many. Without items: releases these arrays, given the same number of items. */
KVNResultCode KVNRepresentationItemsTranslateToPkPartsMultiProcess(uint32_t process_count,
                                                                   const KVNRWParamsTranslateToPkPartsData* parameters,
                                                                   uint32_t item_count, const KVNEntityHandle* items,
                                                                   const double* scales, uint32_t** counts,
                                                                   int32_t*** parts);

/* Mends what isn't sound, and makes one of neighbouring faces and edges that lie on the same surface or curve, unless
   they look different. Parts and all that lives on keep their numbers; the mapper learns what took the place of the
   rest. KVN_TOPO_GEOMETRY_MISSING: a part has faces that can't be evaluated. Then, as after a stop, all parts stay as
   they were. */
KVNResultCode KVNHealPkParts(uint32_t* count, int32_t** parts, const KVNRWParamsTranslateToPkPartsData* parameters);

/* A new model in millimetres with a body for each part, as far as the parameters ask for it, and if wished a mapper
   between both. */
KVNResultCode KVNPkPartsTranslateToKVNAsmModelFile(uint32_t count, const int32_t* parts,
                                                   const KVNRWParamsLoadData* parameters, KVNEntityHandle* model_file,
                                                   KVNEntityHandle* mapper);

/* A mapper knows which parts of the session belong to which B-rep data of models, and their faces, edges and all other
   topology to each other; a mesh stands for itself. The arrays belong to the mapper. KVNEntityDelete deletes it. */
KVNResultCode KVNMiscPKMapperGetPKEntitiesFromKVNEntity(KVNEntityHandle mapper, KVNEntityHandle entity, uint32_t* count,
                                                        int32_t** pk_entities);
KVNResultCode KVNMiscPKMapperGetKVNEntitiesFromPKEntity(KVNEntityHandle mapper, int32_t pk_entity, uint32_t* count,
                                                        KVNEntityHandle** entities);
KVNResultCode KVNMiscPKMapperDump(KVNEntityHandle mapper); /* to standard output */

/* As the exports of export.h, but bodies that the mapper knows are written as their parts have them, healed ones too.
   KVNRiGetParsedData has the transmit data of each of these parts then. */
KVNResultCode KVNAsmModelFileExportToParasolidFileWithMapper(KVNEntityHandle model_file, KVNEntityHandle mapper,
                                                             const KVNRWParamsExportParasolidData* data,
                                                             const char* file);
KVNResultCode KVNAsmModelFileExportToParasolidBufferWithMapper(KVNEntityHandle model_file, KVNEntityHandle mapper,
                                                               const KVNRWParamsExportParasolidData* data,
                                                               KVNChainedBuffer** buffer);

KVN_END

#endif
