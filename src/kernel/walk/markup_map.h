// What markups and saved views are about, noted where the scripts of 3D PDFs find it.
#pragma once

#include "kernel/model/model_file.h"

namespace kvn::kernel {

struct ReferenceNotes {
  size_t count = 0;          // also of those that no node of the scene shows
  bool have_colors = false;  // some view colours what it is about
};

struct NoteOptions {
  bool edge_items = false;
  bool meaning = false;
};

// Adds attributes to the markups and views of the model, one for each thing that they refer to:
//
//   PDF Referenced Item ID 7 = Housing.3,12                              a node of the scene, and its face
//   PDF Referenced Item ID 8 = Housing.3,-1,1.000000,0.000000,0.000000   of a view, with a colour; -1 for none
//
// Edges and vertices are no nodes of the scene: they are left out, or get items of their own; where none can be made,
// the whole body stands for them. With their meaning markups tell in words what they say, which others refer to the
// same things, and which datums they name:
//
//   PDF Associated Item ID 0 = Markup.9
//   PDF Referenced Datum ID 0 = Datum A.10
//   PDF Referenced Datum ID 1 = Housing.3,4                              what that is the datum of
ReferenceNotes AddReferenceNotes(ModelFile& model, const NoteOptions& options);

}  // namespace kvn::kernel
