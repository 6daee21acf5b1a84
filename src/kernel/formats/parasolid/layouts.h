// Which fields the nodes of a transmit file have. That changes with the version of the modeller: newer files say how
// theirs differ from those of version 13, older ones only name their version.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace kvn::kernel::parasolid {

// A field's name, as what tells it from others.
class FieldName {
 public:
  consteval FieldName(const char* name) : hash_(HashOf(name)) {}
  static constexpr FieldName Of(std::string_view name) { return FieldName(HashOf(name)); }
  bool operator==(const FieldName&) const = default;

 private:
  explicit constexpr FieldName(uint32_t hash) : hash_(hash) {}
  static constexpr uint32_t HashOf(std::string_view name) {
    uint32_t hash = 2166136261;
    for (const char c : name) hash = (hash ^ static_cast<unsigned char>(c)) * 16777619;
    return hash;
  }

  uint32_t hash_;
};

enum class NodeType : uint16_t {
  Assembly = 10,
  Instance = 11,
  Body = 12,
  Shell = 13,
  Face = 14,
  Loop = 15,
  Edge = 16,
  Fin = 17,
  Vertex = 18,
  Region = 19,
  Point = 29,
  Line = 30,
  Circle = 31,
  Ellipse = 32,
  Intersection = 38,
  Chart = 40,
  Limit = 41,
  SplineVertices = 45,
  Plane = 50,
  Cylinder = 51,
  Cone = 52,
  Sphere = 53,
  Torus = 54,
  BlendedEdge = 56,
  BlendBound = 59,
  OffsetSurface = 60,
  SweptSurface = 67,
  SpunSurface = 68,
  List = 70,
  PointerBlock = 74,
  AttributeName = 79,
  AttributeDefinition = 80,
  Attribute = 81,
  Integers = 82,
  Reals = 83,
  Characters = 84,
  Points = 85,
  Vectors = 86,
  Axes = 87,
  Tags = 88,
  Directions = 89,
  Group = 90,
  GroupMember = 91,
  UnicodeCharacters = 98,
  FieldNames = 99,
  Transform = 100,
  World = 101,
  Key = 102,
  ForeignSurface = 120,
  InternalData = 121,
  ExternalData = 122,
  SplineSurface = 124,
  SurfaceData = 125,
  NurbsSurface = 126,
  KnotMultiplicities = 127,
  Knots = 128,
  ForeignCurve = 130,
  TrimmedCurve = 133,
  SplineCurve = 134,
  CurveData = 135,
  NurbsCurve = 136,
  SurfaceCurve = 137,
  GeometricOwner = 141,
  PlanarSurfaceForm = 150,
  HelicalSurfaceForm = 163,
  PartBlock = 176,
  HelicalCurveForm = 184,
  PolylineData = 185,
  MeshData = 189,
  MeshIntegers = 190,
  MeshIntegerBlocks = 191,
  MeshVectors = 192,
  MeshVectorBlocks = 193,
  Polyline = 200,
  Mesh = 201,
  MeshParameters = 204,
  IndexMap = 205,
  MeshOffsets = 206,
  SchemaCharacters = 207,
  NewNodeMap = 208,
  NodeMap = 209,
  NewFieldMap = 210,
  SchemaMap = 211,
  UnchangedNodeMap = 212,
  FieldMap = 213,
  LatticeReals = 220,
  LatticeRealBlocks = 221,
  Lattice = 222,
  LatticeData = 223,
  LatticeGraph = 224,
  Frame = 229,
};

struct NodeField {
  static constexpr char kAbsent = '-';  // the file says how many values there are, but not which

  FieldName name = "";
  char type = 0;
  uint32_t count = 1;  // 0: as often as the node says
  uint32_t at = 0;     // its first number among those of the node

  // How many numbers one of its kind has; 0 for unknown kinds.
  uint32_t Size() const;
};

struct NodeLayout {
  NodeType type{};
  std::vector<NodeField> fields;

  void Add(NodeField field);
  bool IsVariable() const { return !fields.empty() && fields.back().count == 0; }
  const NodeField* Find(FieldName name) const;
};

// The layout of a type in a version of the schema; nothing where that has no such nodes, or nobody knows them.
std::optional<NodeLayout> LayoutOf(NodeType type, int version);
// The versions that changed any of them.
std::span<const int> LayoutChanges();
constexpr int kBaseVersion = 13006;  // which newer files refer to

// Whether nodes of a type belong to what hosts of the modeller see. These may have fields of their own.
bool IsVisible(NodeType type);

}  // namespace kvn::kernel::parasolid
