// Splines without a period, for Open CASCADE's writer of IGES: of a periodic one it loses what lies behind the last
// knot. Whole ellipses become such splines too.
#pragma once

#include "kernel/formats/shared/product_tree.h"

namespace kvn::kernel {

void OpenPeriodicSplines(ProductTree::Piece& piece);
// The writer would do it itself, but then nobody finds their faces in the file to colour them.
void TurnLeftHandedSurfaces(ProductTree::Piece& piece);
// Of a border that touches itself the writer would only keep one round.
void PartTouchingBorders(ProductTree::Piece& piece);

}  // namespace kvn::kernel
