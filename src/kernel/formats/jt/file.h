// The segments of a JT file.
//
// Each has a name of 16 bytes by which the others refer to it, and holds elements: pieces that tell their type and
// size. What they say, others know.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/formats/jt/bytes.h"
#include "kernel/formats/source.h"

namespace kvn::kernel::jt {

// The first word of the 16 bytes that name the type of an element. It tells all types apart that matter here.
enum class Type : uint32_t {
  End = 0xffffffff,
  // nodes of the scene graph
  BaseNode = 0x10dd1035,
  Group = 0x10dd101b,
  Partition = 0x10dd103e,
  Instance = 0x10dd102a,
  Part = 0xce357244,
  MetaDataNode = 0xce357245,
  Lod = 0x10dd102c,
  RangeLod = 0x10dd104c,
  Switch = 0x10dd10f3,
  BaseShape = 0x10dd1059,
  VertexShape = 0x10dd107f,
  TriStripSet = 0x10dd1077,
  PolylineSet = 0x10dd1046,
  PointSet = 0x98134716,
  PolygonSet = 0x10dd1048,
  NullShape = 0xd239e7b6,
  PrimitiveSet = 0xe40373c1,
  WireHarness = 0x4cc7a521,
  // what changes the look and place of nodes
  Material = 0x10dd1030,
  Transform = 0x10dd1083,
  Texture = 0x10dd1073,
  // values of properties
  StringProperty = 0x10dd106e,
  IntegerProperty = 0x10dd102b,
  FloatProperty = 0x10dd1019,
  DateProperty = 0xce357246,
  VectorProperty = 0x2e7db4be,
  LateLoadedProperty = 0xe0b05be5,
  // content of segments of their own
  TriStripSetLod = 0x10dd10ab,
  PolylineSetLod = 0x10dd10a1,
  PointSetLod = 0x98134716,  // as the node
  PolygonSetLod = 0x10dd109f,
  NullShapeLod = 0x3e637aed,
  PrimitiveSetLod = 0xe40373c2,
  PropertyProxy = 0xce357247,
  PmiManager = 0xce357249,
  JtBrep = 0x873a70c0,
  XtBrep = 0x873a70e0,
  Wireframe = 0x873a70d0
};

struct Element {
  Type type;
  uint32_t id;    // 0 where elements have none
  Bytes content;  // behind type and id
};

class File {
 public:
  // Throws ReadFailure for what is no JT file, or of a version that nobody knows.
  explicit File(const Source& source);

  LoadBudget& budget() { return budget_; }
  const Layout& layout() const { return layout_; }
  std::string_view main_segment() const { return main_segment_; }  // which has the scene graph

  // The elements of a segment, unpacked. Throws Unreadable; so it does when there is no such segment.
  std::string ContentOf(std::string_view segment);
  Bytes BytesOf(std::string_view content) { return {content, layout_, budget_.unpacked}; }

 private:
  struct Segment {
    size_t offset, size;
  };

  const std::string_view content_;
  Layout layout_;
  LoadBudget& budget_;
  std::string_view main_segment_;
  std::map<std::string_view, Segment> segments_;
};

// The next element; an End element behind the last.
Element NextElement(Bytes& in);

}  // namespace kvn::kernel::jt
