/* Loading CAD files into model files. */
#ifndef KVNLIBS_LOAD_H
#define KVNLIBS_LOAD_H

#include <kvnlibs/shared.h>

/* The formats, as model files and occurrences report them and as file queries answer them. */
enum EModellerType {
  kKVNFormatUnknown = 0,
  kKVNFormatCatia = 2,
  kKVNFormatCatiaV5 = 3,
  kKVNFormatCv = 4,
  kKVNFormatUnigraphics = 5,
  kKVNFormatParasolid = 6,
  kKVNFormatEuclid = 7,
  kKVNFormatIges = 9,
  kKVNFormatUnisurf = 10,
  kKVNFormatVda = 11,
  kKVNFormatStl = 12,
  kKVNFormatVrml = 13,
  kKVNFormatAcis = 15,
  kKVNFormatProE = 16,
  kKVNFormatStep = 18,
  kKVNFormatIdeas = 19,
  kKVNFormatJt = 20,
  kKVNFormatSolidworks = 22,
  kKVNFormatCgr = 23,
  kKVNFormatPrc = 24,
  kKVNFormatXvl = 25,
  kKVNFormatHpgl = 26,
  kKVNFormatTop = 27,
  kKVNFormatSd = 28,
  kKVNFormat3dxml = 29,
  kKVNFormatInventor = 30,
  kKVNFormatPdf = 32,
  kKVNFormatU3d = 33,
  kKVNFormatIfc = 34,
  kKVNFormatDwg = 35, /* DXF too */
  kKVNFormatDwf = 36,
  kKVNFormatSolidEdge = 37,
  kKVNFormatObj = 38,
  kKVNFormatKmz = 39,
  kKVNFormatDae = 40,
  kKVNFormat3ds = 41,
  kKVNFormatX3d = 42,
  kKVNFormatRhino = 43,
  kKVNFormat3mf = 45,
  kKVNFormatNvf = 48,
  kKVNFormatGltf = 49,
  kKVNFormatRevit = 50,
  kKVNFormatFbx = 51,
  kKVNFormatStepXml = 52,
  kKVNFormatPlmXml = 53,
  kKVNFormatNavisworks = 54,
  kKVNFormatDgn = 55
};

/*
 * Read parameters. Zero the structure, set every m_usDataSize, then switch on what to read: in a zeroed structure
 * nothing is. Everything in it belongs to the caller; the library keeps none of it beyond the call.
 */

enum KVNReadGeomTessMode {
  kKVNReadGeometryOnly = 0, /* bodies get no meshes until a tessellation is asked for */
  kKVNReadGeometryAndTessellation = 1,
  kKVNReadTessellationOnly = 2
};

typedef struct KVNRWParamsGeneralData {
  uint16_t m_usDataSize;
  uint8_t m_bReadSolids;
  uint8_t m_bReadSurfaces;
  uint8_t m_bReadWireframes;
  uint8_t m_bReadPmis;
  uint8_t m_bReadAttributes;
  uint8_t m_bReadHiddenObjects;
  uint8_t m_bReadConstructionAndReferences;
  uint8_t m_bReadActiveFilter;
  uint32_t m_eReadingMode2D3D;
  uint32_t m_eReadGeomTessMode; /* KVNReadGeomTessMode */
  uint32_t m_eDefaultUnit;      /* for files that name no unit: a unit code, or 26 for none */
  uint8_t m_bReadFeature;
  uint8_t m_bReadConstraints;
  int32_t m_iReadOption; /* at most 1 */
  uint32_t m_uiSearchTextureDirectoriesSize;
  const char* const* m_ppcSearchTextureDirectories;
} KVNRWParamsGeneralData;
KVN_ASSERT_SIZE(KVNRWParamsGeneralData, 48);

typedef struct KVNRWParamsPmiData {
  uint16_t m_usDataSize;
  uint8_t m_bAlwaysSubstituteFont;
  const char* m_pcSubstitutionFont;
  int32_t m_iNumberOfDigitsAfterDot;
  uint32_t m_eDefaultUnit; /* a unit code, or 26 for none */
  uint32_t m_uiProprietaryFontDirectoriesSize;
  const char* const* m_ppcProprietaryFontDirectories;
  KVNGraphRgbColorData m_sDefaultColor;
  uint8_t m_bAlwaysUseDefaultColor;
} KVNRWParamsPmiData;
KVN_ASSERT_SIZE(KVNRWParamsPmiData, 80);

/* How fine the meshes are. Any other value stands for kKVNTessellationMedium. */
enum KVNTessellationLevelOfDetail {
  kKVNTessellationCoarsest = 0,
  kKVNTessellationCoarse = 1,
  kKVNTessellationMedium = 2,
  kKVNTessellationFine = 3,
  kKVNTessellationFinest = 4,
  kKVNTessellationByRatioAndAngle = 5,         /* m_dChordHeightRatio and m_dAngleToleranceDeg */
  kKVNTessellationByTriangleAngleAndHeight = 6 /* m_dMinimalTriangleAngleDeg and m_dMaxChordHeight */
};

typedef struct KVNRWParamsTessellationData {
  uint16_t m_usDataSize;
  uint32_t m_eTessellationLevelOfDetail; /* KVNTessellationLevelOfDetail */
  double m_dChordHeightRatio;            /* size of a body over the greatest distance between it and its mesh */
  double m_dAngleToleranceDeg;           /* greatest angle between neighbouring normals */
  double m_dMinimalTriangleAngleDeg;
  double m_dMaxChordHeight; /* greatest distance between a body and its mesh */
  uint8_t m_bAccurateTessellation;
  uint8_t m_bAccurateTessellationWithGrid;
  double m_dAccurateTessellationWithGridMaximumStitchLength;
  uint8_t m_bAccurateSurfaceCurvatures;
  uint8_t m_bDoNotComputeNormalsInAccurateTessellation;
  uint8_t m_bKeepUVPoints;
  uint8_t m_bUseHeightInsteadOfRatio;  /* for kKVNTessellationByRatioAndAngle */
  double m_dMaximalTriangleEdgeLength; /* 0 for any */
} KVNRWParamsTessellationData;
KVN_ASSERT_SIZE(KVNRWParamsTessellationData, 72);

/* A folder in which the components of an assembly are looked for. */
typedef struct KVNRWParamsSearchDirData {
  uint16_t m_usDataSize;
  const char* m_pcDirectoryName; /* the folder; when it is none, a logical name for the one below */
  const char* m_pcDirectoryPath;
  uint8_t m_bRecursive;
} KVNRWParamsSearchDirData;
KVN_ASSERT_SIZE(KVNRWParamsSearchDirData, 32);

typedef struct KVNRWParamsAssemblyData {
  uint16_t m_usDataSize;
  uint8_t m_bUseRootDirectory; /* look beside the loaded file */
  uint8_t m_bRootDirRecursive;
  uint32_t m_uiSearchDirectoriesSize;
  const KVNRWParamsSearchDirData* const* m_ppSearchDirectories;
  uint32_t m_uiPathDefinitionsSize;
  const char* const* m_ppcPathDefinitions; /* text files that list further folders, one a line */
} KVNRWParamsAssemblyData;
KVN_ASSERT_SIZE(KVNRWParamsAssemblyData, 32);

typedef struct KVNRWParamsMultiEntriesData {
  uint16_t m_usDataSize;
  uint8_t m_bLoadAllEntries; /* 1 for all */
  uint32_t m_uiEntriesSize;
  const char* const* m_ppcEntries;
} KVNRWParamsMultiEntriesData;
KVN_ASSERT_SIZE(KVNRWParamsMultiEntriesData, 16);

/* --- options of single formats */

typedef struct KVNRWParamsRootDirectoryData {
  uint16_t m_usDataSize;
  const char* m_pcRootDirectoryPath; /* used when m_bUseRootDirectory is off */
  uint8_t m_bRootDirectoryOption;
} KVNRWParamsRootDirectoryData;
KVN_ASSERT_SIZE(KVNRWParamsRootDirectoryData, 24);

typedef struct KVNRWParamsCatiaV5Data {
  uint16_t m_usDataSize;
  uint8_t m_bCacheActivation;
  const char* m_pcCachePath;
  uint8_t m_bUseMaterialRendering;
} KVNRWParamsCatiaV5Data;
KVN_ASSERT_SIZE(KVNRWParamsCatiaV5Data, 24);

typedef struct KVNRWParamsUnigraphicsData {
  uint16_t m_usDataSize;
  uint8_t m_bApplyToAllLevels;
  uint32_t m_uiPreferredReferenceSetsSize;
  const char* const* m_ppcPreferredReferenceSets; /* the preferred ones first */
  uint8_t m_bFitAllToUpdateViewCameras;
} KVNRWParamsUnigraphicsData;
KVN_ASSERT_SIZE(KVNRWParamsUnigraphicsData, 24);

typedef struct KVNRWParamsProEData {
  uint16_t m_usDataSize;
  const char* m_pcCodePageName;
  uint8_t m_bDisplayTolerance;
  uint8_t m_bDisplaySubpartAnnotations;
  uint32_t m_eSessionColorType; /* 0 to 2 */
  uint32_t m_eFamilyTables;
  uint8_t m_bBoolOpUseGenericIfNoTess;
  uint8_t m_bFlexCompUseGenericIfNoTess;
  uint8_t m_bHideSkeletons;
  uint8_t m_bReadExplodeStateAsView;
  uint8_t m_bDisplayVisibleDatum;
  uint32_t m_eReadConstructEntities; /* 0 to 2 */
  uint8_t m_bComputeHomeView;
  uint8_t m_bHandlePMIScreenLocation;
  uint8_t m_bIsometricDefaultView;
} KVNRWParamsProEData;
KVN_ASSERT_SIZE(KVNRWParamsProEData, 48);

/* How far stored validation properties may lie from the computed ones. */
typedef struct KVNRWParamsStepValidationThresholdData {
  uint16_t m_usDataSize;
  double m_dGEOMPercentVolume;
  double m_dGEOMPercentSurfaceArea;
  double m_dGEOMPercentIndependentSurfaceArea;
  double m_dGEOMPercentIndependentCurveLength;
  double m_dGEOMDeviationCentroid;
  double m_dGEOMDeviationIndependentSurfaceCentroid;
  double m_dGEOMDeviationIndependentCurveCentroid;
  double m_dGEOMDeviationPointSetCentroid;
  double m_dGEOMDeviationBoundingBox;
  double m_dPMIPercentAffectedArea;
  double m_dPMIPercentAffectedCurveLength;
  double m_dPMIPercentCurveLength;
  double m_dPMIPercentSurfaceArea;
  double m_dPMIDeviationCurveCentroid;
  double m_dPMIDeviationSurfaceCentroid;
  double m_dASMDeviationNotionalSolidsCentroid;
} KVNRWParamsStepValidationThresholdData;
KVN_ASSERT_SIZE(KVNRWParamsStepValidationThresholdData, 136);

/* What an occurrence is called when the file names both the product and its use in the assembly. */
enum KVNStepNameFromNAUO {
  kKVNStepNameOfProduct = 0,
  kKVNStepNameOfUse = 1,
  kKVNStepNameOfUseOrProduct = 2 /* of the product when the use has none */
};

typedef struct KVNRWParamsStepData {
  uint16_t m_usDataSize;
  uint8_t m_bPreferProductName;              /* the name of the product rather than its identifier */
  uint8_t m_bPreferFirstColor;               /* of several colours of one item */
  uint32_t m_eNameFromNAUO;                  /* KVNStepNameFromNAUO */
  const char* m_pcCodePageName;              /* of texts that are not in the encoding of the format */
  uint8_t m_bSplitSHELL_BASED_SURFACE_MODEL; /* one body for each of its shells */
  uint8_t m_bHealOrientations;
  uint8_t m_bReadValidationProperties;
  uint8_t m_bStepReaderOption;
  uint8_t m_bAddResultToName;
  KVNRWParamsStepValidationThresholdData m_sValidationPropertiesThreshold;
} KVNRWParamsStepData;
KVN_ASSERT_SIZE(KVNRWParamsStepData, 160);

typedef struct KVNRWParamsUnusedData {
  uint16_t m_usDataSize;
  uint16_t m_usUnused;
} KVNRWParamsUnusedData;
KVN_ASSERT_SIZE(KVNRWParamsUnusedData, 4);

typedef struct KVNRWParamsIFCData {
  uint16_t m_usDataSize;
  const char* m_pcCodePageName;
  const char* m_pcXMLFilePathForAttributes;
  uint8_t m_bIFCOWNERHISTORYOptimized;
  uint8_t m_bFACETED_BREPAsOneFace;
  uint8_t m_bAttributesOnlyGlobalId;
  uint8_t m_bHideWireframes;
  uint8_t m_bReadRelationships;
  uint8_t m_bReadOpeningElements;
} KVNRWParamsIFCData;
KVN_ASSERT_SIZE(KVNRWParamsIFCData, 32);

typedef struct KVNRWParamsJTData {
  uint16_t m_usDataSize;
  uint32_t m_eReadTessellationLevelOfDetail; /* 0 to 2 */
} KVNRWParamsJTData;
KVN_ASSERT_SIZE(KVNRWParamsJTData, 8);

typedef struct KVNRWParamsParasolidData {
  uint16_t m_usDataSize;
  uint8_t m_bKeepParsedEntities;
} KVNRWParamsParasolidData;
KVN_ASSERT_SIZE(KVNRWParamsParasolidData, 4);

typedef struct KVNRWParamsSolidworksData {
  uint16_t m_usDataSize;
  uint8_t m_bLoadAllConfigsData;
  uint16_t m_usDisplayVisibleDatum;
} KVNRWParamsSolidworksData;
KVN_ASSERT_SIZE(KVNRWParamsSolidworksData, 6);

typedef struct KVNRWParamsInventorData {
  uint16_t m_usDataSize;
  uint8_t m_bUseTessForFile;
} KVNRWParamsInventorData;
KVN_ASSERT_SIZE(KVNRWParamsInventorData, 4);

typedef struct KVNRWParamsRhinoData {
  uint16_t m_usDataSize;
  uint8_t m_bForceRenderedModeColors;
} KVNRWParamsRhinoData;
KVN_ASSERT_SIZE(KVNRWParamsRhinoData, 4);

typedef struct KVNRWParamsRevitData {
  uint16_t m_usDataSize;
  uint32_t m_ePhysicalProperties;
  uint32_t m_eRevitOption;
  uint32_t m_uiLinkFlags;
} KVNRWParamsRevitData;
KVN_ASSERT_SIZE(KVNRWParamsRevitData, 16);

typedef struct KVNRWParamsSEData {
  uint16_t m_usDataSize;
  uint8_t m_bSEReadOption;
} KVNRWParamsSEData;
KVN_ASSERT_SIZE(KVNRWParamsSEData, 4);

typedef struct KVNRWParamsSpecificLoadData {
  uint16_t m_usDataSize;
  KVNRWParamsRootDirectoryData m_sRootDirectory;
  KVNRWParamsCatiaV5Data m_sCatiaV5;
  KVNRWParamsUnigraphicsData m_sUnigraphics;
  KVNRWParamsProEData m_sProE;
  KVNRWParamsStepData m_sStep;
  KVNRWParamsUnusedData m_sUnused;
  KVNRWParamsIFCData m_sIFC;
  KVNRWParamsJTData m_sJT;
  KVNRWParamsParasolidData m_sParasolid;
  KVNRWParamsSolidworksData m_sSolidworks;
  KVNRWParamsInventorData m_sInventor;
  KVNRWParamsRhinoData m_sRhino;
  KVNRWParamsRevitData m_sRevit;
  KVNRWParamsSEData m_sSE;
} KVNRWParamsSpecificLoadData;
KVN_ASSERT_SIZE(KVNRWParamsSpecificLoadData, 376);

/* Reads the contents of components that an earlier load left out. Only some formats can. */
typedef struct KVNRWParamsIncrementalLoadData {
  uint16_t m_usDataSize;
  uint8_t m_bIncrementalLoad;
  uint8_t m_bIncrementalOption;
  KVNEntityHandle m_pIncrementalTarget;
  uint32_t m_uiProductOccurrencesSize;
  const KVNEntityHandle* m_ppProductOccurrences;
} KVNRWParamsIncrementalLoadData;
KVN_ASSERT_SIZE(KVNRWParamsIncrementalLoadData, 32);

typedef struct KVNRWParamsLoadData {
  uint16_t m_usDataSize;
  KVNRWParamsGeneralData m_sGeneral;
  KVNRWParamsPmiData m_sPmi;
  KVNRWParamsTessellationData m_sTessellation;
  KVNRWParamsAssemblyData m_sAssembly;
  KVNRWParamsMultiEntriesData m_sMultiEntries;
  KVNRWParamsSpecificLoadData m_sSpecifics;
  KVNRWParamsIncrementalLoadData m_sIncremental;
} KVNRWParamsLoadData;
KVN_ASSERT_SIZE(KVNRWParamsLoadData, 664);

/* One block of a file in memory; the first stands for the whole chain. */
typedef struct KVNChainedBuffer {
  struct KVNChainedBuffer* pNext;
  uint64_t uiSize;
  uint8_t* pData;
} KVNChainedBuffer;

KVN_BEGIN

/*
 * Loads a CAD file. The format follows from the file's extension, else from its content.
 *
 * A file in memory is named "BUFFER:%p", with the address of a KVNChainedBuffer; a blank and an extension may follow,
 * as in "BUFFER:%p .stp".
 *
 * KVN_LOAD_MISSING_COMPONENTS comes with a model all the same: the files that the assembly lacks are marked there. The
 * caller deletes the model with KVNAsmModelFileDelete.
 */
KVNResultCode KVNAsmModelFileLoadFromFile(const char* file, const KVNRWParamsLoadData* parameters,
                                          KVNEntityHandle* model_file);

/*
 * Loads an assembly that was converted file by file: PRC file i holds what the others refer to as CAD file i, written
 * exactly like that. References without an entry stay open, with a warning.
 */
KVNResultCode KVNAsmModelFileLoadFromPRCFiles(const char* file, uint32_t count, const char* const* prc_files,
                                              const char* const* cad_files, const KVNRWParamsLoadData* parameters,
                                              KVNEntityHandle* model_file);

/*
 * Loads a CAD file and shows the contents of PRC files in place of some of its parts. Each name is the path of a part
 * file or a piece of it; without names, the parts are exchanged in their order.
 */
KVNResultCode KVNAsmModelFileLoadFromMultiplePrcFile(const char* file, uint32_t count, const char* const* names,
                                                     const char* const* prc_files,
                                                     const KVNRWParamsLoadData* parameters,
                                                     KVNEntityHandle* model_file);

/*
 * Overwrites the parameters that an XML file names and leaves the others; needs no initialised library. 0 when the file
 * could be parsed, else -1.
 *
 *   <KVNRWParamsLoadData>
 *     <KVNRWParamsGeneralData> <m_bReadPmis>true</m_bReadPmis> </KVNRWParamsGeneralData>
 *     <KVNRWParamsSpecificLoadData> <KVNRWParamsStepData>...</KVNRWParamsStepData> </KVNRWParamsSpecificLoadData>
 *   </KVNRWParamsLoadData>
 *
 * Texts and arrays come from malloc. They are the caller's, as are those that stood there before.
 */
int32_t KVNRWParamsLoadDataFromXML(const char* file, KVNRWParamsLoadData* parameters);

/* Releases a chain that an export to memory returned. Null is fine. */
KVNResultCode KVNChainedBufferFree(KVNChainedBuffer* buffer);

/* Always KVN_NOT_IMPLEMENTED: load the PDF file instead. */
KVNResultCode KVNMiscExtractPrcFromPdf(const void* pdf, void* prc);

/* For every later tessellation, until it is changed again. */
KVNResultCode KVNSetOnlyFaceTriangleMode(uint8_t active);

KVN_END

#endif
