/*
 * Prints what a model holds: its tree, attributes, colours, and the texts and tolerances of its annotations.
 *
 *   walk part.stp
 *
 * Every Get function is used in the same way: a prepared structure, the call, the data, and a second call with a null
 * entity, which releases what the first one allocated.
 */
#include <kvnlibs/loader.h>
#include <stdio.h>

static KVNInterface kvn;

static void Indent(int depth) { printf("%*s", 2 * depth, ""); }

/* --- names and attributes: every entity has them */

static void PrintAttribute(KVNEntityHandle attribute, int depth) {
  KVNMiscAttributeData data = KVN_PREPARED(KVNMiscAttributeData);
  uint32_t i;
  if (kvn.KVNMiscAttributeGet(attribute, &data) != KVN_SUCCESS) return;
  for (i = 0; i < data.m_uiSingleAttributesSize; ++i) {
    const KVNMiscSingleAttributeData* value = &data.m_asSingleAttributes[i];
    Indent(depth);
    printf("%s: ", value->m_pcTitle ? value->m_pcTitle : data.m_pcTitle ? data.m_pcTitle : "");
    if (!value->m_pData) printf("\n");
    else if (value->m_eType == kKVNAttributeValueText) printf("%s\n", (const char*)value->m_pData);
    else if (value->m_eType == kKVNAttributeValueReal) printf("%g\n", *(const double*)value->m_pData);
    else printf("%d\n", *(const int32_t*)value->m_pData);
  }
  kvn.KVNMiscAttributeGet(NULL, &data);
}

static void PrintEntity(const char* what, KVNEntityHandle entity, int depth) {
  KVNRootBaseData data = KVN_PREPARED(KVNRootBaseData);
  uint32_t i;
  if (kvn.KVNRootBaseGet(entity, &data) != KVN_SUCCESS) return;
  Indent(depth);
  printf("%s %s", what, data.m_pcName ? data.m_pcName : "without a name");
  printf("\n");
  for (i = 0; i < data.m_uiAttributesSize; ++i) PrintAttribute(data.m_ppAttributes[i], depth + 2);
  kvn.KVNRootBaseGet(NULL, &data);
}

/* --- colours: what an entity shows follows from everything above it, so these are handed down */

static void PrintColor(KVNEntityHandle look, int depth) {
  KVNMiscCascadedAttributesData data = KVN_PREPARED(KVNMiscCascadedAttributesData);
  KVNGraphRgbColorData color = KVN_PREPARED(KVNGraphRgbColorData);
  if (kvn.KVNMiscCascadedAttributesGet(look, &data) == KVN_SUCCESS && !data.m_sStyle.m_bMaterial &&
      kvn.KVNGlobalGetGraphRgbColorData(data.m_sStyle.m_uiRgbColorIndex, &color) == KVN_SUCCESS) {
    Indent(depth);
    printf("colour %.2f %.2f %.2f\n", color.m_dRed, color.m_dGreen, color.m_dBlue);
  }
  kvn.KVNMiscCascadedAttributesGet(NULL, &data);
}

static KVNEntityHandle LookBelow(KVNEntityHandle entity, KVNEntityHandle above) {
  KVNEntityHandle look = NULL;
  kvn.KVNMiscCascadedAttributesCreate(&look);
  kvn.KVNMiscCascadedAttributesPush(look, entity, above);
  return look;
}

/* --- annotations */

static void PrintTolerance(KVNEntityHandle frame, int depth) {
  KVNMDFeatureControlFrameData data = KVN_PREPARED(KVNMDFeatureControlFrameData);
  uint32_t i;
  if (kvn.KVNMDSemanticFeatureControlFrameGet(frame, &data) != KVN_SUCCESS) return;
  for (i = 0; i < data.m_uiRowsSize; ++i) {
    KVNMDFCFDrawingRowData row = KVN_PREPARED(KVNMDFCFDrawingRowData);
    KVNMDFCFToleranceValueData value = KVN_PREPARED(KVNMDFCFToleranceValueData);
    if (kvn.KVNMDFCFDrawingRowGet(data.m_ppRows[i], &row) != KVN_SUCCESS) continue;
    kvn.KVNMDFCFToleranceValueGet(row.m_pToleranceValue, &value);
    Indent(depth);
    printf("characteristic %u within %g\n", row.m_eGeometricCharacteristic, value.m_sValue.m_dValue);
    kvn.KVNMDFCFToleranceValueGet(NULL, &value);
    kvn.KVNMDFCFDrawingRowGet(NULL, &row);
  }
  kvn.KVNMDFeatureControlFrameGet(NULL, &data);
}

static void PrintDimension(KVNEntityHandle value, int depth) {
  KVNMDDimensionValueData data = KVN_PREPARED(KVNMDDimensionValueData);
  if (kvn.KVNMDDimensionValueGet(value, &data) != KVN_SUCCESS) return;
  Indent(depth);
  printf("%g, tolerances %g and %g\n", data.m_dValue, data.m_dUpperTolerance, data.m_dLowerTolerance);
  kvn.KVNMDDimensionValueGet(NULL, &data);
}

static void PrintMarkup(KVNEntityHandle markup, int depth) {
  KVNMarkupTextData text = KVN_PREPARED(KVNMarkupTextData);
  KVNMarkupDimensionData dimension = KVN_PREPARED(KVNMarkupDimensionData);
  KVNMarkupGDTData gdt = KVN_PREPARED(KVNMarkupGDTData);
  uint32_t i;
  PrintEntity("annotation", markup, depth);
  /* At most one of these fits. The others refuse the markup. */
  if (kvn.KVNMarkupTextGet(markup, &text) == KVN_SUCCESS)
    for (i = 0; i < text.m_uiTextsSize; ++i) {
      Indent(depth + 1);
      printf("\"%s\"\n", text.m_ppcTexts[i]);
    }
  kvn.KVNMarkupTextGet(NULL, &text);
  if (kvn.KVNMarkupDimensionGet(markup, &dimension) == KVN_SUCCESS)
    PrintDimension(dimension.m_pDimensionValue, depth + 1);
  kvn.KVNMarkupDimensionGet(NULL, &dimension);
  if (kvn.KVNMarkupGDTGet(markup, &gdt) == KVN_SUCCESS)
    for (i = 0; i < gdt.m_uiToleranceSize; ++i) PrintTolerance(gdt.m_ppTolerances[i], depth + 1);
  kvn.KVNMarkupGDTGet(NULL, &gdt);
}

static void PrintAnnotation(KVNEntityHandle annotation, int depth) {
  KVNMkpAnnotationItemData item = KVN_PREPARED(KVNMkpAnnotationItemData);
  KVNMkpAnnotationSetData set = KVN_PREPARED(KVNMkpAnnotationSetData);
  uint32_t i;
  if (kvn.KVNMkpAnnotationItemGet(annotation, &item) == KVN_SUCCESS) PrintMarkup(item.m_pMarkup, depth);
  kvn.KVNMkpAnnotationItemGet(NULL, &item);
  if (kvn.KVNMkpAnnotationSetGet(annotation, &set) == KVN_SUCCESS)
    for (i = 0; i < set.m_uiAnnotationsSize; ++i) PrintAnnotation(set.m_ppAnnotations[i], depth);
  kvn.KVNMkpAnnotationSetGet(NULL, &set);
}

/* --- the tree */

static void PrintPart(KVNEntityHandle part, KVNEntityHandle above, int depth) {
  KVNAsmPartDefinitionData data = KVN_PREPARED(KVNAsmPartDefinitionData);
  KVNEntityHandle look = LookBelow(part, above);
  uint32_t i;
  PrintEntity("part", part, depth);
  if (kvn.KVNAsmPartDefinitionGet(part, &data) == KVN_SUCCESS) {
    for (i = 0; i < data.m_uiRepItemsSize; ++i) {
      KVNEntityHandle item_look = LookBelow(data.m_ppRepItems[i], look);
      PrintEntity("item", data.m_ppRepItems[i], depth);
      PrintColor(item_look, depth + 2);
      kvn.KVNMiscCascadedAttributesDelete(item_look);
    }
    for (i = 0; i < data.m_uiAnnotationsSize; ++i) PrintAnnotation(data.m_ppAnnotations[i], depth);
  }
  kvn.KVNAsmPartDefinitionGet(NULL, &data);
  kvn.KVNMiscCascadedAttributesDelete(look);
}

static void PrintOccurrence(KVNEntityHandle occurrence, KVNEntityHandle above, int depth) {
  KVNAsmProductOccurrenceData data = KVN_PREPARED(KVNAsmProductOccurrenceData);
  KVNEntityHandle look = LookBelow(occurrence, above), source = occurrence;
  uint32_t i;
  PrintEntity("product", occurrence, depth);
  /* What an occurrence lacks, its prototype has; children come from there by themselves. */
  while (kvn.KVNAsmProductOccurrenceGet(source, &data) == KVN_SUCCESS && !data.m_pPartDefinition && data.m_pPrototype) {
    source = data.m_pPrototype;
    PrintEntity("prototype", source, depth + 1);
    kvn.KVNAsmProductOccurrenceGet(NULL, &data);
  }
  if (data.m_pPartDefinition) PrintPart(data.m_pPartDefinition, look, depth + 1);
  kvn.KVNAsmProductOccurrenceGet(NULL, &data);
  if (kvn.KVNAsmProductOccurrenceGet(occurrence, &data) == KVN_SUCCESS) {
    for (i = 0; i < data.m_uiAnnotationsSize; ++i) PrintAnnotation(data.m_ppAnnotations[i], depth + 1);
    for (i = 0; i < data.m_uiChildrenSize; ++i) PrintOccurrence(data.m_ppChildren[i], look, depth + 1);
    /* What comes from a file of its own. */
    if (data.m_pExternalData) PrintOccurrence(data.m_pExternalData, look, depth + 1);
  }
  kvn.KVNAsmProductOccurrenceGet(NULL, &data);
  kvn.KVNMiscCascadedAttributesDelete(look);
}

int main(int count, char** arguments) {
  const KVNRWParamsLoadData parameters = KVNReadEverything();
  KVNAsmModelFileData data = KVN_PREPARED(KVNAsmModelFileData);
  KVNEntityHandle model = NULL;
  KVNResultCode code;
  uint32_t i;
  if (count != 2 || KVNLoadInterface(&kvn, KVNGetProcAddress, KVN_PLAIN) != 0) return 2;
  kvn.KVNDllInitialize(KVN_MAJOR_VERSION, KVN_MINOR_VERSION);
  code = kvn.KVNAsmModelFileLoadFromFile(arguments[1], &parameters, &model);
  if (!model) {
    fprintf(stderr, "%s: %s\n", arguments[1], kvn.KVNMiscGetErrorMsg(code));
    return 1;
  }
  if (kvn.KVNAsmModelFileGet(model, &data) == KVN_SUCCESS) {
    printf("1 unit = %g mm\n", data.m_dUnit);
    for (i = 0; i < data.m_uiProductOccurrencesSize; ++i) PrintOccurrence(data.m_ppProductOccurrences[i], NULL, 0);
  }
  kvn.KVNAsmModelFileGet(NULL, &data);
  kvn.KVNAsmModelFileDelete(model);
  return kvn.KVNDllTerminate() == KVN_SUCCESS ? 0 : 1;
}
