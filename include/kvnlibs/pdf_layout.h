/* Widgets described by XML, and documents that are brought up to date with a new model. */
#ifndef KVNLIBS_PDF_LAYOUT_H
#define KVNLIBS_PDF_LAYOUT_H

#include <kvnlibs/pdf_nodes.h>

/* The layout description of a document goes by the document's own handle. */
typedef KVNEntityHandle KVNPDFLayout;

KVN_BEGIN

/* --- widgets; their identifiers come back and are released with KVNPDFFree */

KVNResultCode KVNPDFDefineViewCarouselFromXml(KVNPDFDocument document, KVNPDFPage page, const char* xml,
                                              char** identifier);
KVNResultCode KVNPDFDefineSearchFromXml(KVNPDFDocument document, KVNPDFPage page, const char* xml, char** identifier);
/* Without views those of the annotation are shown, without posters pictures of the model. The last field of the page
   bears the identifier then. */
KVNResultCode KVNPDFDefineViewCarousel(KVNPDFDocument document, KVNPDFPage page, KVNPDF3DAnnot annotation,
                                       KVNEntityHandle model_file, uint32_t button_count,
                                       const char* const* button_names, const char* previous_button,
                                       const char* next_button, uint32_t view_count, const KVNPDFView* views,
                                       const KVNPDFImage* posters, uint32_t increment);

/* They work on any file. With clear_scripts not null the scripts that run at opening go too. */
KVNResultCode KVNPDFRemoveViewCarousel(KVNPDDoc document, const void* clear_scripts, KVNPDPage page,
                                       const char* identifier);
KVNResultCode KVNPDFRemoveSearch(KVNPDDoc document, const void* clear_scripts, KVNPDPage page, const char* identifier);
KVNResultCode KVNPDFRemoveLanguageSelector(KVNPDDoc document, const void* clear_scripts, KVNPDPage page,
                                           const char* identifier);
/* The scripts of carousels and slide tables on the page; the fields stay. */
KVNResultCode KVNPDFRemovePDFLayoutPageData(KVNPDDoc document, KVNPDPage page);

/* --- updates
 *
 * Documents keep descriptions of their widgets, from which these functions make them anew. A failure leaves the
 * document as it was. The attributes are those that KVNPDFGetModelFileAttributesInfo gives; helpers, files and the
 * views may be null. */

/* Puts a new model into the 3D annotation of this UID (null for the first one) and refreshes all that shows its data.
 */
KVNResultCode KVNPDFDocumentUpdateData(KVNPDFDocument document, const char* annotation_uid, int32_t page_index,
                                       const void* unused, KVNEntityHandle model_file,
                                       const KVNRWParamsExportPrcData* prc, KVNRWParamsPrcWriteHelper** helper,
                                       const KVNPDF3DArtworkData2* artwork, const KVNPDF3DAnnotData* annotation,
                                       uint8_t standard_views, const KVNPDFViewData* default_view,
                                       const char* attributes_file, const char* field_values_file);

/* A view as carousels show it; its picture is a PNG file. */
typedef struct KVNPDFCarouselViewData {
  int32_t m_iViewIndex; /* in the 3D annotation */
  const char* m_pcViewUID;
  const char* m_pcName;
  const char* m_pcPoster;
  uint32_t m_uiPosterSize;
} KVNPDFCarouselViewData;
KVN_ASSERT_SIZE(KVNPDFCarouselViewData, 40);

/* For hosts that have put the model into the 3D annotation themselves. Without views, carousels show all. */
KVNResultCode KVNPDFUpdateDocumentDataWithViews(KVNPDFDocument document, const void* unused, KVNPDF3DAnnot annotation,
                                                const KVNPDFAnnotItem* annotation_item, KVNEntityHandle model_file,
                                                const KVNRWParamsPrcWriteHelper* write_helper,
                                                const KVNRWParamsPrcReadHelper* read_helper,
                                                const char* attributes_file, const char* field_values_file,
                                                const KVNPDFCarouselViewData* views, uint32_t view_count,
                                                const char* application_version);
/* Makes the widgets as they are described, with the attributes of the models. */
KVNResultCode KVNPDFUpdateDocumentFromXml(KVNPDFDocument document, KVNPDFLayout layout, int32_t annotation_count,
                                          const char* const* annotation_uids,
                                          const KVNPDFModelFileAttributesInfo* const* attributes,
                                          const char* field_values_file);
/* Text fields such as "[$Author$]" get the values of the file. */
KVNResultCode KVNPDFUpdateTextFieldsData(KVNPDDoc document, const char* field_values_file);

/* --- translations, which widgets have from the next update on */

typedef struct KVNPDFTranslationReportData {
  uint16_t m_usNodesSize;
  uint16_t m_usAttributeNamesSize;
  uint16_t m_usAttributesSize;
  uint16_t m_usLabelsSize;
  char* m_pcLanguageCode;
  char** m_ppcAttributeNames;
} KVNPDFTranslationReportData;
KVN_ASSERT_SIZE(KVNPDFTranslationReportData, 24);

/* The file format is 2. The report may be null; its texts are released with KVNPDFFree. */
KVNResultCode KVNPDFUpdatePdfTranslationDataFromTrFileContent(const char* annotation_uid, KVNPDFLayout layout,
                                                              int32_t file_format, KVNPDFTranslationReportData* report,
                                                              const KVNPDFModelFileAttributesInfo* attributes,
                                                              const char* language_code, const char* file);
KVNResultCode KVNPDFUpdateLabelPdfTranslationDataFromFileContent(KVNPDFLayout layout,
                                                                 KVNPDFTranslationReportData* report, const char* file,
                                                                 const char* language_code);

KVN_END

#endif
