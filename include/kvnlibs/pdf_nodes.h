/* What the scene nodes of a 3D PDF stand for: bills of materials and attributes. */
#ifndef KVNLIBS_PDF_NODES_H
#define KVNLIBS_PDF_NODES_H

#include <kvnlibs/pdf_table.h>
#include <kvnlibs/prc.h>

/*
 * The helpers know how the nodes of a model are called in its PRC data. With a null helper entities go by their own
 * names.
 */

/* --- bills of materials: two arrays with an element for each row */

typedef struct KVNPDFBOMInfoElementInfo {
  uint16_t m_usDataSize; /* left 0 */
  char* m_pcName;
  int32_t m_iLevel; /* in the assembly; -1 for lists of parts */
} KVNPDFBOMInfoElementInfo;
KVN_ASSERT_SIZE(KVNPDFBOMInfoElementInfo, 24);

/* The nodes that show it. Their number is the quantity. */
typedef KVNPDFSlideTableNodesData KVNPDFBOMInfoNodesReferences;

enum KVNPDFBOMMode {
  kKVNPDFBOMParts = 0,
  kKVNPDFBOMAssembly = 1 /* parts and assemblies, each once on its level; with a read helper every occurrence */
};

KVN_BEGIN

KVNResultCode KVNPDFGetBOMInfo(KVNEntityHandle model_file, const KVNRWParamsPrcWriteHelper* helper, uint8_t mode,
                               uint32_t* row_count, KVNPDFBOMInfoElementInfo** rows,
                               KVNPDFBOMInfoNodesReferences** nodes);
KVNResultCode KVNPDFGetBOMInfoFromRead(KVNEntityHandle model_file, const KVNRWParamsPrcReadHelper* helper, uint8_t mode,
                                       uint32_t* row_count, KVNPDFBOMInfoElementInfo** rows,
                                       KVNPDFBOMInfoNodesReferences** nodes);
KVNResultCode KVNPDFFreeBOMInfo(int32_t row_count, KVNPDFBOMInfoElementInfo* rows, KVNPDFBOMInfoNodesReferences* nodes);
/* One of the arrays alone. */
KVNResultCode KVNPDFFreeBOMInfoElementInfo(int32_t row_count, KVNPDFBOMInfoElementInfo* rows);
KVNResultCode KVNPDFFreeBOMInfoNodesReferences(int32_t row_count, KVNPDFBOMInfoNodesReferences* nodes);

KVN_END

/* --- attributes */

typedef struct KVNPDFAttributeInfo {
  char *m_pcTitle, *m_pcValue;
  uint8_t m_bFromModel; /* 0: computed, like the quantity of a bill of materials */
} KVNPDFAttributeInfo;
KVN_ASSERT_SIZE(KVNPDFAttributeInfo, 24);

typedef struct KVNPDFNodeAttributesInfo {
  char *m_pcName, *m_pcOriginalFilePathName, *m_pcFilePathName, *m_pcNodeName;
  uint8_t m_bIsRepresentationItem;
  uint8_t m_bIsListed; /* a configuration or a markup */
  uint8_t m_bIsRoot;
  uint8_t m_bIsMarkup;
  uint32_t m_uiAttributesSize;
  KVNPDFAttributeInfo** m_ppAttributes;
} KVNPDFNodeAttributesInfo;
KVN_ASSERT_SIZE(KVNPDFNodeAttributesInfo, 48);

typedef struct KVNPDFModelFileAttributesInfo {
  uint32_t m_uiElementsSize;
  uint32_t m_uiListedAttributesSize; /* of all listed elements together */
  uint32_t m_uiListedElementsSize;
  char** m_ppcNodeNames; /* one for each element */
  KVNPDFNodeAttributesInfo* m_pRoot;
  KVNPDFNodeAttributesInfo** m_ppElements;
  KVNPDFNodeAttributesInfo** m_ppListedElements; /* configurations and markups with attributes, and their items */
} KVNPDFModelFileAttributesInfo;
KVN_ASSERT_SIZE(KVNPDFModelFileAttributesInfo, 48);

KVN_BEGIN

/* Occurrences and representation items. Both results say the same; each is released by itself. */
KVNResultCode KVNPDFGetModelFileAttributesInfo(KVNEntityHandle model_file,
                                               const KVNRWParamsPrcWriteHelper* write_helper,
                                               const KVNRWParamsPrcReadHelper* read_helper,
                                               KVNPDFModelFileAttributesInfo** first,
                                               KVNPDFModelFileAttributesInfo** second);
/* Markups as well. */
KVNResultCode KVNPDFGetModelFilePMIAttributesInfo(KVNEntityHandle model_file,
                                                  const KVNRWParamsPrcWriteHelper* write_helper,
                                                  const KVNRWParamsPrcReadHelper* read_helper,
                                                  KVNPDFModelFileAttributesInfo** info);
KVNResultCode KVNPDFFreeModelFileAttributesInfo(KVNPDFModelFileAttributesInfo* info);

KVN_END

#endif
