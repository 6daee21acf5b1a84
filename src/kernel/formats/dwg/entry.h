// The objects of a drawing, each with a head that is the same for all.
#pragma once

#include <unordered_map>
#include <vector>

#include "kernel/formats/dwg/sections.h"

namespace kvn::kernel::dwg {

enum Kind : int {
  Text = 1,
  Attribute,
  AttributeDefinition,
  BlockStart,
  BlockEnd,
  SequenceEnd,
  Insert,
  InsertGrid,
  FlatVertex = 10,
  SpaceVertex,
  MeshVertex,
  FaceVertex,
  FaceCorners,
  FlatPolyline,
  SpacePolyline,
  Arc,
  Circle,
  Line,
  OrdinateDimension,
  LinearDimension,
  AlignedDimension,
  AngleOfPoints,
  AngleOfLines,
  RadiusDimension,
  DiameterDimension,
  Point,
  Face,
  FacePolyline,
  MeshPolyline,
  Solid,
  Trace,
  Shape,
  Viewport,
  Ellipse,
  Spline,
  Region,
  Solid3d,
  Body,
  Ray,
  EndlessLine,
  Dictionary,
  OleFrame,
  Paragraph,
  Leader,
  Tolerance,
  ParallelLines,
  BlockHeader = 49,
  Layer = 51,
  TextStyle = 53,
  LinePattern = 57,
  DimensionStyle = 69,
  Ole2Frame = 74,
  LightPolyline = 77,
  Hatch = 78,
  Layout = 82,
  OfAnotherProgram = 498,
  FirstOfClasses = 500
};

struct ClassOfFile {
  std::string name;
  bool is_entity = false;
};

// What all objects of a file depend on.
struct Directory {
  explicit Directory(const Sections& sections);

  const Sections& sections;
  std::vector<std::pair<Handle, size_t>> places;  // in the order of the handles
  std::unordered_map<int, ClassOfFile> classes;

  const size_t* Find(Handle handle) const;
  bool IsEntity(int kind) const;
  std::string_view ClassOf(int kind) const;
};

class Entry {
 public:
  Entry(const Directory& directory, size_t place);

  int kind = 0;
  Handle handle = 0;
  Bits data;
  std::string font;  // of a text style, where others tell it

  // Of entities.
  enum Mode : uint8_t { InBlock, OnPaper, InModel };
  uint8_t mode = InBlock, line_form = 0, width = 29;
  Handle owner = 0, next = 0, layer = 0, line_pattern = 0, named_color = 0;
  int color = 256, transparency = 0;
  int full_color = -1;
  double line_scale = 1;
  bool is_invisible = false;

  // For programs that don't know the entity; empty where there is none.
  std::string ReadPicture() const;
  void ReadEntityHead();  // also of one within this one
  std::string ReadText();
  int ReadColor();  // its number; full ones count from 0x1000000
  Handle ReadHandle() { return references_.Reference(handle); }
  bool HasReferences() const { return references_.Left() >= 8; }

 private:
  void ReadExtensions();
  void SetEnd(size_t end);
  void ReadObjectHead();

  const Release release_;
  Bits texts_, references_, picture_;
  std::string_view bytes_;
  bool has_texts_ = false;
};

// Strings of newer releases stand at the end of what they belong to, if there are any.
bool FindTexts(std::string_view bytes, size_t end, Release release, Bits& texts);
std::string ReadWideText(Bits& texts);

}  // namespace kvn::kernel::dwg
