// A model file as a tree: one node for each entity at each of its places, with what holds there.
//
// What an occurrence borrows from its prototype or external data stands below it like its own.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "kernel/model/model_file.h"
#include "kernel/model/place.h"
#include "kernel/model/transformation.h"

namespace kvn::kernel {

class TreeNode final : public Of<Object, Kind::TreeNode> {
 public:
  Entity* entity() const { return entity_.get(); }  // null once it is gone
  TreeNode* parent() const { return parent_; }
  const std::vector<TreeNode*>& children() const { return children_; }
  const std::string& name() const;

  const Appearance& appearance() const { return place_.appearance; }
  // From here to the coordinates of the model file.
  const Matrix4x4& placement() const { return place_.placement; }
  // The same as entities; null where nothing is transformed.
  Transformation* transformation() const { return transformation_.get(); }
  Transformation* NetTransformation();

 private:
  friend class ModelTree;

  Weak<Entity> entity_;
  TreeNode* parent_ = nullptr;
  std::vector<TreeNode*> children_;
  Place place_;
  Weak<Transformation> transformation_;
  Ref<Transformation> own_transformation_;  // where no single one of the entity says it
  Ref<Transformation> net_transformation_;  // made on demand
};

class ModelTree final : public Of<Object, Kind::ModelTree> {
 public:
  explicit ModelTree(ModelFile& file);

  TreeNode& root() const { return *nodes_.front(); }
  bool Contains(const TreeNode& node) const;

 private:
  void Add(Entity& entity, TreeNode* parent);
  void AddBelow(TreeNode& node);

  std::vector<Ref<TreeNode>> nodes_;  // parents before their children
};

}  // namespace kvn::kernel
