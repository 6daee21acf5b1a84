// The computed model tree.
#include <kvnlibs/assembly.h>
#include <kvnlibs/mesh.h>

#include "kernel/model/items.h"
#include "kernel/model/model_tree.h"
#include "model/graphics_data.h"

using namespace kvn;
using kernel::ModelTree;
using kernel::TreeNode;

namespace {

KVNResultCode GetTransformation(KVNEntityHandle node, KVNEntityHandle* transformation,
                                kernel::Transformation* (*find)(TreeNode&)) {
  return Enter([&] {
    if (!node) return;
    auto& object = Need<TreeNode>(node);
    Require(transformation, KVN_INVALID_ENTITY_NULL);
    *transformation = HandleOf(find(object));
  });
}

}  // namespace

KVNResultCode KVNTreeCompute(KVNEntityHandle model_file, KVNEntityHandle* tree,
                             const KVNTreeComputeParametersData* parameters) {
  return RunGuarded([&] {
    if (!model_file) {
      if (!tree || !*tree) return;
      delete &Need<ModelTree>(*tree);
      *tree = nullptr;
      return;
    }
    Require(!parameters || SizesMatch(*parameters), KVN_INVALID_DATA_STRUCT_SIZE);
    auto& file = Need<kernel::ModelFile>(model_file);
    Require(tree, KVN_INVALID_ENTITY_NULL);
    Require(!file.roots.empty(), KVN_MODELFILE_INCONSISTENT_EMPTY);
    *tree = HandleOf(new ModelTree(file));
  });
}

KVNResultCode KVNTreeGetRootNode(KVNEntityHandle tree, KVNEntityHandle* node) {
  return RunGuarded([&] {
    const auto& object = Need<ModelTree>(tree);
    Require(node, KVN_INVALID_ENTITY_NULL);
    *node = HandleOf(&object.root());
  });
}

KVNResultCode KVNTreeNodeGetParent(KVNEntityHandle tree, KVNEntityHandle node, KVNEntityHandle* parent) {
  return Enter([&] {
    if (!tree || !node || !parent) return;
    const auto& object = Need<TreeNode>(node);
    *parent = Need<ModelTree>(tree).Contains(object) ? HandleOf(object.parent()) : nullptr;
  });
}

KVNResultCode KVNTreeNodeGetChildren(KVNEntityHandle tree, KVNEntityHandle node, uint32_t* count,
                                     KVNEntityHandle** children) {
  return Enter([&] {
    if (!tree || !node) {
      if (!children || !*children) return;
      FreeAllocated(std::exchange(*children, nullptr));
      if (count) *count = 0;
      return;
    }
    const auto& object = Need<TreeNode>(node);
    Require(Need<ModelTree>(tree).Contains(object) && object.entity() && count && children, KVN_INVALID_DATA);
    *count = 0;
    if (!object.children().empty()) CopyHandles(object.children(), *children, *count);
  });
}

KVNResultCode KVNTreeNodeGetEntity(KVNEntityHandle node, KVNEntityHandle* entity) {
  return Enter([&] {
    const auto& object = Need<TreeNode>(node);
    Require(entity, KVN_INVALID_ENTITY_NULL);
    *entity = HandleOf(object.entity());
    return *entity ? KVN_SUCCESS : KVN_ERROR;
  });
}

KVNResultCode KVNTreeNodeGetName(KVNEntityHandle node, char** name) {
  return Enter([&] {
    if (!node) {
      if (name) FreeAllocated(std::exchange(*name, nullptr));
      return;
    }
    const auto& object = Need<TreeNode>(node);
    Require(name, KVN_INVALID_ENTITY_NULL);
    if (!object.name().empty()) *name = CopyText(object.name());
  });
}

KVNResultCode KVNTreeNodeGetTransformation(KVNEntityHandle node, KVNEntityHandle* transformation) {
  return GetTransformation(node, transformation, [](TreeNode& node) { return node.transformation(); });
}

KVNResultCode KVNTreeNodeGetNetTransformation(KVNEntityHandle node, KVNEntityHandle* transformation) {
  return GetTransformation(node, transformation, [](TreeNode& node) { return node.NetTransformation(); });
}

KVNResultCode KVNTreeNodeGetNetVisibility(KVNEntityHandle node, uint8_t* visible) {
  return Enter([&] {
    const auto& object = Need<TreeNode>(node);
    Require(visible, KVN_INVALID_ENTITY_NULL);
    *visible = object.appearance().IsVisible();
  });
}

KVNResultCode KVNTreeNodeGetNetStyle(KVNEntityHandle node, KVNGraphStyleData* style) {
  return Enter([&] {
    CheckData(style);
    const auto& object = Need<TreeNode>(node);
    Require(object.appearance().style != kernel::Style(), KVN_ERROR);
    *style = ToHost(object.appearance().style);
  });
}

KVNResultCode KVNTreeNodeGetGeometry(KVNEntityHandle tree, KVNEntityHandle node, uint8_t apply_net_transformation,
                                     KVNMeshData* mesh, const KVNMeshOptionsData* options) {
  return Enter([&] {
    if (!tree || !node) return KVNRiComputeMesh(nullptr, nullptr, mesh, options);
    const auto& object = Need<TreeNode>(node);
    Require(Need<ModelTree>(tree).Contains(object), KVN_INVALID_ENTITY_TYPE);
    Require(kernel::Is<kernel::RepresentationItem>(object.entity()), KVN_INVALID_ENTITY_TYPE);
    // The item's own coordinate system is part of its mesh.
    const double* const placement = apply_net_transformation == 1 ? object.parent()->placement().m.data() : nullptr;
    return KVNRiComputeMesh(HandleOf(object.entity()), placement, mesh, options);
  });
}
