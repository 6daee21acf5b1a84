/* What a file is and holds, without loading it. */
#ifndef KVNLIBS_FILE_QUERIES_H
#define KVNLIBS_FILE_QUERIES_H

#include <kvnlibs/assembly.h>

typedef struct KVNFileThumbnailData {
  uint16_t m_usDataSize;
  uint8_t* m_pucThumbnailData; /* null when the file has none, or keeps it where nobody else can read it */
  uint32_t m_eThumbnailFormat; /* kKVNPicturePng, kKVNPictureJpg or kKVNPictureBmp */
  uint32_t m_uiThumbnailSize;
} KVNFileThumbnailData;
KVN_ASSERT_SIZE(KVNFileThumbnailData, 24);

typedef struct KVNFileInformationData {
  uint16_t m_usDataSize;
  uint32_t m_eModellerType; /* EModellerType */
  char* m_pcInfoText1;      /* the system that the model comes from */
  char* m_pcInfoText2;      /* the program that wrote the file */
  char* m_pcInfoText3;      /* the version of the format */
  char* m_pcInfoText4;      /* when it was written, as the file says it */
  uint32_t m_uiInfoValue;   /* 0 */
} KVNFileInformationData;
KVN_ASSERT_SIZE(KVNFileInformationData, 48);

typedef struct KVN3DPDFStreamData {
  uint16_t m_usDataSize; /* stays 0 */
  uint32_t m_uiStreamSize;
  uint8_t* m_pucStreamData;
  uint8_t m_bIsPrc; /* else U3D */
  uint32_t m_uiReserved;
} KVN3DPDFStreamData;
KVN_ASSERT_SIZE(KVN3DPDFStreamData, 24);

KVN_BEGIN

/* The format is a value of EModellerType; kKVNFormatUnknown with every result but success. */
KVNResultCode KVNGetFileFormat(const char* file, uint32_t* format);
KVNResultCode KVNCheckFileFormat(const char* file, uint32_t format);

/* Each of these releases its results when it is called again without a file. */
KVNResultCode KVNGetFileInformation(const char* file, KVNFileInformationData* data);
KVNResultCode KVNExtractFileThumbnail(const char* file, KVNFileThumbnailData* data);
/* The PRC and U3D data in a PDF file, in the order of the file. */
KVNResultCode KVNGet3DPDFStreams(const char* file, KVN3DPDFStreamData** streams, int32_t* count);

/* For each file that the occurrences of a model come from, the names that its contents have there. Without a model file
   the contexts are released. */
KVNResultCode KVNAsmGetFilesContextsFromModelFile(KVNEntityHandle model_file, uint32_t* count,
                                                  KVNFileContextData*** contexts);

/* The files that an assembly consists of. Only the first list is required. Without a model file the lists are released.
 */
KVNResultCode KVNAsmGetFilesPathFromModelFile(KVNEntityHandle model_file, uint32_t* part_count, char*** part_files,
                                              uint32_t* assembly_count, char*** assembly_files, uint32_t* missing_count,
                                              char*** missing_files);

/* Accepted for hosts that call it; nothing here depends on it. */
KVNResultCode KVNSettingsForPressivo(bool active);

KVN_END

#endif
