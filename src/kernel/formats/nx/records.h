// What objects of an NX file have besides the values of their kind: links to others, names, how they are drawn.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "kernel/formats/nx/object_store.h"
#include "kernel/graphics/style.h"

namespace kvn::kernel::nx {

// Where a text stands on the plane of its annotation.
struct TextPlace {
  Vec2 corner;                        // of the first line
  double angle, height, width, room;  // the latter is the height of all lines, or of the frame
  size_t text;
};

struct Line {
  size_t ends;
  bool is_frame;  // around a text, in its colour
};

struct Arc {
  Vec2 middle;
  double radius;
  size_t angles;
};

struct Arrow {
  Vec2 tip;
  double angle, width, length;  // the width is an angle too
};

struct Record {
  size_t plane = StoredInput::kNone;
  std::vector<size_t> links, members;  // the latter are what a view shows
  std::string name;
  std::vector<std::string> written;  // lines of a text
  std::vector<TextPlace> texts;
  std::vector<Line> lines;
  std::vector<Arc> arcs;
  std::vector<Arrow> arrows;
  std::vector<double> numbers;
  std::vector<Color> colors;
  double text_size = 0;  // of its letters with the room around them
  std::optional<uint32_t> line_color;
  float alpha = 1;        // 1 is opaque
  bool is_basic = false;  // a dimension that is exact in theory
  bool is_whole = true;   // else something unknown stands before the own values
};

// From the start of an object to its own values.
Record ReadRecord(StoredInput& in);
// The same of an object without versions.
void ReadFields(StoredInput& in, Record& record);

struct StoredLook {
  static constexpr uint32_t kInherited = 0x7FFF;

  uint32_t color = kInherited, layer = 0;
  float alpha = 1;
  bool is_hidden = false, is_removed = false;  // the latter are kept for the steps before
};
// Of those that can be seen: it stands in front of their own values.
StoredLook ReadLook(StoredInput& in);

struct StoredAnnotation {
  StoredLook look;
  size_t association = StoredInput::kNone;  // with what it is about
  std::optional<Vec3> place;                // on its plane
};
// What all annotations have behind their record. Those of newer files are known by their look alone.
StoredAnnotation ReadAnnotation(StoredInput& in);
// The same of groups, which stand where their pieces do.
StoredAnnotation ReadGroup(StoredInput& in);

}  // namespace kvn::kernel::nx
