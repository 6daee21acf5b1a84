// The scene graph of a JT file: nodes that use others, what changes their looks and places, and their properties.
#pragma once

#include <optional>
#include <unordered_map>

#include "kernel/formats/jt/file.h"
#include "kernel/formats/scene/scene.h"
#include "kernel/object/attribute.h"

namespace kvn::kernel::jt {

struct Property {
  std::string key;
  decltype(AttributeValue::value) value;
};

// What stands in a segment of its own: the shape of a node, the geometry of a part ...
struct Reference {
  enum Kind : uint32_t {
    JtBrep = 2,
    Pmi = 3,
    MetaData = 4,
    FirstShape = 6,
    LastShape = 16,
    XtBrep = 17,
    Wireframe = 18
  };
  bool IsShape() const { return kind >= FirstShape && kind <= LastShape; }

  uint32_t kind;
  std::string segment;
};

struct Node {
  bool IsLod() const { return type == Type::Lod || type == Type::RangeLod; }
  bool IsProduct() const;  // that the tree of the model shows
  bool IsShape() const;

  Type type = Type::Group;
  bool is_ignored = false;  // with everything below
  std::vector<uint32_t> children, attributes;
  int32_t chosen = -1;  // child of a switch
  std::string file;     // that a partition stands for
  std::vector<Property> properties;
  std::vector<Reference> references;

  // What the graph makes of it.
  uint32_t uses = 0;
  bool has_products = false, has_shapes = false;  // itself or something below
};

// What an attribute says of the nodes that have it. The one nearest to a shape counts, for each value by itself.
struct Paint {
  enum Field : uint8_t { Ambient = 1, Diffuse = 2, Specular = 4, Emission = 8 };

  uint8_t fields = 0;      // that it has
  bool is_final = false;   // nothing below changes it ...
  bool is_forced = false;  // ... but what insists
  Color ambient, diffuse, specular, emission;
  float alpha = 1, shininess = 0;

  bool operator==(const Paint&) const = default;
};

struct Texture {
  std::string file;  // where the picture stands beside the model
  ScenePicture picture;
  bool repeats_s = true, repeats_t = true;
  Vec2 scale{1, 1}, offset;
};

struct Graph {
  const Node& At(uint32_t id) const { return nodes.at(id); }

  std::vector<uint32_t> order;  // the nodes that the model uses, each behind those below it; the root is the last
  std::unordered_map<uint32_t, Node> nodes;
  std::unordered_map<uint32_t, Matrix4x4> places;
  std::unordered_map<uint32_t, Paint> paints;
  std::unordered_map<uint32_t, Texture> textures;
  size_t unreadable = 0;  // elements
};

// Throws Unreadable where there is no graph, or one without an end.
Graph ReadGraph(File& file);

// Of a PropertyProxy.
std::vector<Property> ReadProperties(Bytes& in);

}  // namespace kvn::kernel::jt
