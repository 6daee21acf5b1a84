#include "kernel/model/model_tree.h"

#include "kernel/model/items.h"
#include "kernel/model/part_definition.h"
#include "kernel/model/product_occurrence.h"

namespace kvn::kernel {

const std::string& TreeNode::name() const {
  static const std::string kNone;
  const Entity* const entity = entity_.get();
  if (!entity) return kNone;
  const auto* const occurrence = As<ProductOccurrence>(entity);
  return occurrence ? occurrence->ShownName() : entity->name();
}

Transformation* TreeNode::NetTransformation() {
  if (!net_transformation_ && !placement().IsIdentity()) net_transformation_ = MakeTransformation(placement());
  return net_transformation_.get();
}

ModelTree::ModelTree(ModelFile& file) {
  Add(file, nullptr);
  for (size_t i = 0; i < nodes_.size(); ++i) AddBelow(*nodes_[i]);
}

bool ModelTree::Contains(const TreeNode& node) const {
  const TreeNode* top = &node;
  while (top->parent()) top = top->parent();
  return top == &root();
}

void ModelTree::Add(Entity& entity, TreeNode* parent) {
  TreeNode& node = *nodes_.emplace_back(Make<TreeNode>());
  node.entity_ = &entity;
  node.parent_ = parent;
  if (!parent) return;
  parent->children_.push_back(&node);
  const auto* const graphic = As<GraphicEntity>(&entity);
  node.place_ = graphic ? parent->place_.Below(*graphic) : parent->place_;
  Transformation* const location = LocationOf(entity);
  node.transformation_ = location;
  const Matrix4x4 placement = graphic ? Place().Below(*graphic).placement : Matrix4x4();
  if (!location || location->ToMatrix() == placement) return;
  node.own_transformation_ = MakeTransformation(placement);
  node.transformation_ = node.own_transformation_.get();
}

void ModelTree::AddBelow(TreeNode& node) {
  Entity* const entity = node.entity();
  if (const auto* file = As<ModelFile>(entity)) {
    for (const auto& root : file->roots) Add(*root, &node);
  } else if (const auto* occurrence = As<ProductOccurrence>(entity)) {
    if (PartDefinition* part = occurrence->InheritedPart()) Add(*part, &node);
    for (ProductOccurrence* component : occurrence->Components()) Add(*component, &node);
  } else if (const auto* part = As<PartDefinition>(entity)) {
    for (const auto& item : part->items) Add(*item, &node);
  } else if (const auto* set = As<ItemSet>(entity)) {
    for (const auto& item : set->items()) Add(*item, &node);
  }
}

}  // namespace kvn::kernel
