// Bills of materials and attributes, as hosts get them.
#include <kvnlibs/pdf_nodes.h>

#include "frame/convert.h"
#include "frame/prc_helpers.h"
#include "kernel/walk/node_attributes.h"

namespace kvn {
namespace {

using kernel::BomRow;
using kernel::ModelFile;
using kernel::NodeAttributes;

template <class Helper>
const kernel::NodeNames* NamesOf(const Helper* helper) {
  const PrcHelper* const found = FindHelper(helper);
  return found ? &found->names : nullptr;
}

// Both arrays of a bill.
struct Bill {
  int32_t row_count = 0, node_list_count = 0;
  KVNPDFBOMInfoElementInfo* rows = nullptr;
  KVNPDFBOMInfoNodesReferences* nodes = nullptr;
};

}  // namespace

template <>
inline constexpr std::tuple kAllocated<KVNPDFBOMInfoElementInfo>{&KVNPDFBOMInfoElementInfo::m_pcName};
template <>
inline constexpr std::tuple kAllocated<KVNPDFBOMInfoNodesReferences>{
    Elements{&KVNPDFBOMInfoNodesReferences::m_uiNbNodeNames, &KVNPDFBOMInfoNodesReferences::m_ppcNodeNames}};
template <>
inline constexpr std::tuple kAllocated<Bill>{Elements{&Bill::row_count, &Bill::rows},
                                             Elements{&Bill::node_list_count, &Bill::nodes}};
template <>
inline constexpr std::tuple kAllocated<KVNPDFAttributeInfo>{&KVNPDFAttributeInfo::m_pcTitle,
                                                            &KVNPDFAttributeInfo::m_pcValue};
template <>
inline constexpr std::tuple kAllocated<KVNPDFNodeAttributesInfo>{
    &KVNPDFNodeAttributesInfo::m_pcName, &KVNPDFNodeAttributesInfo::m_pcOriginalFilePathName,
    &KVNPDFNodeAttributesInfo::m_pcFilePathName, &KVNPDFNodeAttributesInfo::m_pcNodeName,
    Elements{&KVNPDFNodeAttributesInfo::m_uiAttributesSize, &KVNPDFNodeAttributesInfo::m_ppAttributes}};
template <>
inline constexpr std::tuple kAllocated<KVNPDFModelFileAttributesInfo>{
    Elements{&KVNPDFModelFileAttributesInfo::m_uiElementsSize, &KVNPDFModelFileAttributesInfo::m_ppcNodeNames},
    Elements{&KVNPDFModelFileAttributesInfo::m_uiElementsSize, &KVNPDFModelFileAttributesInfo::m_ppElements},
    &KVNPDFModelFileAttributesInfo::m_ppListedElements};

namespace {

KVNResultCode ReleaseBill(Bill bill) {
  return Enter([&] { Release(bill); });
}

template <class List>
KVNResultCode GetBill(KVNEntityHandle model, uint32_t* row_count, KVNPDFBOMInfoElementInfo** rows,
                      KVNPDFBOMInfoNodesReferences** nodes, List&& list) {
  return Enter([&] {
    auto& model_file = Need<ModelFile>(model);
    Require(row_count && rows && nodes, KVN_INVALID_OUTPUT_NULL);
    const std::vector<BomRow> listed = list(model_file);
    Bill bill;
    const KVNResultCode code = RunGuarded([&] {
      CopyArray(listed, bill.rows, bill.row_count, [](const BomRow& row) {
        return KVNPDFBOMInfoElementInfo{0, CopyText(row.name), row.level};
      });
      CopyArray(listed, bill.nodes, bill.node_list_count, [](const BomRow& row) {
        KVNPDFBOMInfoNodesReferences references{};
        CopyTexts(row.nodes, references.m_ppcNodeNames, references.m_uiNbNodeNames);
        return references;
      });
    });
    if (code != KVN_SUCCESS) return Release(bill), code;
    *row_count = static_cast<uint32_t>(bill.row_count);
    *rows = bill.rows;
    *nodes = bill.nodes;
    return code;
  });
}

// --- attributes

// What is made on the way hangs on the info at once, so that a failure releases it.
void Fill(const NodeAttributes& node, KVNPDFNodeAttributesInfo& element) {
  element.m_pcName = CopyText(node.name);
  element.m_pcOriginalFilePathName = CopyText(node.original_file);
  element.m_pcFilePathName = CopyText(node.file);
  element.m_pcNodeName = CopyText(node.node);
  element.m_bIsRepresentationItem = node.kind == NodeAttributes::Item;
  element.m_bIsMarkup = node.kind == NodeAttributes::Markup;
  element.m_bIsListed = element.m_bIsMarkup || (node.kind == NodeAttributes::Occurrence && node.in_configuration);
  FillBlocks(node.rows, element.m_ppAttributes, element.m_uiAttributesSize,
             [](const NodeAttributes::Row& row, KVNPDFAttributeInfo& attribute) {
               attribute.m_pcTitle = CopyText(row.title);
               attribute.m_pcValue = CopyText(row.value);
               attribute.m_bFromModel = !row.is_computed;
             });
}

void Fill(const std::vector<NodeAttributes>& nodes, KVNPDFModelFileAttributesInfo& info) {
  info.m_ppcNodeNames = AllocateArray<char*>(nodes.size());
  info.m_ppElements = AllocateArray<KVNPDFNodeAttributesInfo*>(nodes.size());
  info.m_ppListedElements = AllocateArray<KVNPDFNodeAttributesInfo*>(nodes.size());
  info.m_uiElementsSize = static_cast<uint32_t>(nodes.size());
  for (size_t i = 0; i < nodes.size(); ++i) {
    info.m_ppcNodeNames[i] = CopyText(nodes[i].node);
    KVNPDFNodeAttributesInfo& element = *(info.m_ppElements[i] = AllocateArray<KVNPDFNodeAttributesInfo>(1));
    Fill(nodes[i], element);
    if (element.m_uiAttributesSize == 0 || !(element.m_bIsMarkup || nodes[i].in_configuration)) continue;
    info.m_ppListedElements[info.m_uiListedElementsSize++] = &element;
    info.m_uiListedAttributesSize += element.m_uiAttributesSize;
  }
  if (nodes.empty()) return;
  info.m_pRoot = info.m_ppElements[0];
  info.m_pRoot->m_bIsRoot = 1;
}

Block<KVNPDFModelFileAttributesInfo> ToHost(const std::vector<NodeAttributes>& nodes) {
  Block<KVNPDFModelFileAttributesInfo> info(AllocateArray<KVNPDFModelFileAttributesInfo>(1));
  Fill(nodes, *info);
  return info;
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNPDFGetBOMInfo(KVNEntityHandle model_file, const KVNRWParamsPrcWriteHelper* helper, uint8_t mode,
                               uint32_t* row_count, KVNPDFBOMInfoElementInfo** rows,
                               KVNPDFBOMInfoNodesReferences** nodes) {
  return GetBill(model_file, row_count, rows, nodes, [&](ModelFile& model) {
    return mode == kKVNPDFBOMParts      ? ListParts(model, NamesOf(helper))
           : mode == kKVNPDFBOMAssembly ? ListComponents(model, NamesOf(helper))
                                        : std::vector<BomRow>();
  });
}

KVNResultCode KVNPDFGetBOMInfoFromRead(KVNEntityHandle model_file, const KVNRWParamsPrcReadHelper* helper, uint8_t mode,
                                       uint32_t* row_count, KVNPDFBOMInfoElementInfo** rows,
                                       KVNPDFBOMInfoNodesReferences** nodes) {
  return GetBill(model_file, row_count, rows, nodes, [&](ModelFile& model) {
    return mode == kKVNPDFBOMParts ? ListParts(model, NamesOf(helper)) : ListOccurrences(model, NamesOf(helper));
  });
}

KVNResultCode KVNPDFFreeBOMInfo(int32_t row_count, KVNPDFBOMInfoElementInfo* rows,
                                KVNPDFBOMInfoNodesReferences* nodes) {
  return ReleaseBill({row_count, row_count, rows, nodes});
}

KVNResultCode KVNPDFFreeBOMInfoElementInfo(int32_t row_count, KVNPDFBOMInfoElementInfo* rows) {
  return ReleaseBill({row_count, 0, rows, nullptr});
}

KVNResultCode KVNPDFFreeBOMInfoNodesReferences(int32_t row_count, KVNPDFBOMInfoNodesReferences* nodes) {
  return ReleaseBill({0, row_count, nullptr, nodes});
}

KVNResultCode KVNPDFGetModelFileAttributesInfo(KVNEntityHandle model_file,
                                               const KVNRWParamsPrcWriteHelper* write_helper,
                                               const KVNRWParamsPrcReadHelper* read_helper,
                                               KVNPDFModelFileAttributesInfo** first,
                                               KVNPDFModelFileAttributesInfo** second) {
  return Enter([&] {
    auto& model = Need<ModelFile>(model_file);
    Require(first && second, KVN_INVALID_OUTPUT_NULL);
    const kernel::NodeNames* const names = write_helper ? NamesOf(write_helper) : NamesOf(read_helper);
    const std::vector<NodeAttributes> nodes = AttributesWithBills(model, names);
    auto one = ToHost(nodes), other = ToHost(nodes);
    *first = one.release();
    *second = other.release();
  });
}

KVNResultCode KVNPDFGetModelFilePMIAttributesInfo(KVNEntityHandle model_file,
                                                  const KVNRWParamsPrcWriteHelper* write_helper,
                                                  const KVNRWParamsPrcReadHelper* read_helper,
                                                  KVNPDFModelFileAttributesInfo** info) {
  return Enter([&] {
    auto& model = Need<ModelFile>(model_file);
    Require(info, KVN_INVALID_OUTPUT_NULL);
    const kernel::NodeNames* const names = write_helper ? NamesOf(write_helper) : NamesOf(read_helper);
    *info = ToHost(AttributesOf(model, names, true)).release();
  });
}

KVNResultCode KVNPDFFreeModelFileAttributesInfo(KVNPDFModelFileAttributesInfo* info) {
  return Enter([&] { ReleaseBlock()(info); });
}
