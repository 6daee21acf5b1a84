// The scene graph of a file that is being written: nodes, what changes their look and place, and their properties.
//
// Nodes are made after those below them, and know these by their numbers; several may show the same.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "kernel/formats/jt/output.h"
#include "kernel/formats/jt/shape_output.h"
#include "kernel/formats/scene/scene.h"

namespace kvn::kernel::jt {

class GraphOutput {
 public:
  explicit GraphOutput(int major) : major_(major), elements_(major), properties_(major) {}

  // What a node has below it.
  struct Content {
    Box box;
    double area = 0;
    uint32_t vertices = 0, triangles = 0, nodes = 0;

    void Add(const Content& other, const Matrix4x4& placement = {});
  };
  struct Node {
    int32_t id = 0;
    Content content;
  };
  using Ids = std::vector<int32_t>;
  struct Look {
    Ids attributes;
    bool is_hidden = false;
  };

  Node AddGroup(const std::vector<Node>& below, const Look& look);
  Node AddAssembly(const std::vector<Node>& below);
  Node AddPart(const std::vector<Node>& levels_of_detail);
  // What stands there, at a place of its own; it may have others too.
  Node AddInstance(const Node& of, const Matrix4x4& placement, const Look& look);
  Node AddShape(const Shape& shape, const ShapeSegment& segment, const Look& look);
  // What another file has.
  Node AddFile(const std::string& name);

  int32_t AddMaterial(const SceneMaterial& material);
  int32_t AddTexture(const SceneMaterial& material, const Pixels& pixels);
  int32_t AddTransform(const Matrix4x4& placement);

  struct Date {
    int16_t parts[6];  // from the year to the second
    auto operator<=>(const Date&) const = default;
  };
  struct Segment {
    std::array<uint32_t, 4> name;
    SegmentType type;
    auto operator<=>(const Segment&) const = default;
  };
  using Value = std::variant<std::string, int32_t, Date, Segment>;
  // False, and nothing changes, where the node has another value for the key.
  bool AddProperty(const Node& node, std::string_view key, const Value& value);
  void RemoveProperty(const Node& node, std::string_view key);

  // All of it, below a node that stands for the file.
  std::string Finish(const std::string& file_name, const Node& root, const std::string& root_name);

 private:
  void PutNode(Output& out, const Look& look) const;
  void PutGroup(Output& out, const std::vector<Node>& below, const Look& look) const;
  void PutAttribute(Output& out) const;
  void PutPartition(Output& out, const std::vector<Node>& below, const std::string& file, const Content& content) const;
  Node Put(Type type, ObjectKind kind, const Output& content, const std::vector<Node>& below);
  int32_t Put(Type type, const Output& content);
  int32_t IdOf(const Value& value);

  const int major_;
  Output elements_, properties_;
  int32_t last_id_ = 1;                                          // the first is that of the whole file
  std::map<Value, int32_t> values_;                              // each stands in the file once
  std::map<int32_t, std::map<int32_t, int32_t>> properties_of_;  // values by keys, of each node
};

}  // namespace kvn::kernel::jt
