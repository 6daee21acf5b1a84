#include "kernel/walk/node_list.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "kernel/walk/model_walk.h"

namespace kvn::kernel {
namespace {

constexpr std::string_view kMarkups = "3D PMI", kViews = "PRODUCT VIEWS",
                           kAnnotationViews = "PRODUCT VIEWS.ANNOTATIONS VIEWS";

struct TreeNode {
  ListedNode listed;
  TreeNode* parent = nullptr;
  std::vector<TreeNode*> children;
  TreeNode *markups = nullptr, *views = nullptr;  // groups
  TreeNode* annotation_views = nullptr;           // of a group of views
  std::vector<TreeNode*> shown_markups;           // of a view
  bool follows_view = false;                      // a markup that is listed behind the views that show it
};

size_t LastDot(std::string_view name) { return std::min(name.rfind('.'), name.size()); }

// "Bracket.1" has "Bracket.3D PMI.1".
std::string GroupName(const std::string& owner, std::string_view label) {
  if (owner.empty()) return std::string(label);
  return std::string(owner).insert(LastDot(owner), "." + std::string(label));
}

// Some markups are drawn in two pieces, which are nodes of their own. A piece isn't split again.
bool HasTwoPieces(const Markup& markup, std::string_view name) {
  constexpr uint32_t kBlock = 0xe00000;
  const std::string_view text = name.substr(0, LastDot(name));
  if (text.size() > 1 && (text.ends_with(".1") || text.ends_with(".2"))) return false;
  return markup.tessellation && std::any_of(markup.tessellation->codes.begin(), markup.tessellation->codes.end(),
                                            [](uint32_t code) { return (code & kBlock) == kBlock; });
}

class Tree final : public Visitor {
 public:
  Tree(const NodeNames* names, bool with_cameras) : with_cameras_(with_cameras) {
    if (names) names_.emplace(*names);
  }

  using Visitor::Enter;
  using Visitor::Leave;

  bool Enter(ProductOccurrence& occurrence, const Where& where) override {
    outside_ = where.place.appearance;
    if (names_) names_->Enter(occurrence);
    const std::string* const name = NameOf(occurrence, occurrence);
    if (!name || outside_.removed) {
      open_.push_back(&owner());  // what is below it belongs to the node above
      return true;
    }
    TreeNode& node = Add(*name, occurrence, owner(), outside_);
    SetFiles(node, occurrence);
    open_.push_back(&node);
    for (const auto& scene : occurrence.scene_display_parameters) {
      if (!with_cameras_ || !scene->camera || scene->camera->name().empty()) continue;
      TreeNode& camera = Add(scene->camera->name(), *scene->camera, node, outside_);
      camera.listed.kind = ListedNode::Camera;
      SetFiles(camera, occurrence);
    }
    return true;
  }
  void Leave(ProductOccurrence&, const Where&) override { open_.pop_back(); }

  bool Enter(PartDefinition&, const Where& where) override {
    outside_ = where.place.appearance;
    return true;
  }

  bool Enter(RepresentationItem& item, const Where& where) override {
    const Appearance& appearance = where.place.appearance;
    const std::string* const name = NameOf(item, *where.occurrence);
    const bool is_listed = name && !appearance.removed;
    TreeNode* const node = is_listed ? &Add(*name, item, owner(), appearance) : &owner();
    if (is_listed) {
      node->listed.kind = Is<ItemSet>(&item) ? ListedNode::ItemSet : ListedNode::Item;
      node->listed.has_tessellation = !Is<PolyBrepModel>(&item) || item.tessellation();
      SetFiles(*node, *where.occurrence);
    }
    if (!Is<ItemSet>(&item)) return false;
    open_.push_back(node);
    return true;
  }
  void Leave(RepresentationItem&, const Where&) override { open_.pop_back(); }

  bool Enter(Markup& markup, const Where& where) override {
    const std::string* const name = names_ ? NameOf(markup, *where.occurrence) : nullptr;
    if (!name) return false;
    TreeNode& group = Group(owner().markups, kMarkups, owner(), owner());
    const auto [known, is_new] = markups_.try_emplace({&markup, &group});
    if (is_new) known->second = &AddMarkup(*name, markup, group, where.place.appearance);
    TreeNode& node = *known->second;
    if (!view_ || !shown_.insert(&node).second) return false;
    node.follows_view = true;
    view_->shown_markups.push_back(&node);
    return false;
  }

  bool Enter(View& view, const Where& where) override {
    const std::string* const name = names_ ? NameOf(view, *where.occurrence) : nullptr;
    if (!name || outside_.removed || (view.graphics() && view.graphics()->behaviour & GraphicsBehaviourRemoved))
      return true;
    TreeNode* group = &Group(owner().views, kViews, owner(), owner());
    if (view.is_annotation_view) group = &Group(group->annotation_views, kAnnotationViews, *group, owner());
    view_ = &Add(*name, view, *group, outside_);
    shown_.clear();
    if (view.is_annotation_view && !view.annotations.empty()) view_->listed.kind = ListedNode::Markup;

    TreeNode& camera = NewNode(name->substr(0, LastDot(*name)), root_);
    camera.listed.kind = ListedNode::Camera;
    if (view.scene_display_parameters) camera.listed.entity = view.scene_display_parameters->camera.get();
    cameras_.push_back(&camera);
    return true;
  }
  void Leave(View&, const Where&) override { view_ = nullptr; }

  std::vector<ListedNode> List() {
    const std::vector<TreeNode*> order = Order();
    std::unordered_map<const TreeNode*, uint32_t> places;
    for (uint32_t i = 0; i < order.size(); ++i) places.try_emplace(order[i], i);
    NumberChildren(places);
    std::vector<ListedNode> list;
    list.reserve(order.size());
    for (const TreeNode* node : order) {
      list.push_back(node->listed);
      if (node->parent) list.back().parent = places.at(node->parent);
    }
    return list;
  }

 private:
  TreeNode& owner() { return *open_.back(); }

  const std::string* NameOf(const Entity& entity, const ProductOccurrence& occurrence) const {
    if (!names_) return &entity.name();
    const NodeNames::Node* const node = names_->Find(entity, occurrence);
    return node ? &node->name : nullptr;
  }

  // --- making nodes

  TreeNode& NewNode(std::string name, TreeNode& parent) {
    TreeNode& node = nodes_.emplace_back();
    node.listed.name = std::move(name);
    node.parent = &parent;
    return node;
  }

  TreeNode& Add(const std::string& name, Entity& entity, TreeNode& parent, const Appearance& appearance) {
    TreeNode& node = NewNode(name, parent);
    node.listed.entity = &entity;
    node.listed.is_visible = appearance.show;
    node.listed.has_material = appearance.style.has_material;
    node.listed.style = appearance.style.color;
    // The index of a colour is that of its first component.
    if (!node.listed.has_material && node.listed.style != kNoIndex) node.listed.style /= 3;
    parent.children.push_back(&node);
    return node;
  }

  // Made when it is needed first, in the place where its parent keeps it.
  TreeNode& Group(TreeNode*& place, std::string_view label, TreeNode& parent, const TreeNode& owner) {
    if (place) return *place;
    place = &NewNode(GroupName(owner.listed.name, label), parent);
    place->listed.is_visible = owner.listed.is_visible;
    return *place;
  }

  TreeNode& AddMarkup(const std::string& name, Markup& markup, TreeNode& group, const Appearance& appearance) {
    TreeNode& node = Add(name, markup, group, appearance);
    node.listed.kind = ListedNode::Markup;
    node.listed.has_tessellation =
        (markup.tessellation && !markup.tessellation->coordinates.empty()) || !markup.leaders.empty();
    if (!HasTwoPieces(markup, name)) return node;
    for (const char* number : {".1", ".2"}) {
      std::string piece = name;
      piece.insert(LastDot(piece), number);
      Add(piece, markup, node, appearance).listed.kind = ListedNode::Markup;
    }
    return node;
  }

  static void SetFiles(TreeNode& node, const ProductOccurrence& occurrence) {
    const ProductInformation* const source = occurrence.information();
    if (source) node.listed.file = source->file, node.listed.original_file = source->original_file;
  }

  // --- listing them

  enum Part { Alone, Content, Whole };

  // Deep trees must not cost a deep stack.
  std::vector<TreeNode*> Order() {
    std::vector<TreeNode*> order;
    std::vector<std::pair<TreeNode*, Part>> open{{&root_, Whole}}, next;
    while (!open.empty()) {
      const auto [node, part] = open.back();
      open.pop_back();
      if (part != Content) order.push_back(node);
      if (part == Alone) continue;
      next.clear();
      if (node->annotation_views) next.push_back({node->annotation_views, Whole});
      for (TreeNode* const child : node->children) {
        if (child->follows_view) continue;
        next.push_back({child, Whole});
        for (TreeNode* const markup : child->shown_markups) next.push_back({markup, Whole});
      }
      if (node->markups) next.push_back({node->markups, Alone});
      if (node->views) next.push_back({node->views, Whole});
      if (node->markups) next.push_back({node->markups, Content});
      if (node == &root_)
        for (TreeNode* const camera : cameras_) next.push_back({camera, Whole});
      open.insert(open.end(), next.rbegin(), next.rend());
    }
    return order;
  }

  // Markups in the order in which they are listed, everything else as it was made.
  void NumberChildren(const std::unordered_map<const TreeNode*, uint32_t>& places) {
    const auto number = [&](TreeNode& node) {
      uint32_t next = 0;
      const auto add = [&](TreeNode* child) {
        if (child) child->listed.child_index = next++;
      };
      if (node.markups)
        std::sort(node.markups->children.begin(), node.markups->children.end(),
                  [&](const TreeNode* a, const TreeNode* b) { return places.at(a) < places.at(b); });
      add(node.annotation_views);
      for (TreeNode* const child : node.children) add(child);
      add(node.markups);
      add(node.views);
      if (&node == &root_)
        for (TreeNode* const camera : cameras_) add(camera);
    };
    number(root_);
    for (TreeNode& node : nodes_) number(node);
  }

  struct MarkupPlace {
    const Markup* markup;
    const TreeNode* group;
    bool operator==(const MarkupPlace&) const = default;
  };
  struct Hash {
    size_t operator()(const MarkupPlace& place) const {
      return std::hash<const void*>()(place.markup) * 31 + std::hash<const void*>()(place.group);
    }
  };

  std::optional<NodesOnTheWay> names_;
  const bool with_cameras_;
  TreeNode root_;
  std::deque<TreeNode> nodes_;  // whose elements stay where they are
  std::vector<TreeNode*> cameras_;
  std::unordered_map<MarkupPlace, TreeNode*, Hash> markups_;

  std::vector<TreeNode*> open_{&root_};  // what the walk is inside of: the last node owns what it finds
  Appearance outside_;                   // of the occurrence or part that holds what is visited
  TreeNode* view_ = nullptr;
  std::unordered_set<const TreeNode*> shown_;  // by this view
};

}  // namespace

std::vector<ListedNode> ListNodes(ModelFile& model, const NodeNames* names, bool with_cameras_of_occurrences) {
  Tree tree(names, with_cameras_of_occurrences);
  ModelWalk(tree, {.annotations = true, .views = true, .every_instance = true}).Visit(model);
  return tree.List();
}

}  // namespace kvn::kernel
