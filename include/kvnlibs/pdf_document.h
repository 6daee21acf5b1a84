/* 3D PDF: the documents themselves, their pages, protection, attachments and private data. */
#ifndef KVNLIBS_PDF_DOCUMENT_H
#define KVNLIBS_PDF_DOCUMENT_H

#include <kvnlibs/shared.h>

/*
 * Conventions of the PDF functions
 *
 * - Pages are measured in points (1/72 inch) from their lower left corner.
 * - What is made for a document lives until KVNPDFDocumentClose; no other function releases it.
 * - Flags count as true only when their byte is 1.
 * - Texts and arrays that a function hands out are released with KVNPDFFree, or as the function says.
 */

typedef KVNEntityHandle KVNPDFDocument;
typedef KVNEntityHandle KVNPDFPage;

typedef struct KVNPDFRgbColorData {
  uint16_t m_usDataSize;
  double m_dRed, m_dGreen, m_dBlue; /* 0 to 1 */
} KVNPDFRgbColorData;
KVN_ASSERT_SIZE(KVNPDFRgbColorData, 32);

typedef struct KVNPDFRectData {
  uint16_t m_usDataSize;
  int32_t m_iLeft, m_iBottom, m_iRight, m_iTop;
} KVNPDFRectData;
KVN_ASSERT_SIZE(KVNPDFRectData, 20);

typedef struct KVNPDFRectDoubleData {
  uint16_t m_usDataSize;
  double m_dX1, m_dY1, m_dX2, m_dY2; /* two opposite corners */
} KVNPDFRectDoubleData;
KVN_ASSERT_SIZE(KVNPDFRectDoubleData, 40);

KVN_BEGIN

/* --- the PDF part of the library; each successful start wants its KVNPDFTerminatePDFLib */

KVNResultCode KVNPDFInitializePDFLib(void);
/* The folder may hold Font, CMap and Unicode; one that begins with "." is taken from the library's own folder. Tables
   need this start. */
KVNResultCode KVNPDFInitializePDFLibAndResourceDirectory(const char* folder);
KVNResultCode KVNPDFTerminatePDFLib(void);
/* Whether it was started with a resource folder. */
KVNResultCode KVNPDFCheckPDFLibInitialization(uint8_t* initialized);
KVNResultCode KVNPDFInitPlugIn(void); /* does nothing */

KVNResultCode KVNPDFFree(void* block);

/* --- documents */

KVNResultCode KVNPDFDocumentCreateEmpty(KVNPDFDocument* document);
KVNResultCode KVNPDFDocumentCreateFromPDFFile(const char* file, KVNPDFDocument* document);
KVNResultCode KVNPDFDocumentClose(KVNPDFDocument document);

enum KVNPDFSaveOptions {
  kKVNPDFSaveObjectStreams = 1, /* smaller, for readers of PDF 1.5 */
  kKVNPDFSaveCompact = 2,       /* accepted: files are always compact */
  kKVNPDFSaveLinearized = 4     /* for viewing while it loads */
};
KVNResultCode KVNPDFDocumentSave(KVNPDFDocument document, const char* file);
KVNResultCode KVNPDFDocumentSaveEx(KVNPDFDocument document, uint32_t options, const char* file);

typedef struct KVNPDFDocumentInformationData {
  uint16_t m_usDataSize;
  const char* m_pcTitle; /* null leaves the text that is there */
  const char* m_pcAuthor;
  const char* m_pcSubject;
  const char* m_pcCreator;
} KVNPDFDocumentInformationData;
KVN_ASSERT_SIZE(KVNPDFDocumentInformationData, 40);

KVNResultCode KVNPDFDocumentSetInformation(KVNPDFDocument document, const KVNPDFDocumentInformationData* data);
KVNResultCode KVNPDFDocumentSetCustomProperty(KVNPDFDocument document, const char* name, const char* value);
/* Such as "1.7 (Acrobat 8.x)". Called with a null document it releases the text. */
KVNResultCode KVNPDFDocumentGetVersion(KVNPDFDocument document, char** version);

/* Protection of the files saved from now on. The permissions are the bits of a PDF: 0x4 print, 0x8 modify, 0x10
   extract, 0x20 annotate, 0x100 fill in forms, 0x200 accessibility, 0x400 assemble, 0x800 print well. */
KVNResultCode KVNPDFDocumentSetPassword(KVNPDFDocument document, const char* user, const char* owner);
KVNResultCode KVNPDFDocumentSetDocumentPermissions(KVNPDFDocument document, uint32_t permissions);
enum KVNPDFEncryption {
  kKVNPDFEncryptAll = 0,
  kKVNPDFEncryptAllButMetadata = 1,
  kKVNPDFEncryptAttachmentsOnly = 2 /* refused with KVNPDF_OPT_NOT_PERMITTED */
};
KVNResultCode KVNPDFDocumentSetPasswordSecurity(KVNPDFDocument document, const char* user, const char* owner,
                                                uint32_t permissions, uint32_t encryption);

/* --- pages */

enum KVNPDFPageSize {
  kKVNPDFPageA3 = 1,
  kKVNPDFPageA4 = 2,
  kKVNPDFPageA5 = 3,
  kKVNPDFPageB4Jis = 4,
  kKVNPDFPageB5Jis = 5,
  kKVNPDFPageExecutive = 6,
  kKVNPDFPageLegal = 7,
  kKVNPDFPageLetter = 8,
  kKVNPDFPageTabloid = 9,
  kKVNPDFPageB4Iso = 10,
  kKVNPDFPageB5Iso = 11,
  kKVNPDFPageCustom = 12
};
enum KVNPDFPageOrientation { kKVNPDFPagePortrait = 0, kKVNPDFPageLandscape = 1 };

typedef struct KVNPDFPageData {
  uint16_t m_usDataSize;
  uint32_t m_ePageSize;        /* KVNPDFPageSize */
  uint32_t m_ePageOrientation; /* KVNPDFPageOrientation */
} KVNPDFPageData;
KVN_ASSERT_SIZE(KVNPDFPageData, 12);

typedef struct KVNPDFPageData2 {
  uint16_t m_usDataSize;
  uint32_t m_ePageSize;
  uint32_t m_ePageOrientation;
  int32_t m_iPageWidth, m_iPageHeight; /* for kKVNPDFPageCustom */
} KVNPDFPageData2;
KVN_ASSERT_SIZE(KVNPDFPageData2, 20);

/* Refused when the document has a page already. */
KVNResultCode KVNPDFDocumentCreateUniquePage(KVNPDFDocument document, const KVNPDFPageData* data, KVNPDFPage* page);
KVNResultCode KVNPDFDocumentCreateUniquePage2(KVNPDFDocument document, const KVNPDFPageData2* data, KVNPDFPage* page);
KVNResultCode KVNPDFDocumentGetUniquePage(KVNPDFDocument document, KVNPDFPage* page);

KVNResultCode KVNPDFDocumentAppendNewPage(KVNPDFDocument document, const KVNPDFPageData* data, KVNPDFPage* page);
KVNResultCode KVNPDFDocumentAppendNewPage2(KVNPDFDocument document, const KVNPDFPageData2* data, KVNPDFPage* page);
KVNResultCode KVNPDFDocumentGetNumberPages(KVNPDFDocument document, int32_t* count);
KVNResultCode KVNPDFDocumentGetPage(KVNPDFDocument document, int32_t index, KVNPDFPage* page);
KVNResultCode KVNPDFDocumentRemovePages(KVNPDFDocument document, int32_t first, int32_t last);

/* The first page of a file, with its form fields and layers. Ex can add the number of the new page to the names of the
   fields ("Name_3"), the last one a suffix ("Name_suffix"). */
KVNResultCode KVNPDFDocumentAppendPageFromPDFFile(KVNPDFDocument document, const char* file, KVNPDFPage* page);
KVNResultCode KVNPDFDocumentAppendPageFromPDFFileEx(KVNPDFDocument document, const char* file, uint8_t add_number,
                                                    KVNPDFPage* page);
KVNResultCode KVNPDFDocumentAppendPageFromPDFFileAndSuffixFields(KVNPDFDocument document, const char* file,
                                                                 const char* suffix, KVNPDFPage* page);

/* --- files and texts inside a document */

/* Read when the document is saved. The description may be null. */
KVNResultCode KVNPDFDocumentAddFileAttachment(KVNPDFDocument document, const char* file, const char* description);
/* The layout description that the document carries; the size counts the closing zero. */
KVNResultCode KVNPDFDocumentReadXml(KVNPDFDocument document, char** xml, int32_t* size);

/*
 * --- any PDF file
 *
 * Some functions work on a file as it is, whoever wrote it: they take a KVNPDDoc and a KVNPDPage. These are the handles
 * from above; open such a file with KVNPDFDocumentCreateFromPDFFile.
 */
typedef KVNPDFDocument KVNPDDoc;
typedef KVNPDFPage KVNPDPage;

/* A second document over the same file. Closing one leaves the other as it is. */
KVNResultCode KVNPDFDocumentCreateFromPDDoc(KVNPDDoc file, KVNPDFDocument* document);
KVNResultCode KVNPDFDocumentGetPageFromPDPage(KVNPDFDocument document, KVNPDPage file_page, KVNPDFPage* page);

/* A text kept under two names. Viewers don't show it. */
KVNResultCode KVNPDFDocumentStorePrivateData(KVNPDDoc document, const char* dictionary, const char* entry,
                                             const char* text);
KVNResultCode KVNPDFDocumentReadPrivateData(KVNPDDoc document, const char* dictionary, const char* entry, char** text,
                                            int32_t* size);

KVN_END

#endif
