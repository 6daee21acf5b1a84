// Bills of materials and attributes, as hosts get them.
#include <kvnlibs/pdf_nodes.h>

#include "frame/codes.h"
#include "frame/convert.h"
#include "io/prc_helpers.h"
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

namespace {

KVNResultCode ReleaseBill(Bill bill) {
  return Enter([&] { Release(bill); });
}

template <class List>
KVNResultCode GetBill(KVNEntityHandle model, uint32_t* row_count, KVNPDFBOMInfoElementInfo** rows,
                      KVNPDFBOMInfoNodesReferences** nodes, List&& list) {
  return Enter([&] {
    auto& model_file = Need<ModelFile>(model);
    Require(row_count && rows && nodes, kOutputNull);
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

void Free(KVNPDFNodeAttributesInfo* element) {
  if (!element) return;
  for (uint32_t i = 0; element->m_ppAttributes && i < element->m_uiAttributesSize; ++i) {
    KVNPDFAttributeInfo* const attribute = element->m_ppAttributes[i];
    if (attribute) FreeAllocated(attribute->m_pcTitle), FreeAllocated(attribute->m_pcValue);
    FreeAllocated(attribute);
  }
  for (void* const block :
       {static_cast<void*>(element->m_pcName), static_cast<void*>(element->m_pcOriginalFilePathName),
        static_cast<void*>(element->m_pcFilePathName), static_cast<void*>(element->m_pcNodeName),
        static_cast<void*>(element->m_ppAttributes), static_cast<void*>(element)})
    FreeAllocated(block);
}

void Free(KVNPDFModelFileAttributesInfo* info) {
  if (!info) return;
  for (uint32_t i = 0; i < info->m_uiElementsSize; ++i) {
    if (info->m_ppcNodeNames) FreeAllocated(info->m_ppcNodeNames[i]);
    if (info->m_ppElements) Free(info->m_ppElements[i]);
  }
  FreeAllocated(info->m_ppcNodeNames);
  FreeAllocated(info->m_ppElements);
  FreeAllocated(info->m_ppListedElements);
  FreeAllocated(info);
}

// What is made on the way hangs on the info at once, so that a failure releases it.
void Fill(const NodeAttributes& node, KVNPDFNodeAttributesInfo& element) {
  element.m_pcName = CopyText(node.name);
  element.m_pcOriginalFilePathName = CopyText(node.original_file);
  element.m_pcFilePathName = CopyText(node.file);
  element.m_pcNodeName = CopyText(node.node);
  element.m_bIsRepresentationItem = node.kind == NodeAttributes::Item;
  element.m_bIsMarkup = node.kind == NodeAttributes::Markup;
  element.m_bIsListed = element.m_bIsMarkup || (node.kind == NodeAttributes::Occurrence && node.in_configuration);
  element.m_ppAttributes = AllocateArray<KVNPDFAttributeInfo*>(node.rows.size());
  element.m_uiAttributesSize = static_cast<uint32_t>(node.rows.size());
  for (size_t i = 0; i < node.rows.size(); ++i) {
    KVNPDFAttributeInfo& attribute = *(element.m_ppAttributes[i] = AllocateArray<KVNPDFAttributeInfo>(1));
    attribute.m_pcTitle = CopyText(node.rows[i].title);
    attribute.m_pcValue = CopyText(node.rows[i].value);
    attribute.m_bFromModel = !node.rows[i].is_computed;
  }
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

struct InfoDeleter {
  void operator()(KVNPDFModelFileAttributesInfo* info) const { Free(info); }
};
using InfoPointer = std::unique_ptr<KVNPDFModelFileAttributesInfo, InfoDeleter>;

InfoPointer ToHost(const std::vector<NodeAttributes>& nodes) {
  InfoPointer info(AllocateArray<KVNPDFModelFileAttributesInfo>(1));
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
    Require(first && second, kOutputNull);
    const kernel::NodeNames* const names = write_helper ? NamesOf(write_helper) : NamesOf(read_helper);
    std::vector<NodeAttributes> nodes = AttributesOf(model, names, false);
    AddComputedRows(ListParts(model, names), nodes);
    AddComputedRows(ListAssembly(model, names), nodes);
    InfoPointer one = ToHost(nodes), other = ToHost(nodes);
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
    Require(info, kOutputNull);
    const kernel::NodeNames* const names = write_helper ? NamesOf(write_helper) : NamesOf(read_helper);
    *info = ToHost(AttributesOf(model, names, true)).release();
  });
}

KVNResultCode KVNPDFFreeModelFileAttributesInfo(KVNPDFModelFileAttributesInfo* info) {
  return Enter([&] { Free(info); });
}
