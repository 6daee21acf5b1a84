/* Form fields and other widgets of 3D PDF pages. */
#ifndef KVNLIBS_PDF_FORM_H
#define KVNLIBS_PDF_FORM_H

#include <kvnlibs/pdf_script.h>

/* A widget is a form field, a table that scrolls, a carousel of views or whatever else shows a data table. */
typedef KVNEntityHandle KVNPDFWidget;
typedef KVNEntityHandle KVNPDFField;
typedef KVNEntityHandle KVNPDFTable;
typedef KVNEntityHandle KVNPDFDataTable;

/* What the structures of all kinds of fields begin with. */
#define KVN_PDF_FIELD_MEMBERS                                                                        \
  uint16_t m_usDataSize;                                                                             \
  const char* m_pcName;                                                                              \
  const char* m_pcTooltip;                                                                           \
  uint32_t m_eVisibility; /* 0 visible, 1 hidden, 2 visible but not printed, 3 hidden but printed */ \
  uint32_t m_eRotation;   /* quarter turns */                                                        \
  uint8_t m_bReadOnly;                                                                               \
  uint8_t m_bRequired;                                                                               \
  uint8_t m_bLocked;                                                                                 \
  uint8_t m_bHasBorder;                                                                              \
  KVNPDFRgbColorData m_sBorderColor;                                                                 \
  uint32_t m_eBorderThickness; /* 0 thin, 1 medium, 2 thick */                                       \
  uint32_t m_eBorderStyle;     /* 0 solid, 1 dashed, 2 beveled, 3 inset, 4 underlined */             \
  uint8_t m_bHasFillColor;                                                                           \
  KVNPDFRgbColorData m_sFillColor;                                                                   \
  KVNPDFRgbColorData m_sTextColor;                                                                   \
  const char* m_pcFontName; /* or null */                                                            \
  int32_t m_iFontSize;

typedef struct KVNPDFButtonData {
  KVN_PDF_FIELD_MEMBERS
  uint32_t m_eTextPosition; /* 0 label only, 1 icon only, label 2 below, 3 above, 4 right, 5 left of, 6 over the icon */
  uint32_t m_eHighlightMode; /* 0 none, 1 invert, 2 outline, 3 push */
  const char* m_pcLabel;
  KVNPDFImage m_pIconImage;
} KVNPDFButtonData;
KVN_ASSERT_SIZE(KVNPDFButtonData, 192);

typedef struct KVNPDFTextFieldData {
  KVN_PDF_FIELD_MEMBERS
  uint32_t m_eTextAlignment; /* 0 left, 1 centred, 2 right */
  const char* m_pcDefaultValue;
  uint8_t m_bMultiLine;
  uint8_t m_bDoNotScroll;
  uint8_t m_bRichText;
  const char* m_pcRichTextValue;
} KVNPDFTextFieldData;
KVN_ASSERT_SIZE(KVNPDFTextFieldData, 192);

typedef struct KVNPDFCheckBoxData {
  KVN_PDF_FIELD_MEMBERS
  const char* m_pcExportValue;
  uint8_t m_bDefaultState;
} KVNPDFCheckBoxData;
KVN_ASSERT_SIZE(KVNPDFCheckBoxData, 184);

typedef struct KVNPDFRadioButtonData {
  KVN_PDF_FIELD_MEMBERS
  const char* m_pcExportValue;
  uint8_t m_bDefaultState;
  uint8_t m_bRadiosInUnison;
} KVNPDFRadioButtonData;
KVN_ASSERT_SIZE(KVNPDFRadioButtonData, 184);

typedef struct KVNPDFListBoxData {
  KVN_PDF_FIELD_MEMBERS
  uint8_t m_bMultipleSelection;
} KVNPDFListBoxData;
KVN_ASSERT_SIZE(KVNPDFListBoxData, 168);

typedef struct KVNPDFDropDownListData {
  KVN_PDF_FIELD_MEMBERS
  uint8_t m_bEditable;
  uint8_t m_bSpellCheck;
  uint8_t m_bCommitOnSelChange;
} KVNPDFDropDownListData;
KVN_ASSERT_SIZE(KVNPDFDropDownListData, 168);

typedef struct KVNPDFDigitalSignatureData {
  KVN_PDF_FIELD_MEMBERS
} KVNPDFDigitalSignatureData;
KVN_ASSERT_SIZE(KVNPDFDigitalSignatureData, 168);

KVN_BEGIN

KVNResultCode KVNPDFButtonCreate(KVNPDFDocument document, const KVNPDFButtonData* data, KVNPDFField* field);
KVNResultCode KVNPDFTextFieldCreate(KVNPDFDocument document, const KVNPDFTextFieldData* data, KVNPDFField* field);
KVNResultCode KVNPDFCheckBoxCreate(KVNPDFDocument document, const KVNPDFCheckBoxData* data, KVNPDFField* field);
KVNResultCode KVNPDFRadioButtonCreate(KVNPDFDocument document, const KVNPDFRadioButtonData* data, KVNPDFField* field);
KVNResultCode KVNPDFListBoxCreate(KVNPDFDocument document, const KVNPDFListBoxData* data, KVNPDFField* field);
KVNResultCode KVNPDFDropDownListCreate(KVNPDFDocument document, const KVNPDFDropDownListData* data, KVNPDFField* field);
KVNResultCode KVNPDFDigitalSignatureCreate(KVNPDFDocument document, const KVNPDFDigitalSignatureData* data,
                                           KVNPDFField* field);

KVNResultCode KVNPDFPageInsertButton(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle);
KVNResultCode KVNPDFPageInsertTextField(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle);
KVNResultCode KVNPDFPageInsertCheckBox(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle);
KVNResultCode KVNPDFPageInsertRadioButton(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle);
KVNResultCode KVNPDFPageInsertListBox(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle);
KVNResultCode KVNPDFPageInsertDropDownList(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle);
KVNResultCode KVNPDFPageInsertDigitalSignature(KVNPDFPage page, KVNPDFField field, const KVNPDFRectData* rectangle);

/* --- fields that were made here */

KVNResultCode KVNPDFTextFieldSetValue(KVNPDFField field, const char* value);
KVNResultCode KVNPDFButtonSetLabel(KVNPDFField field, const char* label);
KVNResultCode KVNPDFButtonSetIcon(KVNPDFField field, KVNPDFImage image);
/* In the place of the action that the button had. */
KVNResultCode KVNPDFButtonAddAction(KVNPDFField field, KVNPDFAction action);
KVNResultCode KVNPDFFieldSetLayer(KVNPDFField field, KVNPDFLayer layer);

/* --- fields of a page by their full names, also those of a file that was opened */

KVNResultCode KVNPDFPageFieldTextSetValue(KVNPDFPage page, const char* field, const char* value);
KVNResultCode KVNPDFPageFieldButtonSetLabel(KVNPDFPage page, const char* field, const char* label);
KVNResultCode KVNPDFPageFieldSetVisibility(KVNPDFPage page, const char* field, uint8_t visible);
KVNResultCode KVNPDFPageFieldButtonSetIcon(KVNPDFPage page, const char* field, KVNPDFImage image);
KVNResultCode KVNPDFPageFieldButtonSetIconFromStream(KVNPDFPage page, const char* field, const char* bytes,
                                                     int32_t size, uint32_t format);
KVNResultCode KVNPDFPageFieldListAddItem(KVNPDFPage page, const char* field, const char* shown, const char* exported);
/* Puts the 3D annotation in the place of the field. */
KVNResultCode KVNPDFPageFieldSet3DAnnot(KVNPDFPage page, const char* field, KVNPDF3DAnnot annotation);

typedef struct KVNPDFFieldData {
  uint16_t m_usDataSize;
  char m_acName[1024];
  KVNPDFRectData m_sRect;
  uint32_t m_eFieldType; /* as KVNPDFGetTypeOfAnnotation says */
} KVNPDFFieldData;
KVN_ASSERT_SIZE(KVNPDFFieldData, 1052);

/* Called with a null page it releases the array. Where several widgets of a foreign document show one field, each has
   its number behind the field's name: "Name.0". */
KVNResultCode KVNPDFPageGetFields(KVNPDFPage page, uint32_t* count, KVNPDFField** fields);
KVNResultCode KVNPDFPageGetField(KVNPDFPage page, const char* name, KVNPDFField* field);
KVNResultCode KVNPDFFieldGetInformation(KVNPDFField field, KVNPDFFieldData* data);

/* --- widgets of all kinds */

enum KVNPDFWidgetType {
  kKVNPDFWidgetText = 2,
  kKVNPDFWidgetButton = 3,
  kKVNPDFWidgetCheckBox = 4,
  kKVNPDFWidgetRadioButton = 5,
  kKVNPDFWidgetListBox = 6,
  kKVNPDFWidgetDropDownList = 7,
  kKVNPDFWidgetSignature = 8,
  kKVNPDFWidgetViewCarousel = 21,
  kKVNPDFWidgetScrollTable = 22,
  kKVNPDFWidgetDataFilter = 23,
  kKVNPDFWidget3DNodeScene = 24,
  kKVNPDFWidget3DViewList = 25
};
KVNResultCode KVNPDFWidgetGetType(KVNPDFWidget widget, int32_t* type);
/* Called with a null widget it releases the name. */
KVNResultCode KVNPDFWidgetGetName(KVNPDFWidget widget, char** name);
KVNResultCode KVNPDFWidgetGetPosition(KVNPDFWidget widget, KVNPDFRectDoubleData* position);

typedef struct KVNPDF3DViewCarouselData {
  uint16_t m_usDataSize;
  uint32_t m_uiNbButtons;
  const char* const* m_ppcButtonNames; /* of buttons that are on the page already, like the next two */
  const char* m_pcPreviousButtonName;
  const char* m_pcNextButtonName;
  int32_t m_iReserved;
  int32_t m_iIncrement; /* views that one step scrolls */
  uint8_t m_bTransitionActive;
} KVNPDF3DViewCarouselData;
KVN_ASSERT_SIZE(KVNPDF3DViewCarouselData, 48);

KVNResultCode KVNPDF3DViewCarouselCreate(KVNPDFDocument document, const KVNPDF3DViewCarouselData* data,
                                         KVNPDFWidget* carousel);
KVNResultCode KVNPDFPageInsert3DViewCarousel(KVNPDFPage page, KVNPDFWidget carousel);
/* The nodes and the views of a 3D annotation as widgets. */
KVNResultCode KVNPDF3DAnnotGet3DNodeScene(KVNPDF3DAnnot annotation, KVNPDFWidget* widget);
KVNResultCode KVNPDF3DAnnotGet3DViewList(KVNPDF3DAnnot annotation, KVNPDFWidget* widget);
KVNResultCode KVNPDF3DAnnotActivatePMICrossHighlightAndSelect(KVNPDF3DAnnot annotation, uint8_t active);
KVNResultCode KVNPDF3DViewListEnableViewTransitions(KVNPDFWidget view_list, uint8_t enabled);

/* --- what widgets show of data tables (pdf_table.h), and what they do to each other

   Scripts that the document gets when it is saved do it. Columns count from 0. */

/* The first row that there is to show; lists have an item for each row. */
KVNResultCode KVNPDFTextFieldBindToTable(KVNPDFWidget field, KVNPDFDataTable table, uint32_t column);
KVNResultCode KVNPDFListBoxBindToTable(KVNPDFWidget field, KVNPDFDataTable table, uint32_t column);
KVNResultCode KVNPDFDropDownListBindToTable(KVNPDFWidget field, KVNPDFDataTable table, uint32_t column);
/* The column has the names that nodes have in the document: see KVNEntityGetPdfNameFromWrite. */
KVNResultCode KVNPDF3DNodeSceneBindToTable(KVNPDFWidget node_scene, KVNPDFDataTable table, uint32_t column);
/* One column has names of icons (KVNPDFDocumentAddImageAsIcon), a second one labels. */
KVNResultCode KVNPDFButtonBindToTable(KVNPDFWidget button, KVNPDFDataTable table, uint32_t count,
                                      const uint32_t* columns);
KVNResultCode KVNPDFScrollTableBindToTable(KVNPDFWidget scroll_table, KVNPDFDataTable table, uint32_t count,
                                           const uint32_t* columns);
/* The default text, if any, is a first item that chooses nothing. */
KVNResultCode KVNPDFDataFilterWidgetBindToTable(KVNPDFWidget filter, KVNPDFDataTable table, uint32_t count,
                                                const uint32_t* columns, const char* default_text);
/* These two take tables from KVNPDFDataTable3DViewsCreate. */
KVNResultCode KVNPDF3DViewListBindToTable(KVNPDFWidget view_list, KVNPDFDataTable table);
KVNResultCode KVNPDF3DViewCarouselBindToTable(KVNPDFWidget carousel, KVNPDFDataTable table);

enum KVNPDFBehaviour {
  kKVNPDFBehaviourFilter = 0,    /* shows only the rows that the choice is about */
  kKVNPDFBehaviourHighlight = 1, /* marks them */
  kKVNPDFBehaviourSelect = 2,    /* chooses the first of them, to which others react in turn */
  kKVNPDFBehaviourFilterAndSelect = 3
};
/* What a choice in the source does to the target; a null source is any. */
KVNResultCode KVNPDFWidgetSetTargetBehaviour(KVNPDFWidget source, KVNPDFWidget target, uint32_t behaviour);
/* While the box is checked, the scene moves to what is chosen. */
KVNResultCode KVNPDFCheckBoxSetForFitSelectedMode(KVNPDFField check_box, KVNPDF3DAnnot annotation);
/* The box checks all boxes of the column, or none. */
KVNResultCode KVNPDFCheckBoxSetForCheckAllColumn(KVNPDFField check_box, KVNPDFWidget scroll_table, int32_t column);

KVN_END

#endif
