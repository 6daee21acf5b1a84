// What markups and saved views are about, noted where the scripts of 3D PDFs find it.
#pragma once

#include "kernel/model/model_file.h"

namespace kvn {

struct NotedReferences {
  size_t count = 0;          // also of those that no node of the scene shows
  bool have_colors = false;  // some view colours what it is about
};

// Adds an attribute to the markup or view of the model for each thing that it refers to:
//
//   PDF Referenced Item ID 7 = Housing.3,12                              a node of the scene, and its face
//   PDF Referenced Item ID 8 = Housing.3,-1,1.000000,0.000000,0.000000   of a view, with a colour; -1 for none
//
// Edges and vertices are no nodes of the scene: they are left out, or get items of their own.
NotedReferences NoteReferences(kernel::ModelFile& model, bool with_edge_items);

}  // namespace kvn
