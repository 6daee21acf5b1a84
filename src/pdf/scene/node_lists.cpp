// The nodes of a model as lists: with the attributes of each, or the whole scene that a viewer shows.
#include "kernel/walk/node_list.h"

#include <kvnlibs/pdf_nodes.h>

#include <unordered_map>

#include "frame/convert.h"
#include "frame/prc_helpers.h"
#include "kernel/model/model_file.h"
#include "kernel/walk/node_attributes.h"

namespace kvn {

template <>
inline constexpr std::tuple kAllocated<KVNPDFNodeAttributeData>{&KVNPDFNodeAttributeData::m_pcTitle,
                                                                &KVNPDFNodeAttributeData::m_pcValue};
template <>
inline constexpr std::tuple kAllocated<KVNPDFModelFileNode>{
    &KVNPDFModelFileNode::m_pcNodeName, &KVNPDFModelFileNode::m_pcName, &KVNPDFModelFileNode::m_pcOriginalFilePathName,
    &KVNPDFModelFileNode::m_pcFilePathName,
    Elements{&KVNPDFModelFileNode::m_uiAttributesSize, &KVNPDFModelFileNode::m_ppAttributes}};
template <>
inline constexpr std::tuple kAllocated<KVNPDFModelFileNodes>{
    Elements{&KVNPDFModelFileNodes::m_uiNodesSize, &KVNPDFModelFileNodes::m_ppNodes}};
template <>
inline constexpr std::tuple kAllocated<KVNPDFModelFileNodeData>{
    &KVNPDFModelFileNodeData::m_pcName, &KVNPDFModelFileNodeData::m_pcOriginalFilePathName,
    &KVNPDFModelFileNodeData::m_pcFilePathName,
    Elements{&KVNPDFModelFileNodeData::m_uiAttributesSize, &KVNPDFModelFileNodeData::m_ppAttributes}};
template <>
inline constexpr std::tuple kAllocated<KVNPDFModelFileNodesData>{
    Elements{&KVNPDFModelFileNodesData::m_uiNodesSize, &KVNPDFModelFileNodesData::m_ppNodes}};

namespace {

using kernel::ListedNode;
using kernel::ModelFile;
using kernel::NodeAttributes;

void Fill(const NodeAttributes::Row& row, KVNPDFNodeAttributeData& attribute) {
  attribute.m_pcTitle = CopyText(row.title);
  attribute.m_pcValue = CopyText(row.value);
  attribute.m_bFromModel = !row.is_computed;
}

void Fill(const NodeAttributes& source, KVNPDFModelFileNode& node) {
  node.m_pEntity = HandleOf(source.entity);
  node.m_iParentIndex = -1;
  node.m_uiKind = source.kind;
  node.m_pcNodeName = CopyText(source.node);
  node.m_pcName = CopyText(source.name);
  node.m_pcOriginalFilePathName = CopyText(source.original_file);
  node.m_pcFilePathName = CopyText(source.file);
  FillBlocks(source.rows, node.m_ppAttributes, node.m_uiAttributesSize, [](auto& row, auto& data) { Fill(row, data); });
}

void Fill(const ListedNode& source, KVNPDFModelFileNodeData& node) {
  node.m_pEntity = HandleOf(source.entity);
  node.m_iParentIndex = node.m_iFatherIndex = static_cast<int32_t>(source.parent);  // none is -1
  node.m_uiChildIndex = source.child_index;
  node.m_uiKind = source.kind;
  node.m_pcName = CopyText(source.name);
  node.m_pcOriginalFilePathName = CopyText(source.original_file);
  node.m_pcFilePathName = CopyText(source.file);
  node.m_bVisible = source.is_visible;
  node.m_bIsMaterial = source.has_material;
  node.m_uiStyleIndex = source.style;
  if (source.has_tessellation) return;
  const NodeAttributes::Row rows[] = {{"PDF NODE", "NO TESS", true}};
  FillBlocks(rows, node.m_ppAttributes, node.m_uiAttributesSize, [](auto& row, auto& data) { Fill(row, data); });
}

template <class List, class Nodes>
Block<List> ToHost(const Nodes& nodes) {
  Block<List> list(AllocateArray<List>(1));
  FillBlocks(nodes, list->m_ppNodes, list->m_uiNodesSize, [](auto& node, auto& data) { Fill(node, data); });
  return list;
}

template <class Helper>
KVNResultCode GetScene(KVNEntityHandle model_file, const Helper* helper, KVNPDFModelFileNodesData** nodes) {
  return Enter([&] {
    auto& model = Need<ModelFile>(model_file);
    Require(nodes, KVN_INVALID_OUTPUT_NULL);
    const PrcHelper* const found = FindHelper(helper);
    *nodes = ToHost<KVNPDFModelFileNodesData>(ListNodes(model, found ? &found->names : nullptr, false)).release();
  });
}

}  // namespace
}  // namespace kvn

using namespace kvn;

KVNResultCode KVNPDFGetModelFileNodes(KVNEntityHandle model_file, const KVNRWParamsPrcWriteHelper* helper,
                                      KVNPDFModelFileNodes** nodes) {
  return Enter([&] {
    Require(nodes, KVN_INVALID_ENTITY_NULL);
    if (!model_file) {
      Require(*nodes, KVN_INVALID_ENTITY_NULL);
      ReleaseBlock()(std::exchange(*nodes, nullptr));
      return;
    }
    const PrcHelper* const found = FindHelper(helper);
    const std::vector<NodeAttributes> listed =
        AttributesOf(Need<ModelFile>(model_file), found ? &found->names : nullptr, true);
    auto list = ToHost<KVNPDFModelFileNodes>(listed);
    // Occurrences that several borrow are there once for each use, and their items behind them.
    std::unordered_map<const void*, int32_t> places;
    for (size_t i = 0; i < listed.size(); ++i) {
      places[listed[i].entity] = static_cast<int32_t>(i);
      if (const auto place = places.find(listed[i].father); place != places.end())
        list->m_ppNodes[i]->m_iParentIndex = place->second;
    }
    *nodes = list.release();
  });
}

KVNResultCode KVNPDFGetModelFileNodesFromRead(KVNEntityHandle model_file, const KVNRWParamsPrcReadHelper* helper,
                                              KVNPDFModelFileNodesData** nodes) {
  return GetScene(model_file, helper, nodes);
}

KVNResultCode KVNPDFGetModelFileNodesFromWrite(KVNEntityHandle model_file, const KVNRWParamsPrcWriteHelper* helper,
                                               KVNPDFModelFileNodesData** nodes) {
  return GetScene(model_file, helper, nodes);
}

KVNResultCode KVNPDFFreeModelFileNodes(KVNPDFModelFileNodesData* nodes) {
  return Enter([&] { ReleaseBlock()(nodes); });
}
