/* Tables on 3D PDF pages, and the data tables behind widgets. */
#ifndef KVNLIBS_PDF_TABLE_H
#define KVNLIBS_PDF_TABLE_H

#include <kvnlibs/pdf_form.h>

typedef KVNEntityHandle KVNPDFTableCell;
typedef KVNEntityHandle KVNPDFTableRow;

KVN_BEGIN

/* --- tables that are drawn, from HTML or cell by cell */

typedef struct KVNPDFTableData {
  uint16_t m_usDataSize; /* not checked, in this and the next four */
  const char*
      m_pcHtmlTable; /* tables with spans and captions, with paragraphs, lists and marked texts in their cells */
  const char* m_pcHtmlStyle; /* CSS for fonts, colours, borders, padding, widths, heights and alignment; selectors by
                                tag, class, id and place. Others are passed over. Never null, but it may be empty */
} KVNPDFTableData;
KVN_ASSERT_SIZE(KVNPDFTableData, 24);

/* What a cell leaves open its row says, then its table. */
typedef struct KVNPDFTableCellStyleData {
  uint16_t m_usDataSize;
  int32_t m_iFontSize; /* below 1: left open */
  const char* m_pcFontName;
  const KVNPDFRgbColorData* m_pTextColor;
  const KVNPDFRgbColorData* m_pBorderColor;
  int32_t m_iBorderWidth;                                                   /* -1: left open */
  int32_t m_iBottomPadding, m_iLeftPadding, m_iRightPadding, m_iTopPadding; /* below 0: left open */
  const KVNPDFRgbColorData* m_pBackgroundColor;
  uint32_t m_eHorizontalAlignment; /* 0 left open, 1 left, 2 centred, 3 right */
  uint32_t m_eVerticalAlignment;   /* 0 left open, 1 top, 2 middle, 3 bottom */
  int32_t m_iHeight, m_iWidth;     /* below 1: left open; but each cell needs both */
} KVNPDFTableCellStyleData;
KVN_ASSERT_SIZE(KVNPDFTableCellStyleData, 80);

typedef struct KVNPDFTableCellDescData {
  uint16_t m_usDataSize;
  uint8_t m_ucRowSpan, m_ucColumnSpan;
  const char* m_pcText; /* or null */
  const KVNPDFTableCellStyleData* m_pCellStyle;
} KVNPDFTableCellDescData;
KVN_ASSERT_SIZE(KVNPDFTableCellDescData, 24);

typedef struct KVNPDFTableRowDescData {
  uint16_t m_usDataSize;
  uint32_t m_uiNbCells;
  const KVNPDFTableCell* m_ppCells;
  const KVNPDFTableCellStyleData* m_pStyle;
} KVNPDFTableRowDescData;
KVN_ASSERT_SIZE(KVNPDFTableRowDescData, 24);

typedef struct KVNPDFTableDescData {
  uint16_t m_usDataSize;
  uint32_t m_uiNbRows;
  const KVNPDFTableRow* m_ppRows;
  const KVNPDFTableCellStyleData* m_pStyle;
} KVNPDFTableDescData;
KVN_ASSERT_SIZE(KVNPDFTableDescData, 24);

KVNResultCode KVNPDFTableCreate(KVNPDFDocument document, const KVNPDFTableData* data, KVNPDFTable* table);
KVNResultCode KVNPDFTableCellDescCreate(const KVNPDFTableCellDescData* data, KVNPDFTableCell* cell);
KVNResultCode KVNPDFTableRowDescCreate(const KVNPDFTableRowDescData* data, KVNPDFTableRow* row);
KVNResultCode KVNPDFTableCreateFromDesc(KVNPDFDocument document, const KVNPDFTableDescData* data, KVNPDFTable* table);
/* x, y is the upper left corner. What doesn't fit on the page runs off it; scroll and slide tables are for long lists.
   A table from a description is drawn once; a report tells when it is inserted again. */
KVNResultCode KVNPDFPageInsertTable(KVNPDFPage page, KVNPDFTable table, int32_t x, int32_t y);
KVNResultCode KVNPDFPageInsertTableAndSetLayer(KVNPDFPage page, KVNPDFTable table, int32_t x, int32_t y,
                                               KVNPDFLayer layer);
KVNResultCode KVNPDFPageRemoveTable(KVNPDFPage page, KVNPDFTable table); /* leaves the page as it is */

/* Into a cell of a table that is on the page. Rows and columns count from 1; -1 stands for all of them. */
KVNResultCode KVNPDFPageInsertTextInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFText text, int32_t row,
                                          int32_t column);
KVNResultCode KVNPDFPageInsertLinkInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFLink link, int32_t row,
                                          int32_t column);
KVNResultCode KVNPDFPageInsertButtonInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFField field, int32_t row,
                                            int32_t column);
KVNResultCode KVNPDFPageInsertTextFieldInTable(KVNPDFPage page, KVNPDFTable table, KVNPDFField field, int32_t row,
                                               int32_t column);

/* --- data tables: what lists, scroll tables and 3D annotations of a document show and choose from */

typedef struct KVNPDFDataTableData {
  uint16_t m_usDataSize;
  int32_t m_iNbRows, m_iNbColumns;
  char** m_ppcTexts; /* row after row */
} KVNPDFDataTableData;
KVN_ASSERT_SIZE(KVNPDFDataTableData, 24);

KVNResultCode KVNPDFDataTableCreate(KVNPDFDocument document, const KVNPDFDataTableData* data, KVNPDFDataTable* table);
/* Cells are JavaScript objects: "{ caption: 'M8', icon: 'bolt' }". In scroll tables "actionurl" and "actionjs" say what
   a click does in place of choosing the row. */
KVNResultCode KVNPDFObjectDataTableCreate(KVNPDFDocument document, const KVNPDFDataTableData* data,
                                          KVNPDFDataTable* table);
/* The cells as scripts write them, with a backslash before quotes. Texts and array come from malloc: release them with
   free. */
KVNResultCode KVNPDFDataTableGetData(KVNPDFDataTable table, KVNPDFDataTableData* data);
/* The row that is chosen when the document opens. */
KVNResultCode KVNPDFDataTableSetInitIndex(KVNPDFDataTable table, uint32_t row);

typedef struct KVNPDFDataTable3DViewsData {
  uint16_t m_usDataSize;
  int32_t m_iNbViews;
  const int32_t* m_piViewIndices;
  const char* const* m_ppcViewTexts;          /* one for each view, or null */
  const KVNPDFImage* m_ppPosterImages;        /* one for each view, or null */
  const KVNPDFDataTableData* m_pExtraColumns; /* with a row for each view, or null */
} KVNPDFDataTable3DViewsData;
KVN_ASSERT_SIZE(KVNPDFDataTable3DViewsData, 40);

enum KVNPDFViewTableOptions {
  kKVNPDFViewTableGiven = 1, /* the views that the data names */
  kKVNPDFViewTableAll = 2,
  kKVNPDFViewTablePosters = 4 /* makes a picture of each from the model */
};
KVNResultCode KVNPDFDataTable3DViewsCreate(KVNPDFDocument document, KVNPDF3DAnnot annotation,
                                           KVNEntityHandle model_file, uint32_t options,
                                           const KVNPDFDataTable3DViewsData* data, KVNPDFDataTable* table);

typedef struct KVNPDFMapIndexData {
  uint16_t m_usDataSize; /* not checked */
  int32_t m_iSourceRow, m_iTargetRow;
} KVNPDFMapIndexData;
KVN_ASSERT_SIZE(KVNPDFMapIndexData, 12);

typedef struct KVNPDFDataRelationshipData {
  uint16_t m_usDataSize;
  int32_t m_iNbEntries;
  const KVNPDFMapIndexData* m_pEntries;
  KVNPDFDataTable m_pSourceTable, m_pTargetTable;
} KVNPDFDataRelationshipData;
KVN_ASSERT_SIZE(KVNPDFDataRelationshipData, 32);

/* A choice in the source table counts for these rows of the target too. */
KVNResultCode KVNPDFDataRelationshipCreate(KVNPDFDocument document, const KVNPDFDataRelationshipData* data);
/* A drop-down list that a page has, as a widget that lets users choose what others show. */
KVNResultCode KVNPDFPageGetDataFilterFromDropDownListField(KVNPDFPage page, const char* field, KVNPDFWidget* filter);

/* --- scroll tables: a grid of fields that shows a data table */

typedef struct KVNPDFScrollTableData {
  uint16_t m_usDataSize;
  int32_t m_iNbRows; /* that are visible */
  int32_t m_iNbColumns;
  int32_t m_iRowHeight;
  const int32_t* m_piColumnWidths;
  int32_t m_iScrollBarWidth;                   /* below 1: none */
  const KVNPDFTextFieldData* m_pCellStyle;     /* or null */
  const KVNPDFRgbColorData* m_pHighlightColor; /* or null */
  const int32_t* m_piColumnTypes;              /* 1 button, 2 check box, else text; or null */
} KVNPDFScrollTableData;
KVN_ASSERT_SIZE(KVNPDFScrollTableData, 56);

KVNResultCode KVNPDFScrollTableCreate(KVNPDFDocument document, const KVNPDFScrollTableData* data, KVNPDFWidget* table);
/* x, y is the upper left corner. */
KVNResultCode KVNPDFPageInsertScrollTable(KVNPDFPage page, KVNPDFWidget table, int32_t x, int32_t y);
KVNResultCode KVNPDFPageInsertScrollTableAndSetLayer(KVNPDFPage page, KVNPDFWidget table, int32_t x, int32_t y,
                                                     KVNPDFLayer layer);

/*
 * --- slide tables: they carry their own texts and scroll through them. They are made by a library that was started
 * with a folder of resources (KVNPDFInitializePDFLibAndResourceDirectory).
 * Cells are text fields that no page has: row by row their values and looks. With has_header the first row stays.
 */

KVNResultCode KVNPDFDefineSlideTable(KVNPDFDocument document, KVNPDFPage page, int32_t x, int32_t y, const char* html,
                                     const char* css, const char* previous_button, const char* next_button,
                                     uint32_t row_count, uint32_t column_count, const KVNPDFField* const* cells,
                                     uint8_t has_header);
KVNResultCode KVNPDFDefineSlideTable2(KVNPDFDocument document, KVNPDFPage page, int32_t x, int32_t y, const char* html,
                                      const char* css, int32_t scroll_bar_width, uint32_t row_count,
                                      uint32_t column_count, const KVNPDFField* const* cells, uint8_t has_header,
                                      char** name);

/* The 3D nodes that a row stands for. */
typedef struct KVNPDFSlideTableNodesData {
  uint16_t m_usDataSize; /* not checked */
  uint32_t m_uiNbNodeNames;
  char** m_ppcNodeNames;
} KVNPDFSlideTableNodesData;
KVN_ASSERT_SIZE(KVNPDFSlideTableNodesData, 16);

/* A slide table whose rows and 3D nodes choose each other. A null name makes one. */
KVNResultCode KVNPDFDefineBomScrollTable(KVNPDFDocument document, KVNPDFPage page, const char* name,
                                         const char* annotation_uid, uint32_t nodes_count, const void* unused,
                                         const KVNPDFSlideTableNodesData* nodes, int32_t x, int32_t y,
                                         uint32_t grid_row_count, const uint32_t* row_heights,
                                         uint32_t grid_column_count, const float* column_widths,
                                         int32_t scroll_bar_width, double red, double green, double blue,
                                         uint32_t row_count, uint32_t column_count, const KVNPDFField* const* cells,
                                         uint8_t has_header, char** used_name);
/* The highlight settings are null: other than the usual ones come with layout descriptions only. */
KVNResultCode KVNPDFDefineSlideTableWithActions(
    KVNPDFDocument document, KVNPDFPage page, const char* name, const char* annotation_uid, uint32_t nodes_count,
    const KVNPDFSlideTableNodesData* nodes, int32_t x, int32_t y, uint32_t grid_row_count, const uint32_t* row_heights,
    uint32_t grid_column_count, const float* column_widths, uint8_t frame, int32_t scroll_bar_width, double red,
    double green, double blue, uint32_t row_count, uint32_t column_count, const KVNPDFField* const* cells,
    uint8_t has_header, KVNEntityHandle highlight, char** used_name);
KVNResultCode KVNPDFDefineSlideTableFromXml(KVNPDFDocument document, KVNPDFPage page, const void* unused,
                                            const char* xml, char** name);
KVNResultCode KVNPDFSlideTableLinkTo3DNodes(KVNPDFDocument document, KVNPDFPage page, const char* name,
                                            KVNPDF3DAnnot annotation, KVNPDFRgbColorData highlight_color,
                                            uint32_t nodes_count, const KVNPDFSlideTableNodesData* nodes);
KVNResultCode KVNPDFRemoveBomScrollTable(KVNPDDoc document, KVNPDPage page, const char* name,
                                         const char* annotation_uid);

KVN_END

#endif
