/* Models and PDF files as web pages, PDF files as pictures, and the 3D data in them. */
#ifndef KVNLIBS_WEB_H
#define KVNLIBS_WEB_H

#include <kvnlibs/pdf_table.h>
#include <kvnlibs/prc.h>

enum KVNWebViewerOptions {
  kKVNWebViewerToolbar = 1,
  kKVNWebViewerModelTree = 2,
  kKVNWebViewerViewNavigation = 4,
  kKVNWebViewerSingleScripts = 0x20000000, /* accepted: the viewer is one script */
  kKVNWebViewerDebug = 0x40000000
};

typedef struct KVNRWParamsOfflineHtmlData {
  uint16_t m_usDataSize; /* not checked */
  uint32_t m_uiViewerOptions;
  const char* m_pcViewerTemplatePath; /* the viewer's page; its folder holds the viewer */
} KVNRWParamsOfflineHtmlData;
KVN_ASSERT_SIZE(KVNRWParamsOfflineHtmlData, 16);

typedef struct KVNWebInfoData {
  const char* m_pcKey;
  const char* m_pcValue;
} KVNWebInfoData;
KVN_ASSERT_SIZE(KVNWebInfoData, 16);

typedef struct KVNRWParamsExportHtmlData {
  uint16_t m_usDataSize;
  uint8_t m_bConverterOption;       /* 1: pages name the scripts of the viewer, "/js/Orvix.js", and don't hold them */
  const char* m_pcHtmlTemplatePath; /* of the pages that show a model: the viewer's model.html, or one like it */
  const char* m_pcFontFolder;
  const char* m_pcDefaultFontName;
  uint32_t m_eOfflineHtmlMode;   /* 0 web files, 1 a page beside the viewer's files, 2 one page with everything */
  uint32_t m_eDescriptionFormat; /* 0 XML, 1 JSON */
  uint32_t m_uiOutputKinds;      /* for each 3D stream: 1 a page, 2 the viewer's format, 4 PRC */
  const KVNRWParamsOfflineHtmlData* m_psOfflineHtml;
  const char* m_pcTitle;
  uint16_t m_uiInfoCount;
  const KVNWebInfoData* m_psInfo;
} KVNRWParamsExportHtmlData;
KVN_ASSERT_SIZE(KVNRWParamsExportHtmlData, 80);

typedef struct KVNRWParamsExportWQSData {
  uint16_t m_usDataSize;
  uint8_t m_bConverterOption; /* accepted, and means nothing here */
} KVNRWParamsExportWQSData;
KVN_ASSERT_SIZE(KVNRWParamsExportWQSData, 4);

/* What a page shows, and the number that it has there. */
typedef struct WebNodeIdEntry {
  char* m_pcName;
  uint32_t m_uiNodeId;
  KVNEntityType m_eEntityType;
} WebNodeIdEntry;
KVN_ASSERT_SIZE(WebNodeIdEntry, 16);

/* Which views don't go with the models of a PDF: a sum of these. */
enum KVNPDFViewMarking {
  kKVNPDFMarkDefaultViews = 1, /* those with which annotations begin */
  kKVNPDFMarkOtherViews = 2,   /* all others of annotations */
  kKVNPDFMarkModelViews = 4,   /* those that the 3D data has itself */
  kKVNPDFMarkInheritedViews = 8
};

typedef struct KVNPDFStreamData {
  uint16_t m_usDataSize;
  uint32_t m_uiStreamSize;
  char* m_pcStream; /* always PRC */
  uint8_t m_bIsPrc; /* whether the file had it as PRC */
  int32_t m_iStreamId;
} KVNPDFStreamData;
KVN_ASSERT_SIZE(KVNPDFStreamData, 24);

/* Belongs to the host; its identifiers live as long as it does. */
typedef KVNEntityHandle KVNPrcIdMap;

KVN_BEGIN

/* One page that shows the model in any browser, without a network. */
KVNResultCode KVNAsmModelFileExportToHTMLFile(KVNEntityHandle model_file, const KVNRWParamsExportHtmlData* data,
                                              const char* file);
/* What such a page reads: binary glTF. */
KVNResultCode KVNAsmModelFileExportToWQSFile(KVNEntityHandle model_file, const KVNRWParamsExportWQSData* data,
                                             const char* file);
/* The same for a model that came from PRC. The nodes have their names there, or without helper those of their entities;
 * the host frees each name and the array. */
KVNResultCode KVNAsmModelFileExportToHTMLFileFromRead(KVNEntityHandle model_file, const KVNRWParamsExportHtmlData* data,
                                                      const char* file, const KVNRWParamsPrcReadHelper* helper,
                                                      uint32_t* count, WebNodeIdEntry** nodes);
KVNResultCode KVNAsmModelFileExportToWQSFileFromRead(KVNEntityHandle model_file, const KVNRWParamsExportWQSData* data,
                                                     const char* file, const KVNRWParamsPrcReadHelper* helper,
                                                     uint32_t* count, WebNodeIdEntry** nodes);

/* What pages and PDFs call an entity of the model: a third name of KVNEntityGetPdfNameFromWrite. */
KVNResultCode KVNEntityGetPrcIdFromWrite(KVNEntityHandle entity, KVNEntityHandle father,
                                         const KVNRWParamsPrcWriteHelper* helper, char** id);
/* The same for a whole model, in both directions. The father is the entity of the node above: null for roots, and for
 * what stands in a group, like markups. Called with a null model it releases the map. */
KVNResultCode KVNPrcIdMapCreate(KVNEntityHandle model_file, KVNPrcIdMap* map);
/* Either handle may be null. An identifier that nothing has is no failure, and leaves them as they are. */
KVNResultCode KVNPrcIdMapFindEntity(KVNPrcIdMap map, const char* id, KVNEntityHandle* entity, KVNEntityHandle* father);
/* Null for what has none. It belongs to the map. */
KVNResultCode KVNPrcIdMapFindId(KVNPrcIdMap map, KVNEntityHandle entity, KVNEntityHandle father, const char** id);

KVNResultCode KVNConvertPDFToWebFormat(const char* file, const KVNRWParamsExportHtmlData* data, const char* folder,
                                       const char* name);
KVNResultCode KVNPDFDocumentExportToWebFormat(KVNPDFDocument document, const KVNRWParamsExportHtmlData* data,
                                              const char* folder, const char* name);
/* The page is described in the file that a conversion to web format wrote, beside its other files. */
KVNResultCode KVNExportOfflineHtml(const char* description_file, const char* folder,
                                   const KVNRWParamsExportHtmlData* data);
/* The model of each 3D annotation with its views, as PRC. Called with a null file it releases the array. */
KVNResultCode KVNPDFGetStreams(const char* file, uint32_t marking, KVNPDFStreamData** streams, uint32_t* count);

/* Page -1 stands for all of them, each with its number in the name. The resolution is in pixels an inch, 0 for a usual one;
 * the format one of KVNPDFPictureFormat: BMP, PNG, JPEG, TGA or PPM. The count of pages may be null. The program pdftoppm
 * draws the pages, of the Poppler tools: without it the answer is -1000055. */
KVNResultCode KVNConvertPDFToImage(const char* file, int32_t page, double resolution, int32_t format,
                                   const char* image_file, int32_t* page_count);
KVNResultCode KVNPDFDocumentExportAsImage(KVNPDFDocument document, int32_t page, double resolution, int32_t format,
                                          const char* image_file, int32_t* page_count);

/* The data tables and widgets of a document as a script. */
KVNResultCode KVNExportModelDataJs(KVNPDFDocument document, const char* file);
/* A page "<UID>.html" with the model of the annotation, and a table of its nodes. */
KVNResultCode KVNExportToHTMLFrom3DAnnot(KVNPDFDocument document, KVNPDFPage page, const KVNPDFAnnotItem* annotation,
                                         const KVNRWParamsExportHtmlData* data, const char* folder,
                                         KVNPDFDataTable* nodes);

KVN_END

#endif
