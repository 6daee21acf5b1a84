// Faces that follow each other around the same surface, as those of threads do turn after turn.
#pragma once

#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Shape.hxx>

namespace kvn::kernel {

// Edges to keep, so that joined neighbours go round once at most: Open CASCADE never ends with longer ones.
TopTools_MapOfShape EdgesBetweenTurns(const TopoDS_Shape& shape);

}  // namespace kvn::kernel
