/* Widgets described by XML, and documents that are brought up to date with a new model. */
#ifndef KVNLIBS_PDF_LAYOUT_H
#define KVNLIBS_PDF_LAYOUT_H

#include <kvnlibs/pdf_table.h>

/* The layout description of a document. */
typedef KVNEntityHandle KVNPDFLayout;

KVN_BEGIN

/* --- widgets; their identifiers come back and are released with KVNPDFFree */

KVNResultCode KVNPDFDefineViewCarouselFromXml(KVNPDFDocument document, KVNPDFPage page, const char* xml,
                                              char** identifier);
KVNResultCode KVNPDFDefineSearchFromXml(KVNPDFDocument document, KVNPDFPage page, const char* xml, char** identifier);
/* Without views those of the annotation are shown, without posters pictures of the model. */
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

/* --- updates */

/* Puts a new model into the 3D annotation of this UID (null for the first one) and refreshes all that shows its data.
 */
KVNResultCode KVNPDFDocumentUpdateData(KVNPDFDocument document, const char* annotation_uid, int32_t page_index,
                                       const void* unused, KVNEntityHandle model_file,
                                       const KVNRWParamsExportPrcData* prc, KVNRWParamsPrcWriteHelper** helper,
                                       const KVNPDF3DArtworkData2* artwork, const KVNPDF3DAnnotData* annotation,
                                       uint8_t standard_views, const KVNPDFViewData* default_view,
                                       const char* attributes_file, const char* field_values_file);
KVNResultCode KVNPDFUpdateDocumentFromXml(KVNPDFDocument document, KVNPDFLayout layout, int32_t annotation_count,
                                          const char* const* annotation_uids, const void* const* attributes,
                                          const char* field_values_file);
KVNResultCode KVNPDFUpdateTextFieldsData(KVNPDDoc document, const char* field_values_file);

KVN_END

#endif
