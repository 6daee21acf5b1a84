// Documents that follow new data, translations and texts.
#include <kvnlibs/pdf_layout.h>

#include "kernel/walk/node_attributes.h"
#include "pdf/call.h"
#include "pdf/layout/components.h"
#include "pdf/layout/translations.h"

using namespace kvn;
using namespace kvn::pdf;

namespace {

using kernel::NodeAttributes;

// As the host got them.
std::vector<NodeAttributes> NodesOf(const KVNPDFModelFileAttributesInfo& info) {
  std::vector<NodeAttributes> nodes;
  for (const KVNPDFNodeAttributesInfo* const element : ArrayOf(info.m_ppElements, info.m_uiElementsSize)) {
    if (!element) continue;
    NodeAttributes& node = nodes.emplace_back();
    node.kind = element->m_bIsMarkup               ? NodeAttributes::Markup
                : element->m_bIsRepresentationItem ? NodeAttributes::Item
                                                   : NodeAttributes::Occurrence;
    node.node = TextFromHost(element->m_pcNodeName);
    node.name = TextFromHost(element->m_pcName);
    node.file = TextFromHost(element->m_pcFilePathName);
    node.original_file = TextFromHost(element->m_pcOriginalFilePathName);
    node.in_configuration = element->m_bIsListed;
    for (const KVNPDFAttributeInfo* const row : ArrayOf(element->m_ppAttributes, element->m_uiAttributesSize))
      if (row) node.rows.push_back({TextFromHost(row->m_pcTitle), TextFromHost(row->m_pcValue), !row->m_bFromModel});
  }
  return nodes;
}

// With what the layout has besides.
SceneData SceneDataOf(const std::vector<NodeAttributes>& nodes, const std::string& uid, const Layout& layout) {
  SceneData scene{uid, TableOf(nodes), TextsOf(nodes)};
  ApplyGivenAttributes(layout.Find(section::kFileAttributes, uid), scene.nodes);
  return scene;
}

}  // namespace

KVNResultCode KVNPDFUpdateDocumentFromXml(KVNPDFDocument document, KVNPDFLayout, int32_t annotation_count,
                                          const char* const* annotation_uids,
                                          const KVNPDFModelFileAttributesInfo* const* attributes,
                                          const char* field_values_file) {
  return Call([&] {
    Document& owner = Need<Document>(document);
    const Layout layout = Layout::Open(owner.file);
    const FieldValues values = ReadFieldValues(TextFromHost(field_values_file));
    std::vector<SceneData> scenes;
    const auto uids = ArrayOf(annotation_uids, std::max(annotation_count, 0));
    const auto infos = ArrayOf(attributes, std::max(annotation_count, 0));
    for (size_t i = 0; i < uids.size(); ++i)
      if (infos[i]) scenes.push_back(SceneDataOf(NodesOf(*infos[i]), TextFromHost(uids[i]), layout));
    CheckWidgets(layout);
    MakeWidgets(owner, layout, scenes, values);
  });
}

KVNResultCode KVNPDFUpdateTextFieldsData(KVNPDDoc document, const char* field_values_file) {
  return Call([&] {
    const Document& owner = Need<Document>(document);
    Require(field_values_file, KVN_INVALID_ENTITY_NULL);
    Require(Layout::IsIn(owner.file), KVNPDF_NO_LAYOUT_DATA);
    const Layout layout = Layout::Open(owner.file);
    FillFields(owner, layout, ReadFieldValues(TextFromHost(field_values_file)));
  });
}

KVNResultCode KVNPDFUpdatePdfTranslationDataFromTrFileContent(const char* annotation_uid, KVNPDFLayout document,
                                                              int32_t file_format, KVNPDFTranslationReportData* report,
                                                              const KVNPDFModelFileAttributesInfo* attributes,
                                                              const char* language_code, const char* file) {
  return Call([&] {
    Require(annotation_uid && document, KVN_INVALID_OUTPUT_NULL);
    constexpr int32_t kTranslations = 2;
    Require(file_format == kTranslations, KVN_LOAD_INVALID_FILE_FORMAT);
    Require(attributes && language_code && file, KVN_INVALID_ENTITY_NULL);
    const std::string uid = TextFromHost(annotation_uid), language = TextFromHost(language_code);
    Layout layout = Layout::Open(Need<Document>(document).file);
    const AttributeTable nodes = SceneDataOf(NodesOf(*attributes), uid, layout).nodes;
    const TranslatedNodes translated = AddTranslations(TextFromHost(file), language, nodes, uid, layout);
    layout.Save();
    if (!report) return;
    report->m_usNodesSize = static_cast<uint16_t>(translated.node_count);
    report->m_usAttributesSize = static_cast<uint16_t>(translated.attribute_count);
    report->m_pcLanguageCode = CopyText(language);
    CopyTexts(translated.attributes, report->m_ppcAttributeNames, report->m_usAttributeNamesSize);
  });
}

KVNResultCode KVNPDFUpdateLabelPdfTranslationDataFromFileContent(KVNPDFLayout document,
                                                                 KVNPDFTranslationReportData* report, const char* file,
                                                                 const char* language_code) {
  return Call([&] {
    Require(document, KVN_INVALID_OUTPUT_NULL);
    Require(file && language_code, KVN_INVALID_ENTITY_NULL);
    Layout layout = Layout::Open(Need<Document>(document).file);
    const size_t count = AddLabelTranslations(TextFromHost(file), TextFromHost(language_code), layout);
    layout.Save();
    if (report) report->m_usLabelsSize = static_cast<uint16_t>(count);
  });
}
