// What objects of an NX file have besides the values of their kind: links to others, names, how they are drawn.
#pragma once

#include <string>
#include <vector>

#include "kernel/formats/nx/object_store.h"

namespace kvn::kernel::nx {

// Where a text stands on the plane of its annotation.
struct TextPlace {
  Vec2 corner;                        // of the first line
  double angle, height, width, room;  // the latter is the height of all lines, or of the frame
  size_t text;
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
  bool is_on_sheet = false;            // a view of a drawing
  std::string text;
  std::vector<TextPlace> texts;
  std::vector<size_t> lines;
  std::vector<Arc> arcs;
  std::vector<Arrow> arrows;
  std::vector<double> numbers;
  bool is_whole = true;  // else something unknown stands before the own values
};

// From the start of an object to its own values.
Record ReadRecord(StoredInput& in);

struct StoredLook {
  uint32_t color, layer;
};
// Of those that can be seen: it stands in front of their own values.
StoredLook ReadLook(StoredInput& in);

}  // namespace kvn::kernel::nx
