/* Writing model files to other formats; PRC has a header of its own. */
#ifndef KVNLIBS_EXPORT_H
#define KVNLIBS_EXPORT_H

#include <kvnlibs/load.h>

/*
 * Every export writes beside its target and renames when the file is complete: a failed one leaves the old file as it
 * was. The unit of the model becomes that of the file, where the format has units.
 *
 * Members whose names end in Switch, Option or Text and a number are accepted and mean nothing to the writers here.
 *
 * A structure of a mesh format may declare a smaller size than its own: the members behind it keep their defaults.
 */

enum KVNStepFormat { kKVNStepAP203 = 0, kKVNStepAP214 = 1, kKVNStepAP242 = 2 };

typedef struct KVNRWParamsExportStepData {
  uint16_t m_usDataSize;
  uint32_t m_eStepFormat; /* KVNStepFormat */
  uint8_t m_bStepSwitch1;
  uint8_t m_bStepSwitch2;
  uint8_t m_bStepSwitch3;
  const char* m_pcApplicationName; /* both for the header of the file; null for this library's */
  const char* m_pcApplicationVersion;
  uint8_t m_bStepOption1;
  uint8_t m_bStepOption2;
  uint8_t m_bStepOption3;
  const char* m_pcStepText1;
  uint8_t m_bStepOption4;
  uint8_t m_bStepOption5;
  uint8_t m_bStepOption6;
  const char* m_pcStepText2;
  const char* m_pcStepText3;
  const char* m_pcStepText4;
} KVNRWParamsExportStepData;
KVN_ASSERT_SIZE(KVNRWParamsExportStepData, 80);

typedef struct KVNRWParamsExportIgesData {
  uint16_t m_usDataSize;
  uint8_t m_bIgesSwitch1;
  uint8_t m_bIgesSwitch2;
  uint8_t m_bIgesSwitch3;
  uint8_t m_bIgesSwitch4;
  uint8_t m_bIgesOption1;
  const char* m_pcApplicationName;
  const char* m_pcApplicationVersion;
} KVNRWParamsExportIgesData;
KVN_ASSERT_SIZE(KVNRWParamsExportIgesData, 24);

typedef struct KVNRWParamsExportParasolidData {
  uint16_t m_usDataSize;
  uint8_t m_bParasolidSwitch1;
  uint8_t m_bParasolidOption1;
  uint8_t m_bParasolidSwitch2;
  const char* m_pcApplicationName;
  const char* m_pcApplicationVersion;
  uint8_t m_bParasolidOption2;
  uint8_t m_bParasolidOption3;
  uint8_t m_bParasolidOption4;
  uint8_t m_bParasolidOption5;
} KVNRWParamsExportParasolidData;
KVN_ASSERT_SIZE(KVNRWParamsExportParasolidData, 32);

/* The tessellation members are those of KVNRWParamsTessellationData. */
typedef struct KVNRWParamsExportStlData {
  uint16_t m_usDataSize;
  uint8_t m_bStlSwitch; /* 1 for a binary file, else text */
  uint32_t m_eTessellationLevelOfDetail;
  double m_dChordHeightRatio;
  double m_dAngleToleranceDeg;
  double m_dMinimalTriangleAngleDeg;
  double m_dMaxChordHeight;
  uint8_t m_bAccurateTessellation;
  uint8_t m_bAccurateTessellationWithGrid;
  double m_dAccurateTessellationWithGridMaximumStitchLength;
  uint8_t m_bAccurateSurfaceCurvatures;
  uint8_t m_bStlWriterOption; /* 1 to write the meshes that the model has, not new ones */
  uint8_t m_bUseHeightInsteadOfRatio;
  double m_dMaximalTriangleEdgeLength;
  uint32_t m_eUnit; /* a unit code, or 26 for that of the model */
} KVNRWParamsExportStlData;
KVN_ASSERT_SIZE(KVNRWParamsExportStlData, 80);

typedef struct KVNRWParamsExport3mfData {
  uint16_t m_usDataSize;
  uint8_t m_b3mfSwitch; /* 1 to write the meshes that the model has, not new ones */
  KVNRWParamsTessellationData m_sTessellation;
  const char* m_pc3mfText1;
  const char* m_pc3mfText2;
  const char* m_pc3mfText3;
} KVNRWParamsExport3mfData;
KVN_ASSERT_SIZE(KVNRWParamsExport3mfData, 104);

typedef struct KVNRWParamsExportU3DData {
  uint16_t m_usDataSize;
  uint32_t m_eU3DMode;
  uint8_t m_bU3DUseValue;
  uint8_t m_ucU3DValue;
} KVNRWParamsExportU3DData;
KVN_ASSERT_SIZE(KVNRWParamsExportU3DData, 12);

typedef struct KVNRWParamsExportJTData {
  uint16_t m_usDataSize;
  uint32_t m_eJTContent;
  uint8_t m_bJTSwitch;
  uint8_t m_bJTOption;
  uint32_t m_eJTVersion;
} KVNRWParamsExportJTData;
KVN_ASSERT_SIZE(KVNRWParamsExportJTData, 16);

typedef struct KVNRWParamsExportX3DData {
  uint16_t m_usDataSize;
  uint8_t m_bX3DOption;
} KVNRWParamsExportX3DData;
KVN_ASSERT_SIZE(KVNRWParamsExportX3DData, 4);

typedef struct KVNRWParamsExportObjData {
  uint16_t m_usDataSize;
  uint8_t m_bObjOption;
  const char* m_pcText;
} KVNRWParamsExportObjData;
KVN_ASSERT_SIZE(KVNRWParamsExportObjData, 16);

typedef struct KVNRWParamsExportFbxData {
  uint16_t m_usDataSize;
  uint8_t m_bFbxOption;
  const char* m_pcText;
} KVNRWParamsExportFbxData;
KVN_ASSERT_SIZE(KVNRWParamsExportFbxData, 16);

typedef struct KVNRWParamsExportGltfData {
  uint16_t m_usDataSize;
  uint8_t m_bGltfOption;
  const char* m_pcText;
} KVNRWParamsExportGltfData;
KVN_ASSERT_SIZE(KVNRWParamsExportGltfData, 16);

KVN_BEGIN

KVNResultCode KVNAsmModelFileExportToStepFile(KVNEntityHandle model_file, const KVNRWParamsExportStepData* data,
                                              const char* file);
KVNResultCode KVNAsmModelFileExportToIgesFile(KVNEntityHandle model_file, const KVNRWParamsExportIgesData* data,
                                              const char* file);
KVNResultCode KVNAsmModelFileExportToStlFile(KVNEntityHandle model_file, const KVNRWParamsExportStlData* data,
                                             const char* file);
KVNResultCode KVNAsmModelFileExportTo3mfFile(KVNEntityHandle model_file, const KVNRWParamsExport3mfData* data,
                                             const char* file);
KVNResultCode KVNAsmModelFileExportToObjFile(KVNEntityHandle model_file, const KVNRWParamsExportObjData* data,
                                             const char* file);
KVNResultCode KVNAsmModelFileExportToFbxFile(KVNEntityHandle model_file, const KVNRWParamsExportFbxData* data,
                                             const char* file);
/* The extension .glb makes one binary file. */
KVNResultCode KVNAsmModelFileExportToGltfFile(KVNEntityHandle model_file, const KVNRWParamsExportGltfData* data,
                                              const char* file);
KVNResultCode KVNAsmModelFileExportToX3dFile(KVNEntityHandle model_file, const KVNRWParamsExportX3DData* data,
                                             const char* file);
KVNResultCode KVNAsmModelFileExportToVrmlFile(KVNEntityHandle model_file, const char* file);
KVNResultCode KVNAsmModelFileExportToU3DFile(KVNEntityHandle model_file, const KVNRWParamsExportU3DData* data,
                                             const char* file);

/* There is no writer for these: they check what they are given and answer KVN_WRITE_CANNOT_LOAD_WRITER, NVF KVN_ERROR.
 */
KVNResultCode KVNAsmModelFileExportToParasolidFile(KVNEntityHandle model_file,
                                                   const KVNRWParamsExportParasolidData* data, const char* file);
KVNResultCode KVNAsmModelFileExportToParasolidBuffer(KVNEntityHandle model_file,
                                                     const KVNRWParamsExportParasolidData* data,
                                                     KVNChainedBuffer** buffer);
KVNResultCode KVNRepresentationItemExportToParasolidFile(KVNEntityHandle item, const char* file, double scale);
KVNResultCode KVNRepresentationItemExportToParasolidBuffer(KVNEntityHandle item, KVNChainedBuffer** buffer,
                                                           double scale);
KVNResultCode KVNAsmModelFileExportToJTFile(KVNEntityHandle model_file, const KVNRWParamsExportJTData* data,
                                            const char* file);
KVNResultCode KVNAsmModelFileExportToNVFFile(KVNEntityHandle model_file, const void* reserved, const char* file);

KVN_END

#endif
